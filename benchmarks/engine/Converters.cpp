// The complex frame buffer's conversions, the row mixes and the filtered resampler, on frames of 4096 x 2160.

#include "Benchmark.h"
#include "engine/Frames.h"

#include "cpu_transform/GxFrameTransform.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "pixel_kernels/MixKernels.h"
#include "services/Gx2DTransformation.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <stdexcept>

using namespace benchmark;
using namespace GxFormat;

namespace {

using Buffer = Tinctora::CGxComplexFrameBuffer;
using Format = SGxFrameBufferFormat;

constexpr Format kFloats(kRGBA, kFloat, kOrderRGB), kBytes(kRGBA, k8Bit, kOrderRGB), kWords(kRGBA, k16Bit, kOrderRGB);

// Makes a frame whose rows and channels all differ, written through the float interface so that
// one ramp serves every format. Targets are made this way too, which touches their pages before
// the clock starts.
std::unique_ptr<Buffer> MakeRamp(const Format& format, uint32_t width = kFrameWidth, uint32_t height = kFrameHeight) {
    auto frame = Buffer::poCreate(width, height, format);
    std::vector<float> ramp(4 * (width + height));
    // The values stay inside 0 to 1. For 4096 x 2160 the ramp has 25024 floats: the first is 9 /
    // 29024, about 0.0003, and the last (25023 + 2997 + 9) / 29024, about 0.966. The term with 999
    // sets the four channels apart.
    for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = (i + i % 4 * 999 + 9.0f) / (ramp.size() + 4000);
    // Each row starts one pixel further into the ramp. The last one ends at pixel width + height -
    // 2, which is why the ramp holds width + height pixels.
    for (uint32_t y = 0; y < height; ++y) frame->WritePixelsFloat(y, 0, width, &ramp[4 * y]);
    return frame;
}

double MeasureConversion(const Buffer& source, Buffer& target) {
    return Measure([&] {
        // A refused conversion would return at once and look fast, so it ends the benchmark
        // instead.
        if (!source.bCopyTo(&target)) throw std::runtime_error("the conversion failed");
    });
}

void BesideSwscale() {
    const auto row = [](const char* what, const Format& from, const Format& to, const CGxFastFrameBuffer& frame,
                        AVPixelFormat theirSource, AVPixelFormat theirTarget) {
        PrintRow(what, MeasureConversion(*MakeRamp(from), *MakeRamp(to)),
                 MeasureSwscale(frame, theirSource, theirTarget, false), "libswscale");
    };
    // libswscale's float RGBA format is planar, so its source is a frame of planes, while our
    // float frames are interleaved. The one 8-bit frame is its source for both RGBA and RGB24, as
    // the pixel format is passed separately.
    const auto bytes = MakeFrame(GxPrecision::k8Bit), planes = MakeFrame(GxPrecision::kFloat, true);
    const Format rgb(kRGB, k8Bit, kOrderRGB);
    row("RGBA to BGRA", kBytes, {kRGBA, k8Bit, kOrderBGR}, *bytes, AV_PIX_FMT_RGBA, AV_PIX_FMT_BGRA);
    row("RGB to RGBA", rgb, kBytes, *bytes, AV_PIX_FMT_RGB24, AV_PIX_FMT_RGBA);
    row("RGBA to RGB", kBytes, rgb, *bytes, AV_PIX_FMT_RGBA, AV_PIX_FMT_RGB24);
    row("RGBA, 8 to 16 bits", kBytes, kWords, *bytes, AV_PIX_FMT_RGBA, AV_PIX_FMT_RGBA64LE);
    row("RGBA, 16 to 8 bits", kWords, kBytes, *MakeFrame(GxPrecision::k16Bit), AV_PIX_FMT_RGBA64LE, AV_PIX_FMT_RGBA);
    row("RGBA, float to 8 bits", kFloats, kBytes, *planes, AV_PIX_FMT_GBRAPF32LE, AV_PIX_FMT_RGBA);

    // These hide no frame constant: the large frame keeps kFrameWidth and kFrameHeight. 2880 /
    // 4096 is 0.703125, and 2160 times that is 1518.75, cut to 1518, so the two axes scale by
    // slightly different factors.
    constexpr uint32_t kWidth = 2880, kHeight = 1518;
    CGx2DTransformation reduction;
    // The sizes become double before the division; as integers both ratios would be 0.
    reduction.Scale({double{kWidth} / kFrameWidth, double{kHeight} / kFrameHeight});
    const auto large = MakeRamp(kFloats), small = MakeRamp(kFloats, kWidth, kHeight);
    PrintRow("float RGBA resampled to 2880 x 1518", Measure([&] { GxTransformCentered(reduction, *large, *small); }),
             MeasureSwscale(*planes, AV_PIX_FMT_GBRAPF32LE, AV_PIX_FMT_GBRAPF32LE, false, SWS_BICUBIC, kWidth, kHeight),
             "libswscale");
}

void BesideCopies() {
    const Format tenBits(kRGB, k10Bit, kOrderRGB), wordsBGR(kRGB, k16Bit, kOrderBGR);
    const std::tuple<const char*, Format, Format> pairs[] = {
        {"10-bit RGB to 8-bit RGBA", tenBits, kBytes},
        {"float RGBA to 10-bit RGB", kFloats, tenBits},
        {"8-bit RGBA to float", kBytes, kFloats},
        {"8-bit RGB to 16-bit BGR", {kRGB, k8Bit, kOrderRGB}, wordsBGR},
        {"16-bit RGBA to float", kWords, kFloats},
        {"16-bit BGR to 8-bit RGB", wordsBGR, {kRGB, k8Bit, kOrderRGB}},
        {"16-bit BGR to RGB", wordsBGR, {kRGB, k16Bit, kOrderRGB}},
        {"16-bit BGR to RGBA", wordsBGR, kWords},
        {"big-endian 16-bit RGB to 8-bit BGR", {kRGB, k16Bit, kOrderRGB, true}, {kRGB, k8Bit, kOrderBGR}},
        {"float RGBA to 16 bits", kFloats, kWords},
        {"float RGBA to 8-bit BGR", kFloats, {kRGB, k8Bit, kOrderBGR}},
        {"float BGR to RGBA", {kRGB, kFloat, kOrderBGR}, kFloats},
        {"one channel, float to 8 bits", {kIntensity, kFloat, kOrderRGB}, {kIntensity, k8Bit, kOrderRGB}},
        {"one channel, 8 to 16 bits", {kIntensity, k8Bit, kOrderRGB}, {kIntensity, k16Bit, kOrderRGB}},
    };
    for (const auto& [what, from, to] : pairs) {
        // Both frames live for one pass of the loop, so no more than one pair is held at a time.
        const auto source = MakeRamp(from), target = MakeRamp(to);
        // The copy takes the larger of the two sizes. For 8-bit RGBA to float that is the target,
        // at 16 bytes a pixel against 4.
        PrintRow(what, MeasureConversion(*source, *target),
                 MeasureCopy(std::max(source->nGetImageSize(), target->nGetImageSize())), "memcpy");
    }
}

void Mixes() {
    const auto source = MakeRamp(kFloats), processed = MakeRamp(kFloats);
    auto* const to = static_cast<float*>(processed->pvGetWritableData());
    const auto* const from = static_cast<const float*>(source->pvGetData());
    // One value for each pixel, not for each float, so mask.size() is the number of pixels: 4096 *
    // 2160 = 8847360.
    const std::vector<float> mask(kFrameWidth * kFrameHeight, 0.5f);
    const float amount = 0.7f;
    const double copy = MeasureCopy(source->nGetImageSize());
    // The whole frame is passed as one long row, which needs rows that follow each other without
    // gaps. The mix writes into processed, so a repeated run starts from the result of the last.
    PrintRow("row mix", Measure([&] { GxBlendRows(to, from, mask.size(), &amount); }), copy, "memcpy");
    PrintRow("row mix by alpha and mask",
             Measure([&] { GxBlendRowsAlphaMask(to, from, mask.data(), mask.size(), &amount); }), copy, "memcpy");
}

const Group kGroup("engine.frames.converters", [] {
    BesideSwscale();
    BesideCopies();
    Mixes();
});

} // namespace
