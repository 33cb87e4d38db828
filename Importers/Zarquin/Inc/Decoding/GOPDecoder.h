#pragma once

#include "Brastel/SegmentedMemoryBuffer.h"
#include "Decoding/LeadIn.h"
#include "HostFrames.h"
#include "mxf/Forward.h"
#include "zelcore/Threads.h"

#include <atomic>
#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <vector>

class MainConceptDecoder;

namespace Zarquin {

class EssenceDescriptor;
class IndexTable;
class MediaFileDescriptor;

/** Reads and decodes one group of pictures of an H.264 or HEVC file, for all who ask for a frame of it.
 *
 *  A group here is the run of edit units from the key frame where decoding must start until the frames asked for, and
 *  those that share their references, are complete. Decoded frames go into the host's cache, each at every size
 *  that was asked for. When the decoder completes, nobody is left waiting: a frame that failed, or refers to one that
 *  did, is replaced by the nearest one in the cache, and the host's user is told. Without one the host hears that the
 *  frame will not come.
 *
 *  Frame numbers count frames as they are shown, as the callers count those of the file; stored positions count edit
 *  units in the file.
 *
 *  Order of calls: FindGOP, a first RegisterOfficialDecodeRequest, ReadGOP on an I/O thread, DecodeGOP on a CPU thread.
 *  Registering and cancelling are allowed from any thread at any time. Always held by shared pointer.
 *
 *  When all that was asked for is there, some more pictures are decoded for those who will ask next. Then the group
 *  rests: it keeps its place, and goes on when a request needs more of it. While it rests it doesn't keep its file. */
class GOPDecoder {
public:
    /// The size at which a frame is asked for, and cached.
    struct FrameSize {
        uint32_t mWidth = 0, mHeight = 0;
        auto operator<=>(const FrameSize&) const = default;
    };
    using GateSlot = std::shared_ptr<zelcore::threads::Gate>;

    GOPDecoder(std::shared_ptr<EssenceDescriptor> essence, std::shared_ptr<MediaFileDescriptor> file,
               Importer::HostFrames hostFrames);
    virtual ~GOPDecoder();
    GOPDecoder(const GOPDecoder&) = delete;
    GOPDecoder& operator=(const GOPDecoder&) = delete;

    /// Finds the bounds of the group that delivers a frame. False when the file's index does not reach there.
    bool FindGOP(int64_t frame);

    /** True when this decoder takes the request on. With `gate` the caller waits: it gets a closed gate, which opens
     * when the frame is in the cache or will not come. One caller at a time may wait for a frame. `partialDecode`: only
     * the frames asked for need to be read. */
    bool RegisterOfficialDecodeRequest(int64_t frame, FrameSize size, GateSlot* gate, bool partialDecode);
    /// Drops requests that nobody waits for, and ends the work for later.
    void CancelAllFrames();
    void CancelFrameInGOP(int64_t frame, FrameSize size);
    /// From now on only what was asked for is decoded, until somebody asks again. A group that rests is complete then.
    void EndWorkForLater();
    /// Nothing happens to groups that are at work, or about to be.
    void EndRest();
    /// Takes the decoder of a group that rests back from the pool, or lends it. False when it is gone: then the group
    /// can only end. Nothing happens to other groups.
    bool KeepDecoder(bool isKept);
    /** Drops all requests, and takes on none from now on. Who waits goes on without the frame; the host hears that the
     *  others will not come. A picture that is being decoded may still arrive. */
    void GiveUp();

    /// False when nothing is left to decode; the decoder is complete then.
    bool ReadGOP();
    /// False when requests were left over. Afterwards the decoder is complete, or rests and may be called again.
    bool DecodeGOP();
    /// Answers all requests that are left and lets the file's manager go on.
    void Complete();

    bool IsFrameCached(int64_t frame, FrameSize size) const;
    /// The frame is asked for, and the cache has it in all sizes asked for.
    bool AreAllRequestsCached(int64_t frame) const;

    /// The frames that this decoder delivers: -1 for none.
    int64_t GetFirstDeliverableFrame() const { return mFirstDeliverable; }
    int64_t GetLastDeliverableFrame() const { return mLastDeliverable; }
    /// The same with frames that belong to the group before.
    int64_t GetGOPFirstFrame() const { return mGOPFirstFrame; }
    int64_t GetGOPLastFrame() const { return mGOPLastFrame; }

    bool IsReadDone() const { return mReadDone; }
    bool IsComplete() const { return mComplete; }
    /// Where the frames arrive.
    const Importer::HostFrames& GetHostFrames() const { return mHostFrames; }
    /// Somebody waits at a gate of this decoder.
    bool HasWaiter() const { return mHasWaiter; }
    bool IsResting() const { return mRest != Rest::none; }
    /// Somebody has asked for more since it rests.
    bool IsWokenUp() const { return mRest == Rest::wokenUp; }
    /// True once when it was woken up: whoever gets it has to see to it that DecodeGOP is called. One thread at a time.
    bool TakeUpAgain();
    /// How many of its pictures the host's cache holds, if it holds nothing else.
    uint64_t GetCacheCapacity() const;
    /// Empty when the file is gone.
    std::shared_ptr<MediaFileDescriptor> GetFile() const { return mFile.lock(); }
    /// The waiter has left; its request is now one that can be cancelled.
    void StopWaiting(int64_t frame, const GateSlot& gate);

private:
    /// Prediction bits of the index.
    enum FrameType : uint8_t { kIntra = 0x00, kBackward = 0x10, kForward = 0x20, kBidirectional = 0x30 };
    static constexpr uint8_t kPrediction = 0x30;
    /// One edit unit, in stored order.
    struct GOPEntry {
        int64_t mFrame; ///< as it is shown; negative when it is not
        uint8_t mFrameType;
        bool mSkip;         ///< not delivered: it belongs to the group before, or was not read
        int64_t mGroupBase; ///< first frame shown between this unit's key frame and the next one
        bool mIsKeyFrame;
    };

    // Bounds
    /// From the key frame of one frame at least to another.
    void ScanIndex(IndexTable& index, int64_t frame, int64_t frameOfKey);
    void WidenBounds(int64_t frame);
    void DropStartOfNextGroup();
    void SkipFramesOfGroupBefore();

    // Requests. Hold mMutex.
    const GOPEntry* FindEntry(int64_t frame) const;
    /// The frame can still be delivered at this size.
    bool IsToCome(int64_t frame, FrameSize size) const;
    void VoteForSize(FrameSize size);
    /// Forgets requests that need nothing more. Who waits for the frame goes on when none is left.
    void RemoveRequests(int64_t frame, const std::vector<FrameSize>& sizes);
    /// True when there is no request. None is taken on from then on.
    bool CloseWithoutRequests();
    void RemoveGate(std::map<int64_t, GateSlot>::iterator gate);

    // Reading
    enum class ReadResult { hasData, isCanceled, hasFailed };
    ReadResult ReadGOPIntoBuffer();
    bool IsCanceledWhileReading();
    /// Neither the picture in this unit is needed, nor does another one refer to it.
    bool CanLeaveOut(GOPEntry& entry, uint8_t flags, MSDK::Pro::KLV::Packet& packet);
    /// Hold mMutex.
    bool IsUnwanted(int64_t frame);
    /// True when that entry's frame was the last one that is asked for; those behind it are skipped then.
    bool AddFrameInProcess(size_t entry);
    /// Entries from one to before another will not be delivered.
    void Skip(size_t first, size_t end);
    void ReportReadError();

    // Decoding
    class OutputMap;
    struct Progress;
    /// Their decoders give the pictures in stored order and as high as they are.
    bool IsAVCOrHEVC() const;
    bool StartDecoder();
    /// False when the group has come to rest: somebody else may work on it already.
    bool DecodePictures();
    enum class Next { picture, rest, end };
    /// When it is to rest, it does so from here on.
    Next ChooseNext();
    /// Pictures that nobody asked for yet have room beside those that wait in the host's cache to be shown.
    bool HasRoomForLater() const;
    /// Puts the decoder's picture into the cache at every size that is wanted.
    void DeliverPicture(int64_t frame);
    bool StashPicture(int64_t frame, FrameSize size) const;

    // Completion. Hold mMutex.
    struct MissingFrame {
        int64_t mFrame;
        int64_t mSubstitute;               ///< -1 when nothing replaces it
        std::vector<FrameSize> mLostSizes; ///< asked for, and still not in the cache
    };
    /// Fills the gaps that the requests have in the cache.
    std::vector<MissingFrame> SubstituteMissingFrames();
    struct Neighbour {
        int64_t mFrame;
        host::QPixReference mPicture;
    };
    /// The nearest frame that the cache has; -1 without a picture when there is none.
    Neighbour FindNeighbour(int64_t frame, FrameSize size) const;
    void OpenGates();

    host::QPixReference LookUpCachedFrame(int64_t frame, FrameSize size) const;
    /// For tests of what happens then: fails every so many times, as an entry of the debug database says.
    static bool IsErrorSimulated(const char* key, std::atomic<int32_t>& attempts);

    const std::shared_ptr<EssenceDescriptor> mEssenceDescriptor;
    const std::weak_ptr<MediaFileDescriptor> mFile;
    std::shared_ptr<MediaFileDescriptor> mMediaFileDescriptor; ///< the same; empty while the group rests
    const Importer::HostFrames mHostFrames;
    bool mDecodeToFullRange = false;

    // Set by FindGOP, then only read.
    int64_t mStartPosition = 0; ///< stored position of the key frame where reading starts
    bool mHasLeadIn = false;
    int64_t mGOPFirstFrame = 0, mGOPLastFrame = -1;
    int64_t mFirstDeliverable = -1, mLastDeliverable = -1;

    // Reading and decoding follow each other.
    std::shared_ptr<MainConceptDecoder> mDecoder;
    SegmentedMemoryBuffer mCompressedData{0};
    LeadIn mLeadIn;                      ///< lies first in it
    int32_t mUnitCount = 0;              ///< edit units in mCompressedData
    std::shared_ptr<Progress> mProgress; ///< empty until the first picture is decoded

    mutable zelcore::threads::RecursiveMutex mMutex; ///< guards what follows, up to the atomics
    std::vector<GOPEntry> mGOPEntries;
    std::set<int64_t> mFramesInProcess; ///< read and not yet delivered
    std::map<int64_t, std::vector<FrameSize>> mOfficialFrameRequests;
    std::map<int64_t, GateSlot> mFrameGates;
    std::set<int64_t> mDecodedFrames;
    int64_t mDeliveredFrame = -1; ///< goes into the cache right now, -1 for none
    std::vector<FrameSize> mDeliveredSizes;
    FrameSize mPreferredSize; ///< asked for most often
    std::map<FrameSize, uint32_t> mSizeVotes;
    bool mPartialDecode = false;
    bool mIsClosed = false;          ///< takes no requests any more
    bool mIsLaterUnwanted = false;   ///< see EndWorkForLater
    std::set<int64_t> mOthersFrames; ///< asked for by a host that does not wait
    uint64_t mPicturesToShow = 0;    ///< delivered to such a host
    uint64_t mPicturesForLater = 0;  ///< decoded since the latest one that was asked for

    std::atomic<bool> mReadDone = false, mComplete = false, mHasWaiter = false;
    /// One value, since TakeUpAgain changes it without `mMutex`, also while another operation looks at it.
    enum class Rest : uint8_t { none, resting, wokenUp };
    std::atomic<Rest> mRest = Rest::none;
    static inline std::atomic<int64_t> sWaiters = 0; ///< at the gates of all groups
    std::atomic<int32_t> mCanceledCount = 0;         ///< frames whose requests were all cancelled
};

} // namespace Zarquin
