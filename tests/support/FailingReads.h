#pragma once

#include <string>

namespace test_support {

/// While it lives, reads of this process fail with EIO, as on network storage: so many from the nth from now on.
class FailingReads {
public:
    explicit FailingReads(int first, int count = 1);
    ~FailingReads();
    FailingReads(const FailingReads&) = delete;
    FailingReads& operator=(const FailingReads&) = delete;

    /// Whether the first of them was reached.
    bool HaveBegun() const;
};

/// From now on all reads fail through the handles that this process has on files in the folder. Answers how many.
int BreakHandles(const std::string& folder);

} // namespace test_support
