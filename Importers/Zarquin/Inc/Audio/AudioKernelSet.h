#pragma once

#include <cstdint>

/** The inner loops of audio reading, compiled for one instruction set. This header holds no inline functions: the
 *  linker could keep the copies made for a newer processor than the one that runs them. */
namespace AudioKernels {

/// `count` raw samples to floats.
using ConvertFunction = void (*)(float* destination, const void* source, uint32_t count);
/** Interleaved floats to one array for each channel, from element `offset` on. `source` is the first frame's first
 *  wanted channel, `channels` that one's array. */
using DeinterleaveFunction = void (*)(float* const* channels, const float* source, uint32_t frames, uint32_t offset);
/// The same for some channels out of wider frames, `stride` bytes from one frame to the next.
using DeinterleaveStridedFunction = void (*)(float* const* channels, const float* source, uint32_t frames,
                                             uint32_t stride, uint32_t offset);

struct KernelSet {
    ConvertFunction convertS8, convertU8, convertS16, convertS24, convertS32, copyFloat, convertDouble;
    ConvertFunction convertS16BE, convertS24BE, convertS32BE, convertFloatBE;
    DeinterleaveFunction deinterleave1, deinterleave2, deinterleave4, deinterleave6, deinterleave8;
    DeinterleaveStridedFunction deinterleave1Strided, deinterleave2Strided, deinterleave4Strided, deinterleave8Strided;
};

extern const KernelSet kSSE2Kernels, kSSSE3Kernels, kSSE41Kernels, kAVXKernels, kAVX2Kernels, kXOPKernels;

} // namespace AudioKernels
