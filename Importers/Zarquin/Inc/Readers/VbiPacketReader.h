#pragma once

#include "Readers/CustomPacketReader.h"
#include "mxf/EssenceReaders.h"

#include <memory>

namespace Zarquin {

class MediaFileDescriptor;

/// Reads the track of VBI lines (SMPTE ST 436) in a file's first essence container.
class VBIPacketReader final : public CustomPacketReader {
public:
    /// Null when the file has no such track, or no picture. The file must stay open while the reader is used.
    static std::unique_ptr<VBIPacketReader> Create(std::shared_ptr<MediaFileDescriptor> file);

    std::unique_ptr<MSDK::Pro::KLV::Packet>& ReadPacket(std::unique_ptr<MSDK::Pro::KLV::Packet>& packet,
                                                        uint64_t editUnit) override;

private:
    VBIPacketReader() = default;
    bool Initialize(std::shared_ptr<MediaFileDescriptor> file);

    std::unique_ptr<MSDK::Pro::MXFIO::ContentStorageReader> mContentStorageReader;
    std::unique_ptr<MSDK::Pro::MXFIO::ElementReader> mElementReader;
};

} // namespace Zarquin
