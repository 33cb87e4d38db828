#pragma once

#include "HSX/FileStamp.h"
#include "SharedSlot.h"
#include "zelcore/Guid.h"
#include "zelcore/Threads.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

class GrowingFileMonitor;

/** Whether a file is complete, for all who read it. One object for each recording; another file under the same name
 *  gets a new one. Held by shared pointer; any thread may call. */
class MediaFileStatus : public std::enable_shared_from_this<MediaFileStatus> {
public:
    explicit MediaFileStatus(std::u16string path)
        : mFilePath(std::move(path)), mStamp(HSX::FileStamp::Read(mFilePath)) {}

    /** True while the path leads to the file that this is about: with the content that it had when somebody last asked,
     *  or continued by its recorder. A complete file is not continued. */
    bool IsAboutFile();
    /// Whether the file has a footer. `test` looks for it, once after each change of an unfinished file.
    bool FindFooter(const std::function<bool()>& test);

    /// Watches this file from now on; nothing changes when it is watched already.
    void SetMonitoredPath(const std::u16string& path);
    /// The monitor found the file finished.
    void SignalCompletion();
    /** True once after each SignalCompletion: whoever gets it must read the file afresh. `hasFooter` then looks whether
     *  the finished file has a footer; it may wait for others who use this object. */
    bool CheckCompletion(const std::function<bool()>& hasFooter);

    const std::u16string mFilePath;
    SharedSlot<GrowingFileMonitor> mMonitor; ///< empty for complete files and those that nobody watches any more

private:
    std::atomic<bool> mCompletionSignalled = false;
    zelcore::threads::RecursiveMutex mMutex{"MediaFileStatus"}; ///< guards what follows
    bool mFooterDetected = false;
    HSX::FileStamp mStamp;                                         ///< of the file when somebody last asked
    std::optional<HSX::FileStamp> mTested;                         ///< when the footer was last looked for
    std::array<std::optional<zelcore::utility::Guid>, 3> mSamples; ///< of the file's content, where it can be read
};
