/*
 * Runs one kernel for two opposite steps: linearizing with gamma kGamma, and the way back with 1 /
 * kGamma and the Linearize variable at 0. Both variables are declared on construction, and if that
 * fails each later run returns false.
 */
#include "cpu_compositing/GxGammaEffects.h"

#include "cpu_compositing/GxCPUKernelSupport.h"
#include "cpu_context/GxCPUKernelRunner.h"
#include "shaders/GxColorSpaceConstants.h"
#include "zelcore/Trace.h"

using namespace Tinctora;

// Keeps the name of the first variable that failed; after a failed Gamma, Linearize is not tried.
CGxGammaEffect::CGxGammaEffect(const char* name, double gamma, double linearize) : mName(name) {
    if (!mParameters.bDeclareVariable("Gamma", nullptr, gamma))
        mUndeclared = "Gamma";
    else if (!mParameters.bDeclareVariable("Linearize", nullptr, linearize))
        mUndeclared = "Linearize";
}

bool CGxGammaEffect::bRun(bool aware, const std::shared_ptr<ZV::ColorConvertParams>& params,
                          const zelmediatypes::color::ColorSpace& colorSpace, const CGxComplexFrameBuffer& source,
                          CGxComplexFrameBuffer& destination) {
    if (mUndeclared) return false;
    // Set again for each run, since the colour space and parameters may differ between calls. The
    // effect's own name is used only here; the kernel is the same for both effects.
    GxSetColorSpaceShaderConstants(aware, mName, mParameters, colorSpace, params);
    GxSetCPUColorConversion(aware, colorSpace, params, mContext);
    const CGxString kernel = "Linearize";
    return bGxRunCPUKernel(mContext, &destination, &source, &kernel, 1, &mParameters);
}

CGxLinearizeEffect::CGxLinearizeEffect() : CGxGammaEffect("Linearize", kGamma, 1) {
    if (mUndeclared) ZEL_TRACE("Tinctora::GxLineraize", 5, "Failed to set default values for " << mUndeclared);
}

CGxHighlightRecoveryEffect::CGxHighlightRecoveryEffect() : CGxGammaEffect("HighlightRecovery", 1 / kGamma, 0) {
    if (!mUndeclared) return;
    // The string_view makes this a comparison of text instead of addresses.
    ZEL_TRACE(
        "Tinctora::GxHighlightRecovery", 5,
        (mUndeclared == std::string_view("Gamma") ? "Failed to set values for " : "Failed to set default values for ")
            << mUndeclared);
}
