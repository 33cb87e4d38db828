#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace Zarquin {

class ANCPacketReader;
class MediaFileDescriptor;

/// One packet of ancillary data, as SMPTE ST 436 stores it.
struct ANCPacket {
    uint16_t mLineNumber = 0;
    uint8_t mWrappingType = 0;
    uint8_t mSampleCoding = 0;
    uint16_t mSampleCount = 0;
    /// Normally one chunk, which begins with the two identifiers that tell what the packet carries.
    std::vector<std::vector<uint8_t>> mPayload;
};

enum class CaptionKind {
    none,
    cea708, ///< caption distribution packet, SMPTE ST 334
    op47,   ///< teletext subtitles, SMPTE RDD 8
};
CaptionKind GetCaptionKind(const ANCPacket& packet);

/// Cuts the value of an ANC frame element into its packets. False when there is none; a damaged rest is left out.
bool ParseANCPackets(std::span<const uint8_t> element, std::vector<ANCPacket>& packets);
/// Places at which the search for captions reads a clip that has none. They take a hard disk some seconds, and pass
/// over no subtitle of two seconds in a quarter of an hour.
constexpr int kMostCaptionLooks = 500;
/** Whether the reader's track carries captions, judged by a few of its edit units and then by one in every `distance`;
 *  0 leaves it at the few. */
bool ScanForCaptions(ANCPacketReader& reader, const MediaFileDescriptor& videoFile, int64_t distance);

} // namespace Zarquin
