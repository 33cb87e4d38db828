/*
 * Turns a pixel format's attribute word, or a decoder's own description, into a ChannelFormat:
 * where each channel lies and how its codes map to values and back. The storage is found first
 * because the depth depends on it, and the depth then sets the levels. Both overloads of
 * DescribeChannels end in SetAllLevels, so the two kinds of source share one set of level rules.
 */
#include "Sorvane/ChannelFormat.h"

#include "zelmediatypes/PixelFormat.h"

#include <algorithm>
#include <iterator>

namespace SV {
namespace {

using namespace zelmediatypes::PixelAttribute;
using Storage = ChannelFormat::Storage;

uint32_t Field(uint32_t attributes, uint32_t shift, uint32_t mask) { return attributes >> shift & mask; }

struct Depth {
    SampleType type;
    int bits;
    int unusedBits; // below the sample
};

std::optional<Depth> FindDepth(uint32_t attributes, Storage storage) {
    switch (Field(attributes, kDepthShift, kDepthMask)) {
    case kDepth8:
        return Depth{kByte, 8, 0};
    case kDepth10:
        // Ten bits fill the upper end of a 16-bit word, leaving six below, except in groups and
        // packed RGB, where the samples are not padded this way.
        return Depth{kWord, 10, storage == Storage::Groups || storage == Storage::Rgb10 ? 0 : 6};
    case kDepth16:
        // RGB of this depth reaches full level at 32767, YCbCr at 65535.
        return Depth{kWord, attributes & kYCbCr ? 16 : 15, 0};
    case kDepth32:
        // Without the float flag there is no depth, and DescribeChannels refuses the format.
        return attributes & kFloat ? std::optional(Depth{kFloatSample, 0, 0}) : std::nullopt;
    default:
        return {};
    }
}

Storage FindStorage(uint32_t attributes) {
    switch (Field(attributes, kLayoutShift, kLayoutMask)) {
    case kPacked422:
        return Storage::Pairs;
    case kPlanesOrGroups:
        return Field(attributes, kPlanesShift, kPlanesMask) == kOnePlane ? Storage::Groups : Storage::Planes;
    default:
        return Field(attributes, kDepthShift, kDepthMask) == kDepth10 ? Storage::Rgb10 : Storage::Interleaved;
    }
}

/** The codes of 0 and 1, as in ITU-R BT.709 for video range and H.273 for full range. */
void SetLevels(ChannelFormat& format, int channel, const Depth& depth, double zero, double one) {
    // The dequantiser takes the stored word, padding included, while the quantiser gets plain
    // codes and the shift apart. Ten-bit video luma with six unused bits has zero 64 and one 940:
    // the word 4096 gives 4096 / (876 * 64) - 64 / 876 = 0, and 60160 gives 1.
    const double unit = 1 << depth.unusedBits;
    const double span = one - zero;
    format.dequantisers[channel] = {static_cast<float>(1 / (span * unit)), static_cast<float>(-zero / span)};
    format.quantisers[channel] = {static_cast<float>(span), static_cast<float>(zero),
                                  static_cast<float>((1 << depth.bits) - 1), depth.unusedBits};
}

void SetAllLevels(ChannelFormat& format, uint32_t attributes, const Depth& depth) {
    // Floats pass unchanged. They must leave here, because their `bits` of 0 would make the span
    // below zero.
    if (depth.type == kFloatSample) {
        std::fill(std::begin(format.dequantisers), std::end(format.dequantisers), Dequantiser{1, 0});
        std::fill(std::begin(format.quantisers), std::end(format.quantisers), Quantiser{1, 0, 0, 0});
        return;
    }
    const double full = (1 << depth.bits) - 1;
    // Every channel starts at full range; YCbCr then overrides its own, so alpha keeps the full
    // range even in video-range formats.
    for (int channel = 0; channel < kMaximumChannels; ++channel) SetLevels(format, channel, depth, 0, full);
    if (!(attributes & kYCbCr)) return;

    const double middle = 1 << (depth.bits - 1);
    // Scales the 8-bit levels to the depth: at ten bits the unit is 4, so 16 and 235 become 64 and
    // 940.
    const double unit = (1 << depth.bits) / 256.0;
    const bool video = attributes & kVideoRange;
    if (video) SetLevels(format, 0, depth, 16 * unit, 235 * unit);
    // Value 0 lies at the middle code. In 8-bit video range that is 128 with a span of 224, so
    // codes 16 to 240 cover -0.5 to 0.5.
    for (const int chroma : {1, 2}) SetLevels(format, chroma, depth, middle, middle + (video ? 224 * unit : full));
}

void SetOrder(ChannelFormat& format, uint32_t attributes) {
    // Each row lists the channel found at each position; {3, 0, 1, 2} is alpha, red, green, blue.
    constexpr int kOrders[][kMaximumChannels] = {{0, 1, 2, 3}, {3, 0, 1, 2}, {2, 1, 0, 3}};
    const bool lastFirst = attributes & (kBlueFirst | kYCbCr); // B G R A, and V U Y A
    // The reversed order takes precedence, so in YCbCr the alpha-or-luma bit does not affect the
    // order and counts only for `lumaFirst`.
    const auto& order = kOrders[lastFirst ? 2 : attributes & kAlphaOrLumaFirst ? 1 : 0];
    std::copy(std::begin(order), std::end(order), format.order);
}

} // namespace

std::optional<ChannelFormat> DescribeChannels(uint32_t attributes) {
    ChannelFormat format;
    format.storage = FindStorage(attributes);
    const std::optional<Depth> depth = FindDepth(attributes, format.storage);
    if (Field(attributes, kClassShift, kClassMask) != 1 || !depth) return {};

    format.sampleType = depth->type;
    if (attributes & kYCbCr) format.model = attributes & kRec601 ? ColorModel::YCbCr601 : ColorModel::YCbCr709;
    // Comes after the choice between 601 and 709, because the Rec. 2020 flag overrides both.
    if (attributes & kYCbCr && attributes & kRec2020) format.model = ColorModel::YCbCr2020;
    SetOrder(format, attributes);
    SetAllLevels(format, attributes, *depth);
    format.lumaFirst = attributes & kAlphaOrLumaFirst;
    format.hasAlpha =
        format.storage == Storage::Interleaved && Field(attributes, kAlphaShift, kAlphaMask) != kAlphaUnused;
    format.hasHalfWidthChroma = format.storage != Storage::Interleaved && format.storage != Storage::Rgb10;
    if (format.storage == Storage::Planes) {
        // One-plane formats were sorted out as groups in FindStorage, so whatever is not three
        // planes here is treated as two.
        format.planes = Field(attributes, kPlanesShift, kPlanesMask) == kThreePlanes ? 3 : 2;
        format.chromaRows = attributes & kInterlacedChroma ? ChromaRows::FieldPairs : ChromaRows::Pairs;
    }
    return format;
}

ChannelFormat DescribeChannels(const DecodedFormat& decoded) {
    const bool isYCbCr = decoded.model != ColorModel::RGB;
    // Decoded samples sit at the low end of their byte or word: ten bits take a word with nothing
    // unused below.
    const Depth depth{decoded.bits > 8 ? kWord : kByte, decoded.bits, 0};
    ChannelFormat format;
    format.model = decoded.model;
    format.storage = decoded.chromaRows == ChromaRows::Single ? Storage::Channels : Storage::Planes;
    format.sampleType = depth.type;
    format.planes = decoded.hasAlpha ? 4 : 3;
    format.hasAlpha = decoded.hasAlpha;
    format.hasHalfWidthChroma = decoded.hasHalfWidthChroma;
    format.chromaRows = decoded.chromaRows;
    // Builds an attribute word with just the two flags that SetAllLevels reads.
    SetAllLevels(format, (isYCbCr ? kYCbCr : 0) | (decoded.videoRange ? kVideoRange : 0), depth);
    return format;
}

} // namespace SV
