#pragma once

#include "services/GxHugeInteger.h"

/** Arithmetic modulo a fixed, positive modulus. Operands are reduced: from 0 to below the modulus.
 *
 *  A reference that an operation answers lasts until the next operation of the object, of which it may be an operand.
 *  So one thread uses an object at a time. */
class CGxModularArithmetic {
public:
    explicit CGxModularArithmetic(const CGxHugeInteger& modulus);
    virtual ~CGxModularArithmetic() = default;

    virtual bool bIsMontgomeryRepresentation() const { return false; }
    /// From any integer to the form in which this object holds its values, and back.
    virtual CGxHugeInteger ConvertIn(const CGxHugeInteger& a) const { return a % mModulus; }
    virtual CGxHugeInteger ConvertOut(const CGxHugeInteger& a) { return a; }
    virtual const CGxHugeInteger& GetMultiplicativeIdentity() { return CGxHugeInteger::One(); }
    virtual const CGxHugeInteger& Multiply(const CGxHugeInteger& a, const CGxHugeInteger& b);
    virtual const CGxHugeInteger& Square(const CGxHugeInteger& a);
    /// Exponents count by their magnitude, here and in the next two.
    virtual CGxHugeInteger Exponentiate(const CGxHugeInteger& base, const CGxHugeInteger& exponent);
    /// Raises one base to `nCount` exponents, which share its squarings. An odd modulus goes through Montgomery form.
    virtual void SimultaneousExponentiate(CGxHugeInteger* results, const CGxHugeInteger& base,
                                          const CGxHugeInteger* exponents, uint32_t nCount);
    /// The same with this object's own identity, product and square.
    virtual void SimultaneousExponentiateGeneric(CGxHugeInteger* results, const CGxHugeInteger& base,
                                                 const CGxHugeInteger* exponents, uint32_t nCount);

    const CGxHugeInteger& Add(const CGxHugeInteger& a, const CGxHugeInteger& b);
    const CGxHugeInteger& Subtract(const CGxHugeInteger& a, const CGxHugeInteger& b);
    /// The sum and the difference in place.
    CGxHugeInteger& Accumulate(CGxHugeInteger& a, const CGxHugeInteger& b) const;
    CGxHugeInteger& Reduce(CGxHugeInteger& a, const CGxHugeInteger& b) const;
    const CGxHugeInteger& AdditiveInverse(const CGxHugeInteger& a);
    /// For an odd modulus.
    const CGxHugeInteger& Half(const CGxHugeInteger& a);

protected:
    uint32_t nGetWords() const { return mModulus.nGetStoredWordCount(); }

    const CGxHugeInteger mModulus;
    /// Always has as many words as the modulus, for the kernels to write to.
    CGxHugeInteger mResult;
    CGxHugeInteger mSecondResult;

private:
    bool bHaveModulusWords(const CGxHugeInteger& a, const CGxHugeInteger& b) const;
    CGxHugeInteger& AddWords(CGxHugeInteger& sum, const CGxHugeInteger& a, const CGxHugeInteger& b) const;
    CGxHugeInteger& SubtractWords(CGxHugeInteger& difference, const CGxHugeInteger& a, const CGxHugeInteger& b) const;
};

/// x^e modulo m.
CGxHugeInteger ModularExponentiation(const CGxHugeInteger& x, const CGxHugeInteger& e, const CGxHugeInteger& m);
CGxHugeInteger ModularMultiplication(const CGxHugeInteger& x, const CGxHugeInteger& y, const CGxHugeInteger& m);
/// The number below p q that is xp modulo p and xq modulo q. u is the inverse of p modulo q.
CGxHugeInteger ChineseRemainder(const CGxHugeInteger& xp, const CGxHugeInteger& p, const CGxHugeInteger& xq,
                                const CGxHugeInteger& q, const CGxHugeInteger& u);
/// The e-th root of a modulo the product of two primes.
CGxHugeInteger ModularRoot(const CGxHugeInteger& a, const CGxHugeInteger& e, const CGxHugeInteger& p,
                           const CGxHugeInteger& q);
/// The same from the inverses of e modulo p - 1 and q - 1, and of p modulo q.
CGxHugeInteger ModularRoot(const CGxHugeInteger& a, const CGxHugeInteger& dp, const CGxHugeInteger& dq,
                           const CGxHugeInteger& p, const CGxHugeInteger& q, const CGxHugeInteger& u);
