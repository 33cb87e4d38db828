/*
 * Applies a 3x3 colour matrix to a frame on the CPU, with the frame as both input and output. The
 * matrix becomes the parameters of one grading layer, which the engine finds through the provider
 * by name.
 */
#include "CameraRaw/ColorSpaceMatrix.h"

#include "cpu_compositing/GxCPUCompositingEngine.h"
#include "frame_buffers/GxFrameBuffer.h"
#include "grading/GxGradingParamStorage.h"
#include "shaders/GxSimpleCompDataProvider.h"

#include <string>

namespace Zarquin {

using namespace Tinctora;

void SetColorSpaceMatrixParameters(CGxShaderParamStorage& layer, const std::array<float, 9>& matrix) {
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 4; ++column) {
            // Row 1, column 2 gives "matrixG.Z" and takes matrix[5]. The W column has no place in
            // the 3x3 matrix and is set to 0.
            const std::string name = std::string("matrix") + "RGB"[row] + '.' + "XYZW"[column];
            layer.SetDouble(name.c_str(), column < 3 ? matrix[3 * row + column] : 0, CGxString());
        }
    }
}

bool RenderColorSpaceMatrix(CGxFrameBuffer& frame, const std::array<float, 9>& matrix) {
    auto layer = std::make_unique<CGxShaderParamStorage>("GANTRIX.ColorSpace");
    // The parameters must be set before the layer is moved into the grading storage.
    SetColorSpaceMatrixParameters(*layer, matrix);
    const auto grading = CGxRef<CGxGradingParamStorage>::Adopt(new CGxGradingParamStorage);
    if (grading->nAppendLayer(std::move(layer)) < 0) return false;

    CGxSimpleCompDataProvider provider;
    provider.bSetFrameBuffer("frame", &frame);
    provider.bSetGradingStorage(grading->sGetName(), grading.poGet());
    // The operator string names its inputs exactly as they were given to the provider above.
    CGxString operators("frame|");
    operators += grading->sGetName();

    constexpr double kFullSize = 1;
    const GxPoint size{static_cast<int32_t>(frame.nGetWidth()), static_cast<int32_t>(frame.nGetHeight())};
    return CGxCPUCompositingEngine().bRender(operators, &provider, size, size, nullptr, &frame, 0, 0, 0, 0, false,
                                             kFullSize, 0);
}

} // namespace Zarquin
