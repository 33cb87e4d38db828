#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <functional>
#include <iosfwd>
#include <sstream>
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
    DebugDatabase();
    ~DebugDatabase() = delete; // lives as long as the process, because its threads read it until the end
    struct Entries;
    Entries& mEntries;
};

/** Texts for people who look for a fault. A category is silent at level 0, the default; at level n it shows texts of
 *  the levels 1 to n. Levels start from the environment variable ZEL_TRACE ("Zarquin=6,*=1", "*" being every category
 *  without a level of its own). Write traces with ZEL_TRACE, which costs next to nothing while silent. */
void Trace(const char* category, int level, std::string_view text);
bool TraceEnabled(const char* category, int level);
/// Changes whenever an answer of TraceEnabled may have changed. 0 only while everything is silent.
uint32_t TraceChangeCount();
void SetTraceLevel(std::string_view category, int level);
/// Where the texts go: by default to standard error, without their carriage returns. An empty function restores that.
void SetTraceSink(std::function<void(const char* category, int level, std::string_view text)> sink);

/// Remembers for one place in the code whether its text is wanted, until the levels change.
class TraceSite {
public:
    bool IsEnabled(const char* category, int level);

private:
    std::atomic<uint64_t> mAnswer{0}; ///< change count of the levels, and the answer in the lowest bit
};

/// Lives in the platform library; TraceChangeCount answers it. Declared here so that a silent trace reads it directly.
extern std::atomic<uint32_t> gTraceChangeCount;

/// Traces what is streamed, with a line end: ZEL_TRACE("Zarquin", 6, "frame " << frame). Nothing is evaluated while
/// the category is silent at that level.
#define ZEL_TRACE(category, level, text)                                                                               \
    do {                                                                                                               \
        static ::zelcore::debug::TraceSite zelTraceSite;                                                               \
        if (::zelcore::debug::gTraceChangeCount.load(std::memory_order_relaxed) != 0 &&                                \
            zelTraceSite.IsEnabled(category, level)) {                                                                 \
            std::ostringstream zelTraceText;                                                                           \
            zelTraceText << text << "\r\n";                                                                            \
            ::zelcore::debug::Trace(category, level, zelTraceText.view());                                             \
        }                                                                                                              \
    } while (false)

/// Traces a broken assumption whatever the levels are. True when the caller should break into the debugger, which is
/// wanted only while the debug database says so under "zelcore.BreakOnAssert".
bool DoSimpleAssert(const char* file, int line, const char* function, const char* condition, std::string_view message);
bool IsDebuggerAttached();
void BreakIntoDebugger();

/** Named channels that show the inner state of a module on request. `write` prints it, `reset` sets its counters back.
 *  Registering a name again replaces the channel. No callback runs any more once its channel is unregistered. */
void RegisterDebugMonitorCallback(const char* name, std::function<void(std::wostream&)> write,
                                  std::function<bool()> reset);
void UnregisterDebugMonitorCallback(const char* name);
/// False when there is no such channel.
bool WriteDebugMonitor(const char* name, std::wostream& out);
/// What the channel's `reset` answers; false when there is no such channel.
bool ResetDebugMonitor(const char* name);

} // namespace zelcore::debug

namespace zelcore::logging {

/// For exceptions that end here. `origin` names the operation that caught it.
void LogException(const std::exception& exception, std::string_view origin);

} // namespace zelcore::logging
