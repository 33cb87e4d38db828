#pragma once

#include "zelcore/Debug.h"

#include <chrono>

namespace zelcore::config {

/// Runs a task from which nothing may be thrown, such as a clean-up. An exception is logged, and ends there.
template <class Task>
void ExecuteTopLevelFunction(Task&& task) noexcept {
    try {
        task();
    } catch (const std::exception& exception) {
        logging::LogException(exception, "ExecuteTopLevelFunction");
    }
}

} // namespace zelcore::config

namespace zelcore::detail {

/// Traces how long its scope took (category "zelcore.Tasks", level 8). The arguments change nothing.
class TaskStatistic {
public:
    TaskStatistic(bool, bool) {}
    ~TaskStatistic() {
        ZEL_TRACE("zelcore.Tasks", 8, "a task took " << (std::chrono::steady_clock::now() - mStart).count() << " ns");
    }

private:
    const std::chrono::steady_clock::time_point mStart = std::chrono::steady_clock::now();
};

} // namespace zelcore::detail
