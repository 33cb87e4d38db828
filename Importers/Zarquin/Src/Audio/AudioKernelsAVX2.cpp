/*
 * Exports the kernels that AudioKernels.inc defines here as kAVX2Kernels.
 */
#include "Audio/AudioKernelSet.h"

#include "AudioKernels.inc"

const AudioKernels::KernelSet AudioKernels::kAVX2Kernels = kKernels;
