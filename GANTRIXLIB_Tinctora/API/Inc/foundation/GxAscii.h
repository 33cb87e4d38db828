#pragma once

#include <cstddef>
#include <string_view>

// Character classes and letter case of ASCII alone: the same in every locale, and blind to the bytes of UTF-8.

constexpr bool bGxIsDigit(char c) { return c >= '0' && c <= '9'; }
constexpr char GxToUpper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }
constexpr char GxToLower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }
constexpr bool bGxIsLetter(char c) { return GxToLower(c) != GxToUpper(c); }

/// Negative, 0 or positive. Letters count as lower case, so '_' sorts before all of them.
constexpr int nGxCompareNoCase(std::string_view a, std::string_view b) {
    for (size_t i = 0; i < a.size() && i < b.size(); ++i) {
        if (a[i] == b[i]) continue;
        const int difference =
            static_cast<unsigned char>(GxToLower(a[i])) - static_cast<unsigned char>(GxToLower(b[i]));
        if (difference != 0) return difference;
    }
    return (a.size() > b.size()) - (a.size() < b.size());
}

constexpr bool bGxEqualNoCase(std::string_view a, std::string_view b) {
    return a.size() == b.size() && nGxCompareNoCase(a, b) == 0;
}
