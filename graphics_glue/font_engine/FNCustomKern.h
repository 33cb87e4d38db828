#pragma once

#include "font_engine/FNWrapper.h"
#include "graphics_manager/Factory.h"
#include "tables/FNCustomKernInterface.h"

namespace KUB_T_MT {

/// Kerning pairs that take the place of a font's own.
class FNCustomKern : public TFNWrapper<FNCustomKernInterface> {
    using I = FNCustomKernInterface;

public:
    using TFNWrapper::TFNWrapper;

    static Handle NewCustomKern(U16 w1) { return Call(I::NewCustomKern, kOut, w1); }
    static Handle NewFromStream(HandleArgument stream) { return Call(I::NewFromStream, kOut, stream); }
};

} // namespace KUB_T_MT
