/*
 * Answers questions about pixel layout: how many bytes a pixel, a row and a padded line take,
 * whether two formats are the same, and which OpenGL constants describe one. The sizes build on
 * each other, from bits per component to row bytes to line size, with constant tables indexed by
 * precision behind them. Packed ten-bit samples have no whole number of bytes per pixel, so they
 * are counted by row.
 */
#include "frame_buffers/GxFrameBufferFormat.h"

#include "frame_buffers/WholeMultiples.h"

#include <algorithm>

using namespace GxFormat;

namespace {

struct Precision {
    uint32_t bits;
    uint32_t rowAlignment; ///< of working buffers
    uint32_t glType;       ///< 0: OpenGL cannot take it
};

constexpr Precision kPrecisions[kPrecisionCount] = {
    {8, 64, 0x1401},   // GL_UNSIGNED_BYTE
    {10, 0, 0},        //
    {10, 0, 0},        //
    {16, 64, 0x1403},  // GL_UNSIGNED_SHORT
    {16, 64, 0x140B},  // GL_HALF_FLOAT
    {32, 0, 0x1405},   // GL_UNSIGNED_INT
    {32, 128, 0x1406}, // GL_FLOAT
};

// An unknown precision gives all zeros, which the callers read as no bits, no alignment and no
// OpenGL type.
Precision Describe(uint32_t precision) { return precision < kPrecisionCount ? kPrecisions[precision] : Precision{}; }

struct GLTexture {
    int32_t channels;
    uint32_t internal8, internal16, internal32;
    uint32_t redFirst, blueFirst;
};

constexpr GLTexture kGLTextures[] = {
    {1, 0x8049, 0x881D, 0x8817, 0x1909, 0x1909}, // GL_INTENSITY..., GL_LUMINANCE
    {3, 0x8051, 0x881B, 0x8815, 0x1907, 0x80E0}, // GL_RGB..., GL_BGR
    {4, 0x8058, 0x881A, 0x8814, 0x1908, 0x80E1}, // GL_RGBA..., GL_BGRA
};

constexpr uint32_t kWordBytes = 4;
constexpr uint32_t kSamplesPerWord = 3;

// A negative count becomes 0 here; turned into unsigned as it is, it would be enormous.
uint32_t CountChannels(const SGxFrameBufferFormat& format) { return std::max(format.nGetChannelCount(), 0); }

} // namespace

bool SGxFrameBufferFormat::bIsKnown() const {
    const int32_t channels = nGetChannelCount();
    return nPrecision < kPrecisionCount && (channels == 1 || channels == 3 || channels == 4);
}

uint32_t SGxFrameBufferFormat::nGetBitsPerComponent() const { return Describe(nPrecision).bits; }

uint32_t SGxFrameBufferFormat::nGetBytesPerPixel() const {
    if (nPrecision == k10Plus2Bit) return kWordBytes;
    // 0 tells callers that pixels of a sample stream cannot be addressed by bytes; use
    // nGetRowBytes for them.
    return bIsSampleStream() ? 0 : (CountChannels(*this) * nGetBitsPerComponent() + 7) / 8;
}

uint64_t SGxFrameBufferFormat::nGetRowBytes(uint32_t width) const {
    if (!bIsSampleStream()) return uint64_t{nGetBytesPerPixel()} * width;
    // Three samples share a word, and the last word may be partly filled. Five RGBA pixels are 20
    // samples, rounded up to 21, which makes 7 words or 28 bytes.
    return nGxRoundUp(uint64_t{CountChannels(*this)} * width, kSamplesPerWord) / kSamplesPerWord * kWordBytes;
}

uint32_t SGxFrameBufferFormat::nGetLineSize(uint32_t width) const {
    // The stored stride acts as a minimum, and 0 leaves the row rounded up to whole words. Five
    // RGB pixels of 8 bits take 15 bytes and so a line of 16. Check bLineFits first, as the cast
    // drops higher bits.
    return std::max(uint32_t(nGxRoundUp(nGetRowBytes(width), kWordBytes)), nLineStride);
}

bool SGxFrameBufferFormat::bLineFits(uint32_t width) const {
    return nGxRoundUp(nGetRowBytes(width), kWordBytes) <= UINT32_MAX;
}

void SGxFrameBufferFormat::SetLineStrideForWidth(uint32_t width) {
    const uint32_t alignment = Describe(nPrecision).rowAlignment;
    // 100 RGB pixels of 8 bits take 300 bytes and get a stride of 320. Precisions without an
    // alignment get 0, so nGetLineSize uses its own rounding.
    nLineStride = alignment ? uint32_t(nGxRoundUp(nGetRowBytes(width), alignment)) : 0;
}

// Differences that cannot show in the bytes are ignored: channel order with a single channel, and
// byte order with 8-bit components. Stride and row direction do count.
bool SGxFrameBufferFormat::bFormatsMatch(const SGxFrameBufferFormat& a, const SGxFrameBufferFormat& b) {
    return a.nType == b.nType && a.nPrecision == b.nPrecision &&
           (a.nChannelOrder == b.nChannelOrder || a.nGetChannelCount() == 1) &&
           (a.bBigEndian == b.bBigEndian || a.nPrecision == k8Bit) && a.bTopToBottom == b.bTopToBottom &&
           a.nLineStride == b.nLineStride;
}

bool bGxGetGLTextureFormat(const SGxFrameBufferFormat& pixels, SGxGLAbilities abilities, uint32_t* internalFormat,
                           uint32_t* format, uint32_t* type) {
    const Precision precision = Describe(pixels.nPrecision);
    // Big-endian pixels are refused, as nothing returned here could tell the caller to swap them.
    if (pixels.bBigEndian || precision.glType == 0) return false;
    if (pixels.nPrecision == kHalf && !abilities.bHalfPixels) return false;

    for (const GLTexture& texture : kGLTextures) {
        if (texture.channels != pixels.nGetChannelCount()) continue;
        // This sets only how the texture is stored; the type still describes the pixels in memory.
        // Without float textures, float pixels are thus paired with an 8-bit internal format.
        const uint32_t bits = abilities.bFloatTextures ? precision.bits : 8;
        *internalFormat = bits == 32 ? texture.internal32 : bits == 16 ? texture.internal16 : texture.internal8;
        *format = pixels.nChannelOrder == kOrderBGR ? texture.blueFirst : texture.redFirst;
        *type = precision.glType;
        return true;
    }
    // The outputs are untouched on failure, here and at the earlier returns.
    return false;
}
