/*
 * Holds a clip as a list of segments and tells which of them covers a picture or sound position.
 * Initialize builds the list, from the camera's metadata where files belong together and otherwise
 * from the file alone, then opens the files in order and links each new video descriptor to the
 * one before. A single segment is returned by the lookups without a range check. With several, a
 * picture lookup that finds its segment also releases the file handles of the others.
 */
#include "Clips/ParentMediaContainer.h"

#include "Clips/CanonXFSpanDetector.h"
#include "Clips/P2SpannedClips.h"
#include "Codecs/EssenceDescriptor.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/Paths.h"
#include "HSX/ReadWatch.h"
#include "mxf/StructuralMetadata.h"

#include <algorithm>

namespace Zarquin {

namespace {

bool IsSamePath(const std::u16string& a, const std::u16string& b) {
    return EqualsNoCase(HSX::PathUtils::ToNormalizedPath(a), HSX::PathUtils::ToNormalizedPath(b));
}

/// Appends nothing for a file that is a clip of its own.
void AddSpannedSegments(const std::u16string& path, const Structural::Preface* preface,
                        ParentMediaContainer& container) {
    const auto* writer = preface ? preface->identification(0) : nullptr;
    if (!writer || !writer->companyName()) return;
    if (writer->companyName()->value() == u"CANON") {
        CanonXFSpanDetector().Detect(path, container);
    } else if (IsP2File(*preface)) {
        AddP2SpannedSegments(path, container);
    }
    // The camera's list may end before the file, or be about another one of that name.
    auto& segments = container.mSegments;
    // An emptied list makes BuildSegments fall back to the file on its own.
    if (std::ranges::none_of(segments, [&](const auto& segment) { return IsSamePath(segment->mPath, path); }))
        segments.clear();
    // Segment lists are kept only for clips of several files; the copying of clips takes their
    // presence as the sign of such a clip.
    if (segments.size() < 2) container.mSegmentLists.clear();
}

} // namespace

bool ParentMediaContainer::Initialize(const std::u16string& path) {
    BuildSegments(path);
    int64_t duration = 0;
    for (const auto& segment : mSegments) duration += segment->mDuration;
    mDuration = duration;
    std::shared_ptr<MediaFileDescriptor> before;
    for (const auto& segment : mSegments) {
        // Must be read before OpenFiles, after which the segment has a descriptor. A descriptor
        // that was there already keeps its link.
        const bool isNew = !segment->mVideoFile;
        const bool isOpen = segment->OpenFiles(segment->mPath);
        if (isNew) segment->mVideoFile->mPieceBefore = before;
        if (!isOpen) return false;
        before = segment->mVideoFile;
    }
    return !mSegments.empty();
}

size_t ParentMediaContainer::BuildSegments(const std::u16string& path) {
    // A list that is already built is kept, so repeated calls do not read the files again.
    return mSegments.empty() ? BuildSegments(std::make_shared<MediaFileDescriptor>(path, 0)) : mSegments.size();
}

size_t ParentMediaContainer::BuildSegments(const std::shared_ptr<MediaFileDescriptor>& file) {
    const std::u16string& path = file->mFilePath;
    const HSX::ReadWatch reads;
    // The file itself tells whether it may have others beside it.
    if (file->OpenFile(false)) AddSpannedSegments(path, file->GetPreface().get(), *this);
    // A failed read must not pass for a clip of one file. With both lists empty Initialize returns
    // false, and a later call builds anew.
    if (reads.HasSeenFailure()) {
        mSegments.clear();
        mSegmentLists.clear();
        return 0;
    }
    if (mSegments.empty()) {
        // The length is not known here and stays 0; GetLength takes it from the video file when
        // there is one segment.
        mSegments.push_back(std::make_shared<MediaSegment>(path, 0, 0));
        mSegments.front()->mVideoFile = file;
    }
    return mSegments.size();
}

std::shared_ptr<MediaSegment> ParentMediaContainer::GetSegmentForPosition(int64_t position) {
    if (mSegments.size() == 1) return mSegments.front();
    const auto essence = mEssenceDescriptor.Get();
    // Segments count in edit units, so the position is scaled first. The end is exclusive: with
    // segments of 100 and 50 units, unit 100 belongs to the second. Unit 150 lies in neither and
    // gets the first, with no handles released.
    const int64_t editUnit = essence ? static_cast<int64_t>(essence->ScaleFrameCount(position)) : position;
    for (const auto& segment : mSegments) {
        if (editUnit < segment->mStart || editUnit >= segment->mStart + segment->mDuration) continue;
        ReleaseFilesExcept(segment);
        return segment;
    }
    return mSegments.empty() ? nullptr : mSegments.front();
}

std::shared_ptr<MediaSegment> ParentMediaContainer::GetSegmentForFrame(int64_t frame) {
    const auto essence = mEssenceDescriptor.Get();
    return GetSegmentForPosition(frame + (essence ? essence->mLeadingFrames : 0));
}

// Turns the position into one within the segment found. With two segments of 48000 samples, 50000
// gives the second and becomes 2000. With one segment, or a position outside them, it stays
// unchanged.
std::shared_ptr<MediaSegment> ParentMediaContainer::GetSegmentForAudioPosition(int64_t& samplePosition) const {
    if (mSegments.size() == 1) return mSegments.front();
    int64_t start = 0;
    for (const auto& segment : mSegments) {
        const int64_t length = segment->GetSoundLength();
        if (samplePosition >= start && samplePosition < start + length) {
            samplePosition -= start;
            return segment;
        }
        start += length;
    }
    return mSegments.empty() ? nullptr : mSegments.front();
}

int64_t ParentMediaContainer::GetLength(const MediaSegment& segment) const {
    const auto file = segment.GetVideoFileDescriptor();
    return mSegments.size() == 1 && file ? file->mVideoFormat->mDuration : segment.mDuration;
}

int64_t ParentMediaContainer::GetFirstEditUnit(const MediaSegment& segment) const {
    const auto essence = mEssenceDescriptor.Get();
    // The counterpart of the addition in GetSegmentForFrame: a start of 100 with 3 leading frames
    // gives 97, while the first segment stays at 0.
    return segment.mStart > 0 && essence ? segment.mStart - essence->mLeadingFrames : segment.mStart;
}

int32_t ParentMediaContainer::GetFileCount() const { return mSegments.empty() ? 0 : mSegments.front()->GetFileCount(); }

void ParentMediaContainer::CloseFiles() {
    mPacketReaders.Close();
    if (mSegments.size() == 1) {
        mSegments.front()->CloseFiles();
    } else {
        // No segment equals null, so all of them release their handles but are not closed.
        ReleaseFilesExcept(nullptr);
    }
}

void ParentMediaContainer::EndWorkForLater() const {
    for (const auto& segment : mSegments)
        if (const auto file = segment->GetVideoFileDescriptor()) file->EndWorkForLater();
}

void ParentMediaContainer::EndPictures() {
    // The order counts: work is refused before the groups close, and the packet readers are closed
    // after Finish has returned.
    mPictureWork.Refuse();
    for (const auto& segment : mSegments)
        if (const auto file = segment->GetVideoFileDescriptor()) file->CloseGroups();
    mPictureWork.Finish();
    mPacketReaders.Close();
}

void ParentMediaContainer::ReleaseFilesExcept(const std::shared_ptr<MediaSegment>& kept) {
    for (const auto& segment : mSegments)
        if (segment != kept) segment->ReleaseFileHandles();
}

void ParentMediaContainer::ReleaseSoundFilesExcept(const std::shared_ptr<MediaSegment>& kept) const {
    for (const auto& segment : mSegments) {
        const auto files = segment->mAudioFiles.Get();
        if (segment != kept) std::ranges::for_each(*files, &MediaFileDescriptor::ReleaseFileHandles);
    }
}

} // namespace Zarquin
