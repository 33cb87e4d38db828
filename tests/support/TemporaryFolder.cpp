/*
 * Creates a uniquely named folder and deletes its whole tree on destruction, ignoring reported
 * errors.
 */
#include "support/TemporaryFolder.h"

#include <cstdlib>
#include <stdexcept>

namespace test_support {

TemporaryFolder::TemporaryFolder() {
    std::string name = (std::filesystem::temp_directory_path() / "zel.XXXXXX").string();
    // mkdtemp replaces the X's in place.
    if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder: " + name);
    mPath = name;
}

TemporaryFolder::~TemporaryFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(mPath, ignored);
}

} // namespace test_support
