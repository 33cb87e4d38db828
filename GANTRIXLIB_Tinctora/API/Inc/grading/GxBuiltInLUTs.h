#pragma once

#include "foundation/GxString.h"

#include <vector>

// The LUT files that come with the engine. A document refers to one by its bare name, and never embeds it.

namespace Tinctora {

bool bIsBuiltInLUTName(const CGxString& fileName);
/// By the 16 bytes of CGx3DLUT::pGetHash. `fileName` may be null.
bool bFindBuiltInLUT(const uint8_t* hash, CGxString* fileName = nullptr);

struct SGxBuiltInLUTFile {
    CGxString sName;
    CGxString sText;
};
/// What the build lays into the LUT folder.
std::vector<SGxBuiltInLUTFile> GxMakeBuiltInLUTFiles();

} // namespace Tinctora
