/*
 * Times mirroring and resizing at three precisions. The loop makes one frame for each precision,
 * and the helpers of Frames run the operations on clones of it. Mirroring and halving are set
 * beside memcpy, the linear resize beside libswscale's bilinear filter at the same target size.
 */
#include "Benchmark.h"
#include "engine/Frames.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include <string>

namespace benchmark {
namespace {

using Fast = CGxFastFrameBuffer;

// These are 45/64 of the full width and 253/360 of the full height, so, unlike in halving, the
// filter weights change from pixel to pixel.
constexpr uint32_t kSmallWidth = 2880, kSmallHeight = 1518;

constexpr struct {
    uint32_t code;
    const char* name;
    // AV_PIX_FMT_NONE marks a precision that gets no row beside libswscale.
    AVPixelFormat ofSwscale;
} kPrecisions[] = {{GxPrecision::k8Bit, "8 bits, ", AV_PIX_FMT_RGBA},
                   {GxPrecision::k16Bit, "16 bits, ", AV_PIX_FMT_RGBA64LE},
                   {GxPrecision::kFloat, "floats, ", AV_PIX_FMT_NONE}};

// The first argument reverses the order of the rows, the second the order of the pixels within a
// row.
bool MirrorRows(Fast& frame) { return frame.bMirror(Fast::kMirrorPixels, Fast::kMirrorNone); }
bool MirrorColumns(Fast& frame) { return frame.bMirror(Fast::kMirrorNone, Fast::kMirrorPixels); }
bool Halve(Fast& frame) { return frame.bResize(kFrameWidth / 2, kFrameHeight / 2, Fast::kFilterBox, Fast::kFilterBox); }
bool Shrink(Fast& frame) { return frame.bResize(kSmallWidth, kSmallHeight, Fast::kFilterLinear); }

const Group kGroup("engine.frames.geometry", [] {
    for (const auto& precision : kPrecisions) {
        const std::string name = precision.name;
        const Fast::Ptr frame = MakeFrame(precision.code);
        CompareWithCopy((name + "upside down").c_str(), *frame, MirrorRows);
        CompareWithCopy((name + "left to right").c_str(), *frame, MirrorColumns);
        CompareWithCopy((name + "halved").c_str(), *frame, Halve);
        if (precision.ofSwscale == AV_PIX_FMT_NONE) continue;
        PrintRow((name + "linear resize").c_str(), MeasureOnFrame(*frame, Shrink),
                 MeasureSwscale(*frame, precision.ofSwscale, precision.ofSwscale, true, SWS_BILINEAR, kSmallWidth,
                                kSmallHeight),
                 "libswscale");
    }
});

} // namespace
} // namespace benchmark
