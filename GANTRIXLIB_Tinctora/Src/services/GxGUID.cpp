#include "services/GxGUID.h"

#include "services/GxDefaultRNG.h"
#include "services/GxGUIDGenerator.h"
#include "services/GxGlobalSettings.h"
#include "services/GxMacAddresses.h"

#include <chrono>
#include <cstdio>
#include <mutex>

namespace {

uint64_t ReadSystemClock() {
    using namespace std::chrono;
    using Ticks = duration<int64_t, std::ratio<1, 10'000'000>>;
    constexpr sys_days kGregorianStart = year(1582) / October / 15;
    return static_cast<uint64_t>((time_point_cast<Ticks>(system_clock::now()) - kGregorianStart).count());
}

CGxGUIDGenerator MakeGenerator() {
    CGxDefaultRNG random;
    const CGxMacAddresses adapters;
    return {adapters.nGetCount() != 0 ? *adapters.psGetAddress(0) : CGxString(),
            *Tinctora::CGxGlobalSettings::poGetInstance(), random, ReadSystemClock};
}

} // namespace

CGxGUID::CGxGUID(const SGxGUID& value) : mValue(value) {
    const auto& bytes = value.Data4;
    mText.Format("%8.8x-%4.4x-%4.4x-%2.2x%2.2x-%2.2x%2.2x%2.2x%2.2x%2.2x%2.2x", value.Data1, value.Data2, value.Data3,
                 bytes[0], bytes[1], bytes[2], bytes[3], bytes[4], bytes[5], bytes[6], bytes[7]);
}

void CGxGUID::Generate() {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    static CGxGUIDGenerator generator = MakeGenerator();
    *this = CGxGUID(generator.Next());
}

bool CGxGUID::bParse(const CGxString& text) {
    constexpr int kFieldCount = 11;
    SGxGUID read;
    uint8_t* bytes = read.Data4.data();
    if (std::sscanf(text.pcGetText(), "%8x-%4hx-%4hx-%2hhx%2hhx-%2hhx%2hhx%2hhx%2hhx%2hhx%2hhx", &read.Data1,
                    &read.Data2, &read.Data3, &bytes[0], &bytes[1], &bytes[2], &bytes[3], &bytes[4], &bytes[5],
                    &bytes[6], &bytes[7]) != kFieldCount)
        return false;
    mValue = read;
    mText = text;
    return true;
}
