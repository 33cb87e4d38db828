#pragma once

#include "grading/Grading.h"

#include <cstring>
#include <span>

namespace Tinctora {

/// The block of a document's LUTs holds, for each, this and then its binary form. Nothing is aligned.
struct SGxEmbeddedLUTHeader {
    uint8_t hash[CGx3DLUT::kHashSize] = {};
    uint32_t nSize = 0;
};
static_assert(sizeof(SGxEmbeddedLUTHeader) == 20);

/// Calls `take` with each LUT that is whole: its hash as text, and its data.
template <class Take>
void GxForEachEmbeddedLUT(IGxEmbeddedLUTStore& store, Take take) {
    const void* block = nullptr;
    uint32_t size = 0;
    store.GetBlock(block, size);
    std::span<const uint8_t> rest(static_cast<const uint8_t*>(block), block ? size : 0);
    for (SGxEmbeddedLUTHeader header; rest.size() >= sizeof header; rest = rest.subspan(header.nSize)) {
        std::memcpy(&header, rest.data(), sizeof header);
        rest = rest.subspan(sizeof header);
        if (header.nSize > rest.size()) return;
        CGxString hash;
        hash.SetBinary(header.hash, sizeof header.hash, /*bHex=*/true);
        take(hash, rest.first(header.nSize));
    }
}

} // namespace Tinctora
