#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zelcore::utf {

constexpr char32_t kReplacement = 0xFFFD;
constexpr char32_t kInvalid = 0xFFFFFFFF;

/// One character of a text, or kInvalid, and how many units of the text it takes.
struct Decoded {
    char32_t character;
    uint32_t length;
};

/// The first character of a text that is not empty. An invalid one takes the bytes up to where a valid character could
/// begin.
Decoded DecodeUTF8(std::string_view text);
Decoded DecodeUTF16(std::u16string_view text);

void AppendUTF8(std::string& out, char32_t character);
void AppendUTF16(std::u16string& out, char32_t character);

} // namespace zelcore::utf
