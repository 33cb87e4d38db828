/*
 * Measures how long scopes take and adds the times up in logs shared by name. A profiler holds its
 * log from construction to destruction, and a null log switches the measuring off.
 */
#include "zelcore/Profiler.h"

#include "zelcore/DebugDatabase.h"

#include <map>
#include <mutex>

namespace zelcore::debug {

void ProfileDataLog::Add(std::chrono::nanoseconds duration) {
    // Each total is atomic, but the pair is not: a reader may see the new time with the old count.
    mNanoseconds += duration.count();
    ++mCount;
}

bool CodeProfilerManager::ProfilesConditionallyAt(int volume) {
    return volume <= DebugDatabase::Instance().GetInteger("zelcore.ProfilingVolume", 0);
}

// The volume plays no part here: the same name gives the same log at any volume.
std::shared_ptr<ProfileDataLog> CodeProfilerManager::CreateNewProfileDataLog(std::string_view name, int) {
    using Logs = std::map<std::string, std::shared_ptr<ProfileDataLog>, std::less<>>;
    static std::mutex& mutex = *new std::mutex; // operations are measured until the process ends
    static Logs& logs = *new Logs;
    const std::lock_guard lock(mutex);
    const auto found = logs.find(name);
    if (found != logs.end()) return found->second;
    return logs[std::string(name)] = std::make_shared<ProfileDataLog>(std::string(name));
}

CodeProfiler::CodeProfiler(std::shared_ptr<ProfileDataLog> log) : mLog(std::move(log)) {
    if (mLog) mStart = std::chrono::steady_clock::now();
}

CodeProfiler::~CodeProfiler() {
    if (mLog) mLog->Add(std::chrono::steady_clock::now() - mStart);
}

TraceRecorderProvider::TraceRecorderProvider(const char*, int) {}
// Incrementing before returning makes the first identifier 1.
uint64_t TraceRecorderProvider::BeginBlock(const char*, int64_t) { return ++mLastBlock; }
void TraceRecorderProvider::EndBlock(uint64_t) {}

} // namespace zelcore::debug
