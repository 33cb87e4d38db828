/*
 * Hands out room for units from a list of memory segments and finds the bytes again by their
 * offset in the whole. An offset counts the used bytes of the segments in list order, so unused
 * room at a segment's end takes up no offsets. The unit sizes are kept beside the segments and add
 * up to the same total, which is how GetUnits finds where each unit starts. New units go only into
 * the last segment.
 */
#include "Brastel/SegmentedMemoryBuffer.h"

#include <algorithm>
#include <limits>
#include <new>
#include <numeric>

namespace {

/// The list of segments grows by this many: a GOP needs few, and there are many buffers.
constexpr size_t kSegmentRoom = 10;

} // namespace

SegmentedMemoryBuffer::SegmentedMemoryBuffer(int32_t blockSize) { SetBlockSize(blockSize); }

void SegmentedMemoryBuffer::SetBlockSize(int32_t blockSize) {
    if (blockSize <= 0) return;
    if (mSegments.empty()) mSegments.reserve(kSegmentRoom);
    mBlockSize = blockSize;
}

uint8_t* SegmentedMemoryBuffer::Allocate(int32_t size) {
    // Offsets have 32 bits: what lies beyond could never be read.
    if (size < 0 || size > std::numeric_limits<int32_t>::max() - CountBytes()) return nullptr;

    if (mCurrentSegment >= 0) {
        Segment& segment = mSegments[mCurrentSegment];
        // A segment left by a failed allocation has no memory and is passed over. With 1000 bytes
        // of memory and 700 used, a unit of 300 still fits; one of 301 opens a new segment.
        if (segment.mMemory && segment.mMemory->GetData() &&
            uint64_t{segment.mUsed} + size <= segment.mMemory->GetSize()) {
            uint8_t* unit = segment.mMemory->GetData() + segment.mUsed;
            segment.mUsed += size;
            mUnitSizes.push_back(size);
            return unit;
        }
    }

    ++mCurrentSegment;
    if (mSegments.size() == mSegments.capacity()) mSegments.reserve(mSegments.capacity() + kSegmentRoom);
    Segment& segment = mSegments.emplace_back();
    try {
        // A unit larger than the block size gets a segment of its own size, since it may not be
        // split.
        segment.mMemory = zelcore::allocator::RecycledMemory::Create(std::max(size, mBlockSize));
    } catch (const std::bad_alloc&) {
        // The new segment stays in the list with 0 bytes used. It shifts no offsets, and no unit
        // is recorded for it.
        return nullptr;
    }
    if (!segment.mMemory->GetData()) return nullptr;
    segment.mUsed = size;
    mUnitSizes.push_back(size);
    return segment.mMemory->GetData();
}

void SegmentedMemoryBuffer::TakeBackLast() {
    if (mUnitSizes.empty()) return;
    // Failed allocations leave empty segments behind the unit.
    while (mUnitSizes.back() > 0 && mSegments.back().mUsed == 0) mSegments.pop_back();
    // A unit never spans two segments, so its bytes are the last ones used here: with units of 300
    // and 200, 500 goes back to 300.
    mSegments.back().mUsed -= mUnitSizes.back();
    mUnitSizes.pop_back();
    // An empty segment between others would end the data early.
    if (mSegments.back().mUsed == 0) mSegments.pop_back();
    mCurrentSegment = static_cast<int32_t>(mSegments.size()) - 1;
}

void SegmentedMemoryBuffer::AppendSegments(
    const std::vector<std::shared_ptr<zelcore::allocator::RecycledMemory>>& blocks) {
    for (const auto& block : blocks) {
        const uint32_t used = block && block->GetData() ? static_cast<uint32_t>(block->GetSize()) : 0;
        // The whole block counts as used, so a later unit can't be written into it. A block
        // without memory becomes a unit of 0 bytes, which keeps units and blocks in step.
        mSegments.push_back({used, block});
        mUnitSizes.push_back(static_cast<int32_t>(used));
    }
    // What is allocated next comes behind them.
    mCurrentSegment = static_cast<int32_t>(mSegments.size()) - 1;
}

int64_t SegmentedMemoryBuffer::CountBytes() const {
    return std::accumulate(mSegments.begin(), mSegments.end(), int64_t{0},
                           [](int64_t sum, const Segment& segment) { return sum + segment.mUsed; });
}

int32_t SegmentedMemoryBuffer::GetLength() const {
    if (mLength >= 0) return mLength;
    int32_t length = 0;
    for (const Segment& segment : mSegments) {
        if (segment.mUsed == 0) break;
        length += static_cast<int32_t>(segment.mUsed);
    }
    return length;
}

const uint8_t* SegmentedMemoryBuffer::GetPointerAtOffset(int32_t offset, uint32_t& available) const {
    available = 0;
    if (offset < 0 || (mLength >= 0 && offset >= mLength)) return nullptr;
    // With segments of 1000 and 600 bytes, offset 1200 leaves 200 in the second one, with 400
    // available; a fixed length of 1500 cuts that to 300.
    uint32_t inSegment = offset;
    for (const Segment& segment : mSegments) {
        if (inSegment >= segment.mUsed) {
            inSegment -= segment.mUsed;
            continue;
        }
        if (!segment.mMemory || !segment.mMemory->GetData()) return nullptr;
        available = segment.mUsed - inSegment;
        if (mLength >= 0) available = std::min<uint32_t>(available, mLength - offset);
        return segment.mMemory->GetData() + inSegment;
    }
    return nullptr;
}

std::vector<std::span<const uint8_t>> SegmentedMemoryBuffer::GetUnits() const {
    std::vector<std::span<const uint8_t>> units;
    int32_t offset = 0;
    for (const int32_t size : mUnitSizes) {
        uint32_t available = 0;
        const uint8_t* data = GetPointerAtOffset(offset, available);
        // What is available may reach into the units behind, hence the limit to the unit's size. A
        // unit beyond the fixed length gives an empty span, so the result keeps one entry per
        // unit.
        units.emplace_back(data, std::min<size_t>(available, size));
        offset += size;
    }
    return units;
}
