#pragma once

#include <bit>
#include <cstdint>
#include <initializer_list>

/// Frames that follow each other, in the order in which they are played. They are counted and never listed, because a
/// damaged file claims any number of them.
class PlayOrder {
public:
    /// Backwards when the first frame is the larger one. The disorder is always the same, so that runs can be compared.
    PlayOrder(int64_t first, int64_t last, bool isDisordered)
        : mFirst(first),
          mStep(first <= last ? 1 : -1),
          mCount((last - first) * mStep + 1),
          mIsDisordered(isDisordered) {}

    uint64_t size() const { return mCount; }
    int64_t operator[](uint64_t i) const {
        return mFirst + mStep * static_cast<int64_t>(mIsDisordered ? Displace(i) : i);
    }
    bool IsBackwards() const { return mStep < 0 && !mIsDisordered; }

private:
    /// Each step gives another number for each number of so many bits. Those beyond the count take further rounds.
    uint64_t Displace(uint64_t i) const {
        const int bits = std::bit_width(mCount - 1);
        const uint64_t mask = (uint64_t{1} << bits) - 1;
        do {
            for (const uint64_t factor : {0x9E3779B97F4A7C15u, 0xBF58476D1CE4E5B9u, 0x94D049BB133111EBu}) {
                i = (i * factor + (factor >> 32)) & mask;
                i ^= i >> (bits / 2 + 1);
            }
        } while (i >= mCount);
        return i;
    }

    int64_t mFirst, mStep;
    uint64_t mCount;
    bool mIsDisordered;
};
