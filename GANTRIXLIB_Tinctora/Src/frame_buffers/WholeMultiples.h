#pragma once

#include <cstdint>

/// How many groups of `nGroup` it takes to hold `nCount`.
constexpr uint64_t nGxDivideUp(uint64_t nCount, uint64_t nGroup) { return (nCount + nGroup - 1) / nGroup; }

/// What those groups hold.
constexpr uint64_t nGxRoundUp(uint64_t nCount, uint64_t nGroup) { return nGxDivideUp(nCount, nGroup) * nGroup; }
