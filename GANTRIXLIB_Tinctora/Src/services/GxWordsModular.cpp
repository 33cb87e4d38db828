#include "services/GxWords.h"

#include <bit>
#include <utility>

// X0 and X1 are the lower and the upper half of an X[N]; an X[2N] has the quarters X0 to X3.

void GxWordsInverseModPower2(uint32_t* R, uint32_t* T, const uint32_t* A, uint32_t N) {
    // Newton's step r (2 - r a) doubles the number of right bits. An odd number is its own inverse modulo 8.
    if (N == 2) {
        const uint64_t a = GxWordsLoadPair(A);
        uint64_t r = a;
        for (uint32_t rightBits = 3; rightBits < 2 * kGxWordBits; rightBits *= 2) r *= 2 - r * a;
        return GxWordsStorePair(R, r);
    }

    const uint32_t half = N / 2;
    GxWordsInverseModPower2(R, T, A, half);
    GxWordsFill(T, 0, half);
    T[0] = 1; // the lower half of R0 A0
    GxWordsMultiplyTop(R + half, T + half, T, R, A, half);
    GxWordsMultiplyBottom(T, T + half, R, A + half, half);
    GxWordsAdd(T, T, R + half, half);
    GxWordsTwosComplement(T, half);
    GxWordsMultiplyBottom(R + half, T + half, R, T, half);
}

uint32_t GxWordsAlmostInverse(uint32_t* R, uint32_t* T, const uint32_t* A, uint32_t NA, const uint32_t* M, uint32_t N) {
    // The binary greatest common divisor of f and g. Throughout, b A = ±f 2^k modulo M, and f c + g b = M, which keeps
    // b and c within N words.
    uint32_t *b = T, *c = T + N, *f = T + 2 * N, *g = T + 3 * N;
    GxWordsFill(T, 0, 3 * N);
    b[0] = 1;
    GxWordsCopy(f, A, NA);
    GxWordsCopy(g, M, N);
    bool negative = false;

    for (uint32_t k = 0; GxWordsCountSignificant(f, N) != 0;) {
        for (; f[0] == 0; k += kGxWordBits) {
            GxWordsShiftRightByWords(f, N, 1);
            GxWordsShiftLeftByWords(c, N, 1);
        }
        const uint32_t zeros = std::countr_zero(f[0]);
        GxWordsShiftRightByBits(f, N, zeros);
        GxWordsShiftLeftByBits(c, N, zeros);
        k += zeros;

        if (f[0] == 1 && GxWordsCountSignificant(f, N) == 1) {
            if (negative) GxWordsSubtract(b, M, b, N);
            GxWordsCopy(R, b, N);
            return k;
        }
        if (GxWordsCompare(f, g, N) < 0) {
            std::swap(f, g);
            std::swap(b, c);
            negative = !negative;
        }
        GxWordsSubtract(f, f, g, N);
        GxWordsAdd(b, b, c, N);
    }
    GxWordsFill(R, 0, N);
    return 0;
}

void GxWordsDivideByPower2Mod(uint32_t* R, const uint32_t* A, uint32_t k, const uint32_t* M, uint32_t N) {
    GxWordsCopy(R, A, N);
    while (k-- != 0) {
        const uint32_t carry = R[0] % 2 != 0 ? GxWordsAdd(R, R, M, N) : 0;
        GxWordsShiftRightByBits(R, N, 1);
        R[N - 1] |= carry << (kGxWordBits - 1);
    }
}

void GxWordsMultiplyByPower2Mod(uint32_t* R, const uint32_t* A, uint32_t k, const uint32_t* M, uint32_t N) {
    GxWordsCopy(R, A, N);
    while (k-- != 0)
        if (GxWordsShiftLeftByBits(R, N, 1) || GxWordsCompare(R, M, N) >= 0) GxWordsSubtract(R, R, M, N);
}

void GxWordsMontgomeryReduce(uint32_t* R, uint32_t* T, const uint32_t* X, const uint32_t* M, const uint32_t* U,
                             uint32_t N) {
    // Subtracts the multiple of M that has the same lower half as X.
    GxWordsMultiplyBottom(R, T, X, U, N);
    GxWordsMultiplyTop(T, T + N, X, R, M, N);
    if (GxWordsSubtract(R, X + N, T, N)) GxWordsAdd(R, R, M, N);
}

void GxWordsHalfMontgomeryReduce(uint32_t* R, uint32_t* T, const uint32_t* X, const uint32_t* M, const uint32_t* U,
                                 const uint32_t* V, uint32_t N) {
    // V X3 stands in for the top quarter of X. From that sum goes the multiple of M that has the same lowest quarter.
    const uint32_t half = N / 2;
    uint32_t *const T0 = T, *const T1 = T + half, *const T2 = T + N, *const T3 = T + N + half;
    const uint32_t *const X2 = X + N, *const X3 = X + N + half;

    GxWordsMultiply(T0, T2, V, X3, half);
    int32_t middleCarry = GxWordsAdd(T0, T0, X, N);
    GxWordsMultiplyBottom(T3, T2, T0, U, half);
    GxWordsMultiplyTop(T2, R, T0, T3, M, half);
    middleCarry -= GxWordsSubtract(T2, T1, T2, half);
    GxWordsMultiply(T0, R, T3, M + half, half);
    middleCarry -= GxWordsSubtract(T0, T2, T0, half);
    int32_t topCarry = -GxWordsSubtract(T1, X2, T1, half);
    GxWordsMultiply(R, T2, V + half, X3, half);
    topCarry += GxWordsAdd(R, R, T, N);

    if (middleCarry > 0) topCarry += GxWordsIncrement(R + half, half, middleCarry);
    if (middleCarry < 0) topCarry -= GxWordsDecrement(R + half, half, -middleCarry);
    if (topCarry > 0) GxWordsSubtract(R, R, M, N);
    if (topCarry < 0) GxWordsAdd(R, R, M, N);
}
