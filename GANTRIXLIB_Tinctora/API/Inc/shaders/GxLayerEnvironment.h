#pragma once

#include "zelmediatypes/ColorSpace.h"

#include <memory>

namespace ZV {
struct ColorConvertParams;
}

namespace Tinctora {

/// All that goes into a prepared layer beside its grading. An engine prepares its layers anew when this changes.
struct SGxLayerEnvironment {
    double fPixelSize = 1; ///< of a frame's pixel, in pixels of the full picture: 2 for a proxy of half of it
    bool bColorSpaceAware = false;
    zelmediatypes::color::ColorSpace frameColorSpace;
    zelmediatypes::color::ColorManagementSettings settings;
    /// Follows from the three above; null unless aware.
    std::shared_ptr<ZV::ColorConvertParams> poConvertParams;

    bool bGivesSameLayers(const SGxLayerEnvironment& other) const;
};

} // namespace Tinctora
