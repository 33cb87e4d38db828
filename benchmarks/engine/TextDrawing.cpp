// A time code of 48 pixels on a frame of 1920 x 1080, beside the blend's formula in a plain loop and FreeType alone.

#include "Benchmark.h"

#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "support/PlainFreeType.h"
#include "text/GxFont.h"

#include <algorithm>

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

void TextDrawing() {
    const auto canvas = CGxSimpleFrameBuffer::poCreate(1920, 1080, 4, true);
    canvas->Fill(0xFF404040);
    const std::unique_ptr<CGxFont> font(
        CGxFontura::oGetInstance().poFromBuffer(MallocCopy(DejaVuSans()), DejaVuSans().size()));
    PlainFreeType freeType;
    const Coverage ink = freeType.Render(kText, kSize);
    const auto draw = [&](float size) { canvas->DrawText(kText, {100, 100}, font.get(), size, kColor); };

    benchmark::Compare("200 cached texts", Repeated([&] { draw(kSize); }),
                       Repeated([&] { PlainBlend(*canvas, ink, kColor); }), "a plain loop");
    // The smallest step of the size that makes another entry of the cache.
    int step = 0;
    benchmark::Compare("200 new texts", Repeated([&] { draw(kSize + 0.001f * float(++step)); }),
                       Repeated([&] { PlainBlend(*canvas, freeType.Render(kText, kSize), kColor); }),
                       "FreeType and that loop");
}

const benchmark::Group kGroup("engine.text_drawing", TextDrawing);

} // namespace
