#pragma once

#include "mxf/Forward.h"

#include <cstdint>
#include <memory>
#include <string>

namespace Zarquin {

/// The log curves by which Sony cameras record.
enum SonyGamma : uint32_t {
    kNoSonyGamma = 0,
    kSLog = 1,
    kFSLog = 2,
    kCineLog = 3,
    kSLog2 = 4,
    kACES = 5,
    kSLog3 = 6,
    kSLog3Cine = 7,
};

/// The line of the analysis text that names the curve; empty for none.
std::u16string GetGammaDescription(uint32_t gamma);

/** The first packet with this key among those inside the value of `packet`, or none. It reads through `packet`, which
 *  must outlive it. */
std::unique_ptr<MSDK::Pro::KLV::Packet> ParsePacketForKey(MSDK::Pro::KLV::Packet* packet,
                                                          const MSDK::Pro::KLV::Key& key);

} // namespace Zarquin
