#pragma once

#include "Readers/CustomPacketReader.h"
#include "mxf/EssenceReaders.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

/// Reads the packets of one data track through an element reader of its own. It has no lock.
class TrackPacketReader : public CustomPacketReader {
public:
    std::unique_ptr<MSDK::Pro::KLV::Packet>& ReadPacket(std::unique_ptr<MSDK::Pro::KLV::Packet>& packet,
                                                        uint64_t editUnit) override;

protected:
    std::unique_ptr<MSDK::Pro::MXFIO::ElementReader> mElementReader;
};

} // namespace Zarquin
