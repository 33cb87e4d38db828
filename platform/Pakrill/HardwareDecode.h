#pragma once

#include <cstdint>

/** What decoding in graphics hardware the host offers. Each yes/no answer is the entry of the debug database
 *  with the function's full name ("Pakrill::IsIntelHWDecodeEnabled"), false when there is none. */
namespace Pakrill {

bool EnableHWDecodeForAVCandHEVCinMXF();
bool IsIntelHWDecodeEnabled();
bool IsNvidiaHWDecodeEnabled();
bool IsAMDHWDecodeEnabled();

/// True while one more hardware session of this kind may be opened: `uhdLimit` counts for UHD pictures.
bool CheckInstanceLimit(bool uhd, uint32_t vendor, uint32_t uhdLimit, uint32_t limit);
uint32_t GetMaxNumberOfUHDInstanceToUse(uint32_t vendor);

/// At least 3840 wide or 2160 high.
bool IsUHDResolution(uint32_t width, uint32_t height);

} // namespace Pakrill
