#include "foundation/GxByteSet.h"
#include "foundation/GxDigitRuns.h"
#include "foundation/GxIndex.h"
#include "foundation/GxList.h"
#include "foundation/GxString.h"

namespace {

/// The first separator behind `nAfter` that is not escaped, else the end.
size_t nNextSeparator(std::string_view text, size_t nAfter, const CGxByteSet& separators, char cEscape) {
    size_t at = nAfter;
    do at = separators.nFindMember(text, at + 1);
    while (at < text.size() && text[at - 1] == cEscape);
    return at;
}

} // namespace

bool CGxString::bExtractToken(std::string_view separators, CGxString& token, bool bQuotes, char cEscape) {
    if (bIsEmpty()) return false;
    const CGxByteSet set(separators);
    const std::string_view text = View();
    const size_t nStart = set.nSkipMembers(text, 0);
    if (nStart == text.size()) {
        token.Clear();
        Clear();
        return false;
    }

    size_t nEnd = nNextSeparator(text, nStart, set, cEscape);
    // Only a quote that opens before the separator counts, so no token costs a search of the whole text.
    if (const size_t nOpen = bQuotes ? text.substr(0, nEnd).find('"') : text.npos; nOpen != text.npos) {
        const size_t nClose = text.find('"', nOpen + 1);
        if (nClose > nEnd) nEnd = nClose == text.npos ? text.size() : nNextSeparator(text, nClose, set, cEscape);
    }
    CutLeft(set.nSkipMembers(text, nEnd));
    token.Assign(text.substr(nStart, nEnd - nStart));
    return true;
}

void CGxString::RemoveDuplicateTokens(std::string_view separators) {
    CGxIndex<void, 0> tokens;
    CGxString rest(*this);
    for (CGxString token; rest.bExtractToken(separators, token);)
        if (!tokens.poFind(token)) tokens.bSet(token, this);

    CGxString result;
    for (unsigned i = 0; i < tokens.nGetCount(); ++i) (result += tokens.sGetKey(i)) += separators;
    Swap(result);
}

void CGxString::StripDigitRuns(CGxList<void>& numbers) {
    size_t nKept = 0;
    GxSplitDigitRuns(
        View(), [&](uintptr_t nNumber) { numbers.AddTail(reinterpret_cast<void*>(nNumber)); },
        [&](char c) { pcGetWritableText()[nKept++] = c; });
    SetLength(nKept);
}
