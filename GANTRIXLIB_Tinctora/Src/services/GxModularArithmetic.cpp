/*
 * Adds, subtracts, multiplies and halves residues of one modulus, and builds modular powers and
 * roots on that. Operands stored in as many words as the modulus are added and subtracted on raw
 * words into mResult; other lengths go through whole big integers into mSecondResult. Results are
 * mostly references to these two members, so a later call on the same object may overwrite an
 * earlier result. Operands must be reduced already, since sums and differences are corrected by
 * one modulus at most.
 */
#include "services/GxModularArithmetic.h"

#include "services/GxWords.h"

CGxModularArithmetic::CGxModularArithmetic(const CGxHugeInteger& modulus)
    : mModulus(modulus.AbsoluteValue()), mResult(0, nGetWords()) {}

const CGxHugeInteger& CGxModularArithmetic::Multiply(const CGxHugeInteger& a, const CGxHugeInteger& b) {
    return mSecondResult = ModularMultiplication(a, b, mModulus);
}

const CGxHugeInteger& CGxModularArithmetic::Square(const CGxHugeInteger& a) {
    return mSecondResult = ModularMultiplication(a, a, mModulus);
}

bool CGxModularArithmetic::bHaveModulusWords(const CGxHugeInteger& a, const CGxHugeInteger& b) const {
    return a.mStoredWords == nGetWords() && b.mStoredWords == nGetWords();
}

CGxHugeInteger& CGxModularArithmetic::AddWords(CGxHugeInteger& sum, const CGxHugeInteger& a,
                                               const CGxHugeInteger& b) const {
    uint32_t* const words = sum.pnWords();
    // A carry out of the top word also means that the sum exceeds the modulus; the borrow of the
    // subtraction then cancels it. With modulus 7, 5 + 4 gives 9 and then 2.
    if (GxWordsAdd(words, a.pnGetWords(), b.pnGetWords(), nGetWords()) || sum.nCompare(mModulus) >= 0)
        GxWordsSubtract(words, words, mModulus.pnGetWords(), nGetWords());
    return sum;
}

CGxHugeInteger& CGxModularArithmetic::SubtractWords(CGxHugeInteger& difference, const CGxHugeInteger& a,
                                                    const CGxHugeInteger& b) const {
    uint32_t* const words = difference.pnWords();
    // A borrow means that a was below b, and adding the modulus wraps back: with modulus 7, 2 - 5
    // ends as 4.
    if (GxWordsSubtract(words, a.pnGetWords(), b.pnGetWords(), nGetWords()))
        GxWordsAdd(words, words, mModulus.pnGetWords(), nGetWords());
    return difference;
}

CGxHugeInteger& CGxModularArithmetic::Accumulate(CGxHugeInteger& a, const CGxHugeInteger& b) const {
    if (bHaveModulusWords(a, b)) return AddWords(a, a, b);
    a += b;
    return a.nCompare(mModulus) >= 0 ? a -= mModulus : a;
}

CGxHugeInteger& CGxModularArithmetic::Reduce(CGxHugeInteger& a, const CGxHugeInteger& b) const {
    if (bHaveModulusWords(a, b)) return SubtractWords(a, a, b);
    a -= b;
    return a.bIsNegative() ? a += mModulus : a;
}

const CGxHugeInteger& CGxModularArithmetic::Add(const CGxHugeInteger& a, const CGxHugeInteger& b) {
    if (bHaveModulusWords(a, b)) return AddWords(mResult, a, b);
    CGxHugeInteger sum = a;
    return mSecondResult = std::move(Accumulate(sum, b));
}

const CGxHugeInteger& CGxModularArithmetic::Subtract(const CGxHugeInteger& a, const CGxHugeInteger& b) {
    if (bHaveModulusWords(a, b)) return SubtractWords(mResult, a, b);
    CGxHugeInteger difference = a;
    return mSecondResult = std::move(Reduce(difference, b));
}

const CGxHugeInteger& CGxModularArithmetic::AdditiveInverse(const CGxHugeInteger& a) {
    // The modulus minus zero would be the modulus itself, which is not a reduced value.
    if (a.bIsZero()) return a;
    CGxHugeInteger::PositiveSubtract(mResult, mModulus, a);
    return mResult;
}

const CGxHugeInteger& CGxModularArithmetic::Half(const CGxHugeInteger& a) {
    if (a.mStoredWords == nGetWords()) {
        GxWordsDivideByPower2Mod(mResult.pnWords(), a.pnGetWords(), 1, mModulus.pnGetWords(), nGetWords());
        return mResult;
    }
    // Adding an odd modulus makes an odd value even without changing its residue: with modulus 7,
    // 3 becomes 10 and its half is 5.
    mSecondResult = a.bIsOdd() ? a + mModulus : a;
    return mSecondResult >>= 1;
}

CGxHugeInteger ModularExponentiation(const CGxHugeInteger& x, const CGxHugeInteger& e, const CGxHugeInteger& m) {
    return CGxModularArithmetic(m).Exponentiate(x, e);
}

CGxHugeInteger ModularMultiplication(const CGxHugeInteger& x, const CGxHugeInteger& y, const CGxHugeInteger& m) {
    return x.Times(y) % m;
}

CGxHugeInteger ChineseRemainder(const CGxHugeInteger& xp, const CGxHugeInteger& p, const CGxHugeInteger& xq,
                                const CGxHugeInteger& q, const CGxHugeInteger& u) {
    // u must be the inverse of p modulo q. For p = 3, q = 5, u = 2, xp = 2 and xq = 3 this gives 3
    // * 2 + 2 = 8, which leaves 2 modulo 3 and 3 modulo 5.
    return p.Times(ModularMultiplication(u, xq - xp, q)) + xp;
}

CGxHugeInteger ModularRoot(const CGxHugeInteger& a, const CGxHugeInteger& dp, const CGxHugeInteger& dq,
                           const CGxHugeInteger& p, const CGxHugeInteger& q, const CGxHugeInteger& u) {
    return ChineseRemainder(ModularExponentiation(a % p, dp, p), p, ModularExponentiation(a % q, dq, q), q, u);
}

CGxHugeInteger ModularRoot(const CGxHugeInteger& a, const CGxHugeInteger& e, const CGxHugeInteger& p,
                           const CGxHugeInteger& q) {
    const CGxHugeInteger& one = CGxHugeInteger::One();
    // The inverses exist only if e shares no factor with p - 1 or q - 1.
    return ModularRoot(a, e.InverseMod(p - one), e.InverseMod(q - one), p, q, p.InverseMod(q));
}
