/*
 * Decides which trace texts are wanted and hands those to one sink. TraceLevels keeps a level for
 * each category, filled from ZEL_TRACE during static initialization and changed later by
 * SetTraceLevel. Setting a level also moves gTraceChangeCount, by which each TraceSite notices
 * that its remembered answer is stale. Trace asks TraceEnabled first, while WriteTrace goes
 * straight to the sink under the output lock.
 */
#include "zelcore/Trace.h"

#include "zelcore/TraceOutput.h"

#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <string>

namespace zelcore::debug {

// Must be initialized at compile time: static constructors elsewhere may trace early, and a later
// dynamic initialization would wipe out the count that kReadAtStart has set.
constinit std::atomic<uint32_t> gTraceChangeCount{0};

namespace {

class TraceLevels {
public:
    static TraceLevels& Instance() {
        static TraceLevels& levels = *new TraceLevels; // threads trace until the process ends
        return levels;
    }

    int Get(std::string_view category) const {
        const std::shared_lock lock(mMutex);
        const auto own = mLevels.find(category);
        // A category's own level wins even when it is 0: with "Zarquin=0,*=3" Zarquin stays
        // silent.
        if (own != mLevels.end()) return own->second;
        const auto all = mLevels.find("*");
        return all != mLevels.end() ? all->second : 0;
    }

    void Set(std::string_view category, int level) {
        const std::unique_lock lock(mMutex);
        mLevels.insert_or_assign(std::string(category), level);
        bool anything = false;
        for (const auto& [name, shown] : mLevels) anything = anything || shown > 0;
        // mChanges isn't reset by silence, so a count isn't used again soon. After changes 1 and 2
        // and a silent spell at 0, the next count is 3, and answers remembered at 2 don't match
        // it.
        gTraceChangeCount = anything ? ++mChanges : 0;
    }

private:
    TraceLevels() {
        const char* variable = std::getenv("ZEL_TRACE");
        std::string_view list = variable ? variable : "";
        while (!list.empty()) {
            const std::string_view entry = list.substr(0, list.find(','));
            // The last entry has no comma after it, hence the limit. "Zarquin=6,*=1" first loses
            // ten characters and leaves "*=1". An entry without "=" or without a number gets level
            // 0.
            list.remove_prefix(std::min(entry.size() + 1, list.size()));
            const size_t equals = std::min(entry.find('='), entry.size());
            int level = 0;
            std::from_chars(entry.data() + std::min(equals + 1, entry.size()), entry.data() + entry.size(), level);
            Set(entry.substr(0, equals), level);
        }
    }

    mutable std::shared_mutex mMutex;
    std::map<std::string, int, std::less<>> mLevels;
    uint32_t mChanges = 0;
};

/// The change count is 0 until the levels of the environment are known.
[[maybe_unused]] const TraceLevels& kReadAtStart = TraceLevels::Instance();

void WriteToStandardError(const char* category, int level, std::string_view text) {
    std::string line;
    for (const char character : text)
        if (character != '\r') line += character;
    std::fwrite(line.data(), 1, line.size(), stderr);
}

struct Output {
    std::recursive_mutex mutex; // a sink may trace
    TraceSink sink = WriteToStandardError;

    static Output& Instance() {
        static Output& output = *new Output;
        return output;
    }
};

} // namespace

void WriteTrace(const char* category, int level, std::string_view text) {
    Output& output = Output::Instance();
    const std::lock_guard lock(output.mutex);
    output.sink(category, level, text);
}

void Trace(const char* category, int level, std::string_view text) {
    if (TraceEnabled(category, level)) WriteTrace(category, level, text);
}

bool TraceEnabled(const char* category, int level) {
    if (gTraceChangeCount == 0) return false;
    const int shown = TraceLevels::Instance().Get(category);
    // Without the first test a text of level 0 would pass in a silent category.
    return shown > 0 && level <= shown;
}

uint32_t TraceChangeCount() { return gTraceChangeCount; }

void SetTraceLevel(std::string_view category, int level) { TraceLevels::Instance().Set(category, level); }

void SetTraceSink(TraceSink sink) {
    Output& output = Output::Instance();
    const std::lock_guard lock(output.mutex);
    output.sink = sink ? std::move(sink) : WriteToStandardError;
}

bool TraceSite::IsEnabled(const char* category, int level) {
    // Read before the levels are asked: if they change in between, the answer is stored under the
    // old count and the next call asks again. A yes at count 3 is stored as 7, and 7 >> 1 gives 3
    // back.
    const uint64_t changeCount = gTraceChangeCount;
    uint64_t answer = mAnswer.load(std::memory_order_relaxed);
    if (answer >> 1 != changeCount) {
        answer = changeCount << 1 | (TraceEnabled(category, level) ? 1 : 0);
        mAnswer.store(answer, std::memory_order_relaxed);
    }
    return answer & 1;
}

} // namespace zelcore::debug
