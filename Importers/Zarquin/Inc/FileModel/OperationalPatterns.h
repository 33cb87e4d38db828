#pragma once

#include <cstdint>
#include <string>

namespace Zarquin {

/// kOp1a stands for its whole family.
enum OperationalPatternKind : uint32_t { kOtherPattern = 0, kOpAtom = 1, kOp1a = 2, kOp1b = 3, kProxyPattern = 4 };

// Labels are compared as their dotted text, byte for byte.

uint32_t GetOperationalPatternKind(const std::u16string& label);
/// For the user, in his language.
std::u16string GetOperationalPatternDescription(const std::u16string& label);

} // namespace Zarquin
