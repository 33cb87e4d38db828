/*
 * Checks the text helpers: conversion between UTF-8 and UTF-16, replacement of numbered places,
 * numbers with fixed digits, the UTF-16 stream and the localizer's default text. Most tests are
 * tables of input and expected text, and a good part of their rows concern malformed or extreme
 * input.
 */
#include "zelcore/Strings.h"

#include <gtest/gtest.h>

namespace StringsTest {
using namespace zelcore;

TEST(Strings, ConvertsBetweenEncodings) {
    struct Case {
        std::string_view text;
        std::u16string_view utf16;
        std::string_view back;
    };
    const Case kCases[] = {
        {"Käse €\U0001F3A5", u"Käse €\U0001F3A5", "Käse €\U0001F3A5"},
        {"a\xFF\x62", u"a\uFFFDb", "a\uFFFDb"},
        {"cut \xE2\x82", u"cut \uFFFD", "cut \uFFFD"},                 // one character for what was begun
        {"\xC0\xAF", u"\uFFFD\uFFFD", "\uFFFD\uFFFD"},                 // '/' written too long
        {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD", "\uFFFD\uFFFD\uFFFD"}, // a surrogate
        {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD", "\uFFFD\uFFFD\uFFFD\uFFFD"}, // beyond U+10FFFF
    };
    for (const Case& c : kCases) {
        EXPECT_EQ(string::Std8ToUTF16String(c.text), c.utf16) << c.text;
        EXPECT_EQ(string::Std8ToUTF8String(c.text), c.back) << c.text;
        EXPECT_EQ(string::UTF16ToUTF8String(c.utf16), c.back) << c.text;
    }
    // A high surrogate without its low one, and a low one on its own, each become one U+FFFD; the
    // letters between them stay.
    const char16_t loneSurrogates[] = {u'a', 0xD83C, u'b', 0xDFA5};
    EXPECT_EQ(string::UTF16ToUTF8String({loneSurrogates, 4}), "a\uFFFDb\uFFFD");
}

TEST(Strings, PutsArgumentsInTheirPlacesOnce) {
    // The argument put in for @0 is itself "@1" and must not be replaced in turn. An @ without a
    // number, and @4, for which there is no argument, stay as they are.
    EXPECT_EQ(string::ReplaceInString(u"@1 of @0, @1; me@home @4@", u"@1", u"2"), u"2 of @1, 2; me@home @4@");
}

TEST(Strings, WritesNumbersWithFixedDigits) {
    struct Case {
        double number;
        unsigned integerDigits, decimals;
        std::u16string_view text;
    };
    // The digit count is a minimum: 123 keeps three digits though two are asked for, and the sign
    // is not counted. Rounding may carry into the integer part, as 0.999 to 1.00, and the tie
    // -1.25 goes to the even digit.
    const Case kCases[] = {
        {7, 2, 0, u"07"}, {123, 2, 0, u"123"}, {-1.25, 3, 1, u"-001.2"}, {0.999, 1, 2, u"1.00"}, {1e300, 0, 0, {}},
    };
    for (const Case& c : kCases) {
        const UTF16String text = string::NumberToString(c.number, c.integerDigits, c.decimals);
        // An empty text marks the row that is checked by length alone: 1e300 has 301 digits before
        // the point.
        if (c.text.empty())
            EXPECT_EQ(text.size(), 301u);
        else
            EXPECT_EQ(text, c.text);
    }
}

TEST(Strings, StreamWritesAndReadsLikeAStandardOne) {
    UTF16StringStream out;
    // The uint8_t comes out as the number 200, not as a character, and the double is cut to six
    // significant digits.
    out << u"é" << " " << int64_t{-9000000000} << ' ' << uint8_t{200} << ' ' << 0.1f << ' ' << 1234567.0 << u'!';
    EXPECT_EQ(out.str(), u"é -9000000000 200 0.1 1.23457e+06!");

    UTF16StringStream in(u" 12\t-3.5 70000 x");
    int32_t whole = 0;
    double fraction = 0;
    int16_t tooSmall = 1;
    in >> whole >> fraction;
    EXPECT_TRUE(in);
    EXPECT_EQ(whole, 12);
    EXPECT_EQ(fraction, -3.5);
    in >> tooSmall;
    EXPECT_FALSE(in);
    // 70000 is more than an int16_t holds, so the read fails and sets the variable to 0 instead of
    // leaving the 1.
    EXPECT_EQ(tooSmall, 0);
}

TEST(Strings, LocalizerGivesTheDefaultText) {
    // The key ends at the first equals sign; the second one belongs to the text. Each ^n becomes a
    // line break.
    EXPECT_EQ(config::Localizer::Get().Lookup("$$$/a/b=Ratio = 2^nEnd^n"), u"Ratio = 2\nEnd\n");
}
} // namespace StringsTest
