/*
 * Makes colour formulas callable as plain functions, on whole registers of a context or on a
 * single colour. The register functions run a formula over kRegisterFloats floats, a vector of
 * pixels at a time. The single-colour functions evaluate the vector formula once and return what
 * lane 0 holds.
 */
#include "cpu_kernels/GxCPUColorConversions.h"

#include "cpu_kernels/KernelRows.h"

namespace {
#include "cpu_kernels/formulas/HueIsolation.h"

// The formulas compare against the kMode constants, so renumbering one side alone must stop the
// build.
static_assert(kModePower24 == GxColorMode::kPower24 && kModeHLG == GxColorMode::kHLG && kModePQ == GxColorMode::kPQ &&
              kModeACEScct == GxColorMode::kACEScct);

// Reads just three floats, since callers pass arrays of that length.
Pixel FromThree(const float* p) { return {p[0], p[1], p[2], 0.0f}; }
Pixel FromFour(const float* p) { return {p[0], p[1], p[2], p[3]}; }
void StoreOne(float* p, Pixel c) {
    for (int k = 0; k < 4; ++k) p[k] = Component(c, k).v[0];
}

} // namespace

// Each step covers 4 * kLanes floats, 32 with eight lanes, so kRegisterFloats must be a multiple
// of that or the last step would pass the register's end. __VA_OPT__ adds the comma only for
// formulas that take a mode.
#define GX_ON_REGISTER(Name, ...)                                                                                      \
    void GxCPU##Name(const CGxCPUShaderContext& context, float* pDst, const float* pSrc) {                             \
        for (size_t i = 0; i < CGxCPUShaderContext::kRegisterFloats; i += 4 * kLanes)                                  \
            StorePixel(pDst + i, Name(__VA_ARGS__ __VA_OPT__(, ) LoadPixel(pSrc + i)));                                \
    }

GX_ON_REGISTER(EncodeColor, context.nColorMode)
GX_ON_REGISTER(DecodeColor, context.nColorMode)
GX_ON_REGISTER(SignedRoot24)
GX_ON_REGISTER(SignedPow24)
GX_ON_REGISTER(PQEncode)
GX_ON_REGISTER(PQDecode)
GX_ON_REGISTER(HLGEncode)
GX_ON_REGISTER(HLGDecode)
GX_ON_REGISTER(ACEScctEncode)
GX_ON_REGISTER(ACEScctDecode)
GX_ON_REGISTER(SceneToDisplay)
GX_ON_REGISTER(DisplayToScene)
GX_ON_REGISTER(LinearToPQ)
GX_ON_REGISTER(PQToLinear)

float GxHueFraction(const float rgb[3]) { return HueFraction(FromThree(rgb)).v[0]; }

float GxAbsLuma(const float rgb[3], const float weights[3]) { return AbsLuma(FromThree(rgb), FromThree(weights)).v[0]; }

void GxMixWithLightness(float out[4], const float rgba[4], const float* pSaturation) {
    StoreOne(out, MixWithLightness(FromFour(rgba), *pSaturation));
}

void GxMixWithLightnessKeepLuma(float out[4], const float rgba[4], const float* pSaturation, const float weights[3]) {
    StoreOne(out, MixWithLightnessKeepLuma(FromFour(rgba), *pSaturation, FromThree(weights)));
}

// Writes the colour whatever the answer, and a distance of exactly 1 still counts as inside. The
// fourth weight is not read.
bool GxIsolateHue(const float rgba[4], const float weights[4], const float* pHue, const float* pWidth, float out[4]) {
    const Lanes distance = HueDistance(FromFour(rgba), *pHue, *pWidth);
    StoreOne(out, Isolated(FromFour(rgba), FromThree(weights), distance));
    return distance.v[0] <= 1;
}
