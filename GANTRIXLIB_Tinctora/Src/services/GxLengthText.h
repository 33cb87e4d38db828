#pragma once

// What the texts of crops and of scales have in common.

#include "foundation/GxString.h"
#include "services/GxLength.h"

#include <cstdint>

/// The key texts with which a parser reports a bad number.
struct SGxLengthErrors {
    const char* missing;
    const char* noNumber;
};

/// Reads "12.5" or "12.5%". Answers the key text of what is wrong with it, or null.
const char* pcGxParseLength(CGxString number, SGxLength& length, const SGxLengthErrors& errors);

/// Appends a word, behind a blank unless it is the first.
void GxAppendWord(CGxString& text, const CGxString& word);
/// Appends a word such as "W50%", if the length is set.
void GxAppendLength(CGxString& text, const char* letter, const SGxLength& length);

/// The nearest number of pixels, saturated to 32 bits.
int32_t nGxRoundToPixels(double size);
