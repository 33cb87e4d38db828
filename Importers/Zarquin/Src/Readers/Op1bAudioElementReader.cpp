/*
 * Reads sound that is spread over partitions: the edit unit selects one from the offsets that the
 * random index pack lists for the track's body SID.
 */
#include "Readers/Op1bAudioElementReader.h"

#include "FileModel/CustomReader.h"
#include "Readers/BodyPackets.h"

namespace Zarquin {

const std::vector<uint64_t>& CustomOp1bAudioElementReader::GetPartitionOffsets(uint32_t bodySID) {
    const auto& pack = *mReader->rip();
    // A different number of entries makes the lists of all tracks stale.
    if (pack.size() != mListedPartitions) mPartitionOffsets.clear();
    mListedPartitions = pack.size();
    const auto [known, isNew] = mPartitionOffsets.try_emplace(bodySID);
    if (isNew) known->second = pack.find(bodySID);
    return known->second;
}

void CustomOp1bAudioElementReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    if (!mReader->rip()) return;
    const auto& offsets = GetPartitionOffsets(mBodySIDBase + mTrack);
    if (mNextEditUnit >= offsets.size()) return;
    auto* const partition = mReader->partitionAtOffset(offsets[mNextEditUnit]);
    if (!partition) return;
    partition->rewind();
    out.packet = FindInBody(*partition, IsNoFill);
    // Without a packet, the next call tries the same partition again.
    if (out.packet) ++mNextEditUnit;
}

} // namespace Zarquin
