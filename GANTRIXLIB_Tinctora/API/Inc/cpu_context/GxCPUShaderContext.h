#pragma once

#include "Truvane/RGBYUVConversionMatrices.h"
#include "cpu_context/GxTextureUnit.h"

#include <string_view>

class CGxCPUInfo;
class CGxCPUShaderContext;
class CGxScriptParser;

/// The slots of the operation table.
enum class GxOp : uint8_t {
#define GX_OP(slot, name, function, form) name = slot,
#include "cpu_context/GxOpList.h"
#undef GX_OP
};
inline constexpr size_t kGxOpCount = 121;

/// A register, a component of one, a texture unit, or a small number.
union SGxOperand {
    constexpr SGxOperand(const float* p = nullptr) : pFloats(p) {}
    constexpr SGxOperand(const SGxTextureUnit* p) : poTexture(p) {}
    constexpr SGxOperand(int n) : nNumber(n) {}

    const float* pFloats;
    const SGxTextureUnit* poTexture;
    int nNumber;
};

/// One operation on eight pixels. `pOperands` begin with a, which the forms that read the accumulator pass over.
using GxOpHandler = void (*)(CGxCPUShaderContext& context, float* pDst, const SGxOperand* pOperands);

/// The working colour space of the colour-aware kernels. Of several bits the lowest holds; with none, signal is linear.
namespace GxColorMode {
inline constexpr uint32_t kPower24 = 1;
inline constexpr uint32_t kHLG = 2;
inline constexpr uint32_t kPQ = 4;
inline constexpr uint32_t kACEScct = 8;
} // namespace GxColorMode

/** The machine on which grading steps run on the CPU: registers, texture units, operations, and the state of a run.
 *
 *  Its owner sets the colour state, binds the tables that a kernel reads, and calls `bGxRunCPUKernel`. The kernels have
 *  their operations compiled in and take only their parameters from the registers; `Execute` runs a single operation,
 *  with the same result.
 *
 *  A register holds x, y, z, w (red, green, blue, alpha) of eight pixels, pixel after pixel. A context allocates
 * nothing, and belongs to one thread at a time. */
class CGxCPUShaderContext {
public:
    static constexpr size_t kBlockPixels = 8;
    static constexpr size_t kRegisterFloats = 4 * kBlockPixels;
    static constexpr size_t kRegisterCount = 128;
    static constexpr size_t kTextureUnitCount = 8;

    /// Registers with a fixed use.
    static constexpr size_t kFirstParameter = 64, kParameterCount = 21;
    static constexpr size_t kFirstConstant = 96;
    static constexpr size_t kOutput = 120;
    static constexpr size_t kPosition = 124;
    static constexpr size_t kBlockStep = 126, kRowStep = 127;

    /// With the operations that suit this processor, or the one that `cpu` describes.
    CGxCPUShaderContext();
    explicit CGxCPUShaderContext(const CGxCPUInfo& cpu);
    CGxCPUShaderContext(const CGxCPUShaderContext&) = delete;
    CGxCPUShaderContext& operator=(const CGxCPUShaderContext&) = delete;

    void SetColorMode(uint32_t nMode) { nColorMode = nMode; }
    /// Whether kernels that have a colour-aware form run in it.
    void SetConversionFlag(bool bAware) { bColorAware = bAware; }
    void SetConversionMatrices(const TRV::RGBYUVConversionMatrices& matrices) { aConversionMatrices = matrices; }

    /// All eight pixels become (x, x, x, x), (x, y, 0, 1), (x, y, z, 1) and (x, y, z, w).
    static void SetRegister1(float* pRegister, double x) { SetRegister4(pRegister, x, x, x, x); }
    static void SetRegister2(float* pRegister, double x, double y) { SetRegister4(pRegister, x, y, 0, 1); }
    static void SetRegister3(float* pRegister, double x, double y, double z) { SetRegister4(pRegister, x, y, z, 1); }
    static void SetRegister4(float* pRegister, double x, double y, double z, double w);
    /// From a variable of `poScriptParser`; a missing one is 0.
    void SetRegisterFromVariables(float* pRegister, std::string_view name) const;

    /** Shows floats, which the caller keeps alive, on a unit. `bFlip` turns a rectangle upside down.
     *
     *  False, and the unit stays as it was: a unit above 7; on unit 0 anything but a rectangle; other than 1 or 4
     *  components; no data or no texel; a table of more than 2^24 texels. */
    bool bBindTexture(int nUnit, uint32_t nWidth, uint32_t nHeight, uint32_t nDepth, uint32_t nTarget,
                      uint32_t nComponents, const void* pData, bool bFlip);

    /// `Execute(GxOp::MAD, d, a, b, c)`. The destination may be an operand too.
    template <class... Operands>
    void Execute(GxOp eOp, float* pDst, Operands... operands) {
        const SGxOperand list[kMaxOperands] = {operands...};
        apfnOps[static_cast<size_t>(eOp)](*this, pDst, list);
    }

    /// During a run on four channels: mixes a finished row with row `nRow` of the source, as the run's arguments ask.
    void BlendRow(float* pRow, uint32_t nRow) const;

    // Chosen at construction
    GxOpHandler apfnOps[kGxOpCount];
    bool bRoundDown = false; ///< kernels run with the processor rounding down
    bool bWideRows = false;  ///< kernels run as compiled for AVX2 with FMA; else for SSE2

    // The owner's
    uint32_t nColorMode = 0;
    bool bColorAware = false;
    TRV::RGBYUVConversionMatrices aConversionMatrices{};
    /// The destination is written although other frame buffers share its pixels.
    bool bNoMakeUnique = false;

    // The arguments of the last run
    const CGxScriptParser* poScriptParser = nullptr;
    bool bNoBlend = true;
    float fOpacity = 1;
    const float* pMask = nullptr;
    uint32_t nBlendMode = 0;
    uint32_t nMaskMode = 0;
    const uint8_t* pKernelOptions = nullptr;
    uint32_t nKernelMode = 0;

    // The source of the run under way, as floats
    const uint8_t* const* ppSrcRows = nullptr;
    uint32_t nSrcWidth = 0;

    float* apRegisters[kRegisterCount];
    float* apComponents[kRegisterCount][4]; ///< of pixel 0
    const SGxTextureUnit* apTextureUnits[kTextureUnitCount];
    alignas(64) float afAccumulator[kRegisterFloats] = {};
    alignas(64) unsigned char aSaveArea[160]; ///< for `GxSaveVectorRegisters`

private:
    static constexpr size_t kMaxOperands = 5;

    void InitOpTable(const CGxCPUInfo& cpu);

    alignas(64) float mRegisters[kRegisterCount][kRegisterFloats] = {};
    SGxTextureUnit mTextureUnits[kTextureUnitCount];
};
