#pragma once

#include "zelcore/InterfaceRef.h"
#include "zelmediatypes/ColorSpace.h"
#include "zelmediatypes/Geometry.h"
#include "zelmediatypes/PixelFormat.h"
#include "zelmediatypes/Time.h"

namespace QB {

enum class FieldType : int32_t { progressive, upperFirst, lowerFirst };

/** A picture of any kind, wherever its pixels lie. What else a frame can do is asked through
 *  zelcore::classref::InterfaceRef::Query. */
class IVideoFrame {
public:
    static constexpr const char* kInterfaceName = "QB::IVideoFrame";

    virtual ~IVideoFrame();

    virtual zelmediatypes::Rect GetBounds() const = 0;
    virtual zelmediatypes::PixelAspectRatio GetPixelAspectRatio() const = 0;
    virtual zelmediatypes::PixelFormat GetPixelFormat() const = 0;
    virtual zelmediatypes::Point GetOrigin() const = 0;
    virtual zelmediatypes::color::ColorSpace GetColorSpace() const = 0;
    virtual FieldType GetFieldType() const = 0;

    /** A new frame that is like this one in all but its pixels, which are undefined. Empty when there is no memory. */
    virtual zelcore::classref::InterfaceRef<IVideoFrame> CreateSimilar() const = 0;
};

class IVideoFrameClearable {
public:
    static constexpr const char* kInterfaceName = "QB::IVideoFrameClearable";

    virtual ~IVideoFrameClearable();

    /** Makes every pixel transparent black; opaque black where the format has no alpha. */
    virtual void Clear() = 0;
};

} // namespace QB
