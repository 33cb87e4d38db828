/*
 * Mixes one block of sixteen 32-bit words into a state of five words, by SHA-1 or by RIPEMD-160.
 * Nothing here swaps bytes or pads, so the caller hands over words already put together in the
 * byte order of the algorithm. Each transform works on copies of anState and adds the outcome at
 * the end, so blocks must be given in order. RIPEMD-160 calls RunLine twice on the same state and
 * combines both results.
 */
#include "foundation/GxFiveWordHash.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

/// RIPEMD-160 runs a block down two lines that differ in this.
struct Line {
    unsigned firstWord, wordStep;
    bool bMixesReversed;
    uint32_t constants[5];
};
constexpr Line kLeftLine = {0, 1, false, {0x00000000, 0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xA953FD4E}};
constexpr Line kRightLine = {5, 9, true, {0x50A28BE6, 0x5C4DD124, 0x6D703EF3, 0x7A6D76E9, 0x00000000}};

/// The word that takes a word's turn in the next round.
constexpr uint8_t kNextWord[16] = {7, 4, 13, 1, 10, 6, 15, 3, 12, 0, 9, 5, 2, 14, 11, 8};
/// By round and word.
constexpr uint8_t kRotations[5][16] = {
    {11, 14, 15, 12, 5, 8, 7, 9, 11, 13, 14, 15, 6, 7, 9, 8}, {12, 13, 11, 15, 6, 9, 9, 7, 12, 15, 11, 13, 7, 8, 7, 7},
    {13, 15, 14, 11, 7, 7, 6, 8, 13, 14, 13, 12, 5, 5, 6, 9}, {14, 11, 12, 14, 8, 6, 5, 5, 15, 12, 15, 14, 9, 9, 8, 6},
    {15, 12, 13, 13, 9, 5, 8, 6, 14, 11, 12, 11, 8, 6, 5, 5},
};

std::array<uint32_t, 5> RunLine(const Line& line, const uint32_t* pState, const uint32_t* pBlock) {
    unsigned words[16];
    // The right line starts with 5, 14, 7, 0, the last because 5 + 9 * 3 = 32.
    for (unsigned i = 0; i < 16; ++i) words[i] = (line.firstWord + line.wordStep * i) % 16;
    uint32_t a = pState[0], b = pState[1], c = pState[2], d = pState[3], e = pState[4];
    for (unsigned round = 0; round < 5; ++round) {
        for (unsigned& word : words) {
            const uint32_t mixes[5] = {b ^ c ^ d, (b & c) | (~b & d), (b | ~c) ^ d, (b & d) | (c & ~d), b ^ (c | ~d)};
            const uint32_t sum =
                a + mixes[line.bMixesReversed ? 4 - round : round] + pBlock[word] + line.constants[round];
            // Rotations are looked up by word, not by step, so one table serves both lines.
            const uint32_t next = std::rotl(sum, kRotations[round][word]) + e;
            a = e, e = d, d = std::rotl(c, 10), c = b, b = next;
            // Leaves the word order of the next round in place: the left line goes on with 7, 4,
            // 13.
            word = kNextWord[word];
        }
    }
    return {a, b, c, d, e};
}

} // namespace

// FIPS 180-4, section 6.1.2.
void CGxFiveWordHash::TransformSHA1(const uint32_t* pBlock) {
    constexpr uint32_t kConstants[4] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};
    uint32_t w[80];
    std::copy_n(pBlock, 16, w);
    for (unsigned t = 16; t < 80; ++t) w[t] = std::rotl(w[t - 3] ^ w[t - 8] ^ w[t - 14] ^ w[t - 16], 1);

    uint32_t a = anState[0], b = anState[1], c = anState[2], d = anState[3], e = anState[4];
    for (unsigned t = 0; t < 80; ++t) {
        const uint32_t mixes[4] = {(b & c) | (~b & d), b ^ c ^ d, (b & c) | (b & d) | (c & d), b ^ c ^ d};
        const uint32_t next = std::rotl(a, 5) + mixes[t / 20] + e + kConstants[t / 20] + w[t];
        e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
    }
    anState[0] += a, anState[1] += b, anState[2] += c, anState[3] += d, anState[4] += e;
}

void CGxFiveWordHash::TransformRIPEMD160(const uint32_t* pBlock) {
    const auto left = RunLine(kLeftLine, anState, pBlock);
    const auto right = RunLine(kRightLine, anState, pBlock);
    // A copy, because the loop needs words it has already replaced: anState[4] is made from the
    // old word 0.
    const auto before = std::to_array(anState);
    for (unsigned i = 0; i < 5; ++i) anState[i] = before[(i + 1) % 5] + left[(i + 2) % 5] + right[(i + 3) % 5];
}
