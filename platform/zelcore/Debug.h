#pragma once

#include "zelcore/DebugDatabase.h"
#include "zelcore/DebugMonitor.h"
#include "zelcore/Trace.h"

#include <exception>
#include <string_view>

namespace zelcore::debug {

/// Traces a broken assumption (category "zelcore.Assert") whatever the levels are. True when the caller should break
/// into the debugger, which is wanted only while the debug database says so under "zelcore.BreakOnAssert".
bool DoSimpleAssert(const char* file, int line, const char* function, const char* condition, std::string_view message);
bool IsDebuggerAttached();
void BreakIntoDebugger();
/// DoSimpleAssert, and the break when it is wanted and a debugger is attached.
void ReportFailedCondition(const char* file, int line, const char* function, const char* condition,
                           std::string_view message);

} // namespace zelcore::debug

namespace zelcore::logging {

/// For an exception that ends where it was caught: traces it (category "zelcore.Exceptions", level 1). `origin` names
/// the operation that caught it.
void LogException(const std::exception& exception, std::string_view origin);

} // namespace zelcore::logging
