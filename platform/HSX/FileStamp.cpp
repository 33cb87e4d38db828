/*
 * Turns one stat call, which follows links, into a stamp that can be compared; times become single
 * nanosecond counts, so 2 s and 5 ns give 2000000005. A path that cannot be examined gives zeros.
 */
#include "HSX/FileStamp.h"

#include "HSX/File.h"

#include <sys/stat.h>

namespace HSX {
namespace {

uint64_t GetNanoseconds(const timespec& time) {
    constexpr uint64_t kNanosecondsPerSecond = 1000000000;
    return time.tv_sec * kNanosecondsPerSecond + time.tv_nsec;
}

} // namespace

FileStamp FileStamp::Read(const std::u16string& path) { return Read(ToSystemPath(path)); }

FileStamp FileStamp::Read(const std::string& systemPath) {
    struct stat status;
    if (stat(systemPath.c_str(), &status) != 0) return {};
    return {status.st_ino, static_cast<uint64_t>(status.st_size), GetNanoseconds(status.st_mtim),
            GetNanoseconds(status.st_ctim)};
}

} // namespace HSX
