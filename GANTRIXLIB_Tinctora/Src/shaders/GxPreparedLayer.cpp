#include "shaders/GxPreparedLayer.h"

#include "grading/GxShaderParamStorage.h"
#include "services/GxGlobalSettings.h"
#include "shaders/GxColorSpaceConstants.h"
#include "shaders/GxCompDataProvider.h"
#include "shaders/GxTemplateCache.h"
#include "zelcore/Trace.h"

namespace Tinctora {
namespace {

constexpr char kCalibrationText[] = R"(<texturelist name="MatrixLUT" unit=6 extern=1 default="">
<texturelist name="BaseLUT" unit=3 extern=1 default="">
<extern name="InputCurve" default=0>
<extern name="BlackLevel" default="0,0,0,0">
<extern name="Exposure" default="1,1,1,1">
<extern name="matrixR" default="1,0,0,0">
<extern name="matrixG" default="0,1,0,0">
<extern name="matrixB" default="0,0,1,0">
<GANTRIXcript>
BlackLevel.x = BlackLevel.x * Exposure.x;
BlackLevel.y = BlackLevel.y * Exposure.y;
BlackLevel.z = BlackLevel.z * Exposure.z;
</GANTRIXcript>
)";

/// The one kernel with curves of light that knows no working colour space: in each it reads them by the gamma 2.4.
constexpr char kPlainWheels[] = "Wheels";

} // namespace

bool SGxLayerEnvironment::bGivesSameLayers(const SGxLayerEnvironment& other) const {
    return fPixelSize == other.fPixelSize && bColorSpaceAware == other.bColorSpaceAware &&
           frameColorSpace == other.frameColorSpace && settings == other.settings;
}

CGxPreparedLayer::CGxPreparedLayer(const CGxShaderParamStorage& layer, uint32_t algorithmVersion,
                                   const SGxLayerEnvironment& environment)
    : sTemplateName(layer.GetData().sShaderName),
      nBlendMode(layer.GetData().nMaskMode),
      nMaskMode(layer.GetData().nVectorMaskMode),
      fOpacity(layer.GetData().fOpacity),
      mTemplate(poGxGetCachedTemplate(sTemplateName, algorithmVersion,
                                      layer.bIsShader(kGxCalibrationTemplate) ? kCalibrationText : nullptr)) {
    if (!mTemplate) return;
    RunScript(layer, algorithmVersion, environment);
    ChoosePasses();
}

void CGxPreparedLayer::RunScript(const CGxShaderParamStorage& layer, uint32_t algorithmVersion,
                                 const SGxLayerEnvironment& environment) {
    oScript = mTemplate->oScript;
    oScript.SetVariable("__PixelSize", environment.fPixelSize);
    oScript.SetVariable("__AlgorithmVersion", algorithmVersion);
    for (uint32_t i = 0; i < layer.nGetValueCount(); ++i) {
        const CGxValue& value = *layer.poGetValueAt(i);
        if (!mTemplate->oTextures.poFind(value.sGetName())) oScript.SetVariable(value.sGetName(), value.dGetDouble(0));
    }

    // A template need not have a script.
    char error[CGxScriptParser::kErrorSize] = {};
    if (!oScript.bRun(error) && std::string_view(error) != "No script loaded.")
        ZEL_TRACE("GANTRIX", 5, "The script of the template " << sTemplateName.View() << " failed: " << error);
    GxSetColorSpaceShaderConstants(environment.bColorSpaceAware, sTemplateName, oScript, environment.frameColorSpace,
                                   environment.poConvertParams);
}

void CGxPreparedLayer::ChoosePasses() {
    CGxString list = mTemplate->sPasses;
    if (list.nFindChar('?') >= 0) list = GxResolveConditionalText(list, &oScript);
    for (CGxString name; asPasses.size() < kMaxPasses && list.bExtractToken(",;", name);) {
        name.Trim();
        if (!name.bIsEmpty()) asPasses.push_back(name);
    }
}

bool CGxPreparedLayer::bUsesShader(const CGxString& name) const {
    return bGxEqualNoCase(sTemplateName, name) || sTemplateName.nCompare(name, CGxString::kComparePaths) == 0;
}

bool CGxPreparedLayer::bRendersAt(double pixelSize) const {
    constexpr double kTolerance = 1e-9;
    return !mTemplate || pixelSize >= mTemplate->fMinPixelSize - kTolerance;
}

void CGxPreparedLayer::BakeTables(const CGxShaderParamStorage& layer, const SGxLayerEnvironment& environment) {
    if (!mTemplate) return;
    const bool isPlain = !asPasses.empty() && bGxEqualNoCase(asPasses.front(), kPlainWheels);
    const std::shared_ptr<ZV::ColorConvertParams> params = isPlain ? nullptr : environment.poConvertParams;
    mLookupTables.DeleteAll();
    for (const auto& entry : mTemplate->oLookupTables) {
        auto table = std::make_unique<CGxShaderLookupTable>(*entry.poElement);
        table->Update(oScript, layer, *entry.psKey, params, environment.settings);
        mLookupTables.bSet(*entry.psKey, table.get());
        table.release();
    }
}

CGxShaderLookupTable* CGxPreparedLayer::poFindLookupTable(uint32_t unit) const {
    for (const auto& entry : mLookupTables)
        if (entry.poElement->nGetUnit() == unit) return entry.poElement;
    return nullptr;
}

bool CGxPreparedLayer::bSetUpTextures(
    const CGxShaderParamStorage& layer, const IGxCompDataProvider& provider,
    const std::function<void(uint32_t unit, const CGx3DLUT* table)>& useTable,
    const std::function<bool(uint32_t unit, uint32_t target, const CGxString& path)>& loadFile) {
    if (!mTemplate) return true;
    bool allLoaded = true;
    for (const auto& entry : mTemplate->oTextures) {
        const CGxSimpleTemplateParser::STexture& texture = *entry.poElement;
        if (texture.nUnit < 1 || texture.nUnit > kLastTextureUnit) continue;
        const CGxValue* const value = layer.poGetValue(*entry.psKey);
        const CGxString& name = value ? value->sGetString() : texture.sFile;

        if (name.bIsEmpty() || name == "*")
            useTable(texture.nUnit, nullptr);
        else if (const CGx3DLUT* const table = provider.poGetLUT(name))
            useTable(texture.nUnit, table);
        else
            allLoaded &= loadFile(texture.nUnit, texture.nTarget,
                                  CGxGlobalSettings::poGetInstance()->sFindLUT(name, mTemplate->sFolder));
    }
    if (!allLoaded) asPasses = {"GANTRIX.BadTexture"};
    return allLoaded;
}

} // namespace Tinctora
