#pragma once

#include "services/GxBlockCipher.h"

#include <array>

/** The Advanced Encryption Standard (FIPS-197), with keys of 16, 24 or 32 bytes. */
class CGxRijndaelBlockCipher : public CGxBlockCipher {
public:
    static constexpr uint32_t kBlockSize = 16;

    uint32_t nGetBlockSize() const override { return kBlockSize; }
    uint32_t nGetMinKeySize() const override { return 16; }
    uint32_t nGetDefaultKeySize() const override { return 16; }
    uint32_t nGetMaxKeySize() const override { return 32; }
    uint32_t nGetKeySizeStep() const override { return 8; }
    bool bSetKey(uint32_t direction, const void* key, uint32_t keySize) override;
    bool bProcess(uint8_t* destination, const uint8_t* vector, const uint8_t* source, uint32_t size) override;
    virtual ~CGxRijndaelBlockCipher() = default;

private:
    static constexpr uint32_t kMostRounds = 14;

    uint32_t mDirection = kEncipher;
    uint32_t mRounds = 0; ///< 0 until a key is set
    std::array<uint32_t, 4 * (kMostRounds + 1)> mSchedule{};
};
