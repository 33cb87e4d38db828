/*
 * Multiplies residues without long division by keeping each value a as a * R modulo an odd
 * modulus, where R is 2 to the number of bits in the modulus's n words. A product is formed in the
 * first 2n words of mWorkspace and then reduced into mResult, which divides it by R. ConvertIn and
 * ConvertOut enter and leave this form. The reference to a product lasts until the next reduction,
 * but may be an operand of it, as operands are read before mResult is written.
 */
#include "services/GxMontgomeryRepresentation.h"

#include "services/GxWords.h"

CGxMontgomeryRepresentation::CGxMontgomeryRepresentation(const CGxHugeInteger& modulus)
    : CGxModularArithmetic(modulus),
      mInverse(0, nGetWords()),
      mWorkspace(CGxHugeInteger::AllocateTemporary(5 * nGetWords())) {
    // Only an odd number has an inverse modulo a power of two.
    if (!modulus.bIsOdd()) throw CGxHugeInteger::CDivideByZero();
    GxWordsInverseModPower2(mInverse.pnWords(), mWorkspace.get(), mModulus.pnGetWords(), nGetWords());
}

const CGxHugeInteger& CGxMontgomeryRepresentation::ReduceWorkspace(uint32_t nUsedWords) {
    const uint32_t n = nGetWords();
    // The reduction takes 2n words: with n = 4 and 3 used words, words 3 to 7 may still hold an
    // older product.
    GxWordsFill(&mWorkspace[nUsedWords], 0, 2 * n - nUsedWords);
    GxWordsMontgomeryReduce(mResult.pnWords(), &mWorkspace[2 * n], mWorkspace.get(), mModulus.pnGetWords(),
                            mInverse.pnGetWords(), n);
    return mResult;
}

const CGxHugeInteger& CGxMontgomeryRepresentation::ReduceValue(const CGxHugeInteger& a) {
    const uint32_t words = a.nGetWordCount();
    GxWordsCopy(mWorkspace.get(), a.pnGetWords(), words);
    return ReduceWorkspace(words);
}

CGxHugeInteger CGxMontgomeryRepresentation::ConvertIn(const CGxHugeInteger& a) const {
    CGxHugeInteger shifted = a;
    shifted <<= kGxWordBits * nGetWords();
    return shifted % mModulus;
}

CGxHugeInteger CGxMontgomeryRepresentation::ConvertOut(const CGxHugeInteger& a) { return ReduceValue(a); }

const CGxHugeInteger& CGxMontgomeryRepresentation::GetMultiplicativeIdentity() {
    // One in this form is R modulo the modulus, not 1.
    return mSecondResult = ConvertIn(CGxHugeInteger::One());
}

const CGxHugeInteger& CGxMontgomeryRepresentation::Multiply(const CGxHugeInteger& a, const CGxHugeInteger& b) {
    // The significant words, for an operand's storage may be longer than the modulus's.
    const uint32_t aWords = a.nGetRoundedWordCount(), bWords = b.nGetRoundedWordCount();
    GxWordsAsymmetricMultiply(mWorkspace.get(), &mWorkspace[2 * nGetWords()], a.pnGetWords(), aWords, b.pnGetWords(),
                              bWords);
    return ReduceWorkspace(aWords + bWords);
}

const CGxHugeInteger& CGxMontgomeryRepresentation::Square(const CGxHugeInteger& a) { return Multiply(a, a); }

void CGxMontgomeryRepresentation::SimultaneousExponentiate(CGxHugeInteger* results, const CGxHugeInteger& base,
                                                           const CGxHugeInteger* exponents, uint32_t nCount) {
    // Base and results stay in Montgomery form here, so nothing is converted.
    SimultaneousExponentiateGeneric(results, base, exponents, nCount);
}

const CGxHugeInteger& CGxMontgomeryRepresentation::MultiplicativeInverse(const CGxHugeInteger& a) {
    ReduceValue(a);
    const uint32_t n = nGetWords(), wanted = kGxWordBits * n;
    uint32_t* const result = mResult.pnWords();
    const uint32_t* const modulus = mModulus.pnGetWords();
    // This gives the inverse times 2^k, while the form needs it times 2^wanted. With one word and
    // k = 40, it is divided by 2^8.
    const uint32_t k = GxWordsAlmostInverse(result, mWorkspace.get(), result, n, modulus, n);
    if (k <= wanted)
        GxWordsMultiplyByPower2Mod(result, result, wanted - k, modulus, n);
    else
        GxWordsDivideByPower2Mod(result, result, k - wanted, modulus, n);
    return mResult;
}
