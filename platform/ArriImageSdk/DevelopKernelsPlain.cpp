/*
 * Hands out the plain build of the loops in DevelopKernels.inc.
 */
#include "ArriImageSdk/DevelopKernels.h"

#include "ArriImageSdk/DevelopKernels.inc"

namespace ArriImageSdk::Transform {

const DevelopKernels& plainDevelopKernels() { return kKernels; }

} // namespace ArriImageSdk::Transform
