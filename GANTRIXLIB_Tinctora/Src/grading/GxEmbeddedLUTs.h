#pragma once

#include "grading/Gx3DLUT.h"

namespace Tinctora {

/// The block of a document's LUTs holds, for each, this and then its binary form. Nothing is aligned.
struct SGxEmbeddedLUTHeader {
    uint8_t hash[CGx3DLUT::kHashSize] = {};
    uint32_t nSize = 0;
};
static_assert(sizeof(SGxEmbeddedLUTHeader) == 20);

} // namespace Tinctora
