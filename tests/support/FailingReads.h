#pragma once

#include <cstdint>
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

/// While it lives, this process cannot read one page of a file, as where a disk is damaged.
class UnreadablePage {
public:
    /// The page in which `offset` lies.
    UnreadablePage(const std::string& path, uint64_t offset);
    ~UnreadablePage();
    UnreadablePage(const UnreadablePage&) = delete;
    UnreadablePage& operator=(const UnreadablePage&) = delete;
};

/// While it lives, reads of this process take as long as on network storage.
class SlowStorage {
public:
    explicit SlowStorage(int64_t bytesPerSecond);
    ~SlowStorage();
    SlowStorage(const SlowStorage&) = delete;
    SlowStorage& operator=(const SlowStorage&) = delete;
};

/// From now on all reads fail through the handles that this process has on files in the folder. Answers how many.
int BreakHandles(const std::string& folder);

} // namespace test_support
