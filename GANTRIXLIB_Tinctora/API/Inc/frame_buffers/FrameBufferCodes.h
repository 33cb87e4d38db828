#pragma once

// The codes in which a fast frame buffer states its format. They are numbers, because records carry them and their
// ranges mean something. 0 is no code.

#include <array>
#include <cstdint>

/// The type of a sample. Floats and halves are nominally 0 to 1, integers 0 to their largest value.
namespace GxPrecision {
inline constexpr uint32_t k8Bit = 1;
inline constexpr uint32_t kFloat = 2;
inline constexpr uint32_t kHalf = 3;
/// This one and all that follow are integers of 20 - code bits, in the low bits of 16.
inline constexpr uint32_t k16Bit = 4;
inline constexpr uint32_t k15Bit = 5;
inline constexpr uint32_t k14Bit = 6;
inline constexpr uint32_t k13Bit = 7;
inline constexpr uint32_t k12Bit = 8;
inline constexpr uint32_t k11Bit = 9;
inline constexpr uint32_t k10Bit = 10;
inline constexpr uint32_t k9Bit = 11;

constexpr bool bIsValid(uint32_t precision) { return precision >= k8Bit && precision <= k9Bit; }
/// An integer in 16 bits.
constexpr bool bIsWord(uint32_t precision) { return precision >= k16Bit && precision <= k9Bit; }
/// The bits of an integer; 0 for any other precision.
constexpr uint32_t nBits(uint32_t precision) {
    return precision == k8Bit ? 8 : bIsWord(precision) ? 20 - precision : 0;
}
} // namespace GxPrecision

/// One bit for each channel; a plane's mask has those that it holds.
namespace GxChannel {
inline constexpr uint32_t kRed = 0x1, kGreen = 0x2, kBlue = 0x4;
inline constexpr uint32_t kHue = 0x8, kLightness = 0x10, kSaturation = 0x20;
inline constexpr uint32_t kLuma = 0x40, kCb = 0x80, kCr = 0x100;
inline constexpr uint32_t kRaw = 0x200; ///< a sample of a Bayer mosaic
inline constexpr uint32_t kAlpha = 0x400;
} // namespace GxChannel

/// Which channels a picture has. All hold a sample for each pixel: 4:2:2 and 4:2:0 only tell where chroma came from.
namespace GxColorModel {
inline constexpr uint32_t kRGBA = 1, kHLSA = 2, kYCbCrA = 3, kYCbCrA422 = 4, kYCbCrA420 = 5;
/// This one and all that follow are always planar.
inline constexpr uint32_t kRGB = 6, kHLS = 7, kYCbCr = 8, kYCbCr422 = 9, kYCbCr420 = 10;
inline constexpr uint32_t kHS = 11, kCbCr = 12, kRawAlpha = 13, kLightnessAlpha = 14;
inline constexpr uint32_t kRaw = 15, kLightness = 16, kAlpha = 17;
/// From a model of four channels to the same without alpha.
inline constexpr uint32_t kDropAlpha = kRGB - kRGBA;

/// The families, named after their first model.
inline constexpr uint32_t kFamilyRGB = 1, kFamilyHLS = 2, kFamilyYCbCr = 3, kFamily422 = 4, kFamily420 = 5;

struct SModel {
    uint32_t nFamily;
    /// The channel bits in canonical order, which is that of the planes; 0 behind the last.
    std::array<uint32_t, 4> anChannels;
};

/// By code; all 0 for what is no model.
constexpr SModel Describe(uint32_t model) {
    namespace c = GxChannel;
    constexpr SModel kModels[] = {
        {0, {}},
        {kFamilyRGB, {c::kRed, c::kGreen, c::kBlue, c::kAlpha}},
        {kFamilyHLS, {c::kHue, c::kLightness, c::kSaturation, c::kAlpha}},
        {kFamilyYCbCr, {c::kLuma, c::kCb, c::kCr, c::kAlpha}},
        {kFamily422, {c::kLuma, c::kCb, c::kCr, c::kAlpha}},
        {kFamily420, {c::kLuma, c::kCb, c::kCr, c::kAlpha}},
        {kFamilyRGB, {c::kRed, c::kGreen, c::kBlue}},
        {kFamilyHLS, {c::kHue, c::kLightness, c::kSaturation}},
        {kFamilyYCbCr, {c::kLuma, c::kCb, c::kCr}},
        {kFamily422, {c::kLuma, c::kCb, c::kCr}},
        {kFamily420, {c::kLuma, c::kCb, c::kCr}},
        {kFamilyHLS, {c::kHue, c::kSaturation}},
        {kFamilyYCbCr, {c::kCb, c::kCr}},
        {kFamilyRGB, {c::kRaw, c::kAlpha}},
        {kFamilyHLS, {c::kLightness, c::kAlpha}},
        {kFamilyRGB, {c::kRaw}},
        {kFamilyHLS, {c::kLightness}},
        {kFamilyRGB, {c::kAlpha}},
    };
    return kModels[model <= kAlpha ? model : 0];
}

constexpr bool bIsRaw(uint32_t model) { return model == kRaw || model == kRawAlpha; }
} // namespace GxColorModel

/// Which canonical channel (0 to 3) each slot of an interleaved pixel holds. The codes 1 to 24 are also permutations:
/// slot i of the result takes slot `ChannelsOfSlots(code)[i]` of the source.
namespace GxChannelOrder {
inline constexpr uint32_t kRGBA = 1, kBGRA = 6, kARGB = 10, kABGR = 24;
inline constexpr uint32_t kRGB = 25, kBGR = 30;
inline constexpr uint32_t kTwoChannels = 31, kOneChannel = 33;
/// Up to this one, alpha lies in the last slot.
inline constexpr uint32_t kLastWithAlphaLast = 6;
inline constexpr uint32_t kLastOfFour = 24, kLast = 33;

inline constexpr uint8_t kAbsent = 0xFF;
using Positions = std::array<uint8_t, 4>;

/// For each slot its channel. All are absent for what is no order.
constexpr Positions ChannelsOfSlots(uint32_t order) {
    constexpr uint8_t _ = kAbsent;
    // clang-format off
    constexpr Positions kOrders[] = {
        {_, _, _, _},
        {0, 1, 2, 3}, {1, 0, 2, 3}, {0, 2, 1, 3}, {2, 0, 1, 3}, {1, 2, 0, 3}, {2, 1, 0, 3},
        {0, 1, 3, 2}, {1, 0, 3, 2}, {0, 3, 1, 2}, {3, 0, 1, 2}, {1, 3, 0, 2}, {3, 1, 0, 2},
        {0, 2, 3, 1}, {2, 0, 3, 1}, {0, 3, 2, 1}, {3, 0, 2, 1}, {2, 3, 0, 1}, {3, 2, 0, 1},
        {1, 2, 3, 0}, {2, 1, 3, 0}, {1, 3, 2, 0}, {3, 1, 2, 0}, {2, 3, 1, 0}, {3, 2, 1, 0},
        {0, 1, 2, _}, {1, 0, 2, _}, {0, 2, 1, _}, {2, 0, 1, _}, {1, 2, 0, _}, {2, 1, 0, _},
        {0, 1, _, _}, {1, 0, _, _},
        {0, _, _, _}};
    // clang-format on
    return kOrders[order <= kLast ? order : 0];
}

/// For each channel its slot: where a value that is given by channel belongs.
constexpr Positions SlotsOfChannels(uint32_t order) {
    const Positions channels = ChannelsOfSlots(order);
    Positions slots = {kAbsent, kAbsent, kAbsent, kAbsent};
    for (uint8_t slot = 0; slot < 4; ++slot)
        if (channels[slot] != kAbsent) slots[channels[slot]] = slot;
    return slots;
}

/// Values given by channel, as they lie in a pixel. Absent slots get zero.
template <class Value>
constexpr std::array<Value, 4> InSlots(uint32_t order, const std::array<Value, 4>& byChannel) {
    const Positions channels = ChannelsOfSlots(order);
    std::array<Value, 4> bySlot{};
    for (uint8_t slot = 0; slot < 4; ++slot)
        if (channels[slot] != kAbsent) bySlot[slot] = byChannel[channels[slot]];
    return bySlot;
}
} // namespace GxChannelOrder

/// The colours of a mosaic's cell of 2 x 2, row by row.
namespace GxBayerPattern {
inline constexpr uint32_t kNone = 0, kGBRG = 1, kBGGR = 2, kRGGB = 3, kGRBG = 4;

constexpr uint32_t nExchangeColumns(uint32_t pattern) {
    return pattern >= kGBRG && pattern <= kGRBG ? ((pattern - 1) ^ 1) + 1 : pattern;
}
constexpr uint32_t nExchangeRows(uint32_t pattern) {
    return pattern >= kGBRG && pattern <= kGRBG ? ((pattern - 1) ^ 2) + 1 : pattern;
}
} // namespace GxBayerPattern
