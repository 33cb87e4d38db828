#pragma once

// The colour space in which effects render, and the way between its signal and linear light. For any thread.

#include "Truvane/TransferFunctions.h"
#include "Zorvik/ColorConvertParams.h"
#include "zelcore/Guid.h"
#include "zelmediatypes/ColorSpace.h"

#include <memory>

/// For rendering a frame of that colour space. Unless `bColorAware`, both outputs stay as they are.
void GxGetColorConvertParams(const zelmediatypes::color::ColorSpace& frameSpace, bool bColorAware,
                             const zelmediatypes::color::ColorManagementSettings& settings,
                             std::shared_ptr<ZV::ColorConvertParams>& params, zelcore::utility::Guid& identity);

/// Rec. 709 for null, invalid and unknown parameters.
void GxGetWorkingColorSpace(zelmediatypes::color::ColorSpace& out,
                            const std::shared_ptr<ZV::ColorConvertParams>& params);

// These three need parameters. An unknown working space converts nothing.

bool bGxIsDisplayReferred(const std::shared_ptr<ZV::ColorConvertParams>& params);
/// Of `x` clamped to 0 to 1.
double fGxSignalToLinear(const std::shared_ptr<ZV::ColorConvertParams>& params, double x);
double fGxLinearToSignal(const std::shared_ptr<ZV::ColorConvertParams>& params, double x);

// With any pair of the host's transfer functions. Their parameter is the exponent of Rec. 709.

void GxGetTransferFunctions(const zelmediatypes::color::ColorSpace& space, TRV::TransferFn& toLinear,
                            TRV::TransferFn& toSignal);
/// The exponent with which light of that space becomes Rec. 709: 2 for scene light, else 2.4.
float fGxTransferGammaParameter(const zelmediatypes::color::ColorSpace& id);
/// Graphics white in cd/m² for PQ and HLG, else 1.
float fGxGetWhiteLevel(const zelmediatypes::color::ColorSpace& space,
                       const zelmediatypes::color::ColorManagementSettings& settings);

/// `parameter` is that of `toSignal`; `toLinear` gets 1.
float fGxDivideInLinearSpace(double x, float parameter, float scale, const TRV::TransferFn& toLinear,
                             const TRV::TransferFn& toSignal);
/// The way back: `parameter` is that of `toLinear`, and `toSignal` gets 1.
float fGxMultiplyInLinearSpace(float x, float parameter, float scale, const TRV::TransferFn& toLinear,
                               const TRV::TransferFn& toSignal);
void GxMultiplyInLinearSpace(float rgb[3], float parameter, float scale, const TRV::TransferFn& toLinear,
                             const TRV::TransferFn& toSignal);
/// What the signal 1 becomes when its light is divided by `scale`; always 1 in Rec. 709.
float fGxScaledOneInSignal(const zelmediatypes::color::ColorSpace& space, const TRV::TransferFn& toLinear,
                           const TRV::TransferFn& toSignal, float parameter, float scale);
