/*
 * Brings one frame's caption bytes to triplets by peeling off wrappings, outermost first: line
 * data, then the ancillary packet's header, then the distribution packet. Bytes that match none of
 * these are taken as triplets or bare pairs.
 */
#include "zelcaptioning/CaptionBytes.h"

#include <algorithm>

namespace zelcaptioning {
namespace {

constexpr size_t kTriplet = 3;
/// First byte of a valid triplet of CEA-608's field 1; one more for field 2.
constexpr uint8_t kField1 = 0xfc;

// SMPTE ST 334-1: data identifiers and a count lead the packet.
constexpr uint8_t kCaptionData = 0x61, kDistributionPacket = 0x01, kLineData = 0x02;
constexpr size_t kPacketHeader = 3;

std::vector<uint8_t> ReadDistributionPacket(std::span<const uint8_t> packet) {
    // SMPTE ST 334-2: identifier, length, frame rate, flags and counter, then sections.
    constexpr size_t kHeader = 7;
    constexpr uint8_t kTimeCode = 0x71, kCaptions = 0x72;
    constexpr size_t kTimeCodeSize = 5;
    size_t at = kHeader;
    // The time code section is optional; with it the captions section starts at byte 12 instead of
    // 7.
    if (at < packet.size() && packet[at] == kTimeCode) at += kTimeCodeSize;
    if (at + 2 > packet.size() || packet[at] != kCaptions) return {};
    // The low five bits count triplets: 0x74 means 20, so 60 bytes, or fewer when the packet ends
    // early.
    const size_t size = (packet[at + 1] & 0x1f) * kTriplet;
    const auto triplets = packet.subspan(at + 2);
    return {triplets.begin(), triplets.begin() + static_cast<ptrdiff_t>(std::min(size, triplets.size()))};
}

bool StartsWith(std::span<const uint8_t> bytes, uint8_t first, uint8_t second) {
    return bytes.size() >= 2 && bytes[0] == first && bytes[1] == second;
}

} // namespace

std::vector<uint8_t> GetCaptionTriplets(std::span<const uint8_t> bytes) {
    if (StartsWith(bytes, kCaptionData, kLineData) && bytes.size() >= kPacketHeader + kTriplet) {
        const bool isField1 = bytes[kPacketHeader] & 0x80;
        return {static_cast<uint8_t>(isField1 ? kField1 : kField1 + 1), bytes[kPacketHeader + 1],
                bytes[kPacketHeader + 2]};
    }
    if (StartsWith(bytes, kCaptionData, kDistributionPacket)) {
        bytes = bytes.subspan(std::min(kPacketHeader, bytes.size()));
    }
    if (StartsWith(bytes, 0x96, 0x69)) return ReadDistributionPacket(bytes);
    // Length can't settle it, as six bytes may be two triplets or three pairs, so the first byte
    // must be 0xf8 or more too.
    if (bytes.size() % kTriplet == 0 && !bytes.empty() && bytes[0] >= 0xf8) return {bytes.begin(), bytes.end()};

    std::vector<uint8_t> triplets;
    // An odd last byte is dropped.
    for (size_t i = 0; i + 2 <= bytes.size(); i += 2)
        triplets.insert(triplets.end(), {kField1, bytes[i], bytes[i + 1]});
    return triplets;
}

} // namespace zelcaptioning
