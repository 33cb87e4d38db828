#pragma once

#include "mxf/IndexTables.h"
#include "mxf/Partitions.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

class CustomReader;

using MSDK::Pro::IndexTables::kParameterSetBytes;

/** The first partition with essence: the header partition or, when that has none, the next one of the body with the
 *  pictures. Null when there is none. */
MSDK::Pro::MXFIO::Partition* FindEssencePartition(CustomReader& reader);

inline bool IsNoFill(const MSDK::Pro::KLV::Packet* packet) { return !MSDK::Pro::KLV::isFill(packet->key()); }

/// Whether the partition's body holds more than fill. Leaves the partition rewound.
bool HasEssence(MSDK::Pro::MXFIO::Partition& partition);

/// The next packet of a partition's body that passes the test; null when there is none.
template <class Test>
std::unique_ptr<MSDK::Pro::KLV::Packet> FindInBody(MSDK::Pro::MXFIO::Partition& partition, Test isWanted) {
    auto packet = partition.nextBodyKLV();
    while (packet && !isWanted(packet.get())) packet = partition.nextBodyKLV();
    return packet;
}

/// Bytes before an edit unit when all have one size. Numbers out of all reason give a place that no file has.
constexpr uint64_t GetBytesBefore(uint64_t editUnit, uint64_t size) {
    constexpr uint64_t kNowhere = uint64_t{1} << 62;
    return size != 0 && editUnit > kNowhere / size ? kNowhere : editUnit * size;
}

} // namespace Zarquin
