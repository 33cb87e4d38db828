/*
 * Multiplies and divides big integers by working on the magnitudes and settling the signs
 * afterwards. Remainders lie from 0 to below the divisor's magnitude, so the quotient of a
 * negative dividend is adjusted to match. DividedBy and Modulo run Divide and keep one half of its
 * result, while nModulo finds a remainder without building a quotient.
 */
#include "services/GxHugeInteger.h"
#include "services/GxWords.h"

#include <algorithm>
#include <bit>
#include <numeric>

namespace {

/// Answers the remainder. The quotient may be null.
uint32_t DivideByWord(uint32_t* quotient, const uint32_t* words, uint32_t count, uint32_t divisor) {
    uint64_t rest = 0;
    // Long division from the top word down. The rest stays below the divisor, so each partial
    // quotient fits in 32 bits.
    while (count-- != 0) {
        rest = rest << kGxWordBits | words[count];
        if (quotient) quotient[count] = static_cast<uint32_t>(rest / divisor);
        rest %= divisor;
    }
    return static_cast<uint32_t>(rest);
}

// The divisor must not be 0. A power of two needs just the lowest word, which is read even if
// count is 0. For 3, 2^32 leaves 1, so the words {1, 1} leave 1 + 1 = 2.
uint32_t RemainderByWord(const uint32_t* words, uint32_t count, uint32_t divisor) {
    if (std::has_single_bit(divisor)) return words[0] & (divisor - 1);
    // For 3, 5 and the other divisors of 2^32 - 1 every word weighs the same.
    if (UINT32_MAX % divisor == 0) return std::accumulate(words, words + count, uint64_t{0}) % divisor;
    return DivideByWord(nullptr, words, count, divisor);
}

/// Turns the quotient of the magnitudes into that of a negative dividend, whose remainder counts from below.
void RoundQuotientDown(CGxHugeInteger& quotient, bool hasRemainder) {
    // For -7 by 3 the magnitudes give 2, which is negated to -2 and, because 1 is left over,
    // lowered to -3.
    quotient.Negate();
    if (hasRemainder) --quotient;
}

} // namespace

void CGxHugeInteger::PositiveMultiply(CGxHugeInteger& product, const CGxHugeInteger& a, const CGxHugeInteger& b) {
    const uint32_t aWords = a.nGetRoundedWordCount(), bWords = b.nGetRoundedWordCount();
    // The product is cleared before a and b are read, so it must be a different object from both.
    Require(product.bReallocateZeroed(aWords + bWords));
    GxWordsAsymmetricMultiply(product.pnWords(), AllocateTemporary(aWords + bWords).get(), a.pnGetWords(), aWords,
                              b.pnGetWords(), bWords);
}

CGxHugeInteger CGxHugeInteger::Times(const CGxHugeInteger& other) const {
    CGxHugeInteger product;
    PositiveMultiply(product, *this, other);
    product.SetNegative(mNegative != other.mNegative);
    return product;
}

void CGxHugeInteger::PositiveDivide(CGxHugeInteger& remainder, CGxHugeInteger& quotient, const CGxHugeInteger& a,
                                    const CGxHugeInteger& b) {
    if (b.bIsZero()) throw CDivideByZero();
    // Besides saving work, this keeps aWords from falling below bWords, where the quotient size
    // reckoned below could wrap.
    if (a.nComparePositive(b) < 0) {
        remainder = a.AbsoluteValue();
        quotient = Zero();
        return;
    }
    const uint32_t aWords = a.nGetEvenWordCount(), bWords = b.nGetEvenWordCount();
    // Both results are cleared before the operands are read, so neither may be the same object as
    // a or b.
    Require(remainder.bReallocateZeroed(bWords) && quotient.bReallocateZeroed(aWords - bWords + 2));
    GxWordsDivide(remainder.pnWords(), quotient.pnWords(), AllocateTemporary(aWords + 2 * bWords + 4).get(),
                  a.pnGetWords(), aWords, b.pnGetWords(), bWords);
}

void CGxHugeInteger::Divide(CGxHugeInteger& remainder, CGxHugeInteger& quotient, const CGxHugeInteger& dividend,
                            const CGxHugeInteger& divisor) {
    PositiveDivide(remainder, quotient, dividend, divisor);
    if (dividend.mNegative) {
        RoundQuotientDown(quotient, remainder.bIsNotZero());
        // -7 by 3 leaves 1 in magnitude, which becomes 3 - 1 = 2, and -3 * 3 + 2 is -7 again.
        if (remainder.bIsNotZero()) remainder = divisor.AbsoluteValue() - remainder;
    }
    // The remainder stays as it is for a negative divisor: 7 by -3 gives -2 and 1, and -7 by -3
    // gives 3 and 2.
    if (divisor.mNegative) quotient.Negate();
}

void CGxHugeInteger::Divide(uint32_t& nRemainder, CGxHugeInteger& quotient, const CGxHugeInteger& dividend,
                            uint32_t nDivisor) {
    if (nDivisor == 0) throw CDivideByZero();
    const uint32_t words = dividend.nGetWordCount();
    // For a power of two a mask and a shift replace the division: 13 by 4 leaves 13 & 3 = 1 and
    // gives 13 >> 2 = 3.
    if (std::has_single_bit(nDivisor)) {
        nRemainder = RemainderByWord(dividend.pnGetWords(), words, nDivisor);
        quotient = dividend.AbsoluteValue();
        quotient >>= std::countr_zero(nDivisor);
    } else {
        Require(quotient.bReallocateZeroed(words));
        nRemainder = DivideByWord(quotient.pnWords(), dividend.pnGetWords(), words, nDivisor);
    }
    if (!dividend.mNegative) return;
    RoundQuotientDown(quotient, nRemainder != 0);
    if (nRemainder != 0) nRemainder = nDivisor - nRemainder;
}

void CGxHugeInteger::DivideByPowerOf2(CGxHugeInteger& remainder, CGxHugeInteger& quotient,
                                      const CGxHugeInteger& dividend, uint32_t nExponent) {
    quotient = dividend.AbsoluteValue();
    quotient >>= nExponent;

    const uint32_t wholeWords = nExponent / kGxWordBits, bits = nExponent % kGxWordBits;
    // Takes no more words than the dividend has. An exponent of 37 wants 2 words, the second
    // masked to its low 5 bits.
    const uint32_t words = std::min(wholeWords + (bits != 0), dividend.nGetWordCount());
    Require(remainder.bReallocateZeroed(words));
    GxWordsCopy(remainder.pnWords(), dividend.pnGetWords(), words);
    // With a whole number of words there is no partial word, and words cannot exceed wholeWords,
    // so the mask is skipped.
    if (words > wholeWords) remainder.pnWords()[wholeWords] &= (1u << bits) - 1;

    if (!dividend.mNegative) return;
    RoundQuotientDown(quotient, remainder.bIsNotZero());
    // -5 by 2^2 starts from quotient 1 and remainder 1 and ends with -2 and 4 - 1 = 3.
    if (remainder.bIsNotZero()) remainder = Power2(nExponent) - remainder;
}

CGxHugeInteger CGxHugeInteger::DividedBy(const CGxHugeInteger& divisor) const {
    CGxHugeInteger remainder, quotient;
    Divide(remainder, quotient, *this, divisor);
    return quotient;
}

CGxHugeInteger CGxHugeInteger::DividedBy(uint32_t nDivisor) const {
    uint32_t remainder;
    CGxHugeInteger quotient;
    Divide(remainder, quotient, *this, nDivisor);
    return quotient;
}

CGxHugeInteger CGxHugeInteger::Modulo(const CGxHugeInteger& divisor) const {
    CGxHugeInteger remainder, quotient;
    Divide(remainder, quotient, *this, divisor);
    return remainder;
}

uint32_t CGxHugeInteger::nModulo(uint32_t nDivisor) const {
    // Must come first, because RemainderByWord itself takes a remainder by the divisor.
    if (nDivisor == 0) throw CDivideByZero();
    const uint32_t remainder = RemainderByWord(pnGetWords(), nGetWordCount(), nDivisor);
    return mNegative && remainder != 0 ? nDivisor - remainder : remainder;
}
