/*
 * Connects each audio kernel that callers use by name with its implementations for several
 * instruction sets. An entry point pairs a member of KernelSet with the instruction sets worth
 * choosing for it, and GetKernelSet turns an instruction set into the table that holds that
 * member. The entry points are constant initialised, so they exist before any dynamic initialiser
 * runs.
 */
#include "Audio/AudioSampleKernels.h"

namespace AudioKernels {

// A feature without a case of its own gets the SSE2 set, not the nearest lower one: sse42 in a
// list below would select kSSE2Kernels.
const KernelSet& GetKernelSet(CpuFeature instructionSet) {
    switch (instructionSet) {
    case CpuFeature::xop:
        return kXOPKernels;
    case CpuFeature::avx2:
        return kAVX2Kernels;
    case CpuFeature::avx:
        return kAVXKernels;
    case CpuFeature::sse41:
        return kSSE41Kernels;
    case CpuFeature::ssse3:
        return kSSSE3Kernels;
    default:
        return kSSE2Kernels;
    }
}

using enum CpuFeature;

// What a newer instruction set does not make faster is left out of the choice.
constinit EntryPoint<ConvertFunction> ConvertS8ToFloat(&KernelSet::convertS8, {avx2, avx, sse41});
constinit EntryPoint<ConvertFunction> ConvertU8ToFloat(&KernelSet::convertU8, {avx2, avx, sse41});
constinit EntryPoint<ConvertFunction> ConvertS16ToFloat(&KernelSet::convertS16, {avx2, avx, sse41});
constinit EntryPoint<ConvertFunction> ConvertS24ToFloat(&KernelSet::convertS24, {xop, avx2, avx, ssse3});
constinit EntryPoint<ConvertFunction> ConvertS32ToFloat(&KernelSet::convertS32, {avx});
constinit EntryPoint<ConvertFunction> CopyFloat(&KernelSet::copyFloat, {avx});
constinit EntryPoint<ConvertFunction> ConvertDoubleToFloat(&KernelSet::convertDouble, {avx});
constinit EntryPoint<ConvertFunction> ConvertS16BEToFloat(&KernelSet::convertS16BE, {avx2, sse41, ssse3});
constinit EntryPoint<ConvertFunction> ConvertS24BEToFloat(&KernelSet::convertS24BE, {xop, avx2, avx, ssse3});
constinit EntryPoint<ConvertFunction> ConvertS32BEToFloat(&KernelSet::convertS32BE, {avx2, avx, ssse3});
constinit EntryPoint<ConvertFunction> ConvertFloatBEToFloat(&KernelSet::convertFloatBE, {avx2, ssse3});

// AudioHandler uses the kernels without a stride for frames whose channels are all wanted.
constinit EntryPoint<DeinterleaveFunction> Deinterleave1(&KernelSet::deinterleave1, {avx});
constinit EntryPoint<DeinterleaveFunction> Deinterleave2(&KernelSet::deinterleave2, {xop, avx2});
constinit EntryPoint<DeinterleaveFunction> Deinterleave4(&KernelSet::deinterleave4, {avx});
constinit EntryPoint<DeinterleaveFunction> Deinterleave6(&KernelSet::deinterleave6, {avx});
constinit EntryPoint<DeinterleaveFunction> Deinterleave8(&KernelSet::deinterleave8, {avx});
// The strided ones take neighbouring channels out of wider frames; other counts are put together
// from them.
constinit EntryPoint<DeinterleaveStridedFunction> Deinterleave1Strided(&KernelSet::deinterleave1Strided, {sse41});
constinit EntryPoint<DeinterleaveStridedFunction> Deinterleave2Strided(&KernelSet::deinterleave2Strided);
constinit EntryPoint<DeinterleaveStridedFunction> Deinterleave4Strided(&KernelSet::deinterleave4Strided);
constinit EntryPoint<DeinterleaveStridedFunction> Deinterleave8Strided(&KernelSet::deinterleave8Strided, {avx});

} // namespace AudioKernels
