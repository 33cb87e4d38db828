#pragma once

#include "HSX/File.h"
#include "mxf/Forward.h"

#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

/** Finds the partitions of a file that is still being written and so has neither footer nor random index pack.
 *
 *  It looks for the last partition pack from the end of the file and follows the packs back to one that it knows. Each
 *  scan therefore reads only what was written since the last one. Shared by all who read the file, from any thread. */
class PartitionScanner {
public:
    struct PartitionRecord {
        uint64_t mThisPartition;
        uint64_t mPreviousPartition;
        uint64_t mFooterPartition;
        uint64_t mHeaderByteCount;
        uint64_t mIndexByteCount;
        uint32_t mIndexSID;
        uint64_t mBodyOffset;
        uint32_t mBodySID;
        uint64_t mPackSize; ///< bytes of the partition pack with its key and length
    };

    explicit PartitionScanner(std::u16string path) : mFilePath(std::move(path)) {}

    /** One scan, which looks for a pack in at most about `limit` bytes before the end of the file. False when that
     *  would take longer than `most`: the list then ends before the file does, and the next scan goes on. */
    bool GenerateRIP(uint64_t limit, std::chrono::milliseconds most = std::chrono::hours(24));
    /// The partitions found so far, as a pack that a reader can load. Empty, never null, when there are none.
    std::unique_ptr<MSDK::Pro::Packs::RandomIndexPack> BuildRandomIndexPack() const;
    /// In file order.
    std::deque<PartitionRecord> GetPartitionList() const;
    std::optional<PartitionRecord> GetLastPartition() const;

private:
    using Clock = std::chrono::steady_clock;
    /// Asked before each step of a scan, which ends without time.
    bool HasTimeUntil(Clock::time_point end);
    void WalkPartitions(uint64_t limit);
    /// False when nothing was written since the last scan, or no partition.
    bool FindLastPartition(uint64_t limit, PartitionRecord& partition);
    bool ReadPartition(uint64_t offset, PartitionRecord& record);

    const std::u16string mFilePath;
    std::timed_mutex mScanMutex; ///< held for a whole scan; guards what follows
    HSX::File mFile;             ///< open only while a scan runs
    Clock::time_point mDeadline; ///< of that scan
    bool mIsLate = false;        ///< it ended there
    uint64_t mScannedSize = 0;   ///< size of the file at the last scan
    /// What late scans found, from the end that the file had then towards its start.
    std::vector<PartitionRecord> mFound;
    uint64_t mFoundSize = 0;   ///< of the file then
    mutable std::mutex mMutex; ///< guards the list, which only a scan changes
    std::deque<PartitionRecord> mPartitions;
};
