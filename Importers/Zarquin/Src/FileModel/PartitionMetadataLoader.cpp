/*
 * Reads the metadata sets of one partition into a PartitionMetadata, leaving out sets that the
 * importer has no use for, and recognises files of ARRI. LoadPartitionMetadata() decides by path
 * whether the ARRIRAW descriptor is collected too, then sends each packet through LoadPacket().
 * The primer pack has to come before the sets, as the metadata object is built from it. Detection
 * and loading of ARRI files are each serialised by a mutex of their own, shared by all threads.
 */
#include "FileModel/PartitionMetadataLoader.h"

#include "CameraRaw/ArriMxfClipReader.h"
#include "CameraRaw/ArriRawMetaDataHelper.h"
#include "FileModel/MXFSupport.h"
#include "MetadataDictionaries.h"
#include "mxf/Exceptions.h"
#include "mxf/Partitions.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Threads.h"

#include <algorithm>

namespace Zarquin {

using namespace MSDK::Pro;
using Metadata::PartitionMetadata;

namespace {

namespace Keys = Metadata::Structural::StructuralMetadataKeys;

/// The sets that the importer asks for anything. Headers may hold thousands of others.
constexpr const KLV::Key* kLoadedSets[] = {
    &Keys::preface,
    &Keys::identification,
    &Keys::contentStorage,
    &Keys::essenceContainerData,
    &Keys::materialPackage,
    &Keys::sourcePackage,
    &Keys::timelineTrack,
    &Keys::eventTrack,
    &Keys::staticTrack,
    &Keys::sequence,
    &Keys::sourceClip,
    &Keys::timecodeComponent,
    &Keys::dmSegment,
    &Keys::dmSourceClip,
    &Keys::fileDescriptor,
    &Keys::genericPictureEssenceDescriptor,
    &Keys::cdciEssenceDescriptor,
    &Keys::rgbaEssenceDescriptor,
    &Keys::genericSoundEssenceDescriptor,
    &Keys::genericDataEssenceDescriptor,
    &Keys::multipleDescriptor,
    &Keys::networkLocator,
    &Keys::textLocator,
    &Keys::mpeg2VideoDescriptor,
    &Keys::waveAudioEssenceDescriptor,
    &Keys::aes3AudioEssenceDescriptor,
    &Keys::waveAudioPhysicalDescriptor,
    &Keys::unknownChunkSet,
    &Keys::smpte331MTimeDateItemDescriptor,
    &Keys::jpeg2000PictureSubDescriptor,
    &Keys::ancPacketsDescriptor,
    &Keys::vbiDataDescriptor,
};

/// Describes a track with Dolby metadata. Its key belongs to the Dolby laboratories.
constexpr KLV::Key kDolbyDescriptor("06.0e.2b.34.02.53.01.05.0e.09.06.07.01.01.01.03");

// A set that is not listed is dropped without notice. Code that begins to ask for another kind
// must add its key to the list, or it will find nothing.
bool IsLoaded(const KLV::Key& key) {
    return key == kDolbyDescriptor ||
           std::ranges::any_of(kLoadedSets, [&](const KLV::Key* loaded) { return key == *loaded; });
}

// Shared by both ways of detection below. As a local static it is created at the first call,
// whichever thread makes it.
zelcore::threads::RecursiveMutex& GetArriDetectionMutex() {
    static zelcore::threads::RecursiveMutex mutex("ARRI detection");
    return mutex;
}

void LoadArriRawDescriptor(KLV::Packet& packet, const std::shared_ptr<PartitionMetadata>& metadata,
                           ArriRawMetadata& out) {
    // Without metadata there is no primer pack yet, and the definition could not be built. The
    // three results depend on each other in this order; a second matching packet would replace
    // them all.
    if (!metadata || !KLV::isLocalSet(packet.key()) || !ArriRawMetaDataHelper::isDescriptorKey(packet.key())) return;
    out.mDefinition = ArriRawMetaDataHelper::buildArriRawMetaMetadataSet(metadata, packet.key());
    out.mSet = MakeArriRawMetadataSet(packet, out.mDefinition, metadata, packet.key());
    out.mPictureDescriptor = MakeArriRawPictureEssenceDescriptor(out.mSet, out.mDefinition, metadata, packet.key());
}

// The first primer pack creates the metadata. Sets that come before it are ignored, and so is a
// second primer pack, whose key is not among the loaded ones.
void LoadPacket(KLV::Packet& packet, std::shared_ptr<PartitionMetadata>& metadata) {
    if (!metadata && Packs::isPrimerPack(packet.key()))
        metadata = std::make_shared<PartitionMetadata>(std::make_shared<Metadata::PartitionDictionary>(
            MXFUtils::GetDictionary(), std::make_unique<Packs::PrimerPack>(packet)));
    else if (metadata && IsLoaded(packet.key()))
        metadata->load(packet);
}

// Returns null if the partition has no primer pack.
std::shared_ptr<PartitionMetadata> ReadPartitionMetadataSets(MXFIO::Partition& partition, ArriRawMetadata* arriRaw) {
    std::shared_ptr<PartitionMetadata> metadata;
    partition.forEachMetadataPacket([&](KLV::Packet& packet) {
        if (arriRaw) LoadArriRawDescriptor(packet, metadata, *arriRaw);
        LoadPacket(packet, metadata);
    });
    return metadata;
}

} // namespace

std::shared_ptr<PartitionMetadata> LoadPartitionMetadata(MXFIO::Partition* partition, const std::u16string& path,
                                                         ArriRawMetadata* arriRaw) {
    if (!partition) return {};
    // Passes no place for ARRIRAW results, so the caller's structure stays as it was, and its
    // empty picture descriptor says that there is none.
    if (!IsPartitionARRI(path)) return ReadPartitionMetadataSets(*partition, nullptr);

    // The definition of the ARRIRAW set is shared by all such files.
    static zelcore::threads::RecursiveMutex loadMutex("ARRI load");
    zelcore::threads::ScopedLock lock(loadMutex, "LoadArriPartitionMetadata");
    return ReadPartitionMetadataSets(*partition, arriRaw);
}

// Opens the file anew by its path, independently of any reader that the caller has. A file that
// cannot be opened counts as not ARRI.
bool IsPartitionARRI(const std::u16string& path) {
    zelcore::threads::ScopedLock lock(GetArriDetectionMutex(), "IsPartitionARRI");
    try {
        return ArriRaw::DataIO::ArriMxfClipReader(path).Open();
    } catch (const std::exception&) {
        ZEL_TRACE("Zarquin", 6, "Unable to open file.");
        return false;
    }
}

// Goes by the company name in the first identification and not by the essence, so it can differ
// from IsPartitionARRI(). The name need only contain the letters, in either case.
bool IsVendorARRI(MXFIO::Partition* partition) {
    if (!partition) return false;
    zelcore::threads::ScopedLock lock(GetArriDetectionMutex(), "IsVendorARRI");
    // Held until the end, because preface and writer are plain pointers to what was found in it.
    const std::shared_ptr<PartitionMetadata> metadata = partition->headerMetadata();
    const Metadata::Structural::Preface* preface = Metadata::Structural::findPreface(metadata);
    const Metadata::Structural::Identification* writer = preface ? preface->identification(0) : nullptr;
    return writer && writer->companyName() && ContainsNoCase(writer->companyName()->value(), u"ARRI");
}

} // namespace Zarquin
