// A time code of 48 pixels on a frame of 1920 x 1080, beside the blend's formula in a plain loop and FreeType alone.

#include "Benchmark.h"

#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "support/PlainFreeType.h"
#include "text/GxFont.h"

#include <algorithm>
#include <chrono>
#include <cmath>

namespace {

using namespace test_support;

constexpr const char* kText = "01:02:03:04";
constexpr float kSize = 48;
constexpr uint32_t kColor = 0xE0F0C080;
constexpr int kDraws = 200;

[[gnu::noipa]] void PlainBlend(CGxSimpleFrameBuffer& canvas, const Coverage& ink, uint32_t color) {
    const uint32_t alpha = color >> 24;
    uint32_t premultiplied[3];
    for (int i = 0; i < 3; ++i) premultiplied[i] = (color >> 8 * i & 255) * (alpha + 1) >> 8;
    uint8_t* const* const rows = canvas.ppGetWritableRows();
    for (int y = 0, width = ink.width; y < ink.height; ++y) {
        const uint8_t* const coverage = &ink.pixels[size_t(y) * width];
        uint8_t* pixel = rows[ink.height - 1 - y];
        for (int x = 0; x < width; ++x, pixel += 4) {
            if (!coverage[x]) continue;
            const uint32_t weight = coverage[x] + 1, k = weight * alpha >> 8;
            for (int i = 0; i < 3; ++i)
                pixel[i] = uint8_t(std::min((pixel[i] * (256 - k) + weight * premultiplied[i]) >> 8, 255u));
            pixel[3] = uint8_t(((255 - pixel[3]) * k + (pixel[3] << 8)) >> 8);
        }
    }
}

std::function<void()> Repeated(auto draw) {
    return [draw] {
        for (int i = 0; i < kDraws; ++i) draw();
    };
}

std::unique_ptr<CGxFont> LoadFont() {
    return std::unique_ptr<CGxFont>(
        CGxFontura::oGetInstance().poFromBuffer(MallocCopy(DejaVuSans()), DejaVuSans().size()));
}

void TextDrawing() {
    const auto canvas = CGxSimpleFrameBuffer::poCreate(1920, 1080, 4, true);
    canvas->Fill(0xFF404040);
    std::unique_ptr<CGxFont> font = LoadFont();
    PlainFreeType freeType;
    const Coverage ink = freeType.Render(kText, kSize);
    const auto draw = [&](float size) { canvas->DrawText(kText, {100, 100}, font.get(), size, kColor); };

    benchmark::Compare("200 cached texts", Repeated([&] { draw(kSize); }),
                       Repeated([&] { PlainBlend(*canvas, ink, kColor); }), "a plain loop");
    // The smallest step of the size that makes another entry of the cache.
    int step = 0;
    const auto ours = Repeated([&] { draw(kSize + 0.001f * float(++step)); });
    const auto plain = Repeated([&] { PlainBlend(*canvas, freeType.Render(kText, kSize), kColor); });
    benchmark::Compare("200 new texts", ours, plain, "FreeType and that loop");

    // Each new picture is kept, so its pages are new to the process. This tells their price from that of the drawing.
    // The blocks of a deleted font stay with the process while a later one lies above them.
    const std::unique_ptr<CGxFont> later = LoadFont();
    later->ptTextExtent(kText, kSize);
    double shortest = HUGE_VAL;
    for (int run = 0; run < 20; ++run) {
        font = LoadFont();
        draw(kSize);
        const auto start = std::chrono::steady_clock::now();
        ours();
        shortest = std::min(
            shortest, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
        step = 0;
    }
    benchmark::PrintRow("the same in used memory", shortest, benchmark::Measure(plain), "FreeType and that loop");
}

const benchmark::Group kGroup("engine.text_drawing", TextDrawing);

} // namespace
