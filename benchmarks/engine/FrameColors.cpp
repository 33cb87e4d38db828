// Colour operations on frames, and their way in and out of the caller's memory.

#include "Benchmark.h"
#include "engine/Frames.h"

#include <stdexcept>

namespace benchmark {
namespace {

using Fast = CGxFastFrameBuffer;
using namespace GxPrecision;

// The first three entries of each row add up to 1, as in 0.8 + 0.15 + 0.05, and the fourth is 0.
constexpr CGx3x4Matrix kMatrix = {{{0.8, 0.15, 0.05, 0}, {0.1, 0.8, 0.1, 0}, {0.05, 0.15, 0.8, 0}}};

// Records a chain of operations once on a deferred clone, then times only its replay. Each run
// takes a new clone of the 16-bit source and sends the recorded recipes' result to the one 8-bit
// target.
void CompareDevelopment() {
    // A straight ramp with one entry for each 16-bit value: entry 0 holds 0 and entry 65535 holds
    // 1.
    std::vector<float> table(1 << 16);
    for (size_t i = 0; i < table.size(); ++i) table[i] = i / 65535.0f;
    const Fast::Ptr source = MakeFrame(k16Bit), target = MakeFrame(k8Bit), chain = source->poClone(Fast::kCloneShare);
    // This has to come before the first operation, because the replay below needs the steps as
    // recorded recipes.
    chain->SetDeferred(true);
    // The || stops at the first call that returns false, so a chain with a missing step is never
    // timed.
    if (!chain->bConvertPrecision(kFloat) || !chain->bApplyColorMatrix(kMatrix, true) ||
        !chain->bApplyLUT(table.data(), true) || !chain->bConvertPrecision(k8Bit) ||
        !chain->bFillChannels(8, 0, 0, 0, 1) || !chain->bSetChannelOrder(GxChannelOrder::kBGRA))
        throw std::runtime_error("the development was not recorded");

    const auto replay = [&](uint32_t threads) {
        return MeasureOnFrame(*source,
                              [&](Fast& f) { return f.bRunRecipes(*target, chain->GetRecordedRecipes(), threads); });
    };
    // The yardstick copies the single plane of the 16-bit source, the larger side of the
    // conversion: 8 bytes a pixel against 4 in the target.
    const double copy = MeasureCopy(source->GetFormat().nGetPlaneSize());
    PrintRow("seven recorded steps, 16 to 8 bits", replay(1), copy, "memcpy");
    PrintRow("the same on eight threads", replay(8), copy, "memcpy");
}

void RunColors() {
    const Fast::Ptr bytes = MakeFrame(k8Bit), floats = MakeFrame(kFloat), planes = MakeFrame(kFloat, true);
    const auto clamp = [](Fast& f) { return f.bClampChannels(0.1f, 0.9f, 0.1f, 0.9f, 0.1f, 0.9f, 0, 1); };
    const auto matrix = [](Fast& f) { return f.bApplyColorMatrix(kMatrix); };
    // The mask 8 is 1 << 3, which selects the fourth channel, alpha; it is filled with 1.
    CompareWithCopy("fill alpha, 8 bits", *bytes, [](Fast& f) { return f.bFillChannels(8, 0, 0, 0, 1); });
    // This row has a frame of its own. Clones share the planes of their frame, so an operation
    // that writes in place would leave zeros behind for the rows that use floats.
    CompareWithCopy("clear, floats", *MakeFrame(kFloat), [](Fast& f) { return f.bClear(); });
    CompareWithCopy("clamp, 8 bits", *bytes, clamp);
    CompareWithCopy("clamp, floats", *floats, clamp);
    CompareWithCopy("matrix, floats", *floats, matrix);
    CompareWithCopy("matrix, float planes", *planes, matrix);
    CompareWithCopy("power, floats", *floats, [](Fast& f) { return f.bApplyChannelPower(0.9f, 0.9f, 0.9f, 1); });
    CompareWithCopy("RGB to HLS, float planes", *planes, [](Fast& f) { return f.bSetColorModel(GxColorModel::kHLSA); });
    CompareDevelopment();
}

void RunImportAndExport() {
    // Sized for 4 bytes a pixel, the widest layout used here: 35,389,440 bytes. The rows with 3
    // bytes a pixel use the first three quarters of it.
    std::vector<uint8_t> memory(4 * kFrameWidth * kFrameHeight, 0x5A);
    const auto from = [&](uint32_t layout, uint32_t pixelBytes) -> FrameOperation {
        // The layout and pixel size are copied because these parameters are gone when the
        // operation runs. The memory is held by reference, so it must outlive the returned
        // function.
        return [=, &memory](Fast& f) {
            return f.bImport({.nLayout = layout, .pvData = memory.data(), .nStride = pixelBytes * kFrameWidth});
        };
    };
    const auto to = [&](uint32_t packing, uint32_t pixelBytes) -> FrameOperation {
        return [=, &memory](Fast& f) {
            return f.bExport({.nPacking = packing, .pvData = memory.data(), .nStride = pixelBytes * kFrameWidth});
        };
    };
    const Fast::Ptr bytes = MakeFrame(k8Bit), words = MakeFrame(k10Bit);
    CompareWithCopy("10-bit RGB words in", *words, from(31, 4));
    CompareWithCopy("10-bit RGB words out", *words, to(3, 4));
    // The yardstick reads the RGBA frame as if it were RGB24: the first 12,288 bytes of each row
    // of 16,384. The colours come out wrong, but the amount of work is that of a real conversion.
    PrintRow("RGB to RGBA, 8 bits", MeasureOnFrame(*bytes, from(2, 3)),
             MeasureSwscale(*bytes, AV_PIX_FMT_RGB24, AV_PIX_FMT_RGBA, false), "swscale");
    PrintRow("RGBA to RGB, 8 bits", MeasureOnFrame(*bytes, to(1, 3)),
             MeasureSwscale(*bytes, AV_PIX_FMT_RGBA, AV_PIX_FMT_RGB24, false), "swscale");
}

const Group kColors("engine.frame_colors", RunColors);
const Group kImportAndExport("engine.frame_import", RunImportAndExport);

} // namespace
} // namespace benchmark
