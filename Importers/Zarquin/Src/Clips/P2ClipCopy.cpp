/*
 * Copies a P2 recording, which may span several clips, onto a new card structure, and lists the
 * files that belong to it. The first segment's metadata decides whether the recording has
 * pictures, since a clip with sound only has no picture file to copy. CopyP2Clip then goes through
 * the segments in order, choosing a destination and copying the picture, the sound channels and
 * the companion files. Only after that does it rewrite the descriptions, because a clip can name
 * its successor only when all destinations are known.
 */
#include "Clips/P2ClipCopy.h"

#include "Clips/P2CardStructure.h"
#include "Clips/ParentMediaContainer.h"
#include "DOMUtils.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/Paths.h"
#include "host/HostRecords.h"
#include "zelcore/FileUtils.h"
#include "zelcore/ResultCodes.h"

#include <xercesc/dom/DOM.hpp>

#include <algorithm>
#include <cerrno>
#include <map>
#include <optional>

namespace Zarquin {

using HSX::PathUtils;
using zelcore::utility::FileUtils;

namespace {

/// One clip of the recording, by the paths from which the others of its files are found.
struct P2CopiedClip {
    // For a clip with sound only, these paths are without the channel's number, so they may name
    // no file themselves.
    std::u16string mSource, mDestination;

    std::u16string GetName() const { return PathUtils::GetFilePart(mDestination); }
};

struct EssenceKinds {
    bool hasPicture = false, hasSound = false;

    /// The clip is the file of one of its sound channels.
    bool IsAudioOnly() const { return hasSound && !hasPicture; }
};

/// None for a clip without video file or metadata.
std::optional<EssenceKinds> FindEssenceKinds(const ParentMediaContainer& container) {
    const auto file = container.mSegments.empty() ? nullptr : container.mSegments.front()->GetVideoFileDescriptor();
    const auto preface = file ? file->GetPreface() : nullptr;
    if (!preface) return std::nullopt;
    EssenceKinds kinds;
    for (uint32_t i = 0; const auto* essence = GetEssenceContainerData(i, preface.get()); ++i) {
        const EssenceKind kind = ClassifyEssenceContainer(essence);
        // Essence that is neither sound only nor picture only sets both flags. Metadata without
        // any essence leaves both unset, which is not the same as no result: CopyP2Clip goes on,
        // while GetP2ClipFileList refuses.
        kinds.hasPicture |= kind != kSoundOnly;
        kinds.hasSound |= kind != kPictureOnly;
    }
    return kinds;
}

/// By number: where one is missing the others still belong to the clip.
std::map<uint32_t, std::u16string> FindChannels(const std::u16string& clipPath) {
    std::map<uint32_t, std::u16string> channels;
    for (uint32_t channel = 0; channel < kMaximumP2Channels; ++channel) {
        const std::u16string path = MakeP2AudioPath(clipPath, channel, P2Place::existing);
        // MakeP2AudioPath gives a path even where there is no file, so the test is needed here.
        if (FileUtils::FileOrDirExists(path)) channels.emplace(channel, path);
    }
    return channels;
}

/// Of the clip's description, its sidecar and its icon.
std::vector<std::u16string> GetCompanionPaths(const std::u16string& clipPath, P2Place place) {
    // The order matters: CopyCompanions pairs sources and targets by their position in this list.
    return {MakeP2ClipFilePath(clipPath, place, u"XML"), MakeP2ClipFilePath(clipPath, place, u"XMP"),
            MakeP2IconPath(clipPath, place)};
}

/// The files beside the picture. Ends at the first that cannot be copied; those that are not there are no failure.
int32_t CopyCompanions(const P2CopiedClip& clip) {
    for (const auto& [channel, path] : FindChannels(clip.mSource)) {
        const std::u16string target = MakeP2AudioPath(clip.mDestination, channel, P2Place::newCard);
        const int32_t result = HSX::File::CopyToFreeName(path, target);
        if (result < 0) return result;
    }
    const auto sources = GetCompanionPaths(clip.mSource, P2Place::existing);
    const auto targets = GetCompanionPaths(clip.mDestination, P2Place::newCard);
    for (size_t i = 0; i < sources.size(); ++i) {
        if (!FileUtils::FileOrDirExists(sources[i])) continue;
        const int32_t result = HSX::File::CopyToFreeName(sources[i], targets[i]);
        if (result < 0) return result;
    }
    return host::kNoError;
}

/// A new name is the first clip's, and the others get ones like it.
P2CopiedClip ChooseDestination(const std::u16string& source, const std::u16string& requested, bool isRenamed,
                               bool isFirst, bool isAudioOnly) {
    // The requested folder with the source's own file name, for copies that are not renamed.
    const std::u16string sameName = PathUtils::GetFullDirectoryPart(requested) + PathUtils::GetFullFilePart(source);
    // The path of a sound channel is turned into that of its clip on both sides, so that
    // CopyCompanions can add each channel's number again. A source of A00.MXF and a request for
    // Take00.MXF become A.MXF and Take.MXF.
    if (isAudioOnly) return {GetP2ClipMediaPath(source), GetP2ClipMediaPath(isRenamed ? requested : sameName)};
    if (!isRenamed) return {source, sameName};
    return {source, isFirst ? requested : FileUtils::UniqueFileName(requested, false)};
}

/// Whether anything is there that would belong to a clip of that name.
bool IsTaken(const std::u16string& clipPath, bool isAudioOnly) {
    std::vector<std::u16string> paths = GetCompanionPaths(clipPath, P2Place::existing);
    // A clip with sound only has no file at this path; its channels are covered by the loop below,
    // which tries all numbers and not just those the source has.
    if (!isAudioOnly) paths.push_back(clipPath);
    for (uint32_t channel = 0; channel < kMaximumP2Channels; ++channel)
        paths.push_back(MakeP2AudioPath(clipPath, channel, P2Place::existing));
    return std::ranges::any_of(paths, FileUtils::FileOrDirExists);
}

/// `host::kTargetExists` when a clip of that name is there.
int32_t CopyClip(const P2CopiedClip& clip, bool isAudioOnly, HSX::File::ProgressCallback progress,
                 host::CopyRecord& request) {
    // Must come before the first copy, since the clip's own files would make its name count as
    // taken afterwards.
    if (IsTaken(clip.mDestination, isAudioOnly)) return host::kTargetExists;
    // With sound only there is nothing to copy here, as the segment's own file is among the
    // channels that CopyCompanions takes. Progress is reported for the picture file alone.
    const int32_t result =
        isAudioOnly ? host::kNoError : HSX::File::CopyToFreeName(clip.mSource, clip.mDestination, progress, &request);
    return result < 0 ? result : CopyCompanions(clip);
}

/// Makes a copied clip name its copied neighbours. False when its description cannot be written.
bool RewriteLinks(const std::vector<P2CopiedClip>& clips, size_t number) {
    using namespace DOMUtils;
    const P2CopiedClip& clip = clips[number];
    // Read from the source and written over the copy at the destination. Only clip names change;
    // the identifiers in the links stay as they were.
    const auto document = ParseFile(MakeP2ClipFilePath(clip.mSource, P2Place::existing, u"XML"));
    if (!document) return true; // it was copied as it is
    if (DOMElement* const content = FindChildElement(document->getDocumentElement(), u"ClipContent")) {
        SetChildText(content, u"ClipName", clip.GetName());
        DOMElement* const connection = FindChildElement(FindChildElement(content, u"Relation"), u"Connection");
        // Changes links that the description already has and adds none. Of three clips, the first
        // loses its Previous and the last its Next, because those neighbours do not exist in the
        // copy.
        const auto link = [&](const char16_t* name, const P2CopiedClip* target) {
            DOMElement* const element = FindChildElement(connection, name);
            if (element && target) SetChildText(element, u"ClipName", target->GetName());
            // Removing a node only detaches it from the tree; release gives its memory back to the
            // document.
            if (element && !target) connection->removeChild(element)->release();
        };
        link(u"Top", &clips.front());
        link(u"Previous", number > 0 ? &clips[number - 1] : nullptr);
        link(u"Next", number + 1 < clips.size() ? &clips[number + 1] : nullptr);
    }
    const std::u16string target = MakeP2ClipFilePath(clip.mDestination, P2Place::newCard, u"XML");
    return WriteToFile(*document, &target);
}

} // namespace

int32_t CopyP2Clip(host::CopyRecord& request, const ParentMediaContainer& container, int64_t& currentDuration,
                   int64_t& completedDuration, HSX::File::ProgressCallback progress) {
    const std::u16string destination = request.destination;
    const bool isRenamed = PathUtils::GetFullFilePart(destination) != PathUtils::GetFullFilePart(request.source);
    const auto kinds = FindEssenceKinds(container);
    if (!kinds) return host::kCannotOpenFile;
    CreateP2CardFolders(destination);

    bool hasFailed = false;
    int reason = 0;
    // Remembers errno of the first failure only, since the work goes on and later calls may
    // overwrite it. It is put back just before the end.
    const auto note = [&](bool isCopied) {
        if (!isCopied && !hasFailed) reason = errno;
        hasFailed |= !isCopied;
    };
    std::vector<P2CopiedClip> clips;
    completedDuration = 0;
    for (const auto& segment : container.mSegments) {
        // The progress callback's owner can read both durations while a clip is copied: with
        // lengths of 100 and 250, the second runs with 100 completed and 250 current. A clip that
        // failed counts as completed too.
        currentDuration = container.GetLength(*segment);
        P2CopiedClip next =
            ChooseDestination(segment->mPath, destination, isRenamed, clips.empty(), kinds->IsAudioOnly());
        // Two cards may have clips of one name.
        if (std::ranges::find(clips, next.mDestination, &P2CopiedClip::mDestination) != clips.end())
            next.mDestination = FileUtils::UniqueFileName(next.mDestination, false);
        // Added before the copy and kept if it fails, so the positions in this list follow the
        // segments and neighbours are linked in recording order.
        clips.push_back(std::move(next));
        const int32_t result = CopyClip(clips.back(), kinds->IsAudioOnly(), progress, request);
        completedDuration += currentDuration;
        if (result == host::kStopped) return host::kCopyStopped;
        // Like a stop by the user, this ends the whole copy at once. Clips that are already copied
        // stay, with their links not yet rewritten. Other failures are noted and the next clip is
        // tried.
        if (result == host::kTargetExists) {
            errno = EEXIST;
            return host::kCopyFailed;
        }
        note(result >= 0);
    }
    // A single clip has no neighbours to name, so its description stays as it was copied.
    for (size_t i = 0; clips.size() > 1 && i < clips.size(); ++i) note(RewriteLinks(clips, i));
    errno = reason;
    return hasFailed ? host::kCopyFailed : host::kNoError;
}

int32_t GetP2ClipFileList(const ParentMediaContainer& container, std::vector<std::u16string>& files) {
    const auto kinds = FindEssenceKinds(container);
    if (!kinds || (!kinds->hasPicture && !kinds->hasSound)) return host::kCannotOpenFile;
    for (const auto& segment : container.mSegments) {
        const std::u16string clipPath = kinds->IsAudioOnly() ? GetP2ClipMediaPath(segment->mPath) : segment->mPath;
        files.push_back(segment->mPath);
        // With sound only, the segment's own file is one of the channels and must not be listed
        // twice.
        for (const auto& [channel, path] : FindChannels(clipPath))
            if (path != segment->mPath) files.push_back(path);
        // Added without a test, so the list may hold paths of companions that do not exist.
        for (const std::u16string& companion : GetCompanionPaths(clipPath, P2Place::existing))
            files.push_back(companion);
    }
    return host::kNoError;
}

} // namespace Zarquin
