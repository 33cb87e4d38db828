/*
 * Turns the single-value curves into functions over three floats, and reads graphics white from
 * the same table, so that white and converted values share a unit.
 */
#include "Truvane/TransferFunctions.h"

#include "Truvane/Curves.h"

namespace TRV {
namespace {

using QB::ColorTags::TransferCharacteristic;
using QB::ColorTags::VideoColorimetry;

const Curve& FindCurveOrLinear(TransferCharacteristic characteristic, VideoColorimetry colorimetry) {
    const Curve* curve = FindCurve(characteristic, colorimetry);
    // The second lookup cannot be null, because FindCurve has a table for kLinear under any
    // colorimetry.
    return curve ? *curve : *FindCurve(TransferCharacteristic::kLinear, colorimetry);
}

TransferFn OnEachChannel(double (*convert)(double, double)) {
    // Captures just the function pointer, so the result may outlive this call. A fourth float,
    // such as alpha, is not touched.
    return [convert](float* rgb, float parameter) {
        for (int channel = 0; channel < 3; ++channel) rgb[channel] = float(convert(rgb[channel], parameter));
    };
}

} // namespace

TransferFn GetSignalToLinearTransferFn(TransferCharacteristic characteristic, VideoColorimetry colorimetry) {
    return OnEachChannel(FindCurveOrLinear(characteristic, colorimetry).toLinear);
}

TransferFn GetLinearToSignalTransferFn(TransferCharacteristic characteristic, VideoColorimetry colorimetry) {
    return OnEachChannel(FindCurveOrLinear(characteristic, colorimetry).toSignal);
}

float GetLinearGraphicsWhite(TransferCharacteristic characteristic, VideoColorimetry colorimetry,
                             const zelmediatypes::color::ColorManagementSettings& settings) {
    return float(FindCurveOrLinear(characteristic, colorimetry).white(settings.GetGraphicsWhiteLuminance()));
}

} // namespace TRV
