#pragma once

#include "cpu_compositing/GxGammaEffects.h"
#include "shaders/GxLayerEnvironment.h"
#include "zelcore/Guid.h"
#include "zelcore/InterfaceRef.h"

#include <mutex>

class CGxFrameBuffer;
class CGxShaderLookupTable;

namespace QB {
class IVideoFrame;
}
namespace ZV {
class Device;
}

namespace Tinctora {

class CGxMetaDataStorage;
class CGxShaderParamStorage;

/** Renders the five curves that change a colour by its hue, luminance or saturation, without a template or an engine.
 *
 *  Call SetColorSpace for the frame, UpdateLookupTables after the store has changed, then render. One thread owns it;
 *  only calls of SetOverlay may meet each other. */
class GxHSLCurves {
public:
    enum EActive : uint32_t {
        kHueSat = 1,
        kHueHue = 2,
        kHueLum = 4,
        kLumSat = 8,
        kSatSat = 16,
        kGammaPre = 32,
        kGammaPost = 64,
        kOverlay = 128,
    };

    /// Results beside the host's `kNoError` and `kOperationFailed`.
    static constexpr int32_t kNoDevice = static_cast<int32_t>(0xA00F000D);
    static constexpr int32_t kAllocationOrKernelFailed = static_cast<int32_t>(0xA00F000F);

    GxHSLCurves();
    ~GxHSLCurves();

    /// The user's values: the texts "HueSatCurve" and so on, and their switches "HueSatEnabled".
    CGxShaderParamStorage& GetStorage() { return *mStorage; }
    const CGxScriptParser& GetParameters() const { return mParameters; }

    void SetColorSpace(const zelmediatypes::color::ColorManagementSettings& settings,
                       const zelmediatypes::color::ColorSpace& frameColorSpace);
    /// Isolates the hue of this colour; an amount of 0 switches that off.
    void SetOverlay(float red, float green, float blue, double amount);
    void UpdateLookupTables();

    /// In place; one of the host's results. After a failure the frame is as it was.
    int32_t nRenderCPU(CGxFrameBuffer& frame);
    /// On the frame's own device. After a success `frame` refers to a new frame, and the old one is as it was.
    int32_t nRenderGPU(zelcore::classref::InterfaceRef<QB::IVideoFrame>& frame,
                       const std::shared_ptr<ZV::Device>& device);

    /// Bits of EActive: the curves that are switched on and not flat, and what `parameters` (may be null) ask for.
    static uint32_t nGetActiveCurves(const CGxMetaDataStorage& storage, const CGxScriptParser* parameters);

private:
    bool bRunCurves(CGxComplexFrameBuffer& picture);

    const std::shared_ptr<CGxShaderParamStorage> mStorage;
    CGxScriptParser mParameters;
    const std::unique_ptr<CGxShaderLookupTable> mFirstTable;
    const std::unique_ptr<CGxShaderLookupTable> mSecondTable;
    std::mutex mOverlayMutex;
    CGxLinearizeEffect mLinearize;
    CGxHighlightRecoveryEffect mHighlightRecovery;
    bool mValid = true;
    SGxLayerEnvironment mColor;
    zelcore::utility::Guid mConversionId;
    CGxCPUShaderContext mContext;
};

} // namespace Tinctora
