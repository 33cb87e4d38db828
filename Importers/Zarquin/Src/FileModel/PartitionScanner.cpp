/*
 * Lists the partitions of an MXF file by reading it from its end. A search in overlapping blocks
 * finds the last partition pack, and from there each pack's link to the previous one leads back to
 * the first pack or to one already listed. Packs gather in mFound, last one first, and go in file
 * order to mPartitions when the walk ends in time and without a failed read. A walk that runs late
 * leaves mFound as it is, and the next scan goes on from there. mScanMutex lets one scan run at a
 * time, while mMutex guards mPartitions against the getters.
 */
#include "FileModel/PartitionScanner.h"

#include "HSX/ReadWatch.h"
#include "MetadataUtilities.h"
#include "mxf/Packs.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"
#include "zelcore/Utility.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>
#include <vector>

namespace {

constexpr const char* kCategory = "Zarquin.PartitionScanner";

constexpr uint64_t kBlockSize = 1024 * 1024;
constexpr uint32_t kKeySize = 16;
constexpr uint32_t kLongestLengthField = 9;
/// Ends a scan of a file whose packs lead in ever smaller steps through its essence. A day has far fewer groups.
constexpr size_t kMostPartitionsPerScan = 1'000'000;

/// Byte 13 of a partition pack's key is its kind; the last two bytes vary.
constexpr uint8_t kPartitionKey[] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x05, 0x01, 0x01, 0x0D, 0x01, 0x02, 0x01, 0x01};
constexpr size_t kKindByte = std::size(kPartitionKey);

bool IsPartitionKind(uint8_t kind) { return kind >= 0x02 && kind <= 0x04; }

/// The part of a partition pack's value that comes before its labels.
constexpr uint32_t kPackFieldsSize = 64;
constexpr uint32_t kLongestPackHead = kKeySize + kLongestLengthField + kPackFieldsSize;

// The first byte is the highest: {0x01, 0x02} gives 0x0102, or 258. Sizes up to 8 fit the result.
uint64_t ReadNumber(const uint8_t* bytes, int size) {
    uint64_t number = 0;
    for (int i = 0; i < size; ++i) number = number << 8 | bytes[i];
    return number;
}

/// Offset of the last partition pack's key that begins in `bytes`, or -1.
int64_t FindLastPartitionKey(std::span<const uint8_t> bytes) {
    auto end = bytes.end();
    while (true) {
        const auto found = std::find_end(bytes.begin(), end, std::begin(kPartitionKey), std::end(kPartitionKey));
        if (found == end) return -1;
        const int64_t offset = found - bytes.begin();
        // A match whose kind byte lies beyond the span is passed over, just as one of another
        // kind. The range is then cut to 12 bytes behind the start of the match, one too few to
        // find it again, while keys before it stay in reach.
        if (offset + kKindByte < bytes.size() && IsPartitionKind(bytes[offset + kKindByte])) return offset;
        end = found + kKindByte - 1; // primer and random index packs have nearly the same key
    }
}

} // namespace

// Returns false when time ran out, during the scan or while another one held the lock; a later
// call goes on. True does not tell that partitions were found: a file that can't be opened gives
// true as well. The wait for the lock counts toward `most`, as the deadline is taken first.
bool PartitionScanner::GenerateRIP(uint64_t limit, std::chrono::milliseconds most) {
    const auto deadline = Clock::now() + most;
    zelcore::utility::Timer timer;
    timer.Start();
    // By the clock whose locks the thread sanitizer knows.
    const std::unique_lock scan(mScanMutex, std::chrono::system_clock::now() + most);
    if (!scan) return false;
    // Set under the lock, since a scan that is still running uses both.
    mDeadline = deadline;
    mIsLate = false;
    if (mFile.Open(mFilePath, HSX::kFileAccessRead, false) < 0)
        ZEL_TRACE("Zarquin", 1, "ERROR: unable to open stream for RIP generation!");
    else
        WalkPartitions(limit);
    mFile.Close();
    ZEL_TRACE("Zarquin", 1,
              "RIP generation time for file: " << zelcore::string::UTF16ToUTF8String(mFilePath) << " : "
                                               << timer.GetElapsedMilliseconds() << " ms");
    return !mIsLate;
}

// Holds what finished scans have published, in file order; before that the pack is empty.
std::unique_ptr<MSDK::Pro::Packs::RandomIndexPack> PartitionScanner::BuildRandomIndexPack() const {
    auto pack = std::make_unique<MSDK::Pro::Packs::RandomIndexPack>();
    const std::lock_guard lock(mMutex);
    for (const PartitionRecord& partition : mPartitions) pack->add(partition.mBodySID, partition.mThisPartition);
    return pack;
}

std::deque<PartitionScanner::PartitionRecord> PartitionScanner::GetPartitionList() const {
    const std::lock_guard lock(mMutex);
    return mPartitions;
}

std::optional<PartitionScanner::PartitionRecord> PartitionScanner::GetLastPartition() const {
    const std::lock_guard lock(mMutex);
    return mPartitions.empty() ? std::nullopt : std::optional(mPartitions.back());
}

// Also sets mIsLate, which decides in WalkPartitions whether mFound is kept for later and in
// GenerateRIP what is returned.
bool PartitionScanner::HasTimeUntil(Clock::time_point end) {
    mIsLate = Clock::now() > end;
    return !mIsLate;
}

// For packs at 0, 1000 and 5000 the search gives 5000, whose link gives 1000, whose link gives 0.
// That one names itself as the previous one, and 0 >= min(0, 0) ends the loop. mFound is then
// 5000, 1000, 0 and goes reversed into mPartitions.
void PartitionScanner::WalkPartitions(uint64_t limit) {
    const std::string path = zelcore::string::UTF16ToUTF8String(mFilePath);
    PartitionRecord partition;
    const HSX::ReadWatch reads;
    const uint64_t scannedBefore = mScannedSize;
    const bool goesOn = !mFound.empty();
    // Of the pack that is looked at; the last one's is unknown.
    uint64_t place = goesOn ? mFound.back().mPreviousPartition : UINT64_MAX;
    for (bool isRead = goesOn ? ReadPartition(place, partition) : FindLastPartition(limit, partition); isRead;
         isRead = HasTimeUntil(mDeadline) && ReadPartition(partition.mPreviousPartition, partition)) {
        // A grown file leads back to packs listed before. mPartitions is read without mMutex here,
        // because it changes below under mScanMutex, which GenerateRIP holds.
        if (!mPartitions.empty() && partition.mThisPartition <= mPartitions.back().mThisPartition) {
            ZEL_TRACE(kCategory, 6,
                      "Located already registered address " << std::showbase << std::hex << partition.mThisPartition
                                                            << " while recursing file :" << path << ", stopping.");
            break;
        }
        mFound.push_back(partition);
        // Or the file is damaged: its packs may claim any place, and lead back to themselves.
        const bool isFirst = partition.mPreviousPartition >= std::min(partition.mThisPartition, place);
        if (isFirst || mFound.size() == kMostPartitionsPerScan) break;
        place = partition.mPreviousPartition;
    }
    // The size of the file when this chain was begun. A scan that goes on with the chain must not
    // take the present size, or packs written in between would be passed over.
    if (!goesOn) mFoundSize = mScannedSize;
    if (reads.HasSeenFailure()) mFound.clear();
    if (reads.HasSeenFailure() || mIsLate) {
        mScannedSize = scannedBefore; // the next scan looks again
        return;
    }
    mScannedSize = mFoundSize;
    if (mFound.empty()) return;
    ZEL_TRACE(kCategory, 6, "Located " << mFound.size() << " new partitions for file: " << path);
    {
        const std::lock_guard lock(mMutex);
        mPartitions.insert(mPartitions.end(), mFound.rbegin(), mFound.rend());
    }
    mFound.clear();
    // mFound is empty now, so the inner call starts at the end of the file and does not come here
    // again.
    if (goesOn) WalkPartitions(limit); // the file may have grown since
}

bool PartitionScanner::FindLastPartition(uint64_t limit, PartitionRecord& partition) {
    const uint64_t fileSize = mFile.SizeOnDisk();
    // With the flag the old size counts as 0, which has the blocks within the limit searched again
    // even if the file has not grown.
    const uint64_t scannedSize =
        zelcore::debug::DebugDatabase::Instance().GetFlag("Zarquin.ForcePartitionScannerRefreshes", false)
            ? 0
            : std::exchange(mScannedSize, fileSize);
    if (fileSize == scannedSize) {
        ZEL_TRACE(kCategory, 6,
                  "No new data available for file: " << zelcore::string::UTF16ToUTF8String(mFilePath)
                                                     << ", current detected file length: " << fileSize);
        return false;
    }
    // Blocks overlap, so that no key is missed that lies across their border.
    std::vector<uint8_t> block(kBlockSize + kKeySize - 1);
    uint64_t end = fileSize;
    // Leaves a quarter of the remaining time for following the links once a pack is found.
    const auto latest = Clock::now() + (mDeadline - Clock::now()) * 3 / 4; // there may be none
    // A limit of 3 MiB gives 4 blocks, and one of 0 still gives 1.
    for (uint64_t blocks = limit / kBlockSize + 1; blocks > 0 && end > 0 && HasTimeUntil(latest); --blocks) {
        const uint64_t start = end - std::min(end, kBlockSize);
        uint32_t count = 0;
        mFile.SetFilePointer(static_cast<int64_t>(start), HSX::File::kFromStart);
        if (mFile.Read(block.data(), static_cast<uint32_t>(end - start + kKeySize - 1), count) < 0) return false;
        std::span<const uint8_t> bytes = std::span(block).first(count);
        for (int64_t key; (key = FindLastPartitionKey(bytes)) >= 0; bytes = bytes.first(key + kKindByte - 1))
            if (ReadPartition(start + key, partition)) return true;
        // The last scan may have met a pack of which only the first bytes were written.
        if (start + kLongestPackHead <= scannedSize) return false;
        end = start;
    }
    return false;
}

// Leaves `record` untouched unless the whole head is valid. Near the end of the file fewer than 89
// bytes may do: with a length field of 4 bytes the fields begin at 20, and 84 bytes must be there.
bool PartitionScanner::ReadPartition(uint64_t offset, PartitionRecord& record) {
    std::array<uint8_t, kLongestPackHead> bytes;
    uint32_t count = 0;
    if (mFile.SetFilePointer(static_cast<int64_t>(offset), HSX::File::kFromStart) < 0 ||
        mFile.Read(bytes.data(), bytes.size(), count) < 0 || count < kKeySize)
        return false;
    if (!std::equal(std::begin(kPartitionKey), std::end(kPartitionKey), bytes.begin()) ||
        !IsPartitionKind(bytes[kKindByte]))
        return false;
    uint32_t lengthSize = 0;
    uint64_t length = 0;
    if (!MXFUtils::DecodeBERLength(std::span(bytes).subspan(kKeySize, std::min(count - kKeySize, kLongestLengthField)),
                                   lengthSize, length) ||
        length < kPackFieldsSize || count < kKeySize + lengthSize + kPackFieldsSize)
        return false;

    const uint8_t* pack = bytes.data() + kKeySize + lengthSize;
    record = {.mThisPartition = ReadNumber(pack + 8, 8),
              .mPreviousPartition = ReadNumber(pack + 16, 8),
              .mFooterPartition = ReadNumber(pack + 24, 8),
              .mHeaderByteCount = ReadNumber(pack + 32, 8),
              .mIndexByteCount = ReadNumber(pack + 40, 8),
              .mIndexSID = static_cast<uint32_t>(ReadNumber(pack + 48, 4)),
              .mBodyOffset = ReadNumber(pack + 52, 8),
              .mBodySID = static_cast<uint32_t>(ReadNumber(pack + 60, 4)),
              .mPackSize = kKeySize + lengthSize + length};
    ZEL_TRACE(kCategory, 6,
              "Partition info: " << std::showbase << std::hex
                                 << "\r\npartition.thisPartition : " << record.mThisPartition
                                 << "\r\npartition.previousPartition : " << record.mPreviousPartition
                                 << "\r\npartition.footerPartition : " << record.mFooterPartition << std::dec
                                 << "\r\npartition.headerByteCount : " << record.mHeaderByteCount
                                 << "\r\npartition.indexByteCount : " << record.mIndexByteCount
                                 << "\r\npartition.indexSID : " << record.mIndexSID
                                 << "\r\npartition.bodyOffset : " << std::hex << record.mBodyOffset
                                 << "\r\npartition.bodySID : " << std::dec << record.mBodySID);
    return true;
}
