// Calls upward, into the grading kernels.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "cpu_context/GxCPUKernelRunner.h"
#include "frame_buffers/GxRenderQuality.h"
#include "frame_buffers/RawDevelopment.h"

#include <utility>

namespace {

/// The runner shows the kernels the picture as it is seen, and that is what the pattern describes.
bool Run(CGxFastFrameBuffer& destination, CGxFastFrameBuffer& source, const std::vector<CGxString>& kernels,
         const CGxScriptParser* poVariables = nullptr) {
    CGxCPUShaderContext context;
    return Tinctora::bGxRunCPUKernelOnFastFrameBuffers(context, &destination, &source, kernels.data(), kernels.size(),
                                                       poVariables);
}

// Balances the raw samples, interpolates the missing colours, removes artifacts, halves and splits
// into planes, in that order and as far as each is asked for. The result replaces `raw` by a swap
// at the end.
bool Develop(CGxFastFrameBuffer& raw, const SGxRenderQuality* pQuality, const CGxPropertyList* poMetadata,
             bool bPlanarOutput, bool bHalfSize, bool bNoArtifactRemoval) {
    const uint32_t nPattern = raw.nGetBayerPattern(), nWidth = raw.GetFormat().nWidth,
                   nHeight = raw.GetFormat().nHeight;
    if (nPattern == GxBayerPattern::kNone)
        return raw.bConvertFormat(GxPrecision::kFloat, GxColorModel::kRGBA, GxChannelOrder::kRGBA, false);

    const std::optional<CGxScriptParser> gains = GxGetWhiteBalance(nPattern, poMetadata);
    // The gains go into `raw` itself before a method is chosen, so the draft and the kernels both
    // start from balanced samples.
    if (gains && !Run(raw, raw, {"RAWGain"}, &*gains)) return false;
    if (pQuality && pQuality->nQuality == SGxRenderQuality::kDraft) return raw.bDeBayerDraft(bPlanarOutput, bHalfSize);

    const SGxDeBayerMethod method =
        GxChooseDeBayerMethod(nPattern, nWidth, nHeight, pQuality ? &pQuality->oResample : nullptr);
    // A buffer of its own, so `raw` keeps its samples and its format if a kernel or a later step
    // fails.
    CGxFastFrameBuffer picture;
    if (!Run(picture, raw, method.kernels)) return false;
    if (method.bArtifactsShow && !bNoArtifactRemoval &&
        !Run(picture, picture, {"ArtifactRemoverPass1", "ArtifactRemoverPass2"}))
        return false;
    // Sizes are rounded down: a width of 4001 becomes 2000.
    if (bHalfSize && !picture.bResize(nWidth / 2, nHeight / 2, picture.kFilterBox, picture.kFilterBox)) return false;
    if (bPlanarOutput && !picture.bSetPlanar(true)) return false;
    raw.Swap(picture);
    return true;
}

} // namespace

bool CGxFastFrameBuffer::bDeBayer(const SGxRenderQuality* pQuality, const CGxPropertyList* poMetadata,
                                  bool bPlanarOutput, bool bHalfSize, bool bNoArtifactRemoval) {
    if (!GxColorModel::bIsRaw(mFormat.nColorModel) || !bHoldsPixels()) return false;
    // The kernels need the pixels that the conversions on the way make.
    const bool bDeferred = std::exchange(mDeferred, false);
    const bool bDeveloped = Develop(*this, pQuality, poMetadata, bPlanarOutput, bHalfSize, bNoArtifactRemoval);
    // Restored after success and failure alike. It has to follow Develop, which may have swapped
    // another buffer into this object.
    mDeferred = bDeferred;
    return bDeveloped;
}
