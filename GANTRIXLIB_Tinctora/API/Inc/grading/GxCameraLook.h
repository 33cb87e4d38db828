#pragma once

#include "grading/Gx3DLUT.h"

#include <memory>
#include <vector>

// The look that a camera stores in its clips, a cube of 16-bit colours, and the record by which a host points at one.

namespace Tinctora {

class CGxHeapBuffer;

/// As the host hands it over, in place of a document's text.
struct SGxLookReference {
    static constexpr uint32_t kSize = 4122; ///< without the padding at its end
    static constexpr uint32_t kVersion = 2;

    char magic[4] = {'K', 'W', 'L', 'T'};
    uint32_t nVersion = kVersion;
    uint32_t nByteCount = 0;
    uint32_t nCacheId = 0; ///< 0 for none
    uint64_t nOffset = 0;
    char16_t path[2049] = {};
};
static_assert(offsetof(SGxLookReference, nOffset) == 16 && offsetof(SGxLookReference, path) == 24 &&
              offsetof(SGxLookReference, path) + sizeof SGxLookReference::path == SGxLookReference::kSize);

/// The caller sees to it that there are `kSize` bytes.
SGxLookReference GxReadLookReference(const void* record);
bool bIsLookReference(const void* data, uint32_t size);
/// `record` is one that bIsLookReference accepts, at any address. Empty when the path does not end within its field.
CGxString sGetLookReferencePath(const void* record);
/// The bytes that it points at. False, with a trace, when they cannot be read.
bool bReadReferencedLook(const void* record, CGxHeapBuffer& look);
/// Null when the file does not hold a look at that place.
std::unique_ptr<CGx3DLUT> poLoadLookReferenceLUT(const void* record);

/// The look in the binary form of a LUT. False leaves `lut` alone.
bool bConvertCameraLook(const void* data, uint32_t size, std::vector<uint8_t>& lut);

} // namespace Tinctora
