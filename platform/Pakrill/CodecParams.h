#pragma once

#include <cstdint>
#include <vector>

namespace Pakrill {

/// The number of threads in the bytes of MakeDNxHDCodecParams, kept within reason; 1 for other bytes.
int GetDNxHDThreads(const std::vector<uint8_t>& params);

/// Parameter bytes for opening an 'sraw' session. The importer's number names the clip in messages.
std::vector<uint8_t> MakeSonyRawCodecParams(uint32_t importerID);
/// 0 for other bytes.
uint32_t GetSonyRawImporterID(const std::vector<uint8_t>& params);

} // namespace Pakrill
