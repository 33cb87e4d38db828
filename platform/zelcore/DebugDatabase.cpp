/*
 * Keeps texts by key in one process-wide map, filled from a file at first use and changed at run
 * time. Reads share a lock and copy the text out; writes hold it alone and raise a counter, by
 * which a caller can tell that values it has kept may be out of date. Numbers and flags are parsed
 * anew at each read.
 */
#include "zelcore/DebugDatabase.h"

#include <atomic>
#include <charconv>
#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>
#include <optional>
#include <shared_mutex>

namespace zelcore::debug {

struct DebugDatabase::Entries {
    std::shared_mutex mutex;
    std::map<std::string, std::string, std::less<>> texts;
    std::atomic<uint32_t> changeCount{0};

    // Takes no lock, so it may run only before the database is shared. The first "=" splits:
    // "a=b=c" sets "a" to "b=c". Lines without one are skipped, and a later line for the same key
    // wins.
    void ReadFile(const char* path) {
        std::ifstream file(path);
        for (std::string line; std::getline(file, line);) {
            if (line.ends_with('\r')) line.pop_back();
            const size_t equals = line.find('=');
            if (equals != line.npos) texts[line.substr(0, equals)] = line.substr(equals + 1);
        }
    }

    std::optional<std::string> Find(std::string_view key) {
        const std::shared_lock lock(mutex);
        const auto found = texts.find(key);
        if (found == texts.end()) return std::nullopt;
        // A copy, because a writer may change the entry once the lock is gone.
        return found->second;
    }
};

DebugDatabase& DebugDatabase::Instance() {
    static DebugDatabase& database = [&]() -> DebugDatabase& {
        Entries& entries = *new Entries;
        if (const char* path = std::getenv("ZEL_DEBUG_DATABASE")) entries.ReadFile(path);
        return *new DebugDatabase(entries);
    }();
    return database;
}

std::string DebugDatabase::GetEntry(std::string_view key, std::string_view defaultText) const {
    return mEntries.Find(key).value_or(std::string(defaultText));
}

int32_t DebugDatabase::GetInteger(std::string_view key, int32_t defaultValue) const {
    const std::optional<std::string> text = mEntries.Find(key);
    if (!text) return defaultValue;
    int32_t number = 0; // stays so when there is no number or it does not fit
    std::from_chars(text->data(), text->data() + text->size(), number);
    return number;
}

bool DebugDatabase::GetFlag(std::string_view key, bool defaultValue) const {
    const std::optional<std::string> text = mEntries.Find(key);
    return text ? *text == "true" : defaultValue;
}

void DebugDatabase::SetEntry(std::string_view key, std::string_view text) {
    const std::unique_lock lock(mEntries.mutex);
    mEntries.texts.insert_or_assign(std::string(key), std::string(text));
    // Raised under the lock, so whoever sees the new count and then reads also finds the new text.
    // Setting an equal text counts too.
    ++mEntries.changeCount;
}

void DebugDatabase::RemoveEntry(std::string_view key) {
    const std::unique_lock lock(mEntries.mutex);
    const auto found = mEntries.texts.find(key);
    if (found == mEntries.texts.end()) return;
    mEntries.texts.erase(found);
    ++mEntries.changeCount;
}

uint32_t DebugDatabase::GetChangeCount() const { return mEntries.changeCount; }

} // namespace zelcore::debug
