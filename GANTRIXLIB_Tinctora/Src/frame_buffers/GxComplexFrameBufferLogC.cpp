// Calls upward, into the grading kernels.

#include "frame_buffers/GxComplexFrameBuffer.h"

#include "cpu_context/GxCPUKernelRunner.h"
#include "frame_buffers/GxAlexaLogCParams.h"
#include "services/GxScriptParser.h"
#include "services/GxValue.h"

namespace Tinctora {
namespace {

using Params = SGxAlexaLogCParams;

// Used when the property is missing, and handed to the getter as its fallback.
constexpr double kDefaultExposureIndex = 400;
constexpr uint32_t kDefaultKelvin = 4300;
constexpr double kInverseOfPreGain = 0.05;

// Ties each variable name to the member that supplies it. The names are passed on to the kernels
// as they stand, so a renamed entry no longer reaches a kernel that reads the old name.
constexpr std::pair<const char*, double Params::*> kCurveVariables[] = {
    {"cutPointParam", &Params::cutPointParam},   {"blackSignalParam", &Params::blackSignalParam},
    {"blackOffset", &Params::blackOffset},       {"linSlope", &Params::linSlope},
    {"linOffset", &Params::linOffset},           {"encodingGain", &Params::encodingGain},
    {"encodingOffset", &Params::encodingOffset}, {"maxValue", &Params::maxValue},
    {"graySignalRcp", &Params::graySignalRcp},   {"maxValueM08", &Params::maxValueM08},
    {"negMaxValueM08", &Params::negMaxValueM08}, {"maxValueM08Rcp", &Params::maxValueM08Rcp},
    {"maxValueGT1", &Params::maxValueGT1},       {"dSqr", &Params::dSqr},
};

/// For the camera's settings, or for those that the user has put in their place.
Params ParamsOf(const CGxPropertyList& properties) {
    // The switch changes the prefix for both settings together, so a custom ISO is never paired
    // with the camera's CCT.
    const CGxValue* custom = properties.poFind("Asset.Alexa.UseCustomSettings");
    const CGxString prefix = custom && custom->bGetBool(false) ? "Asset.Alexa." : "Src.Alexa.";
    const CGxValue *index = properties.poFind(prefix + "ISO"), *kelvin = properties.poFind(prefix + "CCT");
    Params params;
    params.SetExposureIndex(index ? index->dGetDouble(kDefaultExposureIndex) : kDefaultExposureIndex);
    params.GetCCTMatrix(kelvin ? kelvin->nGetUInt(kDefaultKelvin) : kDefaultKelvin);
    return params;
}

// Declares one variable for each component, such as invPrescale.x, .y and .z. At most four
// components fit, as the letters end at w.
void Declare(CGxScriptParser& variables, const std::string& name, std::initializer_list<double> components) {
    const char* letter = "xyzw";
    for (const double value : components) variables.bDeclareVariable(name + '.' + *letter++, nullptr, value);
}

} // namespace

// Returns true without work when the flag is not set. On failure the flag stays set, so the curve
// can be tried again.
bool CGxComplexFrameBuffer::bApplyAlexaLogC(bool preGain, bool rgba) {
    if (!oColorInfo.bCameraLog) return true;
    const Params params = ParamsOf(oProperties);
    // Each of the two kernels takes what it needs.
    CGxScriptParser variables;
    // The same number goes into all four components, so each channel gets the same curve.
    for (const auto& [name, field] : kCurveVariables)
        Declare(variables, name, {params.*field, params.*field, params.*field, params.*field});
    for (int row = 0; row < 3; ++row) {
        const double* weights = params.wgMatrix[row];
        Declare(variables, "wgMatrixR" + std::to_string(row), {weights[0], weights[1], weights[2]});
    }
    // Either 0.05 or 1, for the three colour components alike.
    const double scale = preGain ? kInverseOfPreGain : 1;
    Declare(variables, "invPrescale", {scale, scale, scale});

    CGxCPUShaderContext context;
    const CGxString kernel = rgba ? "AlexaLogC.RGBA" : "AlexaLogC.RGB";
    // Source and target are both this buffer, so the curve is applied in place.
    if (!bGxRunCPUKernel(context, this, this, &kernel, 1, &variables)) return false;
    // Cleared only after the kernel has succeeded. A second call then returns early and cannot
    // apply the curve twice.
    oColorInfo.bCameraLog = false;
    oPipelinePath.AppendText("Alexa LinearToLog");
    return true;
}

} // namespace Tinctora
