#pragma once

#include "Clip.h"
#include "host/FrameCache.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

/** Fetches frames as playback does: through the clip's asynchronous importer, several at a time.
 *  One lives at a time in the process, because it watches all decode queues. */
class AsyncPlayer {
public:
    /// `format` must live as long as the player.
    AsyncPlayer(const Clip& clip, const host::FrameFormat& format);
    ~AsyncPlayer();
    AsyncPlayer(const AsyncPlayer&) = delete;
    AsyncPlayer& operator=(const AsyncPlayer&) = delete;

    /** Hands the number and the picture of every frame to `show`, in the order of the list; the picture is null when
     *  the frame cannot be had. `rate` is -1 for frames in falling order, else 1. */
    template <class Show>
    void Play(std::span<const int64_t> frames, double rate, Show show) {
        size_t requested = 0;
        for (size_t shown = 0; shown < frames.size(); ++shown) {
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
