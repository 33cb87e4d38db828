/*
 * Decodes the pictures of a group in stored order and puts them into the host's cache in the sizes
 * asked for. DecodeGOP starts the decoder or resumes from mProgress, and DecodePictures asks
 * ChooseNext before each picture whether to go on, rest or end. A resting group keeps its decoder
 * and its place for the next DecodeGOP. At the end the decoder is given up and Complete deals with
 * requests that are left. mMutex guards the requests and counters but is not held while a picture
 * is decoded or transferred.
 */
#include "Brastel/MainConceptDecoder.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecodeStatistics.h"
#include "Decoding/GOPDecoder.h"
#include "Decoding/GOPDecoderManager.h"
#include "Decoding/GOPFrameTransfer.h"
#include "Decoding/PictureReferences.h"
#include "FileModel/MediaFileDescriptor.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/Strings.h"
#include "zelcore/Utility.h"

#include <algorithm>

namespace Zarquin {

using zelcore::threads::ScopedLock;

namespace {

constexpr const char* kTraceCategory = "GOPDecoder";

// Shared by all decoders of the process, hence atomic.
std::atomic<int32_t> gSimulatedDecodes = 0;
zelcore::debug::TraceRecorderProvider gTraceRecorder("import.zarquin.GOPDecoder");

} // namespace

/// Which frame each picture of the decoder is.
class GOPDecoder::OutputMap {
public:
    // Skipped entries get no place in mFrames, so picture numbers count only what is really
    // decoded. Group bases are taken from every intra entry, skipped or not.
    OutputMap(const std::vector<GOPEntry>& entries, bool isInStoredOrder) : mIsInStoredOrder(isInStoredOrder) {
        for (const GOPEntry& entry : entries) {
            if (!entry.mSkip) mFrames.push_back(entry.mFrame);
            if (entry.mFrameType == kIntra) mGroupBases.push_back(entry.mGroupBase);
        }
    }

    /// `group` counts the groups of pictures that the stream itself knows; the temporal reference is the place in one.
    /// -1 for a picture that is no frame.
    int64_t MapOutput(size_t picture, size_t group, int32_t temporalReference) const {
        if (picture >= mFrames.size()) {
            ZEL_TRACE(kTraceCategory, 5,
                      "non-skipped entry not found, offset " << picture << " for GOP including frame " << GetFirst());
            return -1;
        }
        const int64_t expected = mFrames[picture];
        // For AVC and HEVC the order of the entries alone decides, and the temporal reference is
        // ignored.
        if (mIsInStoredOrder) return expected;
        if (group >= mGroupBases.size()) {
            ZEL_TRACE(kTraceCategory, 5, "no info at count " << group << " for GOP including frame " << GetFirst());
            return expected;
        }
        // With a group base of 12, temporal reference 2 is frame 14. If the entries expected
        // another frame, the stream's own numbering wins and the difference is only traced.
        const int64_t frame = mGroupBases[group] + temporalReference;
        if (frame != expected)
            ZEL_TRACE(kTraceCategory, 5, "Temporal frame not expected. " << frame << " vs " << expected);
        return frame;
    }

private:
    int64_t GetFirst() const { return mFrames.empty() ? -1 : mFrames.front(); }

    const bool mIsInStoredOrder;
    std::vector<int64_t> mFrames; ///< in stored order
    std::vector<int64_t> mGroupBases;
};

/// Where the decoder is in the group.
struct GOPDecoder::Progress {
    // The order of the members matters, since DecodePictures fills and unpacks them by position.
    OutputMap output;
    PictureReferences references;
    size_t group = 0;
    int32_t picture = 0;
    int64_t latest = -1;
};

// Defined here because Progress, which mProgress owns, is a complete type only from this point on.
GOPDecoder::~GOPDecoder() = default;

// Returns true when the group rests or ends with no request open, and false when it ends with
// frames still outstanding. Those are then handled by Complete.
bool GOPDecoder::DecodeGOP() {
    bool isServed = false;
    std::shared_ptr<MediaFileDescriptor> file;
    {
        const ScopedLock lock(mMutex, "DecodeGOP start");
        // Kept locally because ChooseNext drops the member when the group goes to rest, and the
        // manager is still needed after that.
        file = mMediaFileDescriptor;
        mRest = Rest::none;
        // Only a group that has not begun can be closed here; a resumed one leaves that to
        // ChooseNext.
        isServed = !mProgress && CloseWithoutRequests();
    }
    if (!isServed) {
        ZEL_PROFILE("Zarquin::DecodeGOP", 6);
        const zelcore::debug::TraceRecorderBlock block(gTraceRecorder, "Decoding", mGOPEntries.front().mFrame);
        ZEL_TRACE(kTraceCategory, 9,
                  "DecodeGOP starting at frame " << mGOPFirstFrame << ", mFramesToProcess: " << mGOPEntries.size());
        // A resumed group skips StartDecoder. If a start fails, the group counts as ended and no
        // picture is tried.
        const bool hasEnded = !(mProgress || StartDecoder()) || DecodePictures();
        if (!hasEnded) {
            file->GetGOPDecoderManager().ServiceQueue();
            return true;
        }
        mProgress.reset();
        mDecoder.reset(); // the next group can have it
        const ScopedLock lock(mMutex, "DecodeGOP error case");
        isServed = mOfficialFrameRequests.empty();
        if (!isServed)
            ZEL_TRACE(kTraceCategory, 6,
                      "DecodeGOP left up to " << mOfficialFrameRequests.size() << " frame(s) outstanding, like "
                                              << mOfficialFrameRequests.begin()->first);
    }
    // Called without the lock, which Complete takes and releases by itself, and after the decoder
    // is given up, as Complete services the queue of waiting groups.
    Complete();
    return isServed;
}

bool GOPDecoder::IsAVCOrHEVC() const {
    return mEssenceDescriptor->mCodec == "avc "_codec || mEssenceDescriptor->IsHEVC();
}

bool GOPDecoder::StartDecoder() {
    mDecoder = BorrowMainConceptDecoder(*mEssenceDescriptor, *mMediaFileDescriptor, mHostFrames.GetImporterID(),
                                        mDecodeToFullRange);
    if (!mDecoder) return false;
    return StartMainConceptDecoder(*mDecoder, mCompressedData, *mEssenceDescriptor, *mMediaFileDescriptor);
}

bool GOPDecoder::DecodePictures() {
    if (!mProgress) {
        std::vector<PictureReferences::Picture> pictures;
        for (const GOPEntry& entry : mGOPEntries) // nobody writes them after reading
            if (!entry.mSkip) pictures.push_back({entry.mFrame, entry.mFrameType, entry.mIsKeyFrame});
        mProgress.reset(
            new Progress{{mGOPEntries, IsAVCOrHEVC()},
                         {mEssenceDescriptor->mCodec, std::move(pictures), mLeadIn.GetOwnUnits(mCompressedData)}});
        // Runs once per group, before its first picture; a resumed group has it behind it.
        mLeadIn.Decode(*mDecoder, mProgress->references);
    }
    // These names refer to the members of mProgress, so what the loop changes survives a rest.
    auto& [output, references, group, picture, latest] = *mProgress;
    zelcore::utility::Timer timer;
    timer.Start();
    for (; picture < mUnitCount; ++picture) {
        const Next next = ChooseNext();
        // The picture number has not moved yet, so the next call goes on with this same picture.
        if (next == Next::rest) return false;
        if (next == Next::end) break;
        int32_t temporalReference = 0, flag = 0;
        const bool isDecoded = references.IsNextWhole(mDecoder->QueueNextPicture(temporalReference, flag));
        // The first picture belongs to group 0 anyway, so its flag is not counted. With the flag
        // set at pictures 0 and 6, pictures 0 to 5 are in group 0 and those from 6 on in group 1.
        if (picture > 0 && flag == 1) ++group;
        // A failed picture has its place too.
        const int64_t frame = output.MapOutput(picture, group, temporalReference);
        if (!isDecoded) {
            ZEL_TRACE(kTraceCategory, 1, "GOPDecoder failed near frame " << latest);
        } else if (frame >= 0) {
            DeliverPicture(frame);
            latest = frame;
            RecordDecodeTime(DecodedBy::software, timer.Lap());
        }
    }
    ZEL_TRACE(kTraceCategory, 6,
              "DecodeGOP decoded " << picture << " frames in the range " << mGOPFirstFrame << "-" << mGOPLastFrame);
    return true;
}

// The order of the tests is the priority: a closed group ends, open requests are served, an
// unwanted rest is given up, and only then is decoding ahead considered.
GOPDecoder::Next GOPDecoder::ChooseNext() {
    const ScopedLock lock(mMutex, "DecodeGOP checking mInFlightFrames");
    if (mIsClosed) return Next::end;
    if (!mOfficialFrameRequests.empty()) return Next::picture;
    if (mIsLaterUnwanted) {
        if (mCanceledCount > 0)
            ZEL_TRACE(kTraceCategory, 8, "DecodeGOP canceled an entire gop decode during the decode phase.");
        CloseWithoutRequests();
        return Next::end;
    }
    // Who steps through a clip waits for one frame after the other, and finds the next ones in the cache. Others who
    // wait should not be held up by that.
    const bool isForLater = sWaiters == 0 && mCanceledCount == 0 && HasRoomForLater() &&
                            zelcore::debug::DebugDatabase::Instance().GetFlag("GOPDecoderManager.DecodeFullGOP", true);
    if (isForLater) return Next::picture;
    // A resting group does not hold on to its file. The member has to be set again before the next
    // DecodeGOP, which uses it at once.
    mMediaFileDescriptor.reset();
    mRest = Rest::resting;
    return Next::rest;
}

uint64_t GOPDecoder::GetCacheCapacity() const {
    // ChooseNext already holds mMutex when it arrives here through HasRoomForLater, so the mutex
    // has to allow the same thread to lock it twice.
    const ScopedLock lock(mMutex, "GetCacheCapacity");
    return Importer::HostFrames::GetCapacity(
        {mPreferredSize.mWidth, mPreferredSize.mHeight, mEssenceDescriptor->mPixelFormat});
}

bool GOPDecoder::HasRoomForLater() const {
    // Going on is cheap, so a second or so is enough. Hosts that play fill their cache with what they show next, and
    // several clips share it.
    constexpr uint64_t kMostPictures = 24, kPartOfCache = 8;
    // With a capacity of 400 the share is 50 pictures: if 30 are there to be shown, decoding ahead
    // stops at 20 more. With none to show, the limit of 24 is reached first.
    return mPicturesForLater < kMostPictures && mPicturesToShow + mPicturesForLater < GetCacheCapacity() / kPartOfCache;
}

void GOPDecoder::DeliverPicture(int64_t frame) {
    std::vector<FrameSize> sizes;
    {
        const ScopedLock lock(mMutex, "DecodeGOP checking mDimensions");
        if (mIsClosed) return; // given up while it was decoded, and the host has heard of it
        const auto requests = mOfficialFrameRequests.find(frame);
        // A frame nobody has asked for is stored in the preferred size only.
        sizes = requests == mOfficialFrameRequests.end() ? std::vector{mPreferredSize} : requests->second;
        // Counts pictures decoded in a row with no request open; one open request, for whatever
        // frame, sets it back to 0.
        mPicturesForLater = mOfficialFrameRequests.empty() ? mPicturesForLater + 1 : 0;
        mPicturesToShow += mOthersFrames.contains(frame);
        mDecodedFrames.insert(frame);
        mDeliveredFrame = frame;
        mDeliveredSizes = sizes;
    }
    // Keeps only the sizes that were stored. The others stay in the requests, where Complete finds
    // them and looks for a substitute.
    std::erase_if(sizes, [&](FrameSize size) { return !StashPicture(frame, size); });
    const ScopedLock lock(mMutex, "DecodeGOP got frame");
    mDeliveredFrame = -1;
    if (sizes.empty()) return; // a neighbour will replace it
    mFramesInProcess.erase(frame);
    RemoveRequests(frame, sizes);
}

bool GOPDecoder::StashPicture(int64_t frame, FrameSize size) const {
    const auto width = static_cast<int32_t>(size.mWidth), height = static_cast<int32_t>(size.mHeight);
    const auto picture = TransferPicture(*mEssenceDescriptor, *mDecoder, width, height,
                                         IsAVCOrHEVC() ? height : mDecoder->GetDecodeBufferHeight(),
                                         [&] { return mDecoder->TransferCurrentPicture(); });
    // Asked even when the transfer has failed, so the simulation sees each transfer.
    const bool isDropped = IsErrorSimulated("GOPDecoderManager.SimulateDecodeError", gSimulatedDecodes);
    if (!picture || isDropped) return false;

    const int64_t duration = mMediaFileDescriptor->mVideoFormat->mDuration;
    // A clip that starts at 100 and lasts 50 takes frames up to 149. Later ones return true
    // without being stored, so their requests count as served and no substitute is sought. A
    // negative duration sets no limit.
    if (duration >= 0 && frame >= mMediaFileDescriptor->mStartPosition + duration) {
        ZEL_TRACE(kTraceCategory, 7,
                  "Discarding frame " << frame << " as it's outside the reported duration of the clip.");
        return true;
    }
    ZEL_TRACE(kTraceCategory, 7,
              zelcore::string::UTF16ToUTF8String(mMediaFileDescriptor->mFilePath)
                  << " : Stashing frame in cache (" << width << " x " << height << "): " << frame);
    mHostFrames.Add(picture.get(), frame);
    return true;
}

} // namespace Zarquin
