/*
 * Checks how a SegmentedMemoryBuffer lays units out in segments while one run of offsets covers
 * them all. Space left unused at the end of a segment has no offsets, so the length is the sum of
 * the units. The helper Available asks how many bytes follow an offset in one piece, which shows
 * where segments end.
 */
#include "Brastel/SegmentedMemoryBuffer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

namespace SegmentedMemoryBufferTest {
namespace {

constexpr int32_t kMiB = 1 << 20;

uint32_t Available(const SegmentedMemoryBuffer& buffer, int32_t offset) {
    uint32_t available = 0;
    const uint8_t* data = buffer.GetPointerAtOffset(offset, available);
    EXPECT_EQ(data != nullptr, available > 0);
    return available;
}

} // namespace

TEST(SegmentedMemoryBuffer, UnitsStayInOnePiece) {
    SegmentedMemoryBuffer buffer(0);
    EXPECT_EQ(buffer.GetLength(), 0);
    EXPECT_EQ(Available(buffer, 0), 0u);

    buffer.SetBlockSize(16 * kMiB);
    // With blocks of 16 MiB the second unit does not fit into the 6 MiB left by the first and
    // opens a new segment; the fourth fills its segment exactly, so the last opens another.
    for (const int32_t size : {10 * kMiB, 10 * kMiB, 6 * kMiB, 20 * kMiB, 1000}) {
        uint8_t* unit = buffer.Allocate(size);
        ASSERT_NE(unit, nullptr);
        std::memset(unit, size >> 20, size);
    }
    // The third unit fits behind the second, the fourth has a segment of its own size.
    const int32_t starts[] = {0, 10 * kMiB, 26 * kMiB, 46 * kMiB};
    const uint32_t lengths[] = {10 * kMiB, 16 * kMiB, 20 * kMiB, 1000};
    for (int i = 0; i < 4; ++i) EXPECT_EQ(Available(buffer, starts[i]), lengths[i]) << i;

    uint32_t available = 0;
    EXPECT_EQ(*buffer.GetPointerAtOffset(20 * kMiB - 1, available), 10);
    EXPECT_EQ(*buffer.GetPointerAtOffset(20 * kMiB, available), 6);
    EXPECT_EQ(buffer.GetLength(), 46 * kMiB + 1000);
}

TEST(SegmentedMemoryBuffer, FixedLengthCutsTheData) {
    SegmentedMemoryBuffer buffer(0);
    buffer.Allocate(150);
    buffer.SetLength(100);
    EXPECT_EQ(buffer.GetLength(), 100);
    EXPECT_EQ(Available(buffer, 90), 10u);
    EXPECT_EQ(Available(buffer, 100), 0u);
    EXPECT_EQ(Available(buffer, -1), 0u);
}

TEST(SegmentedMemoryBuffer, TakesBackUnitsThatCouldNotBeRead) {
    SegmentedMemoryBuffer buffer(100);
    std::memset(buffer.Allocate(60), 1, 60);
    buffer.Allocate(60);
    buffer.TakeBackLast();
    // The first segment goes on where the first unit ended.
    std::memset(buffer.Allocate(40), 2, 40);
    // The first segment is now full at 60 + 40 = 100 bytes, so these ten begin the next one at
    // offset 100.
    std::memset(buffer.Allocate(10), 3, 10);
    EXPECT_THAT(buffer.GetUnits(), testing::ElementsAre(testing::SizeIs(60), testing::SizeIs(40), testing::SizeIs(10)));
    EXPECT_EQ(buffer.GetLength(), 110);
    EXPECT_EQ(Available(buffer, 0), 100u);
    uint32_t available = 0;
    EXPECT_EQ(*buffer.GetPointerAtOffset(100, available), 3);
}

TEST(SegmentedMemoryBuffer, RefusesMoreThanOffsetsReach) {
    SegmentedMemoryBuffer buffer(0);
    ASSERT_NE(buffer.Allocate(10), nullptr);
    // Offsets are signed 32-bit numbers, so 10 + INT32_MAX is out of reach. A refused request must
    // leave the buffer as it was, which the final length of 20 shows.
    EXPECT_EQ(buffer.Allocate(INT32_MAX), nullptr);
    EXPECT_EQ(buffer.Allocate(-1), nullptr);
    EXPECT_NE(buffer.Allocate(10), nullptr);
    EXPECT_EQ(buffer.GetLength(), 20);
}

TEST(SegmentedMemoryBuffer, WholeBlocksAreAppended) {
    using zelcore::allocator::RecycledMemory;
    SegmentedMemoryBuffer buffer(0);
    buffer.AppendSegments({RecycledMemory::Create(30), RecycledMemory::Create(20)});
    ASSERT_NE(buffer.Allocate(5), nullptr);
    EXPECT_EQ(buffer.GetLength(), 55);
    // The 5 bytes allocated later get a segment of their own instead of joining the appended
    // block.
    EXPECT_EQ(Available(buffer, 30), 20u);
}
} // namespace SegmentedMemoryBufferTest
