#pragma once

#include "Readers/TrackPacketReader.h"

#include <memory>

namespace Zarquin {

class MediaFileDescriptor;

/// Reads the track of VBI lines (SMPTE ST 436) in a file's first essence container.
class VBIPacketReader final : public TrackPacketReader {
public:
    /// Null when the file has no such track, or no picture. The file must stay open while the reader is used.
    static std::unique_ptr<VBIPacketReader> Create(std::shared_ptr<MediaFileDescriptor> file);

private:
    VBIPacketReader() = default;
    bool Initialize(MediaFileDescriptor& file);
};

} // namespace Zarquin
