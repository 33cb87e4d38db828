#pragma once

#include <string>
#include <string_view>

namespace MSDK::Pro::Utils {

/// UTF-8 of a wide text; unpaired surrogates become U+FFFD.
std::string wstringToString(std::u16string_view text);

} // namespace MSDK::Pro::Utils
