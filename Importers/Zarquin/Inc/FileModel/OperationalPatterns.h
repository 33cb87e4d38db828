#pragma once

#include <cstdint>
#include <string>

namespace Zarquin {

// Labels are compared as their dotted text, byte for byte.

/// 1 OP-Atom, 2 OP1a and its family, 3 OP1b, 4 proxy, 0 any other.
uint32_t GetOperationalPatternKind(const std::u16string& label);
/// For the user, in his language.
std::u16string GetOperationalPatternDescription(const std::u16string& label);

} // namespace Zarquin
