#include "cpu_kernels/GxCPUColorConversions.h"

#include "cpu_context/GxCPUShaderContext.h"
#include "cpu_ops/Texels.h"

namespace {
#include "cpu_kernels/formulas/Transfer.h"

static_assert(kModePower24 == GxColorMode::kPower24 && kModeHLG == GxColorMode::kHLG && kModePQ == GxColorMode::kPQ &&
              kModeACEScct == GxColorMode::kACEScct);
} // namespace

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
