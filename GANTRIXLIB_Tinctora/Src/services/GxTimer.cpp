/*
 * Reads the steady clock in nanoseconds, floored to whole microseconds. The correctable timer adds
 * an offset and, under its mutex, hands out strictly rising times.
 */
#include "services/GxTimer.h"

#include <algorithm>
#include <chrono>

int64_t CGxTimer::nGetTime() {
    using namespace std::chrono;
    return nanoseconds(floor<microseconds>(steady_clock::now().time_since_epoch())).count();
}

// Callers hold mMutex, which guards mOffset.
uint64_t CGxCorrectableTimer::nGetCorrectedTime() { return uint64_t(CGxTimer::nGetTime()) + mOffset; }

int64_t CGxCorrectableTimer::nGetTime() {
    const CGxScopedLock lock(mMutex);
    // A second call within the same microsecond gets the last time plus 1.
    mLast = std::max(nGetCorrectedTime(), mLast + 1);
    return int64_t(mLast);
}

void CGxCorrectableTimer::SetTime(uint64_t nanoseconds) {
    const CGxScopedLock lock(mMutex);
    // May wrap around; the unsigned addition later wraps back, so earlier times work too.
    mOffset = nanoseconds - uint64_t(CGxTimer::nGetTime());
}

void CGxCorrectableTimer::SetOffset(uint64_t nanoseconds) {
    const CGxScopedLock lock(mMutex);
    mOffset = nanoseconds;
}

void CGxCorrectableTimer::Reset() {
    const CGxScopedLock lock(mMutex);
    mLast = 0;
}

bool CGxCorrectableTimer::bIsAhead() {
    const CGxScopedLock lock(mMutex);
    return nGetCorrectedTime() > mLast;
}

CGxTimer* poGxGetGlobalTimer() {
    static auto* const timer = new CGxTimer;
    return timer;
}

CGxCorrectableTimer* poGxGetCorrectableTimer() {
    static auto* const timer = new CGxCorrectableTimer;
    return timer;
}
