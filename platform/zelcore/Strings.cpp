/*
 * Converts text between encodings, formats and parses numbers, and fills in message texts. The
 * converters take one character at a time off the front of a view and append it in the target
 * encoding. The stream keeps one text for both directions: writing appends at the end, while
 * reading moves a separate position forward. Its failure flag is never cleared.
 */
#include "zelcore/Strings.h"

#include "zelcore/Utf.h"

#include <charconv>
#include <clocale>
#include <cwctype>
#include <iterator>

namespace zelcore {
namespace string {

UTF16String Std8ToUTF16String(std::string_view text) {
    UTF16String result;
    // UTF-16 never needs more units than UTF-8 has bytes (four bytes become two units), so this is
    // enough room for any text.
    result.reserve(text.size());
    while (!text.empty()) {
        const auto [character, length] = utf::DecodeUTF8(text);
        utf::AppendUTF16(result, character == utf::kInvalid ? utf::kReplacement : character);
        // The loop ends only because the length is at least 1, for invalid input too.
        text.remove_prefix(length);
    }
    return result;
}

UTF8String Std8ToUTF8String(std::string_view text) {
    UTF8String result;
    result.reserve(text.size());
    while (!text.empty()) {
        const auto [character, length] = utf::DecodeUTF8(text);
        utf::AppendUTF8(result, character == utf::kInvalid ? utf::kReplacement : character);
        text.remove_prefix(length);
    }
    return result;
}

UTF8String UTF16ToUTF8String(std::u16string_view text) {
    UTF8String result;
    // Only a first guess: a single unit can become three bytes, and the string then grows.
    result.reserve(text.size());
    while (!text.empty()) {
        const auto [character, length] = utf::DecodeUTF16(text);
        utf::AppendUTF8(result, character == utf::kInvalid ? utf::kReplacement : character);
        text.remove_prefix(length);
    }
    return result;
}

UTF16String ReplaceInString(std::u16string_view text, std::u16string_view a0, std::u16string_view a1,
                            std::u16string_view a2, std::u16string_view a3) {
    const std::u16string_view arguments[] = {a0, a1, a2, a3};
    UTF16String result;
    for (size_t i = 0; i < text.size(); ++i) {
        // The subtraction is unsigned, so a character below '0' wraps to a huge number and one
        // comparison rejects it along with those above '3'. "@7" therefore stays as it is, and
        // "@@0" gives '@' followed by the first argument.
        const size_t argument = text[i] == u'@' && i + 1 < text.size() ? text[i + 1] - size_t{u'0'} : SIZE_MAX;
        if (argument < std::size(arguments)) {
            result += arguments[argument];
            ++i;
        } else {
            result += text[i];
        }
    }
    return result;
}

UTF16String NumberToString(double number, unsigned minIntegerDigits, unsigned decimals) {
    // The longest double has 309 digits before the point.
    std::string digits(320 + decimals, '\0');
    const auto end = std::to_chars(digits.data(), digits.data() + digits.size(), number, std::chars_format::fixed,
                                   static_cast<int>(decimals));
    digits.resize(end.ptr - digits.data());

    const size_t sign = digits.starts_with('-') ? 1 : 0;
    // Without decimals there is no point, and the whole length counts. With -3.14159, 2 integer
    // digits and 2 decimals, the text is "-3.14", `sign` is 1 and this is 2 - 1 = 1, so one zero
    // goes in behind the sign: "-03.14".
    const size_t integerDigits = std::min(digits.find('.'), digits.size()) - sign;
    if (integerDigits < minIntegerDigits) digits.insert(sign, minIntegerDigits - integerDigits, '0');
    return {digits.begin(), digits.end()};
}

} // namespace string

const Locale& Locale::Default() {
    static const Locale locale;
    return locale;
}

char16_t Locale::ToUpper(char16_t character) const {
    static const locale_t rules = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    const wint_t upper = rules ? towupper_l(character, rules) : towupper(character);
    // An upper-case form that does not fit into one UTF-16 unit leaves the character unchanged.
    return upper <= 0xFFFF ? static_cast<char16_t>(upper) : character;
}

UTF16StringStream& UTF16StringStream::operator<<(std::u16string_view text) {
    mText += text;
    return *this;
}

UTF16StringStream& UTF16StringStream::operator<<(std::string_view utf8) {
    mText += string::Std8ToUTF16String(utf8);
    return *this;
}

UTF16StringStream& UTF16StringStream::operator<<(double number) {
    constexpr int kSignificantDigits = 6;
    char text[32];
    // Picks the shorter of plain and exponent form as printf's %g does: 1234567 becomes
    // "1.23457e+06". The longest result is far below 32 characters.
    const auto end = std::to_chars(text, std::end(text), number, std::chars_format::general, kSignificantDigits);
    return *this << std::string_view(text, end.ptr);
}

namespace {

/// Reads a number at `position` and moves it behind. False, and 0, when there is none that fits.
template <class T>
bool ReadNumber(std::u16string_view text, size_t& position, T& number) {
    number = 0;
    // With nothing but white space left the search gives npos; the limit keeps substr from
    // throwing.
    position = std::min(text.find_first_not_of(u" \t\r\n\v\f", position), text.size());
    // std::from_chars takes no leading '+', so it is stepped over here.
    const size_t start = position + (text.substr(position).starts_with(u'+') ? 1 : 0);
    std::string candidate;
    for (size_t i = start; i < text.size() && text[i] > u' ' && text[i] < 0x7F; ++i)
        candidate += static_cast<char>(text[i]);

    T parsed;
    // Parsing stops at the first character that does not belong to the number: from "12,5" an
    // integer read takes 12 and leaves the position at the comma. A value out of range, or a '-'
    // for an unsigned type, is an error, and the position then stays before the number.
    const auto [end, error] = std::from_chars(candidate.data(), candidate.data() + candidate.size(), parsed);
    if (error != std::errc()) return false;
    number = parsed;
    position = start + (end - candidate.data());
    return true;
}

} // namespace

template <std::integral T>
UTF16StringStream& UTF16StringStream::operator>>(T& number) {
    // The read comes first in the expression, so it is still tried after an earlier failure, which
    // stays recorded.
    mFailed = !ReadNumber(mText, mReadPosition, number) || mFailed;
    return *this;
}
template UTF16StringStream& UTF16StringStream::operator>>(int16_t&);
template UTF16StringStream& UTF16StringStream::operator>>(uint16_t&);
template UTF16StringStream& UTF16StringStream::operator>>(int32_t&);
template UTF16StringStream& UTF16StringStream::operator>>(uint32_t&);
template UTF16StringStream& UTF16StringStream::operator>>(int64_t&);
template UTF16StringStream& UTF16StringStream::operator>>(uint64_t&);

UTF16StringStream& UTF16StringStream::operator>>(float& number) {
    mFailed = !ReadNumber(mText, mReadPosition, number) || mFailed;
    return *this;
}

UTF16StringStream& UTF16StringStream::operator>>(double& number) {
    mFailed = !ReadNumber(mText, mReadPosition, number) || mFailed;
    return *this;
}

namespace config {

const Localizer& Localizer::Get() {
    static const Localizer localizer;
    return localizer;
}

UTF16String Localizer::Lookup(std::string_view keyAndDefault) const {
    // A text without '=' is shown as it is, so that a misspelt key can be seen.
    UTF16String text = string::Std8ToUTF16String(keyAndDefault.substr(keyAndDefault.find('=') + 1));
    for (size_t at = 0; (at = text.find(u"^n", at)) != text.npos; ++at) text.replace(at, 2, 1, u'\n');
    return text;
}

} // namespace config
} // namespace zelcore
