#include "foundation/GxAscii.h"
#include "foundation/GxByteSet.h"
#include "foundation/GxString.h"

#include <algorithm>

namespace {

constexpr std::string_view kDigits = "0123456789";

} // namespace

void CGxString::Trim(std::string_view chars) {
    const CGxByteSet set(chars);
    size_t nEnd = mLength;
    while (nEnd > 0 && set.bHas(pcGetText()[nEnd - 1])) --nEnd;
    SetLength(nEnd);
    CutLeft(set.nSkipMembers(View(), 0));
}

bool CGxString::bReplace(std::string_view find, std::string_view with, bool bCaseSensitive) {
    const bool bExact = bCaseSensitive || std::none_of(find.begin(), find.end(), bGxIsLetter);
    if (bExact && find.size() == 1 && with.size() == 1) return nReplaceChar(find[0], with[0]) > 0;

    int nFound = nFind(find, 0, bExact);
    if (nFound == -1) return false;
    CGxString result(CGxReserve{mLength});
    unsigned nDone = 0;
    for (; nFound != -1; nFound = nFind(find, nDone, bExact)) {
        result += View().substr(nDone, nFound - nDone);
        result += with;
        nDone = nFound + find.size();
    }
    result += View().substr(nDone);
    Swap(result);
    return true;
}

bool CGxString::bReplaceFirst(std::string_view find, std::string_view with, bool bCaseSensitive) {
    const int nFound = nFind(find, 0, bCaseSensitive);
    if (nFound >= 0) Splice(nFound, find.size(), with);
    return nFound >= 0;
}

bool CGxString::bReplaceLast(std::string_view find, std::string_view with, bool bCaseSensitive) {
    const int nFound = nReverseFind(find, kAll, bCaseSensitive);
    if (nFound >= 0) Splice(nFound, find.size(), with);
    return nFound >= 0;
}

unsigned CGxString::nReplaceChar(char from, char to) {
    const unsigned nFound = nCount(from);
    std::replace(pcGetWritableText(), pcGetWritableText() + mLength, from, to);
    if (to == '\0') UpdateLength();
    return nFound;
}

void CGxString::RemoveChars(std::string_view chars) {
    const CGxByteSet set(chars);
    char* const pcText = pcGetWritableText();
    SetLength(std::remove_if(pcText, pcText + mLength, [&](char c) { return set.bHas(c); }) - pcText);
}

void CGxString::RemoveCharsNoCase(std::string_view chars) {
    CGxString bothCases;
    for (const char c : chars) (bothCases += GxToLower(c)) += GxToUpper(c);
    RemoveChars(bothCases);
}

void CGxString::RemoveDigits() { RemoveChars(kDigits); }

void CGxString::ReplaceCharsNotIn(std::string_view allowed, char c) {
    const CGxByteSet set(allowed);
    std::replace_if(
        pcGetWritableText(), pcGetWritableText() + mLength, [&](char byte) { return !set.bHas(byte); }, c);
    if (c == '\0') UpdateLength();
}

void CGxString::MakeLower() { std::transform(pcGetText(), pcGetText() + mLength, pcGetWritableText(), GxToLower); }

void CGxString::MakeUpper() { std::transform(pcGetText(), pcGetText() + mLength, pcGetWritableText(), GxToUpper); }

void CGxString::CopyCase(std::string_view pattern) {
    if (pattern.empty()) return;
    char* const pcText = pcGetWritableText();
    for (size_t i = 0; i < mLength; ++i) {
        const char model = pattern[std::min(i, pattern.size() - 1)];
        pcText[i] = GxToUpper(model) == model ? GxToUpper(pcText[i]) : GxToLower(pcText[i]);
    }
}

void CGxString::Indent(unsigned n) {
    if (n == 0) return;
    const CGxString spaces(' ', n);
    bReplace("\n", "\n" + spaces);
    Splice(0, 0, spaces);
}

bool CGxString::ExpandTabs(unsigned nTabWidth) {
    if (nTabWidth == 0) return false;
    const bool bHadTab = nFindChar('\t') >= 0;
    CGxString rest(*this), result;
    for (CGxString line; rest.bExtractToken("\n", line); result += '\n') {
        const unsigned nLineStart = result.mLength;
        for (const char c : line.View()) {
            if (c == '\t')
                result += CGxString(' ', nTabWidth - (result.mLength - nLineStart) % nTabWidth);
            else
                result += c;
        }
    }
    Swap(result);
    return bHadTab;
}

void CGxString::ConvertLineEndings(unsigned nMode) {
    if (nMode < kCRLF) {
        bReplace("\r\r", "\r");
        return;
    }
    CGxString result;
    result.MakeRoom(size_t{mLength} + nCount('\r') + nCount('\n'));
    for (size_t i = 0; i < mLength; ++i) {
        const char c = (*this)[i];
        if (c != '\r' && c != '\n') {
            result += c;
            continue;
        }
        if ((*this)[i + 1] == (c == '\r' ? '\n' : '\r')) ++i;
        result += "\r\n";
    }
    Swap(result);
}

void CGxString::ConvertToCommaSeparated() {
    for (const char* pcGap : {"  ", " \t", "\t\t"})
        while (bReplace(pcGap, "\t")) continue;
    nReplaceChar(',', ' ');
    RemoveChars("\n\r");
    nReplaceChar('\t', ',');
    *this += '\n';
}

void CGxString::ConvertNumberFormatsToHashes() {
    constexpr int kMostDigits = 15;
    for (int nDigits = 1; nDigits <= kMostDigits && nFind("%0") >= 0; ++nDigits)
        bReplace("%0" + CGxString(nDigits) + "d", "#", false);
}

CGxString CGxString::sGetNumberFormat(unsigned* pNumber) const {
    const unsigned nEnd = nReverseFindOneOf(kDigits) + 1;
    unsigned nStart = nEnd;
    while (nStart > 0 && bGxIsDigit((*this)[nStart - 1])) --nStart;
    const CGxString digits = sMid(nStart, nEnd - nStart);
    if (pNumber) *pNumber = digits.nGetUInt();
    if (digits.bIsEmpty()) return *this;
    return sMid(0, nStart) + (digits[0] == '0' ? "%0" + CGxString(digits.mLength) : "%") + "i" + sMid(nEnd);
}

void CGxString::RemoveNumberSuffix(char cSeparator) {
    const int nSeparator = nReverseFindChar(cSeparator);
    if (unsigned nNumber; nSeparator >= 0 && sMid(nSeparator + 1).bGetUInt(nNumber)) SetLength(nSeparator);
}
