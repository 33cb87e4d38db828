#pragma once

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

} // namespace test_support
