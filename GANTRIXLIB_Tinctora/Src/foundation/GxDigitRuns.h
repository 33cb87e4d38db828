#pragma once

#include "foundation/GxAscii.h"

#include <cstdint>
#include <string_view>

/// Walks a text: `onNumber` gets the value of each run of digits, modulo 2^32, and `onOther` every other byte.
template <class OnNumber, class OnOther>
void GxSplitDigitRuns(std::string_view text, OnNumber onNumber, OnOther onOther) {
    for (size_t at = 0; at < text.size();) {
        if (!bGxIsDigit(text[at])) {
            onOther(text[at++]);
            continue;
        }
        uint32_t nNumber = 0;
        for (; at < text.size() && bGxIsDigit(text[at]); ++at) nNumber = nNumber * 10 + (text[at] - '0');
        onNumber(nNumber);
    }
}
