/*
 * Carries pictures between the tests' `Texels` and the engine's float frame buffers, one row at a
 * time, and gives the engine the variables and tables of a case. `ToFrame` comes before a run and
 * `ToTexels` after it; both count four floats per pixel.
 */
#include "KernelRuns.h"

#include "cpu_context/GxCPUShaderContext.h"
#include "services/GxScriptParser.h"

using namespace Tinctora;

namespace kernel_cases {

std::unique_ptr<CGxComplexFrameBuffer> ToFrame(const Texels& picture, bool bOneChannel) {
    // Even for a one-channel frame the rows are handed over with four floats per pixel.
    const uint32_t nType = bOneChannel ? GxFormat::kIntensity : GxFormat::kRGBA;
    auto poFrame = CGxComplexFrameBuffer::poCreate(picture.nWidth, picture.nHeight,
                                                   {nType, GxFormat::kFloat, GxFormat::kOrderRGB, false, true});
    for (int y = 0; y < picture.nHeight; ++y)
        poFrame->WritePixelsFloat(y, 0, picture.nWidth, &picture.floats[4 * y * picture.nWidth]);
    return poFrame;
}

Texels ToTexels(const CGxComplexFrameBuffer& frame) {
    Texels picture{static_cast<int>(frame.nGetWidth()), static_cast<int>(frame.nGetHeight())};
    picture.floats.resize(4 * picture.nWidth * picture.nHeight);
    for (int y = 0; y < picture.nHeight; ++y)
        frame.ReadPixelsFloat(y, 0, picture.nWidth, &picture.floats[4 * y * picture.nWidth]);
    return picture;
}

void Declare(CGxScriptParser& script, const Variables& variables) {
    // Each variable becomes four scalars: `gain` is declared as `gain.x`, `gain.y`, `gain.z` and
    // `gain.w`.
    for (const auto& [name, value] : variables)
        for (int c = 0; c < 4; ++c) script.bDeclareVariable(name + "." + "xyzw"[c], nullptr, value[c]);
}

void BindTables(CGxCPUShaderContext& context, const Case& row, const std::map<int, Texels>& tables) {
    for (const Table& table : row.tables) {
        const Texels& texels = tables.at(table.nUnit);
        context.bBindTexture(table.nUnit, texels.nWidth, texels.nHeight, texels.nDepth, table.nTarget, 4,
                             texels.floats.data(), false);
    }
}

} // namespace kernel_cases
