#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zelcore::debug {

/** Switches and numbers that change how the system works, without a user interface.
 *
 *  Entries start from the file that the environment variable ZEL_DEBUG_DATABASE names ("key=value" lines). Every
 *  operation may be called from any thread. */
class DebugDatabase {
public:
    static DebugDatabase& Instance();

    std::string GetEntry(std::string_view key, std::string_view defaultText) const;
    /// A present text counts up to the first character that is no digit. Without a digit, or when the number does not
    /// fit, it is 0, not the default.
    int32_t GetInteger(std::string_view key, int32_t defaultValue) const;
    /// Only the text "true" is true.
    bool GetFlag(std::string_view key, bool defaultValue = false) const;
    void SetEntry(std::string_view key, std::string_view text);
    void RemoveEntry(std::string_view key);
    /// Differs from an earlier answer when any entry was set or removed since then.
    uint32_t GetChangeCount() const;

private:
    struct Entries;

    explicit DebugDatabase(Entries& entries) : mEntries(entries) {}
    ~DebugDatabase() = delete; // threads read it until the process ends

    Entries& mEntries;
};

} // namespace zelcore::debug
