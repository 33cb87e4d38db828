/*
 * Counts the links in /proc/self/fd that lead to the given file.
 */
#include "support/OpenHandles.h"

#include <filesystem>

namespace test_support {

size_t CountOpenHandles(const std::string& path) {
    size_t count = 0;
    std::error_code gone; // the handle of the listing itself
    // Those links hold absolute, resolved paths, so the path is brought into that form.
    const auto file = std::filesystem::weakly_canonical(path);
    for (const auto& handle : std::filesystem::directory_iterator("/proc/self/fd"))
        count += std::filesystem::read_symlink(handle, gone) == file;
    return count;
}

} // namespace test_support
