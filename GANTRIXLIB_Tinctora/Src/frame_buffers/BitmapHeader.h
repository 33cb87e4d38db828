#pragma once

#include <cstddef>
#include <cstdint>

/** The start of a Windows bitmap. A palette, or the masks of red, green and blue, follow it. */
struct [[gnu::packed]] SGxBitmapHeader {
    enum : uint32_t { kUncompressed = 0, kBitFields = 3 };
    static constexpr uint16_t kSignature = 'B' | 'M' << 8;
    static constexpr uint32_t kInfoSize = 40;

    uint16_t nSignature = kSignature;
    uint32_t nFileSize = 0;
    uint32_t nReserved = 0;
    uint32_t nPixelOffset = 0;
    uint32_t nInfoSize = kInfoSize;
    uint32_t nWidth = 0;
    int32_t nHeight = 0; ///< negative when the top row comes first
    uint16_t nPlanes = 1;
    uint16_t nBitsPerPixel = 0;
    uint32_t nCompression = kUncompressed;
    uint32_t nImageSize = 0;
    uint32_t anPixelsPerMetre[2] = {};
    uint32_t nColorsUsed = 0;
    uint32_t nColorsImportant = 0;

    uint32_t nGetRowCount() const { return nHeight < 0 ? -int64_t{nHeight} : nHeight; }
    /// Of an uncompressed row, without and with its padding.
    uint64_t nGetRowBytes() const { return (uint64_t{nWidth} * nBitsPerPixel + 7) / 8; }
    uint64_t nGetStride() const { return (nGetRowBytes() + 3) / 4 * 4; }
};
static_assert(sizeof(SGxBitmapHeader) == 54 && offsetof(SGxBitmapHeader, nWidth) == 18 &&
              offsetof(SGxBitmapHeader, nColorsUsed) == 46);
