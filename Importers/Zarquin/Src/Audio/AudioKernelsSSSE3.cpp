/*
 * Exports the kernels that AudioKernels.inc defines here as kSSSE3Kernels.
 */
#include "Audio/AudioKernelSet.h"

#include "AudioKernels.inc"

const AudioKernels::KernelSet AudioKernels::kSSSE3Kernels = kKernels;
