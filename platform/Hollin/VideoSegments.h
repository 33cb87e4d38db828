#pragma once

#include "zelmediatypes/Geometry.h"
#include "zelmediatypes/Time.h"

namespace HL {

/** The pictures of a sequence, before any is rendered. This host has no sequences, so it makes none. */
class IVideoSegments {
public:
    static constexpr const char* kInterfaceName = "HL::IVideoSegments";

    virtual ~IVideoSegments() = default;

    virtual zelmediatypes::Rect GetBounds() const = 0;
    virtual zelmediatypes::PixelAspectRatio GetPixelAspectRatio() const = 0;
};

} // namespace HL
