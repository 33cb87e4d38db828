/*
 * Renders a list of operators into a frame buffer of the size that the framing and the resample
 * specification ask for. The first operand sets the starting size, the colour space and the
 * metadata. From these the plan works out what the engine composites, what it delivers and what
 * the result must be. If the delivered picture does not already match the result, it goes through
 * an intermediate buffer and is scaled, and where the framing asks for it cut or padded, before it
 * reaches the target.
 */
#include "cpu_compositing/GxRenderComposition.h"

#include "cpu_compositing/GxCompositingEngine.h"
#include "cpu_compositing/WorkingPicture.h"
#include "foundation/GxSaturate.h"
#include "frame_buffers/GxFastFrameBuffer.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "grading/GxFraming.h"
#include "shaders/GxCompDataProvider.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

bool bIsSolidColor(const CGxString& token) { return token.bStartsWith("*rgb", false); }

} // namespace

// Returns the first token that is neither "?" nor begins with '*'. A solid colour only counts when
// no such token follows, so a colour before a clip does not hide the clip. An empty result means
// that the list names neither.
CGxString sGxFirstOperandName(const CGxString& operators) {
    CGxString firstColor;
    for (CGxString remaining = operators, token; remaining.bExtractToken("|", token);) {
        if (token[0] != '*' && token != "?") return token;
        if (firstColor.bIsEmpty() && bIsSolidColor(token)) firstColor = token;
    }
    return firstColor;
}

namespace Tinctora {
namespace {

// Stands in for the size of the first frame when there is none, as with a solid colour.
constexpr GxPoint kDefaultSize = {1920, 1080};
constexpr uint32_t kCompositionPass = 2;

GxPoint Resolve(const CGxResampleSpecification* resample, const GxPoint& size) {
    if (!resample) return size;
    uint32_t width, height;
    resample->Resolve(size[0], size[1], width, height);
    return {static_cast<int32_t>(width), static_cast<int32_t>(height)};
}

// The factors come out of divisions, so an exact comparison with 1 could miss.
bool bIsOne(double factor) { return std::abs(factor - 1) <= 1e-9; }

/// The sizes on the way from the first frame to the result.
struct SPlan {
    // The steps build on each other: framing sets the sizes, resampling shrinks or grows the
    // result, and the proxy reduction then compares the final result with what is rendered.
    SPlan(const CGxFrameBuffer* frame, const CGxFraming* framing, const CGxResampleSpecification* resample)
        : render(frame ? GxGetViewSize(*frame) : kDefaultSize), rendered(render), result(render) {
        if (framing && framing->isEnabled) ApplyFraming(frame ? GxGetPixelAspect(*frame) : std::nullopt, *framing);
        // The new result is computed from the old one before the exchange, which leaves the size
        // without resampling in `full`.
        full = std::exchange(result, Resolve(resample, result));
        // The framing's scale was meant for the full result. With a full width of 1920 resampled
        // to 960, a scale of 1 becomes 0.5.
        if (fit) fit = GxVector2{(*fit)[0] * result[0] / full[0], (*fit)[1] * result[1] / full[1]};
        // The reduction divides by the frame's pixel size, so it is left out for a frame without
        // data.
        if (frame && frame->pvGetData()) ReduceToProxy(*frame);
        // A fit that changes nothing would still force the detour through the resizer, because its
        // mere presence asks for one.
        if (fit && result == rendered && bIsOne((*fit)[0]) && bIsOne((*fit)[1])) fit.reset();
    }

    void ApplyFraming(const std::optional<GxVector2>& aspect, const CGxFraming& framing) {
        render = framing.GetPixelAspectSize(render, aspect ? &*aspect : nullptr);
        rendered = framing.GetResampledSize(render);
        result = framing.GetOutputSize(rendered);
        if (result != rendered) fit = framing.GetOutputScale(rendered, result);
        MakeRoom(framing.crop);
    }

    /// For a picture that the framing enlarges, or moves aside into a larger area.
    void MakeRoom(const CGxCropSpecification& crop) {
        // Left unclipped, the kept area may begin below zero or end beyond the render area, which
        // is what the computation below has to deal with.
        CGxRect kept;
        crop.Resolve(render[0], render[1], kept, /*noClip=*/true);
        const double begin[] = {double(kept.left), double(kept.top)}, end[] = {double(kept.right), double(kept.bottom)};
        for (int axis = 0; axis < 2; ++axis) {
            // Works along one axis, measured from the centre of the crop, because the engine
            // delivers its output from the centre of the render area.
            const double length = end[axis] - begin[axis], centre = begin[axis] + length / 2;
            // The distance from the crop's centre to the farther end of that part of the crop
            // which holds picture.
            const double reach =
                std::max(centre - std::max(begin[axis], 0.0), std::min<double>(end[axis], render[axis]) - centre);
            // Scaled by rendered / length, the picture spans 2 * reach * rendered / length. If the
            // render area is smaller than that, it grows. With render 1000, a crop from 0 to 500
            // and rendered 2000, reach is 250 and the span 2000, so render becomes 2000.
            // Multiplying out avoids dividing by the length of an empty crop.
            if (2 * reach * rendered[axis] > render[axis] * length) render[axis] = rendered[axis];
        }
    }

    // Composites at the resolution of the pixels that the frame really has, if it has fewer than
    // its nominal size and the result does not need more.
    void ReduceToProxy(const CGxFrameBuffer& frame) {
        const GxPoint nominal = GxGetNominalSize(frame), pixels = GxGetSize(frame);
        // The weaker reduction of the two axes decides. A nominal 3840x2160 held in 960x540 pixels
        // gives 4, which is then halved until the result needs no enlarging.
        int32_t divisor = std::min(nominal[0] / pixels[0], nominal[1] / pixels[1]);
        while (divisor > 1 && !bIsEnough(divisor)) divisor /= 2;
        if (divisor <= 1) return;

        // Result and full size stay as they are. The fit grows by the divisor to make up for it:
        // 3840 rendered at a fit of 0.5 becomes 1920 at a fit of 1 for a divisor of 2.
        for (GxPoint* size : {&render, &rendered}) *size = {(*size)[0] / divisor, (*size)[1] / divisor};
        fEngineScale = 1.0 / divisor;
        if (fit) fit = GxVector2{(*fit)[0] * divisor, (*fit)[1] * divisor};
    }

    /// Whether what is rendered need not be enlarged when it has only one pixel for `divisor`.
    bool bIsEnough(int32_t divisor) const {
        const auto isEnough = [&](int axis) {
            // With 1920 rendered and a divisor of 4 there are 480 pixels, enough for a result of
            // 480 but not of 640. A divisor of 2 gives 960 and passes.
            if (!fit) return result[axis] <= rendered[axis] / divisor;
            const double factor = (*fit)[axis] * divisor;
            return factor < 1 || bIsOne(factor);
        };
        return isEnough(0) && isEnough(1);
    }

    // Must stay declared ahead of `rendered` and `result`, whose initializers copy it.
    GxPoint render;               ///< the area in which the engine composites
    GxPoint rendered;             ///< what it delivers, from the centre of that
    std::optional<GxVector2> fit; ///< the framing scales that so, and then cuts or pads it to the result
    GxPoint result;
    GxPoint full; ///< what the result would be without a resample specification
    double fEngineScale = 1;
};

// Gives the frame its size and format. A frame that is not a complex one ignores `floats` and
// keeps its row order.
bool bAllocate(CGxFrameBuffer& frame, const GxPoint& size, bool floats, const VmSDKGuid& colorSpace) {
    if (size[0] <= 0 || size[1] <= 0) return false;
    auto* const complex = poGxCast<CGxComplexFrameBuffer>(&frame);
    if (!complex) return frame.bAllocate(size[0], size[1], 4, frame.bIsBottomUp(), 0, &colorSpace);
    SGxFrameBufferFormat format(GxFormat::kRGBA, floats ? GxFormat::kFloat : GxFormat::k8Bit, GxFormat::kOrderRGB,
                                false, true);
    format.SetLineStrideForWidth(size[0]);
    return complex->bAllocate(size[0], size[1], format, &colorSpace);
}

bool bClear(CGxFrameBuffer& frame) {
    uint8_t* const* const rows = frame.ppGetWritableRows();
    // Goes by row pointers, so neither the row order nor padding between rows matters.
    for (uint32_t y = 0; rows && y < frame.nGetHeight(); ++y)
        std::memset(rows[y], 0, size_t{frame.nGetWidth()} * frame.nGetBytesPerPixel());
    return rows != nullptr;
}

GxPicturePtr poResize(const CGxFrameBuffer& rendered, const SPlan& plan, bool pointFilter) {
    using Fast = CGxFastFrameBuffer;
    Fast picture;
    if (!picture.bCopyFromFrameBuffer(rendered)) return nullptr;
    const auto [width, height] = plan.result;
    bool resized;
    if (plan.fit) {
        // The size of the whole scaled picture, which may be larger or smaller than the result. A
        // width of 1920 at a fit of 0.5 becomes 960, and a result of 1280 then pads it.
        const auto scaled = [&](int axis) { return nGxSaturateToInt(plan.rendered[axis] * (*plan.fit)[axis] + 0.5); };
        resized = picture.bResize(scaled(0), scaled(1), pointFilter ? Fast::kFilterPoint : Fast::kFilterBlendedBoxes) &&
                  picture.bResizeCanvas(width, height);
    } else {
        // Boxes alone reach only sizes that are a power of two apart.
        resized = picture.bResize(width, height, Fast::kFilterBox) ||
                  picture.bResize(width, height, Fast::kFilterBlendedBoxes);
    }
    return resized ? picture.poCreateComplexFrameBuffer(true) : nullptr;
}

} // namespace

// Returns the target, or null on failure, in which case a target that was passed in is destroyed
// too. An empty operator list is filled from the provider, and the caller sees that change.
std::unique_ptr<CGxFrameBuffer> poGxRenderComposition(IGxCompositingEngine* engine, CGxString& operators,
                                                      const IGxCompDataProvider* provider, bool floatOutput,
                                                      uint8_t eye, std::unique_ptr<CGxFrameBuffer> target,
                                                      const CGxResampleSpecification* resample, bool pointFilter,
                                                      bool useReadout) {
    if (!engine || !provider) return nullptr;
    if (operators.bIsEmpty()) operators = provider->sGetOperatorList(true, eye);
    // Such a target takes no float pixels, so the request is dropped before any format is chosen.
    if (poGxCast<CGxSimpleFrameBuffer>(target.get())) floatOutput = false;
    if (!target) target = std::make_unique<CGxComplexFrameBuffer>();

    const CGxString first = sGxFirstOperandName(operators);
    const CGxFrameBuffer* const frame = provider->poGetFrameBuffer(first);
    const SPlan plan(frame, provider->poGetFraming(), resample);
    // The engine takes the working colour space from its output.
    const auto* const complexFrame = poGxCast<CGxComplexFrameBuffer>(frame);
    const VmSDKGuid colorSpace = complexFrame ? complexFrame->GetColorSpaceID() : VmSDKGuid();

    const bool mustResize = plan.fit || plan.result != plan.rendered;
    CGxComplexFrameBuffer unresized;
    // Without resizing the engine writes straight into the target, which saves a copy.
    CGxFrameBuffer& output = mustResize ? unresized : *target;
    if (!bAllocate(output, plan.rendered, floatOutput, colorSpace)) return nullptr;
    // With neither a frame nor a colour the engine has no operand to start from, and the output is
    // blank instead.
    const bool rendered = frame || bIsSolidColor(first)
                              ? engine->bRender(operators, provider, plan.render, plan.rendered, nullptr, &output, 0, 0,
                                                eye, eye, useReadout, plan.fEngineScale, kCompositionPass)
                              : bClear(output);
    if (!rendered) return nullptr;

    if (mustResize) {
        const GxPicturePtr resized = poResize(unresized, plan, pointFilter);
        // The target gets its memory only once the resized picture exists.
        if (!resized || !bAllocate(*target, plan.result, floatOutput, colorSpace) || !resized->bCopyTo(target.get()))
            return nullptr;
    }
    // Has to come before the framing's corrections, which overwrite some of what is copied here.
    if (frame) target->CopyMetadataFrom(*frame, false);
    if (const CGxFraming* const framing = provider->poGetFraming(); framing && framing->isEnabled) {
        // It is a picture of its own, whose pixels are square.
        target->oAspectRatioCorrection = {};
        // A size of zero means that none is set and stays so. Otherwise it becomes the framed size
        // before resampling.
        if (target->oRenderSize.nWidth) target->oRenderSize.nWidth = plan.full[0];
        if (target->oRenderSize.nHeight) target->oRenderSize.nHeight = plan.full[1];
    }
    return target;
}

} // namespace Tinctora
