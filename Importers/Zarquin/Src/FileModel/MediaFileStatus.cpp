#include "FileModel/MediaFileStatus.h"

#include "FileModel/GrowingFileMonitor.h"
#include "HSX/File.h"
#include "HSX/ReadWatch.h"
#include "zelcore/Debug.h"

#include <algorithm>

namespace {
constexpr const char* kCategory = "Zarquin.GrowingFileMonitor";
const char* ToText(bool value) { return value ? "true" : "false"; }

/** Bytes from the middle and the end of a file that was `size` bytes long. Identifiers would not do: some writers give
 *  all their files the same ones, and recorders write their headers anew when they end. */
std::vector<uint8_t> ReadSamples(const std::u16string& path, uint64_t size) {
    constexpr uint64_t kSampleSize = 4096;
    std::vector<uint8_t> samples;
    HSX::File file;
    file.SetBufferSize(kSampleSize);
    if (file.Open(path, HSX::kFileAccessRead, false) < 0) return samples;
    for (const uint64_t end : {size / 2, size}) {
        const uint64_t start = end - std::min(end, kSampleSize);
        const size_t known = samples.size();
        samples.resize(known + end - start);
        uint32_t count = 0;
        file.SetFilePointer(static_cast<int64_t>(start), HSX::File::kFromStart);
        file.Read(samples.data() + known, static_cast<uint32_t>(end - start), count);
        samples.resize(known + count);
    }
    return samples;
}

} // namespace

bool MediaFileStatus::IsAboutFile() {
    zelcore::threads::ScopedLock lock(mMutex, "IsAboutFile");
    const FileStamp stamp = FileStamp::Read(mFilePath);
    if (stamp == mStamp) return true;
    if (mFooterDetected || stamp.mFile != mStamp.mFile || stamp.mSize < mStamp.mSize) return false;
    const HSX::ReadWatch reads;
    const bool isContinued = ReadSamples(mFilePath, mStamp.mSize) == mSamples;
    std::vector<uint8_t> samples = ReadSamples(mFilePath, stamp.mSize);
    if (reads.HasSeenFailure()) return true; // nobody can tell: the next one to ask looks again
    if (!isContinued) return false;
    mStamp = stamp;
    mSamples = std::move(samples);
    return true;
}

bool MediaFileStatus::FindFooter(const std::function<bool()>& test) {
    zelcore::threads::ScopedLock lock(mMutex, "FindFooter");
    if (mFooterDetected || mTested == mStamp) return mFooterDetected;
    const HSX::ReadWatch reads;
    const bool isFound = test();
    std::vector<uint8_t> samples;
    if (!isFound) samples = ReadSamples(mFilePath, mStamp.mSize);
    if (reads.HasSeenFailure()) return isFound;
    mFooterDetected = isFound;
    mTested = mStamp;
    mSamples = std::move(samples);
    return isFound;
}

void MediaFileStatus::SetMonitoredPath(const std::u16string& path) {
    zelcore::threads::ScopedLock lock(mMutex, "SetMonitoredPath");
    ZEL_TRACE(kCategory, 6, "Footer detected: " << ToText(mFooterDetected));
    const auto monitor = mMonitor.Get();
    if (monitor && monitor->GetFilePath() == path) return;
    mMonitor.Set(std::make_shared<GrowingFileMonitor>(path, [status = weak_from_this()] {
        if (const auto self = status.lock()) self->SignalCompletion();
    }));
}

void MediaFileStatus::SignalCompletion() { mCompletionSignalled = true; }

bool MediaFileStatus::CheckCompletion(const std::function<bool()>& hasFooter) {
    if (!mCompletionSignalled.exchange(false)) return false;
    const bool isFound = hasFooter(); // takes the file's lock, which is taken before this one
    zelcore::threads::ScopedLock lock(mMutex, "CheckCompletion");
    // The recorder may have written its last bytes since somebody asked.
    if (isFound && IsAboutFile()) mFooterDetected = true;
    ZEL_TRACE(kCategory, 6, "Growing file monitor signaled completion. Footer detected: " << ToText(mFooterDetected));
    return true;
}
