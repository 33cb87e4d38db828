/*
 * Checks that RecycledMemory hands a released block out again and that buffers in use stay apart,
 * also when four threads create and release them at the same time.
 */
#include "zelcore/Memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>
#include <vector>

namespace RecycledMemoryTest {
using zelcore::allocator::RecycledMemory;

TEST(RecycledMemory, ReusesLargeBlocksOfAboutTheSameSize) {
    constexpr size_t kFrame = 3000000;
    auto memory = RecycledMemory::Create(kFrame);
    const uint8_t* block = memory->GetData();
    // The block has to be released before the next Create; while it is held, it could not be the
    // one given out again.
    memory.reset();
    memory = RecycledMemory::Create(kFrame - 1000);
    EXPECT_EQ(memory->GetData(), block);
    EXPECT_EQ(memory->GetSize(), kFrame - 1000);

    const auto empty = RecycledMemory::Create(0);
    EXPECT_EQ(empty->GetData(), nullptr);
    EXPECT_EQ(empty->GetSize(), 0u);
}

TEST(RecycledMemoryThreads, BuffersNeverOverlap) {
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([t] {
            const uint8_t mark = static_cast<uint8_t>(t);
            std::vector<std::shared_ptr<RecycledMemory>> held(4);
            // Each thread keeps four buffers and replaces the oldest. The marks in its first and
            // last byte would be changed by a buffer of another thread that overlapped it.
            for (int i = 0; i < 400; ++i) {
                auto& memory = held[i % held.size()];
                if (memory) {
                    ASSERT_EQ(memory->GetData()[0], mark);
                    ASSERT_EQ(memory->GetData()[memory->GetSize() - 1], mark);
                }
                // Sizes run from 1000 to 2048000 bytes: round 1 of thread 0 shifts by 7 and gets
                // 128000. The old buffer is released after the new one exists.
                memory = RecycledMemory::Create(size_t{1000} << (i * 7 + t) % 12);
                ASSERT_EQ(reinterpret_cast<uintptr_t>(memory->GetData()) % 64, 0u);
                memory->GetData()[0] = memory->GetData()[memory->GetSize() - 1] = mark;
            }
        });
    for (std::thread& thread : threads) thread.join();
}
} // namespace RecycledMemoryTest
