#include "foundation/GxAscii.h"
#include "foundation/GxByteSet.h"
#include "foundation/GxString.h"

#include <algorithm>

namespace {

constexpr std::string_view kNameAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-.";
constexpr CGxByteSet kNameCharacters(kNameAlphabet);
constexpr CGxByteSet kFileNameSigns("^&'@()[],$=!#{}%+ ");
constexpr size_t kDriveColonPosition = 1;

/// Whether a single-byte character may follow the text before it.
using Rule = bool (*)(std::string_view before, char c);

bool bFitsFileName(std::string_view, char c) { return kNameCharacters.bHas(c) || kFileNameSigns.bHas(c); }

bool bFitsPath(std::string_view before, char c) {
    return c == ':' ? before.size() == kDriveColonPosition : c == '\\' || bFitsFileName(before, c);
}

bool bFitsPathWithDriveLetter(std::string_view before, char c) {
    return bFitsPath(before, c) && (c != ':' || bGxIsLetter(before[0]));
}

/// Also 0 when a byte behind the lead is no continuation byte: else a stray lead would carry a slash past the rules.
unsigned nWholeSequenceLength(const char* pcText) {
    const unsigned nLength = CGxString::nGetUTF8SequenceLength(pcText);
    const auto bContinues = [](char c) { return (c & 0xC0) == 0x80; };
    return nLength > 1 && !std::all_of(pcText + 1, pcText + nLength, bContinues) ? 0 : nLength;
}

bool bObeys(const CGxString& text, Rule rule) {
    for (unsigned at = 0, nLength; at < text.nGetLength(); at += nLength) {
        nLength = nWholeSequenceLength(text.pcGetText() + at);
        if (nLength == 0 || (nLength == 1 && !rule(text.View().substr(0, at), text[at]))) return false;
    }
    return true;
}

CGxString sMadeToObey(const CGxString& text, Rule rule, char cReplacement) {
    CGxString result(CGxReserve{text.nGetLength()});
    for (unsigned at = 0, nLength; at < text.nGetLength(); at += std::max(nLength, 1u)) {
        nLength = nWholeSequenceLength(text.pcGetText() + at);
        if (nLength == 1 && !rule(result, text[at]))
            result += cReplacement;
        else
            result += text.View().substr(at, nLength);
    }
    return result;
}

} // namespace

bool CGxString::bIsNameSafe() const { return bConsistsOf(kNameAlphabet); }

bool CGxString::bIsFileNameSafe() const { return bObeys(*this, bFitsFileName); }

bool CGxString::bIsPathSafe() const { return bObeys(*this, bFitsPath); }

void CGxString::ReplaceNonNameChars(char c) { ReplaceCharsNotIn(kNameAlphabet, c); }

void CGxString::MakeFileNameSafe(char c) { *this = sMadeToObey(*this, bFitsFileName, c); }

void CGxString::MakePathSafe(char c) { *this = sMadeToObey(*this, bFitsPathWithDriveLetter, c); }
