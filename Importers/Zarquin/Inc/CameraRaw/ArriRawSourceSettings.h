#pragma once

#include "host/HostRecords.h"

#include <cstdint>
#include <span>

namespace Zarquin {

/// How an ARRIRAW clip is developed. Members are packed: copy them out before a reference to them is needed.
using ArriRawSourceSettings = host::ArriRawSourceSettings;

constexpr uint32_t kArriRawSettingsVersion = 11;

/// Place of a colour-space code in the lists that offer log first and Rec. 709 second.
int ArriRawColorSpaceIndex(uint32_t colorSpace);

// Settings of older versions, brought up to date. `mRec709Only` stays 0: the caller knows where the old record has it.

ArriRawSourceSettings UpgradeArriRawSourceSettingsV10(const ArriRawSourceSettings& old);
/// For versions 8 and 9, which know no range of exposure indexes; a limit of 0 stands for the usual one.
ArriRawSourceSettings UpgradeArriRawSourceSettingsV9(const ArriRawSourceSettings& old, uint32_t exposureIndexMin = 0,
                                                     uint32_t exposureIndexMax = 0);

/// Settings of any version as the host stores them, in today's version. Missing bytes count as 0.
ArriRawSourceSettings ReadArriRawSourceSettings(std::span<const uint8_t> stored);

} // namespace Zarquin
