/*
 * Prepares the state that kernels read: registers, their constants, and texture units. The
 * constructor sets up the operation table for the given CPU, then the pointer tables, then the
 * constants written through them. Variables and textures come later, from the script parser and
 * the caller's memory.
 */
#include "cpu_context/GxCPUShaderContext.h"

#include "foundation/GxCPUInfo.h"
#include "services/GxScriptParser.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

// The place in this list decides the register, counted from kFirstConstant, so entries can't be
// reordered.
constexpr double kConstants[] = {0,       1,       2,    3,  4,   -2,      1.0 / 6, -3,
                                 2.0 / 3, 1.0 / 9, -0.5, -1, 0.5, 1.0 / 3, 0.25,    0.0625};

/// The samplers count texels in floats, which are exact up to here.
constexpr double kMaxTableTexels = 1 << 24;

// For 256 texels the second value is 255.499. At 16777218 the subtraction rounds back to the size
// itself, so the next lower float, 16777216, is taken. An axis of one texel gets step 0, so that a
// step to its neighbour stays on it.
SGxTextureUnit::SAxis MakeAxis(uint32_t nSize, ptrdiff_t nStep) {
    const float fSize = static_cast<float>(nSize);
    // On a long axis the margin is lost in rounding.
    return {fSize, std::min(fSize - 0.501f, std::nextafter(fSize, 0.0f)), fSize - 1, std::nextafter(fSize - 1, 0.0f),
            nSize > 1 ? nStep : 0};
}

} // namespace

CGxCPUShaderContext::CGxCPUShaderContext() : CGxCPUShaderContext(GetEngineCpuInfo()) {}

CGxCPUShaderContext::CGxCPUShaderContext(const CGxCPUInfo& cpu) {
    InitOpTable(cpu);
    for (size_t i = 0; i < kRegisterCount; ++i) {
        apRegisters[i] = mRegisters[i];
        for (size_t c = 0; c < 4; ++c) apComponents[i][c] = mRegisters[i] + c;
    }
    for (size_t i = 0; i < std::size(kConstants); ++i) SetRegister1(apRegisters[kFirstConstant + i], kConstants[i]);
    SetRegister1(apRegisters[kBlockStep], kBlockPixels);
    SetRegister1(apRegisters[kRowStep], 1);
    for (size_t i = 0; i < kTextureUnitCount; ++i) apTextureUnits[i] = &mTextureUnits[i];
}

void CGxCPUShaderContext::SetRegister4(float* pRegister, double x, double y, double z, double w) {
    const double values[] = {x, y, z, w};
    // The four values repeat through the whole register.
    for (size_t i = 0; i < kRegisterFloats; ++i) pRegister[i] = static_cast<float>(values[i % 4]);
}

void CGxCPUShaderContext::SetRegisterFromVariables(float* pRegister, std::string_view name) const {
    // Only the last letter changes from one lookup to the next. A missing variable, or no parser,
    // gives 0.
    std::string component = std::string(name) + ".x";
    const auto get = [&](char cLetter) {
        component.back() = cLetter;
        return poScriptParser ? poScriptParser->fGetVariable(component, 0) : 0;
    };
    SetRegister4(pRegister, get('x'), get('y'), get('z'), get('w'));
}

bool CGxCPUShaderContext::bBindTexture(int nUnit, uint32_t nWidth, uint32_t nHeight, uint32_t nDepth, uint32_t nTarget,
                                       uint32_t nComponents, const void* pData, bool bFlip) {
    using namespace GxTextureTarget;
    if (nTarget == k1D) nHeight = 1;
    if (nTarget != k3D) nDepth = 1;
    // Counted in double, as 65536 x 65536 would wrap to 0 in 32 bits and pass for empty.
    const double fTexels = double{1} * nWidth * nHeight * nDepth;
    // The cast turns a negative unit into a huge one, so one comparison refuses both ends.
    if (static_cast<size_t>(nUnit) >= kTextureUnitCount || (nUnit == 0 && nTarget != kRectangle)) return false;
    if ((nComponents != 1 && nComponents != 4) || !pData || fTexels == 0) return false;
    if (nTarget != kRectangle && fTexels > kMaxTableTexels) return false;

    const float* pFirstRow = static_cast<const float*>(pData);
    // Counted in floats. Rows of a 2D table are spaced by the next power of two: 100 texels of
    // four components lie 512 floats apart, not 400.
    ptrdiff_t nPitch = ptrdiff_t{nTarget == k2D ? std::bit_ceil(nWidth) : nWidth} * nComponents;
    if (nTarget == kRectangle && bFlip) {
        // A flipped picture starts at its last row and steps backwards.
        pFirstRow += nPitch * (nHeight - 1);
        nPitch = -nPitch;
    }
    // Only the pointer is stored, so the data must outlive its use here. A refused call leaves the
    // unit unchanged.
    mTextureUnits[nUnit] = {pFirstRow,
                            MakeAxis(nWidth, nComponents),
                            MakeAxis(nHeight, nPitch),
                            MakeAxis(nDepth, nPitch * nHeight),
                            nComponents,
                            nTarget};
    return true;
}
