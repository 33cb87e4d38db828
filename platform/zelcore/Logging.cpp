/*
 * Passes log records to one replaceable sink and supplies the thread number and stack addresses
 * for them. A single mutex guards the sink for the check, the call and the replacement.
 */
#include "zelcore/Logging.h"

#include <execinfo.h>
#include <mutex>
#include <unistd.h>

namespace zelcore {
namespace {

struct LogSink {
    static LogSink& Instance() {
        static LogSink& sink = *new LogSink; // threads log until the process ends
        return sink;
    }

    std::mutex mutex;
    std::function<void(const logging::LogMessage&)> take;
};

} // namespace

uint64_t threads::GetCurrentThreadID() { return gettid(); }

std::vector<void*> debug::GenerateStackTrace(int maxFrames) {
    std::vector<void*> frames(maxFrames);
    // The result of backtrace is the number of entries filled in, so unused ones are cut off.
    frames.resize(backtrace(frames.data(), maxFrames));
    return frames;
}

bool logging::LoggingIsEnabled() {
    const std::lock_guard lock(LogSink::Instance().mutex);
    return bool(LogSink::Instance().take);
}

void logging::Log(const LogMessage& message) {
    // The lock is held while the sink runs, so a sink must not call these logging functions
    // itself.
    const std::lock_guard lock(LogSink::Instance().mutex);
    if (LogSink::Instance().take) LogSink::Instance().take(message);
}

void logging::SetLogSink(std::function<void(const LogMessage&)> sink) {
    const std::lock_guard lock(LogSink::Instance().mutex);
    LogSink::Instance().take = std::move(sink);
}

} // namespace zelcore
