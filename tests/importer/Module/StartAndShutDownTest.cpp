/*
 * Checks the decode width computed from the processor count, and that a debug entry overrides it.
 */
#include "Module/Zarquin.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

namespace StartAndShutDownTest {
namespace {

TEST(DecodeWidth, LeavesProcessorsFree) {
    struct Case {
        uint32_t processors;
        const char* entry;
        uint32_t width;
    };
    // The cases with an entry come last, as it is not removed until the loop ends; 0 and -2 are
    // raised to 1.
    constexpr Case kCases[] = {{1, nullptr, 1}, {8, nullptr, 4}, {32, nullptr, 14}, {64, nullptr, 30},
                               {64, "3", 3},    {64, "0", 1},    {64, "-2", 1}};
    auto& database = zelcore::debug::DebugDatabase::Instance();
    for (const Case& test : kCases) {
        if (test.entry) database.SetEntry("Zarquin.DecodeQueueCPUWeight", test.entry);
        EXPECT_EQ(Zarquin::Zarquin::GetDecodeWidth(test.processors), test.width);
    }
    database.RemoveEntry("Zarquin.DecodeQueueCPUWeight");
}

} // namespace
} // namespace StartAndShutDownTest
