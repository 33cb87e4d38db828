#include "Decoding/GroupsInFlight.h"

#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <utility>

namespace Zarquin {

using zelcore::threads::Gate;
using zelcore::threads::ScopedLock;

std::shared_ptr<Gate> GroupsInFlight::FindGate(const FrameInFlight& frame) const {
    const ScopedLock lock(mMutex, "FindGate");
    const auto found = mGates.find(frame);
    return found == mGates.end() ? nullptr : found->second;
}

std::vector<FrameInFlight> GroupsInFlight::GetFrames() const {
    const ScopedLock lock(mMutex, "GetFrames");
    return {mFrames.begin(), mFrames.end()};
}

size_t GroupsInFlight::CountGates() const {
    const ScopedLock lock(mMutex, "CountGates");
    return mGates.size();
}

FrameInFlight GroupsInFlight::Group::GetInFlight(int64_t frame) const {
    FrameInFlight inFlight = mAnyFrame;
    inFlight.mFrame = frame;
    return inFlight;
}

std::optional<int32_t> GroupsInFlight::Group::FindElsewhere(int64_t frame) {
    const ScopedLock lock(mAll.mMutex, "ReadGOP checking for frames in process");
    if (mIsCancelled) return host::kNothingToDo;
    if (mIsCached(frame)) {
        ZEL_TRACE("Zarquin", 8, "ReadGOP: Cache hit for requested frame " << frame << ", exiting.");
        return host::kNothingToDo;
    }
    if (!mAll.mFrames.contains(GetInFlight(frame))) return std::nullopt;
    auto& gate = mAll.mGates[GetInFlight(frame)];
    if (!gate) gate = std::make_shared<Gate>();
    ZEL_TRACE("Zarquin", 8, "Frame " << frame << " already in flight");
    return host::kFrameInFlight;
}

int32_t GroupsInFlight::Group::TakeOn(int64_t frame) {
    const ScopedLock lock(mAll.mMutex, "ReadGOP checking for frames in process");
    if (const auto answer = FindElsewhere(frame)) return *answer;
    mFrames.insert(frame);
    mAll.mFrames.insert(GetInFlight(frame));
    return host::kNoError;
}

int32_t GroupsInFlight::Group::TakeOnOthers(std::span<const int64_t> frames, bool mayBeCancelled) {
    const ScopedLock lock(mAll.mMutex, "ReadGOP inserting into frames in process");
    if (mayBeCancelled && mFrames.empty()) return host::kNothingToDo;
    for (const int64_t frame : frames) {
        mFrames.insert(frame);
        mAll.mFrames.insert(GetInFlight(frame));
    }
    return host::kNoError;
}

bool GroupsInFlight::Group::IsEmpty() const {
    const ScopedLock lock(mAll.mMutex, "IsEmpty");
    return mFrames.empty();
}

void GroupsInFlight::Group::Cancel(int64_t frame) {
    const ScopedLock lock(mAll.mMutex, "CancelFrameInGOP");
    if (mAll.mGates.contains(GetInFlight(frame))) {
        ZEL_TRACE("Zarquin", 7,
                  "Skipping frame cancellation of " << frame << " as it's a required/synchronous request");
        return;
    }
    mIsCancelled = true;
    std::erase_if(mFrames, [&](int64_t taken) {
        const bool isAwaited = mAll.mGates.contains(GetInFlight(taken));
        if (!isAwaited) mAll.mFrames.erase(GetInFlight(taken));
        return !isAwaited;
    });
}

void GroupsInFlight::Group::End(const std::function<void(int64_t, bool, bool)>& complete) {
    const ScopedLock lock(mAll.mMutex, "DecodeGOP removing from mOutstandingFrameRequests");
    for (const int64_t frame : std::exchange(mFrames, {})) {
        const FrameInFlight inFlight = GetInFlight(frame);
        complete(frame, mAll.mFrames.contains(inFlight), mAll.mGates.contains(inFlight));
        mAll.mFrames.erase(inFlight);
        if (const auto gate = mAll.mGates.extract(inFlight)) gate.mapped()->Open();
    }
}

} // namespace Zarquin
