/*
 * Takes text apart through views: TakeUpTo cuts a piece off the front of a view and moves the view
 * on, and the line, word and blank functions are built on it. The scanner's number functions hand
 * the digits to from_chars, which accepts no plus sign and ignores the locale.
 */
#include "grading/GxTextScanner.h"

#include "foundation/GxCLocale.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <string>

namespace Tinctora {

namespace {

constexpr bool bIsLineBreak(char c) { return c == '\n' || c == '\r'; }
constexpr bool bIsBlank(char c) { return c == ' ' || c == '\t' || bIsLineBreak(c); }

template <class Predicate>
std::string_view TakeUpTo(std::string_view& text, Predicate isStop) {
    const std::string_view taken(text.begin(), std::find_if(text.begin(), text.end(), isStop));
    text.remove_prefix(taken.size());
    return taken;
}

} // namespace

std::string_view GxWithoutByteOrderMark(std::string_view text) {
    constexpr std::string_view kMark = "\xEF\xBB\xBF";
    return text.substr(text.starts_with(kMark) ? kMark.size() : 0);
}

std::string_view GxTrimmed(std::string_view text) {
    TakeUpTo(text, [](char c) { return !bIsBlank(c); });
    while (!text.empty() && bIsBlank(text.back())) text.remove_suffix(1);
    return text;
}

bool bGxTakeLine(std::string_view& text, std::string_view& line) {
    // Leading blanks include line breaks, so empty lines and the second half of "\r\n" vanish
    // here: "\r\n a \r\nb" gives "a" and leaves "\r\nb".
    TakeUpTo(text, [](char c) { return !bIsBlank(c); });
    line = GxTrimmed(TakeUpTo(text, [](char c) { return bIsLineBreak(c); }));
    return !line.empty();
}

void CGxTextScanner::PassBlanks() {
    TakeUpTo(mRest, [](char c) { return !bIsBlank(c); });
}

void CGxTextScanner::PassBlanksAndPlus() {
    PassBlanks();
    // Taking the plus of "+-5" would let it pass as -5; left in place, it makes the number fail.
    if (mRest.starts_with('+') && !mRest.starts_with("+-")) mRest.remove_prefix(1);
}

bool CGxTextScanner::bIsAtEnd() {
    PassBlanks();
    return mRest.empty();
}

bool CGxTextScanner::bTake(std::string_view literal) {
    PassBlanks();
    if (!mRest.starts_with(literal)) return false;
    mRest.remove_prefix(literal.size());
    return true;
}

std::string_view CGxTextScanner::TakeWord() {
    PassBlanks();
    return TakeUpTo(mRest, bIsBlank);
}

bool CGxTextScanner::bTakeNumber(float& number) {
    PassBlanksAndPlus();
    const auto read = std::from_chars(mRest.begin(), mRest.end(), number);
    if (read.ec == std::errc::invalid_argument) return false;
    // The fast reader leaves the rounding of what a float cannot hold to us.
    if (read.ec == std::errc::result_out_of_range)
        number = strtof_l(std::string(mRest.begin(), read.ptr).c_str(), nullptr, GxCLocale());
    mRest = {read.ptr, mRest.end()};
    return true;
}

bool CGxTextScanner::bTakeNumber(uint32_t& number) {
    PassBlanksAndPlus();
    const auto read = std::from_chars(mRest.begin(), mRest.end(), number);
    if (read.ec == std::errc::invalid_argument) return false;
    // from_chars leaves the number unchanged on overflow, so 4294967296 has to be turned into
    // 4294967295 here. A minus sign ends in invalid_argument above.
    if (read.ec == std::errc::result_out_of_range) number = UINT32_MAX;
    mRest = {read.ptr, mRest.end()};
    return true;
}

} // namespace Tinctora
