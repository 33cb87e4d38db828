#pragma once

// How families of kernels are tested: every variant that this processor runs, on rows that end at a forbidden page.

#include "foundation/GxCPUInfo.h"
#include "pixel_kernels/KernelVariants.h"

#include <gmock/gmock.h>

#include <functional>
#include <span>
#include <string>
#include <vector>

namespace test_support {

using Bytes = std::vector<uint8_t>;
using StepFamily = GxKernelFamily<GxStepKernel>;

Bytes RandomBytes(size_t count, uint32_t seed = 1);

template <class Value>
Bytes BytesOf(const std::vector<Value>& values) {
    const auto* first = reinterpret_cast<const uint8_t*>(values.data());
    return {first, first + values.size() * sizeof(Value)};
}
template <class Value>
std::vector<Value> ValuesOf(const Bytes& bytes) {
    const auto* first = reinterpret_cast<const Value*>(bytes.data());
    return {first, first + bytes.size() / sizeof(Value)};
}

/** Memory that ends `gap` bytes before a page that cannot be touched. The test fails when, in the end, a byte of the
 *  gap or one before the start has changed. An odd gap or size gives an odd address. */
class GuardedBytes {
public:
    static constexpr uint8_t kUnwritten = 0xA5;

    explicit GuardedBytes(size_t size, size_t gap = 0);
    explicit GuardedBytes(const Bytes& content, size_t gap = 0);
    GuardedBytes(const GuardedBytes&) = delete;
    ~GuardedBytes();

    uint8_t* data() const { return mData; }
    size_t size() const { return mSize; }
    Bytes Content() const { return {mData, mData + mSize}; }

private:
    size_t mSize, mGap, mMapped;
    uint8_t *mMapping, *mData;
};

/** While it lives, the process's record has exactly the named features enabled ("SSE3 SSSE3 SSE4.1"), in both blocks,
 *  whether this processor has them or not. */
class ScopedFeatures {
public:
    explicit ScopedFeatures(const std::string& names);
    ~ScopedFeatures();

private:
    CGxCPUInfo::DetectedFlags mFirst, mSecond;
};

/// Runs the test with SSE2 alone, and then again with each further feature of this processor added. So a builder comes
/// to choose each of its variants.
void ForEachFeatureLevel(const std::function<void()>& test);

/// False for a variant that this processor cannot run, which the output then names once.
bool CanRun(const char* name, GxInstructionSet set, GxInstructionSet alsoNeeds);

/// Calls `test(kernel)` for each variant that this processor can run.
template <class Kernel, class Test>
void ForEachVariant(const GxKernelFamily<Kernel>& family, Test test) {
    for (const GxKernelVariant<Kernel>& variant : family) {
        SCOPED_TRACE(variant.pcName);
        if (CanRun(variant.pcName, variant.eSet, variant.eAlsoNeeds)) test(variant.pfnGet());
    }
}

/// What a step is given and what it makes. A side of several rows is passed as an array of their addresses.
struct StepRows {
    std::vector<Bytes> sources;
    size_t units = 0;
    size_t destinationBytes = 0;
    size_t destinations = 1;
};
/// Runs the kernel on guarded copies, which end `gap` bytes before the forbidden page. Returns the destinations.
std::vector<Bytes> RunStep(GxStepKernel kernel, const void* params, const StepRows& rows, size_t gap = 0);

/// A group of a step, in units, and the rows on each side.
struct StepShape {
    size_t in = 4, out = 4, sources = 1, destinations = 1;
};
/// What the sources should become.
using StepModel = std::function<std::vector<Bytes>(const std::vector<Bytes>& sources)>;
/// Compares a kernel with a model on random rows of 0 to 37 groups, at even and odd addresses.
void ExpectStepEquals(GxStepKernel kernel, const void* params, StepShape shape, const StepModel& model);
/// The same for each variant of a family.
void ExpectVariantsEqual(const StepFamily& family, const void* params, StepShape shape, const StepModel& model);

struct NamedKernel {
    const void* kernel;
    const char* name;
    GxInstructionSet set;
};
std::string ChoicesAmong(const std::vector<NamedKernel>& known, const std::function<const void*()>& choose);

/** The order in which `choose()` takes variants of these families, as their suffixes: "AVX512F XOP SSE2". It starts on
 *  a made-up processor that has everything, which then loses the feature of each variant that is chosen. Another
 *  kernel shows as "other", null as "none". */
template <class Choose, class... Kernel>
std::string Choices(Choose choose, const GxKernelFamily<Kernel>&... families) {
    std::vector<NamedKernel> known;
    const auto add = [&](const auto& family) {
        for (const auto& variant : family)
            known.push_back({reinterpret_cast<const void*>(variant.pfnGet()), variant.pcName, variant.eSet});
    };
    (add(families), ...);
    return ChoicesAmong(known, [&] { return reinterpret_cast<const void*>(choose()); });
}
/// Of the family's own choice.
template <class Kernel>
std::string Choices(const GxKernelFamily<Kernel>& family) {
    return Choices([&] { return family.pfnChoose(); }, family);
}

testing::AssertionResult JudgeChoices(const std::string& choices);
/** Whether `choose()` takes a variant of these families for the best processor, and never one that the processor lacks
 *  the feature for. On a weaker one another kernel may take over. */
template <class... Arguments>
testing::AssertionResult TakesWhatRuns(const Arguments&... asForChoices) {
    return JudgeChoices(Choices(asForChoices...));
}

} // namespace test_support
