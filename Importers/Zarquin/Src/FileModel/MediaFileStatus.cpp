#include "FileModel/MediaFileStatus.h"

#include "FileModel/FileCaches.h"
#include "FileModel/GrowingFileMonitor.h"
#include "HSX/File.h"
#include "HSX/ReadWatch.h"
#include "mxf/Exceptions.h"
#include "mxf/IndexTables.h"
#include "mxf/Packs.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <span>
#include <string_view>

namespace {

using namespace MSDK::Pro;

constexpr const char* kCategory = "Zarquin.GrowingFileMonitor";
const char* ToText(bool value) { return value ? "true" : "false"; }

using Sample = std::optional<zelcore::utility::Guid>;
using Samples = std::array<Sample, 3>;
constexpr uint64_t kSmallestSample = 4096, kLargestSample = 65536, kSampleOfSize = 64;

/// How far the head of a partition reaches: all that stands before its essence.
size_t MeasureHead(std::span<const uint8_t> partition) {
    DataIO::Memory::MemoryDataSource bytes(partition.data(), partition.size());
    KLV::Reader packets(bytes);
    try {
        auto packet = packets.nextKLV();
        do packet = packets.nextKLV();
        while (KLV::isMetadataSet(packet->key()) || Packs::isPrimerPack(packet->key()) ||
               IndexTables::isIndexTableSegment(packet->key()));
        return packet->keyAbsoluteOffset();
    } catch (const Exceptions::BaseException&) {
        return partition.size();
    }
}

/// Stands for the bytes from `start` to `end`, but for the heads of partitions: a recorder that ends writes them anew.
Sample ReadSample(HSX::File& file, uint64_t start, uint64_t end) {
    constexpr std::string_view kBodyPartition("\x06\x0E\x2B\x34\x02\x05\x01\x01\x0D\x01\x02\x01\x01\x03", 14);
    const uint64_t before = std::min(start, kSmallestSample); // where a head may begin that ends in the sample
    std::string bytes(end - start + before, '\0');
    uint32_t count = 0;
    file.SetFilePointer(static_cast<int64_t>(start - before), HSX::File::kFromStart);
    if (file.Read(bytes.data(), static_cast<uint32_t>(bytes.size()), count) < 0) return std::nullopt;
    for (size_t at = 0; (at = bytes.find(kBodyPartition, at)) != bytes.npos;) {
        const size_t size = MeasureHead({reinterpret_cast<const uint8_t*>(&bytes[at]), bytes.size() - at});
        std::fill_n(&bytes[at], size, '\0');
        at += size;
    }
    zelcore::utility::Murmur3MixerState sample;
    UpdateHashState(sample, &bytes[before], bytes.size() - before);
    return GetHashResult(sample);
}

/** Stands for the content of a file that was `size` bytes long: parts of its second half, large enough not to be all
 *  padding, each empty where the system refuses to read it. The file's start would not do: some writers give all their
 *  files the same identifiers, and recorders write their headers anew when they end. */
Samples ReadSamples(const std::u16string& path, uint64_t size) {
    const uint64_t length = std::clamp(size / kSampleOfSize, kSmallestSample, kLargestSample);
    Samples samples;
    {
        const HSX::ReadWatch::Pause pause; // a place that stays unreadable costs no more than the picture there
        HSX::File file;
        file.SetBufferSize(kSmallestSample);
        if (file.Open(path, HSX::kFileAccessRead, false) >= 0)
            std::ranges::transform(std::array{size / 2, size - size / 4, size}, samples.begin(),
                                   [&](uint64_t end) { return ReadSample(file, end - std::min(end, length), end); });
    }
    if (std::ranges::none_of(samples, &Sample::has_value)) HSX::ReadWatch::NoteFailure();
    return samples;
}

/// Whether all agree that could be read both times. False when none could.
bool AreAlike(const Samples& a, const Samples& b) {
    bool isAnyKnown = false;
    for (size_t i = 0; i < a.size(); ++i) {
        if (!a[i] || !b[i]) continue;
        if (a[i] != b[i]) return false;
        isAnyKnown = true;
    }
    return isAnyKnown;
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
    const Samples known = ReadSamples(mFilePath, mStamp.mSize),
                  samples = looksUnwritten ? mSamples : ReadSamples(mFilePath, stamp.mSize);
    if (reads.HasSeenFailure()) return true; // nobody can tell: the next one to ask looks again
    if (!AreAlike(known, mSamples)) return false;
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
    const Samples samples = ReadSamples(mFilePath, mStamp.mSize);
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
