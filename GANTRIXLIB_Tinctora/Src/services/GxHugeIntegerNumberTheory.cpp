/*
 * Computes greatest common divisors, modular inverses and integer square roots from the division
 * and product methods. InverseMod hands odd moduli to the word routines and turns even ones into
 * an odd case by swapping value and modulus.
 */
#include "services/GxHugeInteger.h"
#include "services/GxWords.h"

#include <utility>

CGxHugeInteger CGxHugeInteger::Gcd(const CGxHugeInteger& a, const CGxHugeInteger& b) {
    CGxHugeInteger dividend = b, divisor = a;
    while (divisor.bIsNotZero()) {
        dividend = dividend % divisor;
        dividend.Swap(divisor);
    }
    return dividend;
}

CGxHugeInteger CGxHugeInteger::InverseMod(const CGxHugeInteger& modulus) const {
    if (modulus.mNegative) return Zero();
    const CGxHugeInteger value = Modulo(modulus);

    if (modulus.bIsOdd()) {
        const uint32_t words = modulus.nGetEvenWordCount();
        CGxHugeInteger inverse(0, modulus.mStoredWords);
        const uint32_t k = GxWordsAlmostInverse(inverse.pnWords(), AllocateTemporary(4 * words).get(),
                                                value.pnGetWords(), value.nGetWordCount(), modulus.pnGetWords(), words);
        // The result so far still carries a factor of 2^k, which this step takes off modulo the
        // modulus.
        GxWordsDivideByPower2Mod(inverse.pnWords(), inverse.pnWords(), k, modulus.pnGetWords(), words);
        return inverse;
    }

    // Only an odd value has an inverse then, and it can serve as the modulus in turn.
    if (!value.bIsOdd()) return Zero();
    if (value == One()) return One();
    const CGxHugeInteger reverse = modulus.InverseMod(value);
    // For 3 modulo 8, the reverse inverse of 8 modulo 3 is 2, and (8 * (3 - 2) + 1) / 3 = 3.
    return reverse.bIsZero() ? Zero() : (modulus.Times(value - reverse) + One()) / value;
}

uint32_t CGxHugeInteger::nInverseMod(uint32_t nModulus) const {
    // Euclid's algorithm. Each remainder is its factor times the value, modulo the modulus.
    int64_t remainder = nModulus, next = nModulo(nModulus);
    int64_t factor = 0, nextFactor = 1;
    while (next != 0) {
        const int64_t quotient = remainder / next;
        remainder = std::exchange(next, remainder - quotient * next);
        factor = std::exchange(nextFactor, factor - quotient * nextFactor);
    }
    // A last remainder other than 1 means a common divisor, answered with 0. For 3 modulo 7 the
    // factor ends at -2, which becomes 5.
    return remainder == 1 ? static_cast<uint32_t>(factor < 0 ? factor + nModulus : factor) : 0;
}

CGxHugeInteger CGxHugeInteger::SquareRoot() const {
    if (mNegative || bIsZero()) return Zero();
    // Newton's steps fall from any start above the root until they reach it.
    CGxHugeInteger root, next = Power2((nGetBitCount() + 1) / 2);
    do {
        root.Swap(next);
        next = root + DividedBy(root);
        next >>= 1;
    } while (next.nCompare(root) < 0);
    return root;
}

bool CGxHugeInteger::bIsSquare() const {
    const CGxHugeInteger root = SquareRoot();
    return root.Times(root) == *this;
}
