#pragma once

#include "font_engine/FNWrapper.h"
#include "tables/FNColrTableParserInterface.h"
#include "tables/FNFamilyListInterface.h"
#include "tables/FNFontInstanceInterface.h"
#include "tables/FNGlyphAccessInterface.h"
#include "tables/FNRasterWarningInterface.h"
#include "tables/FNTranslatorInterface.h"
#include "tables/FNUniPropertiesInterface.h"
#include "tables/FNUniSupportInterface.h"

namespace KUB_T_MT {

// The wrappers that have no operations of their own.

using FNBase = TFNWrapper<FNBaseInterface>;
using FNFamilyList = TFNWrapper<FNFamilyListInterface>;
using FNFontInstance = TFNWrapper<FNFontInstanceInterface>;
using FNGlyphAccess = TFNWrapper<FNGlyphAccessInterface>;
using FNRasterWarning = TFNWrapper<FNRasterWarningInterface>;
using FNTranslator = TFNWrapper<FNTranslatorInterface>;

/// For an interface without objects: making one makes its table current.
template <class Interface>
struct TFNService {
    TFNService() { StaticTable<Interface>::Get(); }
};

using FNColrTableParser = TFNService<FNColrTableParserInterface>;
using FNUniProperties = TFNService<FNUniPropertiesInterface>;
using FNUniSupport = TFNService<FNUniSupportInterface>;

} // namespace KUB_T_MT
