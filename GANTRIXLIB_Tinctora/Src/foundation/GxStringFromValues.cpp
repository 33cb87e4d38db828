#include "foundation/GxSaturate.h"
#include "foundation/GxString.h"
#include "foundation/GxTime.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace {

template <class Integer>
void SetDecimal(CGxString& text, Integer nValue) {
    char digits[sizeof "-9223372036854775808"];
    text.Set(digits, std::to_chars(digits, std::end(digits), nValue).ptr - digits);
}

} // namespace

CGxString::CGxString(const CGxTime& time, bool bLocal)
    : CGxString(bLocal ? time.sGetLocaleDateTime() : time.sGetDateTimeUTC()) {}

void CGxString::SetUInt8(uint8_t nValue) { SetUInt64(nValue); }

void CGxString::SetInt(int nValue) { SetInt64(nValue); }

void CGxString::SetUInt(unsigned nValue) { SetUInt64(nValue); }

void CGxString::SetInt64(int64_t nValue) { SetDecimal(*this, nValue); }

void CGxString::SetUInt64(uint64_t nValue) { SetDecimal(*this, nValue); }

void CGxString::SetBool(bool bValue) { Set(bValue ? "1" : "0"); }

void CGxString::SetDouble(double fValue, unsigned nDecimals, bool bNoLeadingZero, bool bTrimZeros) {
    Format("%.*f", nGxSaturateToInt(nDecimals), fValue);
    if (bTrimZeros) TrimNumberZeros();
    if (bNoLeadingZero && mLength > 1) bCutPrefix("0");
}

void CGxString::TrimNumberZeros() {
    while ((*this)[0] == '0' && (*this)[1] != '.') CutLeft(1);
    if (nFindChar('.') >= 0) {
        SetLength(View().find_last_not_of('0') + 1);
        if (bEndsWith(".")) CutRight(1);
    }
    if (bIsEmpty()) Set("0");
}

void CGxString::SetColor(CGxColor color) {
    const auto nChannel = [&](int n) { return static_cast<int>(color.nRGBA >> 8 * n & 0xFF); };
    const int channels[4] = {nChannel(0), nChannel(1), nChannel(2), nChannel(3)};
    if (channels[3] == UINT8_MAX)
        Format("%i,%i,%i", channels[0], channels[1], channels[2]);
    else
        SetIntQuad(channels);
}

void CGxString::SetIntPair(const int pair[2]) { Format("%i,%i", pair[0], pair[1]); }

void CGxString::SetIntQuad(const int quad[4]) { Format("%i,%i,%i,%i", quad[0], quad[1], quad[2], quad[3]); }

void CGxString::SetDoublePair(const double pair[2]) { Format("%g,%g", pair[0], pair[1]); }

void CGxString::SetDoubleTriple(const double triple[3]) { Format("%g,%g,%g", triple[0], triple[1], triple[2]); }

void CGxString::SetFloat4(const float values[4]) {
    Format("%g, %g, %g, %g", values[0], values[1], values[2], values[3]);
}

void CGxString::SetTime(const CGxTime& time) { *this = time.sGetDateTimeUTC(); }

void CGxString::NormalizeVersion() {
    if (uint8_t parts[4]; bGetVersion(parts)) Format("%u.%u.%u.%u", parts[0], parts[1], parts[2], parts[3]);
}

CGxString CGxString::sTimeCode(double fFrameRate, unsigned nFrame) {
    if (!std::isfinite(fFrameRate) || fFrameRate <= 0) return "00:00:00:00";
    const int nSeconds = nGxSaturateToInt(nFrame / fFrameRate);
    const int nFrames = nGxSaturateToInt(nFrame - std::trunc(nSeconds * fFrameRate));
    CGxString text;
    text.Format("%02i:%02i:%02i:%02i", nSeconds / 3600, nSeconds / 60 % 60, nSeconds % 60, nFrames);
    return text;
}
