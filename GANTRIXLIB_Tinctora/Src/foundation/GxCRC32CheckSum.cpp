/*
 * Runs bytes through a 32-bit checksum register, eight at a time, with tables built at compile
 * time from CGxCRC32CheckSum::nStep. The Update functions carry on from the register, so data may
 * arrive in pieces, while nHash starts afresh and leaves the register alone. Both ways end in
 * nFeed, which splits the input into words for nFeedWord.
 */
#include "foundation/GxCRC32CheckSum.h"

#include <array>
#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little,
              "words are fed, and the register is shown, lowest byte first");

namespace {

/// Row n holds what a byte adds to the register once n more bytes have followed, so the bytes of a word need not wait
/// for each other.
constexpr auto kTables = [] {
    std::array<std::array<uint32_t, 256>, sizeof(uint64_t)> tables{};
    for (unsigned byte = 0; byte < 256; ++byte) {
        tables[0][byte] = CGxCRC32CheckSum::nStep(0, byte);
        for (size_t row = 1; row < tables.size(); ++row)
            tables[row][byte] = CGxCRC32CheckSum::nStep(tables[row - 1][byte], 0);
    }
    return tables;
}();

/// GxToUpper of every byte at once.
constexpr uint64_t UpperCaseBytes(uint64_t bytes) {
    constexpr uint64_t kOnes = 0x0101010101010101;
    const uint64_t lowBits = bytes & 0x7F * kOnes;
    // Adding 0x1F sets the top bit from 'a' on, and adding 5 sets it past 'z'. For 'a', 0x61 gives
    // 0x80 and 0x66, so 0x80 >> 2 = 0x20 is flipped and 0x41 remains. With the top bits masked
    // off, no sum carries into the next byte.
    const uint64_t fromA = lowBits + (0x80 - 'a') * kOnes;
    const uint64_t pastZ = lowBits + (0x7F - 'z') * kOnes;
    return bytes ^ (fromA & ~pastZ & ~bytes & 0x80 * kOnes) >> 2;
}

template <unsigned nBytes, bool bUpperCase>
uint32_t nFeedWord(uint32_t nRegister, const char* pData) {
    uint64_t word = 0;
    memcpy(&word, pData, nBytes);
    word = (bUpperCase ? UpperCaseBytes(word) : word) ^ nRegister;
    uint32_t result = 0;
    // A short word uses up only that many bytes of the register; the rest move down.
    if constexpr (nBytes < sizeof nRegister) result = nRegister >> 8 * nBytes;
#pragma GCC unroll 8
    for (unsigned i = 0; i < nBytes; ++i) result ^= kTables[nBytes - 1 - i][word >> 8 * i & 0xFF];
    return result;
}

template <bool bUpperCase>
uint32_t nFeed(uint32_t nRegister, const char* pData, size_t nSize) {
    for (; nSize >= 8; nSize -= 8, pData += 8) nRegister = nFeedWord<8, bUpperCase>(nRegister, pData);
    // Fewer than 8 bytes are left: 7 are taken as 4 at 0, 2 at 4 and 1 at 6.
    if (nSize & 4) nRegister = nFeedWord<4, bUpperCase>(nRegister, pData);
    if (nSize & 2) nRegister = nFeedWord<2, bUpperCase>(nRegister, pData + (nSize & 4));
    if (nSize & 1) nRegister = nFeedWord<1, bUpperCase>(nRegister, pData + nSize - 1);
    return nRegister;
}

} // namespace

void CGxCRC32CheckSum::Update(const void* pData, unsigned nSize) {
    mRegister = nFeed<false>(mRegister, static_cast<const char*>(pData), nSize);
}

void CGxCRC32CheckSum::UpdateUInt32(uint32_t nValue) { Update(&nValue, sizeof nValue); }

void CGxCRC32CheckSum::UpdateByte(uint8_t nValue) { Update(&nValue, sizeof nValue); }

uint32_t CGxCRC32CheckSum::nHash(std::string_view text, bool bIgnoreCase) {
    return bIgnoreCase ? nFeed<true>(kStart, text.data(), text.size()) : nFeed<false>(kStart, text.data(), text.size());
}
