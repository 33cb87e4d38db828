/*
 * Hands out the index table segments of one partition, one at a time. Next takes packets from the
 * library until that reports an invalid format; from then on the reader goes through the packets
 * itself and checks each one. Packets that can't be parsed are passed over.
 */
#include "Index/IndexSegmentReader.h"

#include "Index/CustomIndexTableSegment.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"

namespace Zarquin {

using namespace MSDK::Pro;

namespace {

/// Nothing larger counts as a segment where the library does not vouch for it.
constexpr uint64_t kLargestUnlistedPacket = 5'242'880;

} // namespace

std::unique_ptr<IndexSegmentReader::Segment> IndexSegmentReader::Next() {
    while (const auto packet = NextPacket()) {
        // A packet at the place of the previous one means that the walk no longer moves on. Null
        // is returned then as at the end, and mIsStalled tells the two apart.
        mIsStalled = mLastKey == packet->keyAbsoluteOffset();
        if (mIsStalled) return nullptr;
        mLastKey = packet->keyAbsoluteOffset();
        if (auto segment = Parse(*packet)) return segment;
    }
    return nullptr;
}

std::unique_ptr<KLV::Packet> IndexSegmentReader::NextPacket() {
    try {
        if (!mIsUnlisted) return mPartition.nextIndexTableSegmentsKLV(mCursor);
    } catch (const Exceptions::InvalidFormat&) {
        mIsUnlisted = true;
        // Resumes at the cursor, or where the index begins while there is none.
        mReader.dataSource()->seek(mCursor.value_or(mPartition.indexTableAbsoluteOffset()));
    }
    return NextUnlistedPacket();
}

std::unique_ptr<KLV::Packet> IndexSegmentReader::NextUnlistedPacket() {
    try {
        while (!mPartition.atEndOfIndexTable()) {
            auto packet = mReader.klvReader().nextKLV(kLargestUnlistedPacket);
            // A wrong size of the index may let it reach into the essence.
            if (KLV::isEssence(packet->key())) break;
            if (KLV::isLocalSet(packet->key()) && packet->length() <= kLargestUnlistedPacket &&
                mReader.isCredibleSegment(mPartition, packet->keyAbsoluteOffset(), packet->klvLength()))
                return packet;
        }
    } catch (const Exceptions::IOError&) {
        throw;
    } catch (const Exceptions::BaseException&) {
        // No packets follow.
    }
    return nullptr;
}

// Null if neither class accepts the packet, which sends Next to the following one.
std::unique_ptr<IndexSegmentReader::Segment> IndexSegmentReader::Parse(KLV::Packet& packet) const {
    try {
        return std::make_unique<CustomIndexTableSegment>(packet);
    } catch (const Exceptions::IOError&) {
        throw;
    } catch (const Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin.IndexTable", 1,
                  "Zarquin caught the following exception during " << mOperation << "(): " << exception.what());
    }
    try {
        return std::make_unique<Segment>(packet);
    } catch (const Exceptions::IOError&) {
        throw;
    } catch (const Exceptions::BaseException&) {
        return nullptr;
    }
}

} // namespace Zarquin
