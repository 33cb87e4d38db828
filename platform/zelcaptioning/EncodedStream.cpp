/*
 * Turns a stream's caption bytes into timed cues with FFmpeg's CEA-608 decoder. SetData replaces
 * the stored format and chunks; the conversion makes triplets of each chunk, feeds them through
 * one decoder, drains it and closes cues left open. The decoder carries state from packet to
 * packet, so chunks have to come in time order.
 */
#include "zelcaptioning/Captioning.h"

#include "host/FfmpegObjects.h"
#include "zelcaptioning/CaptionBytes.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>

namespace zelcaptioning {
namespace {

using zelmediatypes::TickTime;

constexpr int64_t kTicksPerMillisecond = zelmediatypes::kTicksPerSecond / 1000;
constexpr int kMillisecondsPerSecond = 1000;

/// A subtitle line as the decoder writes it: eight fields, then text with overrides in braces and "\N" for a new line.
std::string GetPlainText(std::string_view line) {
    constexpr int kFieldsBeforeText = 8;
    // Only the first eight commas separate fields, so "0,0,Default,,0,0,0,,Hi, you" gives "Hi,
    // you". A line with fewer commas gives an empty text.
    for (int field = 0; field < kFieldsBeforeText; ++field) {
        const size_t comma = line.find(',');
        line = comma == line.npos ? std::string_view() : line.substr(comma + 1);
    }
    std::string text;
    for (size_t i = 0; i < line.size(); ++i) {
        if (line[i] == '{') {
            // Skips to the closing brace; without one the rest of the line is dropped.
            i = std::min(line.find('}', i), line.size());
        } else if (line[i] == '\\' && i + 1 < line.size()) {
            const char escaped = line[++i];
            text += escaped == 'N' || escaped == 'n' ? '\n' : escaped == 'h' ? ' ' : escaped;
        } else {
            text += line[i];
        }
    }
    return text;
}

struct Subtitle {
    AVSubtitle value{};
    ~Subtitle() { avsubtitle_free(&value); }
};

/// Decodes one packet, or with null the rest, and appends what is complete.
bool Decode(AVCodecContext& decoder, AVPacket& packet, std::vector<Cue>& cues) {
    Subtitle subtitle;
    int isComplete = 0;
    // Errors and incomplete captions both give false, which the loop over chunks ignores and the
    // draining loop takes as its end.
    if (avcodec_decode_subtitle2(&decoder, &subtitle.value, &isComplete, &packet) < 0 || !isComplete) return false;
    const AVSubtitle& shown = subtitle.value;
    // `pts` counts in units of 1/AV_TIME_BASE second. The factor in brackets is an integer
    // division, so kTicksPerSecond must be a multiple of AV_TIME_BASE.
    const int64_t start = shown.pts * (kMillisecondsPerSecond * kTicksPerMillisecond / AV_TIME_BASE);
    const bool isOpen = shown.end_display_time == UINT32_MAX;
    // An end equal to the start marks a cue of unknown length for DecodeLine21 to close.
    const int64_t end = isOpen ? start : start + shown.end_display_time * kTicksPerMillisecond;
    for (unsigned i = 0; i < shown.num_rects; ++i) {
        if (shown.rects[i]->ass) cues.push_back({TickTime{start}, TickTime{end}, GetPlainText(shown.rects[i]->ass), 0});
    }
    return true;
}

std::vector<Cue> DecodeLine21(const std::vector<std::shared_ptr<DataChunk>>& chunks) {
    const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_EIA_608);
    const ffmpeg::Owned<AVCodecContext> decoder(avcodec_alloc_context3(codec));
    const ffmpeg::Owned<AVPacket> packet(av_packet_alloc());
    if (!codec || !decoder || !packet) throw std::runtime_error("no decoder for closed captions");
    decoder->pkt_timebase = {1, kMillisecondsPerSecond};
    if (avcodec_open2(decoder.get(), codec, nullptr) < 0) throw std::runtime_error("closed captions can't be decoded");

    std::vector<Cue> cues;
    for (const auto& chunk : chunks) {
        std::vector<uint8_t> triplets = GetCaptionTriplets(chunk->mBytes);
        if (triplets.empty()) continue;
        packet->size = static_cast<int>(triplets.size());
        // FFmpeg wants zeroed padding behind the data. The size is set before it is added, the
        // pointer after, since resizing may move the bytes.
        triplets.resize(triplets.size() + AV_INPUT_BUFFER_PADDING_SIZE);
        packet->data = triplets.data();
        packet->pts = chunk->mTime.ticks / kTicksPerMillisecond;
        Decode(*decoder, *packet, cues);
    }
    // An empty packet asks the decoder for what it still holds.
    packet->data = nullptr;
    packet->size = 0;
    while (Decode(*decoder, *packet, cues)) {
    }
    // One that nothing replaced or cleared stays until the last frame.
    for (Cue& cue : cues) {
        // A cue open since second 1 ends at second 5 if the last chunk is there; the maximum keeps
        // an end from falling before its start.
        if (cue.mEnd <= cue.mStart && !chunks.empty()) cue.mEnd = std::max(cue.mStart, chunks.back()->mTime);
    }
    return cues;
}

} // namespace

void EncodedStream::SetData(StreamFormat format, std::vector<std::shared_ptr<DataChunk>> chunks) {
    mFormat = format;
    mChunks = std::move(chunks);
}

std::shared_ptr<CaptionTrackList> EncodedStream::ConvertToCaptioningDataModel() const {
    auto tracks = std::make_shared<CaptionTrackList>();
    if (mFormat != StreamFormat::kByteStream) {
        // The track is filed under the stream's own format, so a CEA-708 stream has its CEA-608
        // captions under kCEA708.
        tracks->SetCaptionTrack(mFormat, std::make_shared<CaptionList>(DecodeLine21(mChunks)));
    }
    return tracks;
}

} // namespace zelcaptioning
