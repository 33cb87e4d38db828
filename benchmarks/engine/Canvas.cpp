// The simple and the complex frame buffer on frames of 4096 x 2160, each beside a copy of the frame.

#include "Benchmark.h"

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "pixel_kernels/ByteSwapKernels.h"
#include "pixel_kernels/MemoryKernels.h"

#include <cstring>

namespace {

constexpr int32_t kWidth = 4096, kHeight = 2160;
constexpr CGxRect kFrame{0, 0, kWidth, kHeight};

// Sets work beside a memcpy of as many bytes, so that the ratio shows its cost over plain memory
// traffic. Both vectors are written when they are built, which keeps the first touch of their
// pages out of the copy's time.
void CompareWithCopy(const std::string& what, size_t bytes, const std::function<void()>& work) {
    const std::vector<char> from(bytes, 1);
    std::vector<char> to(bytes);
    benchmark::Compare(
        what.c_str(), work, [&] { std::memcpy(to.data(), from.data(), bytes); }, "a copy");
}

void Drawing() {
    const auto source = CGxSimpleFrameBuffer::poCreate(kWidth, kHeight, 4, true);
    const auto canvas = CGxSimpleFrameBuffer::poCreate(kWidth, kHeight, 4, true);
    source->Fill(0x80C06020);
    // The last two rows write through this pointer, taken before the drawing rows run, so drawing
    // must not move the canvas's memory.
    void* const pixels = canvas->pvGetWritableData();
    const size_t bytes = canvas->nGetImageSize();

    const std::pair<const char*, std::function<void()>> rows[] = {
        {"8-bit fill", [&] { canvas->Fill(0xFF123456); }},
        {"8-bit blended rectangle", [&] { canvas->BlendRect(kFrame, 0x80123456); }},
        {"8-bit blit",
         [&] {
             // Only the last argument differs from the blended blit below, so the two rows
             // together show what blending costs.
             canvas->DrawFrameBuffer(source.get(), kFrame, {0, 0}, nullptr, false);
         }},
        {"8-bit blended blit",
         [&] {
             canvas->DrawFrameBuffer(source.get(), kFrame, {0, 0}, nullptr, true);
         }},
        {"prefetching copy", [&] { GxCopyPixelBytes(pixels, source->pvGetData(), bytes); }},
        {"byte swap of 16-bit units", [&] { GxByteSwap16(pixels, source->pvGetData(), bytes / 2); }},
    };
    for (const auto& [what, work] : rows) CompareWithCopy(what, bytes, work);
}

void FloatRows() {
    using namespace GxFormat;
    const std::pair<std::string, SGxFrameBufferFormat> formats[] = {
        {"8-bit BGRA", {kRGBA, k8Bit, kOrderBGR}},
        {"10-bit RGB", {kRGB, k10Bit, kOrderRGB}},
        {"16-bit RGB, big-endian", {kRGB, k16Bit, kOrderRGB, true}},
        {"half RGBA", {kRGBA, kHalf, kOrderRGB}},
        {"float RGBA", {kRGBA, kFloat, kOrderRGB}},
    };
    // Room for four floats a pixel, enough for the widest format listed. The reads fill this same
    // row, so each later format writes what the one before it gave back.
    std::vector<float> row(4 * kWidth, 0.4f);
    for (const auto& [name, format] : formats) {
        const auto frame = Tinctora::CGxComplexFrameBuffer::poCreate(kWidth, kHeight, format);
        // The copy is as large as the frame in its own format, not as the floats: 8-bit BGRA is
        // held against 4 bytes a pixel, though 16 bytes of floats are read for it.
        CompareWithCopy("float rows into " + name, frame->nGetImageSize(), [&] {
            for (int32_t y = 0; y < kHeight; ++y) frame->WritePixelsFloat(y, 0, kWidth, row.data());
        });
        CompareWithCopy("float rows from " + name, frame->nGetImageSize(), [&] {
            for (int32_t y = 0; y < kHeight; ++y) frame->ReadPixelsFloat(y, 0, kWidth, row.data());
        });
    }
}

const benchmark::Group kGroup("engine.frames.canvas", [] {
    Drawing();
    FloatRows();
});

} // namespace
