#pragma once

#include "Brastel/SegmentedMemoryBuffer.h"
#include "Decoding/GOPDecoder.h"
#include "Decoding/GroupsInFlight.h"
#include "Decoding/LeadIn.h"
#include "HostFrames.h"
#include "host/QPix.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <utility>
#include <vector>

class MainConceptDecoder;

namespace Zarquin {

class EssenceDescriptor;
class MediaFileDescriptor;

/** Reads and decodes the group of pictures around one frame, for MPEG-2, MPEG-4 and proxy files.
 *
 *  Each request has a decoder of its own. What the decoders of a file share lies in its GroupsInFlight. Decoded frames
 *  go into the host's cache, at one size.
 *
 *  Frame numbers count frames as they are shown, as the callers count those of the clip. Answers are host result codes.
 *
 *  Order of calls: ReadGOP, and after kNoError DecodeGOP. CancelFrameInGOP may come from another thread at any time.
 *  However a decoder ends, no frame stays in flight because of it, and the host hears of each one that was left to this
 *  decoder and does not come. */
class GOPDecoderDeprecated {
public:
    using FrameSize = GOPDecoder::FrameSize;

    /// `synchronousOrigin`: made for a caller that waits for its frame, and whom no cancel concerns.
    GOPDecoderDeprecated(std::shared_ptr<EssenceDescriptor> essence, std::shared_ptr<MediaFileDescriptor> file,
                         FrameSize size, Importer::HostFrames hostFrames, bool synchronousOrigin);
    virtual ~GOPDecoderDeprecated();
    GOPDecoderDeprecated(const GOPDecoderDeprecated&) = delete;
    GOPDecoderDeprecated& operator=(const GOPDecoderDeprecated&) = delete;

    /** kNoError when there is something to decode; kFrameInFlight when another decoder has the frame, and opens its
     *  gate when it is done; kNothingToDo when the cache has it or the request was cancelled. `leaveOut`: frames at the
     *  start that need the group before may stay unread. */
    int32_t ReadGOP(int64_t frame, bool leaveOut);
    /** kNoError when the requested frame was decoded; kNothingToDo when all was cancelled; kNoDecoder. A frame that
     *  failed, or refers to one that did, is replaced by its neighbour, and the user told. */
    int32_t DecodeGOP();
    /// For a caller that waits, once it is decoded: other clips may have driven it out of the cache already.
    host::QPixReference TakeRequestedPicture() { return std::move(mRequestedPicture); }
    /// Gives the whole group up, but for frames that somebody waits for.
    void CancelFrameInGOP(int64_t frame);
    /// Puts a black picture in the place of a frame that is not written yet.
    void CacheErrorFrame(int64_t frame);

    /// As the file's decoders know a frame of this one.
    FrameInFlight InFlight(int64_t frame) const { return mGroup.GetInFlight(frame); }
    const std::shared_ptr<MediaFileDescriptor>& GetMediaFileDescriptor() const { return mMediaFileDescriptor; }

private:
    struct Picture {
        int64_t position;   ///< stored
        int64_t frame;      ///< by the frame index; -1 or lower for one that is never shown
        uint8_t prediction; ///< bits of the index
    };
    struct MissingFrame {
        int64_t frame;
        int64_t substitute; ///< -1 when nothing replaces it
    };

    // Reading, with the file's lock. kNoError with something in mPictures, or why not.
    int32_t ReadPictures(int64_t frame, bool leaveOut);
    int32_t ReadGOPForProxy(int64_t frame);

    /// Takes on the frames that were read. kNothingToDo when all was cancelled.
    int32_t TakeOnPictures();
    /// Ends all frames that were taken on: nobody may go on waiting for one that will not come.
    void CompleteFrames();
    void ReportReadError(int64_t frame);

    // Decoding
    int32_t DecodePictures();
    /// So many pictures that nobody asked for may come before and behind the requested one.
    int64_t GetRoomInCache() const;
    /// The frame that a decoded picture is. `groupStart` is the stored position of the latest group header, if any.
    int64_t MapOutputFrame(const Picture& picture, std::optional<int64_t> groupStart, int32_t temporalReference) const;
    /// False when the decoder's current picture cannot be had.
    bool CachePicture(MainConceptDecoder& decoder, int64_t frame);
    /// Fills the place of a frame that is about to end, if it is to be replaced, and answers what has to be told.
    std::optional<MissingFrame> CompleteFrame(int64_t frame, bool isInFlight, bool isLeft, bool isReplaced);
    /// The nearest decoded frame, rather one before; -1 for none.
    int64_t FindSubstituteFrame(int64_t frame) const;

    host::QPixReference LookUpCachedFrame(int64_t frame) const;
    bool IsFrameCached(int64_t frame) const { return LookUpCachedFrame(frame) != nullptr; }

    const std::shared_ptr<EssenceDescriptor> mEssenceDescriptor;
    const std::shared_ptr<MediaFileDescriptor> mMediaFileDescriptor;
    const FrameSize mFrameSize;
    const Importer::HostFrames mHostFrames;
    const bool mSynchronousOrigin;

    SegmentedMemoryBuffer mCompressedData{0};
    LeadIn mLeadIn; ///< lies first in it
    int64_t mRequestedFrame = 0;
    std::vector<Picture> mPictures; ///< to decode, in stored order
    std::set<int64_t> mDecodedFrames;
    host::QPixReference mRequestedPicture;
    GroupsInFlight::Group mGroup;
};

} // namespace Zarquin
