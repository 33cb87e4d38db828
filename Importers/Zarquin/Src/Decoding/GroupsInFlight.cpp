/*
 * Keeps several groups from reading the same frame at once. Each Group enters its frames in a
 * register shared by all; one that meets a frame there already leaves a wish for it and goes away,
 * and the gate of that wish opens when the frame is released. A wish is either awaited, which
 * protects the frame from cancellation, or merely left for later, which can be withdrawn. The
 * register and the groups' own sets change under one mutex, which nested calls lock again.
 */
#include "Decoding/GroupsInFlight.h"

#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <utility>

namespace Zarquin {

using zelcore::threads::Gate;
using zelcore::threads::ScopedLock;

std::shared_ptr<Gate> GroupsInFlight::FindGate(const FrameInFlight& frame) const {
    const ScopedLock lock(mMutex, "FindGate");
    const auto found = mWanted.find(frame);
    return found == mWanted.end() ? nullptr : found->second.gate;
}

std::vector<FrameInFlight> GroupsInFlight::GetFrames() const {
    const ScopedLock lock(mMutex, "GetFrames");
    return {mFrames.begin(), mFrames.end()};
}

size_t GroupsInFlight::CountGates() const {
    const ScopedLock lock(mMutex, "CountGates");
    return mWanted.size();
}

// Withdraws only the wish left for later. If somebody also awaits the frame, the entry and its
// gate stay.
void GroupsInFlight::Cancel(const FrameInFlight& frame) {
    const ScopedLock lock(mMutex, "Cancel");
    const auto found = mWanted.find(frame);
    if (found == mWanted.end()) return;
    found->second.isLeft = false;
    if (!found->second.isAwaited) mWanted.erase(found);
}

void GroupsInFlight::CancelAll() {
    const ScopedLock lock(mMutex, "CancelAll");
    for (auto& [frame, wanted] : mWanted) wanted.isLeft = false;
    std::erase_if(mWanted, [](const auto& entry) { return !entry.second.isAwaited; });
    EndWorkForLater();
}

void GroupsInFlight::EndWorkForLater() {
    const ScopedLock lock(mMutex, "EndWorkForLater");
    // A counter and not a flag, so that only groups begun earlier are affected. One that started
    // at 2 sees 3 and stops its work for later; one that starts now notes 3 and goes on.
    ++mEndsOfWorkForLater;
}

void GroupsInFlight::Close() {
    const ScopedLock lock(mMutex, "Close");
    mIsClosed = true;
    // Wakes those who wait, although their frames have not come. The entries stay until their
    // groups release them.
    for (auto& [frame, wanted] : mWanted) wanted.gate->Open();
}

// ---- One group

GroupsInFlight::Group::Group(GroupsInFlight& all, const FrameInFlight& anyFrame, bool isAwaited,
                             std::function<bool(int64_t)> isCached)
    : mAll(all), mAnyFrame(anyFrame), mIsAwaited(isAwaited), mIsCached(std::move(isCached)) {
    const ScopedLock lock(mAll.mMutex, "Group");
    mEndsBefore = mAll.mEndsOfWorkForLater;
}

FrameInFlight GroupsInFlight::Group::GetInFlight(int64_t frame) const {
    FrameInFlight inFlight = mAnyFrame;
    inFlight.mFrame = frame;
    return inFlight;
}

// An empty result means that no group has the frame and the caller may take it on. Otherwise there
// is nothing to do, or the wish has been noted with the group that is at work on it.
std::optional<int32_t> GroupsInFlight::Group::FindElsewhere(int64_t frame) {
    const ScopedLock lock(mAll.mMutex, "ReadGOP checking for frames in process");
    if (mIsCancelled || mAll.mIsClosed) return host::kNothingToDo;
    if (mIsCached(frame)) {
        ZEL_TRACE("Zarquin", 8, "ReadGOP: Cache hit for requested frame " << frame << ", exiting.");
        return host::kNothingToDo;
    }
    if (!mAll.mFrames.contains(GetInFlight(frame))) return std::nullopt;
    Wanted& wanted = mAll.mWanted[GetInFlight(frame)];
    (mIsAwaited ? wanted.isAwaited : wanted.isLeft) = true;
    ZEL_TRACE("Zarquin", 8, "Frame " << frame << " already in flight");
    return host::kFrameInFlight;
}

int32_t GroupsInFlight::Group::TakeOn(int64_t frame) {
    // Held across check and entry, or two groups could both find the frame free and read it.
    const ScopedLock lock(mAll.mMutex, "ReadGOP checking for frames in process");
    if (const auto answer = FindElsewhere(frame)) return *answer;
    mFrames.insert(frame);
    mAll.mFrames.insert(GetInFlight(frame));
    return host::kNoError;
}

int32_t GroupsInFlight::Group::TakeOnOthers(std::span<const int64_t> frames) {
    const ScopedLock lock(mAll.mMutex, "ReadGOP inserting into frames in process");
    if (IsGivenUp()) return host::kNothingToDo;
    for (const int64_t frame : frames) {
        mFrames.insert(frame);
        mAll.mFrames.insert(GetInFlight(frame));
    }
    return host::kNoError;
}

void GroupsInFlight::Group::Finish(int64_t frame) {
    const ScopedLock lock(mAll.mMutex, "Finish");
    // A frame that was let go before, or finished already, is passed over, so a repeated call does
    // no harm.
    if (mFrames.erase(frame) > 0) Release(GetInFlight(frame));
}

// The caller holds the mutex. The frame leaves the register before the gate opens, so whoever
// wakes up no longer finds it in flight.
void GroupsInFlight::Group::Release(const FrameInFlight& frame) {
    mAll.mFrames.erase(frame);
    if (const auto wanted = mAll.mWanted.extract(frame)) wanted.mapped().gate->Open();
}

void GroupsInFlight::Group::Cancel(int64_t frame) {
    const ScopedLock lock(mAll.mMutex, "CancelFrameInGOP");
    if (IsWantedByOthers(frame)) {
        ZEL_TRACE("Zarquin", 7,
                  "Skipping frame cancellation of " << frame << " as it's a required/synchronous request");
        return;
    }
    // Cancelling one frame gives up the whole group, except for frames that others want.
    mIsCancelled = true;
    EraseUnwanted();
}

void GroupsInFlight::Group::EraseUnwanted() {
    std::erase_if(mFrames, [&](int64_t frame) {
        const bool isUnwanted = !IsWantedByOthers(frame);
        if (isUnwanted) mAll.mFrames.erase(GetInFlight(frame));
        return isUnwanted;
    });
}

// Besides closing and cancellation, a change of sGivenUp since this group noted it ends the work.
// A cancelled group goes on while it still has frames that others want.
bool GroupsInFlight::Group::IsGivenUp() {
    const ScopedLock lock(mAll.mMutex, "ReadGOPIntoBuffer checking mOutstandingFrameRequests");
    if (mAll.mIsClosed || mGivenUpBefore != sGivenUp) return true;
    if (mIsCancelled) EraseUnwanted(); // others may have been cancelled since
    return mIsCancelled && mFrames.empty();
}

// False obliges the caller to go on with the frame, as somebody else is counting on it.
bool GroupsInFlight::Group::LetGo(int64_t frame) {
    const ScopedLock lock(mAll.mMutex, "LetGo");
    if (IsWantedByOthers(frame)) return false;
    if (mFrames.erase(frame) > 0) mAll.mFrames.erase(GetInFlight(frame));
    return true;
}

bool GroupsInFlight::Group::LetGoOfRest(int64_t frame, bool hasRoom) {
    const ScopedLock lock(mAll.mMutex, "LetGoOfRest");
    // The rest is worth decoding if there is room and no end of work for later was called, if the
    // given frame is still held, or if others want one of those remaining.
    const bool isWanted = (hasRoom && mEndsBefore == mAll.mEndsOfWorkForLater) || mFrames.contains(frame) ||
                          std::ranges::any_of(mFrames, [&](int64_t each) { return IsWantedByOthers(each); });
    if (!isWanted) EraseUnwanted();
    return !isWanted;
}

void GroupsInFlight::Group::End(const std::function<void(int64_t, bool, bool)>& complete) {
    const ScopedLock lock(mAll.mMutex, "DecodeGOP removing from mOutstandingFrameRequests");
    // The set is emptied first, so the loop runs over a copy of its own. The callback is told
    // whether the frame is still in flight and whether a wish was left, and runs before Release:
    // its result is in place when the gate opens.
    for (const int64_t frame : std::exchange(mFrames, {})) {
        const FrameInFlight inFlight = GetInFlight(frame);
        const auto wanted = mAll.mWanted.find(inFlight);
        complete(frame, mAll.mFrames.contains(inFlight), wanted != mAll.mWanted.end() && wanted->second.isLeft);
        Release(inFlight);
    }
}

} // namespace Zarquin
