#pragma once

#include "ArriMxf/ArriMxf.h"
#include "mxf/DataSources.h"

#include <algorithm>

namespace ArriMxf {

/// How many of the numbers 0, 1, 2... pass the test, when none passes behind the first that fails.
template <class Test>
uint64_t CountWhile(Test passes) {
    constexpr uint64_t kMost = uint64_t{1} << 60;
    uint64_t low = 0, high = 1;
    while (high < kMost && passes(high - 1)) {
        low = high;
        high *= 2;
    }
    while (high - low > 1) {
        const uint64_t middle = low + (high - low) / 2;
        (passes(middle - 1) ? low : high) = middle;
    }
    return low;
}

/// Reads until there are `count` bytes or the file ends, and answers how many. Throws IOError.
uint64_t ReadAt(const arrimxf_callbacks_t& callbacks, uint64_t offset, void* bytes, uint64_t count);

/// The caller's file, as long as it is now.
class CallbackSource final : public MSDK::Pro::DataIO::RandomAccessDataSource {
public:
    explicit CallbackSource(const arrimxf_callbacks_t& callbacks);

    uint64_t absoluteOffset() const override { return mPosition; }
    bool endOfStream() const override { return mPosition == mSize; }
    uint64_t read(void* buffer, uint64_t size) override;
    uint64_t skip(uint64_t size) override;
    uint64_t remaining() const override { return mSize - mPosition; }
    void discard() override { mPosition = mSize; }
    uint64_t seek(uint64_t offset) override { return mPosition = std::min(offset, mSize); }

private:
    const arrimxf_callbacks_t mCallbacks;
    const uint64_t mSize;
    uint64_t mPosition = 0;
};

} // namespace ArriMxf
