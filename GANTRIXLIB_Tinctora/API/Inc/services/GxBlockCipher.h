#pragma once

#include <cstdint>

/** A cipher that works on whole blocks. All sizes are in bytes. */
class CGxBlockCipher {
public:
    static constexpr uint32_t kEncipher = 0;
    static constexpr uint32_t kDecipher = 1;

    virtual uint32_t nGetBlockSize() const { return 1; }
    virtual uint32_t nGetMinKeySize() const = 0;
    virtual uint32_t nGetDefaultKeySize() const = 0;
    virtual uint32_t nGetMaxKeySize() const = 0;
    virtual uint32_t nGetKeySizeStep() const { return 1; }
    /** False, and nothing changes, for a key size that the cipher does not have. */
    virtual bool bSetKey(uint32_t direction, const void* key, uint32_t keySize) = 0;
    /** Each block on its own (ECB), or chained (CBC) when `vector` points to one block. The destination may be the
     *  source, or begin before it. False, and nothing is written, without a key or for a part of a block. */
    virtual bool bProcess(uint8_t* destination, const uint8_t* vector, const uint8_t* source, uint32_t size) = 0;

protected:
    ~CGxBlockCipher() = default;
};
