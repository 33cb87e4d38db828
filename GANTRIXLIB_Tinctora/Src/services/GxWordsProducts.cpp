#include "services/GxWords.h"

// X0 and X1 are the lower and the upper half of X.

namespace {

constexpr uint32_t kLargestUnrolled = 8;

/// The lowest `kColumns` words of a product, each the sum of one column of word products. A square has every product
/// of two different words twice.
template <int N, int kColumns, bool kSquare = false>
void SumColumns(uint32_t* __restrict R, const uint32_t* A, const uint32_t* B) {
    __uint128_t sum = 0;
#pragma GCC unroll 16
    for (int column = 0; column < kColumns; ++column) {
#pragma GCC unroll 8
        for (int a = 0; a < N; ++a) {
            const int b = column - a;
            if (b < (kSquare ? a : 0) || b >= N) continue;
            const uint64_t product = uint64_t{A[a]} * B[b];
            sum += product;
            if (kSquare && a != b) sum += product;
        }
        R[column] = static_cast<uint32_t>(sum);
        sum >>= kGxWordBits;
    }
}

/// R = |A - B|. True when B is the larger.
bool SubtractSmallerFromLarger(uint32_t* R, const uint32_t* A, const uint32_t* B, uint32_t N) {
    const bool negative = GxWordsCompare(A, B, N) < 0;
    GxWordsSubtract(R, negative ? B : A, negative ? A : B, N);
    return negative;
}

/// T[N] = |(A1 - A0) (B0 - B1)|, true when that product is negative. With A0 B0 and A1 B1 it sums to the middle term
/// of A × B, which saves one product in four. Overwrites S[N] and the N words behind the result.
bool MultiplyDifferences(uint32_t* T, uint32_t* S, const uint32_t* A, const uint32_t* B, uint32_t N) {
    const uint32_t half = N / 2;
    const bool negativeA = SubtractSmallerFromLarger(S, A + half, A, half);
    const bool negativeB = SubtractSmallerFromLarger(S + half, B, B + half, half);
    GxWordsMultiply(T, T + N, S, S + half, half);
    return negativeA != negativeB;
}

} // namespace

uint32_t GxWordsMultiplyByWord(uint32_t* R, const uint32_t* A, uint32_t w, uint32_t n) {
    uint64_t sum = 0;
    for (uint32_t i = 0; i < n; ++i) {
        sum += uint64_t{A[i]} * w;
        R[i] = static_cast<uint32_t>(sum);
        sum >>= kGxWordBits;
    }
    return static_cast<uint32_t>(sum);
}

void GxWordsMultiply2(uint32_t* R, const uint32_t* A, const uint32_t* B) { SumColumns<2, 4>(R, A, B); }
void GxWordsMultiply4(uint32_t* R, const uint32_t* A, const uint32_t* B) { SumColumns<4, 8>(R, A, B); }
void GxWordsMultiply8(uint32_t* R, const uint32_t* A, const uint32_t* B) { SumColumns<8, 16>(R, A, B); }
void GxWordsSquare2(uint32_t* R, const uint32_t* A) { SumColumns<2, 4, true>(R, A, A); }
void GxWordsSquare4(uint32_t* R, const uint32_t* A) { SumColumns<4, 8, true>(R, A, A); }
void GxWordsMultiplyBottom2(uint32_t* R, const uint32_t* A, const uint32_t* B) { SumColumns<2, 2>(R, A, B); }
void GxWordsMultiplyBottom4(uint32_t* R, const uint32_t* A, const uint32_t* B) { SumColumns<4, 4>(R, A, B); }
void GxWordsMultiplyBottom8(uint32_t* R, const uint32_t* A, const uint32_t* B) { SumColumns<8, 8>(R, A, B); }

void GxWordsMultiply(uint32_t* R, uint32_t* T, const uint32_t* A, const uint32_t* B, uint32_t N) {
    if (N == 8) return GxWordsMultiply8(R, A, B);
    if (N == 4) return GxWordsMultiply4(R, A, B);
    if (N == 2) return GxWordsMultiply2(R, A, B);

    const uint32_t half = N / 2;
    const bool negative = MultiplyDifferences(T, R, A, B, N);
    GxWordsMultiply(R, T + N, A, B, half);
    GxWordsMultiply(R + N, T + N, A + half, B + half, half);
    // The middle term is never negative, so a borrow here is made good by the next carry.
    uint32_t carry = negative ? -GxWordsSubtract(T, R, T, N) : GxWordsAdd(T, R, T, N);
    carry += GxWordsAdd(T, T, R + N, N);
    carry += GxWordsAdd(R + half, R + half, T, N);
    GxWordsIncrement(R + N + half, half, carry);
}

void GxWordsSquare(uint32_t* R, uint32_t* T, const uint32_t* A, uint32_t N) {
    if (N == 8) return SumColumns<8, 16, true>(R, A, A);
    if (N == 4) return GxWordsSquare4(R, A);
    if (N == 2) return GxWordsSquare2(R, A);

    const uint32_t half = N / 2;
    GxWordsSquare(R, T, A, half);
    GxWordsSquare(R + N, T, A + half, half);
    GxWordsMultiply(T, T + N, A, A + half, half);
    uint32_t carry = GxWordsAdd(R + half, R + half, T, N);
    carry += GxWordsAdd(R + half, R + half, T, N);
    GxWordsIncrement(R + N + half, half, carry);
}

void GxWordsAsymmetricMultiply(uint32_t* R, uint32_t* T, const uint32_t* A, uint32_t NA, const uint32_t* B,
                               uint32_t NB) {
    if (NA == NB) return A == B ? GxWordsSquare(R, T, A, NA) : GxWordsMultiply(R, T, A, B, NA);
    if (NA > NB) return GxWordsAsymmetricMultiply(R, T, B, NB, A, NA);
    if (NA == 2 && A[1] == 0) return GxWordsStorePair(R + NB, GxWordsMultiplyByWord(R, B, A[0], NB));

    // B in pieces of A's size. Each product overlaps the upper half of the one before.
    uint32_t* const overlap = T + 2 * NA;
    GxWordsMultiply(R, T, A, B, NA);
    for (uint32_t i = NA; i < NB; i += NA) {
        GxWordsCopy(overlap, R + i, NA);
        GxWordsMultiply(R + i, T, A, B + i, NA);
        GxWordsIncrement(R + i + NA, NA, GxWordsAdd(R + i, R + i, overlap, NA));
    }
}

void GxWordsMultiplyBottom(uint32_t* R, uint32_t* T, const uint32_t* A, const uint32_t* B, uint32_t N) {
    if (N == 8) return GxWordsMultiplyBottom8(R, A, B);
    if (N == 4) return GxWordsMultiplyBottom4(R, A, B);
    if (N == 2) return GxWordsMultiplyBottom2(R, A, B);

    const uint32_t half = N / 2;
    GxWordsMultiply(R, T, A, B, half);
    GxWordsMultiplyBottom(T, T + half, A + half, B, half);
    GxWordsAdd(R + half, R + half, T, half);
    GxWordsMultiplyBottom(T, T + half, A, B + half, half);
    GxWordsAdd(R + half, R + half, T, half);
}

void GxWordsMultiplyTop(uint32_t* R, uint32_t* T, const uint32_t* L, const uint32_t* A, const uint32_t* B, uint32_t N) {
    if (N <= kLargestUnrolled) {
        GxWordsMultiply(T, nullptr, A, B, N);
        return GxWordsCopy(R, T + N, N);
    }

    const uint32_t half = N / 2;
    uint32_t* const D = T;     // (A1 - A0) (B0 - B1), in two's complement
    uint32_t* const H = T + N; // A1 B1
    uint32_t carry = 0;
    if (MultiplyDifferences(D, R, A, B, N) && GxWordsCountSignificant(D, N) != 0) {
        GxWordsTwosComplement(D, N);
        --carry;
    }
    GxWordsMultiply(H, R, A + half, B + half, half);

    // A0 B0 need not be multiplied. Its lower half is L0, and its upper half X follows from L1 = X + L0 + H0 + D0,
    // together with what that sum carried upward. The result is X + H0 + D1 + H1 + that carry, with H1 above.
    uint32_t fromBelow = GxWordsSubtract(R, L + half, L, half);
    fromBelow += GxWordsSubtract(R, R, D, half);
    const uint32_t wrapped = GxWordsCompare(R, H, half) < 0; // X + H0 was too large for R0
    carry += wrapped + GxWordsIncrement(R, half, fromBelow + wrapped);
    carry += GxWordsAdd(R, R, D + half, half);
    carry += GxWordsAdd(R, R, H + half, half);
    GxWordsCopy(R + half, H + half, half);
    GxWordsIncrement(R + half, half, carry);
}
