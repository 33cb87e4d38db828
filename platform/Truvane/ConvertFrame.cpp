/*
 * Converts pictures between colour spaces pixel by pixel, in doubles. PlanConversion reduces two
 * spaces to a decoding curve, a scale, a matrix and an encoding curve, or to nothing when one of
 * them can't be found. ConvertFrame finds a codec for each pixel format and sends each pixel
 * through read, Convert and write. Between these a pixel is a Color, so codecs and curves need not
 * know of each other.
 */
#include "Truvane/ConvertFrame.h"

#include "Truvane/Curves.h"
#include "Truvane/Primaries.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

namespace TRV {
namespace {

using QB::ColorTags::TransferCharacteristic;
using zelmediatypes::PixelFormat;
using zelmediatypes::color::ColorManagementSettings;
using zelmediatypes::color::ColorSpace;

struct Color {
    double rgb[3];
    double alpha;
};

/// How pixels of one format are read and written, at any address.
struct PixelCodec {
    PixelFormat format;
    Color (*read)(const uint8_t* row, int32_t x);
    void (*write)(uint8_t* row, int32_t x, const Color& color);
};

template <class Sample, int kWhite>
Color ReadPixel(const uint8_t* row, int32_t x) {
    Sample bgra[4];
    // Copying bytes instead of casting the pointer allows rows at any alignment.
    std::memcpy(bgra, row + x * sizeof(bgra), sizeof(bgra));
    constexpr double kUnit = kWhite;
    // Reverses B, G, R into R, G, B. Sixteen-bit codes above 32767 come out greater than 1.
    return {{bgra[2] / kUnit, bgra[1] / kUnit, bgra[0] / kUnit}, bgra[3] / kUnit};
}

template <class Sample, int kWhite>
void WritePixel(uint8_t* row, int32_t x, const Color& color) {
    const auto toSample = [](double value) {
        if constexpr (std::is_floating_point_v<Sample>) return Sample(value);
        // Adding 0.5 before truncation rounds: 0.5 in 8 bits is 127.5 + 0.5, so 128. Negative
        // values and NaN fail the comparison and become 0; values above 1 are held at kWhite.
        return Sample(value > 0 ? std::min(value, 1.0) * kWhite + 0.5 : 0);
    };
    const Sample bgra[4] = {toSample(color.rgb[2]), toSample(color.rgb[1]), toSample(color.rgb[0]),
                            toSample(color.alpha)};
    std::memcpy(row + x * sizeof(bgra), bgra, sizeof(bgra));
}

constexpr PixelCodec kCodecs[] = {
    {kBGRA8, ReadPixel<uint8_t, 255>, WritePixel<uint8_t, 255>},
    {kBGRA16, ReadPixel<uint16_t, 32767>, WritePixel<uint16_t, 32767>},
    {kBGRAFloat, ReadPixel<float, 1>, WritePixel<float, 1>},
};

// Null for a format outside the table, which ConvertFrame reports as unsupported.
const PixelCodec* FindCodec(PixelFormat format) {
    const auto* codec = std::ranges::find(kCodecs, format, &PixelCodec::format);
    return codec == std::end(kCodecs) ? nullptr : codec;
}

const Curve* FindDisplayCurve(TransferCharacteristic characteristic) {
    return FindCurve(characteristic, QB::ColorTags::VideoColorimetry::kDisplayReferred);
}

// Works on linear light between the two curves: decode, scale, mix, encode. All three channels are
// decoded first because every output channel draws on each of them. Alpha passes through
// untouched.
Color Convert(const Color& color, const ColorConversion& plan, const Curve& decode, const Curve& encode) {
    double linear[3];
    for (int c = 0; c < 3; ++c) linear[c] = decode.toLinear(color.rgb[c], plan.kRec709Exponent) * plan.mScale;

    Color result{{}, color.alpha};
    for (int c = 0; c < 3; ++c) {
        const float* weights = plan.mMatrix[c];
        const double mixed = weights[0] * linear[0] + weights[1] * linear[1] + weights[2] * linear[2];
        result.rgb[c] = encode.toSignal(mixed, plan.kRec709Exponent);
    }
    return result;
}

} // namespace

std::optional<ColorConversion> PlanConversion(const ColorSpace& from, const ColorSpace& to,
                                              const ColorManagementSettings& settings) {
    const QB::TaggedColorSpace source = QB::TaggedColorSpaceFromID(from), target = QB::TaggedColorSpaceFromID(to);
    const Curve* decode = FindDisplayCurve(source.mTransferCharacteristic);
    const Curve* encode = FindDisplayCurve(target.mTransferCharacteristic);
    const std::optional<Matrix3> matrix = GetPrimariesMatrix(source.mPrimaries, target.mPrimaries);
    if (!decode || !encode || !matrix) return std::nullopt;

    const double white = settings.GetGraphicsWhiteLuminance();
    // Brings graphics white from its linear level under the source's curve to its level under the
    // target's. If those were 1 and 4, all linear values would be multiplied by 4.
    const auto scale = float(encode->white(white) / decode->white(white));
    ColorConversion plan{source.mTransferCharacteristic, scale, {}, target.mTransferCharacteristic};
    for (int row = 0; row < 3; ++row) std::ranges::copy((*matrix)[row], plan.mMatrix[row]);
    // Going through a curve and back could alter values by rounding, so it is skipped here. Curves
    // are compared by address, so two characteristics that find the same curve count as equal.
    if (decode == encode && source.mPrimaries == target.mPrimaries)
        plan.mDecode = plan.mEncode = TransferCharacteristic::kLinear;
    return plan;
}

int32_t ConvertFrame(const void* source, void* destination, int32_t width, int32_t height,
                     const ColorSpace& sourceSpace, PixelFormat sourceFormat, ptrdiff_t sourceStride,
                     const ColorSpace& destinationSpace, PixelFormat destinationFormat, ptrdiff_t destinationStride,
                     const ColorManagementSettings& settings) {
    const std::optional<ColorConversion> plan = PlanConversion(sourceSpace, destinationSpace, settings);
    const PixelCodec *in = FindCodec(sourceFormat), *out = FindCodec(destinationFormat);
    // Everything is checked before the first write, so a refused call leaves the destination
    // untouched. A width or height of 0 passes and returns 0 without writing.
    if (!plan || !in || !out || !source || !destination || width < 0 || height < 0) return kUnsupportedConversion;

    // The curves come from the plan and not from the two spaces, because the plan may have
    // replaced both with kLinear.
    const Curve &decode = *FindDisplayCurve(plan->mDecode), &encode = *FindDisplayCurve(plan->mEncode);
    for (int32_t y = 0; y < height; ++y) {
        const uint8_t* from = static_cast<const uint8_t*>(source) + y * sourceStride;
        uint8_t* to = static_cast<uint8_t*>(destination) + y * destinationStride;
        // Each pixel is read completely before it is written, which is what permits working in
        // place when formats and strides agree.
        for (int32_t x = 0; x < width; ++x) out->write(to, x, Convert(in->read(from, x), *plan, decode, encode));
    }
    return 0;
}

bool AreColorSpacesEquivalent(const ColorSpace& a, const ColorSpace& b, const PixelFormat&, const PixelFormat&,
                              const QB::ColorTags::MatchColorSpaceFlag& match) {
    // Only what the flags ask for is compared, so with neither flag any two spaces match. The
    // matrix field plays no part.
    if ((match & QB::ColorTags::kMatchPrimaries) && a.primaries != b.primaries) return false;
    return !(match & QB::ColorTags::kMatchTransfer) || a.transfer == b.transfer;
}

ColorSpace ZELColorSpaceToEquivalentLinearColorSpace(const ColorSpace& space) {
    // Without this return an empty space would be given a transfer code.
    if (space.empty()) return space;
    return {space.primaries, uint16_t(TransferCharacteristic::kLinear), space.matrix};
}

} // namespace TRV
