/*
 * Gathers once, from the working colour space and the settings, the transfer functions, gamma and
 * white with which signals are then converted to and from the graphics range.
 */
#include "shaders/lookups/GraphicsRange.h"

CGxGraphicsRange::CGxGraphicsRange(const std::shared_ptr<ZV::ColorConvertParams>& params,
                                   const zelmediatypes::color::ColorManagementSettings& settings) {
    zelmediatypes::color::ColorSpace working;
    GxGetWorkingColorSpace(working, params);
    GxGetTransferFunctions(working, mWorkingToLinear, mLinearToWorking);
    GxGetTransferFunctions(QB::ColorSpaces::OR709, m709ToLinear, mLinearTo709);

    const auto curve = QB::TaggedColorSpaceFromID(working).mTransferCharacteristic;
    mGamma = fGxTransferGammaParameter(working);
    mWhite = TRV::GetLinearGraphicsWhite(curve, QB::GetSupportedColorimetryForTransferCharacteristic(curve), settings);
    // Has to come last, as it is computed from the functions, gamma and white set above.
    mPeak = fGxScaledOneInSignal(working, mWorkingToLinear, mLinearTo709, mGamma, mWhite);
}
