/*
 * Wraps a font engine object that writes a font as PostScript, and creates new ones. The creator
 * is static and returns a bare handle, which an inherited constructor can turn into a wrapper.
 */
#pragma once

#include "font_engine/FNWrapper.h"
#include "graphics_manager/Factory.h"
#include "tables/FNPSFontGeneratorInterface.h"

namespace KUB_T_MT {

/// Writes a font as PostScript.
class FNPSFontGenerator : public TFNWrapper<FNPSFontGeneratorInterface> {
    using I = FNPSFontGeneratorInterface;

public:
    using TFNWrapper::TFNWrapper;
    FNPSFontGenerator() { GetFNPSFontGeneratorProcs(); }

    static Handle NewPSFontGenerator(HandleArgument h1, HandleArgument h2, U32 k3, HandleArgument h4, U32 k5, Word x6,
                                     Word x7, U32 k8, const FNOptionBlock& block) {
        // The output comes first here, and the block is spread into its three fields.
        return Call(I::NewPSFontGenerator, kOut, h1, h2, k3, h4, k5, x6, x7, k8, block.first, block.second,
                    block.third);
    }
};

} // namespace KUB_T_MT
