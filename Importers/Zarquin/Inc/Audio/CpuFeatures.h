#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

enum class CpuFeature : uint32_t {
    mmx,
    amd3DNowExtensions,
    sse,
    sse2,
    sse3,
    ssse3,
    sse4a,
    sse41,
    sse42,
    aes,
    avx, ///< this one and those that need it count only when the system saves their registers
    avx2,
    fma,
    fma4,
    xop,
    f16c,
    popcnt,
    misalignedSse,
    rdtscp,
    rdrand,
};
constexpr size_t kCpuFeatureCount = 20;
using CpuFeatureFlags = std::array<bool, kCpuFeatureCount>;

/// What the processor tells of itself. Flags that it is not asked for stay false, texts empty.
struct CpuidAnswer {
    CpuFeatureFlags features{};
    uint32_t signature = 0;
    std::string vendor;
    std::string brand;
};
CpuidAnswer ProbeCpuidFeatures();

/** The processor, and which of its features the sample kernels may use. */
struct CpuFeatureRecord {
    /// Asks the processor.
    CpuFeatureRecord() : CpuFeatureRecord(ProbeCpuidFeatures()) {}
    explicit CpuFeatureRecord(const CpuidAnswer& answer);

    bool IsEnabled(CpuFeature feature) const { return enabled[static_cast<size_t>(feature)]; }
    /// Answers whether the processor has the feature.
    bool DisableFeature(int32_t index);

    CpuFeatureFlags detected;
    CpuFeatureFlags enabled;
    uint32_t signature;
    uint32_t model;
    uint32_t family;
    uint32_t stepping;
    uint32_t processorCount;
    std::string vendor;
    std::string brand;

    // Groups of processors with habits in common.
    bool hasSsse3OrSse4a;
    bool hasSsse3Only; ///< neither SSE4a nor SSE4.1
    bool hasNeitherSse41NorSse4a;
    bool hasXopAndFma4OrRdrandWithoutAvx;
    bool isPiledriver;
};

/// The processor that runs this. Asked once for the process, unchanging.
const CpuFeatureRecord& GetCpuFeatureRecord();
