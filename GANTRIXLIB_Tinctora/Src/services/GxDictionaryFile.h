#pragma once

#include "foundation/GxString.h"

#include <optional>
#include <string_view>
#include <vector>

/// The two sides of "$$$/Path/Key=Text".
struct SGxKeyText {
    std::string_view key;
    std::string_view text;
};

/// Nothing for what is no key text.
std::optional<SGxKeyText> GxSplitKeyText(std::string_view keyText);

struct SGxDictionaryEntry {
    CGxString key;
    CGxString text;
};

/// The entries in the order of their lines, as UTF-8 and without escapes. Nothing when the file cannot be used.
std::optional<std::vector<SGxDictionaryEntry>> GxReadDictionaryFile(const CGxString& path);
