#pragma once

#include "foundation/GxCheckSum.h"

#include <cstdint>

/** Sixteen bytes that tell contents apart: MD5's block function chained over the input, the last block filled with
 *  zeros. No end marker and no length follow, so this is not the MD5 digest, and zeros at the end may not show. */
class CGxMD5CheckSum final : public CGxCheckSum {
public:
    CGxMD5CheckSum() { Reset(); }

    void Reset() override;
    void Update(const void* pData, unsigned nSize) override;
    void UpdateUInt32(uint32_t nValue) override;
    void UpdateByte(uint8_t nValue) override;
    unsigned nGetSize() const override { return sizeof mState; }
    /// Closes the pending block: later bytes start a new one.
    const uint8_t* pGetData() override;
    /// Adds one block of sixteen words into the state.
    virtual void Transform(const uint32_t* pBlock);

private:
    void ClosePendingBlock();

    uint32_t mState[4];
    uint32_t mBlock[16]; ///< zero behind the pending bytes
    unsigned mPending;
};
