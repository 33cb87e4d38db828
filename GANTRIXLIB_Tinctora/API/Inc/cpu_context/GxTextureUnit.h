#pragma once

#include <cstddef>
#include <cstdint>

/// The kinds of texture, by the numbers that OpenGL gives them.
namespace GxTextureTarget {
inline constexpr uint32_t kNone = 0;
inline constexpr uint32_t k1D = 0x0DE0;
/// A stack of 1D tables. Its rows lie at a distance of a power of two texels.
inline constexpr uint32_t k2D = 0x0DE1;
inline constexpr uint32_t k3D = 0x806F;
/// A picture, addressed in pixels.
inline constexpr uint32_t kRectangle = 0x84F5;
} // namespace GxTextureTarget

/** A table or a picture of floats, as the samplers read it. It owns nothing. */
struct SGxTextureUnit {
    struct SAxis {
        float fSize = 0;
        float fMaxNearest = 0; ///< the highest position of a fetch: just inside the last texel
        float fMaxLinear = 0;  ///< of an interpolation: the last texel
        float fMaxFirst = 0;   ///< of its first texel: just before the last
        /// Floats from a texel to the next. 0 when there is no next, so that interpolating stays inside.
        ptrdiff_t nStep = 0;
    };

    const float* pData = nullptr; ///< row 0, which in a flipped picture is stored last
    SAxis x, y, z;
    uint32_t nComponents = 0;
    uint32_t nTarget = GxTextureTarget::kNone;
};
