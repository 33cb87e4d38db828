#pragma once

#include "foundation/GxString.h"

#include <cstdint>

/// A checksum over bytes, however they are split among the calls. A new one is reset. Only the hex text allocates.
class CGxCheckSum {
public:
    virtual void Reset() = 0;
    virtual void Update(const void* pData, unsigned nSize) = 0;
    /// Four bytes, the lowest first.
    virtual void UpdateUInt32(uint32_t nValue) = 0;
    virtual void UpdateByte(uint8_t nValue) = 0;
    /// The bytes of the checksum, and how many they are.
    virtual unsigned nGetSize() const = 0;
    virtual const uint8_t* pGetData() = 0;
    /// Those bytes in their order, two upper-case digits each.
    virtual CGxString sGetHexString();

protected:
    ~CGxCheckSum() = default;
};
