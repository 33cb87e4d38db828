#include "services/GxFileStamp.h"

#include "services/GxPaths.h"

#include <sys/stat.h>

#include <chrono>
#include <tuple>

namespace {

/// The times of files stand still for up to 10 ms.
constexpr std::chrono::nanoseconds kCoarsestTick = std::chrono::milliseconds(50);

int64_t nGetNanoseconds(const timespec& time) {
    return std::chrono::nanoseconds(std::chrono::seconds(time.tv_sec)).count() + time.tv_nsec;
}

} // namespace

SGxFileStamp SGxFileStamp::Read(const CGxString& path) {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    struct stat status;
    if (stat(GxGetDiskPath(path).c_str(), &status) != 0) return {};
    const int64_t changed = nGetNanoseconds(status.st_ctim);
    return {status.st_dev,
            status.st_ino,
            uint64_t(status.st_size),
            nGetNanoseconds(status.st_mtim),
            changed,
            std::chrono::abs(now - std::chrono::nanoseconds(changed)) > kCoarsestTick};
}

bool SGxFileStamp::operator==(const SGxFileStamp& other) const {
    const auto state = [](const SGxFileStamp& stamp) {
        return std::tie(stamp.nDevice, stamp.nFile, stamp.nSize, stamp.nModified, stamp.nChanged, stamp.bIsSure);
    };
    return bIsSure && state(*this) == state(other);
}
