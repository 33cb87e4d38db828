#pragma once

#include "font_engine/FNFontDict.h"
#include "tables/FNFamilyInterface.h"

namespace KUB_T_MT {

/// The styles of one typeface.
class FNFamily : public TFNWrapper<FNFamilyInterface> {
public:
    using TFNWrapper::TFNWrapper;

    FNFontDict GetNthFont(U64 n) const { return {Call(FNFamilyInterface::GetNthFont, *this, &n, kOut), kCounted}; }
};

} // namespace KUB_T_MT
