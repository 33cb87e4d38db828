#pragma once

#include "services/GxModularArithmetic.h"

/** Modular arithmetic that holds x as x × 2^(32 n), where n is the modulus's stored word count. Products then need no
 *  division and allocate nothing. Operands come from `ConvertIn` or from the other operations. */
class CGxMontgomeryRepresentation : public CGxModularArithmetic {
public:
    /// Throws `CGxHugeInteger::CDivideByZero` for an even modulus, modulo which nothing can be divided by two.
    explicit CGxMontgomeryRepresentation(const CGxHugeInteger& modulus);

    bool bIsMontgomeryRepresentation() const override { return true; }
    CGxHugeInteger ConvertIn(const CGxHugeInteger& a) const override;
    CGxHugeInteger ConvertOut(const CGxHugeInteger& a) override;
    const CGxHugeInteger& GetMultiplicativeIdentity() override;
    const CGxHugeInteger& Multiply(const CGxHugeInteger& a, const CGxHugeInteger& b) override;
    const CGxHugeInteger& Square(const CGxHugeInteger& a) override;
    void SimultaneousExponentiate(CGxHugeInteger* results, const CGxHugeInteger& base, const CGxHugeInteger* exponents,
                                  uint32_t nCount) override;
    /// 0 when there is none.
    virtual const CGxHugeInteger& MultiplicativeInverse(const CGxHugeInteger& a);

private:
    const CGxHugeInteger& ReduceWorkspace(uint32_t nUsedWords);
    const CGxHugeInteger& ReduceValue(const CGxHugeInteger& a);

    /// The inverse of the modulus modulo 2^(32 n).
    CGxHugeInteger mInverse;
    /// 2n words for a product, and 3n for the kernels.
    std::unique_ptr<uint32_t[]> mWorkspace;
};
