#pragma once

#include "shaders/GxWorkingColorSpace.h"

/** The signal of an HDR working space, seen as that of Rec. 709 with graphics white at 1. Controls that were made for
 *  Rec. 709 work there, so that they reach the same tones in every space. */
class CGxGraphicsRange {
public:
    CGxGraphicsRange(const std::shared_ptr<ZV::ColorConvertParams>& params,
                     const zelmediatypes::color::ColorManagementSettings& settings);

    double fFromWorking(double signal) const {
        return fGxDivideInLinearSpace(signal, mGamma, mWhite, mWorkingToLinear, mLinearTo709);
    }
    double fToWorking(double signal) const {
        return fGxMultiplyInLinearSpace(float(signal), mGamma, mWhite, m709ToLinear, mLinearToWorking);
    }
    /// Where the working space's signal 1 lies.
    double fGetPeak() const { return mPeak; }

private:
    TRV::TransferFn mWorkingToLinear, mLinearToWorking, m709ToLinear, mLinearTo709;
    float mGamma;
    float mWhite; ///< in the linear unit of the working space
    float mPeak;
};
