#pragma once

#include "mxf/Types.h"

#include <cstdint>
#include <string_view>

/** Picture-coding labels, by which codecs are told apart. Byte 7 of a label is the version of the register that first
 *  held it; writers disagree about it, so no comparison here looks at it. */
namespace Zarquin {

/// Whether two dotted texts name the same label. Letter case does not matter; a text that is no label names none.
bool LabelTextEquals(std::u16string_view a, std::u16string_view b);

/// Whether the label begins with the bytes that the dotted text gives.
bool LabelStartsWith(const MSDK::Pro::Types::UniversalLabel& label, std::string_view dottedStart);

/** Some files carry a DV essence-container label where the coding label belongs. True for these; `flavour` is then
 *  the byte that tells the kind of DV. */
bool MatchDvContainerLabel(const MSDK::Pro::Types::UniversalLabel& label, uint8_t& flavour);

/** True for AVC-Intra class 200. `parameterSetIndex` is then the number of the parameter set that the host's decoder
 *  keeps for the format, and stays as it was for formats that it does not know. */
bool MatchAvcIntraClassLabel(const MSDK::Pro::Types::UniversalLabel& label, int32_t& parameterSetIndex);

} // namespace Zarquin
