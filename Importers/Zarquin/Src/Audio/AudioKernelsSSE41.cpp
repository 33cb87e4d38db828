/*
 * Exports the kernels that AudioKernels.inc defines here as kSSE41Kernels.
 */
#include "Audio/AudioKernelSet.h"

#include "AudioKernels.inc"

const AudioKernels::KernelSet AudioKernels::kSSE41Kernels = kKernels;
