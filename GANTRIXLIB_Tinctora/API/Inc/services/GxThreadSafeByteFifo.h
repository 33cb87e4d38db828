#pragma once

#include "foundation/GxMutex.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

/// Bytes on their way from one thread to another; byte 0 is the oldest. The caller holds `oLock` around every
/// operation.
class CGxThreadSafeByteFifo {
public:
    virtual ~CGxThreadSafeByteFifo();

    /// Throws std::bad_alloc, and changes nothing, when memory or the 32 bits of the count run out.
    void Push(const uint8_t* bytes, uint32_t count);

    /// Removes the oldest `count` bytes, or as many as there are.
    void Discard(uint32_t count);

    uint32_t nGetCount() const { return uint32_t(mBytes.size() - mDiscarded); }

    /// In the byte order of this machine. 0 unless all their bytes are there.
    uint8_t nGetByte(uint32_t position) const;
    uint16_t nGetU16(uint32_t position) const;
    uint32_t nGetU32(uint32_t position) const;

    CGxMutex oLock;
    std::atomic<bool> bNewData = false; ///< set by every `Push`; clearing it is up to the consumer

private:
    template <class Number>
    Number nGet(uint32_t position) const;

    std::vector<uint8_t> mBytes;
    size_t mDiscarded = 0; ///< how many at the front of `mBytes` no longer count
};
