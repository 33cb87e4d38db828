#pragma once

#include <string_view>

namespace zelcore::debug {

/// Hands a text to the trace sink whatever the levels are.
void WriteTrace(const char* category, int level, std::string_view text);

} // namespace zelcore::debug
