/*
 * Runs a chain of ffmpeg filters on one picture and gives the result as floats. The constructor
 * converts the picture to planes once and builds a graph from a source, the chain and a sink. Each
 * run then sends that same input through and takes one picture out, so a chain that holds its
 * first picture back makes it throw. ForEachSample is the one place that maps planes to R, G, B,
 * A, and it serves both directions.
 */
#include "support/FfmpegFilter.h"

#include <algorithm>
#include <cmath>
#include <cstdint> // ffmpeg's headers rely on it
#include <stdexcept>

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

namespace test_support {
namespace {

using Planes = FfmpegFilter::Planes;

// In the order of Planes, whose value is the index.
constexpr AVPixelFormat kFormats[] = {AV_PIX_FMT_GBRPF32, AV_PIX_FMT_GBRP16, AV_PIX_FMT_GBRP, AV_PIX_FMT_GRAYF32};

void Check(int result, const std::string& what) {
    if (result < 0) throw std::runtime_error("ffmpeg's filter failed: " + what);
}

/// Calls `visit(sample, white, place among the floats)`.
template <class Visit>
void ForEachSample(const AVFrame& frame, Planes planes, Visit visit) {
    for (int plane = 0; plane < (planes == Planes::GreyFloat ? 1 : 3); ++plane)
        for (int y = 0; y < frame.height; ++y)
            for (int x = 0; x < frame.width; ++x) {
                uint8_t* const row = frame.data[plane] + ptrdiff_t{y} * frame.linesize[plane];
                // The planes are G, B, R, so plane 0 goes to component 1, plane 1 to 2 and plane 2
                // to 0.
                const int component = planes == Planes::GreyFloat ? 0 : (plane + 1) % 3;
                // Green at column 3 of row 2, with a width of 10, is float (20 + 3) * 4 + 1 = 93.
                const size_t place = (size_t{1} * y * frame.width + x) * 4 + component;
                if (planes == Planes::Bytes)
                    visit(row[x], 255, place);
                else if (planes == Planes::Words)
                    visit(reinterpret_cast<uint16_t*>(row)[x], 65535, place);
                else
                    visit(reinterpret_cast<float*>(row)[x], 1, place);
            }
}

} // namespace

FfmpegFilter::FfmpegFilter(const std::string& chain, const std::vector<float>& picture, int width, int height,
                           Planes planes)
    : mPlanes(planes), mGraph(avfilter_graph_alloc()), mInput(av_frame_alloc()), mOutput(av_frame_alloc()) {
    mInput->format = kFormats[static_cast<int>(planes)];
    mInput->width = width;
    mInput->height = height;
    mInput->pts = 0;
    Check(av_frame_get_buffer(mInput, 0), "no memory");
    // Filters look up whole vectors, also beyond the end of a row, and crash where that holds any numbers.
    for (const AVBufferRef* const buffer : mInput->buf)
        if (buffer) std::fill_n(buffer->data, buffer->size, uint8_t{0});
    ForEachSample(*mInput, planes, [&](auto& sample, float white, size_t place) {
        // Floats pass unchanged, also outside 0 to 1. Integers are clamped first, since they would
        // not fit otherwise: 0.5 becomes 128 in bytes.
        sample = white == 1 ? picture[place] : std::round(std::clamp(picture[place], 0.0f, 1.0f) * white);
    });

    mGraph->nb_threads = 1;
    // A chain that does not take the format makes the configuration fail, instead of getting a
    // converted picture.
    avfilter_graph_set_auto_convert(mGraph, AVFILTER_AUTO_CONVERT_NONE);
    // The names after the @ are those by which the two ends are looked up below.
    const std::string graph = "buffer@in=width=" + std::to_string(width) + ":height=" + std::to_string(height) +
                              ":pix_fmt=" + std::to_string(mInput->format) + ":time_base=1/25," + chain +
                              ",buffersink@out";
    AVFilterInOut *inputs = nullptr, *outputs = nullptr;
    Check(avfilter_graph_parse2(mGraph, graph.c_str(), &inputs, &outputs), chain);
    Check(avfilter_graph_config(mGraph, nullptr), chain);
    mSource = avfilter_graph_get_filter(mGraph, "buffer@in");
    mSink = avfilter_graph_get_filter(mGraph, "buffersink@out");
}

FfmpegFilter::~FfmpegFilter() {
    av_frame_free(&mInput);
    av_frame_free(&mOutput);
    avfilter_graph_free(&mGraph);
}

void FfmpegFilter::Run() {
    av_frame_unref(mOutput);
    // Gives each run a later time than the last, as in a stream of frames.
    ++mInput->pts;
    // Keeping the reference leaves the picture with this object for the next run; without it the
    // frame would be emptied.
    Check(av_buffersrc_add_frame_flags(mSource, mInput, AV_BUFFERSRC_FLAG_KEEP_REF), "input");
    Check(av_buffersink_get_frame(mSink, mOutput), "output");
}

std::vector<float> FfmpegFilter::Result() {
    Run();
    // The size is that of the output, which the chain may have changed. Alpha is never written and
    // stays 1, as do green and blue for a grey picture.
    std::vector<float> picture(size_t{4} * mOutput->width * mOutput->height, 1);
    ForEachSample(*mOutput, mPlanes, [&](auto sample, float white, size_t place) { picture[place] = sample / white; });
    return picture;
}

} // namespace test_support
