#pragma once

// What an effect asks about the colour space in which it renders.

#include "Truvane/RGBYUVConversionMatrices.h"
#include "Zorvik/ColorConvertParams.h"
#include "zelcore/Guid.h"
#include "zelmediatypes/ColorSpace.h"

#include <memory>

namespace TRV {

/** New parameters, marked invalid unless `space` is one of `QB::ColorSpaces`. Equal parameters with an equal graphics
 *  white have the same `identity`. */
void GetColorConverterParamsForColorSpace(const zelmediatypes::color::ColorSpace& space, bool sceneReferred,
                                          const zelmediatypes::color::ColorManagementSettings& settings,
                                          std::shared_ptr<ZV::ColorConvertParams>& params,
                                          zelcore::utility::Guid& identity);

/** For the space in which effects render such a frame: that is Rec. 709 unless `colorAware`. */
RGBYUVConversionMatrices GetRGBYUVConversionMatrices(const zelmediatypes::color::ColorSpace& space, bool colorAware);

} // namespace TRV
