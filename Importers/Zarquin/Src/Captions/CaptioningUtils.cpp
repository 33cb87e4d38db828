/*
 * Turns raw caption packets into JSON texts, one for each track that has captions, and hands
 * caption text to the host. CollectRawCaptionData reads packets until the source stops, sorting
 * them by format into timed chunks or one TTML text. ConvertRawCaptionData then decodes a single
 * one of these sources. GetCaptionData stands apart: it answers the host's request for the size or
 * the bytes of a finished text.
 */
#include "Captions/CaptioningUtils.h"

#include "zelcore/Debug.h"
#include "zelcore/Guid.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <cstring>

namespace CaptioningUtils {

using zelcaptioning::CaptionTrackList;
using zelcaptioning::DataChunk;
using zelcaptioning::StreamFormat;

namespace {

const zelcore::utility::Guid kCaptionDataFormat("1E2AB699-96C2-4D8B-B6D9-A1478CF30598");

// The host's codes of what a packet holds.
constexpr uint32_t kFormatCEA608 = 608;
constexpr uint32_t kFormatCEA708 = 708;
constexpr uint32_t kFormatByteStream = 1;
constexpr uint32_t kFormatTTML = 0x54544D4C;

constexpr uint64_t kPayloadCapacity = 275;

/// Frame numbers.
constexpr int32_t kTimeDisplay = 999;

/// Null for a time that is none.
std::shared_ptr<DataChunk> MakeChunk(const host::CaptionPacketRecord& packet) {
    int64_t dividend;
    // The time is position * rateDen / rateNum: position 30 at 30000/1001 gives 30030 / 30000 =
    // 1.001. A zero rate or a product beyond 64 bits gives no chunk.
    if (packet.rateNum == 0 || __builtin_mul_overflow(packet.rateDen, packet.position, &dividend)) return nullptr;
    const auto time = zelmediatypes::RatioTimeToTime({dividend, packet.rateNum});
    const uint64_t size = packet.buffer ? packet.size : 0;
    // The bytes are copied, so the reader can reuse its one payload buffer for the next packet.
    return std::make_shared<DataChunk>(time, std::vector<uint8_t>(packet.buffer, packet.buffer + size));
}

/// Packets that say they are larger than their place are dropped.
void AddPacket(const host::CaptionPacketRecord& packet, ChunkMap& chunks, std::string& ttml) {
    const auto add = [&](StreamFormat format) {
        const auto chunk = packet.size <= kPayloadCapacity ? MakeChunk(packet) : nullptr;
        if (chunk) chunks[format].push_back(chunk);
    };
    switch (packet.format) {
    case kFormatCEA608:
        return add(StreamFormat::kCEA608);
    case kFormatCEA708:
        return add(StreamFormat::kCEA708);
    case kFormatByteStream:
        // An empty packet must not make an entry here, since ConvertBestSource passes over CEA-708
        // as soon as there is a byte stream.
        if (packet.size > 0) add(StreamFormat::kByteStream);
        return;
    case kFormatTTML:
        // This text lies in the packet itself, not in the payload buffer, and so has a limit of
        // its own. Pieces are joined in the order they are read.
        if (packet.size <= sizeof(packet.text)) ttml.append(packet.text, packet.size);
        return;
    default:
        return;
    }
}

std::shared_ptr<CaptionTrackList> Decode(StreamFormat format, const std::vector<std::shared_ptr<DataChunk>>& chunks) {
    zelcaptioning::EncodedStream stream;
    stream.SetData(format, chunks);
    return stream.ConvertToCaptioningDataModel();
}

/// Tracks of the first source that has captions.
std::shared_ptr<CaptionTrackList> ConvertBestSource(const PictureSize& size, const ChunkMap& chunks,
                                                    const std::string& ttml) {
    auto tracks = std::make_shared<CaptionTrackList>();
    // at() throws for a missing key, so the map must hold all three formats, even if their lists
    // are empty.
    const auto& cea708 = chunks.at(StreamFormat::kCEA708);
    const auto& cea608 = chunks.at(StreamFormat::kCEA608);
    const auto& byteStream = chunks.at(StreamFormat::kByteStream);
    // CEA-708 is used only without a byte stream. If both are there, CEA-608 comes first, then
    // TTML, and the byte stream last.
    if (!cea708.empty() && byteStream.empty()) {
        try {
            return Decode(StreamFormat::kCEA708, cea708);
        } catch (const std::exception& exception) {
            zelcore::logging::LogException(exception, "CaptioningUtils::ConvertRawCaptionData");
        }
    } else if (!cea608.empty()) {
        return Decode(StreamFormat::kCEA608, cea608);
    } else if (!ttml.empty()) {
        zelcaptioning::SerializeInFromString(ttml, *tracks, kTimeDisplay, size.width, size.height);
    } else if (!byteStream.empty()) {
        return Decode(StreamFormat::kByteStream, byteStream);
    }
    return tracks;
}

} // namespace

int32_t GetCaptionData(host::CaptionDataRecord& record, const std::string& text) {
    const bool isKnown = record.format && zelcore::utility::Guid(std::string_view(record.format)) == kCaptionDataFormat;
    const std::string_view data = isKnown ? std::string_view(text) : std::string_view();
    // Without a buffer the host only asks how much room it needs. An unknown format is no error
    // but counts as empty text.
    if (!record.buffer) {
        record.isSizeOnly = 1;
        record.size = static_cast<uint32_t>(data.size());
        return host::kNoError;
    }
    // A size of 0 means no limit, so the buffer must then hold the whole text. With 10 bytes of
    // text and size 4, 4 bytes are written and reported, with no terminator.
    const size_t capacity = record.size != 0 ? record.size : data.size();
    const std::string_view written = data.substr(0, capacity);
    std::ranges::copy(written, record.buffer);
    *record.sizeOut = written.size();
    return host::kNoError;
}

std::vector<std::string> ConvertRawCaptionData(const PictureSize& size, const ChunkMap& chunks,
                                               const std::string& ttml) {
    std::map<StreamFormat, std::shared_ptr<zelcaptioning::CaptionList>> tracks;
    ConvertBestSource(size, chunks, ttml)->GetCaptionTracks(tracks);
    std::vector<std::string> texts;
    for (const auto& [format, captions] : tracks) {
        if (captions->IsEmpty()) continue;
        // Must come before ToJSON, so that the text holds the updated IDs.
        zelcaptioning::UpdateAnchorIDs(format, *captions);
        texts.push_back(captions->ToJSON());
    }
    return texts;
}

std::vector<std::string> CollectRawCaptionData(const PictureSize& size, const uint64_t (&settings)[2],
                                               const RawCaptionSource& source) {
    RawCaptionSourceState state{{settings[0], settings[1], 0}};
    uint32_t status = source.open(state);
    // Leaves without calling finish; after any other status the source is finished below.
    if (status == host::kNoMoreCaptions) return {};

    ChunkMap chunks{{StreamFormat::kCEA608, {}}, {StreamFormat::kCEA708, {}}, {StreamFormat::kByteStream, {}}};
    std::string ttml;
    uint8_t payload[kPayloadCapacity];
    host::CaptionPacketRecord packet{};
    // The packet starts with the same bytes as the state, so read finds what open left there. The
    // buffer is set afterwards, so this copy cannot overwrite it.
    std::memcpy(&packet, &state, sizeof(state));
    packet.buffer = payload;
    while (status == host::kNoError) {
        // After a read this field holds the size of the packet, so the capacity is put back each
        // time.
        packet.size = kPayloadCapacity;
        status = source.read(packet);
        if (status == host::kNoError) AddPacket(packet, chunks, ttml);
    }
    // Only kFailed is reported as a failure. What was read before the end is converted in either
    // case.
    source.finish(state, status != host::kFailed);
    return ConvertRawCaptionData(size, chunks, ttml);
}

} // namespace CaptioningUtils
