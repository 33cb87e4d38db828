#pragma once

#include "SharedSlot.h"

#include <atomic>
#include <functional>
#include <memory>
#include <string>

class GrowingFileMonitor;

/** Whether a file is complete, for all who read it. One object for each path, held by shared pointer; any thread may
 *  call. */
class MediaFileStatus : public std::enable_shared_from_this<MediaFileStatus> {
public:
    explicit MediaFileStatus(std::u16string path) : mFilePath(std::move(path)) {}

    /// Watches this file from now on; nothing changes when it is watched already.
    void SetMonitoredPath(const std::u16string& path);
    /// The monitor found the file finished.
    void SignalCompletion();
    /** True once after each SignalCompletion: whoever gets it must read the file afresh. `hasFooter` then looks whether
     *  the finished file has a footer. */
    bool CheckCompletion(const std::function<bool()>& hasFooter);

    const std::u16string mFilePath;
    std::atomic<bool> mFooterDetected = false;
    SharedSlot<GrowingFileMonitor> mMonitor; ///< empty for complete files and those that nobody watches any more

private:
    std::atomic<bool> mCompletionSignalled = false;
};
