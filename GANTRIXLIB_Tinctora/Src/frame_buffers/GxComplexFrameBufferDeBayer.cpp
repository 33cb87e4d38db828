// Calls upward, into the grading kernels.

#include "frame_buffers/GxComplexFrameBuffer.h"

#include "cpu_context/GxCPUKernelRunner.h"
#include "frame_buffers/RawDevelopment.h"
#include "services/GxValue.h"

namespace Tinctora {

// Gives back a new RGBA float picture, or null when this buffer holds no Bayer mosaic or a step
// fails. This buffer is left as it was.
std::unique_ptr<CGxComplexFrameBuffer>
CGxComplexFrameBuffer::poDeBayer(const CGxResampleSpecification* target,
                                 const CGxPropertyList* whiteBalanceSource) const {
    if (!oColorInfo.bBayer) return nullptr;
    const uint32_t width = nGetWidth(), height = nGetHeight();
    SGxFrameBufferFormat format(GxFormat::kRGBA, GxFormat::kFloat, GxFormat::kOrderRGB, false, true);
    format.SetLineStrideForWidth(width);
    auto picture = poCreate(width, height, format);
    if (!picture) return nullptr;

    CGxCPUShaderContext context;
    std::unique_ptr<CGxComplexFrameBuffer> balanced;
    // The gains go onto the mosaic before any interpolation, in a second buffer of the same Bayer
    // format, because this one is const. Without gains the deBayer kernels read this buffer
    // directly.
    if (const auto gains = GxGetWhiteBalance(oColorInfo.nBayerPattern, whiteBalanceSource)) {
        const CGxString kernel = "RAWGain";
        balanced = poCreate(width, height, GetFormat());
        if (!bGxRunCPUKernel(context, balanced.get(), this, &kernel, 1, &*gains)) return nullptr;
    }
    const SGxDeBayerMethod method = GxChooseDeBayerMethod(oColorInfo.nBayerPattern, width, height, target);
    if (!bGxRunCPUKernel(context, picture.get(), balanced ? balanced.get() : this, method.kernels.data(),
                         method.kernels.size(), nullptr))
        return nullptr;

    picture->CopyMetadataFrom(*this, false);
    picture->oPipelinePath.AppendText(CGxString("CPU deBayer (") + method.pcQuality + ")");
    // When the curve cannot be applied, the picture stays linear and keeps asking for it.
    const CGxValue* preGain = oProperties.poFind("Src.Alexa.PreGain");
    // Must come before the next call, which does nothing unless the flag is set and clears it only
    // on success.
    picture->oColorInfo.bCameraLog = oColorInfo.bCameraLog;
    // A missing PreGain, or one of 1, leaves the values unscaled; another value selects the fixed
    // scale in bApplyAlexaLogC.
    picture->bApplyAlexaLogC(preGain && preGain->dGetDouble(0) != 1, false);
    return picture;
}

// True also means that there was nothing to do. The swap comes only after a complete picture
// exists, so a failure leaves the mosaic intact.
bool CGxComplexFrameBuffer::bDeBayerInPlace(const CGxResampleSpecification* target,
                                            const CGxPropertyList* whiteBalanceSource) {
    if (!oColorInfo.bBayer) return true;
    const auto picture = poDeBayer(target, whiteBalanceSource);
    if (picture) Swap(*picture);
    return picture != nullptr;
}

} // namespace Tinctora
