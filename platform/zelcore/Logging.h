#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <variant>
#include <vector>

namespace zelcore::threads {
/// The number by which the operating system knows the calling thread.
uint64_t GetCurrentThreadID();
} // namespace zelcore::threads

namespace zelcore::debug {
/// The addresses of the calls that led here, the latest first.
std::vector<void*> GenerateStackTrace(int maxFrames);
} // namespace zelcore::debug

/** Records of faults, for a program to read. Any thread may call. */
namespace zelcore::logging {

using LogValue = std::variant<int64_t, std::string>;
using LogAttribute = std::pair<std::string, LogValue>;

struct LogMessage {
    std::string category;
    int level;
    std::string message;
    std::vector<LogAttribute> attributes;
    const char* file;
    uint32_t line;
    const char* function;
    uint64_t threadID;
    std::chrono::system_clock::time_point time;
    std::vector<void*> stackTrace;
};

/// Whether anybody takes the records.
bool LoggingIsEnabled();
void Log(const LogMessage& message);
/// It gets one record at a time. An empty function, as at the start, turns logging off.
void SetLogSink(std::function<void(const LogMessage&)> sink);

} // namespace zelcore::logging
