/*
 * Long division on word arrays that finds two quotient words per step. GxWordsDivide scales both
 * numbers until the divisor's top bit is set, then works from the top down: it estimates each
 * quotient pair from the leading words and corrects it against the whole divisor. The scaled
 * dividend is reduced in place to the remainder, which is shifted back at the end.
 */
#include "services/GxWords.h"

#include <bit>

namespace {

/// Q[2] = A[4] / (B[2] + 1). B is the top of a divisor, so this is never more than the true quotient.
void EstimateQuotient(uint32_t* Q, const uint32_t* A, const uint32_t* B) {
    uint32_t divisor[] = {B[0], B[1]};
    // If both words are all ones, adding 1 wraps to 0. The divisor is then 2^64, and the quotient
    // is simply the two upper words.
    if (GxWordsIncrement(divisor, 2)) return GxWordsCopy(Q, A + 2, 2);
    uint32_t rest[] = {A[0], A[1], A[2], A[3]};
    // Schoolbook division with 32-bit digits: the first step leaves its remainder in rest[1] and
    // rest[2], where the second step reads its upper words.
    Q[1] = GxWordsDivideThreeByTwo(rest + 1, divisor[0], divisor[1]);
    Q[0] = GxWordsDivideThreeByTwo(rest, divisor[0], divisor[1]);
}

} // namespace

uint32_t GxWordsDivideThreeByTwo(uint32_t* A, uint32_t B0, uint32_t B1) {
    const __uint128_t dividend = __uint128_t{GxWordsLoadPair(A + 1)} << kGxWordBits | A[0];
    const uint64_t divisor = uint64_t{B1} << kGxWordBits | B0;
    const uint32_t quotient = static_cast<uint32_t>(dividend / divisor);
    // The remainder is smaller than the 64-bit divisor, so arithmetic modulo 2^64 yields it
    // exactly.
    GxWordsStorePair(A, static_cast<uint64_t>(dividend) - quotient * divisor);
    A[2] = 0;
    return quotient;
}

void GxWordsCorrectQuotientEstimate(uint32_t* R, uint32_t* T, uint32_t* Q, const uint32_t* B, uint32_t N) {
    __uint128_t sum = 0;
    for (uint32_t i = 0; i < N; i += 2) {
        // Cannot overflow: (2^64 - 1)^2 plus a carry below 2^64 stays below 2^128.
        sum += __uint128_t{GxWordsLoadPair(B + i)} * GxWordsLoadPair(Q);
        GxWordsStorePair(T + i, static_cast<uint64_t>(sum));
        sum >>= 2 * kGxWordBits;
    }
    GxWordsStorePair(T + N, static_cast<uint64_t>(sum));
    GxWordsSubtract(R, R, T, N + 2);

    // The estimate is never too large, so the remainder is not negative and Q only ever needs
    // raising.
    while (R[N] != 0 || GxWordsCompare(R, B, N) >= 0) {
        R[N] -= GxWordsSubtract(R, R, B, N);
        GxWordsIncrement(Q, 2);
    }
}

void GxWordsDivide(uint32_t* R, uint32_t* Q, uint32_t* T, const uint32_t* A, uint32_t NA, const uint32_t* B,
                   uint32_t NB) {
    uint32_t* const dividend = T;
    uint32_t* const divisor = dividend + NA + 2;
    uint32_t* const product = divisor + NB;

    // With the divisor's top bit set, an estimate from its two top words is at most a few short.
    const uint32_t shift = std::countl_zero(GxWordsLoadPair(B + NB - 2));
    const auto scale = [shift](uint32_t* words, uint32_t count) {
        GxWordsShiftLeftByWords(words, count, shift / kGxWordBits);
        GxWordsShiftLeftByBits(words, count, shift % kGxWordBits);
    };
    GxWordsCopy(divisor, B, NB);
    scale(divisor, NB);
    GxWordsCopy(dividend, A, NA);
    GxWordsFill(dividend + NA, 0, 2);
    scale(dividend, NA + 2);

    // The part of the dividend above each step is below the divisor, so every quotient fits two
    // words; the two zero words added on top ensure this for the first step. With NA = 6 and NB =
    // 2, top runs 6, 4, 2 and fills Q[4], Q[2] and Q[0] with their upper neighbours.
    for (uint32_t top = NA; top >= NB; top -= 2) {
        EstimateQuotient(Q + top - NB, dividend + top - 2, divisor + NB - 2);
        GxWordsCorrectQuotientEstimate(dividend + top - NB, product, Q + top - NB, divisor, NB);
    }

    // The remainder is scaled like the divisor. For a shift of 32 or more the copy also takes
    // dividend[NB], which the last correction left at 0.
    GxWordsCopy(R, dividend + shift / kGxWordBits, NB);
    GxWordsShiftRightByBits(R, NB, shift % kGxWordBits);
}
