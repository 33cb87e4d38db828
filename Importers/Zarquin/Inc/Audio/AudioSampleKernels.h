#pragma once

#include "Audio/CpuFeatures.h"

#include <atomic>
#include <cstdint>
#include <span>

/** The inner loops of audio reading, each in several variants for the instruction sets of processors. All variants of a
 *  kernel give the same bits. No buffer needs an alignment, and nothing outside the buffers is touched. */
namespace AudioKernels {

/// `count` raw samples to floats. `count` is a multiple of 32, for doubles of 16.
using ConvertFunction = void (*)(float* destination, const void* source, uint32_t count);
/** Frames of interleaved floats to one array for each channel, from element `offset` on. `frames` is a multiple of 32
 *  for one and two channels, else of 8. `source` is the first frame's first wanted channel, `channels` that one's
 *  array. */
using DeinterleaveFunction = void (*)(float* const* channels, const float* source, uint32_t frames, uint32_t offset);
/// The same for some channels out of wider frames, `stride` bytes from one frame to the next.
using DeinterleaveStridedFunction = void (*)(float* const* channels, const float* source, uint32_t frames,
                                             uint32_t stride, uint32_t offset);

template <class Function>
struct Variant {
    const char* name; ///< of the instruction set
    CpuFeature needs;
    Function function;
    uint32_t step; ///< the count is a multiple of it
};

/** A kernel as its callers see it. The first call chooses the variant. Any thread may call. */
template <class Function>
class EntryPoint {
public:
    /// Best variant first; the last one runs on every processor.
    constexpr explicit EntryPoint(std::span<const Variant<Function>> variants) : mVariants(variants) {}

    template <class... Arguments>
    void operator()(Arguments... arguments) {
        Function function = mChosen.load(std::memory_order_relaxed);
        if (!function) mChosen.store(function = Choose(GetCpuFeatureRecord()).function, std::memory_order_relaxed);
        function(arguments...);
    }

    const Variant<Function>& Choose(const CpuFeatureRecord& processor) const {
        for (const auto& variant : mVariants)
            if (processor.IsEnabled(variant.needs)) return variant;
        return mVariants.back();
    }
    std::span<const Variant<Function>> GetVariants() const { return mVariants; }

private:
    std::span<const Variant<Function>> mVariants;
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
