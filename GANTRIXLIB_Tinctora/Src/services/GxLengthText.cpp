/*
 * Parses and writes lengths that may be percentages, and rounds sizes to whole pixels.
 */
#include "GxLengthText.h"

#include "foundation/GxSaturate.h"

#include <cmath>

const char* pcGxParseLength(CGxString number, SGxLength& length, const SGxLengthErrors& errors) {
    // Set before the number is checked, so it changes even when an error is answered.
    length.isPercent = number.bEndsWith("%");
    if (length.isPercent) number.CutRight(1);
    if (number.bIsEmpty()) return errors.missing;
    return number.bGetDouble(length.value, 0) ? nullptr : errors.noNumber;
}

void GxAppendWord(CGxString& text, const CGxString& word) {
    if (!text.bIsEmpty()) text += ' ';
    text += word;
}

void GxAppendLength(CGxString& text, const char* letter, const SGxLength& length) {
    constexpr unsigned kDecimals = 15;
    if (length.bIsSet())
        GxAppendWord(text, letter + CGxString(length.value, kDecimals, false, true) + (length.isPercent ? "%" : ""));
}

// Halves go up, also below zero: 2.5 gives 3 and -2.5 gives -2.
int32_t nGxRoundToPixels(double size) { return nGxSaturateToInt(std::floor(size + 0.5)); }
