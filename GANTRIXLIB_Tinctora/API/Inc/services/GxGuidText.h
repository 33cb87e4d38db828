#pragma once

#include "services/GxGUID.h"

/// The 36 characters of an identifier, in lower case.
inline CGxString GxGuidToString(const SGxGUID& guid) { return CGxGUID(guid).sGetString(); }

/// An empty text is the null identifier. Any other that does not parse gives a new identifier, another at each call.
inline SGxGUID GxGuidFromString(const CGxString& text) {
    CGxGUID guid;
    if (!text.bIsEmpty() && !guid.bParse(text)) guid.Generate();
    return guid.GetValue();
}
