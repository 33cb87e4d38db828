#pragma once

#include "foundation/GxString.h"
#include "zelcore/Processor.h"

#include <array>
#include <atomic>
#include <cstdint>

/// What a processor says of itself, before prerequisites are checked. A test may make one up.
struct CGxCpuProbe : zelcore::processor::Extensions {
    Flags abFeatures{};
    uint32_t nSignature = 0;
    std::array<char, 49> szBrand{};
    std::array<char, 13> szVendor{};
};

/// Fills a fresh `probe` from the processor that runs this, or from another.
void ProbeEngineCpuidFeatures(CGxCpuProbe& probe);
void ProbeEngineCpuidFeatures(CGxCpuProbe& probe, const zelcore::processor::Instructions& processor);

/** Which extensions the processor has ("detected"), and which of them the engine may use ("enabled").
 *
 *  Kernels ask `info.abEnabled[CGxCPUInfo::kAVX2]`. Those that reverse the byte order ask `abEnabled2`, which has a
 *  feature list of its own. Any thread may read the enabled flags while one changes them; all else is fixed once the
 *  record is built. A kernel that has chosen its variant keeps it. */
class CGxCPUInfo : public zelcore::processor::Extensions {
public:
    /// A flag that may be set while other threads read it. It orders nothing else.
    class CFlag {
    public:
        operator bool() const { return mValue.load(std::memory_order_relaxed); }
        void operator=(bool value) { mValue.store(value, std::memory_order_relaxed); }

    private:
        std::atomic<bool> mValue = false;
    };
    using DetectedFlags = Flags;
    using EnabledFlags = std::array<CFlag, kFeatureCount>;

    /// The record of this processor, or of the one that `probe` describes, with all that is detected enabled.
    CGxCPUInfo();
    explicit CGxCPUInfo(const CGxCpuProbe& probe);

    /// Fills all but the enabled flags and the two lists of names from this processor.
    void Detect();

    /// Enables exactly the detected features that `list` names, in any case and with blanks between them.
    void SetFeatureList(CGxString list);
    void SetFeatureList2(CGxString list);

    /// Both change both blocks, and return whether the feature was detected. What was not cannot be enabled.
    bool bDisableFeature(int feature);
    bool bEnableFeature(int feature);

    /// The names of the enabled features, with a blank between two.
    CGxString sGetEnabledFeatures() const;
    CGxString sGetEnabledFeatures2() const;

    DetectedFlags abDetected{}, abDetected2{};
    EnabledFlags abEnabled, abEnabled2;

    /// The names of the detected features; empty until the block gets its first feature list.
    CGxString sDetectedFeatures, sDetectedFeatures2;

    uint32_t nSignature = 0, nModel = 0, nFamily = 0, nStepping = 0;
    uint32_t nProcessorCount = 1; ///< the logical processors on which this process may run
    CGxString sVendor;
    CGxString sBrand; ///< without double blanks
    std::array<char, 13> szVendor{};
    std::array<char, 49> szBrand{};

    /// Hints at the generation of the processor, for choosing among variants. No feature list changes them.
    bool bSSSE3OrSSE4A = false;
    bool bSSSE3WithoutSSE41 = false;
    bool bNoSSE41NorSSE4A = false;
    bool bXopFma4OrRdrandWithoutAvx = false;
    bool bAmdPiledriver = false;

private:
    void Describe(const CGxCpuProbe& probe);
    void DeriveHints(const DetectedFlags& reported);
};

/// The record of the process, from which all kernels choose.
CGxCPUInfo& GetEngineCpuInfo();

/// Such as "SSE4.1"; empty for a number that is no feature.
const CGxString& GetCpuFeatureName(int feature);
