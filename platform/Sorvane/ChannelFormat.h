#pragma once

#include "Sorvane/RowKernels.h"

#include <cstddef>
#include <cstdint>
#include <optional>

namespace SV {

enum class ColorModel { RGB, YCbCr601, YCbCr709, YCbCr2020 };

/** Which rows of a picture share a row of chroma. */
enum class ChromaRows {
    Single,    // none
    Pairs,     // two that follow each other
    FieldPairs // two that follow each other in the same field
};

/** What the row kernels have to know of a pixel format to reach its channels: red, green and blue or luma, Cb and Cr,
 *  then alpha. */
struct ChannelFormat {
    /** Planes are those of the host's 4:2:0 formats; Channels are one plane for each channel, in their order and with a
     *  row for every row of the picture. */
    enum class Storage { Interleaved, Pairs, Groups, Rgb10, Planes, Channels };

    ColorModel model = ColorModel::RGB;
    Storage storage = Storage::Interleaved;
    SampleType sampleType = kByte;
    int planes = 1;
    int order[kMaximumChannels] = {0, 1, 2, 3}; // interleaved: the channel of each sample
    bool lumaFirst = false;
    bool hasAlpha = false;
    bool hasHalfWidthChroma = false;
    ChromaRows chromaRows = ChromaRows::Single;
    Dequantiser dequantisers[kMaximumChannels]; // by channel
    Quantiser quantisers[kMaximumChannels];
};

/** Nothing for formats that are no picture, or that no frame of the host's comes in. */
std::optional<ChannelFormat> DescribeChannels(uint32_t attributes);

/** A picture as decoders make it: whole samples, each channel in a plane of its own. */
struct DecodedFormat {
    ColorModel model = ColorModel::RGB;
    int bits = 8; // up to 16; more than 8 lie in the low bits of words
    bool videoRange = false;
    bool hasHalfWidthChroma = false;
    ChromaRows chromaRows = ChromaRows::Single;
    bool hasAlpha = false;
};
ChannelFormat DescribeChannels(const DecodedFormat& decoded);

} // namespace SV
