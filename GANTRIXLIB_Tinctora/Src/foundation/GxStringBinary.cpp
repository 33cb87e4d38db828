#include "foundation/GxAscii.h"
#include "foundation/GxString.h"

#include <array>

namespace {

constexpr std::string_view kHexDigits = "0123456789ABCDEF";

// The X form takes the bits of the bytes, the lowest first, six at a time.
constexpr char kXMark = 'X';
constexpr std::string_view kXDigits = "+-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr unsigned kXBits = 6;

/// By character; 0 for one that is no digit.
constexpr auto kXValues = [] {
    std::array<uint8_t, 256> values{};
    for (uint8_t i = 0; i < kXDigits.size(); ++i) values[kXDigits[i]] = i;
    return values;
}();
constexpr auto kHexValues = [] {
    std::array<uint8_t, 256> values{};
    for (uint8_t i = 0; i < kHexDigits.size(); ++i) values[kHexDigits[i]] = values[GxToLower(kHexDigits[i])] = i;
    return values;
}();

void WriteHexForm(const uint8_t* pBytes, size_t nSize, char* pcOut) {
    for (size_t i = 0; i < nSize; ++i) {
        *pcOut++ = kHexDigits[pBytes[i] >> 4];
        *pcOut++ = kHexDigits[pBytes[i] & 0xF];
    }
}

void WriteXForm(const uint8_t* pBytes, size_t nSize, char* pcOut) {
    *pcOut++ = kXMark;
    unsigned bits = 0, nBits = 0;
    for (size_t i = 0; i < nSize; ++i) {
        bits |= pBytes[i] << nBits;
        for (nBits += 8; nBits >= kXBits; nBits -= kXBits, bits >>= kXBits) *pcOut++ = kXDigits[bits % kXDigits.size()];
    }
    if (nBits > 0) *pcOut = kXDigits[bits];
}

void ReadHexForm(const uint8_t* pDigits, size_t nSize, uint8_t* pOut) {
    for (size_t i = 0; i < nSize; ++i) pOut[i] = kHexValues[pDigits[2 * i]] << 4 | kHexValues[pDigits[2 * i + 1]];
}

void ReadXForm(const uint8_t* pDigits, size_t nSize, uint8_t* pOut) {
    unsigned bits = 0, nBits = 0;
    for (size_t i = 0; i < nSize; ++i, bits >>= 8, nBits -= 8) {
        for (; nBits < 8; nBits += kXBits) bits |= kXValues[*++pDigits] << nBits;
        pOut[i] = static_cast<uint8_t>(bits);
    }
}

} // namespace

void CGxString::SetBinary(const void* pData, unsigned nSize, bool bHex) {
    const size_t nLength = bHex ? size_t{nSize} * 2 : 1 + (size_t{nSize} * 8 + kXBits - 1) / kXBits;
    CGxString text;
    text.MakeRoom(nLength);
    (bHex ? WriteHexForm : WriteXForm)(static_cast<const uint8_t*>(pData), nSize, text.pcGetWritableText());
    text.SetLength(nLength);
    Swap(text);
}

unsigned CGxString::nGetBinarySize() const {
    if ((*this)[0] != kXMark) return mLength % 2 == 0 && bConsistsOf("0123456789ABCDEFabcdef") ? mLength / 2 : 0;
    const size_t nDigits = mLength - 1;
    // No number of bytes leaves a single digit over.
    return nDigits % 4 == 1 ? 0 : nDigits * kXBits / 8;
}

bool CGxString::bGetBinary(void* pOut, unsigned nSize) const {
    const unsigned nBytes = nGetBinarySize();
    if (nBytes == 0 || nBytes > nSize) return false;
    const auto Read = (*this)[0] == kXMark ? ReadXForm : ReadHexForm;
    Read(reinterpret_cast<const uint8_t*>(pcGetText()), nBytes, static_cast<uint8_t*>(pOut));
    return true;
}
