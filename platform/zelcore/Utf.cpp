/*
 * Converts single characters between UTF-8 or UTF-16 and code points. The decoders look only at
 * the start of a text and report how many units to skip, so a caller walks a text by advancing by
 * that length, also past invalid input. The append functions do the reverse and add to the end of
 * a string.
 */
#include "zelcore/Utf.h"

namespace zelcore::utf {

namespace {

/// How a UTF-8 character with this first byte goes on. The range of the second byte keeps out overlong forms,
/// surrogates and what lies beyond U+10FFFF.
struct Lead {
    uint8_t first, last;
    uint8_t length;
    uint8_t secondFirst, secondLast;
};
constexpr Lead kLeads[] = {
    {0x00, 0x7F, 1, 0, 0},       {0xC2, 0xDF, 2, 0x80, 0xBF}, {0xE0, 0xE0, 3, 0xA0, 0xBF},
    {0xE1, 0xEC, 3, 0x80, 0xBF}, {0xED, 0xED, 3, 0x80, 0x9F}, {0xEE, 0xEF, 3, 0x80, 0xBF},
    {0xF0, 0xF0, 4, 0x90, 0xBF}, {0xF1, 0xF3, 4, 0x80, 0xBF}, {0xF4, 0xF4, 4, 0x80, 0x8F},
};

const Lead* FindLead(uint8_t byte) {
    for (const Lead& lead : kLeads)
        if (byte >= lead.first && byte <= lead.last) return &lead;
    return nullptr;
}

bool IsHighSurrogate(char32_t unit) { return (unit & 0xFFFFFC00) == 0xD800; }
bool IsLowSurrogate(char32_t unit) { return (unit & 0xFFFFFC00) == 0xDC00; }

} // namespace

Decoded DecodeUTF8(std::string_view text) {
    const uint8_t first = static_cast<uint8_t>(text[0]);
    if (first < 0x80) return {first, 1};
    const Lead* lead = FindLead(first);
    // The bytes 0x80 to 0xC1 and 0xF5 to 0xFF start no character.
    if (!lead) return {kInvalid, 1};

    // The mask strips the length marker from the first byte: for length 3 it is 0x0F, so E2 82 AC
    // starts with 2, grows to 0x82 and ends as 0x20AC.
    char32_t character = first & (0x7F >> lead->length);
    uint8_t lowest = lead->secondFirst, highest = lead->secondLast;
    for (uint32_t i = 1; i < lead->length; ++i) {
        // Past the end a 0 stands in, which no range accepts. A text that ends after E2 82 is
        // therefore invalid with length 2.
        const uint8_t next = i < text.size() ? static_cast<uint8_t>(text[i]) : 0;
        if (next < lowest || next > highest) return {kInvalid, i};
        character = character << 6 | (next & 0x3F);
        lowest = 0x80;
        highest = 0xBF;
    }
    return {character, lead->length};
}

Decoded DecodeUTF16(std::u16string_view text) {
    const char32_t first = text[0];
    // D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600. A surrogate without its partner is
    // invalid and takes one unit.
    if (IsHighSurrogate(first) && text.size() > 1 && IsLowSurrogate(text[1]))
        return {0x10000 + ((first - 0xD800) << 10) + (text[1] - 0xDC00u), 2};
    if (IsHighSurrogate(first) || IsLowSurrogate(first)) return {kInvalid, 1};
    return {first, 1};
}

// Expects a code point up to 0x10FFFF; kInvalid isn't recognized here.
void AppendUTF8(std::string& out, char32_t character) {
    const auto tail = [&](int shift) { out += static_cast<char>(0x80 | (character >> shift & 0x3F)); };
    if (character < 0x80) {
        out += static_cast<char>(character);
    } else if (character < 0x800) {
        out += static_cast<char>(0xC0 | character >> 6);
        tail(0);
    } else if (character < 0x10000) {
        out += static_cast<char>(0xE0 | character >> 12);
        tail(6), tail(0);
    } else {
        out += static_cast<char>(0xF0 | character >> 18);
        tail(12), tail(6), tail(0);
    }
}

void AppendUTF16(std::u16string& out, char32_t character) {
    if (character < 0x10000) {
        out += static_cast<char16_t>(character);
    } else {
        // 0xD7C0 is 0xD800 less 0x10000 >> 10, which saves a subtraction: 0x1F600 gives 0xD7C0 +
        // 0x7D = 0xD83D, then 0xDC00 | 0x200 = 0xDE00.
        out += static_cast<char16_t>(0xD7C0 + (character >> 10));
        out += static_cast<char16_t>(0xDC00 | (character & 0x3FF));
    }
}

} // namespace zelcore::utf
