/*
 * Runs pixel kernels on guarded memory, compares what they write with a model, and finds out which
 * variants a chooser takes as processor features disappear. RunStep puts each row into
 * GuardedBytes, whose destructor reports stray writes, while an access beyond the gap faults at
 * once. ScopedFeatures changes the one feature record that the engine consults and later puts it
 * back, so nothing else should depend on that record meanwhile. CanRun asks a record of its own
 * and is not misled by such changes.
 */
#include "KernelTesting.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <deque>
#include <random>
#include <set>
#include <sys/mman.h>

namespace test_support {
namespace {

constexpr size_t kPage = 4096, kBytesWatchedBefore = 256;

/// From the oldest to the newest.
constexpr int kKernelFeatures[] = {
    CGxCPUInfo::kSSE2,     CGxCPUInfo::kSSE3,     CGxCPUInfo::kSSSE3, CGxCPUInfo::kSSE41, CGxCPUInfo::kAVX,
    CGxCPUInfo::kF16C,     CGxCPUInfo::kFMA,      CGxCPUInfo::kFMA4,  CGxCPUInfo::kAVX2,  CGxCPUInfo::kAVX512F,
    CGxCPUInfo::kAVX512DQ, CGxCPUInfo::kAVX512BW, CGxCPUInfo::kXOP};

std::string NameOf(int feature) { return GetCpuFeatureName(feature).pcGetText(); }

void NameAsNotRun(const std::string& what) {
    static std::set<std::string> named;
    // insert reports false for a text that is already there, so each is printed once in a process.
    if (named.insert(what).second)
        std::printf("[ NOT RUN  ] %s: this processor lacks the instructions\n", what.c_str());
}

bool IsUnwritten(const uint8_t* bytes, size_t count) {
    return std::count(bytes, bytes + count, GuardedBytes::kUnwritten) == static_cast<ptrdiff_t>(count);
}

/// Turns off the newest feature without which the set is not enabled.
void Disable(GxInstructionSet set) {
    CGxCPUInfo& cpu = GetEngineCpuInfo();
    // Tries the newest first and puts back each feature that makes no difference. For a set that
    // needs both AVX and AVX2, AVX2 goes and AVX stays.
    for (auto feature = std::rbegin(kKernelFeatures); feature != std::rend(kKernelFeatures); ++feature) {
        const bool before = cpu.abEnabled[*feature];
        cpu.abEnabled[*feature] = false;
        if (!bGxIsEnabled(set)) return cpu.abEnabled2[*feature] = false;
        cpu.abEnabled[*feature] = before;
    }
}

} // namespace

Bytes RandomBytes(size_t count, uint32_t seed) {
    std::minstd_rand random(seed * 7919 + 1);
    Bytes bytes(count);
    for (uint8_t& byte : bytes) byte = random() >> 11;
    return bytes;
}

// Rounds the watched bytes, the data and the gap up to whole pages and adds the forbidden one. For
// a size of 100 and a gap of 3 that is (359 + 8191) / 4096 = 2 pages, and the data starts at 4096
// - 3 - 100 = 3993.
GuardedBytes::GuardedBytes(size_t size, size_t gap)
    : mSize(size), mGap(gap), mMapped((kBytesWatchedBefore + size + gap + 2 * kPage - 1) / kPage * kPage) {
    mMapping =
        static_cast<uint8_t*>(mmap(nullptr, mMapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    uint8_t* const forbidden = mMapping + mMapped - kPage;
    // With a gap of 0 the first byte behind the data faults. Reads inside a gap go unnoticed;
    // writes there are left to the destructor.
    mprotect(forbidden, kPage, PROT_NONE);
    mData = forbidden - gap - size;
    // The data is filled as well, so a byte that a kernel forgets to write has a known value.
    std::fill(mData - kBytesWatchedBefore, forbidden, kUnwritten);
}

GuardedBytes::GuardedBytes(const Bytes& content, size_t gap) : GuardedBytes(content.size(), gap) {
    std::copy(content.begin(), content.end(), mData);
}

GuardedBytes::~GuardedBytes() {
    // EXPECT_TRUE carries on after a failure, so the mapping is released in either case.
    EXPECT_TRUE(IsUnwritten(mData - kBytesWatchedBefore, kBytesWatchedBefore)) << "written before the start";
    EXPECT_TRUE(IsUnwritten(mData + mSize, mGap)) << "written behind the end";
    munmap(mMapping, mMapped);
}

ScopedFeatures::ScopedFeatures(const std::string& names) {
    CGxCPUInfo& cpu = GetEngineCpuInfo();
    for (int feature = 0; feature < CGxCPUInfo::kFeatureCount; ++feature) {
        mFirst[feature] = cpu.abEnabled[feature];
        mSecond[feature] = cpu.abEnabled2[feature];
        // The spaces on both sides make only whole names match: SSE3 is not found within SSSE3.
        const bool named = (" " + names + " ").find(" " + NameOf(feature) + " ") != std::string::npos;
        cpu.abEnabled[feature] = named;
        cpu.abEnabled2[feature] = named;
    }
}

ScopedFeatures::~ScopedFeatures() {
    CGxCPUInfo& cpu = GetEngineCpuInfo();
    for (int feature = 0; feature < CGxCPUInfo::kFeatureCount; ++feature) {
        cpu.abEnabled[feature] = mFirst[feature];
        cpu.abEnabled2[feature] = mSecond[feature];
    }
}

void ForEachFeatureLevel(const std::function<void()>& test) {
    std::string names;
    for (const int feature : kKernelFeatures) {
        // ScopedFeatures leaves the detected flags alone, so they can be trusted between rounds. A
        // feature that is missing is left out of the names, but newer ones still get their turn.
        if (!GetEngineCpuInfo().abDetected[feature]) {
            NameAsNotRun("the variants for " + NameOf(feature));
            continue;
        }
        names += " " + NameOf(feature);
        SCOPED_TRACE("with features up to " + NameOf(feature));
        const ScopedFeatures features(names);
        test();
    }
}

bool CanRun(const char* name, GxInstructionSet set, GxInstructionSet alsoNeeds) {
    static const CGxCPUInfo processor;
    if (bGxIsEnabled(set, processor) && bGxIsEnabled(alsoNeeds, processor)) return true;
    NameAsNotRun(name);
    return false;
}

std::vector<Bytes> RunStep(GxStepKernel kernel, const void* params, const StepRows& rows, size_t gap) {
    // A deque does not move its elements when it grows at the end, so the addresses collected
    // below stay valid.
    std::deque<GuardedBytes> sources, destinations;
    std::vector<void*> in, out;
    for (const Bytes& source : rows.sources) in.push_back(sources.emplace_back(source, gap).data());
    while (out.size() < rows.destinations) out.push_back(destinations.emplace_back(rows.destinationBytes, gap).data());

    kernel(out.size() == 1 ? out[0] : out.data(), in.size() == 1 ? in[0] : in.data(), rows.units, params);

    std::vector<Bytes> made;
    // Copied before the deques are destroyed on return, which is when the guards are checked.
    for (const GuardedBytes& destination : destinations) made.push_back(destination.Content());
    return made;
}

void ExpectStepEquals(GxStepKernel kernel, const void* params, StepShape shape, const StepModel& model) {
    for (const size_t groups : {0, 1, 2, 3, 7, 37}) {
        // In the default shape 37 groups are 148 units on each side. With 0 groups the kernel gets
        // empty rows and must write nothing.
        StepRows rows = {{}, groups * shape.in, groups * shape.out * kGxUnitBytes, shape.destinations};
        // Each row gets its own seed, so that mixed-up sources show: the second row of 7 groups
        // has 7 * 8 + 1 = 57.
        while (rows.sources.size() < shape.sources)
            rows.sources.push_back(RandomBytes(rows.units * kGxUnitBytes, groups * 8 + rows.sources.size()));
        const std::vector<Bytes> expected = model(rows.sources);
        for (const size_t gap : {0, 3})
            ASSERT_EQ(RunStep(kernel, params, rows, gap), expected) << groups << " groups, " << gap << " bytes off";
    }
}

void ExpectVariantsEqual(const StepFamily& family, const void* params, StepShape shape, const StepModel& model) {
    ForEachVariant(family, [&](GxStepKernel kernel) { ExpectStepEquals(kernel, params, shape, model); });
}

// ChoicesAmong appends this text and JudgeChoices looks for it at the end, so it must stay the
// last part.
constexpr char kNotEnabled[] = ", which is not enabled";

std::string ChoicesAmong(const std::vector<NamedKernel>& known, const std::function<const void*()>& choose) {
    std::string everything, choices;
    for (const int feature : kKernelFeatures) everything += " " + NameOf(feature);
    const ScopedFeatures features(everything);
    // Each round notes a choice and then takes away a feature that it needs. SSE2 ends the search,
    // as do an unknown kernel and a choice that is not enabled.
    for (;;) {
        const void* chosen = choose();
        const auto variant = std::find_if(known.begin(), known.end(), [&](auto& k) { return k.kernel == chosen; });
        if (variant == known.end()) return choices + (chosen ? "other" : "none");
        // Takes what follows the last underscore, so a name that ends in _AVX2 adds AVX2. Every
        // name needs an underscore.
        choices += std::strrchr(variant->name, '_') + 1;
        if (variant->set == GxInstructionSet::SSE2) return choices;
        if (!bGxIsEnabled(variant->set)) return choices + kNotEnabled;
        choices += " ";
        Disable(variant->set);
    }
}

testing::AssertionResult JudgeChoices(const std::string& choices) {
    // Compares the whole text, so "other" or "none" only fails as the very first choice; "AVX2
    // other" passes.
    const bool isGood = choices != "other" && choices != "none" && !choices.ends_with(kNotEnabled);
    return (isGood ? testing::AssertionSuccess() : testing::AssertionFailure()) << "it chooses " << choices;
}

} // namespace test_support
