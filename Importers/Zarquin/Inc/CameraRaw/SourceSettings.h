#pragma once

#include <cstdint>
#include <span>

namespace Zarquin {

/// Whether the host's settings block of a clip is in today's layout and belongs to this raw format. An empty block does
/// not.
bool IsSourceSettingsFor(std::span<const uint8_t> settings, uint32_t codec, uint32_t payloadSize);

} // namespace Zarquin
