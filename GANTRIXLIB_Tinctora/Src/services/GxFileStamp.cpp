#include "services/GxFileStamp.h"

#include "services/GxPaths.h"

#include <chrono>

SGxFileStamp SGxFileStamp::Read(const CGxString& path) {
    using namespace std::chrono;
    constexpr nanoseconds kCoarsestTick = 50ms; // the times of files stand still for up to 10 ms
    const nanoseconds now = system_clock::now().time_since_epoch();
    const auto file = HSX::FileStamp::Read(GxGetDiskPath(path));
    return {file, file != HSX::FileStamp() && abs(now - nanoseconds(file.mChangeTime)) > kCoarsestTick};
}
