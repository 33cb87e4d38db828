/*
 * Checks that a block of stored settings starts with the version, codec and payload size expected.
 */
#include "CameraRaw/SourceSettings.h"

#include "host/HostRecords.h"

#include <array>
#include <cstring>

namespace Zarquin {

bool IsSourceSettingsFor(std::span<const uint8_t> settings, uint32_t codec, uint32_t payloadSize) {
    // Longer blocks pass too: a payload of 4 needs at least 12 + 4 = 16 bytes.
    if (settings.size() < host::kSourceSettingsHeaderSize + payloadSize) return false;
    const std::array<uint32_t, 3> expected = {host::kSourceSettingsVersion, codec, payloadSize};
    static_assert(sizeof(expected) == host::kSourceSettingsHeaderSize);
    return std::memcmp(settings.data(), expected.data(), sizeof(expected)) == 0;
}

} // namespace Zarquin
