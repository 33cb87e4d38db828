#pragma once

#include <cstdint>
#include <fstream>
#include <string>

namespace test_support {

/// How often this process has read from files so far.
inline int64_t CountReadCalls() {
    std::ifstream lines("/proc/self/io");
    int64_t value = 0;
    for (std::string key; lines >> key >> value;)
        if (key == "syscr:") return value;
    return 0;
}

} // namespace test_support
