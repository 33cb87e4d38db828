/*
 * Supplies small pictures made from formulas, a way to compare them, and a scene that ties an
 * engine to the things it draws from. A painter maps a position to a colour, so the same one can
 * fill a source and state what a render should show. The scene hands its frame and grading to the
 * provider by pointer, under the names that operators use, and passes the provider to the engine
 * with each render. Size, bank and scale are read at that moment, so set them first.
 */
#pragma once

#include "cpu_compositing/GxCPUCompositingEngine.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "grading/Gx3DLUT.h"
#include "grading/GxGradingParamStorage.h"
#include "shaders/GxSimpleCompDataProvider.h"

#include <functional>
#include <gtest/gtest.h>

namespace compositing_test {

using namespace Tinctora;
using Color = std::array<float, 4>;
using Painter = std::function<Color(int x, int y)>;
using Picture = std::unique_ptr<CGxComplexFrameBuffer>;
using Grading = CGxRef<CGxGradingParamStorage>;
using Values = std::vector<std::pair<const char*, double>>;

inline constexpr SGxFrameBufferFormat kFloats(GxFormat::kRGBA, GxFormat::kFloat, GxFormat::kOrderRGB, false, true);
inline constexpr int kWidth = 20, kHeight = 12;

inline Painter Flat(Color color) {
    return [color](int, int) { return color; };
}
/// No two pixels and no two channels alike.
inline Color Ramp(int x, int y) { return {0.1f + 0.03f * x, 0.2f + 0.05f * y, 0.9f - 0.02f * x - 0.01f * y, 1}; }
// Alpha stays as it is, to match a gain on red, green and blue.
inline Color Times(Color c, float factor) { return {c[0] * factor, c[1] * factor, c[2] * factor, c[3]}; }
inline Painter RampTimes(float factor) {
    return [factor](int x, int y) { return Times(Ramp(x, y), factor); };
}

inline Picture Paint(const Painter& paint, int width = kWidth, int height = kHeight,
                     const SGxFrameBufferFormat& format = kFloats) {
    Picture picture = CGxComplexFrameBuffer::poCreate(width, height, format);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) picture->SetPixelFloat(x, y, paint(x, y).data());
    return picture;
}

inline Color At(const CGxComplexFrameBuffer& picture, int x, int y) {
    Color color;
    picture.GetPixelFloat(x, y, color.data());
    return color;
}

/// `margin` pixels along each edge are not looked at.
inline testing::AssertionResult Shows(const CGxComplexFrameBuffer& picture, const Painter& expected,
                                      float tolerance = 1e-5f, int margin = 0) {
    // The comparison is negated so that a NaN fails too. Only the pixels that the picture has are
    // visited, so one that is empty or lies wholly within the margin passes; check the size first
    // where it matters.
    for (int y = margin; y < int(picture.nGetHeight()) - margin; ++y)
        for (int x = margin; x < int(picture.nGetWidth()) - margin; ++x)
            for (int c = 0; c < 4; ++c)
                if (!(std::abs(At(picture, x, y)[c] - expected(x, y)[c]) <= tolerance))
                    return testing::AssertionFailure() << "channel " << c << " at " << x << ", " << y << " is "
                                                       << At(picture, x, y)[c] << ", not " << expected(x, y)[c];
    return testing::AssertionSuccess();
}

inline Grading NewGrading() { return Grading::Adopt(new CGxGradingParamStorage); }

inline CGxShaderParamStorage& AddLayer(CGxGradingParamStorage& grading, const char* shader, const Values& values = {}) {
    auto layer = std::make_unique<CGxShaderParamStorage>(shader);
    for (const auto& [name, value] : values) layer->SetDouble(name, value, "");
    // The move has emptied the local pointer, so the layer is fetched again by the index at which
    // it was appended.
    return *grading.poGetLayer(grading.nAppendLayer(std::move(layer)));
}

inline CGxShaderParamStorage& AddGain(CGxGradingParamStorage& grading, double gain) {
    return AddLayer(grading, "Gain", {{"gain.x", gain}, {"gain.y", gain}, {"gain.z", gain}});
}

inline std::unique_ptr<CGx3DLUT> MakeLUT(uint32_t size, bool is3D, const std::function<Color(Color)>& map) {
    auto lut = std::make_unique<CGx3DLUT>();
    lut->bSetSize(size, is3D);
    float* entry = lut->pfGetWritableTable();
    for (uint32_t i = 0; i < lut->nGetEntryCount(); ++i) {
        // Red runs fastest, then green, then blue. With size 5, entry 37 has red 37 % 5 = 2, green
        // 7 % 5 = 2 and blue 1, so it stands for 0.5, 0.5, 0.25. In a 1D table all three are the
        // same step. The size must be at least 2, or this divides by zero.
        const auto step = [&](uint32_t every) { return float((is3D ? i / every : i) % size) / float(size - 1); };
        entry = std::copy_n(map({step(1), step(size), step(size * size), 1}).begin(), 4, entry);
    }
    return lut;
}
inline Color SwapRedAndBlue(Color c) { return {c[2], c[1], c[0], c[3]}; }

/// An engine, and a provider that knows the ramp as "frame" and the grading as "*look".
struct Scene {
    Scene() {
        provider.bSetFrameBuffer("frame", frame.get());
        provider.bSetGradingStorage("*look", grading.poGet());
    }

    void SetFrame(Picture picture) {
        frame = std::move(picture);
        // The old picture was destroyed by the assignment above, so the provider must get the new
        // pointer before the next render.
        provider.bSetFrameBuffer("frame", frame.get());
    }

    bool Render(const CGxString& operators = "frame|*look") { return RenderInto(operators, output.get()); }
    bool RenderInto(const CGxString& operators, CGxFrameBuffer* target) {
        return engine.bRender(operators, &provider, size, size, nullptr, target, 0, 0, 0, bank, useReadout, scale, 2);
    }

    // A value that no painter here produces, so finding it after a render means that nothing was
    // written.
    static constexpr Color kUntouched = {7, 7, 7, 7};
    // Members are destroyed in reverse order, so the frame and the grading outlive the provider
    // and the engine that were given them.
    Picture frame = Paint(Ramp);
    Picture output = Paint(Flat(kUntouched));
    Grading grading = NewGrading();
    CGxSimpleCompDataProvider provider;
    CGxCPUCompositingEngine engine;
    GxPoint size = {kWidth, kHeight};
    uint8_t bank = 0;
    bool useReadout = true;
    double scale = 1;
};

} // namespace compositing_test
