#pragma once

#include "zelcore/FileUtils.h"
#include "zelcore/InterfaceRef.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

namespace zelcore::utility {

/// A stopwatch. It may be started by one thread and stopped or read by another.
class Timer {
public:
    /// Measures from now on, also when it was running.
    void Start();
    void Restart() { Start(); }
    void Stop();
    /// Milliseconds since the last lap or, for the first one, since the start.
    double Lap();
    double GetElapsedMilliseconds() const;
    double GetElapsedSeconds() const;

private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point End() const { return mRunning ? Clock::now() : mStop; }

    mutable std::mutex mMutex;
    Clock::time_point mStart, mStop, mLastLap;
    bool mRunning = false;
};

/// How many processors this process may use.
uint32_t CPUCount();

/// One function of a plug-in that is linked into the host.
struct PluginEntryInfo {
    void* function = nullptr;
    const char* name = nullptr;
};

/// Calls the function only while somebody else still owns it, and keeps it alive during the call.
std::function<void()> MakeWeakPtrConditionalFunction(std::weak_ptr<std::function<void()>> function);

namespace detail {

/// The one shared-ownership base of an object, however many of its classes can hand out shared pointers.
class SharedAsVirtualBase : public std::enable_shared_from_this<SharedAsVirtualBase> {
public:
    virtual ~SharedAsVirtualBase() = default;
};

} // namespace detail

/// Base of a class T whose objects can hand out shared pointers to themselves.
template <class T>
class EnableSharedAs : public virtual detail::SharedAsVirtualBase {
public:
    /// Throws std::bad_weak_ptr when no shared pointer owns the object.
    std::shared_ptr<T> SharedAs() { return {shared_from_this(), static_cast<T*>(this)}; }
};

} // namespace zelcore::utility

namespace zelcore::geom {

template <class T>
struct ExtentT {
    T width{};
    T height{};
    bool operator==(const ExtentT&) const = default;
};

} // namespace zelcore::geom
