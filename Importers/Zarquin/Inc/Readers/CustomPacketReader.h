#pragma once

#include "mxf/Klv.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

/** Gives the packet of data that belongs to a picture: ancillary data, VBI lines or Dolby metadata. The decode requests
 *  hold it by shared pointer and call it under the clip file's lock. */
class CustomPacketReader {
public:
    virtual ~CustomPacketReader() = default;
    /// Fills `packet` for an edit unit and returns it; empty when the edit unit has none.
    virtual std::unique_ptr<MSDK::Pro::KLV::Packet>& ReadPacket(std::unique_ptr<MSDK::Pro::KLV::Packet>& packet,
                                                                uint64_t editUnit) = 0;
};

} // namespace Zarquin
