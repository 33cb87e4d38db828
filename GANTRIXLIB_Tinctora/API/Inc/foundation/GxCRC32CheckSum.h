#pragma once

#include "foundation/GxAscii.h"
#include "foundation/GxCheckSum.h"

#include <cstdint>
#include <string_view>
#include <type_traits>

/// The reflected CRC-32 without its final inversion. Its four bytes are the register, the lowest first.
class CGxCRC32CheckSum final : public CGxCheckSum {
public:
    static constexpr uint32_t kStart = 0xFFFFFFFF;
    static constexpr uint32_t kPolynomial = 0xEDB88320;

    void Reset() override { mRegister = kStart; }
    void Update(const void* pData, unsigned nSize) override;
    void UpdateUInt32(uint32_t nValue) override;
    void UpdateByte(uint8_t nValue) override;
    unsigned nGetSize() const override { return sizeof mRegister; }
    const uint8_t* pGetData() override { return reinterpret_cast<const uint8_t*>(&mRegister); }

    /// The register as a number.
    uint32_t nGetValue() const { return mRegister; }

    /// The register after one more byte, bit by bit: for constants and for making the tables.
    static constexpr uint32_t nStep(uint32_t nRegister, uint8_t nByte) {
        nRegister ^= nByte;
        for (int bit = 0; bit < 8; ++bit) nRegister = nRegister >> 1 ^ (nRegister & 1 ? kPolynomial : 0);
        return nRegister;
    }
    /// The register after a reset and `text`, in upper case when case is ignored.
    static uint32_t nHash(std::string_view text, bool bIgnoreCase);

private:
    uint32_t mRegister = kStart;
};

/// The hash of a name in either case, also for a constant: `switch (nGxHashName(tag)) { case nGxHashName("Gain"): `.
/// Different names can have one hash.
constexpr uint32_t nGxHashName(std::string_view name) {
    if (!std::is_constant_evaluated()) return CGxCRC32CheckSum::nHash(name, true);
    uint32_t nRegister = CGxCRC32CheckSum::kStart;
    for (const char c : name) nRegister = CGxCRC32CheckSum::nStep(nRegister, GxToUpper(c));
    return nRegister;
}

/// The hash of a key whose case counts.
inline uint32_t nGxHashBytes(std::string_view bytes) { return CGxCRC32CheckSum::nHash(bytes, false); }
