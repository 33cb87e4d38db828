#pragma once

#include "Readers/CustomPacketReader.h"
#include "mxf/EssenceReaders.h"
#include "mxf/Forward.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

class MediaFileDescriptor;

/// Reads the packets of one data track through an element reader of its own. It has no lock.
class TrackPacketReader : public CustomPacketReader {
public:
    std::unique_ptr<MSDK::Pro::KLV::Packet>& ReadPacket(std::unique_ptr<MSDK::Pro::KLV::Packet>& packet,
                                                        uint64_t editUnit) override;

protected:
    /// From now on edit units count from the one that belongs to the file's first picture that is shown.
    void BeginAtOrigin(const MSDK::Pro::Metadata::Structural::Track& track, const MediaFileDescriptor& file);

    uint64_t mOrigin = 0; ///< stored edit units before the first one that counts
    std::unique_ptr<MSDK::Pro::MXFIO::ElementReader> mElementReader;
};

} // namespace Zarquin
