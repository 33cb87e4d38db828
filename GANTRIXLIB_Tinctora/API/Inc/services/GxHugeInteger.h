#pragma once

#include "services/GxError.h"

#include <cstdint>
#include <memory>

class CGxRandomNumberGenerator;

/** A signed integer of any length up to 2^32 bits, held as a sign and a magnitude of 32-bit words. Zero is never
 *  negative. Bits, bytes and shifts are those of the magnitude, so it also serves as a growing set of bits.
 *
 *  The storage is a power of two of words, at least 2, and may begin with zeros; two words need no allocation. When
 *  memory runs out, an operation that answers whether it succeeded gives false and leaves the value, and any other
 *  throws `COutOfMemory`. A value is not locked: threads may share it only for reading. */
class CGxHugeInteger {
public:
    class CDivideByZero : public CGxError {
    public:
        CDivideByZero();
    };
    class COutOfMemory : public CGxError {
    public:
        COutOfMemory();
    };

    enum ESignedness : uint32_t { kUnsigned = 0, kTwosComplement = 1 };

    CGxHugeInteger() = default;
    explicit CGxHugeInteger(int32_t nValue);
    CGxHugeInteger(uint32_t nValue, uint32_t nMinimumWords);
    /// As `bDecode`; where that gives false, also for no bytes, this throws `COutOfMemory`.
    CGxHugeInteger(const uint8_t* pBytes, uint32_t nByteCount, ESignedness eSignedness);
    /// As `bRandomize`; 0 when the generator fails.
    CGxHugeInteger(CGxRandomNumberGenerator& generator, uint32_t nBitCount);
    /// A copy has as many words of storage as its source.
    CGxHugeInteger(const CGxHugeInteger& other);
    CGxHugeInteger(CGxHugeInteger&& other) noexcept { Swap(other); }
    CGxHugeInteger& operator=(const CGxHugeInteger& other);
    CGxHugeInteger& operator=(CGxHugeInteger&& other) noexcept;
    void Swap(CGxHugeInteger& other) noexcept;

    static const CGxHugeInteger& Zero();
    static const CGxHugeInteger& One();
    static const CGxHugeInteger& Two();
    static CGxHugeInteger Power2(uint32_t nExponent);

    // Storage. Every count of words is rounded by `nRoundUpWordCount`.

    /// The next power of two, at least 2.
    static uint32_t nRoundUpWordCount(uint32_t nWords);
    uint32_t nGetStoredWordCount() const { return mStoredWords; }
    /// The magnitude, least significant word first.
    const uint32_t* pnGetWords() const { return mHeapWords ? mHeapWords.get() : mOwnWords; }
    /// Leaves some value.
    bool bReallocate(uint32_t nWords);
    bool bReallocateZeroed(uint32_t nWords);
    /// Keeps the value, and never shrinks.
    bool bGrow(uint32_t nWords);

    // Queries.

    bool bIsZero() const { return nGetWordCount() == 0; }
    bool bIsNotZero() const { return !bIsZero(); }
    bool bIsNegative() const { return mNegative; }
    bool bIsOdd() const { return bGetBit(0); }
    /// 1 or -1.
    bool bIsUnit() const { return nGetBitCount() == 1; }
    bool bIsSquare() const;
    /// These three count up to the highest bit that is set.
    uint32_t nGetWordCount() const;
    uint32_t nGetByteCount() const;
    uint32_t nGetBitCount() const;
    /// These three give zeros beyond the storage. `nCount` is at most 32.
    bool bGetBit(uint32_t nIndex) const { return nGetBits(nIndex, 1) != 0; }
    uint8_t nGetByte(uint32_t nIndex) const;
    uint32_t nGetBits(uint32_t nFirst, uint32_t nCount) const;
    /// Whether `nToLong` gives the value.
    bool bFitsLong() const;
    /// The lowest 32 bits, in two's complement.
    int32_t nToLong() const;

    /// -1, 0 or 1.
    int32_t nCompare(const CGxHugeInteger& other) const;
    /// The same for the magnitudes.
    int32_t nComparePositive(const CGxHugeInteger& other) const;
    bool operator==(const CGxHugeInteger& other) const { return nCompare(other) == 0; }

    // Bits and bytes.

    bool bSetBit(uint32_t nIndex, bool bValue = true);
    bool bSetByte(uint32_t nIndex, uint8_t nValue);
    CGxHugeInteger& operator<<=(uint32_t nBits);
    /// Rounds toward zero.
    CGxHugeInteger& operator>>=(uint32_t nBits);

    /// The most significant byte comes first. False for no bytes.
    bool bDecode(const uint8_t* pBytes, uint32_t nByteCount, ESignedness eSignedness);
    /// Writes the lowest `nLength` bytes and answers `nLength`. Unsigned, a negative value gives its magnitude.
    uint32_t nEncode(uint8_t* pOutput, uint32_t nLength, ESignedness eSignedness) const;
    /// The fewest bytes that keep the value, at least 1.
    uint32_t nGetMinEncodedSize(ESignedness eSignedness) const;

    /// Draws whole bytes, and keeps the bits above `nBitCount`. False when the generator fails.
    bool bRandomize(CGxRandomNumberGenerator& generator, uint32_t nBitCount);
    /// Both ends included. False also when `max` is below `min`.
    bool bRandomize(CGxRandomNumberGenerator& generator, const CGxHugeInteger& min, const CGxHugeInteger& max);

    // Sums.

    void Negate();
    CGxHugeInteger AbsoluteValue() const;
    CGxHugeInteger operator-() const;
    CGxHugeInteger& operator++();
    CGxHugeInteger& operator--();
    CGxHugeInteger& operator+=(const CGxHugeInteger& other);
    CGxHugeInteger& operator-=(const CGxHugeInteger& other);
    CGxHugeInteger Plus(const CGxHugeInteger& other) const;
    CGxHugeInteger Minus(const CGxHugeInteger& other) const;
    /// |a| + |b| and |a| - |b|. The result may be an operand.
    static void PositiveAdd(CGxHugeInteger& sum, const CGxHugeInteger& a, const CGxHugeInteger& b);
    static void PositiveSubtract(CGxHugeInteger& difference, const CGxHugeInteger& a, const CGxHugeInteger& b);

    // Products and quotients. Results are other objects than the operands. A remainder is never negative and is below
    // the divisor's magnitude: -7 / 2 is -4, remainder 1. A divisor or modulus of 0 throws `CDivideByZero`.

    CGxHugeInteger Times(const CGxHugeInteger& other) const;
    CGxHugeInteger DividedBy(const CGxHugeInteger& divisor) const;
    CGxHugeInteger DividedBy(uint32_t nDivisor) const;
    CGxHugeInteger Modulo(const CGxHugeInteger& divisor) const;
    uint32_t nModulo(uint32_t nDivisor) const;
    static void Divide(CGxHugeInteger& remainder, CGxHugeInteger& quotient, const CGxHugeInteger& dividend,
                       const CGxHugeInteger& divisor);
    static void Divide(uint32_t& nRemainder, CGxHugeInteger& quotient, const CGxHugeInteger& dividend,
                       uint32_t nDivisor);
    static void DivideByPowerOf2(CGxHugeInteger& remainder, CGxHugeInteger& quotient, const CGxHugeInteger& dividend,
                                 uint32_t nExponent);
    /// These two work on the magnitudes.
    static void PositiveMultiply(CGxHugeInteger& product, const CGxHugeInteger& a, const CGxHugeInteger& b);
    static void PositiveDivide(CGxHugeInteger& remainder, CGxHugeInteger& quotient, const CGxHugeInteger& a,
                               const CGxHugeInteger& b);

    // Number theory.

    /// Not negative, except that it is `a` when `a` divides `b`, and `b` when `a` is 0.
    static CGxHugeInteger Gcd(const CGxHugeInteger& a, const CGxHugeInteger& b);
    /// The inverse from 1 to below the modulus. 0 when there is none, as for every negative modulus.
    CGxHugeInteger InverseMod(const CGxHugeInteger& modulus) const;
    uint32_t nInverseMod(uint32_t nModulus) const;
    /// Among the integers: a unit itself, else 0.
    CGxHugeInteger MultiplicativeInverse() const { return bIsUnit() ? *this : Zero(); }
    /// Rounded down; 0 for a negative value.
    CGxHugeInteger SquareRoot() const;

private:
    friend class CGxModularArithmetic;
    friend class CGxMontgomeryRepresentation;

    static constexpr uint32_t kFewestWords = 2;

    /// Turns the false of an allocation into `COutOfMemory`.
    static void Require(bool bAllocated);
    /// Zeroed words for a kernel to work in.
    static std::unique_ptr<uint32_t[]> AllocateTemporary(uint32_t nWords);

    uint32_t* pnWords() { return mHeapWords ? mHeapWords.get() : mOwnWords; }
    uint32_t nGetWord(uint32_t nIndex) const { return nIndex < mStoredWords ? pnGetWords()[nIndex] : 0; }
    /// The significant words, as many as the kernels for sums and for products take.
    uint32_t nGetEvenWordCount() const { return (nGetWordCount() + 1) & ~1u; }
    uint32_t nGetRoundedWordCount() const { return nRoundUpWordCount(nGetWordCount()); }
    void SetNegative(bool bNegative) { mNegative = bNegative && bIsNotZero(); }
    bool bSetBitsOfWord(uint32_t nWord, uint32_t nMask, uint32_t nBits);
    CGxHugeInteger& Add(const CGxHugeInteger& other, bool bOtherNegative);

    std::unique_ptr<uint32_t[]> mHeapWords;
    uint32_t mOwnWords[kFewestWords] = {};
    uint32_t mStoredWords = kFewestWords;
    bool mNegative = false;
};

inline CGxHugeInteger operator+(const CGxHugeInteger& a, const CGxHugeInteger& b) { return a.Plus(b); }
inline CGxHugeInteger operator-(const CGxHugeInteger& a, const CGxHugeInteger& b) { return a.Minus(b); }
inline CGxHugeInteger operator/(const CGxHugeInteger& a, const CGxHugeInteger& b) { return a.DividedBy(b); }
inline CGxHugeInteger operator%(const CGxHugeInteger& a, const CGxHugeInteger& b) { return a.Modulo(b); }
