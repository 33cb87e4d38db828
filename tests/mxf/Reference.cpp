/*
 * Gets a second opinion on MXF files from libavformat. StructureOf raises the log level, opens the
 * file and picks packets and partitions out of the log lines, which reach it through a global
 * pointer. EssenceOf uses the ordinary demuxing calls instead and copies out streams and packets.
 */
#include "Reference.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <memory>
#include <stdexcept>

extern "C" {
#include <libavformat/avformat.h>
}

namespace reference {

namespace {

struct CloseInput {
    void operator()(AVFormatContext* context) const { avformat_close_input(&context); }
};
using Input = std::unique_ptr<AVFormatContext, CloseInput>;

Input Open(const std::string& path) {
    AVFormatContext* context = nullptr;
    // On failure avformat_open_input frees the context itself, so there is nothing to close.
    if (avformat_open_input(&context, path.c_str(), nullptr, nullptr) < 0)
        throw std::runtime_error("libavformat cannot open " + path);
    return Input(context);
}

// Where ReadLogLine stores its finds. It has to be set before the callback is installed, and calls
// of StructureOf must not overlap.
Structure* gStructure = nullptr;

/// The demuxer tells what it parses only in its log.
void ReadLogLine(void*, int, const char* format, va_list arguments) {
    char line[1024];
    std::vsnprintf(line, sizeof line, format, arguments);
    Packet packet;
    // Other log lines convert fewer fields and are dropped, so a half-filled packet is never
    // stored.
    if (std::sscanf(line, "size %" SCNu64 " offset %" SCNx64, &packet.length, &packet.offset) == 2)
        gStructure->packets.push_back(packet);
    Partition partition;
    if (std::sscanf(line,
                    "PartitionPack: ThisPartition = 0x%" SCNx64 ", PreviousPartition = 0x%" SCNx64
                    ", FooterPartition = 0x%" SCNx64 ", IndexSID = %" SCNu32 ", BodySID = %" SCNu32,
                    &partition.offset, &partition.previous, &partition.footer, &partition.indexSID,
                    &partition.bodySID) == 5)
        gStructure->partitions.push_back(partition);
}

} // namespace

Structure StructureOf(const std::string& path) {
    Structure structure;
    gStructure = &structure;
    const int level = av_log_get_level();
    av_log_set_level(AV_LOG_TRACE);
    av_log_set_callback(ReadLogLine);
    const Input input = Open(path);
    av_log_set_callback(av_log_default_callback);
    av_log_set_level(level);
    // The log follows the order of parsing; sorting compares offsets first and so gives file
    // order.
    std::ranges::sort(structure.partitions);
    return structure;
}

Essence EssenceOf(const std::string& path) {
    const Input input = Open(path);
    Essence essence;
    for (unsigned i = 0; i < input->nb_streams; ++i) {
        const AVStream& stream = *input->streams[i];
        // The rate is the inverse of the time base: 1001/30000 becomes 30000/1001.
        essence.streams.push_back({stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO, static_cast<uint32_t>(stream.id),
                                   stream.time_base.den, stream.time_base.num});
    }
    const std::unique_ptr<AVPacket, void (*)(AVPacket*)> packet(av_packet_alloc(),
                                                                [](AVPacket* p) { av_packet_free(&p); });
    while (av_read_frame(input.get(), packet.get()) >= 0) {
        // The bytes are copied because av_packet_unref gives up the packet's data.
        essence.packets.push_back({packet->stream_index, packet->pos, (packet->flags & AV_PKT_FLAG_KEY) != 0,
                                   std::vector<uint8_t>(packet->data, packet->data + packet->size)});
        av_packet_unref(packet.get());
    }
    return essence;
}

} // namespace reference
