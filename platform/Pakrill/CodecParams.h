#pragma once

#include <cstdint>
#include <vector>

namespace Pakrill {

/// The number of threads in the bytes of MakeDNxHDCodecParams, kept within reason; 1 for other bytes.
int GetDNxHDThreads(const std::vector<uint8_t>& params);

} // namespace Pakrill
