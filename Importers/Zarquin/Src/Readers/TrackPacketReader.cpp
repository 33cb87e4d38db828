#include "Readers/TrackPacketReader.h"

#include "mxf/Exceptions.h"

namespace Zarquin {

std::unique_ptr<MSDK::Pro::KLV::Packet>& TrackPacketReader::ReadPacket(std::unique_ptr<MSDK::Pro::KLV::Packet>& packet,
                                                                       uint64_t editUnit) {
    packet.reset();
    if (!mElementReader || !mElementReader->seek(editUnit)) return packet;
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
