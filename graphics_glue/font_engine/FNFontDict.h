#pragma once

#include "font_engine/FNFontSet.h"
#include "tables/FNFontDictInterface.h"

namespace KUB_T_MT {

/// A font. What a `New...` operation gives has no reference yet.
class FNFontDict : public TFNWrapper<FNFontDictInterface> {
public:
    using TFNWrapper::TFNWrapper;

    /// The font in the data store `source`, or null.
    static Handle NewFont(Handle source, const FNFontSet& fontSet, Handle parent, Word p, Word x,
                          const FNOptionBlock& block);
};

} // namespace KUB_T_MT
