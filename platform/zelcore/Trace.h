#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <sstream>
#include <string_view>

namespace zelcore::debug {

/** Texts for people who look for a fault. A category is silent at level 0, the default; at level n it shows texts of
 *  the levels 1 to n. Levels start from the environment variable ZEL_TRACE ("Zarquin=6,*=1", "*" being every category
 *  without a level of its own). Write traces with ZEL_TRACE, which costs next to nothing while silent. */
void Trace(const char* category, int level, std::string_view text);
bool TraceEnabled(const char* category, int level);
/// Changes whenever an answer of TraceEnabled may have changed. 0 only while everything is silent.
uint32_t TraceChangeCount();
void SetTraceLevel(std::string_view category, int level);

using TraceSink = std::function<void(const char* category, int level, std::string_view text)>;
/// Where the texts go, one at a time: by default to standard error, without their carriage returns. An empty function
/// restores that. When this returns, the sink before is not used any more.
void SetTraceSink(TraceSink sink);

/// TraceChangeCount answers it. It lives in the platform library; a silent trace reads nothing else.
extern std::atomic<uint32_t> gTraceChangeCount;

/// Remembers for one place in the code whether its text is wanted, until the levels change.
class TraceSite {
public:
    bool IsEnabled(const char* category, int level);

private:
    std::atomic<uint64_t> mAnswer{0}; ///< the change count it was asked at, and the answer in the lowest bit
};

} // namespace zelcore::debug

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
