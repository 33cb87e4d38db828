#include "foundation/GxAscii.h"
#include "foundation/GxByteSet.h"
#include "foundation/GxCRC32CheckSum.h"
#include "foundation/GxString.h"

#include <algorithm>

namespace {

constexpr size_t kNone = std::string_view::npos;

int nPosition(size_t at) { return at == kNone ? -1 : static_cast<int>(at); }

bool bEqual(std::string_view a, std::string_view b, bool bCaseSensitive) {
    return bCaseSensitive ? a == b : bGxEqualNoCase(a, b);
}

/// `part` must not be empty.
size_t nFindNoCase(std::string_view text, std::string_view part, size_t nStart) {
    const char first = GxToLower(part[0]);
    for (size_t at = nStart; at + part.size() <= text.size(); ++at)
        if (GxToLower(text[at]) == first && bGxEqualNoCase(text.substr(at, part.size()), part)) return at;
    return kNone;
}

bool bMatchPattern(std::string_view text, std::string_view pattern) {
    while (!text.empty() && !pattern.empty()) {
        if (pattern[0] != '*') {
            if (pattern[0] != '?' && GxToUpper(pattern[0]) != GxToUpper(text[0])) return false;
            text.remove_prefix(1);
            pattern.remove_prefix(1);
            continue;
        }
        const size_t nRun = pattern.find_first_not_of("*?");
        if (nRun == kNone) return true;
        const std::string_view literal = pattern.substr(nRun, pattern.find_first_of("*?", nRun) - nRun);
        const size_t at = nFindNoCase(text, literal, std::count(pattern.begin(), pattern.begin() + nRun, '?'));
        if (at == kNone) return false;
        text.remove_prefix(at + literal.size());
        pattern.remove_prefix(nRun + literal.size());
    }
    return text.empty() && pattern.find_first_not_of('*') == kNone;
}

} // namespace

int CGxString::nFindChar(char c, unsigned nStart) const { return nPosition(View().find(c, nStart)); }

int CGxString::nFind(std::string_view text, unsigned nStart, bool bCaseSensitive) const {
    if (text.empty()) return -1;
    return nPosition(bCaseSensitive ? View().find(text, nStart) : nFindNoCase(View(), text, nStart));
}

int CGxString::nFindOneOf(std::string_view chars, unsigned nStart) const {
    const size_t at = CGxByteSet(chars).nFindMember(View(), nStart);
    return at < mLength ? nPosition(at) : -1;
}

int CGxString::nReverseFindChar(char c, unsigned nStart) const { return nPosition(View().rfind(c, nStart)); }

int CGxString::nReverseFind(std::string_view text, unsigned nStart, bool bCaseSensitive) const {
    if (text.empty() || text.size() > mLength) return -1;
    for (size_t at = std::min<size_t>(nStart, mLength - text.size()) + 1; at-- > 0;)
        if (bEqual(View().substr(at, text.size()), text, bCaseSensitive)) return nPosition(at);
    return -1;
}

int CGxString::nReverseFindOneOf(std::string_view chars, unsigned nStart) const {
    return nPosition(View().find_last_of(chars, nStart));
}

unsigned CGxString::nCount(char c) const { return std::count(pcGetText(), pcGetText() + mLength, c); }

bool CGxString::bStartsWith(std::string_view prefix, bool bCaseSensitive) const {
    if (prefix.empty()) return bIsEmpty();
    return bEqual(View().substr(0, prefix.size()), prefix, bCaseSensitive);
}

bool CGxString::bEndsWith(std::string_view suffix, bool bCaseSensitive) const {
    if (suffix.empty()) return bIsEmpty();
    return suffix.size() <= mLength && bEqual(View().substr(mLength - suffix.size()), suffix, bCaseSensitive);
}

bool CGxString::bCutPrefix(std::string_view prefix, bool bCaseSensitive) {
    if (!bStartsWith(prefix, bCaseSensitive)) return false;
    CutLeft(prefix.size());
    return true;
}

bool CGxString::bConsistsOf(std::string_view chars) const {
    return CGxByteSet(chars).nSkipMembers(View(), 0) == mLength;
}

bool CGxString::bMatchWildcards(std::string_view patterns) const {
    CGxString rest(patterns);
    for (CGxString pattern; rest.bExtractToken(";,", pattern);) {
        pattern.bReplace("*.*", "*");
        if (bMatchPattern(View(), pattern)) return true;
    }
    return false;
}

uint32_t CGxString::nGetHash(bool bIgnoreCase) const { return CGxCRC32CheckSum::nHash(View(), bIgnoreCase); }
