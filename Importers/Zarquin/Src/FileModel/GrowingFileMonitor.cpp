/*
 * Finds out whether a file is still being written by comparing its size at intervals that the host
 * sets. It has no thread of its own: measuring happens inside IsGrowing, on the caller's thread,
 * and so does the completion callback. That runs at most once, on the second unchanged measurement
 * in a row.
 */
#include "FileModel/GrowingFileMonitor.h"

#include "HostSuiteCache.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Strings.h"

#include <utility>

namespace {

constexpr const char* kCategory = "Zarquin.GrowingFileMonitor";
constexpr int32_t kDefaultInterval = 60;

/// Seconds between two measurements; 0 or less measures never.
int32_t GetCheckInterval() {
    // The default holds when there is no suite.
    int32_t interval = kDefaultInterval;
    if (const host::ImporterFileManagerSuite* suite = Zarquin::GetFileManagerSuite())
        suite->GetGrowingFileInterval(&interval);
    return interval;
}

} // namespace

GrowingFileMonitor::GrowingFileMonitor(std::u16string path, std::function<void()> completion)
    : mFilePath(std::move(path)), mCompletionCallback(std::move(completion)) {
    ZEL_TRACE(kCategory, 6, "Filepath set to " << zelcore::string::UTF16ToUTF8String(mFilePath));
    mTimer.Start();
    // Gives the first comparison its base, taken as the timer starts.
    UpdateFileSize();
}

void GrowingFileMonitor::UpdateFileSize() { zelcore::utility::FileUtils::GetFileSize(mFilePath, mFileSize); }

bool GrowingFileMonitor::IsGrowing() {
    // Asked before the lock is taken, so the host is not called while it is held.
    const int32_t interval = GetCheckInterval();
    zelcore::threads::ScopedLock lock(mMutex, "IsGrowing");
    const double elapsed = mTimer.GetElapsedSeconds();
    // At an interval of 60, a call after 20 seconds measures nothing and one after 61 does.
    if (interval <= 0 || elapsed < interval) return mIsGrowing;

    const uint64_t oldSize = mFileSize;
    UpdateFileSize();
    mIsGrowing = mFileSize != oldSize;
    ZEL_TRACE(kCategory, 6,
              "Status on file " << zelcore::string::UTF16ToUTF8String(mFilePath) << " : file is "
                                << (mIsGrowing ? "growing" : "not growing"));
    ZEL_TRACE(kCategory, 7,
              "Time elapsed since last check: " << elapsed << " seconds, previously reported filesize: " << oldSize
                                                << ", current reported filesize: " << mFileSize);
    mTimer.Restart();
    if (mIsGrowing) {
        mUnchangedChecks = 0;
        return true;
    }
    // A writer may pause: only the second unchanged measurement counts.
    if (mUnchangedChecks < 1) {
        ++mUnchangedChecks;
        return true;
    }
    // Taken out under the lock, so no second caller can run it, and called after unlocking, so it
    // may use this monitor again without a deadlock.
    const std::function<void()> callback = std::exchange(mCompletionCallback, nullptr);
    lock.Unlock();
    if (callback) callback();
    return false;
}
