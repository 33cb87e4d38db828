/*
 * Writes broken assumptions and caught exceptions to the trace, and can stop in an attached
 * debugger. A failed condition is traced first; the break then needs both the database flag and a
 * tracer.
 */
#include "zelcore/Debug.h"

#include "zelcore/TraceOutput.h"

#include <csignal>
#include <fstream>
#include <sstream>
#include <string>

namespace zelcore::debug {

bool DoSimpleAssert(const char* file, int line, const char* function, const char* condition, std::string_view message) {
    std::ostringstream text;
    text << file << "(" << line << "): " << function << ": assertion \"" << condition << "\" failed: " << message
         << "\r\n";
    WriteTrace("zelcore.Assert", 1, text.view());
    return DebugDatabase::Instance().GetFlag("zelcore.BreakOnAssert");
}

bool IsDebuggerAttached() {
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;) {
        int tracer = 0;
        // Linux gives the id of the tracing process here, 0 for none. A file that cannot be read
        // counts as no debugger.
        if (word == "TracerPid:" && status >> tracer) return tracer != 0;
    }
    return false;
}

void BreakIntoDebugger() { std::raise(SIGTRAP); }

void ReportFailedCondition(const char* file, int line, const char* function, const char* condition,
                           std::string_view message) {
    // Without a debugger SIGTRAP would by default end the process, so the check must come before
    // the break.
    if (DoSimpleAssert(file, line, function, condition, message) && IsDebuggerAttached()) BreakIntoDebugger();
}

} // namespace zelcore::debug

namespace zelcore::logging {

void LogException(const std::exception& exception, std::string_view origin) {
    ZEL_TRACE("zelcore.Exceptions", 1, origin << ": " << exception.what());
}

} // namespace zelcore::logging
