#include "Module/CaptionPackets.h"

#include "FileModel/MediaFileDescriptor.h"
#include "Readers/AncPacketReader.h"
#include "mxf/Klv.h"
#include "zelcore/Debug.h"

#include <algorithm>

namespace Zarquin {

using namespace MSDK::Pro;

namespace {

constexpr size_t kShortestElement = 20;
/// Less is no packet but what aligns the last one.
constexpr size_t kShortestPacket = 32;
constexpr size_t kPacketHeader = 14;

/// Version and number of the element, in the last byte, are free.
constexpr KLV::Key kAncElement("06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.02.01");

/// Of each edit unit that is scanned.
constexpr uint64_t kScannedBytes = 65536;

uint32_t ReadNumber(std::span<const uint8_t> bytes, size_t offset, size_t size) {
    uint32_t number = 0;
    for (const uint8_t byte : bytes.subspan(offset, size)) number = number << 8 | byte;
    return number;
}

/// Reads the packet at the start of the bytes and takes it off them. False when it is damaged.
bool ReadPacket(std::span<const uint8_t>& bytes, ANCPacket& packet) {
    packet.mLineNumber = static_cast<uint16_t>(ReadNumber(bytes, 0, 2));
    packet.mWrappingType = bytes[2];
    packet.mSampleCoding = bytes[3];
    packet.mSampleCount = static_cast<uint16_t>(ReadNumber(bytes, 4, 2));
    const uint32_t chunkSize = ReadNumber(bytes, 6, 4), chunkCount = ReadNumber(bytes, 10, 4);
    bytes = bytes.subspan(kPacketHeader);
    if (chunkSize == 0 || chunkCount > bytes.size() / chunkSize) return false;
    for (uint32_t i = 0; i < chunkCount; ++i) {
        const auto chunk = bytes.first(std::min<size_t>(chunkSize, packet.mSampleCount));
        packet.mPayload.emplace_back(chunk.begin(), chunk.end());
        bytes = bytes.subspan(chunkSize);
    }
    return true;
}

bool HoldsCaptions(const ANCPacket& packet) { return GetCaptionKind(packet) != CaptionKind::none; }

} // namespace

CaptionKind GetCaptionKind(const ANCPacket& packet) {
    constexpr size_t kOP47Header = 16;
    if (packet.mPayload.empty() || packet.mPayload.front().size() < 2) return CaptionKind::none;
    const std::vector<uint8_t>& bytes = packet.mPayload.front();
    if (bytes[0] == 0x61 && bytes[1] == 0x01) return CaptionKind::cea708;
    if (bytes[0] == 0x43 && bytes[1] == 0x02 && bytes.size() > kOP47Header) return CaptionKind::op47;
    return CaptionKind::none;
}

bool ParseANCPackets(std::span<const uint8_t> element, std::vector<ANCPacket>& packets) {
    packets.clear();
    if (element.size() < kShortestElement) return false;
    uint32_t count = ReadNumber(element, 0, 2);
    for (element = element.subspan(2); count > 0 && element.size() >= kShortestPacket; --count) {
        ANCPacket packet;
        if (!ReadPacket(element, packet)) break;
        packets.push_back(std::move(packet));
    }
    return !packets.empty();
}

bool ScanForCaptions(ANCPacketReader& reader, const MediaFileDescriptor& videoFile, int64_t distance) {
    const int64_t step = zelcore::debug::DebugDatabase::Instance().GetInteger("Zarquin.StepWidthToScanForCaptions", 0);
    // A file may claim any length. Half the largest number leaves room for the next step.
    const int64_t duration = std::min(videoFile.mVideoFormat->mDuration, INT64_MAX / 2);
    ANCPacketReader::ElementEditUnit record;
    std::vector<ANCPacket> packets;
    const auto readPackets = [&](int64_t frame) {
        packets.clear();
        if (!reader.ReadNextPacket(record, frame)) return false;
        const KLV::Key& key = record.packet->key();
        if (!std::equal(key.data(), key.data() + KLV::Key::kSize - 1, kAncElement.data()))
            ZEL_TRACE("Zarquin", 6,
                      "Found non-standard ANC frame element ID: " << Utils::wstringToString(key.toString()));
        KLV::Value& value = record.packet->value();
        ParseANCPackets(DataIO::readBytes(value, std::min(value.totalLength(), kScannedBytes)), packets);
        return true;
    };
    // Mostly they are there from the start.
    for (int64_t frame = 0; frame < duration && readPackets(frame);) {
        if (std::ranges::any_of(packets, HoldsCaptions)) return true;
        frame = step > 0 ? frame + step : frame > 0 ? frame * 2 : 1;
    }
    // Subtitles may begin late, end soon and leave out what lies between.
    int looks = 0; // a piece may claim more than the clip has
    for (int64_t frame = distance; step <= 0 && distance > 0 && frame < duration && looks < kMostCaptionLooks;
         frame += distance, ++looks) {
        readPackets(frame);
        if (std::ranges::any_of(packets, HoldsCaptions)) return true;
    }
    return false;
}

} // namespace Zarquin
