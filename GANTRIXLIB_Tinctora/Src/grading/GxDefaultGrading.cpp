/*
 * Builds the default grading from a table in which each row becomes one layer, appended in the
 * order of the table. Groups are rows too, one for the begin and one for the end, so moving a row
 * can change the group it belongs to. The name of a group stands in its end row. The version
 * affects just the shader of the basic correction.
 */
#include "grading/GxGradingParamStorage.h"

#include "grading/GxGradingRules.h"
#include "masks/GxShadingMask.h"

namespace Tinctora {

namespace {

// A null name marks an unused place, which sets nothing. The text "1" serves for the many flags
// that give a name alone.
struct SText {
    const char* name = nullptr;
    const char* text = "1";
};
struct SNumber {
    const char* name = nullptr;
    double value = 0;
    // Handed to SetDouble beside the value, and may differ from it: the video gamma is 2.4 with
    // "1.0" here.
    const char* defaultText = nullptr;
};
// Members that a row leaves out keep these defaults, so a bare shader name is a full row.
struct SRow {
    const char* shader;
    const char* customName = "";
    SText texts[2] = {};
    SNumber number = {};
};

constexpr char kBasicCorrection[] = "BasicCorrection";
constexpr char kVignette[] = "Vignette";
constexpr SText kCollapsed = {"Collapsed"};
constexpr SNumber kVideoGamma = {"Gamma", 2.4, "1.0"};

// clang-format off
constexpr SRow kRows[] = {
    {kGxGroupBegin, "", {{kGxColorGroupValue}}},
        {kGxGroupBegin},
            {"LUT"},
            {"Linearize", "Gamma 2.4 to Linear", {}, kVideoGamma},
            {kBasicCorrection, "Basic Correction"},
        {kGxGroupEnd, "Basic Correction", {kCollapsed, {"__Basic"}}},
        {kGxGroupBegin},
            {kGxGroupBegin, "", {{"__Preset", "*"}}},
            {kGxGroupEnd, "Preset", {}, {"__Intensity", 100, "100"}},
            {"LookAdjustments", "Look Adjustments"},
            {"Sharpness"},
        {kGxGroupEnd, "Look", {kCollapsed, {"__Look"}}},
        {kGxGroupBegin},
            {"ToneCurves", "Tone+RGB Curves"},
            {"ColorCurves", "Hue/Hue Hue/Lum Hue/Sat Lum/Sat Curves"},
        {kGxGroupEnd, "Curves", {kCollapsed, {"__Curves"}}},
        {kGxGroupBegin},
            {"Wheels"},
        {kGxGroupEnd, "Wheels", {kCollapsed, {"__Wheels"}}},
        {kGxGroupBegin},
            {"SecondaryLayer"},
        {kGxGroupEnd, "Secondaries", {kCollapsed, {"__Secondaries"}}},
        {kGxGroupBegin},
            {kVignette},
            {"HighlightRecovery", "", {}, kVideoGamma},
        {kGxGroupEnd, "Effects", {kCollapsed, {"__Effects"}}},
    {kGxGroupEnd, "Velmont Color", {kCollapsed}},
};
// clang-format on

} // namespace

CGxRef<CGxGradingParamStorage> CGxGradingParamStorage::poCreateDefaultGrading(uint32_t version) {
    auto grading = CGxRef<CGxGradingParamStorage>::Adopt(new CGxGradingParamStorage);
    for (const SRow& row : kRows) {
        auto layer = std::make_unique<Layer>(row.shader, row.customName);
        for (const SText& value : row.texts)
            if (value.name) layer->SetString(value.name, value.text, "");
        if (row.number.name) layer->SetDouble(row.number.name, row.number.value, row.number.defaultText);
        // Versions 0 and 1 keep the name in the table, 2 takes "BasicCorrection2", and 3 or more
        // takes "BasicCorrection3".
        if (layer->bIsShader(kBasicCorrection) && version > 1)
            layer->SetShaderName(version == 2 ? "BasicCorrection2" : "BasicCorrection3");
        // The mask is an object, which the constant table cannot hold, so it is added here.
        if (layer->bIsShader(kVignette)) {
            layer->SetVectorMaskMode(Layer::kLastMaskMode);
            layer->SetShadingMask(CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(CGxShadingMask::kVignette)).poGet());
        }
        grading->nAppendLayer(std::move(layer));
    }
    return grading;
}

} // namespace Tinctora
