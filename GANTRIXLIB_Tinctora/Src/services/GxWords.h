#pragma once

#include <cstdint>

// The arithmetic under CGxHugeInteger, on arrays of 32-bit words with the least significant first. Nothing allocates:
// R is the result and T the caller's temporary array, with the sizes given in brackets. A result lies apart from the
// operands unless it says otherwise. A size n may be any, a size N is even, and for products and what builds on them N
// is a power of two of at least 2.

/// The arrays may overlap.
void GxWordsCopy(uint32_t* to, const uint32_t* from, uint32_t n);
void GxWordsFill(uint32_t* to, uint32_t value, uint32_t n);
/// The number of words up to the highest that is not 0.
uint32_t GxWordsCountSignificant(const uint32_t* A, uint32_t n);
/// -1, 0 or 1.
int GxWordsCompare(const uint32_t* A, const uint32_t* B, uint32_t n);

// These answer the carry or the borrow. C may be A or B.

uint32_t GxWordsAdd(uint32_t* C, const uint32_t* A, const uint32_t* B, uint32_t N);
uint32_t GxWordsSubtract(uint32_t* C, const uint32_t* A, const uint32_t* B, uint32_t N);
uint32_t GxWordsIncrement(uint32_t* A, uint32_t n, uint32_t amount = 1);
uint32_t GxWordsDecrement(uint32_t* A, uint32_t n, uint32_t amount = 1);
void GxWordsTwosComplement(uint32_t* A, uint32_t n);

void GxWordsShiftLeftByWords(uint32_t* R, uint32_t n, uint32_t k);
void GxWordsShiftRightByWords(uint32_t* R, uint32_t n, uint32_t k);
/// By fewer than 32 bits. Answers the bits that left the top.
uint32_t GxWordsShiftLeftByBits(uint32_t* R, uint32_t n, uint32_t bits);
/// By fewer than 32 bits.
void GxWordsShiftRightByBits(uint32_t* R, uint32_t n, uint32_t bits);

// Products.

/// R[n] = A × w. Answers the word above R.
uint32_t GxWordsMultiplyByWord(uint32_t* R, const uint32_t* A, uint32_t w, uint32_t n);

void GxWordsMultiply2(uint32_t* R, const uint32_t* A, const uint32_t* B);
void GxWordsMultiply4(uint32_t* R, const uint32_t* A, const uint32_t* B);
void GxWordsMultiply8(uint32_t* R, const uint32_t* A, const uint32_t* B);
void GxWordsSquare2(uint32_t* R, const uint32_t* A);
void GxWordsSquare4(uint32_t* R, const uint32_t* A);
void GxWordsMultiplyBottom2(uint32_t* R, const uint32_t* A, const uint32_t* B);
void GxWordsMultiplyBottom4(uint32_t* R, const uint32_t* A, const uint32_t* B);
void GxWordsMultiplyBottom8(uint32_t* R, const uint32_t* A, const uint32_t* B);

/// R[2N] = A × B, with T[2N].
void GxWordsMultiply(uint32_t* R, uint32_t* T, const uint32_t* A, const uint32_t* B, uint32_t N);
/// R[2N] = A², with T[2N].
void GxWordsSquare(uint32_t* R, uint32_t* T, const uint32_t* A, uint32_t N);
/// R[NA + NB] = A × B, with T[NA + NB]. One array given twice is squared.
void GxWordsAsymmetricMultiply(uint32_t* R, uint32_t* T, const uint32_t* A, uint32_t NA, const uint32_t* B,
                               uint32_t NB);
/// R[N] = the lower half of A × B, with T[N].
void GxWordsMultiplyBottom(uint32_t* R, uint32_t* T, const uint32_t* A, const uint32_t* B, uint32_t N);
/// R[N] = the upper half of A × B, whose lower half is L[N], with T[2N].
void GxWordsMultiplyTop(uint32_t* R, uint32_t* T, const uint32_t* L, const uint32_t* A, const uint32_t* B, uint32_t N);

// Quotients.

/// Answers A[3] / (B1, B0), which must fit a word, and leaves the remainder in A.
uint32_t GxWordsDivideThreeByTwo(uint32_t* A, uint32_t B0, uint32_t B1);
/// Q[2] is R[N + 2] / B[N] or a little less. Makes it exact and leaves the remainder in R, with T[N + 2].
void GxWordsCorrectQuotientEstimate(uint32_t* R, uint32_t* T, uint32_t* Q, const uint32_t* B, uint32_t N);
/// Q[NA - NB + 2] = A / B and R[NB] = A mod B, with T[NA + 2 NB + 4]. NB is at most NA, and one of B's two top words is
/// not 0.
void GxWordsDivide(uint32_t* R, uint32_t* Q, uint32_t* T, const uint32_t* A, uint32_t NA, const uint32_t* B,
                   uint32_t NB);

// Modulo an odd M[N].

/// R[N] = 1 / A modulo 2^(32 N) for an odd A, with T[2N].
void GxWordsInverseModPower2(uint32_t* R, uint32_t* T, const uint32_t* A, uint32_t N);
/// R[N] = 2^k / A modulo M, with T[4N]. Answers k. Without an inverse R and k are 0. NA is at most N; R may be A.
uint32_t GxWordsAlmostInverse(uint32_t* R, uint32_t* T, const uint32_t* A, uint32_t NA, const uint32_t* M, uint32_t N);
/// R[N] = A / 2^k modulo M, for A below M. R may be A.
void GxWordsDivideByPower2Mod(uint32_t* R, const uint32_t* A, uint32_t k, const uint32_t* M, uint32_t N);
/// R[N] = A × 2^k modulo M, for A below M, which may be even. R may be A.
void GxWordsMultiplyByPower2Mod(uint32_t* R, const uint32_t* A, uint32_t k, const uint32_t* M, uint32_t N);
/// R[N] = X[2N] / 2^(32 N) modulo M, with T[3N]. X is below M × 2^(32 N), and U[N] = 1 / M modulo 2^(32 N).
void GxWordsMontgomeryReduce(uint32_t* R, uint32_t* T, const uint32_t* X, const uint32_t* M, const uint32_t* U,
                             uint32_t N);
/// R[N] = X[2N] / 2^(16 N) modulo M, not always below M, with T[2N]. U[N / 2] = 1 / M modulo 2^(16 N),
/// V[N] = 2^(48 N) modulo M, and N is at least 4.
void GxWordsHalfMontgomeryReduce(uint32_t* R, uint32_t* T, const uint32_t* X, const uint32_t* M, const uint32_t* U,
                                 const uint32_t* V, uint32_t N);

constexpr uint32_t kGxWordBits = 32;

/// Two words as one number, and back.
inline uint64_t GxWordsLoadPair(const uint32_t* A) { return uint64_t{A[1]} << kGxWordBits | A[0]; }
inline void GxWordsStorePair(uint32_t* A, uint64_t value) {
    A[0] = static_cast<uint32_t>(value);
    A[1] = static_cast<uint32_t>(value >> kGxWordBits);
}
