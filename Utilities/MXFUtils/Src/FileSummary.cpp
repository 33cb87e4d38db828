/*
 * Reads identity, timecode, duration and essence position from an MXF file, and can replace its
 * header metadata in place. ReadFinalMetadata gets the metadata through a reader, and the other
 * queries look up packages, descriptors and components in it. Functions that take a path open a
 * reader of their own and drop it before they return, so GetFileSummary opens the file more than
 * once. Library exceptions are caught here and become false, 0 or a newly generated UMID.
 */
#include "FileSummary.h"

#include "CustomFileDataSource.h"
#include "HSX/File.h"
#include "HSX/Paths.h"
#include "MetadataDictionaries.h"
#include "MetadataLookups.h"
#include "MetadataUtilities.h"
#include "mxf/Exceptions.h"
#include "mxf/Partitions.h"
#include "mxf/StructuralMetadata.h"

namespace MXFUtils {

using namespace MSDK::Pro;
using Exceptions::BaseException;
using Metadata::PartitionMetadata;

namespace {

constexpr uint32_t kBlockSize = 65536;

std::unique_ptr<MXFIO::Reader> OpenReader(const std::u16string& path) {
    return std::make_unique<MXFIO::Reader>(std::make_shared<CustomFileDataSource>(path, kBlockSize), GetDictionary(),
                                           kBlockSize);
}

// Goes through the partitions from the header on and returns the first essence packet of the
// stream `bodySID`. A matching partition without essence does not end the search; null means that
// none had any.
std::unique_ptr<KLV::Packet> FindFirstEssence(MXFIO::Reader& reader, uint32_t bodySID) {
    for (MXFIO::Partition* partition = reader.headerPartition(); partition;
         partition = reader.nextPartition(*partition)) {
        if (partition->pack().bodySID() != bodySID) continue;
        // Reading has to begin at the start of the partition, or packets before its current
        // position would be missed.
        partition->rewind();
        while (auto packet = partition->nextBodyKLV())
            if (KLV::isEssence(packet->key())) return packet;
    }
    return nullptr;
}

} // namespace

bool ReadFinalMetadata(MXFIO::Reader& reader, std::shared_ptr<PartitionMetadata>& metadata) {
    try {
        reader.loadRIP();
        MXFIO::Partition* partition = reader.backwardFirstPartitionWithFinalMetadata();
        // No suitable partition sets the caller's pointer to null, so metadata from an earlier
        // call does not remain.
        metadata = partition ? partition->headerMetadata() : nullptr;
        return metadata != nullptr;
    } catch (const BaseException&) {
        return false;
    }
}

bool RewriteHeaderMetadata(const std::u16string& path, const PartitionMetadata& metadata) {
    try {
        const auto reader = OpenReader(path);
        const MXFIO::Partition* header = reader->headerPartition();
        if (!header) return false;
        const uint64_t space = header->pack().headerByteCount();
        DataIO::Memory::MemoryDataSink sink(space);
        // The new metadata is serialized for exactly the space that the old one takes, so that
        // nothing behind it has to move.
        metadata.serialize(sink, space);

        HSX::File file;
        uint32_t written = 0;
        // The index table follows the header metadata, so the metadata starts `space` bytes before
        // it: 20000 - 16384 = 3616. A write that stores fewer bytes than the sink holds counts as
        // a failure.
        return file.Open(path, HSX::kFileAccessRead | HSX::kFileAccessWrite, false) >= 0 &&
               file.SetFilePointer(static_cast<int64_t>(header->indexTableAbsoluteOffset() - space),
                                   HSX::File::kFromStart) >= 0 &&
               file.Write(sink.bytes(), static_cast<uint32_t>(sink.length()), written) >= 0 && written == sink.length();
    } catch (const BaseException&) {
        return false;
    }
}

Types::UMID32 GetMaterialPackageUMID(const PartitionMetadata* metadata) {
    const auto* package = metadata ? FindMaterialPackage(Structural::findPreface(*metadata)) : nullptr;
    // Without a package each call generates a new UMID, so two calls for the same file can differ.
    return package && package->packageUID() ? *package->packageUID() : Types::UMID32::generate();
}

Types::UMID32 GetFileUMID(const std::u16string& path) {
    std::shared_ptr<PartitionMetadata> metadata;
    try {
        // The result can be ignored: after a failure `metadata` stays null, which
        // GetMaterialPackageUMID accepts.
        ReadFinalMetadata(*OpenReader(path), metadata);
    } catch (const BaseException&) {
        // No file, no package.
    }
    return GetMaterialPackageUMID(metadata.get());
}

uint64_t GetEssenceDataRange(const std::u16string& path, uint64_t& length) {
    length = 0;
    try {
        const auto reader = OpenReader(path);
        std::shared_ptr<PartitionMetadata> metadata;
        ReadFinalMetadata(*reader, metadata);
        const auto* container = GetFirstEssenceContainerData(Structural::findPreface(metadata));
        const auto packet =
            container && container->bodySID() ? FindFirstEssence(*reader, *container->bodySID()) : nullptr;
        if (!packet) return 0;
        length = packet->length();
        // The offset is that of the packet's value, behind its key and length field, and `length`
        // covers the value alone. A return of 0 with length 0 means that no essence was found.
        return packet->value().absoluteOffset();
    } catch (const BaseException&) {
        return 0;
    }
}

bool GetFileSummary(const std::u16string& path, FileSummary& summary) {
    summary = {};
    summary.mFileName = HSX::PathUtils::GetFullFilePart(path);
    std::shared_ptr<PartitionMetadata> metadata;
    try {
        // The reader lives only for this statement; the shared pointer keeps the metadata beyond
        // it. On failure the summary holds just the file name.
        if (!ReadFinalMetadata(*OpenReader(path), metadata)) return false;
    } catch (const BaseException&) {
        return false;
    }
    summary.mEssenceOffset = GetEssenceDataRange(path, summary.mEssenceLength);
    summary.mUMID = UMIDToText(GetMaterialPackageUMID(metadata.get()));
    Types::Rational rate;
    const auto* timecode = FindClipTimecodeComponent(metadata, rate);
    if (timecode && timecode->startTimecode()) summary.mStartTimecode = *timecode->startTimecode();
    // The cast gives null for any other kind of descriptor as well as for none, and the duration
    // then keeps its initial value.
    const auto* picture = dynamic_cast<const Structural::CDCIEssenceDescriptor*>(FindPictureDescriptor(metadata));
    if (picture && picture->containerDuration()) summary.mContainerDuration = *picture->containerDuration();
    return true;
}

} // namespace MXFUtils
