#pragma once

#include "services/GxGUID.h"

#include <functional>

class CGxRandomNumberGenerator;
namespace Tinctora {
class CGxGlobalSettings;
}

/// Makes time-based identifiers, no two alike. One thread uses it at a time.
class CGxGUIDGenerator {
public:
    /// Answers the time in units of 100 ns since 1582-10-15.
    using Clock = std::function<uint64_t()>;

    /** The node is `adapterAddress` ("00:1A:2B:3C:4D:5E", or empty), else the one in the user settings, else random.
     *  It is put into the settings, which are saved when that changed them. */
    CGxGUIDGenerator(CGxString adapterAddress, Tinctora::CGxGlobalSettings& settings, CGxRandomNumberGenerator& random,
                     Clock clock);

    SGxGUID Next();

private:
    uint64_t nTakeTime();

    Clock mClock;
    uint64_t mNode = 0; ///< six bytes, the first one lowest
    uint16_t mClockSequence = 0;
    uint32_t mCountAtLastTime = 0;
    uint64_t mLastTime = 0;
};
