#pragma once

#include "mxf/IndexTables.h"
#include "mxf/Partitions.h"

#include <cstdint>
#include <memory>
#include <optional>

namespace Zarquin {

/** Reads the index-table segments of one partition, one after the other, also where the library refuses to list them
 *  or to read one. One thread at a time, like the partition's reader. */
class IndexSegmentReader {
public:
    using Segment = MSDK::Pro::IndexTables::IndexTableSegment;

    /// `operation` names the caller in traces of segments that are hard to read.
    IndexSegmentReader(MSDK::Pro::MXFIO::Reader& reader, MSDK::Pro::MXFIO::Partition& partition, const char* operation)
        : mReader(reader), mPartition(partition), mOperation(operation) {}

    /// Null behind the last one. What cannot be read is left out. Throws IOError when the file cannot be read.
    std::unique_ptr<Segment> Next();
    /// Where the key of the last one stands in the file.
    uint64_t GetKeyOffset() const { return mLastKey.value_or(0); }

    /// The library could not list the segments.
    bool IsUnlisted() const { return mIsUnlisted; }
    /// The reading ended because it met one packet twice.
    bool IsStalled() const { return mIsStalled; }

private:
    std::unique_ptr<MSDK::Pro::KLV::Packet> NextPacket();
    std::unique_ptr<MSDK::Pro::KLV::Packet> NextUnlistedPacket();
    std::unique_ptr<Segment> Parse(MSDK::Pro::KLV::Packet& packet) const;

    MSDK::Pro::MXFIO::Reader& mReader;
    MSDK::Pro::MXFIO::Partition& mPartition;
    const char* const mOperation;
    std::optional<uint64_t> mCursor;
    std::optional<uint64_t> mLastKey; ///< where the last packet's key stands
    bool mIsUnlisted = false;
    bool mIsStalled = false;
};

} // namespace Zarquin
