/*
 * Models the samples of a frame buffer as plain doubles, so that what the engine makes can be
 * compared with a separate calculation. ForEachSample alone knows the memory layout: reading,
 * writing and random filling go through it, and ReadComponent and WriteComponent turn the
 * addressed bytes into doubles and back. A test can fill a buffer, take its picture, change that
 * with Mapped or Converted and let Shows compare it with the engine's buffer. ScarceMemory stands
 * apart and makes allocations fail through a counter shared by its instances.
 */
#include "FastPictures.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

namespace test_support {
namespace {

constexpr uint32_t k8Bit = 1, kFloat = 2, kHalf = 3;

// Apart from 8 bits the number counts down from 20, so 10 means 10 bits and 4 means 16. For floats
// and halves the result means nothing, so callers ask IsInteger first.
int BitsOf(uint32_t precision) { return precision == k8Bit ? 8 : 20 - precision; }
bool IsInteger(uint32_t precision) { return precision != kFloat && precision != kHalf; }

template <class Value>
Value Read(const void* row, size_t index) {
    Value value;
    // Copying bytes works at any address, where a cast pointer would break the rules on alignment
    // and aliasing.
    std::memcpy(&value, static_cast<const char*>(row) + index * sizeof value, sizeof value);
    return value;
}
template <class Value>
void Write(void* row, size_t index, Value value) {
    std::memcpy(static_cast<char*>(row) + index * sizeof value, &value, sizeof value);
}

/// Calls `visit(x, y, channel, row, index)` for every sample.
template <class Visit>
void ForEachSample(const Fast& buffer, Visit visit) {
    const Fast::SFormat& format = buffer.GetFormat();
    for (uint32_t y = 0; y < format.nHeight; ++y) {
        for (uint32_t k = 0; k < format.nGetChannelCount(); ++k) {
            // In a bottom-up buffer of 10 rows, y = 0 is row 9. Interleaved samples all lie in
            // plane 0.
            uint8_t* row = buffer.pGetRow(format.bPlanar ? k : 0, format.bBottomUp ? format.nHeight - 1 - y : y);
            const uint32_t channel = format.bPlanar ? k : ChannelInSlot(format.nChannelOrder, k);
            for (uint32_t x = 0; x < format.nWidth; ++x) {
                const size_t column = format.bMirrored ? format.nWidth - 1 - x : x;
                // In a mirrored row of 5 pixels x = 1 is column 3, and its slot 2, if interleaved,
                // is sample 4 * 3 + 2 = 14.
                visit(x, y, channel, row, format.bPlanar ? column : 4 * column + k);
            }
        }
    }
}

int blocksLeft = 0;

} // namespace

// 0x3C00 has exponent 15 and mantissa 0, hence 1. Exponent 0 has no implicit leading 1 and counts
// in steps of 2^-24.
double HalfValue(uint16_t bits) {
    const int exponent = bits >> 10 & 31, mantissa = bits & 1023;
    const double magnitude = exponent == 31  ? (mantissa ? NAN : INFINITY)
                             : exponent == 0 ? std::ldexp(mantissa, -24)
                                             : std::ldexp(1 + mantissa / 1024.0, exponent - 15);
    return bits >> 15 ? -magnitude : magnitude;
}

uint16_t HalfBits(double value) {
    const int sign = std::signbit(value) << 15;
    if (std::isnan(value)) return sign | 0x7E00;
    // The limit also catches infinity, which would give ilogb no usable exponent. It comes out
    // below as 30 * 1024 + 1024 = 0x7C00, the infinity of a half.
    const double magnitude = std::min(std::fabs(value), 65536.0);
    const int exponent = magnitude < 0x1p-14 ? -14 : std::ilogb(magnitude);
    // The rounded significand still holds its leading 1 as 1024, which adds one to the exponent
    // field; hence 14 and not the bias of 15. For 1 this is 14 * 1024 + 1024 = 0x3C00. Rounding up
    // to 2048 carries into the next exponent in the same way, and a subnormal stays below 1024.
    return sign | ((exponent + 14) * 1024 + static_cast<int>(std::nearbyint(std::ldexp(magnitude, 10 - exponent))));
}

double FullScale(uint32_t precision) { return IsInteger(precision) ? (1 << BitsOf(precision)) - 1 : 1; }

double ReadComponent(const void* row, size_t index, uint32_t precision) {
    if (precision == k8Bit) return Read<uint8_t>(row, index);
    if (precision == kFloat) return Read<float>(row, index);
    return precision == kHalf ? HalfValue(Read<uint16_t>(row, index)) : Read<uint16_t>(row, index);
}

void WriteComponent(void* row, size_t index, uint32_t precision, double sample) {
    // An integer type drops the fraction of the sample, which must lie in its range. MakeBuffer
    // counts on this.
    if (precision == k8Bit) return Write<uint8_t>(row, index, sample);
    if (precision == kFloat) return Write<float>(row, index, sample);
    Write<uint16_t>(row, index, precision == kHalf ? HalfBits(sample) : sample);
}

double ConvertSample(double sample, uint32_t from, uint32_t to) {
    if (from == to) return sample;
    if (IsInteger(from) && IsInteger(to)) {
        const double factor = std::ldexp(1, BitsOf(to) - BitsOf(from));
        // Narrowing drops the low bits. Widening copies the lowest bit into all new ones: from 8
        // to 16 bits, 254 becomes 254 * 256 = 65024, but 255 becomes 65280 + 255 = 65535.
        return std::floor(sample * factor) + (factor > 1 && std::fmod(sample, 2) == 1 ? factor - 1 : 0);
    }
    // Each product is rounded to a float.
    const double value =
        IsInteger(from) ? static_cast<float>(sample * static_cast<float>(1 / FullScale(from))) : sample;
    if (to == kFloat) return value;
    // NaN needs its own case, because std::clamp would return it unchanged. Infinities end at
    // 65504, the largest finite half.
    if (to == kHalf) return HalfValue(HalfBits(std::isnan(value) ? -65504 : std::clamp(value, -65504.0, 65504.0)));
    // For 8 bits, 0.5 gives 127.5 and so the even 128. Adding 0.0 turns a -0, which the clamp lets
    // through, into 0.
    return std::isnan(value) ? 0
                             : std::nearbyint(static_cast<float>(std::clamp(value, 0.0, 1.0) * FullScale(to))) + 0.0;
}

uint32_t ChannelInSlot(uint32_t order, uint32_t slot) {
    constexpr const char* kOrders[] = {"RGBA", "GRBA", "RBGA", "BRGA", "GBRA", "BGRA", "RGAB", "GRAB",
                                       "RAGB", "ARGB", "GARB", "AGRB", "RBAG", "BRAG", "RABG", "ARBG",
                                       "BARG", "ABRG", "GBAR", "BGAR", "GABR", "AGBR", "BAGR", "ABGR"};
    // Order 6 is BGRA: its slot 0 holds B, which is at position 2 of RGBA. An order outside 1 to
    // 24 would read outside the table.
    return std::strchr(kOrders[0], kOrders[order - 1][slot]) - kOrders[0];
}

Picture Picture::Of(uint32_t width, uint32_t height, const std::function<Pixel(uint32_t, uint32_t)>& pixelAt) {
    Picture picture = {width, height, {}};
    // Row by row, because At looks for a pixel at y * width + x.
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) picture.pixels.push_back(pixelAt(x, y));
    return picture;
}

Picture Picture::Mapped(const std::function<Pixel(Pixel)>& change) const {
    return Of(width, height, [&](uint32_t x, uint32_t y) { return change(At(x, y)); });
}

Picture Picture::Converted(uint32_t from, uint32_t to) const {
    return Mapped([=](Pixel pixel) {
        for (double& sample : pixel) sample = ConvertSample(sample, from, to);
        return pixel;
    });
}

Picture ReadPicture(const Fast& buffer) {
    const Fast::SFormat& format = buffer.GetFormat();
    Picture picture = Picture::Of(format.nWidth, format.nHeight, [](uint32_t, uint32_t) { return Picture::Pixel{}; });
    ForEachSample(buffer, [&](uint32_t x, uint32_t y, uint32_t channel, const uint8_t* row, size_t index) {
        picture.At(x, y)[channel] = ReadComponent(row, index, format.nPrecision);
    });
    return picture;
}

void WritePicture(Fast& buffer, const Picture& picture) {
    // The picture must have the size of the buffer, as At checks no bounds.
    ForEachSample(buffer, [&](uint32_t x, uint32_t y, uint32_t channel, uint8_t* row, size_t index) {
        WriteComponent(row, index, buffer.GetFormat().nPrecision, picture.At(x, y)[channel]);
    });
}

Fast::Ptr MakeBuffer(const Fast::SFormat& format, uint32_t seed) {
    auto buffer = std::make_unique<Fast>(format);
    if (!buffer->bAllocate()) throw std::invalid_argument("no buffer has this format");
    // Must come before the samples, which then overwrite all but the padding.
    for (uint32_t plane = 0; plane < format.nGetPlaneCount(); ++plane)
        std::memset(buffer->pGetRow(plane, 0), 0xFF, format.nGetPlaneSize());

    std::mt19937 random(seed);
    ForEachSample(*buffer, [&](uint32_t, uint32_t, uint32_t, uint8_t* row, size_t index) {
        // From 0 to just below 1. For 8 bits this is multiplied by 256 and truncated when written,
        // so 0 to 255 are equally likely; with a factor of 255 the highest code would never
        // appear.
        const double fraction = random() * 0x1p-32;
        const uint32_t precision = format.nPrecision;
        WriteComponent(row, index, precision, IsInteger(precision) ? fraction * (FullScale(precision) + 1) : fraction);
    });
    return buffer;
}

Fast::Ptr MakeBuffer(uint32_t width, uint32_t height, uint32_t precision, uint32_t order, uint32_t seed) {
    return MakeBuffer({width, height, false, precision, GxColorModel::kRGBA, order}, seed);
}

testing::AssertionResult Shows(const Fast& buffer, const Picture& expected, double tolerance) {
    if (!buffer.bHoldsPixels()) return testing::AssertionFailure() << "the buffer holds no pixels";
    const Picture shown = ReadPicture(buffer);
    if (shown.width != expected.width || shown.height != expected.height)
        return testing::AssertionFailure() << "the buffer is " << shown.width << " x " << shown.height << ", not "
                                           << expected.width << " x " << expected.height;
    for (size_t i = 0; i < shown.pixels.size(); ++i) {
        // Channels that the buffer lacks are not compared, whatever the expected picture holds
        // there.
        for (uint32_t channel = 0; channel < buffer.GetFormat().nGetChannelCount(); ++channel) {
            const double is = shown.pixels[i][channel], should = expected.pixels[i][channel];
            // Equality comes first because the difference of two equal infinities is NaN, which no
            // tolerance admits.
            if (is == should || std::fabs(is - should) <= tolerance || (std::isnan(is) && std::isnan(should))) continue;
            return testing::AssertionFailure() << "channel " << channel << " at (" << i % shown.width << ", "
                                               << i / shown.width << ") is " << is << ", not " << should;
        }
    }
    return testing::AssertionSuccess();
}

ScarceMemory::ScarceMemory(int allowed) {
    blocksLeft = allowed;
    // With 2 allowed, two calls get memory and the third gets null.
    GxSetAllocationHooks([](size_t size) { return blocksLeft-- > 0 ? std::malloc(size) : nullptr; }, std::free);
}

// Sets both hooks to null and not to what they were before, so the lives of two such objects must
// not overlap.
ScarceMemory::~ScarceMemory() { GxSetAllocationHooks(nullptr, nullptr); }

} // namespace test_support
