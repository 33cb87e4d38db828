#include "graphics_manager/QRM_CCO_keys.h"

namespace KUB_T_MT {

QRM_CCO_keys QRM_CCO_keys::sInstance;

// The component set may be gone by now.
QRM_CCO_keys::~QRM_CCO_keys() { Abandon(); }

bool QRM_CCO_keys::Start() {
    static constexpr std::pair<Key, Text> kTexts[] = {
        {kPromoteDeviceGrayToSeparationBlack, "QRMCCOPromoteDeviceGrayToSeparationBlack"},
        {kPromoteDeviceNUndefinedColorants, "QRMCCOPromoteDeviceNUndefinedColorants"},
        {kPromoteDeviceNUndefinedProcess, "QRMCCOPromoteDeviceNUndefinedProcess"},
        {kPromoteSpotOnlyToNChannel, "QRMCCOPromoteSpotOnlyToNChannel"},
        {kPromoteNoneToSynthesizedSpot, "QRMCCOPromoteNoneToSynthesizedSpot"},
        {kDefaultGrayProfile, "QRMCCODefaultGrayProfile"},
        {kDefaultLabProfile, "QRMCCODefaultLabProfile"},
        {kDefaultRGBProfile, "QRMCCODefaultRGBProfile"},
        {kDefaultCMYKProfile, "QRMCCODefaultCMYKProfile"},
        {kUseCorvelBlending, "QRMCCOUseCorvelBlending"},
        {kProfilePolicy, "QRMCCOProfilePolicy"},
        {kDICProfilePolicy, "QRMCCODICProfilePolicy"},
        {kDisableSameCsColorConv, "QRMCCODisableSameCsColorConv"},
        {kFastColorTransform, "QRMCCOFastColorTransform"},
        {kOPPMixingRenderIntent, "QRMCCOOPPMixingRenderIntent"},
        {kOPPMixingBPC, "QRMCCOOPPMixingBPC"},
        {kPreserveBlack, "QRMCCOPreserveBlack"},
        {kPreservePrimariesK, "QRMCCOPreservePrimariesK"},
        {kPreservePrimariesCMYK, "QRMCCOPreservePrimariesCMYK"},
        {kMapGrayToK, "QRMCCOMapGrayToK"},
        {kInkList, "QRMCCOInkList"},
        {kTalvikSpotPrintingSpecializations, "QRMCCOTalvikSpotPrintingSpecializations"},
        {kBlendingGrayProfile, "QRMCCOBlendingGrayProfile"},
        {kBlendingRGBProfile, "QRMCCOBlendingRGBProfile"},
        {kBlendingCMYKProfile, "QRMCCOBlendingCMYKProfile"},
        {kXClrGrayProfile, "QRMCCOXClrGrayProfile"},
        {kXClrRGBProfile, "QRMCCOXClrRGBProfile"},
        {kXClrCMYKProfile, "QRMCCOXClrCMYKProfile"},
    };
    static_assert(std::size(kTexts) == kKeyCount);
    for (const auto& [key, text] : kTexts) mKeys[key] = StringAtomRef(text);
    return true;
}

void QRM_CCO_keys::Terminate() { mKeys.fill({}); }

void QRM_CCO_keys::Abandon() {
    for (StringAtomRef& key : mKeys) key.Abandon();
}

} // namespace KUB_T_MT
