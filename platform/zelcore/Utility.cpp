/*
 * Implements a stopwatch whose readings share one mutex, a count of usable processors and a
 * callback that does nothing once its target is gone.
 */
#include "zelcore/Utility.h"

#include <sched.h>

#include <algorithm>
#include <thread>
#include <utility>

namespace zelcore::utility {

namespace {

using Milliseconds = std::chrono::duration<double, std::milli>;

} // namespace

void Timer::Start() {
    const std::lock_guard lock(mMutex);
    mStart = mLastLap = Clock::now();
    mRunning = true;
}

void Timer::Stop() {
    const std::lock_guard lock(mMutex);
    // End must be asked while mRunning still tells the old state. A second Stop then keeps the
    // time of the first.
    mStop = End();
    mRunning = false;
}

double Timer::Lap() {
    const std::lock_guard lock(mMutex);
    const Clock::time_point now = End();
    return Milliseconds(now - std::exchange(mLastLap, now)).count();
}

double Timer::GetElapsedMilliseconds() const {
    const std::lock_guard lock(mMutex);
    return Milliseconds(End() - mStart).count();
}

double Timer::GetElapsedSeconds() const { return GetElapsedMilliseconds() / 1000; }

uint32_t CPUCount() {
    cpu_set_t allowed;
    // The affinity mask can be smaller than the machine. If it can't be read, hardware_concurrency
    // serves, which may itself answer 0.
    if (sched_getaffinity(0, sizeof allowed, &allowed) == 0) return std::max(CPU_COUNT(&allowed), 1);
    return std::max(std::thread::hardware_concurrency(), 1u);
}

std::function<void()> MakeWeakPtrConditionalFunction(std::weak_ptr<std::function<void()>> function) {
    return [function = std::move(function)] {
        if (const auto owned = function.lock()) (*owned)();
    };
}

} // namespace zelcore::utility
