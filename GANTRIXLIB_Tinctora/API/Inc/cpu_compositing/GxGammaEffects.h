#pragma once

#include "cpu_context/GxCPUShaderContext.h"
#include "services/GxScriptParser.h"
#include "zelmediatypes/ColorSpace.h"

#include <memory>

namespace ZV {
struct ColorConvertParams;
}
namespace Tinctora {
class CGxComplexFrameBuffer;
}

/// The kernel "Linearize" with fixed values, outside any template. One thread uses an effect at a time.
class CGxGammaEffect {
public:
    static constexpr double kGamma = 2.4;

    /// The two frames may be one. When aware, the working space's curve takes the place of the power.
    bool bRun(bool aware, const std::shared_ptr<ZV::ColorConvertParams>& params,
              const zelmediatypes::color::ColorSpace& colorSpace, const Tinctora::CGxComplexFrameBuffer& source,
              Tinctora::CGxComplexFrameBuffer& destination);

protected:
    CGxGammaEffect(const char* name, double gamma, double linearize);

    const char* const mName;
    CGxScriptParser mParameters;
    const char* mUndeclared = nullptr; ///< the parameter that could not be declared: then every run fails
    CGxCPUShaderContext mContext;
};

/// From signal to linear light.
class CGxLinearizeEffect : public CGxGammaEffect {
public:
    CGxLinearizeEffect();
};

/// And back.
class CGxHighlightRecoveryEffect : public CGxGammaEffect {
public:
    CGxHighlightRecoveryEffect();
};
