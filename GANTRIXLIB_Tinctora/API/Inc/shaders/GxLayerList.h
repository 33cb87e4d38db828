#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace Tinctora {

class CGxGradingParamStorage;

/** The indexes of the layers that an engine renders, in order. Bypassed layers and hidden groups are left out. A group
 *  keeps its two markers only when it must be mixed: when it holds something and is neither opaque nor transparent.
 *
 *  Steps to linear light and back that cancel are left out too, unless a group would then begin in light and end as a
 *  signal, or the other way round. */
std::vector<uint32_t> GxGetRenderedLayers(const CGxGradingParamStorage& grading);

/// So many with markers may lie in one another. Each keeps a picture, and a short look could ask for hundreds.
inline constexpr size_t kGxMostOpenGroups = 32;

} // namespace Tinctora
