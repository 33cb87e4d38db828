/*
 * Exports the kernels that AudioKernels.inc defines here as kAVXKernels.
 */
#include "Audio/AudioKernelSet.h"

#include "AudioKernels.inc"

const AudioKernels::KernelSet AudioKernels::kAVXKernels = kKernels;
