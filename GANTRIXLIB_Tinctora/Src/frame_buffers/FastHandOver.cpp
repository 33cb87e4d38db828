// Pixels to and from the other frame buffers, without a copy where they lie as both need them.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "services/GxSharedBuffer.h"

#include <algorithm>
#include <cstring>
#include <optional>

using SFormat = CGxFastFrameBuffer::SFormat;
using Tinctora::CGxComplexFrameBuffer;

namespace {

constexpr uint32_t kMatrixVariant422 = 1;
/// The layouts of `bImport` in which a complex buffer's pixels can lie.
constexpr uint32_t kLayoutOneChannel = 1, kLayoutThreeChannels = 2, kLayoutFourChannels = 3;
// A row of kLayouts can serve several numbers: 32 falls in the row that ends at 33, with 3 pixels
// in 16 bytes, and 35 in the one that ends at 36, with 3 samples in 4 bytes.
constexpr uint32_t kLayoutWordPerPixel = 31, kLayoutFourChannelStream = 32, kLayoutOneChannelStream = 35;

/// What matters here of a complex or a simple buffer.
struct Source {
    SGxFrameBufferFormat pixels;
    // A plain pointer, which holds no reference of its own.
    Tinctora::CGxSharedBuffer* memory;
};

// A buffer of another class gives nothing, which makes both wrapping and copying fail. A simple
// buffer has no format record, so one is put together for it, with 8 bits throughout.
std::optional<Source> Inspect(const CGxFrameBuffer& buffer) {
    if (const auto* complex = dynamic_cast<const CGxComplexFrameBuffer*>(&buffer))
        return Source{complex->GetFormat(), complex->poGetSharedBuffer()};
    if (const auto* simple = dynamic_cast<const CGxSimpleFrameBuffer*>(&buffer))
        return Source{{simple->bHasAlpha() ? GxFormat::kRGBA : GxFormat::kRGB, GxFormat::k8Bit,
                       simple->nGetChannelOrder(), false, simple->bIsBottomUp()},
                      simple->poGetSharedBuffer()};
    return std::nullopt;
}

bool Is10Bit(const SGxFrameBufferFormat& pixels) {
    return pixels.nPrecision == GxFormat::k10Bit || pixels.nPrecision == GxFormat::k10Plus2Bit;
}

bool Is422(const SGxColorInfo& color) { return color.bHasMatrix && color.nMatrixVariant == kMatrixVariant422; }

/// Gives `fast` the format and the colour description that suit the source.
bool InitLike(CGxFastFrameBuffer& fast, const CGxFrameBuffer& source, const SGxFrameBufferFormat& pixels) {
    const SGxColorInfo& color = source.oColorInfo;
    const bool raw = pixels.nType == GxFormat::kIntensity;
    if (!raw && pixels.nType != GxFormat::kRGB && pixels.nType != GxFormat::kRGBA) return false;

    SFormat format = {source.nGetWidth(), source.nGetHeight(), raw};
    // Samples of 10 bits get 16-bit components, and bImport widens them on the way in. They can
    // therefore be copied but not wrapped.
    format.nPrecision =
        Is10Bit(pixels) ? GxPrecision::k16Bit : CGxFastFrameBuffer::nPrecisionFromFormatType(pixels.nPrecision);
    // The order of the tests matters: raw wins over a matrix, and 4:2:2 must be tested before the
    // plain matrix case, because it has a matrix as well.
    format.nColorModel = raw                ? GxColorModel::kRaw
                         : Is422(color)     ? GxColorModel::kYCbCrA422
                         : color.bHasMatrix ? GxColorModel::kYCbCrA
                                            : GxColorModel::kRGBA;
    // Any order of pixels other than RGB is taken as BGRA.
    format.nChannelOrder = raw                                           ? GxChannelOrder::kOneChannel
                           : pixels.nChannelOrder == GxFormat::kOrderRGB ? GxChannelOrder::kRGBA
                                                                         : GxChannelOrder::kBGRA;
    format.bBottomUp = !pixels.bTopToBottom;
    if (!fast.bInit(format)) return false;

    // The result is not looked at, so a refused pattern does not make the whole call fail.
    if (color.bBayer) fast.bSetBayerPattern(color.nBayerPattern);
    if (color.bHasMatrix) {
        CGx3x4Matrix matrix;
        for (int row = 0; row < 3; ++row) std::copy_n(color.fMatrix[row], 4, matrix.m[row]);
        fast.SetMatrix(matrix, true);
    }
    return true;
}

// The 10-bit tests come before the count of channels, so 10-bit RGB and RGBA share the same two
// layouts.
uint32_t ImportLayout(const SGxFrameBufferFormat& pixels) {
    if (pixels.nType == GxFormat::kIntensity) return Is10Bit(pixels) ? kLayoutOneChannelStream : kLayoutOneChannel;
    if (Is10Bit(pixels)) return pixels.bIsSampleStream() ? kLayoutFourChannelStream : kLayoutWordPerPixel;
    return pixels.nType == GxFormat::kRGB ? kLayoutThreeChannels : kLayoutFourChannels;
}

bool HasOrderOfOtherBuffers(const SFormat& format) {
    return format.nChannelOrder == GxChannelOrder::kRGBA || format.nChannelOrder == GxChannelOrder::kBGRA ||
           format.nChannelOrder == GxChannelOrder::kOneChannel;
}

// Anything that is not RGBA is reported as BGR, so HasOrderOfOtherBuffers must have accepted the
// format first.
uint32_t FormatOrder(const SFormat& format) {
    if (format.bPlanar) return GxFormat::kOrderNone;
    return format.nChannelOrder == GxChannelOrder::kRGBA ? GxFormat::kOrderRGB : GxFormat::kOrderBGR;
}

} // namespace

// The result of wrapping is dropped, so a caller has to ask the new buffer whether it holds
// pixels.
CGxFastFrameBuffer::CGxFastFrameBuffer(const CGxFrameBuffer& source) { bWrapFrameBuffer(source); }

// Shares the source's memory, which works only if its bytes already lie as this buffer wants them:
// four components or one, native byte order, no offset and the same stride. Big-endian 8-bit data
// passes, as single bytes have no order. A refusal after InitLike leaves the format set but no
// pixels attached.
bool CGxFastFrameBuffer::bWrapFrameBuffer(const CGxFrameBuffer& source) {
    const std::optional<Source> found = Inspect(source);
    if (!found) return false;
    const SGxFrameBufferFormat& pixels = found->pixels;
    if (Is422(source.oColorInfo) || Is10Bit(pixels) || pixels.nType == GxFormat::kRGB ||
        (pixels.bBigEndian && pixels.nPrecision != GxFormat::k8Bit) || !InitLike(*this, source, pixels))
        return false;
    return source.nGetDataOffset() == 0 && source.nGetLineStride() == mFormat.nGetLineStride() &&
           bAttachPlanes(found->memory);
}

// Tries the cheapest way first: wrap, then convert and start again, then import row by row. The
// buffer must be empty at the start, and a failed import ends in Reset.
bool CGxFastFrameBuffer::bCopyFromFrameBuffer(const CGxFrameBuffer& source) {
    const std::optional<Source> found = Inspect(source);
    if (mState != EState::kEmpty || !found || !source.pvGetData()) return false;
    if (bWrapFrameBuffer(source)) return true;

    // No layout has a word for each single sample, or alpha in two bits: these become a stream of samples first.
    if (const SGxFrameBufferFormat& pixels = found->pixels;
        pixels.nPrecision == GxFormat::k10Plus2Bit && pixels.nType != GxFormat::kRGB) {
        // The cast holds because Inspect reports 8 bits for simple buffers, so only a complex one
        // can get here. The second call finds this buffer still empty, since wrapping refuses
        // 10-bit pixels before it calls InitLike. It does not recurse again, because the copy has
        // plain 10-bit samples.
        const auto stream = static_cast<const CGxComplexFrameBuffer&>(source).poCreateConvertedCopy(
            {pixels.nType, GxFormat::k10Bit, pixels.nChannelOrder, false, pixels.bTopToBottom});
        return stream && bCopyFromFrameBuffer(*stream);
    }

    SImportRecord record;
    record.nLayout = ImportLayout(found->pixels);
    record.bByteSwapped = found->pixels.bBigEndian;
    record.pvData = source.pvGetData();
    record.nStride = source.nGetLineStride();
    // InitLike may run a second time here, after a wrap that failed only on offset, stride or
    // memory.
    if (InitLike(*this, source, found->pixels) && bAllocate()) {
        // The layouts of 10-bit words are those of RGBA, whatever the numbers stand for.
        const SFormat format = mFormat;
        // For layouts 31 and 32 bImport accepts no colour model but kRGBA, so a buffer with a
        // matrix would be refused. Planes keep theirs, because the 10-bit layout of one channel
        // demands a raw model.
        if (!format.bPlanar) mFormat.nColorModel = GxColorModel::kRGBA;
        const bool bImported = bImport(record);
        // Restored before the result is tested, so the real colour model is back in either case.
        mFormat = format;
        if (bImported) return true;
    }
    Reset();
    return false;
}

// Passes on the only plane of this buffer. With bConvert, this buffer itself may be mirrored back
// and reordered to RGBA first. Without it, a mirrored buffer or a foreign channel order gives
// null.
std::unique_ptr<CGxComplexFrameBuffer> CGxFastFrameBuffer::poCreateComplexFrameBuffer(bool bConvert) {
    const uint32_t nPrecision = nFormatTypeFromPrecision(mFormat.nPrecision);
    if (!bHoldsPixels() || mFormat.nGetPlaneCount() != 1 || nPrecision == GxFormat::kPrecisionCount) return nullptr;
    if (mFormat.bMirrored && !(bConvert && bMirror(kMirrorNone, kMirrorPixelsAndFlag))) return nullptr;
    // Pixels that are handed over must be reordered now, not in a recording.
    const bool bWasDeferred = std::exchange(mDeferred, false);
    const bool bOrdered = HasOrderOfOtherBuffers(mFormat) || (bConvert && bSetChannelOrder(GxChannelOrder::kRGBA));
    // Put back before the test below, so that an early return does not leave recording switched
    // off.
    mDeferred = bWasDeferred;
    if (!bOrdered) return nullptr;

    const SGxFrameBufferFormat pixels(mFormat.bPlanar ? GxFormat::kIntensity : GxFormat::kRGBA, nPrecision,
                                      FormatOrder(mFormat), false, !mFormat.bBottomUp, 0, mFormat.nGetLineStride());
    auto complex = std::make_unique<CGxComplexFrameBuffer>(poGetPlane(0), mFormat.nWidth, mFormat.nHeight, pixels, 0);
    SGxColorInfo& color = complex->oColorInfo;
    if (mFormat.nColorModel == GxColorModel::kYCbCrA) {
        color.bHasMatrix = true;
        // The inverse matrix goes into the same field from which InitLike reads the matrix of a
        // source.
        for (int row = 0; row < 3; ++row) std::copy_n(mInverseMatrix.m[row], 4, color.fMatrix[row]);
    }
    color.bBayer = mBayerPattern != GxBayerPattern::kNone;
    color.nBayerPattern = mBayerPattern;
    return complex;
}

// Being const, it converts nothing: pixels that are planar, mirrored, not 8-bit or not RGBA or
// BGRA give null, and the caller has to convert them beforehand.
std::unique_ptr<CGxSimpleFrameBuffer> CGxFastFrameBuffer::poCreateSimpleFrameBuffer() const {
    if (!bHoldsPixels() || mFormat.bPlanar || mFormat.nPrecision != GxPrecision::k8Bit ||
        mFormat.nColorModel != GxColorModel::kRGBA || !HasOrderOfOtherBuffers(mFormat) || mFormat.bMirrored)
        return nullptr;

    const uint32_t nPixelBytes = mFormat.nGetBytesPerPixel(), nRowBytes = mFormat.nGetRowBytes();
    std::unique_ptr<CGxSimpleFrameBuffer> simple;
    // The constructor is given no stride, so the plane can be passed on only if its rows have no
    // padding. Otherwise the rows are copied into a new buffer.
    if (nRowBytes == mFormat.nGetLineStride()) {
        simple = std::make_unique<CGxSimpleFrameBuffer>(poGetPlane(0), mFormat.nWidth, mFormat.nHeight, nPixelBytes,
                                                        !mFormat.bBottomUp);
    } else {
        simple = CGxSimpleFrameBuffer::poCreate(mFormat.nWidth, mFormat.nHeight, nPixelBytes, !mFormat.bBottomUp);
        if (!simple) return nullptr;
        auto* pRow = static_cast<uint8_t*>(simple->pvGetWritableData());
        // Source and target advance by their own strides, and only the bytes of the pixels are
        // copied, not the padding.
        for (uint32_t nRow = 0; nRow < mFormat.nHeight; ++nRow, pRow += simple->nGetLineStride())
            std::memcpy(pRow, pGetRow(0, nRow), nRowBytes);
    }
    simple->SetChannelOrder(FormatOrder(mFormat));
    return simple;
}
