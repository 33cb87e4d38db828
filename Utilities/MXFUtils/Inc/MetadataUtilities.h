#pragma once

#include <cstdint>
#include <string>

namespace MXFUtils {

/// The path of a sibling: same folder and extension, another name.
std::u16string SplitPath(const std::u16string& path, const std::u16string& name);
/// The number at the start of a text; 0 when there is none.
int32_t ParseInteger(const std::u16string& text);

} // namespace MXFUtils
