#pragma once

#include "foundation/GxString.h"

// A stored value stands between double quotes, so one of its own is written as an entity. Nothing else is.

inline CGxString sGxEscapeQuotes(CGxString text) {
    text.bReplace("\"", "&quot;");
    return text;
}

inline CGxString sGxUnescapeQuotes(CGxString text) {
    text.bReplace("&quot;", "\"");
    return text;
}
