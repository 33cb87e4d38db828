/*
 * Picks the width, chroma, alpha, interlacing and matrix out of a ProRes frame header, after
 * checks that all come before the first member is set, so a refused frame leaves the earlier
 * values.
 */
#include "Pakrill/ProResHeaderInfo.h"

#include <cstring>

namespace Pakrill {
namespace {

// The fixed part of a frame: 4 bytes size, the identifier, then the header.
constexpr int kIdentifierOffset = 4;
constexpr int kHeaderSizeOffset = 8;
constexpr int kWidthOffset = 16;
constexpr int kFormatByteOffset = 20;
constexpr int kMatrixOffset = 24;
constexpr int kAlphaOffset = 25;
constexpr int kSmallestHeader = 20;

} // namespace

bool ProResHeaderInfo::AnalyzeFrame(const void* data, int size) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    // At least 28 bytes: 8 in front of the header and 20 of header.
    if (!bytes || size < kHeaderSizeOffset + kSmallestHeader) return false;
    if (std::memcmp(bytes + kIdentifierOffset, "icpf", 4) != 0) return false;
    const int headerSize = bytes[kHeaderSizeOffset] << 8 | bytes[kHeaderSizeOffset + 1];
    // The header's size counts from its own first byte, at offset 8.
    if (headerSize < kSmallestHeader || headerSize > size - kHeaderSizeOffset) return false;

    enum ChromaFormat { k422 = 2, k444 = 3 };
    const int chroma = bytes[kFormatByteOffset] >> 6;
    if (chroma != k422 && chroma != k444) return false;
    // A byte of 0x84 gives chroma 2, so 4:2:2, and interlace 1, upper field first.
    const int interlace = bytes[kFormatByteOffset] >> 2 & 3;

    mWidth = bytes[kWidthOffset] << 8 | bytes[kWidthOffset + 1];
    mIs422 = chroma == k422;
    mHasAlpha = (bytes[kAlphaOffset] & 0xf) != 0;
    mInterlaceMode = interlace == 3 ? kNoInterlaceMode : interlace;
    mMatrix = bytes[kMatrixOffset];
    return true;
}

} // namespace Pakrill
