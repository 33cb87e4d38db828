#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

namespace zelcore {

using UTF16String = std::u16string;
using UTF8String = std::string;
/// 8-bit text as the system's own functions give it. On this system that is UTF-8 too.
using Std8String = std::string;

/// Conversions never fail: what is no valid text becomes U+FFFD.
namespace string {

UTF16String Std8ToUTF16String(std::string_view text);
UTF8String Std8ToUTF8String(std::string_view text);
UTF8String UTF16ToUTF8String(std::u16string_view text);

/// Puts the arguments in the place of "@0" to "@3". The arguments' own text is not searched.
UTF16String ReplaceInString(std::u16string_view text, std::u16string_view a0, std::u16string_view a1 = {},
                            std::u16string_view a2 = {}, std::u16string_view a3 = {});

/// Decimal text with '.', zeros in front up to `minIntegerDigits` digits, rounded to `decimals` places.
UTF16String NumberToString(double number, unsigned minIntegerDigits, unsigned decimals);

} // namespace string

/// The rules of one language for single characters.
class Locale {
public:
    /// The same on every machine: stored names must not depend on the user's language.
    static const Locale& Default();
    char16_t ToUpper(char16_t character) const;
};

/** Builds and reads UTF-16 text as a standard stream does for 8-bit text.
 *
 *  Floats are written with six significant digits. Reading skips white space; a read that finds no number of the
 *  wanted type gives 0 and makes the stream false. */
class UTF16StringStream {
public:
    UTF16StringStream() = default;
    explicit UTF16StringStream(UTF16String text) : mText(std::move(text)) {}

    UTF16StringStream& operator<<(std::u16string_view text);
    UTF16StringStream& operator<<(const char16_t* text) { return *this << std::u16string_view(text); }
    UTF16StringStream& operator<<(std::string_view utf8);
    UTF16StringStream& operator<<(const char* utf8) { return *this << std::string_view(utf8); }
    UTF16StringStream& operator<<(char16_t character) { return *this << std::u16string_view(&character, 1); }
    UTF16StringStream& operator<<(char character) { return *this << std::string_view(&character, 1); }
    UTF16StringStream& operator<<(double number);
    template <std::integral T>
    UTF16StringStream& operator<<(T number) {
        return *this << std::string_view(std::to_string(number));
    }

    template <std::integral T>
    UTF16StringStream& operator>>(T& number);
    UTF16StringStream& operator>>(float& number);
    UTF16StringStream& operator>>(double& number);

    explicit operator bool() const { return !mFailed; }
    const UTF16String& str() const { return mText; }

private:
    UTF16String mText;
    size_t mReadPosition = 0;
    bool mFailed = false;
};

extern template UTF16StringStream& UTF16StringStream::operator>>(int16_t&);
extern template UTF16StringStream& UTF16StringStream::operator>>(uint16_t&);
extern template UTF16StringStream& UTF16StringStream::operator>>(int32_t&);
extern template UTF16StringStream& UTF16StringStream::operator>>(uint32_t&);
extern template UTF16StringStream& UTF16StringStream::operator>>(int64_t&);
extern template UTF16StringStream& UTF16StringStream::operator>>(uint64_t&);

namespace config {

/// Texts shown to the user. There are no translations: every key carries its own default text.
class Localizer {
public:
    static const Localizer& Get();
    /// "$$$/path/of/key=default text" gives the default text, "^n" turned into a line feed.
    UTF16String Lookup(std::string_view keyAndDefault) const;
};

} // namespace config
} // namespace zelcore
