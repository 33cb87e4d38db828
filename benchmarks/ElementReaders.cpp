/*
 * Compares four ways of reading frames from one MXF file with plain pread calls for as many bytes.
 * Run writes the clip, sets up the readers and then times each of them with the frames in order
 * and in a shuffled order, which makes eight rows. ReadFrames drives the readers through their
 * common interface, and ReadPlainly does the same work without them. All runs fill the same
 * buffer, one after the other.
 */
#include "Benchmark.h"
#include "CustomFileDataSource.h"
#include "FileModel/CustomReader.h"
#include "HSX/AsyncFileReader.h"
#include "HSX/File.h"
#include "Index/IndexTable.h"
#include "MetadataDictionaries.h"
#include "Readers/ClipWrappedReaders.h"
#include "Readers/CustomAsyncReader.h"
#include "Readers/ExternalSourceElementReader.h"
#include "Readers/IndexBasedReaders.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <random>

namespace {

using namespace Zarquin;
using MSDK::Pro::MXFIO::ElementReader;

constexpr uint64_t kFrameSize = 400'000;
// Each run reads 500 times 400,000 bytes, which is 200 MB.
constexpr size_t kFrames = 500;

/// Of frames, in the order in which they are read.
using Order = std::vector<uint64_t>;

void ReadFrames(ElementReader& reader, const Order& order, std::vector<uint8_t>& buffer) {
    MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit unit;
    for (const uint64_t frame : order) {
        // It seeks before each frame even when they follow each other, so both orders make the
        // same calls.
        reader.seekEditUnit(frame);
        reader.nextEditUnit(0, unit);
        // `buffer` must hold a whole frame. A missing packet or a short read aborts, because it
        // would make the reader look fast.
        if (!unit.packet || unit.packet->value().readValue(buffer.data(), buffer.size()) != kFrameSize) std::abort();
    }
}

// Offsets count from the start of the file and ignore its structure, as only the amount and the
// pattern of reading matter. The last one is 499 * 400,000 = 199,600,000, and the headers make the
// file long enough for a full frame there.
void ReadPlainly(int file, const Order& order, std::vector<uint8_t>& buffer) {
    for (const uint64_t frame : order)
        if (pread(file, buffer.data(), kFrameSize, static_cast<off_t>(frame * kFrameSize)) != kFrameSize) std::abort();
}

void Run() {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    mxf_testing::WriteOP1a(path, {kFrames, mxf_testing::AccessUnit(mxf_testing::Bytes(kFrameSize))}, {{}},
                           {.index = mxf_testing::IndexPlace::header});
    const std::u16string name = HSX::FromSystemPath(path);

    const auto reader = std::make_shared<CustomReader>(std::make_shared<MXFUtils::CustomFileDataSource>(name, 1 << 20),
                                                       MXFUtils::GetDictionary());
    // This comes before the readers below are made, as three of them share this object.
    reader->loadRIP();
    const auto asyncFile = std::make_shared<HSX::AsyncFileReader>();
    asyncFile->Open(name);
    const auto index = std::make_shared<IndexTable>(name, nullptr, 1, 0, false, false);
    // The table is filled before the reader that looks up its frames in it is made.
    index->Refresh();
    CustomClipWrappedVideoElementReader clipWrapped(reader);
    CustomIndexBasedElementReader indexBased(reader, index);
    CustomAsyncVideoReader async(reader, asyncFile);
    ExternalVideoEssenceReader external(name, kFrameSize);
    const std::pair<const char*, ElementReader&> readers[] = {{"measured layout", clipWrapped},
                                                              {"frame index", indexBased},
                                                              {"asynchronous", async},
                                                              {"bare file", external}};

    Order inOrder(kFrames), atRandom;
    std::iota(inOrder.begin(), inOrder.end(), 0);
    atRandom = inOrder;
    // The generator has its default seed, so each run of the program shuffles alike and its
    // figures can be compared with earlier ones.
    std::ranges::shuffle(atRandom, std::minstd_rand());
    std::vector<uint8_t> buffer(kFrameSize);
    // If this fails, pread fails too and ReadPlainly aborts.
    const int file = open(path.c_str(), O_RDONLY);
    for (const auto& [what, order] : {std::pair("in order", &inOrder), std::pair("at random", &atRandom)})
        for (const auto& [kind, elements] : readers)
            benchmark::Compare((std::string(kind) + ", " + what).c_str(), [&] { ReadFrames(elements, *order, buffer); },
                               [&] { ReadPlainly(file, *order, buffer); }, "plain reads");
    close(file);
}

const benchmark::Group group("readers", Run);

} // namespace
