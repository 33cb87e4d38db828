#pragma once

#include "Clips/MediaSegment.h"
#include "Decoding/PictureWork.h"
#include "Readers/PacketReaders.h"
#include "SharedSlot.h"
#include "host/QPix.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace Zarquin {

class EssenceDescriptor;

/** A clip: its segments in order. Most clips are one file and one segment; a camera may have split a recording over
 *  several files and cards.
 *
 *  The list is built when the clip is opened, before other threads use it, and does not change any more. Each file
 *  locks itself. Of a split clip only the segment that was asked for last keeps its files open. */
class ParentMediaContainer {
public:
    /** Finds the segments of the clip that the file belongs to, and opens them. False when one cannot be opened. A
     *  second call keeps the segments and opens their files again. Exceptions of the MXF library pass to the caller. */
    bool Initialize(const std::u16string& path);
    /** Fills an empty list of segments, at least with one for the file itself, and answers their count. The list stays
     *  empty when a read failed that might have told of others. */
    size_t BuildSegments(const std::u16string& path);
    /// The same for a file that is open already. The list must be empty.
    size_t BuildSegments(const std::shared_ptr<MediaFileDescriptor>& file);

    /// The segment that holds an edit unit of the clip; the first one when none does.
    std::shared_ptr<MediaSegment> GetSegmentForPosition(int64_t position);
    /// The same for a frame as the host counts them, without those at the start that cannot be decoded.
    std::shared_ptr<MediaSegment> GetSegmentForFrame(int64_t frame);
    /** The segment that holds a sample, whose position then counts from the segment's start. The first one, and the
     *  position unchanged, when none does. */
    std::shared_ptr<MediaSegment> GetSegmentForAudioPosition(int64_t& samplePosition) const;

    /// Edit units of one segment. A clip of one file must have been described.
    int64_t GetLength(const MediaSegment& segment) const;
    /// Edit units of the clip before a segment, without those at the start that cannot be decoded.
    int64_t GetFirstEditUnit(const MediaSegment& segment) const;
    /// Files of the first segment.
    int32_t GetFileCount() const;
    void CloseFiles();
    /// Gives up the file handles of all segments but one; an empty pointer means all.
    void ReleaseFilesExcept(const std::shared_ptr<MediaSegment>& kept);
    /// The same for files of sound alone. Pictures may be read in another segment.
    void ReleaseSoundFilesExcept(const std::shared_ptr<MediaSegment>& kept) const;

    /** The pseudo-frame "@NFO": a `host::FileInfoFrame` about the first segment's video file, in a new buffer of the
     *  host. Answers `host::kNoError`, `kOperationFailed` without a segment, `kNoBuffer` when the host makes none. */
    int32_t MakeFileInfoFrame(QPixHandle& frame, uint64_t& size) const;
    /** The pseudo-frame "@MIX": the clip's `StreamInfo` as a JSON text behind its length, in a new buffer of the host.
     *  Answers `host::kNoError` or `kNoBuffer`. */
    int32_t MakeStreamInfoFrame(QPixHandle& frame, uint64_t& size) const;

    /// Groups that are at work now end with the last picture that somebody wants.
    void EndWorkForLater() const;
    /** Other files have taken the place of the clip's: drops all requests for its pictures, and none begins any more.
     *  Returns when those have ended that were at work. */
    void EndPictures();

    std::vector<std::shared_ptr<MediaSegment>> mSegments;
    /// The camera's files that tell which segments a split recording has. Without them each is a clip of its own.
    std::vector<std::u16string> mSegmentLists;
    /// The clip took the place of another one, whose compressed frames the host may still keep.
    std::atomic<bool> mIsReplacement = false;
    PictureWork mPictureWork; ///< every request for a picture has a permit while it reads, and while it computes
    PacketReaders mPacketReaders;
    std::atomic<int64_t> mDuration = 0;               ///< edit units of all segments
    SharedSlot<EssenceDescriptor> mEssenceDescriptor; ///< empty until the clip is described; each description sets it
};

using SegmentList = ParentMediaContainer;

} // namespace Zarquin
