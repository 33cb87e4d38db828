#pragma once

// Test pictures in fast frame buffers, and models of their samples that share no code with the engine.
// A sample is a double: the code of an integer, the value of a float or half.

#include "frame_buffers/GxFastFrameBuffer.h"

#include <gtest/gtest.h>

#include <functional>

namespace test_support {

using Fast = CGxFastFrameBuffer;

/// Too narrow for a vector, just more than one, and just more than a padded row.
inline constexpr uint32_t kAwkwardWidths[] = {1, 17, 129};

double HalfValue(uint16_t bits);
/// The nearest half; a tie goes to the even one.
uint16_t HalfBits(double value);
/// The sample that stands for 1.
double FullScale(uint32_t precision);
double ReadComponent(const void* row, size_t index, uint32_t precision);
void WriteComponent(void* row, size_t index, uint32_t precision, double sample);
/// What a change of precision makes of a sample, on a processor that converts halves.
double ConvertSample(double sample, uint32_t from, uint32_t to);
/// The canonical channel in a slot of one of the orders 1 to 24.
uint32_t ChannelInSlot(uint32_t order, uint32_t slot);

/// A picture as it is seen, from the top left, with samples by canonical channel; 0 for a channel that it lacks.
struct Picture {
    using Pixel = std::array<double, 4>;

    uint32_t width = 0, height = 0;
    std::vector<Pixel> pixels;

    Pixel& At(uint32_t x, uint32_t y) { return pixels[size_t{y} * width + x]; }
    const Pixel& At(uint32_t x, uint32_t y) const { return pixels[size_t{y} * width + x]; }
    static Picture Of(uint32_t width, uint32_t height, const std::function<Pixel(uint32_t x, uint32_t y)>& pixelAt);
    Picture Mapped(const std::function<Pixel(Pixel)>& change) const;
    /// With `ConvertSample`.
    Picture Converted(uint32_t from, uint32_t to) const;
};

/// Both follow the buffer's order and its two flags.
Picture ReadPicture(const Fast& buffer);
void WritePicture(Fast& buffer, const Picture& picture);

/// An allocated buffer of random samples from 0 to full scale. The padding is all ones: NaN, or too large a code.
Fast::Ptr MakeBuffer(const Fast::SFormat& format, uint32_t seed = 1);
/// Interleaved RGBA.
Fast::Ptr MakeBuffer(uint32_t width, uint32_t height, uint32_t precision, uint32_t order = 1, uint32_t seed = 1);

/// Names the first sample that is further off than the tolerance.
testing::AssertionResult Shows(const Fast& buffer, const Picture& expected, double tolerance = 0);

/// While it lives, every aligned block is refused after `allowed` more were had.
class ScarceMemory {
public:
    explicit ScarceMemory(int allowed = 0);
    ~ScarceMemory();
};

} // namespace test_support
