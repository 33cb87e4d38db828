#pragma once

#include <sys/resource.h>

namespace test_support {

/// While it lives, writing fails behind so many bytes of any file, as on a full disk.
class FullDisk {
public:
    explicit FullDisk(rlim_t bytes);
    ~FullDisk();
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    rlimit mBefore;
};

} // namespace test_support
