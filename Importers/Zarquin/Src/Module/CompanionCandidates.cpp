/*
 * Finds the sound files that may accompany an MXF video and helps to rule out those whose packages
 * do not fit. Two functions build path lists, one by counting up numbered names, the other by
 * ranking the MXF files in the folders around the video. MayHoldPackage tests a single path
 * against wanted package UIDs and keeps what it read from the file's header in the shared
 * LinkedPackageTable. GetStateOfFiles condenses a list and the stamps of its files into one hash
 * string.
 */
#include "Module/CompanionCandidates.h"

#include "Clips/ExistingFile.h"
#include "CustomFileDataSource.h"
#include "FileModel/FileCaches.h"
#include "FileModel/MXFSupport.h"
#include "HSX/Paths.h"
#include "HSX/ReadWatch.h"
#include "MetadataDictionaries.h"
#include "mxf/Exceptions.h"
#include "mxf/Partitions.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Guid.h"

#include <algorithm>

namespace Zarquin {

using namespace MSDK::Pro;
using HSX::PathUtils;
using zelcore::utility::FileUtils;
using Paths = std::vector<std::u16string>;

namespace {

/// Characters that two names share at their start and at their end.
size_t CountShared(std::u16string_view a, std::u16string_view b) {
    // The shared start is cut off before the ends are compared, so no character counts twice. For
    // CLIP_V1 and CLIP_A1 the start gives 5, the remaining V1 and A1 share one character at their
    // end, and the result is 6.
    const size_t start = std::ranges::mismatch(a, b).in1 - a.begin();
    a.remove_prefix(start);
    b.remove_prefix(start);
    return start + (std::mismatch(a.rbegin(), a.rend(), b.rbegin(), b.rend()).first - a.rbegin());
}

/// Empty for a file that does not lie on a card.
std::u16string GetSoundFolder(const std::u16string& videoFolder) {
    if (PathUtils::IsTopLevelFolder(videoFolder)) return {};
    // The sound folder is a sibling of the video folder: CARD/VIDEO leads to CARD/AUDIO, provided
    // that it exists.
    std::u16string folder = PathUtils::CombinePaths(PathUtils::GetParentFolder(videoFolder), u"AUDIO");
    return FileUtils::DirectoryExists(folder) ? folder : std::u16string();
}

/// The UIDs of the packages that describe the file's essence, one behind the other; empty when its header has none.
std::u16string ReadLinkedPackages(const std::u16string& path) {
    constexpr uint32_t kBlockSize = 65536;
    std::u16string packages;
    try {
        const auto dictionary = MXFUtils::GetDictionary();
        MXFIO::Reader reader(CreateCustomFileDataSource(path, kBlockSize), dictionary, kBlockSize);
        MXFIO::Partition* const header = reader.headerPartition();
        std::shared_ptr<Metadata::PartitionMetadata> metadata;
        if (header)
            header->forEachMetadataPacket([&](KLV::Packet& packet) {
                // The first primer pack creates the metadata object, since its table of local tags
                // is needed to decode the sets behind it. A set that comes before the primer is
                // passed over, and a later primer does not replace the first.
                if (!metadata && Packs::isPrimerPack(packet.key()))
                    metadata =
                        std::make_shared<Metadata::PartitionMetadata>(std::make_shared<Metadata::PartitionDictionary>(
                            dictionary, std::make_unique<Packs::PrimerPack>(packet)));
                else if (metadata && packet.key() == Metadata::Structural::StructuralMetadataKeys::essenceContainerData)
                    metadata->load(packet);
            });
        if (!metadata) return packages;
        // The space behind each UID keeps a search from matching across the seam between two of
        // them.
        for (const auto& set : metadata->sets())
            if (const auto* container = dynamic_cast<const Metadata::Structural::EssenceContainerData*>(set.get());
                container && container->linkedPackageUID())
                packages += container->linkedPackageUID()->toString() + u' ';
    } catch (const Exceptions::BaseException&) {
        // Who opens the file sees what is wrong.
    }
    return packages;
}

} // namespace

// Tries the title with 00, 01 and so on up to 99 and stops at the first number without a file, so
// a gap hides whatever follows it. Without an AUDIO folder the video's own folder is searched; a
// video in a top-level folder gives an empty list.
Paths ListNumberedSoundFiles(const std::u16string& videoPath) {
    Paths files;
    const std::u16string videoFolder = PathUtils::GetFullDirectoryPart(videoPath);
    if (PathUtils::IsTopLevelFolder(videoFolder)) return files;
    std::u16string folder = GetSoundFolder(videoFolder);
    if (folder.empty()) folder = videoFolder;
    const std::u16string title = PathUtils::GetFilePart(videoPath);
    // What the full name has beyond the title, so that the sound files are sought with the video's
    // own extension.
    const std::u16string extension = PathUtils::GetFullFilePart(videoPath).substr(title.size());
    for (char16_t i = 0; i < 100; ++i) {
        const std::u16string number = {char16_t(u'0' + i / 10), char16_t(u'0' + i % 10)};
        std::u16string file = FindExistingFile(FileUtils::AddTrailingSlash(folder) + title + number, extension);
        if (file.empty()) break;
        files.push_back(std::move(file));
    }
    return files;
}

// Ranks by likeness of name and drops nothing, so even a file that shares no character with the
// title stays in the list, at its end.
Paths ListSoundCandidates(const std::u16string& videoPath, bool isOnP2Card) {
    Paths files;
    const std::u16string videoFolder = PathUtils::GetFullDirectoryPart(videoPath);
    const std::u16string soundFolder = isOnP2Card ? GetSoundFolder(videoFolder) : std::u16string();
    for (const std::u16string& folder : {soundFolder, videoFolder})
        if (!folder.empty()) HSX::Directory::ConstructDirectory(folder).GetContainedFilePaths({u"mxf"}, files);

    const std::u16string title = PathUtils::GetFilePart(videoPath);
    std::vector<std::pair<size_t, std::u16string>> ranked;
    // The path is still intact when CountShared reads it: std::move is just a cast, and the string
    // moves when the pair is built inside emplace_back.
    for (std::u16string& file : files)
        ranked.emplace_back(CountShared(title, PathUtils::GetFilePart(file)), std::move(file));
    // Highest count first. Being stable, the sort leaves files with equal counts in the order in
    // which the folders delivered them.
    std::ranges::stable_sort(ranked, std::greater(), [](const auto& each) { return each.first; });
    std::ranges::transform(ranked, files.begin(), [](auto& each) { return std::move(each.second); });
    return files;
}

// Works on its own copy of the list and sorts it first, so the same files in another order give
// the same hash.
std::u16string GetStateOfFiles(Paths files) {
    zelcore::utility::HashValueMixerState state;
    std::ranges::sort(files);
    for (const std::u16string& file : files) {
        const HSX::FileStamp stamp = HSX::FileStamp::Read(file);
        zelcore::utility::UpdateHashState(state, file.data(), file.size() * sizeof(char16_t));
        zelcore::utility::UpdateHashState(state, &stamp, sizeof(stamp));
    }
    return zelcore::utility::GetHashResult(state).AsString();
}

// False means that the UIDs were read and none of the wanted ones is among them. A file without
// readable UIDs gives true, because nothing speaks against it.
bool MayHoldPackage(const std::u16string& path, const Paths& packages) {
    const auto table = LinkedPackageTable::Instance();
    auto known = table->Find(path);
    if (!known) {
        // The stamp is taken before the header is read. Taken afterwards, it could vouch for
        // content that changed during the read.
        const HSX::FileStamp stamp = HSX::FileStamp::Read(path);
        const HSX::ReadWatch reads;
        known = std::make_shared<const std::u16string>(ReadLinkedPackages(path));
        // A result obtained while a read failed is used for this call but not stored, so the next
        // call tries the file again.
        if (!reads.HasSeenFailure()) table->Insert(path, stamp, known);
    }
    return known->empty() || std::ranges::any_of(packages, [&](const auto& package) {
               return known->find(package) != std::u16string::npos;
           });
}

} // namespace Zarquin
