/*
 * Answers whether and how far hardware decoding may be used, from flags of the debug database and
 * fixed limits. CheckInstanceLimit tests just the limit that applies against 0, so passing on the
 * 0 of GetMaxNumberOfUHDInstanceToUse refuses UHD sessions.
 */
#include "Pakrill/HardwareDecode.h"

#include "zelcore/Debug.h"

namespace Pakrill {
namespace {

bool IsSwitchedOn(const char* name) { return zelcore::debug::DebugDatabase::Instance().GetFlag(name); }

} // namespace

bool EnableHWDecodeForAVCandHEVCinMXF() { return IsSwitchedOn("Pakrill::EnableHWDecodeForAVCandHEVCinMXF"); }
bool IsIntelHWDecodeEnabled() { return IsSwitchedOn("Pakrill::IsIntelHWDecodeEnabled"); }
bool IsNvidiaHWDecodeEnabled() { return IsSwitchedOn("Pakrill::IsNvidiaHWDecodeEnabled"); }
bool IsAMDHWDecodeEnabled() { return IsSwitchedOn("Pakrill::IsAMDHWDecodeEnabled"); }

bool CheckInstanceLimit(bool uhd, uint32_t, uint32_t uhdLimit, uint32_t limit) { return (uhd ? uhdLimit : limit) > 0; }
uint32_t GetMaxNumberOfUHDInstanceToUse(uint32_t) { return 0; }

// One side is enough: 3840 x 1600 counts.
bool IsUHDResolution(uint32_t width, uint32_t height) { return width >= 3840 || height >= 2160; }

} // namespace Pakrill
