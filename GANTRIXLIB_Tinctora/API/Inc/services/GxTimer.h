#pragma once

#include "foundation/GxMutex.h"

#include <cstdint>

/// A clock that never jumps. Any thread may read it.
class CGxTimer {
public:
    /// Nanoseconds since some moment in the past, in whole microseconds.
    virtual int64_t nGetTime();
    virtual ~CGxTimer() = default;
};

/// A clock that can be set, and whose readings rise strictly all the same. Any thread may use it.
class CGxCorrectableTimer : public CGxTimer {
public:
    /// The corrected clock, or one nanosecond more than the last reading while that is later.
    int64_t nGetTime() override;

    /// Corrects the clock so that it shows `nanoseconds` now.
    void SetTime(uint64_t nanoseconds);

    /// What is added to the plain clock; a negative amount in two's complement.
    void SetOffset(uint64_t nanoseconds);

    /// Forgets the last reading, so that the next may be earlier.
    void Reset();

    /// Whether the corrected clock has passed the last reading.
    bool bIsAhead();

private:
    uint64_t nGetCorrectedTime();

    CGxMutex mMutex;
    uint64_t mOffset = 0;
    uint64_t mLast = 0;
};

/// The clocks of the process. They are never destroyed.
CGxTimer* poGxGetGlobalTimer();
CGxCorrectableTimer* poGxGetCorrectableTimer();
