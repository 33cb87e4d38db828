#pragma once

#include <array>
#include <cstdint>

/** What the processor can do. Who needs it under other names, or narrows it, derives that from here. */
namespace zelcore::processor {

struct Extensions {
    // clang-format off
    enum Extension : int {
        kMMX, k3DNowPlus, kSSE, kSSE2, kSSE3, kSSSE3, kSSE4A, kSSE41, kSSE42, kAVX,
        kXOP, kFMA4, kF16C, kFMA, kAVX2, kAVX512F, kAVX512CD, kAVX512DQ, kAVX512VL, kAVX512BW,
        kAVX512IFMA, kAVX512VBMI, kAVX512VBMI2, kAVX512VNNI, kAVX512BITALG,
        kAVX512VPOPCNTDQ, kAVX512ER, kAVX512PF, kAVX5124FMAPS, kAVX5124VNNIW,
        kUAL, kRDTSCP, kCLMUL, kAES, kSHA, kRDRAND, kRDSEED, kPOPCNT, kABM, kTBM,
        kBMI, kBMI2, kADX, kMOVBE,
        kFeatureCount
    };
    // clang-format on
    using Flags = std::array<bool, kFeatureCount>;
};

/// What a processor says of itself. Wide registers that the operating system doesn't save count as missing.
struct Description : Extensions {
    Flags reported{};
    uint32_t signature = 0;
    std::array<char, 13> vendor{};
    std::array<char, 49> brand{};
};

/// Those whose prerequisites are reported too.
Extensions::Flags GetUsable(const Extensions::Flags& reported);

/// The two instructions by which a processor is asked.
class Instructions {
public:
    /// EAX, EBX, ECX and EDX.
    using Registers = std::array<uint32_t, 4>;

    virtual ~Instructions() = default;
    virtual Registers Cpuid(uint32_t leaf) const = 0;
    /// XCR0: the registers that the operating system saves. Asked only of a processor that has it.
    virtual uint64_t GetSavedState() const = 0;
};
Description Describe(const Instructions&);

/// The processor that runs this. It is asked once.
const Description& GetDescription();
bool Has(Extensions::Extension);

} // namespace zelcore::processor
