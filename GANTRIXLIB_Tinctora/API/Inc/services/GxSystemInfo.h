#pragma once

#include "foundation/GxString.h"

#include <cstdint>

// The machine that the engine runs on. Any thread may ask; each text is found once, and then kept.

/// In MiB: all physical memory, or what this process holds of it plus what is still to be had.
uint64_t nGxGetMemoryMB(bool bAvailable);

/// Each is "(Unknown)" when the system has none.
const CGxString& sGxGetComputerName();
const CGxString& sGxGetDomainName();
const CGxString& sGxGetUserName();

/// The hardware identifier of the primary display adapter, or "Display not detectable".
const CGxString& sGxGetDisplayDevice();

/// Such as "amdgpu, Version: 6.3.6", or "Driver not detectable". Only the `deviceId` of the first call counts.
const CGxString& sGxGetDisplayDriver(CGxString deviceId);

/// The last two, found anew in the folder where a system describes its display adapters.
CGxString sGxFindDisplayDevice(const char* systemFolder);
CGxString sGxFindDisplayDriver(const char* systemFolder, const CGxString& deviceId);
