#pragma once

#include <cstdint>
#include <string_view>

namespace Pakrill {

/** The sequence and picture parameter set of an AVC-Intra format, with start codes, for files that leave them out.
 *  Empty when there is no such index. */
std::string_view FindAVCIntraParameterSets(int32_t index);

} // namespace Pakrill
