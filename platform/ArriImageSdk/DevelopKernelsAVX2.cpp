/*
 * Hands out the AVX2 build of the loops in DevelopKernels.inc.
 */
#include "ArriImageSdk/DevelopKernels.h"

#include "ArriImageSdk/DevelopKernels.inc"

namespace ArriImageSdk::Transform {

const DevelopKernels& avx2DevelopKernels() { return kKernels; }

} // namespace ArriImageSdk::Transform
