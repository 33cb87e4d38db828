#pragma once

#include <cstdint>

namespace ArriRaw {

/// What `mColorSpace` of the source settings holds. Both logs stand for the camera's own colours, whichever they are.
constexpr uint32_t kRec709ColorSpace = 0, kLogC3ColorSpace = 2, kLogC4ColorSpace = 8;

} // namespace ArriRaw

namespace Zarquin {

/// The colour space of an item in the dialog's list; the way back is ArriRawColorSpaceIndex.
constexpr uint32_t ArriRawColorSpaceFromPopupValue(int64_t value) {
    return value == 0 ? ArriRaw::kLogC3ColorSpace : value == 2 ? ArriRaw::kLogC4ColorSpace : ArriRaw::kRec709ColorSpace;
}

} // namespace Zarquin
