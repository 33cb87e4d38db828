/*
 * Moves pictures between frame buffers of various formats and the float RGBA in which the work is
 * done. poGxCreateFloatCopy brings a source in, poGxCreatePictureLike makes results with the rows
 * of a model, and bGxDeliverPicture converts or centres a finished picture into its frame. Around
 * a delivery, poGxGetLeftOver keeps hold of memory that can come back as the spare of the next
 * picture. Failures travel as null or false through these steps, so each result needs a test
 * before use.
 */
#include "cpu_compositing/WorkingPicture.h"

#include "cpu_transform/GxFrameTransform.h"
#include "foundation/GxSaturate.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"

namespace Tinctora {
namespace {

SGxFrameBufferFormat FloatFormat(uint32_t width) {
    SGxFrameBufferFormat format(GxFormat::kRGBA, GxFormat::kFloat, GxFormat::kOrderRGB, false, true);
    format.SetLineStrideForWidth(width);
    return format;
}

// Row order and stride are taken only from a model that already has this type and precision.
// Another stride would not fit: 100 pixels of 8-bit RGBA take 400 bytes a row, but 1600 as floats.
SGxFrameBufferFormat FloatFormatLike(const CGxComplexFrameBuffer& model) {
    SGxFrameBufferFormat format = FloatFormat(model.nGetWidth());
    const SGxFrameBufferFormat& given = model.GetFormat();
    if (given.nType == format.nType && given.nPrecision == format.nPrecision) {
        format.bTopToBottom = given.bTopToBottom;
        format.nLineStride = given.nLineStride;
    }
    return format;
}

// Size and format alone are not enough: the buffer must own its memory, so memory that merely lies
// under a picture, as in GxLayPictureOver, is not reused or taken over.
bool bHasLayout(const CGxComplexFrameBuffer& picture, const GxPoint& size, const SGxFrameBufferFormat& format) {
    return picture.pvGetData() && picture.poGetSharedBuffer()->bOwnsMemory() && GxGetSize(picture) == size &&
           SGxFrameBufferFormat::bFormatsMatch(picture.GetFormat(), format);
}

/// No converter turns one channel into four.
GxPicturePtr poWiden(const CGxComplexFrameBuffer& source) {
    GxPicturePtr picture = poGxCreatePictureLike(source);
    // Without a picture the loop ends before its first row, and the null goes on to the caller.
    for (uint32_t y = 0; picture && y < source.nGetHeight(); ++y)
        source.ReadPixelsFloat(y, 0, source.nGetWidth(), reinterpret_cast<float*>(picture->ppGetSharedRows()[y]));
    return picture;
}

/// `picture`, cut to `frame`, in its 8 bits, rounded. Cutting it on the way, or a conversion between rows that don't
/// begin at whole units or have no room for whole groups of pixels, would truncate it, which darkens and tints greys.
/// Null if there is no need.
GxPicturePtr poRoundFor(const CGxFrameBuffer& frame, const CGxComplexFrameBuffer& picture) {
    constexpr uint32_t kUnitBytes = 16, kGroupPixels = 4;
    const CGxFrameAsPicture target(frame);
    if (!target.poGet()) return nullptr;
    // A copy of the target's format, so the wider stride set further down leaves the frame as it
    // is.
    SGxFrameBufferFormat format = target.poGet()->GetFormat();
    if (format.nPrecision != GxFormat::k8Bit || format.nGetChannelCount() < 3) return nullptr;

    // Three more than the frame's width, so that the division below rounds up to whole groups:
    // 1918 gives 1921, and 1921 / 4 * 4 is 1920, while 1920 stays 1920.
    const uint32_t width = frame.nGetWidth() + kGroupPixels - 1;
    const auto hasRoom = [&](const CGxComplexFrameBuffer& rows) {
        return reinterpret_cast<uintptr_t>(rows.pvGetData()) % kUnitBytes == 0 &&
               rows.nGetLineStride() % kUnitBytes == 0 &&
               rows.nGetLineStride() >= rows.GetFormat().nGetRowBytes(width / kGroupPixels * kGroupPixels);
    };
    const bool isWhole = GxGetSize(frame) == GxGetSize(picture) && hasRoom(picture);
    if (isWhole && hasRoom(*target.poGet())) return nullptr;
    GxPicturePtr cut;
    // This also covers a picture of the right size whose rows are badly placed: the blit then only
    // moves it into rows with room. If that fails, null sends the delivery down its ordinary path.
    if (!isWhole) {
        cut = CGxComplexFrameBuffer::poCreate(frame.nGetWidth(), frame.nGetHeight(), FloatFormat(width));
        if (!cut || !GxBlitCentered(picture, *cut)) return nullptr;
        cut->CopyMetadataFrom(picture, true);
    }
    format.SetLineStrideForWidth(width);
    GxPicturePtr rounded = (cut ? *cut : picture).poCreateConvertedCopy(format);
    if (rounded) rounded->SetColorSpaceID(picture.GetColorSpaceID());
    return rounded;
}

} // namespace

// Each side falls back by itself where the stored one is zero: a stored 0 x 1080 on a frame of 960
// x 540 gives 960 x 1080. Sizes beyond the range of int are clamped instead of turning negative.
GxPoint GxGetNominalSize(const CGxFrameBuffer& frame) {
    const SGxRenderSize& stored = frame.oRenderSize;
    return {nGxSaturateToInt(stored.nWidth ? stored.nWidth : frame.nGetWidth()),
            nGxSaturateToInt(stored.nHeight ? stored.nHeight : frame.nGetHeight())};
}

GxPoint GxGetViewSize(const CGxFrameBuffer& frame) {
    GxPoint size = GxGetNominalSize(frame);
    // The property is compared without regard to case, and any other value leaves the size whole.
    // With "halfw", 3840 x 1080 becomes 1920 x 1080; an odd side loses its half pixel.
    const CGxString& halved = frame.oProperties.sGetString("Internal.RenderSize");
    if (bGxEqualNoCase(halved, "halfw")) size[0] /= 2;
    if (bGxEqualNoCase(halved, "halfh")) size[1] /= 2;
    return size;
}

std::optional<GxVector2> GxGetPixelAspect(const CGxFrameBuffer& frame) {
    const SGxAspectRatioCorrection& aspect = frame.oAspectRatioCorrection;
    return aspect.bActive ? std::optional(GxVector2{aspect.dX, aspect.dY}) : std::nullopt;
}

GxPicturePtr poGxCreatePicture(const GxPoint& size, const VmSDKGuid& colorSpace) {
    // A negative side would turn into a huge unsigned width in FloatFormat, so it is refused
    // first.
    if (size[0] <= 0 || size[1] <= 0) return nullptr;
    return CGxComplexFrameBuffer::poCreate(size[0], size[1], FloatFormat(size[0]), &colorSpace);
}

GxPicturePtr poGxCreatePictureLike(const CGxComplexFrameBuffer& model, GxPicturePtr spare) {
    const SGxFrameBufferFormat format = FloatFormatLike(model);
    GxPicturePtr picture = std::move(spare);
    // A count other than one means that someone else still sees these pixels, and writing a new
    // picture would change theirs.
    if (!picture || !bHasLayout(*picture, GxGetSize(model), format) ||
        picture->poGetSharedBuffer()->nGetRefCount() != 1) {
        // The unfit spare is let go before the new memory is asked for, so that this function
        // doesn't hold both at once.
        picture.reset();
        picture = CGxComplexFrameBuffer::poCreate(model.nGetWidth(), model.nGetHeight(), format);
        if (!picture) return nullptr;
    }
    // A reused spare may still carry the colour space and metadata of an earlier picture, so both
    // are set whichever way the memory came.
    picture->SetColorSpaceID(model.GetColorSpaceID());
    picture->CopyMetadataFrom(model, !model.oColorInfo.bBayer);
    return picture;
}

GxPicturePtr poGxCreateFloatCopy(const CGxComplexFrameBuffer& source) {
    // The mosaic is tested first: one stored as a single channel would otherwise be spread out as
    // plain grey by poWiden.
    GxPicturePtr copy = source.oColorInfo.bBayer ? source.poDeBayer(nullptr, nullptr)
                        : source.GetFormat().nType == GxFormat::kIntensity
                            ? poWiden(source)
                            : source.poCreateConvertedCopy(FloatFormatLike(source));
    if (copy) copy->SetColorSpaceID(source.GetColorSpaceID());
    return copy;
}

CGxComplexFrameBuffer GxLayPictureOver(void* memory, uint64_t bytes, const GxPoint& size,
                                       const SGxFrameBufferFormat& format, uint64_t dataOffset) {
    // The local reference ends with this function, which leaves the returned picture as the only
    // holder. The memory must outlive that picture.
    const auto buffer = CGxRef<CGxSharedBuffer>::Adopt(new CGxSharedBuffer(memory, bytes, bytes));
    return CGxComplexFrameBuffer(buffer.poGet(), size[0], size[1], format, dataOffset);
}

bool bGxDeliverPicture(const CGxComplexFrameBuffer& picture, CGxFrameBuffer& frame) {
    // Rounding comes first because the paths below would convert directly. Its copy already has
    // the frame's size, so it needs no centring.
    if (const GxPicturePtr rounded = poRoundFor(frame, picture)) return rounded->bCopyTo(&frame);
    // A frame without pixels has nothing to centre in, so it gets the whole picture like one of
    // equal size.
    if (!frame.pvGetData() || GxGetSize(frame) == GxGetSize(picture)) return picture.bCopyTo(&frame);
    if (auto* const complex = poGxCast<CGxComplexFrameBuffer>(&frame)) return GxBlitCentered(picture, *complex);
    auto* const simple = poGxCast<CGxSimpleFrameBuffer>(&frame);
    if (!simple) return false;
    // The wrapper lies over the simple frame's own pixels, so what the blit writes lands in the
    // frame.
    CGxComplexFrameBuffer wrapper(*simple);
    return GxBlitCentered(picture, wrapper);
}

// Ask before the delivery, while the frame still has its old pixels. The result shares them, so it
// passes as a spare in poGxCreatePictureLike only once the other holder has let go.
GxPicturePtr poGxGetLeftOver(const CGxComplexFrameBuffer& picture, const CGxFrameBuffer& frame) {
    const auto* const complex = poGxCast<CGxComplexFrameBuffer>(&frame);
    const bool takesOver = complex && bHasLayout(*complex, GxGetSize(picture), picture.GetFormat());
    auto leftOver = std::make_unique<CGxComplexFrameBuffer>();
    leftOver->SharePixelsOf(takesOver ? *complex : picture);
    return leftOver;
}

CGxFrameAsPicture::CGxFrameAsPicture(const CGxFrameBuffer& frame) {
    if (!frame.pvGetData()) return;
    // Null for a simple frame, which gets the wrapper below instead.
    mPicture = poGxCast<CGxComplexFrameBuffer>(&frame);
    if (const auto* const simple = poGxCast<CGxSimpleFrameBuffer>(&frame)) {
        // The wrapper could write, but is only handed out to be read.
        mWrapper = std::make_unique<CGxComplexFrameBuffer>(const_cast<CGxSimpleFrameBuffer&>(*simple));
        mWrapper->CopyMetadataFrom(frame, true);
        mPicture = mWrapper.get();
    }
}

} // namespace Tinctora
