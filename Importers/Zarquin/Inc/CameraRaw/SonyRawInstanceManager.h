#pragma once

#include "zelcore/Threads.h"

#include <map>
#include <string>

namespace zelcore::threads {
class QueueOnlyOnce;
}

/** Which clips may decode Sony RAW on the graphics processor, which has only a few decoders for small pictures and
 *  fewer for large ones. Nobody gives a decoder back: a sweep takes it from a clip that has not asked again since the
 *  sweep before, or since it got it. Any thread may call. */
class SonyRawInstanceManager {
public:
    static SonyRawInstanceManager& Instance();

    explicit SonyRawInstanceManager(uint32_t sweepDelayMs = 2000);
    /// Waits for a sweep that runs.
    ~SonyRawInstanceManager();

    /// True when the clip has a decoder for pictures of this width, or gets one. It never waits for one.
    bool Borrow(int32_t width, int32_t height, const std::u16string& path);
    /// Runs by itself while any clip has a decoder.
    void Sweep();

private:
    /// For each clip, how often it asked again since the last sweep.
    using Pool = std::map<std::u16string, uint32_t>;

    static void TraceReturned(const std::u16string& path, uint32_t count);

    Pool mDecimatedPaths;
    Pool mFullPaths;
    zelcore::threads::RecursiveMutex mMutex; ///< guards both
    const std::shared_ptr<zelcore::threads::QueueOnlyOnce> mSweepQueue;
};
