/*
 * Gives a shader's parser the variables that depend on the color conversion: what signal 0 and 1
 * are in linear light and, for certain shaders known by name, luma weights, a rescaled tint or the
 * direction of a conversion. Without color awareness or conversion parameters, the two levels are
 * plain 0 and 1, and nothing else is set.
 */
#include "shaders/GxColorSpaceConstants.h"

#include "foundation/GxAscii.h"
#include "shaders/ScriptVectors.h"
#include "zelcore/Trace.h"

namespace {

constexpr struct {
    const char* pcName;
    bool bHasTint;
} kShadersWithLuma[] = {
    {"BasicCorrection3", true}, {"SecondaryLayer", true}, {"LookAdjustments", false},
    {"Vignette", false},        {"ColorCurves", false},
};

void SetLumaCoefficients(CGxScriptParser& parser, const float (&luma)[3]) {
    for (int c = 0; c < 3; ++c) parser.bDeclareVariable(sGxComponentName("lumaCoeff", c), nullptr, 0);
    GxSetComponents(parser, "lumaCoeff", {luma[0], luma[1], luma[2]});
    ZEL_TRACE("GANTRIX", 10, "Luma coefficients are " << luma[0] << ", " << luma[1] << ", " << luma[2]);
}

void NormalizeTint(CGxScriptParser& parser, const float (&luma)[3]) {
    const auto tint = [&](int component) { return float(fGxGetComponent(parser, "tempTint", component)); };
    // Divides the tint by its own luma, so that it shifts color without changing the weighted
    // brightness. With weights 0.2, 0.7, 0.1 and tint 2, 1, 1 the luma is 1.2, and the tint
    // becomes 1.667, 0.833, 0.833. All three products are read before any component is
    // overwritten.
    const float scale = 1 / (tint(0) * luma[0] + tint(1) * luma[1] + tint(2) * luma[2]);
    GxSetComponents(parser, "tempTint", {tint(0) * scale, tint(1) * scale, tint(2) * scale});
    ZEL_TRACE("GANTRIX", 10, "TempTint values are " << tint(0) << ", " << tint(1) << ", " << tint(2));
}

void SetConstant(CGxScriptParser& parser, const char* name, double neutral, double value) {
    parser.bDeclareVariable(name, nullptr, neutral);
    GxSetComponents(parser, name, {value, value, value, value});
}

void SetDirection(CGxScriptParser& parser, bool decodes) {
    parser.bDeclareVariable("Linearize", nullptr, 0);
    parser.SetVariable("Linearize.x", decodes ? 1 : 0);
}

} // namespace

void GxSetColorSpaceShaderConstants(bool bColorAware, const CGxString& sShaderName, CGxScriptParser& parser,
                                    const zelmediatypes::color::ColorSpace&,
                                    const std::shared_ptr<ZV::ColorConvertParams>& params) {
    const bool active = bColorAware && params;
    SetConstant(parser, "oneInLinearSpace", 1, active ? fGxSignalToLinear(params, 1) : 1);
    SetConstant(parser, "zeroInLinearSpace", 0, active ? fGxSignalToLinear(params, 0) : 0);
    // Everything below reads `params`, which is not null from here on.
    if (!active) return;

    for (const auto& shader : kShadersWithLuma) {
        if (!bGxEqualNoCase(sShaderName, shader.pcName)) continue;
        SetLumaCoefficients(parser, params->mLumaCoefficients);
        if (shader.bHasTint) NormalizeTint(parser, params->mLumaCoefficients);
    }
    // A preset returns to the signal through a "Linearize" layer with the inverse gamma.
    if (bGxEqualNoCase(sShaderName, "Linearize")) SetDirection(parser, !(parser.fGetVariable("Gamma", 1) < 1));
    if (bGxEqualNoCase(sShaderName, "HighlightRecovery")) SetDirection(parser, false);
}
