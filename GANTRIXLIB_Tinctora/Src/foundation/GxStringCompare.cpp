#include "foundation/GxAscii.h"
#include "foundation/GxDigitRuns.h"
#include "foundation/GxString.h"

#include <vector>

namespace {

template <class T>
int nOrder(const T& a, const T& b) {
    const auto order = a <=> b;
    return (order > 0) - (order < 0);
}

int nCompareText(std::string_view a, std::string_view b, unsigned nMode) {
    return nMode == CGxString::kCompareExact ? nOrder(a, b) : nGxCompareNoCase(a, b);
}

struct NumberedText {
    explicit NumberedText(std::string_view text) {
        GxSplitDigitRuns(
            text, [this](uint32_t nNumber) { numbers.push_back(nNumber); }, [this](char c) { rest += c; });
    }
    std::vector<uint32_t> numbers;
    std::string rest;
};

CGxString sComparablePath(std::string_view text) {
    CGxString path(text);
    path.NormalizePath();
    if (path.bEndsWith("\\")) path.CutRight(1);
    return path;
}

} // namespace

int CGxString::nCompare(std::string_view other, unsigned nMode, bool bNumeric) const {
    if (nMode == kComparePaths) {
        // Asked first, or the root would equal no path at all.
        if (bIsEmpty() || other.empty()) return nOrder(View(), other);
        return sComparablePath(View()).nCompare(sComparablePath(other), kCompareExact, bNumeric);
    }
    if (bNumeric) {
        const NumberedText a(View()), b(other);
        if (a.numbers.size() == b.numbers.size() && nCompareText(a.rest, b.rest, nMode) == 0)
            return nOrder(a.numbers, b.numbers);
    }
    return nCompareText(View(), other, nMode);
}
