#pragma once

#include "Sorvane/RowKernels.h"

#include <cstddef>
#include <cstdint>
#include <optional>

namespace SV {

enum class ColorModel { RGB, YCbCr601, YCbCr709 };

/** Which rows of a picture share a row of chroma. */
enum class ChromaRows {
    Single,    // none
    Pairs,     // two that follow each other
    FieldPairs // two that follow each other in the same field
};

/** What the row kernels have to know of a pixel format to reach its channels: red, green and blue or luma, Cb and Cr,
 *  then alpha. */
struct ChannelFormat {
    enum class Storage { Interleaved, Pairs, Groups, Rgb10, Planes };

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

} // namespace SV
