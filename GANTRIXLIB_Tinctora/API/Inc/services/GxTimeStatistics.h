#pragma once

#include "foundation/GxString.h"

#include <cstdint>
#include <vector>

/// The last so many durations of some work, in a ring. One thread uses it at a time; adding allocates nothing.
class CGxTimeStatistics {
public:
    /// A capacity of 0 counts as 1.
    CGxTimeStatistics(const CGxString& name, uint32_t capacity);
    virtual ~CGxTimeStatistics() = default;

    void AddSample(uint64_t nanoseconds);
    /// What is negative or no number counts as 0.
    void AddSample(double seconds);

    bool bHasSamples() const { return mCount > 0; }
    uint32_t nGetCount() const { return mCount; }

    /// In nanoseconds. Like the others, 0 without samples.
    uint64_t nGetMin() const;
    uint64_t nGetMax() const;
    uint64_t nGetAverage() const;

    double fGetMinMs() const { return double(nGetMin()) / kPerMs; }
    double fGetMaxMs() const { return double(nGetMax()) / kPerMs; }
    double fGetAverageMs() const { return double(nGetAverage()) / kPerMs; }
    double fGetMinSeconds() const { return double(nGetMin()) / kPerSecond; }
    double fGetMaxSeconds() const { return double(nGetMax()) / kPerSecond; }
    double fGetAverageSeconds() const { return double(nGetAverage()) / kPerSecond; }

    /// By slot of the ring, which is not the order of time once it has wrapped. 0 behind the count.
    double fGetSampleMs(uint32_t slot) const { return slot < mCount ? double(mSamples[slot]) / kPerMs : 0.0; }

    /// Writes name, date, extremes, average and all samples as a text file.
    bool bWriteReport(const CGxString& path) const;

private:
    static constexpr double kPerMs = 1e6, kPerSecond = 1e9;

    CGxString mName;
    std::vector<uint64_t> mSamples;
    uint32_t mCount = 0;
    uint32_t mNext = 0;
};
