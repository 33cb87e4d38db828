/*
 * Turns a crop, a resample, a pixel aspect and an output size with a fit mode into sizes, a
 * transformation and placed rectangles, and stores these settings as a <framing> element. A frame
 * is cropped first, the kept part is resampled, and the pixel aspect is applied last. The output
 * functions are a separate stage that works on the sizes the caller passes in. While isEnabled is
 * off, sizes pass through unchanged, though an aspect handed in by the caller still applies.
 * Writing and reading XML share the table kChildren, so both sides know the same elements.
 */
#include "grading/GxFraming.h"

#include "foundation/GxSaturate.h"
#include "services/GxError.h"
#include "services/GxLocalizationDictionary.h"
#include "services/GxXMLFile.h"

#include <algorithm>
#include <cmath>

using Tinctora::CGxRef;

namespace {

using Size = CGxFraming::Size;

// An empty source side yields the factor 1 instead of a division by zero, so a degenerate size
// leaves that axis unscaled.
GxVector2 Ratio(const Size& to, const Size& from) {
    return {from[0] ? double(to[0]) / from[0] : 1, from[1] ? double(to[1]) / from[1] : 1};
}

Size Scaled(const Size& size, const GxVector2& factor) {
    return {nGxSaturateToInt(std::floor(size[0] * factor[0] + 0.5)),
            nGxSaturateToInt(std::floor(size[1] * factor[1] + 0.5))};
}

Size SizeOf(const CGxRect& rect) { return {rect.nGetWidth(), rect.nGetHeight()}; }
CGxRect RectOf(const Size& size) { return {0, 0, size[0], size[1]}; }

CGxRect Resolve(const CGxCropSpecification& crop, const Size& frame) {
    CGxRect kept;
    crop.Resolve(std::max(frame[0], 0), std::max(frame[1], 0), kept, /*noClip=*/true);
    return kept;
}

Size Resolve(const CGxResampleSpecification& resample, const Size& source) {
    uint32_t width, height;
    resample.Resolve(std::max(source[0], 0), std::max(source[1], 0), width, height);
    return {int32_t(width), int32_t(height)};
}

// Empty text counts as success and skips the parser, so an empty element leaves the specification
// as it was. The parser's position and message are dropped, because the caller reports the error
// text of the table row.
template <class Specification>
bool bParse(Specification& specification, CGxString text) {
    uint32_t errorPosition;
    CGxString errorText;
    return text.bIsEmpty() || specification.bParse(text, errorPosition, errorText);
}

// One row per XML element. The members are plain function pointers, so the lambdas in the table
// must not capture anything.
struct SChild {
    const char* name;
    CGxString (*write)(const CGxFraming&);
    bool (*read)(CGxFraming&, const CGxString&);
    const char* error;
};

// The order of the rows is the order in which elements are written. Reading compares each tag with
// all rows and so accepts any order.
constexpr SChild kChildren[] = {
    {"enable", [](const CGxFraming& framing) { return CGxString(framing.isEnabled); },
     [](CGxFraming& framing, const CGxString& text) { return text.bGetBool(framing.isEnabled); },
     "$$$/Errors/InvalidEnableValueInFramingSection=Invalid enable value in <framing> section"},
    {"crop", [](const CGxFraming& framing) { return framing.crop.Format(); },
     [](CGxFraming& framing, const CGxString& text) { return bParse(framing.crop, text); },
     "$$$/Errors/InvalidCropDefinitionInFramingSection=Invalid crop definition in <framing> section"},
    {"resample", [](const CGxFraming& framing) { return framing.resample.Format(); },
     [](CGxFraming& framing, const CGxString& text) { return bParse(framing.resample, text); },
     "$$$/Errors/InvalidResampleDefinitionInFramingSection=Invalid resample definition in <framing> section"},
    {"pixelaspect",
     [](const CGxFraming& framing) {
         CGxString text;
         text.SetDoublePair(framing.pixelAspect.data());
         return text;
     },
     [](CGxFraming& framing, const CGxString& text) { return text.bGetDoublePair(framing.pixelAspect.data()); },
     "$$$/Errors/InvalidPixelAspectRationInFramingSection=Invalid pixel aspect ratio in <framing> section"},
    {"outputfit", [](const CGxFraming& framing) { return CGxString(framing.outputFit); },
     [](CGxFraming& framing, const CGxString& text) {
         return text.bGetUInt(framing.outputFit, 0, CGxFraming::kFitStretch);
     },
     "$$$/Errors/InvalidOutputFitValueInFramingSection=Invalid output fit value in <framing> section"},
    {"outputsize", [](const CGxFraming& framing) { return framing.outputSize.Format(); },
     [](CGxFraming& framing, const CGxString& text) { return bParse(framing.outputSize, text); },
     "$$$/Errors/InvalidOutputSizeDefinitionInFramingSection=Invalid output size definition in <framing> section"},
};

} // namespace

CGxFraming::CGxFraming() { AddClassId<CGxFraming>(); }
// Delegating to the default constructor registers the class id; the assignment then brings over
// the settings.
CGxFraming::CGxFraming(const CGxFraming& other) : CGxFraming() { *this = other; }

// Copies the settings part alone, so the target keeps what its other bases hold, such as its
// identity as an object.
CGxFraming& CGxFraming::operator=(const CGxFraming& other) {
    SGxFramingSettings::operator=(other);
    return *this;
}

// The snapshot is a full copy, so later edits here cannot reach it.
CGxUndoData* CGxFraming::poGetUndoData() { return new CGxFraming(*this); }

void CGxFraming::poSetUndoData(CGxUndoData* data) {
    // Data that does not cast to this class leaves the framing untouched.
    if (const CGxFraming* snapshot = poGxCast<CGxFraming>(data)) *this = *snapshot;
}

uint32_t CGxFraming::nGetUndoSize() const {
    constexpr uint32_t kUndoBytes = 224;
    return kUndoBytes;
}

// Ignores isEnabled and the output settings: a framing that changes just the output size still
// counts as identity here.
bool CGxFraming::bIsIdentity() const {
    constexpr double kTolerance = 1e-9;
    return crop.bIsIdentity() && resample.bIsIdentity() && std::abs(pixelAspect[0] - 1) <= kTolerance &&
           std::abs(pixelAspect[1] - 1) <= kTolerance;
}

void CGxFraming::BuildTransformation(const Size& frame, CGx2DTransformation& transformation,
                                     const GxVector2* aspect) const {
    if (isEnabled) {
        const CGxRect kept = Resolve(crop, frame);
        // Moves the centre of the kept rectangle to the centre of the frame. With a frame 1920
        // wide and a crop from 100 to 1100 the shift is (1920 - 100 - 1100) / 2 = 360, which takes
        // 600 to 960. Working in double keeps half pixels and avoids integer overflow.
        transformation.Translate(
            {(double(frame[0]) - kept.left - kept.right) / 2, (double(frame[1]) - kept.top - kept.bottom) / 2});
        transformation.Scale(Ratio(Resolve(resample, SizeOf(kept)), SizeOf(kept)));
    }
    // The caller's aspect replaces the stored one and applies even when framing is disabled. With
    // neither, no scale is added.
    if (aspect || isEnabled) transformation.Scale(aspect ? *aspect : pixelAspect);
}

Size CGxFraming::GetResampledSize(const Size& size) const {
    return isEnabled ? Resolve(resample, SizeOf(Resolve(crop, size))) : size;
}

Size CGxFraming::GetPixelAspectSize(const Size& size, const GxVector2* aspect) const {
    if (!aspect && !isEnabled) return size;
    const GxVector2& factor = aspect ? *aspect : pixelAspect;
    // The factor takes the sign of the size, so the product is not negative: -100 with a factor of
    // 2 gives 200, and so does 100 with -2.
    return Scaled(size, {std::copysign(factor[0], size[0]), std::copysign(factor[1], size[1])});
}

Size CGxFraming::GetOutputSize(const Size& size) const { return isEnabled ? Resolve(outputSize, size) : size; }

GxVector2 CGxFraming::GetOutputScale(const Size& source, const Size& target) const {
    if (!isEnabled || outputFit == kFitNone) return {1, 1};
    const GxVector2 ratio = Ratio(target, source);
    if (outputFit == kFitStretch) return ratio;
    // For a source of 100x50 and a target of 200x200 the ratios are 2 and 4. Fitting inside takes
    // 2, so nothing exceeds the target; the remaining mode takes 4, so the target is covered.
    const double both = outputFit == kFitInside ? std::min(ratio[0], ratio[1]) : std::max(ratio[0], ratio[1]);
    return {both, both};
}

// All three rectangles share the coordinates of the canvas, which starts at 0, 0. Disabled framing
// stretches here, whereas GetOutputScale reports 1 for it, hence the separate test.
void CGxFraming::GetOutputRects(const Size& content, const Size& source, const Size& target, CGxRect& placedContent,
                                CGxRect& canvas, CGxRect& window) const {
    const bool stretches = !isEnabled || outputFit == kFitStretch;
    const GxVector2 scale = stretches ? Ratio(target, source) : GetOutputScale(source, target);
    // When stretching, the target is taken as it is, so no rounding can make the canvas differ
    // from it.
    canvas = RectOf(stretches ? target : Scaled(source, scale));
    placedContent = RectOf(Scaled(content, scale));
    placedContent.AlignTo({canvas.right / 2, canvas.bottom / 2}, EGxAlign::kCenter, EGxAlign::kCenter);
    window = RectOf(target);
    // Centres the window on the canvas. A canvas of 200x100 with a target of 200x200 puts its top
    // at (100 - 200) / 2 = -50, leaving equal bands above and below.
    window.AlignTo({nGxSaturateToInt((double(canvas.right) - target[0]) / 2),
                    nGxSaturateToInt((double(canvas.bottom) - target[1]) / 2)},
                   EGxAlign::kLeft, EGxAlign::kTop);
}

void CGxFraming::WriteXML(CGxString& out, uint32_t indent) const {
    out += CGxString(' ', indent) + "<framing>\n";
    for (const SChild& child : kChildren) out += CGxString::sXMLElement(child.name, indent + 2, child.write(*this));
    out += CGxString(' ', indent) + "</framing>\n";
}

CGxRef<CGxFraming> CGxFraming::poReadXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error) {
    auto framing = CGxRef<CGxFraming>::Adopt(new CGxFraming);
    // Skipping is the loop step, so it follows each child that was handled, and unknown elements
    // are passed over without an error.
    for (; reader.bReadChild(); reader.bSkipElement()) {
        for (const SChild& child : kChildren) {
            // The value is fetched just for a matching tag. Falling through means that the tag
            // matched but its text was refused; the partly filled framing is then released and
            // null returned.
            if (!reader.bIsTag(child.name) || child.read(*framing, reader.sGetValue())) continue;
            error = std::make_unique<CGxError>(sGxLocalize(child.error), CGxError::kError);
            return nullptr;
        }
    }
    return framing;
}
