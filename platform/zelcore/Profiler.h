#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace zelcore::debug {

/// How often one operation ran, and for how long altogether. Any thread may add and read.
class ProfileDataLog {
public:
    explicit ProfileDataLog(std::string name) : mName(std::move(name)) {}

    const std::string& GetName() const { return mName; }
    uint64_t GetCount() const { return mCount; }
    double GetTotalMilliseconds() const { return static_cast<double>(mNanoseconds) / 1e6; }
    void Add(std::chrono::nanoseconds duration);

private:
    const std::string mName;
    std::atomic<uint64_t> mCount{0};
    std::atomic<int64_t> mNanoseconds{0};
};

/// All logs of the process. The integer "zelcore.ProfilingVolume" of the debug database is the volume up to which
/// operations are measured; 0, the default, measures nothing.
namespace CodeProfilerManager {

bool ProfilesConditionallyAt(int volume);
/// One log for each name: asking again gives the same one.
std::shared_ptr<ProfileDataLog> CreateNewProfileDataLog(std::string_view name, int volume);

} // namespace CodeProfilerManager

/// Adds the time of its scope to a log; does nothing without one.
class CodeProfiler {
public:
    explicit CodeProfiler(std::shared_ptr<ProfileDataLog> log);
    ~CodeProfiler();
    CodeProfiler(const CodeProfiler&) = delete;
    CodeProfiler& operator=(const CodeProfiler&) = delete;

private:
    std::shared_ptr<ProfileDataLog> mLog;
    std::chrono::steady_clock::time_point mStart;
};

#define ZEL_PROFILE_JOIN(a, b) a##b
#define ZEL_PROFILE_NAME(line) ZEL_PROFILE_JOIN(zelProfiler, line)
/// Measures the rest of the scope under `name`, when the profiling volume is at least `volume`.
#define ZEL_PROFILE(name, volume)                                                                                      \
    ::zelcore::debug::CodeProfiler ZEL_PROFILE_NAME(__LINE__)(                                                         \
        ::zelcore::debug::CodeProfilerManager::ProfilesConditionallyAt(volume)                                         \
            ? ::zelcore::debug::CodeProfilerManager::CreateNewProfileDataLog(name, volume)                             \
            : nullptr)

/// Marks blocks of time for a recorder. This system has none: blocks get identifiers and leave no trace.
class TraceRecorderProvider {
public:
    explicit TraceRecorderProvider(const char* name, int = 60);

    /// Never 0.
    uint64_t BeginBlock(const char* name, int64_t value);
    void EndBlock(uint64_t block);

private:
    std::atomic<uint64_t> mLastBlock{0};
};

/// A block that lasts as long as its scope.
class TraceRecorderBlock {
public:
    TraceRecorderBlock(TraceRecorderProvider& provider, const char* name, int64_t value)
        : mProvider(provider), mBlock(provider.BeginBlock(name, value)) {}
    ~TraceRecorderBlock() { mProvider.EndBlock(mBlock); }
    TraceRecorderBlock(const TraceRecorderBlock&) = delete;
    TraceRecorderBlock& operator=(const TraceRecorderBlock&) = delete;

private:
    TraceRecorderProvider& mProvider;
    const uint64_t mBlock;
};

} // namespace zelcore::debug
