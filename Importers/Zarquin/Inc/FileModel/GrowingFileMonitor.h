#pragma once

#include "zelcore/Threads.h"
#include "zelcore/Utility.h"

#include <cstdint>
#include <functional>
#include <string>

/** Finds out by its size whether a file is still being written.
 *
 *  It measures only when it is asked, and not more often than the host prescribes. The file counts as finished when two
 *  measurements in a row found no change. Any thread may ask. */
class GrowingFileMonitor {
public:
    /// `completion` is called once, by whoever asks when the file is found finished.
    GrowingFileMonitor(std::u16string path, std::function<void()> completion);

    bool IsGrowing();
    const std::u16string& GetFilePath() const { return mFilePath; }

private:
    /// Leaves the old size when the file cannot be opened.
    void UpdateFileSize();

    const std::u16string mFilePath;
    zelcore::threads::RecursiveMutex mMutex{"GrowingFileMonitor"}; ///< guards what follows; not held for the callback
    bool mIsGrowing = true;
    uint64_t mFileSize = 0;
    zelcore::utility::Timer mTimer; ///< since the last measurement
    int32_t mUnchangedChecks = 0;
    std::function<void()> mCompletionCallback;
};
