#pragma once

#include <cstdint>

/// The codes of `SGxFrameBufferFormat`. The fast frame buffer has codes of its own.
namespace GxFormat {

// Types. The second byte is the number of channels.
inline constexpr uint32_t kIntensity = 0x100;
inline constexpr uint32_t kRGB = 0x300;
inline constexpr uint32_t kRGBA = 0x400;

// Precisions.
inline constexpr uint32_t k8Bit = 0;
/// Three samples in a 32-bit word, at bits 22, 12 and 2. RGB has a word for each pixel; the other types are a stream of
/// samples in which every row begins a new word.
inline constexpr uint32_t k10Bit = 1;
/// A word for each pixel, with alpha in its lowest two bits.
inline constexpr uint32_t k10Plus2Bit = 2;
inline constexpr uint32_t k16Bit = 3;
inline constexpr uint32_t kHalf = 4;
inline constexpr uint32_t k32Bit = 5;
inline constexpr uint32_t kFloat = 6;
inline constexpr uint32_t kPrecisionCount = 7;

// The order of the channels in memory; alpha is always last. Whatever is not `kOrderRGB` counts as blue first.
inline constexpr uint32_t kOrderBGR = 0;
inline constexpr uint32_t kOrderRGB = 1;
inline constexpr uint32_t kOrderNone = 0xFFFFFFFF;

} // namespace GxFormat

/** How the pixels of a complex frame buffer lie in memory. */
struct SGxFrameBufferFormat {
    uint32_t nType = GxFormat::kRGB;
    uint32_t nPrecision = GxFormat::k8Bit;
    uint32_t nChannelOrder = GxFormat::kOrderBGR;
    /// Components and words of several bytes have their most significant byte first.
    bool bBigEndian = false;
    /// Row 0, the top of the picture, comes first in memory. Else it comes last.
    bool bTopToBottom = false;
    /// The least number of bytes to allocate; 0 for what the picture needs.
    uint64_t nBufferSize = 0;
    /// The least number of bytes from one row to the next; 0 for what a row needs.
    uint32_t nLineStride = 0;

    constexpr SGxFrameBufferFormat() = default;
    constexpr SGxFrameBufferFormat(uint32_t type, uint32_t precision, uint32_t channelOrder, bool bigEndian = false,
                                   bool topToBottom = false, uint64_t bufferSize = 0, uint32_t lineStride = 0)
        : nType(type),
          nPrecision(precision),
          nChannelOrder(channelOrder),
          bBigEndian(bigEndian),
          bTopToBottom(topToBottom),
          nBufferSize(bufferSize),
          nLineStride(lineStride) {}

    constexpr int32_t nGetChannelCount() const { return static_cast<int8_t>(nType >> 8); }
    /// Whether type and precision are among those above.
    bool bIsKnown() const;
    /// 0 for an unknown precision.
    uint32_t nGetBitsPerComponent() const;
    /// Whether this is the 10-bit stream, whose pixels do not begin at whole bytes.
    bool bIsSampleStream() const { return nPrecision == GxFormat::k10Bit && nGetChannelCount() != 3; }
    /// 0 for the 10-bit stream.
    uint32_t nGetBytesPerPixel() const;
    /// The bytes that `width` pixels occupy, without padding.
    uint64_t nGetRowBytes(uint32_t width) const;
    /// The distance between rows: their bytes rounded up to a multiple of 4, or `nLineStride` when that is more.
    uint32_t nGetLineSize(uint32_t width) const;
    /// False when `nGetLineSize` would not fit its 32 bits.
    bool bLineFits(uint32_t width) const;

    /// Makes rows a multiple of 128 bytes for floats, of 64 for 8 and 16 bits; the other precisions get no stride.
    void SetLineStrideForWidth(uint32_t width);

    /// Whether pictures of one width lie byte for byte alike in both. `nBufferSize` does not count.
    static bool bFormatsMatch(const SGxFrameBufferFormat& a, const SGxFrameBufferFormat& b);
};

/// The optional abilities of an OpenGL driver that decide how pixels are uploaded.
struct SGxGLAbilities {
    bool bFloatTextures = false; ///< "GL_ARB_texture_float"
    bool bHalfPixels = false;    ///< "GL_ARB_half_float_pixel"
};

/// The three arguments of `glTexImage2D` for pixels of a format. False for big-endian and 10-bit formats, unknown
/// types, and halves that the driver does not take.
bool bGxGetGLTextureFormat(const SGxFrameBufferFormat& pixels, SGxGLAbilities abilities, uint32_t* internalFormat,
                           uint32_t* format, uint32_t* type);
