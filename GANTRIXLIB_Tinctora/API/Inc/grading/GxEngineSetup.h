#pragma once

#include "foundation/GxString.h"

#include <cstdint>

namespace host {
struct BasicSuite;
}

namespace zelmediatypes::color {
class ColorManagementSettings;
}

// What a host tells the engine when it starts. Of each operation only the first call counts. A program that calls none
// finds templates and LUTs in "Tinctora" beside it, and caches no LUT.

namespace Tinctora {

class CGxCPUCompositingEngine;

/// Before the first render. Relative paths start at the current folder; no LUT folder means the template folder.
void InitializeEngineFolders(const CGxString& templateFolder, const CGxString& lutFolder, uint32_t lutCacheBytes);

/// Null does not count. The suites must last as long as the process.
void SetHostSuites(const host::BasicSuite* suites);
const host::BasicSuite* pGetHostSuites();

void GetColorManagementSettings(const CGxCPUCompositingEngine& engine,
                                zelmediatypes::color::ColorManagementSettings& settings);

} // namespace Tinctora
