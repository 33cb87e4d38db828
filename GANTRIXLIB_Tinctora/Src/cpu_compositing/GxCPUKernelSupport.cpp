/*
 * Prepares a CPU shader context for a kernel: colour conversion, lookup tables and LUTs. Table
 * data is bound to numbered texture units, while the scale and offset that belong to a LUT are
 * declared as script variables named after the same unit. A LUT with a shaper takes two units in a
 * row, and the kernel name has to be chosen for the same LUT that was bound. The colour curves
 * function also runs its kernel after binding.
 */
#include "cpu_compositing/GxCPUKernelSupport.h"

#include "Quorbit/Quorbit.h"
#include "Truvane/EffectColor.h"
#include "cpu_compositing/GxHSLCurves.h"
#include "cpu_context/GxCPUKernelRunner.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "grading/Gx3DLUT.h"
#include "shaders/GxShaderLookupTable.h"
#include "zelcore/Trace.h"

namespace Tinctora {
namespace {

constexpr uint32_t kComponents = 4;

// The size is passed for all three dimensions in both cases; the target tells whether the table is
// read as a cube or as a line.
bool bBindTable(CGxCPUShaderContext& context, uint32_t unit, const CGx3DLUT& lut, bool asCube) {
    const uint32_t size = lut.nGetSize();
    return context.bBindTexture(static_cast<int>(unit), size, size, size,
                                asCube ? GxTextureTarget::k3D : GxTextureTarget::k1D, kComponents, lut.pfGetTable(),
                                false);
}

// For prefix "__scale" and unit 2 this declares __scale2.x, __scale2.y and __scale2.z from the
// colour, and __scale2.w from alpha.
void DeclareForUnit(CGxScriptParser& parser, const char* prefix, uint32_t unit, const CGx3DLUT::Float4& color,
                    double alpha) {
    const std::string name = prefix + std::to_string(unit) + '.';
    for (size_t i = 0; i < 3; ++i) parser.bDeclareVariable(name + "xyz"[i], nullptr, color[i]);
    parser.bDeclareVariable(name + 'w', nullptr, alpha);
}

} // namespace

// Falls back to Rec. 709 when new colour management is off, when the frame is not a complex frame
// buffer or when it has no colour space set, so callers get a usable space in each of these cases.
zelmediatypes::color::ColorSpace GxGetCPUFrameColorSpace(const CGxFrameBuffer& frame) {
    if (!QB::ColorSpaceUtils::IsNewColorManagementEnabled()) return QB::ColorSpaces::OR709;
    const auto* const complex = poGxCast<CGxComplexFrameBuffer>(&frame);
    // An ID equal to a default-constructed one counts as not set.
    if (!complex || complex->GetColorSpaceID() == VmSDKGuid()) {
        ZEL_TRACE("GANTRIX", 7, "Color space of frame buffer for CPU rendering is Invalid");
        return QB::ColorSpaces::OR709;
    }
    const auto space = QB::VmSDKColorSpaceIDtoZELColorSpace(complex->GetColorSpaceID());
    ZEL_TRACE("GANTRIX", 10,
              "Color space of frame buffer for CPU rendering is " << QB::ColorSpaceUtils::ZELColorSpaceToString(space));
    return space;
}

// Gives 0 both for missing parameters and for a working space that is not in the table.
uint32_t nGxColorConversionMode(const std::shared_ptr<ZV::ColorConvertParams>& params) {
    constexpr std::pair<int32_t, uint32_t> kModes[] = {
        {ZV::ColorConvertParams::kRec709, GxColorMode::kPower24},
        {ZV::ColorConvertParams::kRec2100HLG, GxColorMode::kHLG},
        {ZV::ColorConvertParams::kRec2100PQ, GxColorMode::kPQ},
        {ZV::ColorConvertParams::kACEScct, GxColorMode::kACEScct},
    };
    for (const auto& [space, mode] : kModes)
        if (params && params->mWorkingColorSpace == space) return mode;
    return 0;
}

void GxSetCPUColorConversion(bool aware, const zelmediatypes::color::ColorSpace& colorSpace,
                             const std::shared_ptr<ZV::ColorConvertParams>& params, CGxCPUShaderContext& context) {
    // The mode follows from the parameters alone, so it is set even when aware is false; the flag
    // below carries that choice separately.
    context.SetColorMode(nGxColorConversionMode(params));
    context.SetConversionFlag(aware);
    context.SetConversionMatrices(TRV::GetRGBYUVConversionMatrices(colorSpace, aware));
}

// A missing table counts as a failure. The texture is as high as the lines allocated in the table.
bool bGxBindLookupTable(CGxCPUShaderContext& context, const CGxShaderLookupTable* table) {
    return table && context.bBindTexture(static_cast<int>(table->nGetUnit()), CGxShaderLookupTable::kWidth,
                                         table->nGetAllocatedLines(), 1, GxTextureTarget::k2D, kComponents,
                                         table->pfGetBuffer(), false);
}

bool bGxBindLUTTable(CGxCPUShaderContext& context, uint32_t unit, const CGx3DLUT& lut) {
    return bBindTable(context, unit, lut, lut.bIs3D());
}

// A shaper counts only in front of a cube; one attached to a 1D LUT is ignored.
bool bGxHasShaper(const CGx3DLUT& lut) { return lut.bIs3D() && lut.poGetShaper(); }

void GxDeclareLUTDomain(uint32_t unit, const CGx3DLUT& lut, CGxScriptParser& parser) {
    // Colours meet the shaper before the cube, so the domain of the input is the shaper's when
    // there is one.
    const CGx3DLUT& first = bGxHasShaper(lut) ? *lut.poGetShaper() : lut;
    // The fourth component is 1 for the scale and 0 for the offset, the values that change
    // nothing.
    DeclareForUnit(parser, "__scale", unit, first.GetTextureScale(), 1);
    DeclareForUnit(parser, "__offset", unit, first.GetTextureOffset(), 0);
}

// With a shaper, the shaper goes to the given unit as a 1D table and the cube to the next one, so
// the caller must keep unit + 1 free. The variables are declared before binding and stay in the
// parser if binding fails.
bool bGxBindLUT(CGxCPUShaderContext& context, uint32_t unit, const CGx3DLUT& lut, CGxScriptParser& parser) {
    GxDeclareLUTDomain(unit, lut, parser);
    if (!bGxHasShaper(lut)) return bGxBindLUTTable(context, unit, lut);
    return bBindTable(context, unit, *lut.poGetShaper(), false) && bGxBindLUTTable(context, unit + 1, lut);
}

// The three names match the three ways bGxBindLUT lays out its textures: shaper and cube, cube
// alone, or 1D alone.
const char* pcGxGetLUTKernel(const CGx3DLUT& lut) {
    return bGxHasShaper(lut) ? "GANTRIX.LUT.1D3D" : lut.bIs3D() ? "GANTRIX.LUT.3D" : "GANTRIX.LUT.1D";
}

// GxHSLCurves passes the same picture as output and input, so the kernel must be able to work in
// place. Returns false without running if either table is missing or cannot be bound.
bool bGxRunColorCurvesCPUKernel(CGxComplexFrameBuffer* output, const CGxComplexFrameBuffer* input,
                                const CGxShaderLookupTable* firstTable, const CGxShaderLookupTable* secondTable,
                                const CGxMetaDataStorage& values, const CGxScriptParser& parser,
                                CGxCPUShaderContext& context, float opacity, uint32_t blendMode, uint32_t maskMode,
                                const float* mask) {
    if (!bGxBindLookupTable(context, firstTable) || !bGxBindLookupTable(context, secondTable)) return false;

    // Curves are judged by the texts in values, the overlay by the variable in parser.
    const uint32_t active = GxHSLCurves::nGetActiveCurves(values, &parser);
    const auto has = [active](GxHSLCurves::EActive bit) { return (active & bit) != 0; };
    // The kernel gets these by position, not by the bits of EActive, so the order must stay in
    // step with it. The two gamma bits are not passed on.
    const uint8_t options[] = {has(GxHSLCurves::kHueSat), has(GxHSLCurves::kHueHue), has(GxHSLCurves::kHueLum),
                               has(GxHSLCurves::kLumSat), has(GxHSLCurves::kSatSat), has(GxHSLCurves::kOverlay)};
    const CGxString kernel = "ColorCurves";
    return bGxRunCPUKernel(context, output, input, &kernel, 1, &parser,
                           bGxIsUnmixed(opacity, blendMode, maskMode, mask), opacity, mask, blendMode, maskMode,
                           options);
}

} // namespace Tinctora
