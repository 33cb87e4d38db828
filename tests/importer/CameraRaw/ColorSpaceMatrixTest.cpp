/*
 * Checks that a colour matrix given row by row takes effect in the compositing engine, both when
 * rendered straight into a frame and when set on a layer of a scene.
 */
#include "CameraRaw/ColorSpaceMatrix.h"

#include "engine/cpu_compositing/Scene.h"

namespace ColorSpaceMatrixTest {
namespace {

using namespace compositing_test;

// The matrix is not symmetric, so a mix-up of rows and columns changes the colours.
constexpr std::array<float, 9> kMatrix = {0.7f, 0.2f, 0.1f, 0.05f, 0.8f, 0.15f, 0.3f, -0.1f, 0.6f};

TEST(ColorSpaceMatrix, TheEngineRendersItIntoTheFrame) {
    const Picture frame = Paint(Ramp);
    ASSERT_TRUE(Zarquin::RenderColorSpaceMatrix(*frame, kMatrix));
    EXPECT_TRUE(Shows(*frame, [](int x, int y) {
        const auto [r, g, b, alpha] = Ramp(x, y);
        return Color{0.7f * r + 0.2f * g + 0.1f * b, 0.05f * r + 0.8f * g + 0.15f * b, 0.3f * r - 0.1f * g + 0.6f * b,
                     alpha};
    }));
}

TEST(ColorSpaceMatrix, ItReplacesALayersMatrixAndOffset) {
    Scene scene;
    // The layer starts with an offset and a matrix entry of 5, either of which would spoil the
    // halved ramp if it stayed.
    CGxShaderParamStorage& layer = AddLayer(*scene.grading, "GANTRIX.ColorSpace", {{"matrixG.W", 1}, {"matrixR.X", 5}});
    Zarquin::SetColorSpaceMatrixParameters(layer, {0.5f, 0, 0, 0, 0.5f, 0, 0, 0, 0.5f});
    ASSERT_TRUE(scene.Render());
    EXPECT_TRUE(Shows(*scene.output, RampTimes(0.5f)));
}

} // namespace
} // namespace ColorSpaceMatrixTest
