#pragma once

#include "zelcore/Guid.h"
#include "zelcore/Threads.h"

#include <atomic>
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
 *  Who wants a frame that is in flight leaves it to the decoder that has it, or waits at a gate, which opens when the
 *  frame has come or will not come. A frame goes into the host's cache first and leaves the ones in flight then: it is
 *  always in one of them.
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
    /// Frames that others want too.
    size_t CountGates() const;

    /// The host no longer wants a frame that its request left to a decoder. Who waits for the frame still gets it.
    void Cancel(const FrameInFlight& frame);
    /// The same for all frames.
    void CancelAll();
    /// Decoders that are at work now end with the last frame that somebody wants.
    void EndWorkForLater();
    /// All frames are given up, and none is taken on from now on.
    void Close();
    /// Decoders of all files that are at work now give up.
    static void GiveUpAll() { ++sGivenUp; }

private:
    struct Wanted {
        std::shared_ptr<zelcore::threads::Gate> gate = std::make_shared<zelcore::threads::Gate>();
        bool isAwaited = false; ///< somebody stands at the gate
        bool isLeft = false;    ///< by a request that has ended, so that only this decoder can tell the host of it
    };

    mutable zelcore::threads::RecursiveMutex mMutex{"GroupsInFlight"}; ///< guards all below, and what the groups have
    std::set<FrameInFlight> mFrames;
    std::map<FrameInFlight, Wanted> mWanted; ///< by others than their decoder's own request
    uint32_t mEndsOfWorkForLater = 0;
    bool mIsClosed = false;
    static inline std::atomic<uint32_t> sGivenUp = 0; ///< so many times
};

/// The frames that one decoder has taken on. It ends before the file does.
class GroupsInFlight::Group {
public:
    /// `anyFrame` tells size and place of all frames. `isAwaited`: somebody waits for this decoder itself. `isCached`
    /// looks a frame up in the host's cache.
    Group(GroupsInFlight& all, const FrameInFlight& anyFrame, bool isAwaited, std::function<bool(int64_t)> isCached);
    Group(const Group&) = delete;
    Group& operator=(const Group&) = delete;

    FrameInFlight GetInFlight(int64_t frame) const;

    /** The frame will come without this decoder's doing: kFrameInFlight when another one has it, which keeps it even if
     *  its own request is cancelled; kNothingToDo when the cache has it, or it was given up. */
    std::optional<int32_t> FindElsewhere(int64_t frame);
    /// The same; otherwise the frame is this decoder's from now on, and the answer kNoError.
    int32_t TakeOn(int64_t frame);
    /// Adds the others of its group. kNothingToDo when all was given up.
    int32_t TakeOnOthers(std::span<const int64_t> frames);
    /// A frame has come.
    void Finish(int64_t frame);

    /// Gives all up that nobody else wants. Nothing happens when somebody else wants this very frame.
    void Cancel(int64_t frame);
    /// Nobody wants any frame that was taken on.
    bool IsGivenUp();
    /// When nobody else wants the frame, it is no longer in flight.
    bool LetGo(int64_t frame);
    /// When nobody wants `frame` or another one, and there is no time or no room for later ones, they aren't either.
    bool LetGoOfRest(int64_t frame, bool hasRoom);

    /** Ends all frames. `complete` gets each one first, while it is still in flight, unless another decoder ended it
     *  (`isInFlight`); `isLeft`: the host counts on this decoder to hear of it. */
    void End(const std::function<void(int64_t frame, bool isInFlight, bool isLeft)>& complete);

private:
    bool IsWantedByOthers(int64_t frame) const { return mAll.mWanted.contains(GetInFlight(frame)); }
    /// Of those that are given up.
    void EraseUnwanted();
    /// Lets those go who wait for it.
    void Release(const FrameInFlight& frame);

    GroupsInFlight& mAll;
    const FrameInFlight mAnyFrame;
    const bool mIsAwaited;
    const std::function<bool(int64_t)> mIsCached;
    const uint32_t mGivenUpBefore = sGivenUp;
    // Guarded by the lock of all.
    std::set<int64_t> mFrames;
    bool mIsCancelled = false;
    uint32_t mEndsBefore = 0;
};

} // namespace Zarquin
