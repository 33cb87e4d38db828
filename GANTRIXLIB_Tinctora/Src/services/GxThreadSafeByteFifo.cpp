/*
 * Queues bytes at the back of mBytes and consumes them from the front by moving the offset
 * mDiscarded. Reads take positions relative to the first byte still held, and give 0 when the
 * number would run past the end.
 */
#include "services/GxThreadSafeByteFifo.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

CGxThreadSafeByteFifo::~CGxThreadSafeByteFifo() { const CGxScopedLock waitForLastUser(oLock); }

void CGxThreadSafeByteFifo::Push(const uint8_t* bytes, uint32_t count) {
    if (count > UINT32_MAX - nGetCount()) throw std::bad_alloc();
    mBytes.insert(mBytes.end(), bytes, bytes + count);
    bNewData = true;
}

// Asking for more than is held empties the queue. With 10 bytes, Discard(4) just moves the offset;
// Discard(1) then makes it 5 with 5 left, so the front is erased.
void CGxThreadSafeByteFifo::Discard(uint32_t count) {
    mDiscarded += std::min(count, nGetCount());
    // Moving the rest only when it is the smaller part keeps a consumer of single bytes linear.
    if (mDiscarded >= nGetCount()) mBytes.erase(mBytes.begin(), mBytes.begin() + std::exchange(mDiscarded, 0));
}

template <class Number>
Number CGxThreadSafeByteFifo::nGet(uint32_t position) const {
    Number number = 0;
    if (position + sizeof number <= nGetCount()) std::memcpy(&number, &mBytes[mDiscarded + position], sizeof number);
    return number;
}

uint8_t CGxThreadSafeByteFifo::nGetByte(uint32_t position) const { return nGet<uint8_t>(position); }

uint16_t CGxThreadSafeByteFifo::nGetU16(uint32_t position) const { return nGet<uint16_t>(position); }

uint32_t CGxThreadSafeByteFifo::nGetU32(uint32_t position) const { return nGet<uint32_t>(position); }
