/*
 * Stores integers of arbitrary size as a sign and a magnitude in 32-bit words, lowest word first.
 * The number of stored words is a power of two; the smallest size lies in the object itself,
 * larger ones on the heap. Signed addition and subtraction both go through Add, which picks
 * PositiveAdd or PositiveSubtract for the magnitudes and then sets the sign. The allocating
 * helpers return false on failure, and Require turns that into an exception.
 */
#include "services/GxHugeInteger.h"

#include "services/GxWords.h"

#include <algorithm>
#include <bit>
#include <new>

namespace {

/// As many as a bit index of 32 bits reaches.
constexpr uint32_t kMostWords = 1u << 27;

std::unique_ptr<uint32_t[]> AllocateZeroed(uint32_t words) {
    return std::unique_ptr<uint32_t[]>(new (std::nothrow) uint32_t[words]());
}

} // namespace

CGxHugeInteger::CDivideByZero::CDivideByZero() : CGxError("CGxHugeInteger: division by zero.", kError) {}

CGxHugeInteger::COutOfMemory::COutOfMemory() : CGxError("CGxHugeInteger: out of memory.", kError) {}

CGxHugeInteger::CGxHugeInteger(int32_t nValue) : mNegative(nValue < 0) {
    // Negated as an unsigned number, so that the lowest int32_t becomes 2147483648 without
    // overflow.
    mOwnWords[0] = mNegative ? -static_cast<uint32_t>(nValue) : nValue;
}

CGxHugeInteger::CGxHugeInteger(uint32_t nValue, uint32_t nMinimumWords) {
    Require(bReallocateZeroed(nMinimumWords));
    pnWords()[0] = nValue;
}

CGxHugeInteger::CGxHugeInteger(const CGxHugeInteger& other) { *this = other; }

CGxHugeInteger& CGxHugeInteger::operator=(const CGxHugeInteger& other) {
    // Throws before anything has changed. When a number is assigned to itself the sizes agree, so
    // its words stay in place.
    Require(bReallocate(other.mStoredWords));
    GxWordsCopy(pnWords(), other.pnGetWords(), mStoredWords);
    mNegative = other.mNegative;
    return *this;
}

CGxHugeInteger& CGxHugeInteger::operator=(CGxHugeInteger&& other) noexcept {
    // The source is left with the former value of this object, not with zero.
    Swap(other);
    return *this;
}

void CGxHugeInteger::Swap(CGxHugeInteger& other) noexcept {
    std::swap(mHeapWords, other.mHeapWords);
    std::swap(mOwnWords, other.mOwnWords);
    std::swap(mStoredWords, other.mStoredWords);
    std::swap(mNegative, other.mNegative);
}

const CGxHugeInteger& CGxHugeInteger::Zero() {
    static const CGxHugeInteger zero;
    return zero;
}

const CGxHugeInteger& CGxHugeInteger::One() {
    static const CGxHugeInteger one(1);
    return one;
}

const CGxHugeInteger& CGxHugeInteger::Two() {
    static const CGxHugeInteger two(2);
    return two;
}

void CGxHugeInteger::Require(bool bAllocated) {
    if (!bAllocated) throw COutOfMemory();
}

std::unique_ptr<uint32_t[]> CGxHugeInteger::AllocateTemporary(uint32_t nWords) {
    std::unique_ptr<uint32_t[]> words = AllocateZeroed(nWords);
    Require(words != nullptr);
    return words;
}

uint32_t CGxHugeInteger::nRoundUpWordCount(uint32_t nWords) {
    // Counts above 2^31 are held to 2^31, because bit_ceil has no 32-bit result for them.
    // bReallocate then refuses that many words.
    return std::bit_ceil(std::clamp(nWords, kFewestWords, std::bit_floor(UINT32_MAX)));
}

// Changes the size and drops the value: a new size means zero, while an unchanged size keeps the
// old words. Callers must overwrite or clear them. On failure the number is as before.
bool CGxHugeInteger::bReallocate(uint32_t nWords) {
    nWords = nRoundUpWordCount(nWords);
    if (nWords == mStoredWords) return true;

    CGxHugeInteger zero;
    if (nWords > kFewestWords) {
        if (nWords <= kMostWords) zero.mHeapWords = AllocateZeroed(nWords);
        if (!zero.mHeapWords) return false;
        zero.mStoredWords = nWords;
    }
    // The old storage moves into the local object and is freed with it.
    Swap(zero);
    return true;
}

bool CGxHugeInteger::bReallocateZeroed(uint32_t nWords) {
    if (!bReallocate(nWords)) return false;
    // Needed because bReallocate leaves the old words when the size is already right.
    GxWordsFill(pnWords(), 0, mStoredWords);
    mNegative = false;
    return true;
}

// Keeps the value, unlike bReallocate, and does not shrink. The added words are zero because new
// storage starts out zeroed.
bool CGxHugeInteger::bGrow(uint32_t nWords) {
    if (nWords <= mStoredWords) return true;
    CGxHugeInteger grown;
    if (!grown.bReallocate(nWords)) return false;
    GxWordsCopy(grown.pnWords(), pnGetWords(), mStoredWords);
    grown.mNegative = mNegative;
    Swap(grown);
    return true;
}

uint32_t CGxHugeInteger::nGetWordCount() const { return GxWordsCountSignificant(pnGetWords(), mStoredWords); }

// Goes there and back: 2^32 + 5 is cut to 5, which differs, so it does not fit.
bool CGxHugeInteger::bFitsLong() const { return *this == CGxHugeInteger(nToLong()); }

int32_t CGxHugeInteger::nToLong() const { return static_cast<int32_t>(mNegative ? -nGetWord(0) : nGetWord(0)); }

int32_t CGxHugeInteger::nComparePositive(const CGxHugeInteger& other) const {
    const uint32_t words = nGetWordCount(), otherWords = other.nGetWordCount();
    // Leading zero words are not counted, so the number with more words is the larger one.
    if (words != otherWords) return words < otherWords ? -1 : 1;
    return GxWordsCompare(pnGetWords(), other.pnGetWords(), words);
}

int32_t CGxHugeInteger::nCompare(const CGxHugeInteger& other) const {
    const int32_t sign = mNegative ? -1 : 1;
    // For -3 and -5 the magnitudes compare as -1, and the sign turns that into 1. With different
    // signs the magnitudes are not looked at, so zero must not be marked negative.
    return mNegative == other.mNegative ? sign * nComparePositive(other) : sign;
}

void CGxHugeInteger::Negate() { SetNegative(!mNegative); }

CGxHugeInteger CGxHugeInteger::AbsoluteValue() const { return mNegative ? -*this : *this; }

CGxHugeInteger CGxHugeInteger::operator-() const {
    CGxHugeInteger negated(*this);
    negated.Negate();
    return negated;
}

void CGxHugeInteger::PositiveAdd(CGxHugeInteger& sum, const CGxHugeInteger& a, const CGxHugeInteger& b) {
    if (a.mStoredWords < b.mStoredWords) return PositiveAdd(sum, b, a);
    // Taken before bGrow, since sum may be the same object as a or b and its word count may
    // change.
    const uint32_t all = a.mStoredWords, common = b.mStoredWords;
    Require(sum.bGrow(all));

    uint32_t* const words = sum.pnWords();
    const uint32_t carry = GxWordsAdd(words, a.pnGetWords(), b.pnGetWords(), common);
    GxWordsCopy(words + common, a.pnGetWords() + common, all - common);
    GxWordsFill(words + all, 0, sum.mStoredWords - all);
    sum.mNegative = false;
    // A carry out of the highest word becomes a 1 in the word above, for which the sum may have to
    // grow.
    if (GxWordsIncrement(words + common, all - common, carry)) Require(sum.bSetBitsOfWord(all, 1, 1));
}

// Takes the smaller magnitude from the larger, so that no borrow is left at the end, and notes a
// swap in the sign: 3 - 5 is worked out as 5 - 3 and marked negative.
void CGxHugeInteger::PositiveSubtract(CGxHugeInteger& difference, const CGxHugeInteger& a, const CGxHugeInteger& b) {
    const bool negative = a.nComparePositive(b) < 0;
    const CGxHugeInteger &larger = negative ? b : a, &smaller = negative ? a : b;
    const uint32_t all = larger.nGetEvenWordCount(), common = smaller.nGetEvenWordCount();
    Require(difference.bGrow(all));

    uint32_t* const words = difference.pnWords();
    const uint32_t borrow = GxWordsSubtract(words, larger.pnGetWords(), smaller.pnGetWords(), common);
    GxWordsCopy(words + common, larger.pnGetWords() + common, all - common);
    GxWordsDecrement(words + common, all - common, borrow);
    GxWordsFill(words + all, 0, difference.mStoredWords - all);
    difference.mNegative = negative;
}

// Works as if this number were positive and turns the sign afterwards. For -3 + 5 the magnitudes
// give 3 - 5 = -2, which is negated to 2; for -3 - 5 they give 8, negated to -8.
CGxHugeInteger& CGxHugeInteger::Add(const CGxHugeInteger& other, bool bOtherNegative) {
    Require(bGrow(other.mStoredWords));
    // Kept aside, as the calls below overwrite mNegative.
    const bool negative = mNegative;
    if (negative == bOtherNegative)
        PositiveAdd(*this, *this, other);
    else
        PositiveSubtract(*this, *this, other);
    if (negative) Negate();
    return *this;
}

CGxHugeInteger& CGxHugeInteger::operator+=(const CGxHugeInteger& other) { return Add(other, other.mNegative); }

// Passes the opposite sign to Add, which saves a negated copy of the other number.
CGxHugeInteger& CGxHugeInteger::operator-=(const CGxHugeInteger& other) { return Add(other, !other.mNegative); }

CGxHugeInteger& CGxHugeInteger::operator++() { return *this += One(); }

CGxHugeInteger& CGxHugeInteger::operator--() { return *this -= One(); }

// Works on a copy, so both operands keep their values.
CGxHugeInteger CGxHugeInteger::Plus(const CGxHugeInteger& other) const {
    CGxHugeInteger sum(*this);
    sum += other;
    return sum;
}

CGxHugeInteger CGxHugeInteger::Minus(const CGxHugeInteger& other) const {
    CGxHugeInteger difference(*this);
    difference -= other;
    return difference;
}
