/*
 * Works out what the numeric codes of a picture's format imply: channel counts, bytes, strides,
 * sizes, masks and swizzles. The static functions take bare codes, and the methods of SFormat pass
 * their own fields to them, so both agree. A channel order is expanded into four slots, handled in
 * that form, and turned back into a code by a search through the known orders. Sizes build on the
 * padded stride and are multiplied in 64 bits; 0 stands for a size beyond the limits, and
 * SFormat::bIsValid depends on that. Nothing here keeps state.
 */
#include "frame_buffers/GxFastFrameBuffer.h"

#include "frame_buffers/GxFrameBufferFormat.h"

#include <algorithm>
#include <bit>
#include <cstring>

using GxChannelOrder::ChannelsOfSlots;
using GxChannelOrder::kAbsent;
using GxChannelOrder::Positions;

namespace {

// 1.0 as a half float: the biased exponent 15 shifted left by 10 bits, with sign and fraction 0.
constexpr uint16_t kHalfOne = 0x3C00;

struct PrecisionPair {
    uint32_t fast, format;
};
// Searched in both directions, so a value may occur once per column. A precision without a row
// here has no counterpart among the format types.
constexpr PrecisionPair kPrecisionPairs[] = {{GxPrecision::k8Bit, GxFormat::k8Bit},
                                             {GxPrecision::kFloat, GxFormat::kFloat},
                                             {GxPrecision::kHalf, GxFormat::kHalf},
                                             {GxPrecision::k16Bit, GxFormat::k16Bit}};

uint32_t CountSlots(uint32_t order) {
    const Positions channels = ChannelsOfSlots(order);
    return channels.size() - std::count(channels.begin(), channels.end(), kAbsent);
}

// Interleaved pixels take four components whatever the model, so 5 pixels of 8 bits are 20 bytes
// before rounding up. Rows of floats are rounded to twice the usual alignment.
uint64_t LineStride(uint32_t width, uint32_t precision, bool planar) {
    const uint64_t alignment = precision == GxPrecision::kFloat ? 2 * kGxAlignment : kGxAlignment;
    const uint64_t bytes = uint64_t{width} * (planar ? 1 : 4) * CGxFastFrameBuffer::nGetBytesPerComponent(precision);
    return (bytes + alignment - 1) / alignment * alignment;
}

} // namespace

uint32_t CGxFastFrameBuffer::nGetLineStride(uint32_t nWidth, uint32_t nPrecision, bool bPlanar) {
    return static_cast<uint32_t>(LineStride(nWidth, nPrecision, bPlanar));
}

uint64_t CGxFastFrameBuffer::nGetImageSize(uint32_t nWidth, uint32_t nHeight, uint32_t nPrecision, bool bPlanar,
                                           uint32_t* pnLineStride) {
    // Checked before the stride is computed, because nGetLineStride cuts its result to 32 bits. On
    // this exit *pnLineStride is not written; when just the total is too large, it is.
    if (nWidth > kMaxSide || nHeight > kMaxSide) return 0;
    const uint32_t nStride = nGetLineStride(nWidth, nPrecision, bPlanar);
    if (pnLineStride) *pnLineStride = nStride;
    const uint64_t nSize = uint64_t{nStride} * nHeight;
    return nSize <= kMaxBytes ? nSize : 0;
}

// A unit with every component at full value. 8-bit components fill it with 255, half floats repeat
// 0x3C00 every two bytes.
CGxFastFrameBuffer::Unit CGxFastFrameBuffer::GetOpaqueUnit(uint32_t nPrecision) {
    const uint32_t nValue = nPrecision == GxPrecision::kFloat  ? std::bit_cast<uint32_t>(1.0f)
                            : nPrecision == GxPrecision::kHalf ? kHalfOne
                                                               : nGetMaxValue(nPrecision);
    const uint32_t nBytes = nGetBytesPerComponent(nPrecision);
    Unit unit;
    // Takes the low bytes of nValue, which lie first on a little-endian machine.
    for (size_t at = 0; at < unit.size(); at += nBytes) std::memcpy(&unit[at], &nValue, nBytes);
    return unit;
}

uint32_t CGxFastFrameBuffer::nGetChannelCount(uint32_t nColorModel) {
    // The signed comparison turns away 0 and also codes with the top bit set, which would
    // otherwise count as very large and pass for raw.
    if (static_cast<int32_t>(nColorModel) <= 0) return 0;
    // Depends on the models being numbered by falling channel count: four below kRGB, then three,
    // then two, and one from kRaw on.
    return nColorModel >= GxColorModel::kRaw   ? 1
           : nColorModel >= GxColorModel::kHS  ? 2
           : nColorModel >= GxColorModel::kRGB ? 3
                                               : 4;
}

bool CGxFastFrameBuffer::bIsRGBOrHLS(uint32_t nColorModel) {
    using namespace GxColorModel;
    return nColorModel == kRGBA || nColorModel == kHLSA || nColorModel == kRGB || nColorModel == kHLS;
}

bool CGxFastFrameBuffer::bIsValidModelOrder(uint32_t nColorModel, uint32_t nChannelOrder) {
    // An unknown model has family 0. Otherwise the order must have as many slots as the model has
    // channels, so RGB does not go with an RGBA order.
    return nGetColorFamily(nColorModel) != 0 && nGetChannelCount(nColorModel) == CountSlots(nChannelOrder);
}

uint32_t CGxFastFrameBuffer::nPrecisionFromFormatType(uint32_t nFormatPrecision) {
    for (const PrecisionPair& pair : kPrecisionPairs)
        if (pair.format == nFormatPrecision) return pair.fast;
    return 0;
}

uint32_t CGxFastFrameBuffer::nFormatTypeFromPrecision(uint32_t nPrecision) {
    for (const PrecisionPair& pair : kPrecisionPairs)
        if (pair.fast == nPrecision) return pair.format;
    // Stands for no match, unlike the opposite direction, which returns 0.
    return GxFormat::kPrecisionCount;
}

uint32_t CGxFastFrameBuffer::nGetChannelPositions(uint32_t nChannelOrder, uint8_t anPositions[4]) {
    const Positions channels = ChannelsOfSlots(nChannelOrder);
    std::copy(channels.begin(), channels.end(), anPositions);
    return CountSlots(nChannelOrder);
}

uint32_t CGxFastFrameBuffer::nChannelOrderFromPositions(const uint8_t anPositions[4], uint32_t nCount) {
    // Slots beyond nCount stay absent, so three positions can match only an order of exactly three
    // slots.
    Positions channels = {kAbsent, kAbsent, kAbsent, kAbsent};
    std::copy_n(anPositions, std::min<size_t>(nCount, channels.size()), channels.begin());
    // Starts at 1 because 0 is the answer for no match.
    for (uint32_t nOrder = 1; nOrder <= GxChannelOrder::kLast; ++nOrder)
        if (ChannelsOfSlots(nOrder) == channels) return nOrder;
    return 0;
}

uint32_t CGxFastFrameBuffer::nGetChannelSwizzle(uint32_t nFromOrder, uint32_t nToOrder) {
    const uint32_t nCount = CountSlots(nToOrder);
    if (nCount != CountSlots(nFromOrder)) return 0;
    // For each slot of the new order, the slot of the old one to read from. From channels
    // {3,0,1,2} to {0,1,2,3}, the old slots of channels 0 to 3 are {1,2,3,0}, and that is the
    // result. It is returned as the order code with the same positions, or 0 if there is none.
    const Positions sourceSlots = GxChannelOrder::InSlots(nToOrder, GxChannelOrder::SlotsOfChannels(nFromOrder));
    return nChannelOrderFromPositions(sourceSlots.data(), nCount);
}

// Keeps the sequence of the channels that fit and appends the missing ones. {2,1,0,3} cut to three
// channels becomes {2,1,0}, and widening that to four gives {2,1,0,3} again.
uint32_t CGxFastFrameBuffer::nAdaptChannelOrder(uint32_t nChannelOrder, uint32_t nCount) {
    Positions adapted{};
    if (nCount > adapted.size() || CountSlots(nChannelOrder) == 0) return 0;
    uint8_t nKept = 0;
    for (const uint8_t nChannel : ChannelsOfSlots(nChannelOrder))
        if (nChannel < nCount) adapted[nKept++] = nChannel;
    for (; nKept < nCount; ++nKept) adapted[nKept] = nKept;
    return nChannelOrderFromPositions(adapted.data(), nCount);
}

// Interleaved pixels are allowed only for models of four channels, those below kRGB. The byte
// limit holds for all planes together, not just for each.
bool CGxFastFrameBuffer::SFormat::bIsValid() const {
    const uint64_t nPlaneSize = nGetImageSize(nWidth, nHeight, nPrecision, bPlanar);
    return GxPrecision::bIsValid(nPrecision) && bIsValidModelOrder(nColorModel, nChannelOrder) &&
           (bPlanar || nColorModel < GxColorModel::kRGB) && nPlaneSize != 0 &&
           nPlaneSize * nGetPlaneCount() <= kMaxBytes;
}

uint32_t CGxFastFrameBuffer::SFormat::nGetChannelCount() const {
    return CGxFastFrameBuffer::nGetChannelCount(nColorModel);
}

uint32_t CGxFastFrameBuffer::SFormat::nGetPlaneCount() const {
    // The minimum gives 1 for interleaved pixels but keeps 0 for an unknown model, so loops over
    // planes do nothing then.
    return bPlanar ? nGetChannelCount() : std::min(nGetChannelCount(), 1u);
}

uint32_t CGxFastFrameBuffer::SFormat::nGetChannelMask(uint32_t nPlane) const {
    if (nPlane >= nGetPlaneCount()) return 0;
    const std::array<uint32_t, 4> channels = GxColorModel::Describe(nColorModel).anChannels;
    // One bit for a plane, the bits of all channels together for interleaved pixels.
    return bPlanar ? channels[nPlane] : channels[0] | channels[1] | channels[2] | channels[3];
}

uint32_t CGxFastFrameBuffer::SFormat::nGetBytesPerComponent() const {
    return nPrecision ? CGxFastFrameBuffer::nGetBytesPerComponent(nPrecision) : 0;
}

uint32_t CGxFastFrameBuffer::SFormat::nGetBytesPerPixel() const { return nGetBytesPerComponent() * (bPlanar ? 1 : 4); }

uint32_t CGxFastFrameBuffer::SFormat::nGetRowBytes() const { return nWidth * nGetBytesPerPixel(); }

uint32_t CGxFastFrameBuffer::SFormat::nGetLineStride() const {
    return CGxFastFrameBuffer::nGetLineStride(nWidth, nPrecision, bPlanar);
}

// Widened before multiplying, since stride times height can exceed 32 bits.
uint64_t CGxFastFrameBuffer::SFormat::nGetPlaneSize() const { return uint64_t{nGetLineStride()} * nHeight; }
