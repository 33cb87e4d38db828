/*
 * Copies, compares, adds, subtracts and shifts numbers held as arrays of 32-bit words, lowest word
 * first. Carries and borrows run upward from word 0, and the last one is handed back to the
 * caller, who decides where it goes. Addition and subtraction take two words per step and so need
 * an even count, while the other functions accept any count, zero included.
 */
#include "services/GxWords.h"

#include <algorithm>
#include <cstring>

void GxWordsCopy(uint32_t* to, const uint32_t* from, uint32_t n) {
    if (to != from && n != 0) std::memmove(to, from, n * sizeof(uint32_t));
}

void GxWordsFill(uint32_t* to, uint32_t value, uint32_t n) { std::fill_n(to, n, value); }

uint32_t GxWordsCountSignificant(const uint32_t* A, uint32_t n) {
    while (n != 0 && A[n - 1] == 0) --n;
    return n;
}

// Goes from the highest word down, since the first difference met there decides.
int GxWordsCompare(const uint32_t* A, const uint32_t* B, uint32_t n) {
    while (n-- != 0)
        if (A[n] != B[n]) return A[n] < B[n] ? -1 : 1;
    return 0;
}

uint32_t GxWordsAdd(uint32_t* C, const uint32_t* A, const uint32_t* B, uint32_t N) {
    bool carry = false;
    for (size_t i = 0; i < N; i += 2) {
        uint64_t sum;
        const bool first = __builtin_add_overflow(GxWordsLoadPair(A + i), GxWordsLoadPair(B + i), &sum);
        // At most one of the two additions overflows: if the first does, its sum is at most 2^64 -
        // 2 and has room for the carry. Both operands are loaded before the store, which is what
        // lets C be A or B.
        carry = first | __builtin_add_overflow(sum, uint64_t{carry}, &sum);
        GxWordsStorePair(C + i, sum);
    }
    return carry;
}

uint32_t GxWordsSubtract(uint32_t* C, const uint32_t* A, const uint32_t* B, uint32_t N) {
    bool borrow = false;
    for (size_t i = 0; i < N; i += 2) {
        uint64_t difference;
        const bool first = __builtin_sub_overflow(GxWordsLoadPair(A + i), GxWordsLoadPair(B + i), &difference);
        borrow = first | __builtin_sub_overflow(difference, uint64_t{borrow}, &difference);
        GxWordsStorePair(C + i, difference);
    }
    return borrow;
}

uint32_t GxWordsIncrement(uint32_t* A, uint32_t n, uint32_t amount) {
    // After the first word the amount is just the carry, so the loop ends once nothing is left to
    // carry. Adding 1 to {0xFFFFFFFF, 5} gives {0, 6} and answers 0.
    for (uint32_t i = 0; i < n && amount != 0; ++i) amount = __builtin_add_overflow(A[i], amount, &A[i]);
    return amount;
}

uint32_t GxWordsDecrement(uint32_t* A, uint32_t n, uint32_t amount) {
    for (uint32_t i = 0; i < n && amount != 0; ++i) amount = __builtin_sub_overflow(A[i], amount, &A[i]);
    return amount;
}

void GxWordsTwosComplement(uint32_t* A, uint32_t n) {
    // Uses -x = ~(x - 1). For zero the decrement wraps to all ones, which invert to zero again.
    GxWordsDecrement(A, n);
    for (uint32_t i = 0; i < n; ++i) A[i] = ~A[i];
}

void GxWordsShiftLeftByWords(uint32_t* R, uint32_t n, uint32_t k) {
    // Without this limit n - k would wrap for a shift longer than the array. With it, such a shift
    // leaves only zeros.
    k = std::min(k, n);
    GxWordsCopy(R + k, R, n - k);
    GxWordsFill(R, 0, k);
}

void GxWordsShiftRightByWords(uint32_t* R, uint32_t n, uint32_t k) {
    k = std::min(k, n);
    GxWordsCopy(R, R + k, n - k);
    GxWordsFill(R + n - k, 0, k);
}

uint32_t GxWordsShiftLeftByBits(uint32_t* R, uint32_t n, uint32_t bits) {
    uint32_t fromBelow = 0;
    for (uint32_t i = 0; i < n; ++i) {
        // The wide shift keeps the bits that leave the word, and a shift by 0 correctly passes 0
        // upward.
        const uint64_t shifted = uint64_t{R[i]} << bits;
        R[i] = static_cast<uint32_t>(shifted) | fromBelow;
        fromBelow = shifted >> kGxWordBits;
    }
    return fromBelow;
}

void GxWordsShiftRightByBits(uint32_t* R, uint32_t n, uint32_t bits) {
    if (n == 0) return;
    // R[i + 1] must still be unshifted when its low bits come down into R[i], hence the upward
    // order. The top word has no neighbour and is shifted alone.
    for (uint32_t i = 0; i + 1 < n; ++i) R[i] = static_cast<uint32_t>(GxWordsLoadPair(R + i) >> bits);
    R[n - 1] >>= bits;
}
