#pragma once

#include "HSX/File.h"
#include "mxf/Forward.h"
#include "zelcore/Threads.h"

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <string>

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

    /// One scan, which looks for a pack in at most about `limit` bytes before the end of the file.
    void GenerateRIP(uint64_t limit);
    /// The partitions found so far, as a pack that a reader can load. Empty, never null, when there are none.
    std::unique_ptr<MSDK::Pro::Packs::RandomIndexPack> BuildRandomIndexPack() const;
    /// In file order.
    std::deque<PartitionRecord> GetPartitionList() const;

    /** Reads the length of a KLV packet. False when the bytes end inside it, the length has no end or is 2^63 or
     *  more. */
    static bool DecodeLengthField(std::span<const uint8_t> bytes, uint32_t& fieldSize, uint64_t& length);

private:
    /// The header of the packet at the file's position, which then stands at the first byte of its value.
    struct KLVHeader {
        uint8_t mKey[16];
        uint32_t mSize = 0;
        uint64_t mValueLength = 0;
    };

    bool WalkPartitions(uint64_t limit);
    /// Puts the file's position on the last partition pack; false when there is nothing new.
    bool Refresh(uint64_t limit);
    bool ReadKLVHeader(KLVHeader& header);
    bool ReadPartition(PartitionRecord& record);

    const std::u16string mFilePath;
    HSX::File mFile; ///< open only while a scan runs
    std::deque<PartitionRecord> mPartitions;
    int64_t mLastEndMarker = -1;                                         ///< where the last scan began to search
    mutable zelcore::threads::RecursiveMutex mMutex{"PartitionScanner"}; ///< guards all of it, for a whole scan
};
