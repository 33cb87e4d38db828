/*
 * Lets the kernels run on fast frame buffers by laying complex views over their planes and handing
 * these to bGxRunCPUKernel. A source in a layout the kernels can't read is converted first: in the
 * frame itself when it is also the destination, else in a clone. A separate destination is brought
 * into the kernels' layout and allocated before its view is made. Because results must reach the
 * planes through the view, the context is kept from separating shared pixels during the run.
 */
#include "cpu_context/GxCPUKernelRunner.h"

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxFastFrameBuffer.h"

#include <utility>

namespace Tinctora {
namespace {

using Format = CGxFastFrameBuffer::SFormat;
using View = std::unique_ptr<CGxComplexFrameBuffer>;

/// With the layout in which the kernels work: float RGBA, or one plane of floats.
Format ForKernels(Format format, bool bOneChannel) {
    format.bPlanar = bOneChannel;
    format.nPrecision = GxPrecision::kFloat;
    format.nColorModel = bOneChannel ? GxColorModel::kRaw : GxColorModel::kRGBA;
    format.nChannelOrder = bOneChannel ? GxChannelOrder::kOneChannel : GxChannelOrder::kRGBA;
    format.bMirrored = false;
    return format;
}

/// Null unless the picture is good for the kernels as it lies.
View poViewDirectly(CGxFastFrameBuffer& frame) {
    const Format& format = frame.GetFormat();
    const bool bOneChannel = format.nGetChannelCount() == 1;
    // One channel needs only floats that aren't mirrored. With more channels the whole format must
    // equal the kernels' own.
    const bool bUsable = bOneChannel ? format.nPrecision == GxPrecision::kFloat && !format.bMirrored
                                     : format == ForKernels(format, false);
    return bUsable ? frame.poCreateComplexFrameBuffer() : nullptr;
}

View poConvertAndView(CGxFastFrameBuffer& frame) {
    // Mirroring is undone first, because the conversion below is told nothing of it.
    if (frame.GetFormat().bMirrored && !frame.bMirror(frame.kMirrorNone, frame.kMirrorPixelsAndFlag)) return nullptr;
    // Fewer than three channels become one plane, so a picture of two channels ends up with one as
    // well.
    const Format wanted = ForKernels(frame.GetFormat(), frame.GetFormat().nGetChannelCount() < 3);
    if (!frame.bConvertFormat(wanted.nPrecision, wanted.nColorModel, wanted.nChannelOrder, wanted.bPlanar))
        return nullptr;
    return frame.poCreateComplexFrameBuffer();
}

View poConvertCopyAndView(const CGxFastFrameBuffer& frame) {
    // Where the conversion makes new planes anyway, the old ones need no copy.
    const Format& format = frame.GetFormat();
    // Sharing relies on the change of precision to make new planes. Float or mirrored pictures get
    // a real copy, so that turning or reordering their pixels can't reach the caller's.
    const bool bShare = format.nColorModel == GxColorModel::kRGBA && format.nChannelOrder == GxChannelOrder::kRGBA &&
                        !format.bMirrored && format.nPrecision != GxPrecision::kFloat;
    const CGxFastFrameBuffer::Ptr poCopy = frame.poClone(bShare ? frame.kCloneShare : frame.kCloneCopy);
    return poCopy ? poConvertAndView(*poCopy) : nullptr;
}

// A destination that already has one channel keeps one, and any other gets RGBA. It also keeps its
// own row order; an empty one starts with bBottomUp off.
View poPrepareDestination(CGxFastFrameBuffer& frame, const CGxFastFrameBuffer& source) {
    using enum CGxFastFrameBuffer::EState;
    const bool bOneChannel = frame.eGetState() != kEmpty && frame.GetFormat().nGetChannelCount() == 1;
    Format wanted = ForKernels(source.GetFormat(), bOneChannel);
    wanted.bBottomUp = frame.eGetState() != kEmpty && frame.GetFormat().bBottomUp;
    // A frame that already has the wanted format isn't set up anew and goes on with the planes it
    // has.
    if ((frame.eGetState() == kEmpty || frame.GetFormat() != wanted) && !frame.bInit(wanted)) return nullptr;
    if (bOneChannel) frame.bSetBayerPattern(source.nGetBayerPattern());
    return frame.eGetState() == kAllocated || frame.bAllocate() ? frame.poCreateComplexFrameBuffer() : nullptr;
}

} // namespace

bool bGxRunCPUKernelOnFastFrameBuffers(CGxCPUShaderContext& context, CGxFastFrameBuffer* poDestination,
                                       CGxFastFrameBuffer* poSource, const CGxString* psKernelNames, uint32_t nPasses,
                                       const CGxScriptParser* poScriptParser, bool bNoBlend, float fOpacity,
                                       const float* pMask, uint32_t nBlendMode, uint32_t nMaskMode,
                                       const uint8_t* pKernelOptions, uint32_t nKernelMode) {
    if (!poDestination || !poSource || !poSource->bHoldsPixels()) return false;
    const bool bInPlace = poDestination == poSource;
    View poSourceView = poViewDirectly(*poSource);
    // In place, the caller's frame stays converted even if the run then fails.
    if (!poSourceView) poSourceView = bInPlace ? poConvertAndView(*poSource) : poConvertCopyAndView(*poSource);
    if (!poSourceView) return false;
    const View poDestinationView = bInPlace ? nullptr : poPrepareDestination(*poDestination, *poSource);

    // The views share the planes, and the result must land in them.
    const bool bNoMakeUnique = std::exchange(context.bNoMakeUnique, true);
    // In place, the same view goes in twice, which is how the run recognises that it must hold
    // rows back. A destination that could not be prepared arrives as null and is refused there.
    const bool bDone = bGxRunCPUKernel(context, (bInPlace ? poSourceView : poDestinationView).get(), poSourceView.get(),
                                       psKernelNames, nPasses, poScriptParser, bNoBlend, fOpacity, pMask, nBlendMode,
                                       nMaskMode, pKernelOptions, nKernelMode);
    // The context gets its earlier setting back whether the run worked or not.
    context.bNoMakeUnique = bNoMakeUnique;
    return bDone;
}

} // namespace Tinctora
