/*
 * Gathers the media files that together make one P2 shot and adds them, in playing order, as
 * segments of a container. AddP2SpannedSegments leads: it gets the top clip from the clip's XML
 * file, then walks from clip to clip by the identifier that a clip's record gives for its
 * successor. Both steps look up through FindP2ClipByGlobalClipID, which accepts a file when its
 * own record carries the wanted identifier. What was found for a top clip stays in a cache shared
 * by later calls, under the XML file's path and modification time.
 */
#include "Clips/P2SpannedClips.h"

#include "Clips/P2Cache.h"
#include "Clips/P2ClipXml.h"
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceFileContext.h"
#include "FileModel/OperationalPatterns.h"
#include "HSX/File.h"
#include "HSX/Paths.h"
#include "HSX/ReadWatch.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/FileUtils.h"

#include <algorithm>

namespace Zarquin {

using HSX::PathUtils;
using zelcore::utility::FileUtils;

namespace {

// The path is that of the top clip, empty when the clip names none. The identifier is the clip's
// own, by which the finished chain is checked.
struct TopClip {
    std::u16string mMediaPath, mGlobalClipID;
};

/// By the path of the clip's XML file.
P2Cache<TopClip>& P2TopClipCache() {
    static P2Cache<TopClip> cache;
    return cache;
}

bool IsClip(const std::u16string& mediaPath, const std::u16string& globalClipID) {
    return FileUtils::FileOrDirExists(mediaPath) && GetP2ClipRecord(mediaPath).mGlobalClipID == globalClipID;
}

/// The media files of a folder that may be the clip: the one of its name or, when that is not known, all.
std::vector<std::u16string> GetCandidates(const std::u16string& folder, const std::u16string& clipName,
                                          const std::u16string& extension) {
    if (!clipName.empty()) return {PathUtils::MakeFullPath({}, folder, clipName, extension)};
    std::vector<std::u16string> files;
    HSX::Directory::ConstructDirectory(folder).GetContainedFilePaths({extension}, files);
    return files;
}

} // namespace

bool IsP2File(const MSDK::Pro::Metadata::Structural::Preface& preface) {
    // A missing name reads as empty and so matches neither text. The product name settles it
    // alone; the company name needs one of two operational patterns as well.
    constexpr char16_t kGangedPackages[] = u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.09.00";
    const auto* writer = preface.identification(0);
    if (!writer) return false;
    if (ValueOr(writer->productName(), std::u16string()) == u"P2") return true;
    if (ValueOr(writer->companyName(), std::u16string()) != u"Quivra Systems Incorporated") return false;
    const auto* label = preface.operationalPattern();
    const std::u16string pattern = label ? label->toString() : std::u16string();
    return GetOperationalPatternKind(pattern) == kOpAtom || pattern == kGangedPackages;
}

void AddP2SpannedSegments(const std::u16string& path, ParentMediaContainer& container) {
    std::vector<std::u16string> cardRoots;
    GetP2CardRoots(path, cardRoots);
    std::u16string topClipPath, globalClipID;
    // The path stays empty when the XML file gives no time or names no top clip that can be found;
    // the container then gets no segments here.
    GetP2TopClip(MakeP2ClipFilePath(path, P2Place::existing, u"XML"), path, cardRoots, topClipPath, globalClipID);
    if (!topClipPath.empty()) BuildP2SpannedSegments(topClipPath, globalClipID, container.mSegments, cardRoots);
    for (const auto& segment : container.mSegments)
        container.mSegmentLists.push_back(MakeP2ClipFilePath(segment->mPath, P2Place::existing, u"XML"));
}

void GetP2TopClip(const std::u16string& clipXmlPath, const std::u16string& mediaPath,
                  const std::vector<std::u16string>& cardRoots, std::u16string& topClipPath,
                  std::u16string& globalClipID) {
    uint64_t time = 0;
    // Both results are left as the caller set them, so they must be initialized before the call.
    if (HSX::File::GetLastModificationTime(clipXmlPath, time) < 0) return;
    auto top = P2TopClipCache().Find(clipXmlPath, time);
    // The top clip can vanish while the XML file keeps its time, so the stored path is tested
    // again. An empty stored path is a valid answer and is not looked up anew.
    const bool isGone = top && !top->mMediaPath.empty() && !FileUtils::FileOrDirExists(top->mMediaPath);
    if (!top || isGone) {
        const HSX::ReadWatch reads;
        const P2ClipRecord clip = ReadP2ClipXml(clipXmlPath);
        top = {FindP2ClipByGlobalClipID(mediaPath, clip.mTopClipName, clip.mTopGlobalClipID, cardRoots),
               clip.mGlobalClipID};
        // The card with the first clip may come later.
        const bool isMissing = !clip.mTopGlobalClipID.empty() && top->mMediaPath.empty();
        // A passing read failure or a missing first clip would otherwise stay in the cache until
        // the XML file changes.
        if (!isMissing && !reads.HasSeenFailure()) P2TopClipCache().Store(clipXmlPath, time, *top);
    }
    if (!top->mMediaPath.empty()) topClipPath = top->mMediaPath;
    if (!top->mGlobalClipID.empty()) globalClipID = top->mGlobalClipID;
}

std::u16string FindP2ClipByGlobalClipID(const std::u16string& mediaPath, const std::u16string& clipName,
                                        const std::u16string& globalClipID,
                                        const std::vector<std::u16string>& cardRoots) {
    // A name from a file must not lead out of the folder.
    if (globalClipID.empty() || clipName.find(PathUtils::kPathSeparator) != clipName.npos) return {};
    const std::u16string ownFolder = PathUtils::GetFullDirectoryPart(mediaPath);
    const std::u16string extension = zelcore::string::Std8ToUTF16String(FileUtils::GetPathExtension(mediaPath));
    // Only a shortcut: it is used when it lies in the folder being tried and its record still has
    // the identifier.
    const std::u16string known = FindP2ClipPath(globalClipID);

    // Copies of a card keep the identifiers of its clips, so the nearest clip is the right one, not the one known best.
    std::vector<std::u16string> folders{ownFolder};
    for (const std::u16string& root : cardRoots) folders.push_back(RebaseP2Path(ownFolder, root));
    // The order is the priority: the clip's own folder comes first, then the card roots as listed.
    // One folder is searched fully before the next.
    for (const std::u16string& folder : folders) {
        if (PathUtils::GetFullDirectoryPart(known) == folder && IsClip(known, globalClipID)) return known;
        for (const std::u16string& candidate : GetCandidates(folder, clipName, extension))
            if (IsClip(candidate, globalClipID)) return candidate;
    }
    return {};
}

bool BuildP2SpannedSegments(const std::u16string& topClipPath, const std::u16string& globalClipID,
                            std::vector<std::shared_ptr<MediaSegment>>& segments,
                            std::vector<std::u16string>& cardRoots) {
    // Looks at the whole list, including segments that the container had before the walk.
    const auto isListed = [&](const std::u16string& path) {
        return std::ranges::any_of(segments, [&](const auto& segment) { return segment->mPath == path; });
    };
    bool isMet = false;
    // On a damaged card the clips may follow each other in a ring.
    for (std::u16string current = topClipPath; !current.empty() && !isListed(current);) {
        const P2ClipRecord clip = GetP2ClipRecord(current);
        // From top clip A with successors B and C, a call for B lists A, B and C and sets this at
        // B. If C names A again, the walk ends because A is listed.
        isMet = isMet || clip.mGlobalClipID == globalClipID;
        segments.push_back(std::make_shared<MediaSegment>(current, clip.mOffsetInShot, clip.mDuration));
        // The search starts from the top clip's folder for the whole walk, not from the folder of
        // the current clip.
        current = FindP2ClipByGlobalClipID(topClipPath, clip.mNextClipName, clip.mNextGlobalClipID, cardRoots);
    }
    // A chain that does not hold the clip asked for belongs to another shot, so segments and card
    // roots are both emptied.
    if (isMet) return true;
    segments.clear();
    cardRoots.clear();
    return false;
}

} // namespace Zarquin
