#pragma once

#include "ArriMxf/ArriMxf.h"
#include "mxf/Partitions.h"

#include <span>

namespace ArriMxf {

struct Span {
    uint64_t offset = 0, size = 0;
};

/// What the header metadata say of a clip.
struct ClipDescription {
    /// Adds what the partition tells; sets that are damaged are passed over. Throws IOError.
    void Read(MSDK::Pro::MXFIO::Partition& partition);
    /// After the last Read: fills what the file left open.
    void Complete();

    std::optional<arrimxf_picture_descriptor_t> picture;
    MSDK::Pro::Types::Rational editRate;
    int64_t duration = 0; ///< 0 or less: not told
    uint32_t bodySID = 0, indexSID = 0;
    uint32_t imageStartOffset = 0, imageEndOffset = 0;

    std::optional<arrimxf_picture_descriptor_t::Raw> raw;
    std::optional<arrimxf_picture_descriptor_t::Texture> texture;

    // Of the older container.
    std::vector<uint8_t> frameHeader;
    Span frameHeaderSpan;
};

/// From the frame header of the older container. False for other bytes.
bool ReadShotFromFrameHeader(std::span<const uint8_t> header, arrimxf_dyn_metadata_t& shot);
/// From the data element of a frame in the SMPTE container. Throws where it is damaged.
void ReadShotFromDataElement(std::span<const uint8_t> element, arrimxf_dyn_metadata_t& shot);

} // namespace ArriMxf
