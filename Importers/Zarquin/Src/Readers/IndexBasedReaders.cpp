/*
 * Fetches packets by edit unit through the index table, counting mNextEditUnit up with each fetch.
 */
#include "Readers/IndexBasedReaders.h"

#include "Index/IndexTable.h"
#include "mxf/Klv.h"

namespace Zarquin {

void CustomIndexBasedElementReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    uint32_t keyFrameDistance = 0;
    out.packet =
        mIndexTable->GetVideoPacket(mReader, static_cast<int64_t>(mNextEditUnit++), out.flags, keyFrameDistance);
    out.keyFrameOffset = static_cast<int8_t>(keyFrameDistance);
}

void CustomIndexBasedAudioElementReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    // At the end just the packet is dropped: the other fields of `out` keep their values and the
    // counter stays.
    if (static_cast<int64_t>(mNextEditUnit) >= mIndexTable->GetDuration()) {
        out.packet.reset();
        return;
    }
    out.reset();
    const auto editUnit = static_cast<int64_t>(mNextEditUnit++);
    out.packet = mIndexTable->GetAudioPacket(mReader, editUnit, mTrack);
}

} // namespace Zarquin
