/*
 * Reads the packet of a data track for an edit unit of the clip. A derived reader first calls
 * BeginAtOrigin and sets mElementReader; until then ReadPacket gives no packet.
 */
#include "Readers/TrackPacketReader.h"

#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "mxf/Exceptions.h"

namespace Zarquin {

void TrackPacketReader::BeginAtOrigin(const Structural::Track& track, const MediaFileDescriptor& file) {
    const bool isFirstPiece = file.mStartPosition == 0;
    // With an origin of 2 and 3 leading frames, edit unit 10 is read at 15 in the first piece and
    // at 12 in a later one.
    mOrigin = GetOrigin(track) + (isFirstPiece ? file.mVideoFormat->mLeadingFrames : 0);
}

std::unique_ptr<MSDK::Pro::KLV::Packet>& TrackPacketReader::ReadPacket(std::unique_ptr<MSDK::Pro::KLV::Packet>& packet,
                                                                       uint64_t editUnit) {
    packet.reset();
    if (!mElementReader || !mElementReader->seek(mOrigin + editUnit)) return packet;
    MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit record;
    try {
        mElementReader->nextEditUnit(0, record);
    } catch (const MSDK::Pro::Exceptions::KeyNotFound&) {
        // This picture has no data.
    }
    packet = std::move(record.packet);
    return packet;
}

} // namespace Zarquin
