#include "FileModel/MediaFileStatus.h"

#include "FileModel/FileCaches.h"
#include "FileModel/GrowingFileMonitor.h"
#include "HSX/File.h"
#include "HSX/ReadWatch.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <vector>

namespace {
constexpr const char* kCategory = "Zarquin.GrowingFileMonitor";
const char* ToText(bool value) { return value ? "true" : "false"; }

/** Stands for the content of a file that was `size` bytes long: parts of its second half, large enough not to be all
 *  padding. Its start would not do: some writers give all their files the same identifiers, and recorders write their
 *  headers anew when they end. */
zelcore::utility::Guid ReadSamples(const std::u16string& path, uint64_t size) {
    constexpr uint64_t kSmallestSample = 4096, kLargestSample = 65536, kSampleOfSize = 64;
    const uint64_t length = std::clamp(size / kSampleOfSize, kSmallestSample, kLargestSample);
    zelcore::utility::Murmur3MixerState samples;
    HSX::File file;
    file.SetBufferSize(kSmallestSample);
    if (file.Open(path, HSX::kFileAccessRead, false) < 0) return {};
    std::vector<uint8_t> sample(length);
    for (const uint64_t end : {size / 2, size - size / 4, size}) {
        const uint64_t start = end - std::min(end, length);
        uint32_t count = 0;
        file.SetFilePointer(static_cast<int64_t>(start), HSX::File::kFromStart);
        file.Read(sample.data(), static_cast<uint32_t>(end - start), count);
        UpdateHashState(samples, sample.data(), count);
    }
    return GetHashResult(samples);
}

} // namespace

bool MediaFileStatus::IsAboutFile() {
    zelcore::threads::ScopedLock lock(mMutex, "IsAboutFile");
    const HSX::FileStamp stamp = HSX::FileStamp::Read(mFilePath);
    if (stamp == mStamp) return true;
    const bool looksUnwritten = stamp.LooksUnwritten(mStamp);
    const bool mayBeContinued = !mFooterDetected && stamp.mFile == mStamp.mFile && stamp.mSize >= mStamp.mSize;
    if (!looksUnwritten && !mayBeContinued) return false;
    const HSX::ReadWatch reads;
    const zelcore::utility::Guid known = ReadSamples(mFilePath, mStamp.mSize),
                                 samples = looksUnwritten ? known : ReadSamples(mFilePath, stamp.mSize);
    if (reads.HasSeenFailure()) return true; // nobody can tell: the next one to ask looks again
    if (known != mSamples) return false;
    if (looksUnwritten) {
        Zarquin::KeepFile(mFilePath, mStamp, stamp);
        if (mTested == mStamp) mTested = stamp;
    }
    mStamp = stamp;
    mSamples = samples;
    return true;
}

bool MediaFileStatus::FindFooter(const std::function<bool()>& test) {
    zelcore::threads::ScopedLock lock(mMutex, "FindFooter");
    if (mFooterDetected || mTested == mStamp) return mFooterDetected;
    const HSX::ReadWatch reads;
    const bool isFound = test();
    const zelcore::utility::Guid samples = ReadSamples(mFilePath, mStamp.mSize);
    if (reads.HasSeenFailure()) return isFound;
    mFooterDetected = isFound;
    mTested = mStamp;
    mSamples = samples;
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
