#pragma once

#include "font_engine/FNNewTextList.h"
#include "graphics_manager/QRMImage.h"
#include "tables/_t_FNTextListInterface.h"

namespace KUB_T_MT {

/// Texts that are drawn together.
class FNTextList : public TWrapper<_t_FNTextListInterface> {
public:
    using TWrapper::TWrapper;

    /// The picture of a list with this one text; empty when there is none. An error leaves the outputs alone.
    static void GetTextImage(const FNText& text, CQRMImage& image, Word x1, Word x2, U32 k3, bool& drawn, Word x4) {
        const FNTextList list(FNNewTextList::NewTextList(text));
        Handle picture = nullptr;
        drawn = list.CallOwn(_t_FNTextListInterface::GetTextImage, x1, x2, k3, &picture, kOut, x4);
        image = WrapOrEmpty<CQRMImage>(picture);
    }
};

} // namespace KUB_T_MT
