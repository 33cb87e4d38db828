/*
 * Decodes the audio streams of a file with ffmpeg and joins them into one interleaved recording.
 * Packets are read in file order; each audio packet goes to the decoder of its stream, and the
 * frames that come out are appended to that stream's own list. After the last packet the lists are
 * woven together frame by frame, cut to the shortest stream.
 */
#include "support/FfmpegSound.h"

#include "host/FfmpegObjects.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <memory>
#include <stdexcept>

namespace test_support {

namespace {

struct CloseInput {
    void operator()(AVFormatContext* context) const { avformat_close_input(&context); }
};

struct Stream {
    ffmpeg::Owned<AVCodecContext> decoder;
    uint32_t channels = 0;
    std::vector<int32_t> samples{};
};

// Multiplies 16-bit samples into the upper half of 32 bits, so 1 becomes 65536 and -32768 the
// lowest int32_t; 32-bit ones go in as they are. Both formats are interleaved, with the samples of
// all channels in data[0].
void AppendSamples(const AVFrame& frame, Stream& stream) {
    const size_t count = size_t{stream.channels} * frame.nb_samples;
    for (size_t i = 0; i < count; ++i)
        if (frame.format == AV_SAMPLE_FMT_S16)
            stream.samples.push_back(reinterpret_cast<const int16_t*>(frame.data[0])[i] * 65536);
        else if (frame.format == AV_SAMPLE_FMT_S32)
            stream.samples.push_back(reinterpret_cast<const int32_t*>(frame.data[0])[i]);
        else
            throw std::runtime_error("sample format without integers");
}

} // namespace

DecodedSound DecodeSoundWithFfmpeg(const std::string& path) {
    AVFormatContext* opened = nullptr;
    if (avformat_open_input(&opened, path.c_str(), nullptr, nullptr) < 0) throw std::runtime_error("no media: " + path);
    const std::unique_ptr<AVFormatContext, CloseInput> file(opened);

    // One entry for each stream of the file, audio or not, so that a packet's stream_index finds
    // its own.
    std::vector<Stream> streams(file->nb_streams);
    for (uint32_t i = 0; i < file->nb_streams; ++i) {
        const AVCodecParameters& parameters = *file->streams[i]->codecpar;
        if (parameters.codec_type != AVMEDIA_TYPE_AUDIO) {
            file->streams[i]->discard = AVDISCARD_ALL;
            continue;
        }
        const AVCodec* codec = avcodec_find_decoder(parameters.codec_id);
        streams[i].decoder.reset(avcodec_alloc_context3(codec));
        avcodec_parameters_to_context(streams[i].decoder.get(), &parameters);
        if (avcodec_open2(streams[i].decoder.get(), codec, nullptr) < 0)
            throw std::runtime_error("no decoder: " + path);
        streams[i].channels = parameters.ch_layout.nb_channels;
    }
    const ffmpeg::Owned<AVPacket> packet(av_packet_alloc());
    const ffmpeg::Owned<AVFrame> frame(av_frame_alloc());
    while (av_read_frame(file.get(), packet.get()) >= 0) {
        Stream& stream = streams[packet->stream_index];
        if (stream.decoder && avcodec_send_packet(stream.decoder.get(), packet.get()) >= 0)
            while (avcodec_receive_frame(stream.decoder.get(), frame.get()) >= 0) AppendSamples(*frame, stream);
        av_packet_unref(packet.get());
    }

    DecodedSound sound;
    // Streams other than sound kept 0 channels. They can go only now, as the loop above looks
    // entries up by index.
    std::erase_if(streams, [](const Stream& stream) { return stream.channels == 0; });
    // Streams of 2 and 1 channels with 2000 and 1500 samples have 1000 and 1500 frames: the result
    // has 1000 frames of 3 channels.
    size_t frames = streams.empty() ? 0 : SIZE_MAX;
    for (const Stream& stream : streams) {
        sound.channels += stream.channels;
        frames = std::min(frames, stream.samples.size() / stream.channels);
    }
    for (size_t i = 0; i < frames; ++i)
        for (const Stream& stream : streams)
            sound.samples.insert(sound.samples.end(), &stream.samples[i * stream.channels],
                                 &stream.samples[i * stream.channels] + stream.channels);
    return sound;
}

} // namespace test_support
