#pragma once

#include "zelcore/Guid.h"
#include "zelcore/Threads.h"

#include <compare>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

namespace Zarquin {

/// A frame that a decoder of MPEG-2 or proxy essence reads or decodes.
struct FrameInFlight {
    int64_t mFrame;
    uint32_t mWidth, mHeight;           ///< of the picture that it makes
    zelcore::utility::Guid mHostFrames; ///< where that goes
    auto operator<=>(const FrameInFlight&) const = default;
};

/** What the decoders of MPEG-2 and proxy essence are at work on in one file, so that no group is read twice.
 *
 *  A closed gate stops those who wait for such a frame; who has it decoded, or gives up, opens and removes the gate. A
 *  frame goes into the host's cache first and leaves the ones in flight then: it is always in one of them.
 *
 *  Any thread may call. Functions that are handed in run under the lock: they may look into the host's cache, and
 *  nothing else. */
class GroupsInFlight {
public:
    class Group;

    /// The gate at which others wait for a frame; empty when nobody does.
    std::shared_ptr<zelcore::threads::Gate> FindGate(const FrameInFlight& frame) const;
    /// Everything that is in flight now, in the order in which it is shown.
    std::vector<FrameInFlight> GetFrames() const;
    /// Frames for which somebody waits.
    size_t CountGates() const;

private:
    mutable zelcore::threads::RecursiveMutex mMutex{"GroupsInFlight"}; ///< guards both, and what the groups have
    std::set<FrameInFlight> mFrames;
    std::map<FrameInFlight, std::shared_ptr<zelcore::threads::Gate>> mGates;
};

/// The frames that one decoder has taken on. It ends before the file does.
class GroupsInFlight::Group {
public:
    /// `anyFrame` tells size and place of all frames. `isCached` looks one up in the host's cache.
    Group(GroupsInFlight& all, const FrameInFlight& anyFrame, std::function<bool(int64_t)> isCached)
        : mAll(all), mAnyFrame(anyFrame), mIsCached(std::move(isCached)) {}
    Group(const Group&) = delete;
    Group& operator=(const Group&) = delete;

    FrameInFlight GetInFlight(int64_t frame) const;

    /** The frame will come without this decoder's doing: kFrameInFlight when another one has it, which keeps it even if
     *  its own request is cancelled; kNothingToDo when the cache has it, or it was cancelled. */
    std::optional<int32_t> FindElsewhere(int64_t frame);
    /// The same; otherwise the frame is this decoder's from now on, and the answer kNoError.
    int32_t TakeOn(int64_t frame);
    /// Adds the others of its group. kNothingToDo when all was cancelled and `mayBeCancelled`.
    int32_t TakeOnOthers(std::span<const int64_t> frames, bool mayBeCancelled);
    /// Nothing was taken on, or all of it was cancelled.
    bool IsEmpty() const;
    /// Gives all up for which nobody waits. Nothing happens when somebody waits for this very frame.
    void Cancel(int64_t frame);

    /** Ends all frames. `complete` gets each one first, while it is still in flight, unless another decoder ended it
     *  (`isInFlight`); `isAwaited` tells whether somebody waits for it, who goes on afterwards. */
    void End(const std::function<void(int64_t frame, bool isInFlight, bool isAwaited)>& complete);

private:
    GroupsInFlight& mAll;
    const FrameInFlight mAnyFrame;
    const std::function<bool(int64_t)> mIsCached;
    // Guarded by the lock of all.
    std::set<int64_t> mFrames;
    bool mIsCancelled = false;
};

} // namespace Zarquin
