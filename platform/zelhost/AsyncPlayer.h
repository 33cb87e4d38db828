#pragma once

#include "Clip.h"
#include "PlayOrder.h"
#include "host/FrameCache.h"

#include <atomic>
#include <cstddef>
#include <cstdint>

/** Fetches frames as playback does: through the clip's asynchronous importer, several at a time.
 *  One lives at a time in the process, because it watches all decode queues. */
class AsyncPlayer {
public:
    /// `format` must live as long as the player.
    AsyncPlayer(const Clip& clip, const host::FrameFormat& format);
    ~AsyncPlayer();
    AsyncPlayer(const AsyncPlayer&) = delete;
    AsyncPlayer& operator=(const AsyncPlayer&) = delete;

    /** Hands the number and the picture of every frame to `show`, in their order; the picture is null when the
     *  frame cannot be had. */
    template <class Show>
    void Play(const PlayOrder& frames, Show show) {
        const double rate = frames.IsBackwards() ? -1 : 1;
        uint64_t requested = 0;
        for (uint64_t shown = 0; shown < frames.size(); ++shown) {
            for (; requested < frames.size() && requested < shown + mFramesAhead; ++requested)
                Request(frames[requested], rate);
            show(frames[shown], WaitForFrame(frames[shown]));
            // Later frames use the memory of those that were shown. The latest one may still have to stand in for the
            // next, and key frames come a second time with their group.
            for (const size_t age : {size_t{1}, 2 * mFramesAhead})
                if (shown >= age) Forget(frames[shown - age]);
        }
    }

private:
    void Request(int64_t frame, double rate);
    host::QPixReference WaitForFrame(int64_t frame);
    bool IsLost(int64_t frame) const;
    void Forget(int64_t frame) const;
    host::FrameKey GetKey(int64_t frame) const;

    const Clip& mClip;
    const host::FrameFormat& mFormat;
    const size_t mFramesAhead;
    host::AsyncImporterRecord mImporter{};
    std::atomic<uint32_t> mFailedRequests{0};
};
