#pragma once

#include "Brastel/SegmentedMemoryBuffer.h"
#include "Decoding/GOPDecoder.h"
#include "HostFrames.h"
#include "Plexon/VideoFrames.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <set>
#include <vector>

class MainConceptDecoder;

namespace Zarquin {

class EssenceDescriptor;
class MediaFileDescriptor;

/** Reads and decodes the group of pictures around one frame, for MPEG-2, MPEG-4 and proxy files.
 *
 *  Each request has a decoder of its own. What the decoders of a file share lies in its MediaFileDescriptor: the frames
 *  that one of them has taken on, so that no group is read twice, and the gates of those who wait for such a frame.
 *  Decoded frames go into the host's cache, at one size.
 *
 *  Frame numbers count frames as they are shown, as the callers count those of the file. Answers are host result codes.
 *
 *  Order of calls: ReadGOP, then DecodeGOP after kNoError and kNothingToDo. CancelFrameInGOP may come from another
 *  thread at any time. */
class GOPDecoderDeprecated {
public:
    using FrameSize = GOPDecoder::FrameSize;

    /// `synchronousOrigin`: made for a caller that waits for its frame.
    GOPDecoderDeprecated(std::shared_ptr<EssenceDescriptor> essence, std::shared_ptr<MediaFileDescriptor> file,
                         FrameSize size, Importer::HostFrames hostFrames, bool synchronousOrigin);
    virtual ~GOPDecoderDeprecated();
    GOPDecoderDeprecated(const GOPDecoderDeprecated&) = delete;
    GOPDecoderDeprecated& operator=(const GOPDecoderDeprecated&) = delete;

    /** kNoError when there is something to decode; kFrameInFlight when another decoder has the frame, and opens its
     * gate when it is done; kNothingToDo when the cache has it or the request was cancelled. `leaveOut`: frames at the
     * start that need the group before may stay unread. */
    int32_t ReadGOP(int64_t frame, bool leaveOut);
    /** kNoError when the requested frame was decoded; kNothingToDo when all was cancelled; kNoDecoder. Afterwards no
     *  frame of the group is in flight: one that failed was replaced by its neighbour, and the user told. */
    int32_t DecodeGOP();
    /// Gives the whole group up, but for frames that somebody waits for.
    void CancelFrameInGOP(int64_t frame);
    /// Puts a black picture in the place of a frame that is not written yet.
    void CacheErrorFrame(int64_t frame);

    const std::shared_ptr<MediaFileDescriptor>& GetMediaFileDescriptor() const { return mMediaFileDescriptor; }

private:
    int32_t ReadGOPForProxy(int64_t frame);
    /// Nobody may go on waiting for a frame that cannot be read.
    void ReportReadError(int64_t frame);

    bool GetNextDecodedFrame(QPixHandle& picture, int32_t& temporalReference, int32_t& flag);
    /// The frame that the next picture of the decoder is.
    int64_t MapOutputFrame(int64_t position, int32_t keyGroup, int32_t temporalReference) const;
    /// Hold the file's mGOPRequestMutex.
    int32_t CompleteFrame(int64_t frame);
    /// The nearest decoded frame, rather one before; -1 for none.
    int64_t FindSubstituteFrame(int64_t frame) const;

    host::QPixReference LookUpCachedFrame(int64_t frame) const;
    bool IsFrameCached(int64_t frame) const { return LookUpCachedFrame(frame) != nullptr; }

    const std::shared_ptr<EssenceDescriptor> mEssenceDescriptor;
    const std::shared_ptr<MediaFileDescriptor> mMediaFileDescriptor;
    const FrameSize mFrameSize;
    const Importer::HostFrames mHostFrames;
    const bool mSynchronousOrigin;
    const bool mDecodeToFullRange;

    std::shared_ptr<MainConceptDecoder> mDecoder;
    SegmentedMemoryBuffer mCompressedData{0};
    int64_t mRequestedFrame = 0;
    int64_t mStartPosition = 0;       ///< stored position of the first edit unit read
    int32_t mKeyFrameInterval = 0;    ///< edit units from the first key frame to the second
    int32_t mFramesToProcess = 0;     ///< pictures to decode
    std::vector<int64_t> mGOPFrames;  ///< frames read, in stored order; guarded by the file's mGOPRequestMutex
    std::set<int64_t> mDecodedFrames; ///< guarded in the same way
    std::atomic<bool> mCanceled = false;
};

} // namespace Zarquin
