#pragma once

#include <cstdint>
#include <memory>

/** A source of random bytes. One thread uses it at a time. */
class CGxRandomNumberGenerator {
public:
    virtual ~CGxRandomNumberGenerator() = default;

    virtual bool bIsReady() const { return true; }
    virtual bool bGenerate(void* buffer, uint32_t size) = 0;
    /** `size` bytes in a buffer of the generator's own, valid until the next call. Null on failure. */
    virtual uint8_t* pbGenerate(uint32_t size);

private:
    std::unique_ptr<uint8_t[]> mBuffer;
    uint32_t mBufferSize = 0;
};
