#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace Pakrill {

/** Where the next unit of an MPEG video stream begins, at or behind `from`: the byte after 00 00 01, which tells its
 *  kind. The size of the stream when there is none. */
size_t FindNextUnit(std::span<const uint8_t> stream, size_t from);

/// Where the first unit begins whose first byte is `kind` in the bits of `mask`; the size of the stream if none does.
size_t FindUnit(std::span<const uint8_t> stream, uint8_t mask, uint8_t kind);

/// First byte of a sequence parameter set of H.264.
constexpr uint8_t kH264UnitMask = 0x1f, kH264SequenceParameterSet = 7;

} // namespace Pakrill
