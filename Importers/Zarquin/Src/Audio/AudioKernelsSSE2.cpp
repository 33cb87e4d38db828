/*
 * Exports the kernels that AudioKernels.inc defines here as kSSE2Kernels.
 */
#include "Audio/AudioKernelSet.h"

#include "AudioKernels.inc"

const AudioKernels::KernelSet AudioKernels::kSSE2Kernels = kKernels;
