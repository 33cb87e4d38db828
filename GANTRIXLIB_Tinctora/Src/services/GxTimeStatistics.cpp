/*
 * Keeps the latest durations in a ring of fixed capacity, in nanoseconds, and derives the minimum,
 * average and maximum from the samples held. The report writes these figures and each sample as
 * milliseconds to a text file.
 */
#include "services/GxTimeStatistics.h"

#include "foundation/GxTime.h"

#include <algorithm>
#include <numeric>

namespace {

CGxString FormatMs(double milliseconds) {
    constexpr unsigned kDecimals = 15;
    return CGxString(milliseconds, kDecimals, false, true);
}

} // namespace

// At least one slot, because AddSample writes before it checks for the end.
CGxTimeStatistics::CGxTimeStatistics(const CGxString& name, uint32_t capacity)
    : mName(name), mSamples(std::max(capacity, 1u)) {}

void CGxTimeStatistics::AddSample(uint64_t nanoseconds) {
    mSamples[mNext++] = nanoseconds;
    // Must come before the wrap, while mNext still equals the number of slots filled. With
    // capacity 3 the fourth sample overwrites slot 0 and the count stays 3.
    mCount = std::max(mCount, mNext);
    if (mNext == mSamples.size()) mNext = 0;
}

void CGxTimeStatistics::AddSample(double seconds) {
    const double nanoseconds = seconds > 0 ? seconds * kPerSecond : 0;
    // Converting a double of 2^64 or more would be undefined, so it becomes UINT64_MAX; negative
    // values and NaN have become 0.
    AddSample(nanoseconds < 0x1p64 ? uint64_t(nanoseconds) : UINT64_MAX);
}

uint64_t CGxTimeStatistics::nGetMin() const {
    return mCount ? *std::min_element(mSamples.begin(), mSamples.begin() + mCount) : 0;
}

uint64_t CGxTimeStatistics::nGetMax() const {
    return mCount ? *std::max_element(mSamples.begin(), mSamples.begin() + mCount) : 0;
}

uint64_t CGxTimeStatistics::nGetAverage() const {
    return mCount ? std::accumulate(mSamples.begin(), mSamples.begin() + mCount, uint64_t(0)) / mCount : 0;
}

bool CGxTimeStatistics::bWriteReport(const CGxString& path) const {
    const CGxTime now = CGxTime::tGetCurrentTime();
    CGxString report = mName + "\n" + now.sGetLocaleDate() + "\n" + now.sGetLocaleTime() + "\n";
    report += "\nAll values in milliseconds\n";
    report += "Min:     " + FormatMs(fGetMinMs()) + "\n";
    report += "Ave:     " + FormatMs(fGetAverageMs()) + "\n";
    report += "Max:     " + FormatMs(fGetMaxMs()) + "\n";
    report += "Samples: " + CGxString(mCount) + "\n";
    report += "\n<---BEGIN SAMPLES--->\n";
    // Slots are written in storage order, which is no longer order of arrival once the ring has
    // wrapped.
    for (uint32_t slot = 0; slot < mCount; ++slot) report += FormatMs(fGetSampleMs(slot)) + "ms\n";
    report += "<---END SAMPLES--->\n";
    return report.bWriteFile(path, false);
}
