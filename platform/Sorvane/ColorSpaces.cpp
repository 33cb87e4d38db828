/*
 * Brings rows of B, G, R, A float pixels from PQ, HLG, BT.2020 or BT.709 to clipped BT.709
 * signals. Every ConvertPixelsToRec709 hands ConvertRow a lambda that turns one pixel's signal
 * into nits; ConvertRow does the rest with a single 3 x 3 product and the encoding curve.
 * GetCurves builds all the tables together on first use, and they are only read afterwards.
 * ConvertPixelsFromYUVtoRGB stands apart: plain arithmetic on the signal, without tables or
 * clipping.
 */
#include "Sorvane/ColorSpaces.h"

#include "Truvane/Curves.h"

#include <algorithm>
#include <cmath>

namespace SV {
namespace {

/** A function over 0..1, kept as a table: a power for every sample would cost more than decoding the picture. */
class Curve {
public:
    explicit Curve(double (*function)(double)) {
        for (int i = 0; i <= kSteps; ++i) mValues[i] = static_cast<float>(function(static_cast<double>(i) / kSteps));
        // At x = 1 place is 4096 and operator() reads entry index + 1 = 4097; this copy of the
        // last value keeps that read inside the table.
        mValues[kSteps + 1] = mValues[kSteps];
    }

    // A straight line between the two nearest entries: x = 0.3 gives place 1228.8, hence entry
    // 1228 plus 0.8 of the step to entry 1229. Input outside 0..1 takes the value at the nearer
    // end, and ConvertRow relies on that for its clipping.
    float operator()(float x) const {
        const float place = (x > 0 ? std::min(x, 1.0f) : 0) * kSteps; // 0 for a NaN
        const int index = static_cast<int>(place);
        return mValues[index] + (mValues[index + 1] - mValues[index]) * (place - static_cast<float>(index));
    }

private:
    static constexpr int kSteps = 4096;
    float mValues[kSteps + 2];
};

using QB::ColorTags::TransferCharacteristic;

/** In nits for PQ, the light of the scene from 0 to 1 for HLG. */
template <TransferCharacteristic characteristic>
double Decode(double signal) {
    return TRV::FindCurve(characteristic, QB::ColorTags::VideoColorimetry::kDisplayReferred)->toLinear(signal, 0);
}

/** ITU-R BT.709, which BT.2020 shares. */
double Encode709(double light) { return light < 0.018 ? 4.5 * light : 1.099 * std::pow(light, 0.45) - 0.099; }
// The inverse of Encode709; the branch lies at 0.081 because 4.5 * 0.018 is 0.081.
double Decode709(double signal) { return signal < 0.081 ? signal / 4.5 : std::pow((signal + 0.099) / 1.099, 1 / 0.45); }

/** The gain of a display with a system gamma of 1.2 and white at 1000 nits over the light of the scene. */
double GetHLGGain(double luminance) { return 1000 * std::pow(luminance, 0.2); }

/** White at 100 nits. */
double DecodeRec709ToNits(double signal) { return 100 * Decode709(signal); }

struct Curves {
    Curve pq{Decode<TransferCharacteristic::kPQ>};
    Curve hlg{Decode<TransferCharacteristic::kHLG>};
    Curve hlgGain{GetHLGGain};
    Curve rec709{DecodeRec709ToNits};
    Curve encode{Encode709};
};
const Curves& GetCurves() {
    static const Curves curves;
    return curves;
}

struct RGB {
    float red, green, blue;
};

RGB Decode(const Curve& curve, const RGB& signal) {
    return {curve(signal.red), curve(signal.green), curve(signal.blue)};
}

/** ITU-R BT.2087. */
constexpr float kRec2020ToRec709[9] = {1.660491f,  -0.587641f, -0.072850f, -0.124550f, 1.132900f,
                                       -0.008349f, -0.018151f, -0.100579f, 1.118730f};
constexpr float kSamePrimaries[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

template <class GetNits>
void ConvertRow(float* destination, const float* source, int width, const float* matrix, const float* primaries,
                GetNits getNits) {
    // The product primaries * matrix: the caller's matrix acts first, the change of primaries
    // second. Entry 5, for one, is row 1 of primaries times column 2 of matrix.
    float m[9];
    for (int i = 0; i < 9; ++i) {
        const float *row = primaries + i / 3 * 3, *column = matrix + i % 3;
        m[i] = row[0] * column[0] + row[1] * column[3] + row[2] * column[6];
    }
    const Curve& encode = GetCurves().encode;
    for (int i = 0; i < width; ++i, source += 4, destination += 4) {
        // All four samples are read before the first is written, which lets source and destination
        // be the same row.
        const float alpha = source[3];
        const RGB nits = getNits(RGB{source[2], source[1], source[0]});
        // Light outside the BT.709 primaries falls below 0 here, and encode clips it to 0. Grey of
        // 100 nits with 0.01 on the diagonal of matrix sums to 1 and is encoded as 1.
        destination[0] = encode(m[6] * nits.red + m[7] * nits.green + m[8] * nits.blue);
        destination[1] = encode(m[3] * nits.red + m[4] * nits.green + m[5] * nits.blue);
        destination[2] = encode(m[0] * nits.red + m[1] * nits.green + m[2] * nits.blue);
        destination[3] = alpha;
    }
}

} // namespace

PQColorSpace::PQColorSpace(bool, bool) {}

void PQColorSpace::ConvertPixelsToRec709(float* destination, const float* source, int width, bool,
                                         const float matrix[9]) const {
    ConvertRow(destination, source, width, matrix, kRec2020ToRec709,
               [&curve = GetCurves().pq](const RGB& signal) { return Decode(curve, signal); });
}

void HLGColorSpace::ConvertPixelsToRec709(float* destination, const float* source, int width, bool,
                                          const float matrix[9]) const {
    ConvertRow(destination, source, width, matrix, kRec2020ToRec709, [&curves = GetCurves()](const RGB& signal) {
        const RGB scene = Decode(curves.hlg, signal);
        // One gain for all three channels keeps their ratios. Grey at 0.5 gets 1000 * 0.5^0.2,
        // about 871, and so 435 nits; black gets a gain of 0.
        const float gain = curves.hlgGain(0.2627f * scene.red + 0.6780f * scene.green + 0.0593f * scene.blue);
        return RGB{scene.red * gain, scene.green * gain, scene.blue * gain};
    });
}

void Rec2020ColorSpace::ConvertPixelsToRec709(float* destination, const float* source, int width, bool,
                                              const float matrix[9]) const {
    ConvertRow(destination, source, width, matrix, kRec2020ToRec709,
               [&curve = GetCurves().rec709](const RGB& signal) { return Decode(curve, signal); });
}

void Rec2020ColorSpace::ConvertPixelsFromYUVtoRGB(float* destination, const float* source, int width) const {
    constexpr float kRed = 0.2627f, kBlue = 0.0593f, kGreen = 1 - kRed - kBlue;
    for (const float* end = source + 4 * width; source != end; source += 4, destination += 4) {
        const float cr = source[0], cb = source[1], luma = source[2], alpha = source[3];
        const float red = luma + 2 * (1 - kRed) * cr, blue = luma + 2 * (1 - kBlue) * cb;
        destination[0] = blue;
        // Green is what red and blue leave of the luma. Luma 0.5 with cr 0.1 and cb 0 gives red
        // 0.647, blue 0.5 and green 0.443.
        destination[1] = (luma - kRed * red - kBlue * blue) / kGreen;
        destination[2] = red;
        destination[3] = alpha;
    }
}

void Rec709ColorSpace::ConvertPixelsToRec709(float* destination, const float* source, int width, bool,
                                             const float matrix[9]) const {
    ConvertRow(destination, source, width, matrix, kSamePrimaries,
               [&curve = GetCurves().rec709](const RGB& signal) { return Decode(curve, signal); });
}

} // namespace SV
