#pragma once

#include "mxf/Types.h"

#include <cstdint>
#include <span>
#include <string>

namespace MXFUtils {

/// The path of a sibling: same folder and extension, another name.
std::u16string SplitPath(const std::u16string& path, const std::u16string& name);
/// The number at the start of a text; 0 when there is none.
int32_t ParseInteger(const std::u16string& text);

/// In capital hexadecimal digits without separators.
std::u16string UMIDToText(const MSDK::Pro::Types::UMID32& umid);

/** Reads the length of a packet or item. False when the bytes end inside it, or when it names no end or one of 2^63 and
 *  more. */
bool DecodeBERLength(std::span<const uint8_t> bytes, uint32_t& fieldSize, uint64_t& length);
/// The value of an item in a local set with two-byte tags and BER lengths. False when there is none.
bool FindLocalTag(std::span<const uint8_t> set, uint16_t tag, std::span<const uint8_t>& value);

} // namespace MXFUtils
