#include "foundation/GxString.h"

#include <algorithm>
#include <bit>

namespace {

constexpr uint32_t kHighSurrogates = 0xD800;
constexpr uint32_t kLowSurrogates = 0xDC00;
constexpr uint32_t kSurrogateBits = 10;
constexpr uint32_t kSurrogateMask = (1 << kSurrogateBits) - 1;
constexpr uint32_t kFirstPairedCodePoint = 0x10000;
constexpr uint32_t kContinuationBits = 6;
constexpr uint32_t kContinuationMask = (1 << kContinuationBits) - 1;
constexpr unsigned kLongestDecodedSequence = 4;

bool bIsSurrogate(uint32_t unit, uint32_t kind) { return (unit & ~kSurrogateMask) == kind; }

void AppendUTF8(CGxString& text, uint32_t codePoint) {
    struct Form {
        uint32_t limit;
        uint8_t lead;
    };
    // The position of a row is its number of continuation bytes.
    constexpr Form kForms[] = {{0x80, 0x00},     {0x800, 0xC0},     {0x10000, 0xE0},
                               {0x200000, 0xF0}, {0x4000000, 0xF8}, {0x80000000, 0xFC}};
    constexpr char kBeyondAllForms = '\xBD';

    for (unsigned nFollowing = 0; nFollowing < std::size(kForms); ++nFollowing) {
        if (codePoint >= kForms[nFollowing].limit) continue;
        text += static_cast<char>(kForms[nFollowing].lead | codePoint >> kContinuationBits * nFollowing);
        while (nFollowing-- > 0)
            text += static_cast<char>(0x80 | (codePoint >> kContinuationBits * nFollowing & kContinuationMask));
        return;
    }
    text += kBeyondAllForms;
}

/// Steps over one sequence. 0 where the conversion ends.
uint32_t nDecodeUTF8(const char*& pcText) {
    const unsigned nLength = CGxString::nGetUTF8SequenceLength(pcText);
    if (nLength == 0 || nLength > kLongestDecodedSequence) return 0;
    uint32_t codePoint = *pcText++ & (nLength == 1 ? 0x7F : 0x7F >> nLength);
    for (unsigned i = 1; i < nLength; ++i) codePoint = codePoint << kContinuationBits | (*pcText++ & kContinuationMask);
    return codePoint;
}

template <class Unit>
std::unique_ptr<Unit[]> pDecode(const char* pcText) {
    const auto bNeedsPair = [](uint32_t codePoint) { return sizeof(Unit) == 2 && codePoint >= kFirstPairedCodePoint; };
    size_t nUnits = 0;
    for (const char* p = pcText; const uint32_t codePoint = nDecodeUTF8(p);) nUnits += bNeedsPair(codePoint) ? 2 : 1;

    auto units = std::make_unique<Unit[]>(nUnits + 1);
    Unit* out = units.get();
    while (uint32_t codePoint = nDecodeUTF8(pcText)) {
        if (bNeedsPair(codePoint)) {
            *out++ = static_cast<Unit>(kHighSurrogates + ((codePoint - kFirstPairedCodePoint) >> kSurrogateBits));
            codePoint = kLowSurrogates + (codePoint & kSurrogateMask);
        }
        *out++ = static_cast<Unit>(codePoint);
    }
    return units;
}

} // namespace

unsigned CGxString::nGetUTF8SequenceLength(const char* pcText) {
    const int nLeadingOnes = std::countl_one(static_cast<uint8_t>(*pcText));
    if (nLeadingOnes == 0) return 1;
    if (nLeadingOnes == 1) return 0;
    for (int i = 1; i < nLeadingOnes; ++i)
        if (pcText[i] == '\0') return 0;
    return nLeadingOnes;
}

void CGxString::SetUTF16(const char16_t* pwcText, unsigned n) {
    CGxString text;
    for (unsigned i = 0; pwcText && i < n && pwcText[i] != 0; ++i) {
        uint32_t codePoint = pwcText[i];
        if (bIsSurrogate(codePoint, kHighSurrogates)) {
            if (++i == n || !bIsSurrogate(pwcText[i], kLowSurrogates)) break;
            codePoint = kFirstPairedCodePoint + ((codePoint & kSurrogateMask) << kSurrogateBits) +
                        (pwcText[i] & kSurrogateMask);
        }
        AppendUTF8(text, codePoint);
    }
    Swap(text);
}

void CGxString::SetUTF32(const uint32_t* puText, unsigned n) {
    CGxString text;
    for (unsigned i = 0; puText && i < n && puText[i] != 0; ++i) AppendUTF8(text, puText[i]);
    Swap(text);
}

std::unique_ptr<char16_t[]> CGxString::pwcCreateUTF16() const { return pDecode<char16_t>(pcGetText()); }

std::unique_ptr<uint32_t[]> CGxString::puCreateUTF32() const { return pDecode<uint32_t>(pcGetText()); }
