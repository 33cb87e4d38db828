#include "foundation/GxMD5CheckSum.h"

#include <algorithm>
#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "blocks are read, and the state is shown, lowest byte first");

namespace {

// RFC 1321, section 3.4.
constexpr uint32_t kStartState[4] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
constexpr uint32_t kSines[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391};

struct Round {
    unsigned firstWord, wordStep;
    int rotations[4];
};
constexpr Round kRounds[4] = {
    {0, 1, {7, 12, 17, 22}},
    {1, 5, {5, 9, 14, 20}},
    {5, 3, {4, 11, 16, 23}},
    {0, 7, {6, 10, 15, 21}},
};

} // namespace

void CGxMD5CheckSum::Reset() {
    std::copy_n(kStartState, std::size(kStartState), mState);
    memset(mBlock, 0, sizeof mBlock);
    mPending = 0;
}

void CGxMD5CheckSum::Update(const void* pData, unsigned nSize) {
    const auto* bytes = static_cast<const uint8_t*>(pData);
    while (nSize > 0) {
        if (mPending == sizeof mBlock) ClosePendingBlock();
        const unsigned n = std::min<unsigned>(nSize, sizeof mBlock - mPending);
        memcpy(reinterpret_cast<uint8_t*>(mBlock) + mPending, bytes, n);
        mPending += n;
        bytes += n;
        nSize -= n;
    }
}

void CGxMD5CheckSum::UpdateUInt32(uint32_t nValue) { Update(&nValue, sizeof nValue); }

void CGxMD5CheckSum::UpdateByte(uint8_t nValue) { Update(&nValue, sizeof nValue); }

const uint8_t* CGxMD5CheckSum::pGetData() {
    if (mPending > 0) ClosePendingBlock();
    return reinterpret_cast<const uint8_t*>(mState);
}

void CGxMD5CheckSum::ClosePendingBlock() {
    Transform(mBlock);
    memset(mBlock, 0, sizeof mBlock);
    mPending = 0;
}

void CGxMD5CheckSum::Transform(const uint32_t* pBlock) {
    uint32_t a = mState[0], b = mState[1], c = mState[2], d = mState[3];
#pragma GCC unroll 64
    for (unsigned step = 0; step < 64; ++step) {
        const Round& round = kRounds[step / 16];
        const uint32_t mixes[4] = {(b & c) | (~b & d), (b & d) | (c & ~d), b ^ c ^ d, c ^ (b | ~d)};
        const uint32_t word = pBlock[(round.firstWord + round.wordStep * step) % 16];
        const uint32_t sum = a + word + kSines[step] + mixes[step / 16];
        a = d, d = c, c = b;
        b += std::rotl(sum, round.rotations[step % 4]);
    }
    mState[0] += a, mState[1] += b, mState[2] += c, mState[3] += d;
}
