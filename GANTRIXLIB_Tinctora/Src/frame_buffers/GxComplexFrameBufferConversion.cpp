// The complex frame buffer changes its format, or goes into a buffer of another.

#include "frame_buffers/ConverterRows.h"
#include "frame_buffers/GxFrameBufferConverter.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "pixel_kernels/PixelFunctions.h"
#include "services/GxHalf.h"

#include <bit>

using namespace GxFormat;

namespace Tinctora {
namespace {

bool HaveSameSize(const CGxFrameBuffer& a, const CGxFrameBuffer& b) {
    return a.nGetWidth() == b.nGetWidth() && a.nGetHeight() == b.nGetHeight();
}

// Foreign memory belongs to someone who looks for the result there. If a target over it merely
// took another reference, that memory would not change. As a source it might end before the buffer
// that shares it.
bool CanShare(const CGxComplexFrameBuffer& buffer) {
    return !buffer.pvGetData() || buffer.poGetSharedBuffer()->bOwnsMemory();
}

/// The target has the source's size, or no pixels.
bool CopyPicture(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) {
    const SGxFrameBufferFormat format = target.GetFormat();
    if (SGxFrameBufferFormat::bFormatsMatch(source.GetFormat(), format) && CanShare(source) && CanShare(target)) {
        target.SharePixelsOf(source);
        return true;
    }

    const CGxFrameBufferConverter* converter = CGxChannelConverterList::Get().poFind(source.GetFormat(), format);
    if (!converter) return false;
    // A copy, because bAllocate overwrites the target's own colour space with what it is given.
    const VmSDKGuid colorSpace = target.GetColorSpaceID();
    // A target with pixels keeps its memory and is written in place.
    if (!target.pvGetData() && !target.bAllocate(source.nGetWidth(), source.nGetHeight(), format, &colorSpace))
        return false;
    return converter->bConvert(source, target);
}

bool CopyPicture(const CGxComplexFrameBuffer& source, CGxSimpleFrameBuffer& target) {
    if (!target.pvGetData()) {
        // The channel order is remembered across the allocation, which is not told of it, and put
        // back afterwards.
        const uint32_t channels = source.GetFormat().nGetChannelCount(), order = target.nGetChannelOrder();
        if (channels < 3 ||
            !target.bAllocate(source.nGetWidth(), source.nGetHeight(), channels, target.bIsBottomUp(), 0, nullptr))
            return false;
        target.SetChannelOrder(order);
    }
    // The wrapper gives the simple buffer's pixels the interface of a complex one, so that the
    // other overload can do the work and its result lands in the target.
    CGxComplexFrameBuffer wrapper(target);
    return wrapper.pvGetData() && CopyPicture(source, wrapper);
}

/// From RGB to RGBA or back, in one precision. `alpha` is a little-endian component, for pixels that gain one.
bool ChangeChannelCount(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target, uint16_t alpha) {
    const SGxFrameBufferFormat &from = source.GetFormat(), &to = target.GetFormat();
    const bool isPacked = from.nPrecision == k10Bit;
    // Packed ten-bit components do not fill whole bytes, so they are shuffled as unpacked 16-bit
    // words.
    const uint32_t bytes = isPacked ? sizeof(uint16_t) : from.nGetBitsPerComponent() / 8;
    // The shuffle moves components as raw bytes, so the new alpha must have the byte order of its
    // neighbours: 0x1234 is passed as 0x3412. Packed formats are left out, as their words are
    // unpacked first.
    if (from.bBigEndian && from.nGetBitsPerComponent() == 16) alpha = __builtin_bswap16(alpha);
    const SGxPixelShuffle shuffle({uint32_t(to.nGetChannelCount()), bytes}, {uint32_t(from.nGetChannelCount()), bytes},
                                  false, alpha);
    if (!isPacked) return bGxShuffleRows(source, target, shuffle);

    // Each piece is unpacked into a local array before its words are written, because StripAlpha
    // may pass two pictures that lie in the same memory.
    return bGxForEachPiece(source, target, [&](uint8_t* toWords, const uint8_t* fromWords, uint32_t pixels) {
        uint16_t before[kGxPieceSamples + 2], after[kGxPieceSamples];
        GxUnpackTenBits(from, before, fromWords, pixels);
        shuffle.Apply(after, before, pixels);
        GxPackTenBits(to, toWords, after, pixels);
    });
}

uint16_t EncodeAlpha(const SGxFrameBufferFormat& format, float alpha) {
    if (format.nPrecision == kHalf) return GxFloatToHalf(std::bit_cast<uint32_t>(alpha));
    return uint16_t(((1 << format.nGetBitsPerComponent()) - 1) * alpha);
}

} // namespace

bool CGxComplexFrameBuffer::bMayChangeInPlace(const SGxFrameBufferFormat& format) const {
    const SGxFrameBufferFormat& present = GetFormat();
    // The limits below concern foreign memory without other holders. Its owner goes on reading it
    // with the old stride, so the lines must keep their size and the rows must not grow.
    if (CanShare(*this) || poGetSharedBuffer()->nGetRefCount() > 1 ||
        SGxFrameBufferFormat::bFormatsMatch(present, format))
        return true;
    // The last word of a stream may begin the next pixel.
    return format.nGetLineSize(nGetWidth()) == nGetLineStride() && !format.bIsSampleStream() &&
           format.nGetRowBytes(nGetWidth()) <= present.nGetRowBytes(nGetWidth());
}

bool CGxComplexFrameBuffer::bConvertInPlace(const SGxFrameBufferFormat& format) {
    // The argument may be this buffer's own record.
    const SGxFrameBufferFormat wanted = format;
    const auto* converter = CGxChannelConverterList::Get().poFindInPlace(GetFormat(), wanted, nGetWidth());
    if (converter && bMayChangeInPlace(wanted)) {
        // A conversion that fails after it has begun ends here. The copy below is no way out then,
        // since the pixels may have been changed already.
        if (!converter->bConvertInPlace(*this, wanted)) return false;
        oPipelinePath.AppendText("In-place conversion");
        oPipelinePath.AppendFormat(wanted);
        return true;
    }

    const auto converted = poCreateConvertedCopy(wanted);
    if (!converted) return false;
    // The converted copy carries this buffer's metadata and history, so the swap loses neither.
    // The old pixels go with the temporary when it is destroyed.
    Swap(*converted);
    oPipelinePath.AppendText("Copy conversion was invoked from in-place (in-place failed)");
    return true;
}

std::unique_ptr<CGxComplexFrameBuffer>
CGxComplexFrameBuffer::poCreateConvertedCopy(const SGxFrameBufferFormat& format) const {
    if (SGxFrameBufferFormat::bFormatsMatch(GetFormat(), format)) {
        auto copy = std::make_unique<CGxComplexFrameBuffer>(*this);
        // Copying cannot report a failure by itself, but a copy that lost its pixels no longer has
        // the same size.
        return HaveSameSize(*this, *copy) ? std::move(copy) : nullptr;
    }

    const CGxFrameBufferConverter* converter = CGxChannelConverterList::Get().poFind(GetFormat(), format);
    if (!converter) return nullptr;
    auto converted = poCreate(nGetWidth(), nGetHeight(), format);
    if (!converted || !converter->bConvertIfSupported(*this, *converted)) return nullptr;

    converted->CopyMetadataFrom(*this, true);
    converted->oPipelinePath.AppendText("Copy conversion");
    converted->oPipelinePath.AppendFormat(format);
    return converted;
}

bool CGxComplexFrameBuffer::bCopyTo(CGxFrameBuffer* target) const {
    auto* const simple = poGxCast<CGxSimpleFrameBuffer>(target);
    auto* const complex = poGxCast<CGxComplexFrameBuffer>(target);
    // A target that has pixels must match in size, as they are overwritten and not scaled. An
    // empty one is allocated or shares the source's memory.
    if ((!simple && !complex) || (target->pvGetData() && !HaveSameSize(*this, *target))) return false;

    const bool copied = simple ? CopyPicture(*this, *simple) : CopyPicture(*this, *complex);
    target->CopyMetadataFrom(*this, true);
    return copied;
}

void CGxComplexFrameBuffer::StripAlpha() {
    SGxFrameBufferFormat format = GetFormat();
    // The pixels may be rewritten where they are, so they have to be unshared first; other holders
    // would lose their alpha too.
    if (format.nType != kRGBA || format.nPrecision == k10Plus2Bit || !format.bIsKnown() || !MakeUnique()) return;
    format.nType = kRGB;
    format.SetLineStrideForWidth(nGetWidth());

    // The new stride is rounded up further, so a narrow picture's lines may grow.
    CGxComplexFrameBuffer stripped;
    // Lines that become longer would overwrite pixels that have not been read yet. In that case,
    // or if foreign memory must keep its layout, the result goes into a new buffer.
    if (format.nGetLineSize(nGetWidth()) <= nGetLineStride() && bMayChangeInPlace(format))
        stripped.LayOver(poGetSharedBuffer(), nGetWidth(), nGetHeight(), format, nGetDataOffset());
    else
        stripped.bAllocate(nGetWidth(), nGetHeight(), format);

    CGxComplexFrameBuffer view = GxViewOf(stripped);
    // A failed allocation shows as a different size. This buffer then keeps its format and its
    // alpha.
    if (!HaveSameSize(*this, view) || !ChangeChannelCount(*this, view, 0)) return;
    SharePixelsOf(stripped);
    oPipelinePath.AppendText("Alpha channel stripped");
}

bool CGxComplexFrameBuffer::bAddAlpha(float alpha) {
    constexpr unsigned kDecimals = 15;
    SGxFrameBufferFormat format = GetFormat();
    // Existing alpha is left as it is; the value asked for is not written over it.
    if (format.nType == kRGBA) return true;
    if (format.nType != kRGB || format.nPrecision == k10Plus2Bit || format.nPrecision > kHalf) return false;
    format.nType = kRGBA;

    alpha = fGxClampToUnit(alpha);
    // Pixels grow here, so the result gets a buffer of its own, and this one changes once the
    // whole picture has been widened.
    const auto widened = poCreate(nGetWidth(), nGetHeight(), format);
    if (!widened || !ChangeChannelCount(*this, *widened, EncodeAlpha(format, alpha))) return false;
    SharePixelsOf(*widened);
    oPipelinePath.AppendText("Alpha channel added, value: " + CGxString(alpha, kDecimals, false, true));
    return true;
}

} // namespace Tinctora
