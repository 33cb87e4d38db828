#pragma once

#include "Audio/AudioKernelSet.h"
#include "Audio/CpuFeatures.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <initializer_list>

/** The inner loops of audio reading as their callers see them. No buffer needs an alignment, any count will do, and
 *  nothing outside the buffers is touched. */
namespace AudioKernels {

/// The kernels compiled for the instruction set that a feature stands for.
const KernelSet& GetKernelSet(CpuFeature instructionSet);

/** One kernel in several variants, which all give the same bits. The first call chooses among them. Any thread may
 *  call. */
template <class Function>
class EntryPoint {
public:
    /// The first instruction set that the processor has is taken, and SSE2 when it has none of them.
    constexpr explicit EntryPoint(Function KernelSet::*kernel, std::initializer_list<CpuFeature> instructionSets = {})
        : mKernel(kernel) {
        mInstructionSets.fill(CpuFeature::sse2);
        std::ranges::copy(instructionSets, mInstructionSets.begin());
    }

    template <class... Arguments>
    void operator()(Arguments... arguments) {
        Function function = mChosen.load(std::memory_order_relaxed);
        if (!function) {
            function = GetKernelSet(Choose(GetCpuFeatureRecord())).*mKernel;
            mChosen.store(function, std::memory_order_relaxed);
        }
        function(arguments...);
    }

    CpuFeature Choose(const CpuFeatureRecord& processor) const {
        for (const CpuFeature set : mInstructionSets)
            if (processor.IsEnabled(set)) return set;
        return CpuFeature::sse2;
    }

private:
    Function KernelSet::*mKernel;
    std::array<CpuFeature, 4> mInstructionSets;
    std::atomic<Function> mChosen = nullptr;
};

// Integers become -1 up to 1. "BE" samples have their most significant byte first.
extern EntryPoint<ConvertFunction> ConvertS8ToFloat;
extern EntryPoint<ConvertFunction> ConvertU8ToFloat;
extern EntryPoint<ConvertFunction> ConvertS16ToFloat;
extern EntryPoint<ConvertFunction> ConvertS24ToFloat;
extern EntryPoint<ConvertFunction> ConvertS32ToFloat;
extern EntryPoint<ConvertFunction> CopyFloat;
extern EntryPoint<ConvertFunction> ConvertDoubleToFloat;
extern EntryPoint<ConvertFunction> ConvertS16BEToFloat;
extern EntryPoint<ConvertFunction> ConvertS24BEToFloat;
extern EntryPoint<ConvertFunction> ConvertS32BEToFloat;
extern EntryPoint<ConvertFunction> ConvertFloatBEToFloat;

extern EntryPoint<DeinterleaveFunction> Deinterleave1;
extern EntryPoint<DeinterleaveFunction> Deinterleave2;
extern EntryPoint<DeinterleaveFunction> Deinterleave4;
extern EntryPoint<DeinterleaveFunction> Deinterleave6;
extern EntryPoint<DeinterleaveFunction> Deinterleave8;
extern EntryPoint<DeinterleaveStridedFunction> Deinterleave1Strided;
extern EntryPoint<DeinterleaveStridedFunction> Deinterleave2Strided;
extern EntryPoint<DeinterleaveStridedFunction> Deinterleave4Strided;
extern EntryPoint<DeinterleaveStridedFunction> Deinterleave8Strided;

} // namespace AudioKernels
