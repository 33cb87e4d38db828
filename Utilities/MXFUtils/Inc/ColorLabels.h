#pragma once

#include "mxf/Types.h"

#include <cstdint>
#include <span>
#include <string_view>

namespace MXFUtils {

/// A colour property of a picture descriptor, and what it means.
struct ColorLabel {
    std::u16string_view mLabel; ///< dotted text
    int32_t mCode;              ///< of ITU-T H.273, or the host's own from 1000 up
    bool mIsSonyLog = false;    ///< one of Sony's log curves and their gamuts
};

std::span<const ColorLabel> GetPrimariesLabels();
std::span<const ColorLabel> GetTransferCharacteristicLabels();
std::span<const ColorLabel> GetCodingEquationsLabels();

// The label to write for a code; that of BT.709 for a code without one.

MSDK::Pro::Types::UniversalLabel PrimariesLabelForCode(int32_t code);
MSDK::Pro::Types::UniversalLabel TransferCharacteristicLabelForCode(int32_t code);
MSDK::Pro::Types::UniversalLabel CodingEquationsLabelForCode(int32_t code);

} // namespace MXFUtils
