/*
 * Times changes of a frame's precision, channel order and plane layout. Each change is wrapped as
 * a FrameOperation and given to the helpers of Frames, which run it on clones of a frame. One
 * table sets the steps beside memcpy and covers the 12 ordered pairs of different precisions; the
 * other sets four conversions beside libswscale.
 */
#include "Benchmark.h"
#include "engine/Frames.h"

#include <string>

namespace benchmark {
namespace {

using Fast = CGxFastFrameBuffer;
using namespace GxPrecision;

constexpr struct {
    uint32_t code;
    const char* name;
} kPrecisions[] = {{k8Bit, "8 bits"}, {k16Bit, "16 bits"}, {kHalf, "halves"}, {kFloat, "floats"}};

FrameOperation ToPrecision(uint32_t precision) {
    return [=](Fast& frame) { return frame.bConvertPrecision(precision); };
}

bool ToBGRA(Fast& frame) { return frame.bSetChannelOrder(GxChannelOrder::kBGRA); }
// Flips whatever layout the frame has, so one function serves both directions. Runs don't undo
// each other, because each starts from a new clone.
bool ToOtherLayout(Fast& frame) { return frame.bSetPlanar(!frame.GetFormat().bPlanar); }

// Runs the recipe over the whole first plane in one call, with the same pointer as source and
// destination. The result is true whatever happens, as Run's outcome is not looked at.
bool SwapBytes(Fast& frame) {
    uint8_t* pixels = frame.pGetRow(0, 0);
    Fast::ptMakeDepthRecipe(2)->Run(pixels, pixels, frame.GetFormat().nGetPlaneUnits());
    return true;
}

void CompareStepsWithCopies() {
    for (const auto& from : kPrecisions) {
        const std::string name = from.name;
        for (const auto& to : kPrecisions)
            if (to.code != from.code)
                CompareWithCopy((name + " to " + to.name).c_str(), *MakeFrame(from.code), ToPrecision(to.code));
        // The skip stands after the inner loop, so halves still get their precision rows and miss
        // only the order and plane rows.
        if (from.code == kHalf) continue; // they move as 16 bits do
        CompareWithCopy((name + ", RGBA to BGRA").c_str(), *MakeFrame(from.code), ToBGRA);
        CompareWithCopy((name + " to planes").c_str(), *MakeFrame(from.code), ToOtherLayout);
        CompareWithCopy((name + " from planes").c_str(), *MakeFrame(from.code, true), ToOtherLayout);
    }
    CompareWithCopy("16 bits to 10 bits", *MakeFrame(k16Bit), ToPrecision(k10Bit));
    CompareWithCopy("16 bits, byte order", *MakeFrame(k16Bit), SwapBytes);
}

void CompareStepsWithSwscale() {
    const struct {
        const char* what;
        uint32_t precision;
        FrameOperation operation;
        AVPixelFormat from, to;
        // Whether libswscale writes into new memory is set by hand for each row; CompareWithCopy
        // finds it out by itself.
        bool intoNewMemory;
    } kRows[] = {{"8 bits, RGBA to BGRA", k8Bit, ToBGRA, AV_PIX_FMT_RGBA, AV_PIX_FMT_BGRA, false},
                 {"16 bits to 8 bits", k16Bit, ToPrecision(k8Bit), AV_PIX_FMT_RGBA64LE, AV_PIX_FMT_RGBA, true},
                 {"8 bits to 16 bits", k8Bit, ToPrecision(k16Bit), AV_PIX_FMT_RGBA, AV_PIX_FMT_RGBA64LE, true},
                 {"8 bits to planes", k8Bit, ToOtherLayout, AV_PIX_FMT_RGBA, AV_PIX_FMT_GBRAP, true}};
    for (const auto& row : kRows) {
        const Fast::Ptr frame = MakeFrame(row.precision);
        PrintRow(row.what, MeasureOnFrame(*frame, row.operation),
                 MeasureSwscale(*frame, row.from, row.to, row.intoNewMemory), "libswscale");
    }
}

const Group kGroup("engine.frames", [] {
    CompareStepsWithCopies();
    CompareStepsWithSwscale();
});

} // namespace
} // namespace benchmark
