// What a program does with an MXF file, done with any bytes: all of it must end, in an answer or in one of the
// library's exceptions. libFuzzer calls it, and the tests of damaged files do.

#include "mxf/EssenceReaders.h"
#include "mxf/Exceptions.h"
#include "mxf/IndexTables.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfFile.h"

#include <algorithm>

using namespace MSDK::Pro;

namespace {

// Runs one step and swallows the library's exceptions alone, so that the steps after it still get
// their turn. Any other exception passes through and ends the run as a failure.
template <class Body>
void Attempt(Body body) {
    try {
        body();
    } catch (const Exceptions::BaseException&) {
    }
}

// Reads the start of the value, at most 256 bytes, and for a local set walks all its items as
// well.
void ReadPacket(KLV::Packet& packet) {
    uint8_t bytes[256];
    packet.value().read(bytes, sizeof bytes);
    if (!KLV::isLocalSet(packet.key())) return;
    // The read above has moved on, so the walk must go back to the first item. Making an item and
    // dropping it takes the value past it, which is what lets the loop end.
    packet.value().rewind();
    while (!packet.value().endOfStream()) KLV::LocalElement{packet.value()};
}

void ReadPackets(const std::shared_ptr<DataIO::Memory::MemoryDataSource>& source) {
    KLV::Reader reader(source);
    while (!source->endOfStream()) {
        const auto packet = reader.nextKLV();
        Attempt([&] { ReadPacket(*packet); });
        // Stands outside the attempt: wherever ReadPacket() stopped, even by an exception, the
        // next key is looked for behind this value.
        packet->value().discard();
    }
}

void ReadPartition(MXFIO::Partition& partition) {
    // Each part has an attempt of its own, so a damaged index table does not keep the body from
    // being read.
    Attempt([&] {
        while (const auto packet = partition.nextIndexTableSegmentsKLV()) {
            const IndexTables::IndexTableSegment segment(*packet);
            DataIO::Memory::MemoryDataSink sink(segment.serializedSize());
            segment.serialize(sink);
        }
    });
    Attempt([&] {
        while (partition.nextBodyKLV()) {
        }
    });
    Attempt([&] {
        partition.gotoBodyRelativePosition(100);
        partition.nextBodyKLV();
        partition.atEndOfIndexTable();
    });
}

void ReadTrack(MXFIO::ElementReader& reader) {
    // Near places, then numbers that strain the arithmetic on positions: 2^40 and the largest one
    // of 64 bits. A seek that throws ends its own attempt, and the next is still tried.
    constexpr uint64_t kSeeks[] = {0, 3, 1000, uint64_t{1} << 40, UINT64_MAX};
    for (uint64_t position : kSeeks)
        Attempt([&] {
            reader.seek(position);
            MXFIO::EssenceReader::ElementEditUnit unit;
            for (int i = 0; i < 5; ++i) {
                reader.nextEditUnit(0, unit);
                if (unit.packet) ReadPacket(*unit.packet);
            }
        });
}

void ReadEssence(const std::shared_ptr<MXFIO::Reader2>& reader, const Metadata::Structural::Preface& preface) {
    const auto* const storage = preface.contentStorage();
    // Damaged files can claim huge counts. The limits here and below, three containers, four
    // tracks and three packages, keep the time for one input short.
    for (uint32_t c = 0; storage && c < std::min(storage->essenceContainerDataCount(), 3u); ++c) {
        const auto* const container = storage->essenceContainerData(c);
        if (!container) continue;
        MXFIO::ContentStorageReader essence(reader, *container, true, true, nullptr);
        const auto* const package = container->linkedPackage();
        for (uint32_t t = 0; package && t < std::min(package->tracksCount(), 4u); ++t)
            if (const auto* const track = package->track(t); track && track->trackID())
                Attempt([&] {
                    if (const auto element = essence.elementReader(*track->trackID(), 0, -1, {48000, 1}))
                        ReadTrack(*element);
                });
    }
    // The cast gives null for packages of other kinds, and those are passed over.
    for (uint32_t p = 0; storage && p < std::min(storage->packagesCount(), 3u); ++p)
        if (const auto* const package = dynamic_cast<Metadata::Structural::MaterialPackage*>(storage->package(p)))
            Attempt([&] {
                MXFIO::EssenceReader all(reader, preface, *package, true, true, nullptr);
                MXFIO::EssenceReader::ElementEditUnit unit;
                for (int i = 0; i < 20; ++i) all.nextElementEditUnit(0, unit);
                all.seek({3, 25});
                all.nextElementEditUnit(0, unit);
            });
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto source = std::make_shared<DataIO::Memory::MemoryDataSource>(data, size);
    Attempt([&] { ReadPackets(source); });
    // Partitions are looked for twice, with loadRIP() called first and without it. If loadRIP()
    // throws, the walk forward is left out in that round, but the one backward still takes place.
    for (bool listed : {true, false}) {
        const auto reader = std::make_shared<MXFIO::Reader2>(source, mxf_testing::Definitions(), 0);
        Attempt([&] {
            if (listed) reader->loadRIP();
            for (MXFIO::Partition* next = reader->headerPartition(); next; next = reader->nextPartition(*next))
                ReadPartition(*next);
        });
        Attempt([&] {
            for (MXFIO::Partition* last = reader->lastPartition(); last; last = reader->previousPartition(*last)) {
            }
            // Without such a partition findPreface() is handed a null pointer, so it has to cope
            // with one.
            MXFIO::Partition* const partition = reader->backwardFirstPartitionWithFinalMetadata();
            const auto metadata = partition ? partition->headerMetadata() : nullptr;
            const auto* const preface = Metadata::Structural::findPreface(metadata);
            if (preface) ReadEssence(reader, *preface);
        });
    }
    return 0;
}
