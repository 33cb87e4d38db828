#include "zelcore/Utility.h"

#include <sched.h>

#include <algorithm>
#include <thread>

namespace zelcore::utility {

Timer::Clock::duration Timer::Elapsed() const {
    return mBefore + (mRunning ? Clock::now() - mStart : Clock::duration{});
}

void Timer::Start() {
    const std::lock_guard lock(mMutex);
    if (mRunning) return;
    mStart = Clock::now();
    mRunning = true;
}

void Timer::Restart() {
    const std::lock_guard lock(mMutex);
    mBefore = mLastLap = {};
    mStart = Clock::now();
    mRunning = true;
}

void Timer::Stop() {
    const std::lock_guard lock(mMutex);
    mBefore = Elapsed();
    mRunning = false;
}

double Timer::Lap() {
    const std::lock_guard lock(mMutex);
    const Clock::duration now = Elapsed();
    const std::chrono::duration<double, std::milli> lap = now - mLastLap;
    mLastLap = now;
    return lap.count();
}

double Timer::GetElapsedMilliseconds() const {
    const std::lock_guard lock(mMutex);
    return std::chrono::duration<double, std::milli>(Elapsed()).count();
}

double Timer::GetElapsedSeconds() const { return GetElapsedMilliseconds() / 1000; }

uint32_t CPUCount() {
    cpu_set_t allowed;
    if (sched_getaffinity(0, sizeof allowed, &allowed) == 0) return std::max(CPU_COUNT(&allowed), 1);
    return std::max(std::thread::hardware_concurrency(), 1u);
}

std::function<void()> MakeWeakPtrConditionalFunction(std::weak_ptr<std::function<void()>> function) {
    return [function = std::move(function)] {
        if (const auto owned = function.lock()) (*owned)();
    };
}

} // namespace zelcore::utility
