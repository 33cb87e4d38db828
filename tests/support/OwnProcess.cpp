#include "support/OwnProcess.h"

#include <gtest/gtest.h>

#include <iostream>

namespace test_support {

void InProcessOfItsOwn(const std::function<void()>& body) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [&] {
        body();
        // The new process has no listener that would print them.
        const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
        for (int i = 0; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i) << '\n';
        std::exit(result.Failed());
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

} // namespace test_support
