#pragma once

#include "cpu_context/GxCPUShaderContext.h"

/// How far from its pixel a kernel may read, in each direction.
inline constexpr int kGxMaxReach = 7;

/** A run of whole blocks of one row, all of whose taps lie inside the memory that the rows point into. */
struct SGxKernelStrip {
    /// The strip's first pixel in the rows around it; its own row is in the middle.
    using Rows = const float * [2 * kGxMaxReach + 1];

    Rows input;    ///< what the pass before made, or the run's source
    Rows original; ///< the run's source
    uint32_t nColumn, nRow;

    float afParameters[CGxCPUShaderContext::kParameterCount][4];
    const SGxTextureUnit* poTextureUnits;
    uint32_t nOptions; ///< bit i is option byte i
    uint32_t nKernelMode, nColorMode;
};

/// Writes `nPixels` of RGBA, a multiple of eight.
using GxKernelRow = void (*)(const SGxKernelStrip& strip, float* pOutput, size_t nPixels);

/// The bits of option bytes: `GxOptions(kHDR, kWheels)`.
template <class... Bytes>
consteval uint32_t GxOptions(Bytes... bytes) {
    return ((1u << bytes) | ... | 0u);
}

/** An entry of the kernel table: all that the runner knows of one form of a kernel. */
struct SGxKernel {
    enum class Form {
        Plain,
        Aware,        ///< takes the plain form's place in a colour-aware context
        AwareEncoding ///< takes that one's place unless the variable of the kernel's name is positive
    };

    /// A row of the binder: parameter `nIndex` is register 64 + `nIndex`.
    struct SVariable {
        int nIndex = 0;
        const char* pcName = nullptr;
        uint32_t nWithAnyOf = 0; ///< options; 0: always
    };

    /// A table of four components that must be bound.
    struct STable {
        int nUnit = 0;
        uint32_t nTarget = GxTextureTarget::kNone;
        uint32_t nWithAllOf = 0, nWithNoneOf = 0, nWithAnyOf = 0; ///< options
    };

    struct SReach {
        int x = 0, y = 0;
    };

    const char* pcName = nullptr;
    GxKernelRow pfnRow = nullptr;
    /// A second name, and a key that is the hash of no known name. The kernel answers to all.
    const char* pcAlias = nullptr;
    uint32_t nKey = 0;
    Form eForm = Form::Plain;

    SReach reach = {};
    uint32_t nChannels = 4; ///< of `Input`; with 1 it reads `InputC`
    bool bReadsOriginal = false;
    uint32_t nOptionCount = 0;
    SVariable variables[CGxCPUShaderContext::kParameterCount] = {};
    /// When not negative, six parameters from this one on are the rows of the context's two conversion matrices.
    int nFirstMatrixRow = -1;
    STable tables[8] = {};
};

/** The kernels of one source, as compiled for one instruction set. */
struct SGxKernelList {
    const SGxKernel *pBegin, *pEnd;
};
