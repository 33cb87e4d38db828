#include "services/GxGUIDGenerator.h"

#include "services/GxGlobalSettings.h"
#include "services/GxRandomNumberGenerator.h"

#include <cstring>
#include <thread>

namespace {

constexpr char kNodeKey[] = "System.GUID.NodeID";
constexpr unsigned kNodeSize = 6;
constexpr uint64_t kNodeMask = (uint64_t{1} << 8 * kNodeSize) - 1;
constexpr uint16_t kClockSequenceMask = 0x3FFF;
/// With more, the clock sequence would come round within one tick.
constexpr uint32_t kMostPerTick = 16382;
constexpr uint16_t kVersion1 = 0x1000;
constexpr uint8_t kVariant = 0x80;

} // namespace

CGxGUIDGenerator::CGxGUIDGenerator(CGxString adapterAddress, Tinctora::CGxGlobalSettings& settings,
                                   CGxRandomNumberGenerator& random, Clock clock)
    : mClock(std::move(clock)) {
    CGxStorage& userSettings = *settings.poGetUserSettings();
    const uint64_t storedNode = userSettings.nGetUInt64(kNodeKey, 0);

    adapterAddress.RemoveChars(":");
    adapterAddress.bGetBinary(&mNode, kNodeSize);
    if (mNode == 0) mNode = storedNode & kNodeMask;
    if (mNode == 0) random.bGenerate(&mNode, kNodeSize);
    userSettings.SetUInt64(kNodeKey, mNode);
    if (mNode != storedNode) settings.bSaveUserSettings();

    random.bGenerate(&mClockSequence, sizeof mClockSequence);
    mClockSequence &= kClockSequenceMask;
}

uint64_t CGxGUIDGenerator::nTakeTime() {
    uint64_t time = mClock();
    for (; time == mLastTime && mCountAtLastTime >= kMostPerTick; time = mClock()) std::this_thread::yield();

    if (time == mLastTime)
        mClockSequence = (mClockSequence + 1) & kClockSequenceMask;
    else
        mCountAtLastTime = 0;
    ++mCountAtLastTime;
    return mLastTime = time;
}

SGxGUID CGxGUIDGenerator::Next() {
    const uint64_t time = nTakeTime();
    SGxGUID value{static_cast<uint32_t>(time),
                  static_cast<uint16_t>(time >> 32),
                  static_cast<uint16_t>(time >> 48 | kVersion1),
                  {static_cast<uint8_t>(mClockSequence >> 8 | kVariant), static_cast<uint8_t>(mClockSequence)}};
    std::memcpy(&value.Data4[2], &mNode, kNodeSize);
    return value;
}
