#pragma once

#include "graphics_manager/QRMDisplayList.h"
#include "tables/_t_FNTextInterface.h"

namespace KUB_T_MT {

/// Glyphs of a font at their places.
class FNText : public TWrapper<_t_FNTextInterface> {
    using I = _t_FNTextInterface;

public:
    using TWrapper::TWrapper;

    Box GetBoundingBox(const Matrix& matrix) const { return CallOwn(I::GetBoundingBox, &matrix, kOut); }

    /// In both, `description` becomes empty for a glyph without one, and an error leaves the outputs alone.
    void GetNthType3GlyphDesc(CQRMDisplayList& description, Word x1, Word x2, Word x3, Word x4, U32* count) const {
        GetGlyphDesc(I::GetNthType3GlyphDesc, description, count, x1, x2, x3, x4);
    }
    void GetNthType3GlyphDescV2(CQRMDisplayList& description, Word x1, Word x2, U32* count) const {
        GetGlyphDesc(I::GetNthType3GlyphDescV2, description, count, x1, x2);
    }

private:
    void GetGlyphDesc(auto method, CQRMDisplayList& description, U32* count, auto... values) const {
        Handle list = nullptr;
        *count = CallOwn(method, values..., &list, kOut);
        description = WrapOrEmpty<CQRMDisplayList>(list);
    }
};

} // namespace KUB_T_MT
