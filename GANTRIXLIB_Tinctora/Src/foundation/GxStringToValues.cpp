#include "foundation/GxAscii.h"
#include "foundation/GxByteSet.h"
#include "foundation/GxCLocale.h"
#include "foundation/GxString.h"
#include "foundation/GxTime.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <optional>

namespace {

constexpr CGxByteSet kSpaceBeforeNumber(" \t\n\v\f\r");

/// The integer with which a text begins.
struct Integer {
    explicit Integer(std::string_view text) {
        text.remove_prefix(kSpaceBeforeNumber.nSkipMembers(text, 0));
        bNegative = text.starts_with('-');
        if (bNegative || text.starts_with('+')) text.remove_prefix(1);
        const auto read = std::from_chars(text.begin(), text.end(), nMagnitude);
        if (read.ec == std::errc::result_out_of_range) nMagnitude = UINT64_MAX;
        bWholeText = !text.empty() && read.ptr == text.end();
    }

    int64_t nSigned64() const {
        if (nMagnitude > INT64_MAX) return bNegative ? INT64_MIN : INT64_MAX;
        return bNegative ? -static_cast<int64_t>(nMagnitude) : static_cast<int64_t>(nMagnitude);
    }
    uint64_t nUnsigned64() const { return bNegative ? nSigned64() : nMagnitude; }
    int nSigned32() const { return static_cast<int>(std::clamp<int64_t>(nSigned64(), INT_MIN, INT_MAX)); }
    unsigned nUnsigned32() const { return nMagnitude > UINT_MAX ? UINT_MAX : static_cast<unsigned>(nSigned64()); }

    uint64_t nMagnitude = 0;
    bool bNegative;
    bool bWholeText;
};

std::optional<double> WholeDouble(const CGxString& text) {
    const char* const pcStart = text.pcGetText() + kSpaceBeforeNumber.nSkipMembers(text, 0);
    const char* const pcEnd = text.pcGetText() + text.nGetLength();
    if (pcStart == pcEnd) return std::nullopt;
    double fValue;
    const auto read = std::from_chars(pcStart, pcEnd, fValue);
    if (read.ec == std::errc() && read.ptr == pcEnd) return fValue;

    // The slower reader also knows a plus sign and hexadecimal digits, and rounds what is too large or too small.
    char* pcStop;
    fValue = strtod_l(pcStart, &pcStop, GxCLocale());
    return pcStop == pcEnd ? std::optional(fValue) : std::nullopt;
}

/// Not-a-number lies in no range.
template <class T>
bool bStoreInRange(T& out, T value, T min, T max) {
    if (!(value >= min && value <= max)) return false;
    out = value;
    return true;
}

/// Unlike a token, a field may be empty.
CGxString sCutField(CGxString& rest) {
    const unsigned nLength = std::min<size_t>(rest.View().find(','), rest.nGetLength());
    CGxString field = rest.sMid(0, nLength);
    rest.CutLeft(nLength + 1);
    return field;
}

bool bGetNumber(const CGxString& text, int& out) { return text.bGetInt(out); }
bool bGetNumber(const CGxString& text, double& out) { return text.bGetDouble(out); }

template <class Number>
bool bGetFields(CGxString rest, Number* pOut, unsigned nFields) {
    if (rest.nCount(',') != nFields - 1) return false;
    return std::all_of(pOut, pOut + nFields, [&](Number& out) { return bGetNumber(sCutField(rest), out); });
}

} // namespace

bool CGxString::bGetUInt8(uint8_t& out, uint8_t nMin, uint8_t nMax) const {
    unsigned nValue;
    if (!bGetUInt(nValue, nMin, nMax)) return false;
    out = static_cast<uint8_t>(nValue);
    return true;
}

bool CGxString::bGetInt(int& out, int nMin, int nMax) const {
    const Integer number(View());
    return number.bWholeText && bStoreInRange(out, number.nSigned32(), nMin, nMax);
}

bool CGxString::bGetUInt(unsigned& out, unsigned nMin, unsigned nMax) const {
    const Integer number(View());
    return number.bWholeText && bStoreInRange(out, number.nUnsigned32(), nMin, nMax);
}

bool CGxString::bGetInt64(int64_t& out, int64_t nMin, int64_t nMax) const {
    return bStoreInRange(out, nGetInt64(), nMin, nMax);
}

bool CGxString::bGetUInt64(uint64_t& out, uint64_t nMin, uint64_t nMax) const {
    return bStoreInRange(out, Integer(View()).nUnsigned64(), nMin, nMax);
}

bool CGxString::bGetDouble(double& out, double fMin, double fMax) const {
    const std::optional<double> value = WholeDouble(*this);
    return value && bStoreInRange(out, *value, fMin, fMax);
}

bool CGxString::bGetBool(bool& out) const {
    constexpr std::pair<std::string_view, bool> kWords[] = {
        {"1", true},  {"true", true},   {"on", true},   {"yes", true},
        {"0", false}, {"false", false}, {"off", false}, {"no", false},
    };
    for (const auto& [word, bValue] : kWords) {
        if (!bGxEqualNoCase(View(), word)) continue;
        out = bValue;
        return true;
    }
    return false;
}

bool CGxString::bGetIntPair(int out[2]) const { return bGetFields(*this, out, 2); }

bool CGxString::bGetIntQuad(int out[4]) const { return bGetFields(*this, out, 4); }

bool CGxString::bGetDoublePair(double out[2]) const { return bGetFields(*this, out, 2); }

bool CGxString::bGetDoubleTriple(double out[3]) const { return bGetFields(*this, out, 3); }

bool CGxString::bGetFloat4(float out[4]) const {
    constexpr unsigned kAlpha = 3;
    // For one to four fields, the field that each channel takes. A fourth field that is not there holds 1.
    constexpr unsigned kFieldOfChannel[4][4] = {{0, 0, 0, kAlpha}, {0, 0, 0, 1}, {0, 1, 2, kAlpha}, {0, 1, 2, kAlpha}};
    const unsigned nCommas = nCount(',');
    if (nCommas >= std::size(kFieldOfChannel)) return false;

    double fields[4] = {0, 0, 0, 1};
    CGxString rest(*this);
    for (unsigned i = 0; i <= nCommas; ++i) {
        CGxString field = sCutField(rest);
        field.Trim();
        if (!(i == kAlpha && field.bIsEmpty()) && !field.bGetDouble(fields[i])) return false;
    }
    for (const unsigned nField : kFieldOfChannel[nCommas]) *out++ = static_cast<float>(fields[nField]);
    return true;
}

bool CGxString::bGetVersion(uint8_t out[4]) const {
    constexpr unsigned kMostDigits = 3;
    uint8_t parts[4];
    CGxString rest(*this), token;
    for (uint8_t& part : parts) {
        if (!rest.bExtractToken(".", token)) return false;
        token.Trim();
        if (token.mLength > kMostDigits || !token.bGetUInt8(part)) return false;
    }
    if (out) std::copy_n(parts, std::size(parts), out);
    return true;
}

bool CGxString::bGetTime(CGxTime& out) const {
    const CGxTime time = CGxTime::tFromDateTimeUTC(*this);
    if (time.bIsValid()) out = time;
    return time.bIsValid();
}

uint8_t CGxString::nGetUInt8() const {
    uint8_t nValue;
    return bGetUInt8(nValue) ? nValue : 0;
}

int CGxString::nGetInt() const {
    int nValue;
    return bGetInt(nValue) ? nValue : 0;
}

unsigned CGxString::nGetUInt() const {
    unsigned nValue;
    return bGetUInt(nValue) ? nValue : 0;
}

int64_t CGxString::nGetInt64() const { return Integer(View()).nSigned64(); }

double CGxString::fGetDouble() const {
    double fValue;
    return bGetDouble(fValue) ? fValue : 0;
}

bool CGxString::bIsTrue() const {
    bool bValue;
    return bGetBool(bValue) && bValue;
}
