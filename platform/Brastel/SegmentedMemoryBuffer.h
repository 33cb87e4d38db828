#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "zelcore/Memory.h"

/** The compressed bytes of one long GOP: edit units one after another, each in one piece.
 *
 *  The reader asks for room unit by unit with Allocate and fixes the length at the end; the decoder reads
 *  afterwards. Nothing is ever moved or copied. No lock: writing and reading follow each other. */
class SegmentedMemoryBuffer {
public:
    /// With a block size of 0 every unit gets a segment of its own size until SetBlockSize.
    explicit SegmentedMemoryBuffer(int32_t blockSize);

    /// Smallest size of a new segment, in bytes. Ignored when not positive.
    void SetBlockSize(int32_t blockSize);

    /// `size` writable bytes in one piece, which count as one unit; null when memory is short, or
    /// the buffer would hold more than 2 GiB.
    uint8_t* Allocate(int32_t size);

    /// Undoes the last Allocate that succeeded, for a unit whose bytes couldn't be read.
    void TakeBackLast();

    /// Fixes the total length of valid data; a negative value frees it again.
    void SetLength(int32_t length) { mLength = length; }

    /// The fixed length, else the sum of the segments up to the first empty one.
    int32_t GetLength() const;

    /// The byte at `offset` and how many valid bytes follow in one piece; null and 0 outside the data.
    const uint8_t* GetPointerAtOffset(int32_t offset, uint32_t& available) const;

    /// Appends whole blocks, each as one segment and one unit.
    void AppendSegments(const std::vector<std::shared_ptr<zelcore::allocator::RecycledMemory>>& blocks);

    /// The bytes of each unit, in stream order.
    std::vector<std::span<const uint8_t>> GetUnits() const;

private:
    struct Segment {
        uint32_t mUsed = 0;
        std::shared_ptr<zelcore::allocator::RecycledMemory> mMemory;
    };

    int64_t CountBytes() const;

    int32_t mBlockSize = 0;
    int32_t mCurrentSegment = -1;
    int32_t mLength = -1;
    std::vector<Segment> mSegments;
    std::vector<int32_t> mUnitSizes;
};
