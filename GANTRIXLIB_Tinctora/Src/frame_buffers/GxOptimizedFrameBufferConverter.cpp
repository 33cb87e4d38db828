/*
 * Converts four-channel little-endian pictures with fast kernels for a few fixed pairs of formats.
 * bConvert looks up a route by the two precisions and the target's channel count, checks that both
 * buffers are laid out in whole groups, and runs the route's function. The rounding functions work
 * piece by piece through small stack buffers. False means that the caller has to convert in
 * another way.
 */
#include "frame_buffers/ConverterKernels.h"
#include "frame_buffers/ConverterRows.h"
#include "frame_buffers/GxFrameBufferConverter.h"

using namespace GxFormat;

namespace Tinctora {
namespace {

bool RoundTo8Bits(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) {
    const uint32_t channels = target.GetFormat().nGetChannelCount();
    const bool exchange = bGxExchangesChannels(source.GetFormat(), target.GetFormat());
    const SGxPixelShuffle arrange({channels, 1}, {4, 1}, exchange);
    return bGxForEachPiece(source, target, [&](uint8_t* to, const uint8_t* from, uint32_t pixels) {
        // With the same four channels in the same order, the rounded bytes can go straight to the
        // target without the stack buffer.
        if (channels == 4 && !exchange) return GxRoundTo8Bits(to, from, 4 * pixels);
        uint8_t rounded[kGxPieceSamples];
        GxRoundTo8Bits(rounded, from, 4 * pixels);
        arrange.Apply(to, rounded, pixels);
    });
}

bool RoundTo10Bits(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) {
    const SGxFrameBufferFormat& format = target.GetFormat();
    // Samples stay 16 bits wide while channels are dropped or exchanged, because once packed into
    // words they can no longer be moved as whole units.
    const SGxPixelShuffle arrange({uint32_t(format.nGetChannelCount()), sizeof(uint16_t)}, {4, sizeof(uint16_t)},
                                  bGxExchangesChannels(source.GetFormat(), format));
    return bGxForEachPiece(source, target, [&](uint8_t* to, const uint8_t* from, uint32_t pixels) {
        uint16_t rounded[kGxPieceSamples], arranged[kGxPieceSamples];
        // Four samples per pixel are rounded even if the target has three channels; the shuffle
        // then leaves out the fourth.
        GxRoundTo10Bits(rounded, from, 4 * pixels);
        arrange.Apply(arranged, rounded, pixels);
        GxPackTenBits(format, to, arranged, pixels);
    });
}

struct Route {
    uint32_t sourcePrecision, targetPrecision;
    int32_t targetChannels;
    // Pixels that the stride must hold in whole groups, checked for source and target alike.
    uint32_t groupPixels;
    bool (*convert)(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target);
};

constexpr Route kRoutes[] = {
    {kFloat, k8Bit, 4, 4, RoundTo8Bits},    //
    {kFloat, k8Bit, 3, 4, RoundTo8Bits},    //
    {kFloat, k10Bit, 3, 4, RoundTo10Bits},  //
    {kFloat, k10Bit, 4, 3, RoundTo10Bits},  //
    {k16Bit, k8Bit, 4, 16, bGxShuffleRows}, //
};

// The kernels need none of this, but it decides which pictures are rounded here and which are truncated as floats.
bool HasWholeGroups(const CGxComplexFrameBuffer& buffer, uint32_t groupPixels) {
    // Rounds up, so that a partial last group counts as whole. Five float RGBA pixels in groups of
    // 4 make 2 groups of 64 bytes and need a stride of at least 128.
    const uint64_t groups = (uint64_t{buffer.nGetWidth()} + groupPixels - 1) / groupPixels;
    return reinterpret_cast<uintptr_t>(buffer.pvGetData()) % kGxUnitBytes == 0 &&
           buffer.nGetLineStride() % kGxUnitBytes == 0 &&
           buffer.nGetLineStride() >= groups * buffer.GetFormat().nGetRowBytes(groupPixels);
}

} // namespace

bool CGxOptimizedFrameBufferConverter::bConvert(const CGxComplexFrameBuffer& source,
                                                CGxComplexFrameBuffer& target) const {
    constexpr uint32_t kExchangeGroupPixels = 4;
    const SGxFrameBufferFormat &from = source.GetFormat(), &to = target.GetFormat();
    if (from.nGetChannelCount() != 4 || from.bBigEndian) return false;
    // Exchanging channels asks for groups of 4 in the source in addition to the route's own group
    // size, which is 3 for ten-bit targets with alpha.
    if (bGxExchangesChannels(from, to) && !HasWholeGroups(source, kExchangeGroupPixels)) return false;

    for (const Route& route : kRoutes) {
        // The first matching route decides: if its layout check fails, the result is false and no
        // other route is tried.
        if (route.sourcePrecision == from.nPrecision && route.targetPrecision == to.nPrecision &&
            route.targetChannels == to.nGetChannelCount())
            return HasWholeGroups(source, route.groupPixels) && HasWholeGroups(target, route.groupPixels) &&
                   route.convert(source, target);
    }
    return false;
}

} // namespace Tinctora
