/*
 * Asks the processor for its identity and features, then works out which features can be used.
 * Describe reads the feature bits through an Instructions object, following one table, and clears
 * wide registers that the system doesn't save. GetUsable then removes whatever lacks a
 * prerequisite. Both results for the running processor are computed on first use and kept, so Has
 * is only an array lookup.
 */
#include "zelcore/Processor.h"

#include <cpuid.h>

#include <cstring>
#include <iterator>

namespace zelcore::processor {
namespace {

using E = Extensions;
using Registers = Instructions::Registers;

enum Leaf : uint32_t {
    kVendor = 0,
    kStandard = 1,
    kStructured = 7,
    kHighestExtended = 0x80000000,
    kExtended = 0x80000001,
    kFirstBrand = 0x80000002,
    kLastBrand = 0x80000004,
};
// The values index Registers, so their order must stay EAX, EBX, ECX, EDX.
enum Register { kEax, kEbx, kEcx, kEdx };
// It can't be 0, because that is the value of kMMX.
constexpr int kNothing = -1;

// Says where one feature bit is found. A row's prerequisite must stand above it in the table,
// because GetUsable goes through the rows just once.
struct Row {
    E::Extension extension;
    Leaf leaf;
    Register in;
    int bit;
    int needs = kNothing; ///< an earlier row, and through it all that this needs
};

// clang-format off
constexpr Row kRows[] = {
    {E::kMMX,             kStandard,   kEdx, 23},
    {E::k3DNowPlus,       kExtended,   kEdx, 30},
    {E::kSSE,             kStandard,   kEdx, 25},
    {E::kSSE2,            kStandard,   kEdx, 26, E::kSSE},
    {E::kSSE3,            kStandard,   kEcx,  0, E::kSSE2},
    {E::kSSSE3,           kStandard,   kEcx,  9, E::kSSE3},
    {E::kSSE4A,           kExtended,   kEcx,  6, E::kSSE3},
    {E::kSSE41,           kStandard,   kEcx, 19, E::kSSSE3},
    {E::kSSE42,           kStandard,   kEcx, 20, E::kSSE41},
    {E::kAVX,             kStandard,   kEcx, 28, E::kSSE2},
    {E::kXOP,             kExtended,   kEcx, 11, E::kAVX},
    {E::kFMA4,            kExtended,   kEcx, 16, E::kAVX},
    {E::kF16C,            kStandard,   kEcx, 29, E::kAVX},
    {E::kFMA,             kStandard,   kEcx, 12, E::kAVX},
    {E::kAVX2,            kStructured, kEbx,  5, E::kAVX},
    {E::kAVX512F,         kStructured, kEbx, 16, E::kAVX2},
    {E::kAVX512CD,        kStructured, kEbx, 28, E::kAVX512F},
    {E::kAVX512DQ,        kStructured, kEbx, 17, E::kAVX512CD},
    {E::kAVX512VL,        kStructured, kEbx, 31, E::kAVX512DQ},
    {E::kAVX512BW,        kStructured, kEbx, 30, E::kAVX512VL},
    {E::kAVX512IFMA,      kStructured, kEbx, 21, E::kAVX512BW},
    {E::kAVX512VBMI,      kStructured, kEcx,  1, E::kAVX512IFMA},
    {E::kAVX512VBMI2,     kStructured, kEcx,  6, E::kAVX512VBMI},
    {E::kAVX512VNNI,      kStructured, kEcx, 11, E::kAVX512VBMI2},
    {E::kAVX512BITALG,    kStructured, kEcx, 12, E::kAVX512VNNI},
    {E::kAVX512VPOPCNTDQ, kStructured, kEcx, 14, E::kAVX512CD},
    {E::kAVX512ER,        kStructured, kEbx, 27, E::kAVX512CD},
    {E::kAVX512PF,        kStructured, kEbx, 26, E::kAVX512ER},
    {E::kAVX5124FMAPS,    kStructured, kEdx,  3, E::kAVX512PF},
    {E::kAVX5124VNNIW,    kStructured, kEdx,  2, E::kAVX5124FMAPS},
    {E::kUAL,             kExtended,   kEcx,  7},
    {E::kRDTSCP,          kExtended,   kEdx, 27},
    {E::kCLMUL,           kStandard,   kEcx,  1},
    {E::kAES,             kStandard,   kEcx, 25},
    {E::kSHA,             kStructured, kEbx, 29},
    {E::kRDRAND,          kStandard,   kEcx, 30},
    {E::kRDSEED,          kStructured, kEbx, 18},
    {E::kPOPCNT,          kStandard,   kEcx, 23},
    {E::kABM,             kExtended,   kEcx,  5},
    {E::kTBM,             kExtended,   kEcx, 21},
    {E::kBMI,             kStructured, kEbx,  3},
    {E::kBMI2,            kStructured, kEbx,  8, E::kBMI},
    {E::kADX,             kStructured, kEbx, 19},
    {E::kMOVBE,           kStandard,   kEcx, 22},
};
// clang-format on
static_assert(std::size(kRows) == E::kFeatureCount);

class ThisProcessor : public Instructions {
public:
    Registers Cpuid(uint32_t leaf) const override {
        Registers r{};
        // Leaf 7 also takes a subleaf in ECX, so it is set to 0 explicitly.
        __cpuid_count(leaf, 0, r[kEax], r[kEbx], r[kEcx], r[kEdx]);
        return r;
    }

    uint64_t GetSavedState() const override {
        uint32_t low, high;
        // ECX = 0 selects XCR0, which comes back in two halves. The instruction faults unless the
        // system has enabled XSAVE, so callers must check that first.
        asm volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
        return uint64_t(high) << 32 | low;
    }
};

// Sets just the flags whose rows name this leaf and leaves the others alone. For kAVX2 it takes
// bit 5 of EBX from leaf 7. The registers are returned so that the caller can use their other
// fields without asking again.
Registers ReadFlags(E::Flags& flags, const Instructions& processor, Leaf leaf) {
    const Registers registers = processor.Cpuid(leaf);
    for (const Row& row : kRows)
        if (row.leaf == leaf) flags[row.extension] = registers[row.in] >> row.bit & 1;
    return registers;
}

/// Wide registers are of no use unless the operating system saves them when it changes threads.
void DropUnsavedRegisters(E::Flags& flags, const Instructions& processor, const Registers& standard) {
    constexpr uint32_t kSystemUsesXsave = 1 << 27;
    constexpr uint64_t kYmmState = 0x06, kZmmState = 0xE0;

    // When the question can't be asked, the saved state counts as 0 and both flags below are
    // cleared.
    const bool canAsk = flags[E::kAVX] && (standard[kEcx] & kSystemUsesXsave);
    const uint64_t saved = canAsk ? processor.GetSavedState() : 0;
    // All bits of a mask must be set. A state of 0x07 contains 0x06, so AVX stays, but has nothing
    // of 0xE0, so AVX512F goes. Features built on these keep their reported flags until GetUsable
    // drops them.
    if ((saved & kYmmState) != kYmmState) flags[E::kAVX] = false;
    if ((saved & kZmmState) != kZmmState) flags[E::kAVX512F] = false;
}

} // namespace

E::Flags GetUsable(const E::Flags& reported) {
    E::Flags usable = reported;
    // A cleared flag carries down the table in this one pass: without AVX, AVX2 goes, then
    // AVX512F, then AVX512CD and those after it.
    for (const Row& row : kRows)
        if (row.needs != kNothing && !usable[row.needs]) usable[row.extension] = false;
    return usable;
}

Description Describe(const Instructions& processor) {
    Description description;
    const Registers basic = processor.Cpuid(kVendor);
    // The vendor text lies in EBX, EDX, ECX, in that order. Its 12 bytes leave the last of the 13
    // characters zero, which ends the text.
    const uint32_t vendor[] = {basic[kEbx], basic[kEdx], basic[kEcx]};
    std::memcpy(description.vendor.data(), vendor, sizeof vendor);
    if (basic[kEax] < kStandard) return description;

    const Registers standard = ReadFlags(description.reported, processor, kStandard);
    description.signature = standard[kEax];
    if (basic[kEax] >= kStructured) ReadFlags(description.reported, processor, kStructured);
    // This must follow the reading of leaf 7, which would otherwise set AVX512F again.
    DropUnsavedRegisters(description.reported, processor, standard);

    const uint32_t highestExtended = processor.Cpuid(kHighestExtended)[kEax];
    if (highestExtended != kHighestExtended) ReadFlags(description.reported, processor, kExtended);
    // Each leaf gives 16 characters: 0x80000003 fills those from offset 16. Three leaves fill 48
    // of 49, and the last stays zero. The brand stays empty if the processor doesn't reach the
    // third leaf.
    for (uint32_t leaf = kFirstBrand; leaf <= kLastBrand && highestExtended >= kLastBrand; ++leaf)
        std::memcpy(&description.brand[(leaf - kFirstBrand) * sizeof(Registers)], processor.Cpuid(leaf).data(),
                    sizeof(Registers));
    return description;
}

const Description& GetDescription() {
    static const Description description = Describe(ThisProcessor());
    return description;
}

bool Has(E::Extension extension) {
    // This can be false for a feature that the description reports, because prerequisites count
    // here.
    static const E::Flags usable = GetUsable(GetDescription().reported);
    return usable[extension];
}

} // namespace zelcore::processor
