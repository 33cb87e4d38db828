#pragma once

#include "component_layer/LazyTerminate.h"
#include "component_layer/References.h"

#include <array>

namespace KUB_T_MT {

/// The keys of a dictionary of colour-conversion options. They are atoms while the layer runs, and else empty.
class QRM_CCO_keys : private LazyTerminate {
public:
    enum Key {
        kDefaultGrayProfile,
        kDefaultLabProfile,
        kDefaultRGBProfile,
        kDefaultCMYKProfile,
        kPromoteDeviceGrayToSeparationBlack,
        kPromoteDeviceNUndefinedColorants,
        kPromoteDeviceNUndefinedProcess,
        kPromoteSpotOnlyToNChannel,
        kPromoteNoneToSynthesizedSpot,
        kUseCorvelBlending,
        kProfilePolicy,
        kDICProfilePolicy,
        kDisableSameCsColorConv,
        kFastColorTransform,
        kOPPMixingRenderIntent,
        kOPPMixingBPC,
        kPreserveBlack,
        kInkList,
        kPreservePrimariesK,
        kPreservePrimariesCMYK,
        kMapGrayToK,
        kTalvikSpotPrintingSpecializations,
        kBlendingGrayProfile,
        kBlendingRGBProfile,
        kBlendingCMYKProfile,
        kXClrGrayProfile,
        kXClrRGBProfile,
        kXClrCMYKProfile,
        kKeyCount
    };

    static const StringAtomRef& Get(Key key) { return sInstance.mKeys[key]; }

private:
    QRM_CCO_keys() = default;
    ~QRM_CCO_keys() override;
    bool Start() override;
    void Terminate() override;
    void Abandon() override;

    static QRM_CCO_keys sInstance;
    std::array<StringAtomRef, kKeyCount> mKeys;
};

} // namespace KUB_T_MT
