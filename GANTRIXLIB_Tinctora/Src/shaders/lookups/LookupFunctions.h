#pragma once

#include "shaders/lookups/LookupFunction.h"

#include <cmath>

class CGxAnimation;

// What each function declares. docs/lookup-tables.md lists their variables.
#define GX_LOOKUP_FUNCTION(Class, Base)                                                                                \
public:                                                                                                                \
    explicit Class(const CGxString& sVariables) : Base(sVariables) {}                                                  \
    void Bake(float* pBuffer, const Tinctora::CGxMetaDataStorage& storage, const CGxString& sName, Hash* pHash)        \
        const override;                                                                                                \
    std::unique_ptr<CFunction> poClone() const override { return std::make_unique<Class>(*this); }

/// How far a hue, a luminance and a saturation are selected. Unless another function writes there, the alpha beside the
/// hue's curve says how far greys are: wholly when a tenth of the hues is left out, not at all from two tenths on.
class CGxShaderLookupTable::CHLSRangeFunction final : public CFunction {
    GX_LOOKUP_FUNCTION(CHLSRangeFunction, CFunction)
    void BakeSpareChannel(float* pBuffer) const override;

private:
    enum EVariable { kSwitch, kCenter, kRange, kSoftness, kNeeded };
    enum EAxis { kHue, kLuminance, kSaturation, kAxes };
    static constexpr double kCircle = 360;

    bool bIsSelected(int axis) const { return std::abs(fGet(kSwitch, axis)) > kTolerance; }
    /// From 0 to 1, at a distance from the centre.
    double fWeigh(int axis, double distance) const;
};

/// The shares of shadows, midtones and highlights, which add up to 1.
class CGxShaderLookupTable::CLowMidHighFunction final : public CFunction {
    GX_LOOKUP_FUNCTION(CLowMidHighFunction, CFunction)
};

/// What the four functions of drawn curves share.
class CGxShaderLookupTable::CCurvesFunction : public CFunction {
protected:
    explicit CCurvesFunction(const CGxString& sVariables) : CFunction(sVariables) {}

    /// The curve of that name, with the range from its "Min" to its "Max" brought to 0 to 1.
    void BakeHSLCurve(float* pBuffer, int channel, const Tinctora::CGxMetaDataStorage& storage, const CGxString& sCurve,
                      Hash* pHash) const;
    /// The curves whose names are `sTable` followed by "Red", "Green", "Blue" and `pcMaster`.
    void BakeRGBCurves(float* pBuffer, const Tinctora::CGxMetaDataStorage& storage, const CGxString& sTable,
                       const char* pcMaster, bool bAsLight, Hash* pHash) const;

private:
    static void FeedCurve(Hash* pHash, std::string_view name, const CGxAnimation& curve);
};

/// Saturation, hue and luminance by hue, and saturation by luminance.
class CGxShaderLookupTable::CColorCurves1Function final : public CCurvesFunction {
    GX_LOOKUP_FUNCTION(CColorCurves1Function, CCurvesFunction)
};

/// Saturation by saturation.
class CGxShaderLookupTable::CColorCurves2Function final : public CCurvesFunction {
    GX_LOOKUP_FUNCTION(CColorCurves2Function, CCurvesFunction)
};

/// The user's red, green, blue and luminance curves, as they are.
class CGxShaderLookupTable::CPrimaryRGBCurvesFunction final : public CCurvesFunction {
    GX_LOOKUP_FUNCTION(CPrimaryRGBCurvesFunction, CCurvesFunction)
};

/// The user's red, green, blue and luma curves, as linear light.
class CGxShaderLookupTable::CToneCurvesFunction final : public CCurvesFunction {
    GX_LOOKUP_FUNCTION(CToneCurvesFunction, CCurvesFunction)
};

/// Lift, gamma and gain of red, green and blue, as linear light.
class CGxShaderLookupTable::CWheelsFunction final : public CFunction {
    GX_LOOKUP_FUNCTION(CWheelsFunction, CFunction)
    void SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const override;
};

/// The exposure stage and the tone stage, each as a gain and an offset in linear light.
class CGxShaderLookupTable::CExposureFunction final : public CFunction {
    GX_LOOKUP_FUNCTION(CExposureFunction, CFunction)
    void SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const override;
};

/// The exposure stage and the tone stage, each as its linear light.
class CGxShaderLookupTable::CExposure2Function final : public CFunction {
    GX_LOOKUP_FUNCTION(CExposure2Function, CFunction)
    void SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const override;
};

/// The same without whites and blacks, and in any working colour space.
class CGxShaderLookupTable::CExposure3Function final : public CFunction {
    GX_LOOKUP_FUNCTION(CExposure3Function, CFunction)
    void SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const override;
};

/// Red, green and blue with one tint in the shadows and another in the highlights, as linear light.
class CGxShaderLookupTable::CSplitToningFunction final : public CFunction {
    GX_LOOKUP_FUNCTION(CSplitToningFunction, CFunction)
};

/// A gain that lowers white and an offset that lifts black, in linear light.
class CGxShaderLookupTable::CFadeFunction final : public CFunction {
    GX_LOOKUP_FUNCTION(CFadeFunction, CFunction)
};

/// Contrast as a gain in linear light.
class CGxShaderLookupTable::CContrastFunction final : public CFunction {
    GX_LOOKUP_FUNCTION(CContrastFunction, CFunction)
    void SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const override;
};

/// A gain that falls off toward 1.
class CGxShaderLookupTable::CSoftKneeFunction final : public CFunction {
    GX_LOOKUP_FUNCTION(CSoftKneeFunction, CFunction)
};

#undef GX_LOOKUP_FUNCTION
