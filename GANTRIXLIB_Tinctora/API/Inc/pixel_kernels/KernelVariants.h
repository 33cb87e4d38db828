#pragma once

/** Families of kernels: one body, compiled for several instruction sets, of which the processor's features choose one.
 *
 *  A header names the family, its signature and its variants, first choice first:
 *
 *      GX_KERNEL_FAMILY(GxCopyKernel, GxStepKernel, AVX512F, AVX2, SSE2);
 *
 *  This declares the family `GxCopyKernel` and the variants `GxCopyKernel_AVX512F` and so on, which can be called like
 *  functions. A variant in parentheses gives its suffix and its set apart, and may ask for a second feature:
 *  `(sse, SSE2)`, `(AVX2, AVX2FMA)`, `(AVX512BW, AVX512BW, F16C)`. No two variants of a family have the same set.
 *
 *  The body lies in a file `Src/.../<Name>.inc` that holds related families, and in which the line
 *
 *      // Instruction sets: SSE2 AVX2 AVX512F
 *
 *  makes the build compile it once for each. It includes `pixel_kernels/KernelBody.h` and ends with
 *
 *      GX_KERNEL_BODY(GxCopyKernel, Copy);
 *
 *  for each family. `CopyKernels.h` and `CopyKernels.inc` are the pattern. */

#include <atomic>
#include <cstddef>
#include <cstdint>

class CGxCPUInfo;

/// What a variant is compiled for; `cmake/InstructionSets.cmake` has the flags. Each set needs the feature of its name.
enum class GxInstructionSet : uint8_t {
    SSE2, ///< needs nothing
    SSE3,
    SSSE3,
    SSE41,
    AVX,
    F16C,
    XOP,
    FMA4,
    FMA,
    AVX2,
    AVX2F16C, ///< needs both
    AVX2FMA,  ///< needs AVX2 alone: every processor that has it also fuses
    AVX512F,
    AVX512DQ,
    AVX512BW,
};

/// The CPU record keeps two blocks of enabled features. Only the byte swaps of whole buffers follow the second.
enum class GxFeatureBlock { First, Second };

bool bGxIsEnabled(GxInstructionSet eSet, const CGxCPUInfo& cpu, GxFeatureBlock eBlock = GxFeatureBlock::First);
/// In the process's own record.
bool bGxIsEnabled(GxInstructionSet eSet, GxFeatureBlock eBlock = GxFeatureBlock::First);

/// `Kernel` is a pointer to a function.
template <class Kernel>
struct GxKernelVariant {
    const char* pcName;
    const Kernel* ppfnCompiled;
    GxInstructionSet eSet;
    GxInstructionSet eAlsoNeeds = GxInstructionSet::SSE2;

    Kernel pfnGet() const { return *ppfnCompiled; }
    /// The arguments are those of `bGxIsEnabled` behind the set.
    template <class... Record>
    bool bIsEnabled(const Record&... record) const {
        return bGxIsEnabled(eSet, record...) && bGxIsEnabled(eAlsoNeeds, record...);
    }
    template <class... Arguments>
    auto operator()(Arguments... arguments) const {
        return (*ppfnCompiled)(arguments...);
    }
};

template <class KernelType>
class GxKernelFamily {
public:
    using Kernel = KernelType;
    using Variant = GxKernelVariant<Kernel>;

    template <size_t kCount>
    constexpr explicit GxKernelFamily(const Variant (&variants)[kCount]) : mFirst(variants), mEnd(variants + kCount) {}

    const Variant* begin() const { return mFirst; }
    const Variant* end() const { return mEnd; }

    /// The first variant that is enabled: `pfnChoose()`, `pfnChoose(cpu)`, either also with a block of features.
    /// Null when none is, which cannot happen in a family that ends with SSE2.
    template <class... Record>
    Kernel pfnChoose(const Record&... record) const {
        for (const Variant& variant : *this)
            if (variant.bIsEnabled(record...)) return variant.pfnGet();
        return nullptr;
    }

private:
    const Variant* mFirst;
    const Variant* mEnd;
};

/** A family that is called like a function: `inline constexpr GxDispatchEntry<mix_plain> GxBlendRows;`.
 *
 *  The first call chooses the variant, for good; each later one costs an indirect call. Any number of threads may make
 *  the first call at once. Entries of one family and block choose apart only when each has a `Name` of its own. */
template <const auto& kFamily, GxFeatureBlock kBlock = GxFeatureBlock::First, class Name = void,
          class Kernel = decltype(kFamily.pfnChoose())>
class GxDispatchEntry;

template <const auto& kFamily, GxFeatureBlock kBlock, class Name, class Result, class... Arguments>
class GxDispatchEntry<kFamily, kBlock, Name, Result (*)(Arguments...)> {
public:
    using Kernel = Result (*)(Arguments...);

    Result operator()(Arguments... arguments) const { return mCurrent.load(std::memory_order_relaxed)(arguments...); }
    /// Null before the first call.
    Kernel pfnGetChosen() const {
        const Kernel pfnCurrent = mCurrent.load(std::memory_order_relaxed);
        return pfnCurrent == &Resolve ? nullptr : pfnCurrent;
    }

private:
    static Result Resolve(Arguments... arguments) {
        const Kernel pfnChosen = kFamily.pfnChoose(kBlock);
        mCurrent.store(pfnChosen, std::memory_order_relaxed);
        return pfnChosen(arguments...);
    }

    static constinit inline std::atomic<Kernel> mCurrent{&Resolve};
};

/** The kernel of a recipe: one step of work on one row.
 *
 *  `nUnits` counts 16 bytes of the source, unless the family says otherwise. It is any number of the step's groups,
 *  also 0; the rows lie at any address, and nothing behind them is touched. A step that does not make its data longer
 *  works in place too. Where a step has several planes on a side, that side is an array of their addresses.
 *  `pParams` are the recipe's 16 slots of 16 bytes. */
using GxStepKernel = void (*)(void* pDst, const void* pSrc, size_t nUnits, const void* pParams);

inline constexpr size_t kGxUnitBytes = 16;

#define GX_KERNEL_FAMILY(Family, KernelType, ...)                                                                      \
    GX_EACH_VARIANT(GX_DECLARE_VARIANT, Family, KernelType, __VA_ARGS__)                                               \
    inline constexpr GxKernelVariant<KernelType> k##Family##Variants[] = {                                             \
        GX_EACH_VARIANT(GX_LIST_VARIANT, Family, KernelType, __VA_ARGS__)};                                            \
    inline constexpr GxKernelFamily<KernelType> Family { k##Family##Variants }

// What follows only serves that macro.

#define GX_DECLARE_VARIANT(Family, KernelType, Suffix, Set, ...)                                                       \
    extern const KernelType Family##CompiledFor##Set;                                                                  \
    inline constexpr GxKernelVariant<KernelType> Family##_##Suffix{                                                    \
        #Family "_" #Suffix, &Family##CompiledFor##Set,                                                                \
        GxInstructionSet::Set __VA_OPT__(, GxInstructionSet::__VA_ARGS__)};
#define GX_LIST_VARIANT(Family, KernelType, Suffix, ...) Family##_##Suffix,

// A row without parentheses is both suffix and set.
#define GX_ROW_FIELDS(row) GX_SECOND_OF(GX_IF_PARENTHESES row, GX_TWICE, )(row)
#define GX_IF_PARENTHESES(...) , GX_INSIDE
#define GX_SECOND_OF(...) GX_SECOND(__VA_ARGS__)
#define GX_SECOND(first, second, ...) second
#define GX_TWICE(row) row, row
#define GX_INSIDE(row) GX_AS_THEY_ARE row
#define GX_AS_THEY_ARE(...) __VA_ARGS__
#define GX_APPLY(Macro, ...) Macro(__VA_ARGS__)

// Each rescan expands one more row.
#define GX_EACH_VARIANT(...) GX_RESCAN_4(GX_RESCAN_4(GX_RESCAN_4(GX_FIRST_VARIANT(__VA_ARGS__))))
#define GX_RESCAN_4(...) GX_RESCAN(GX_RESCAN(GX_RESCAN(__VA_ARGS__)))
#define GX_RESCAN(...) __VA_ARGS__
#define GX_FIRST_VARIANT(Macro, Family, KernelType, row, ...)                                                          \
    GX_APPLY(Macro, Family, KernelType, GX_ROW_FIELDS(row))                                                            \
    __VA_OPT__(GX_NEXT_VARIANT GX_NO_ARGUMENTS(Macro, Family, KernelType, __VA_ARGS__))
#define GX_NEXT_VARIANT() GX_FIRST_VARIANT
#define GX_NO_ARGUMENTS ()
