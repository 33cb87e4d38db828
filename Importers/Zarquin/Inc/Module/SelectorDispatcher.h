#pragma once

#include <cstdint>

namespace Zarquin {

/// Answers one call of the host.
int32_t ImportEntry(int32_t selector, void* standardParameters, void* parameter1, void* parameter2);

} // namespace Zarquin
