#pragma once

#include <cstddef>
#include <string>

namespace test_support {

/// How many handles this process has on the file.
size_t CountOpenHandles(const std::string& path);

} // namespace test_support
