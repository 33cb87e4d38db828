/*
 * Keeps account of who wants which frame of a group, in which sizes, and who is waiting at a gate
 * for it. A request is taken on only while the decoder is open and the frame can still come;
 * delivery, cancellation and giving up take requests away again. Once a check finds none left, the
 * decoder closes and stays closed, so no request can slip in behind that decision. A group at rest
 * can be woken by a new request, provided its decoder can be taken back. The shared state is
 * guarded by mMutex, which nested calls lock again.
 */
#include "Brastel/MainConceptDecoder.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/GOPDecoder.h"
#include "Decoding/GOPFrameTransfer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <utility>

namespace Zarquin {

using zelcore::threads::Gate;
using zelcore::threads::ScopedLock;

// Holds the file twice: mMediaFileDescriptor owns it, while mFile only lets a request that wakes a
// resting group get hold of it again.
GOPDecoder::GOPDecoder(std::shared_ptr<EssenceDescriptor> essence, std::shared_ptr<MediaFileDescriptor> file,
                       Importer::HostFrames hostFrames)
    : mEssenceDescriptor(std::move(essence)),
      mFile(file),
      mMediaFileDescriptor(std::move(file)),
      mHostFrames(std::move(hostFrames)) {
    mEssenceDescriptor->mDecoderParameters.GetValue("DecoderParameter_DecodeToFullRange", mDecodeToFullRange);
}

const GOPDecoder::GOPEntry* GOPDecoder::FindEntry(int64_t frame) const {
    const auto entry = std::ranges::find(mGOPEntries, frame, &GOPEntry::mFrame);
    return entry == mGOPEntries.end() ? nullptr : &*entry;
}

bool GOPDecoder::IsToCome(int64_t frame, FrameSize size) const {
    // A frame that is being delivered comes only in the sizes already chosen, so another size is
    // too late.
    if (frame == mDeliveredFrame) return std::ranges::count(mDeliveredSizes, size) > 0;
    // One that is read will be decoded, or replaced when that failed.
    if (mFramesInProcess.contains(frame)) return true;
    const GOPEntry* entry = FindEntry(frame);
    return entry && !entry->mSkip && !mDecodedFrames.contains(frame);
}

// Each accepted request is a vote, and the larger area wins a tie. Two votes for 960x540 beat one
// for 1920x1080, but with one each 1920x1080 is preferred. Areas are 64 bits wide so that the
// product cannot overflow.
void GOPDecoder::VoteForSize(FrameSize size) {
    ++mSizeVotes[size];
    const auto isWorse = [](const auto& a, const auto& b) {
        const auto getArea = [](FrameSize s) { return uint64_t{s.mWidth} * s.mHeight; };
        return std::pair(a.second, getArea(a.first)) < std::pair(b.second, getArea(b.first));
    };
    mPreferredSize = std::ranges::max_element(mSizeVotes, isWorse)->first;
}

// True means that the picture is in the cache or will come. In the first case the gate is left
// untouched, so there is nothing to wait for. A frame that was decoded but has dropped out of the
// cache is refused, as is a second waiter for the same frame.
bool GOPDecoder::RegisterOfficialDecodeRequest(int64_t frame, FrameSize size, GateSlot* gate, bool partialDecode) {
    if (frame < mGOPFirstFrame || frame > mGOPLastFrame) return false;
    const ScopedLock lock(mMutex, "GOPDecoder::RegisterOfficialDecodeRequest");
    if (mIsClosed) return false;
    if (mDecodedFrames.contains(frame) && IsFrameCached(frame, size)) return true;
    if (!IsToCome(frame, size) || (gate && mFrameGates.contains(frame))) return false;
    if (!KeepDecoder(true)) {
        EndRest(); // another group begins at the key frame
        return false;
    }

    // The first request sets the mode. A later one can widen a partial decode to a full one, but
    // only until the first unit is read, as units may have been left out by then. It cannot narrow
    // a full decode.
    if (mOfficialFrameRequests.empty() || (!partialDecode && mFramesInProcess.empty())) mPartialDecode = partialDecode;
    VoteForSize(size);
    std::vector<FrameSize>& sizes = mOfficialFrameRequests[frame];
    if (std::ranges::count(sizes, size) == 0) sizes.push_back(size);
    if (gate) {
        *gate = mFrameGates[frame] = std::make_shared<Gate>();
        mHasWaiter = true;
        ++sWaiters;
    } else {
        mOthersFrames.insert(frame);
    }
    mIsLaterUnwanted = false;
    if (mRest == Rest::resting) {
        mMediaFileDescriptor = mFile.lock();
        mRest = Rest::wokenUp;
    }
    return true;
}

// The gate opens only when no size is left. If frame 12 is wanted in two sizes and one is served,
// the waiter stays where it is.
void GOPDecoder::RemoveRequests(int64_t frame, const std::vector<FrameSize>& sizes) {
    if (const auto requests = mOfficialFrameRequests.find(frame); requests != mOfficialFrameRequests.end()) {
        std::erase_if(requests->second, [&](FrameSize size) { return std::ranges::count(sizes, size) > 0; });
        if (!requests->second.empty()) return;
        mOfficialFrameRequests.erase(requests);
        mOthersFrames.erase(frame);
    }
    if (const auto gate = mFrameGates.find(frame); gate != mFrameGates.end()) {
        gate->second->Open();
        RemoveGate(gate);
    }
}

// Does not open the gate, so a caller with a waiter still standing there has to do that first.
void GOPDecoder::RemoveGate(std::map<int64_t, GateSlot>::iterator gate) {
    mFrameGates.erase(gate);
    mHasWaiter = !mFrameGates.empty();
    --sWaiters;
}

void GOPDecoder::StopWaiting(int64_t frame, const GateSlot& gate) {
    const ScopedLock lock(mMutex, "StopWaiting");
    const auto found = mFrameGates.find(frame);
    // The frame may have a newer gate by now, which belongs to another waiter and must stay.
    if (found != mFrameGates.end() && found->second == gate) RemoveGate(found);
}

bool GOPDecoder::CloseWithoutRequests() {
    mIsClosed = mIsClosed || mOfficialFrameRequests.empty();
    return mOfficialFrameRequests.empty();
}

void GOPDecoder::CancelAllFrames() {
    const ScopedLock lock(mMutex, "CancelAllFrames");
    // Frames with a gate stay, because somebody is blocked on them. The count rises by frames, not
    // by sizes.
    mCanceledCount += static_cast<int32_t>(std::erase_if(
        mOfficialFrameRequests, [&](const auto& requests) { return !mFrameGates.contains(requests.first); }));
    mOthersFrames.clear();
    EndWorkForLater();
}

void GOPDecoder::EndWorkForLater() {
    const ScopedLock lock(mMutex, "EndWorkForLater");
    mIsLaterUnwanted = true;
    EndRest();
}

bool GOPDecoder::TakeUpAgain() {
    if (!IsWokenUp()) return false;
    mRest = Rest::none;
    return true;
}

void GOPDecoder::EndRest() {
    const ScopedLock lock(mMutex, "EndRest");
    if (mRest == Rest::resting && CloseWithoutRequests()) mComplete = true;
}

// A decoder is lent out or taken back only at rest; otherwise the group is using it and nothing
// changes. False on taking back means that it is gone.
bool GOPDecoder::KeepDecoder(bool isKept) {
    std::shared_ptr<bufstream> surplus; // ends outside the lock
    const ScopedLock lock(mMutex, "KeepDecoder");
    if (mRest != Rest::resting) return true;
    return isKept ? mDecoder->TakeBack() : mDecoder->Lend(surplus);
}

void GOPDecoder::GiveUp() {
    std::map<int64_t, std::vector<FrameSize>> lost;
    {
        const ScopedLock lock(mMutex, "GiveUp");
        mIsClosed = true;
        lost = std::exchange(mOfficialFrameRequests, {});
        // One that goes into the cache right now is no longer to be stopped, so its requests are served.
        if (auto served = lost.extract(mDeliveredFrame)) mOfficialFrameRequests.insert(std::move(served));
        // Only frames asked for without a gate are reported as lost. Those who wait learn of it
        // when their gate opens.
        std::erase_if(lost, [&](const auto& requests) { return !mOthersFrames.contains(requests.first); });
        OpenGates();
        EndRest();
    }
    // Reported from the local copy after the lock has ended, so the host is not called with mMutex
    // held.
    for (const auto& [frame, sizes] : lost)
        for (const auto [width, height] : sizes)
            ReportLostFrame(*mEssenceDescriptor, mHostFrames, frame, width, height);
}

void GOPDecoder::CancelFrameInGOP(int64_t frame, FrameSize size) {
    const ScopedLock lock(mMutex, "CancelFrameInGOP");
    const auto requests = mOfficialFrameRequests.find(frame);
    if (requests == mOfficialFrameRequests.end() || mFrameGates.contains(frame)) return;
    std::erase(requests->second, size);
    if (!requests->second.empty()) return;
    mOfficialFrameRequests.erase(requests);
    mOthersFrames.erase(frame);
    ++mCanceledCount;
}

// With a distance of 3, attempts 3, 6 and 9 fail. Zero turns the simulation off and leaves the
// counter alone.
bool GOPDecoder::IsErrorSimulated(const char* key, std::atomic<int32_t>& attempts) {
    const int32_t distance = zelcore::debug::DebugDatabase::Instance().GetInteger(key, 0);
    return distance != 0 && ++attempts % distance == 0;
}

host::QPixReference GOPDecoder::LookUpCachedFrame(int64_t frame, FrameSize size) const {
    return mHostFrames.Find(frame, {size.mWidth, size.mHeight, mEssenceDescriptor->mPixelFormat});
}

bool GOPDecoder::IsFrameCached(int64_t frame, FrameSize size) const {
    return LookUpCachedFrame(frame, size) != nullptr;
}

bool GOPDecoder::AreAllRequestsCached(int64_t frame) const {
    const ScopedLock lock(mMutex, "AreAllRequestsCached");
    const auto requests = mOfficialFrameRequests.find(frame);
    return requests != mOfficialFrameRequests.end() &&
           std::ranges::all_of(requests->second, [&](FrameSize size) { return IsFrameCached(frame, size); });
}

} // namespace Zarquin
