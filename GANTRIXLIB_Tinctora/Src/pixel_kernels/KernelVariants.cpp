/*
 * Tells whether the kernels of an instruction set may run, by mapping the set to a CPU feature and
 * reading that flag from the block chosen by eBlock. The shorter overload passes the engine's own
 * CPU info.
 */
#include "pixel_kernels/KernelVariants.h"

#include "foundation/GxCPUInfo.h"

bool bGxIsEnabled(GxInstructionSet eSet, const CGxCPUInfo& cpu, GxFeatureBlock eBlock) {
    // In the order of the sets.
    constexpr int kFeatures[] = {CGxCPUInfo::kSSE2,    CGxCPUInfo::kSSE3,     CGxCPUInfo::kSSSE3,   CGxCPUInfo::kSSE41,
                                 CGxCPUInfo::kAVX,     CGxCPUInfo::kF16C,     CGxCPUInfo::kXOP,     CGxCPUInfo::kFMA4,
                                 CGxCPUInfo::kFMA,     CGxCPUInfo::kAVX2,     CGxCPUInfo::kAVX2,    CGxCPUInfo::kAVX2,
                                 CGxCPUInfo::kAVX512F, CGxCPUInfo::kAVX512DQ, CGxCPUInfo::kAVX512BW};
    // A set added at the end without its feature stops the build here.
    static_assert(std::size(kFeatures) == static_cast<size_t>(GxInstructionSet::AVX512BW) + 1);

    if (eSet == GxInstructionSet::SSE2) return true;
    const CGxCPUInfo::EnabledFlags& enabled = eBlock == GxFeatureBlock::First ? cpu.abEnabled : cpu.abEnabled2;
    // The table holds one feature for each set, and this set needs a second.
    if (eSet == GxInstructionSet::AVX2F16C && !enabled[CGxCPUInfo::kF16C]) return false;
    return enabled[kFeatures[static_cast<size_t>(eSet)]];
}

bool bGxIsEnabled(GxInstructionSet eSet, GxFeatureBlock eBlock) {
    return bGxIsEnabled(eSet, GetEngineCpuInfo(), eBlock);
}
