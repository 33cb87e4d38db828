/*
 * Reads and writes a big integer as bits, bytes, shifted words and random draws. The magnitude
 * lies in 32-bit words, least significant first, and the sign is a separate flag. Changes of a bit
 * or byte go through bSetBitsOfWord, which grows the storage before it writes. Encoded bytes run
 * the other way, most significant first, so bDecode and nEncode reverse them and convert between
 * two's complement and magnitude.
 */
#include "services/GxHugeInteger.h"
#include "services/GxRandomNumberGenerator.h"
#include "services/GxWords.h"

#include <algorithm>
#include <bit>

namespace {

constexpr uint32_t kByteBits = 8;
constexpr uint32_t kWordBytes = 4;
constexpr uint8_t kSignBit = 0x80;

// Tests the remainder instead of adding unit - 1 first, which could wrap near 2^32. 9 bits in
// units of 8 give 1 + 1 = 2.
uint32_t DivideRoundingUp(uint32_t count, uint32_t unit) { return count / unit + (count % unit != 0); }

uint32_t PlaceInWord(uint32_t byteIndex) { return byteIndex % kWordBytes * kByteBits; }

} // namespace

CGxHugeInteger::CGxHugeInteger(const uint8_t* pBytes, uint32_t nByteCount, ESignedness eSignedness) {
    Require(bDecode(pBytes, nByteCount, eSignedness));
}

CGxHugeInteger::CGxHugeInteger(CGxRandomNumberGenerator& generator, uint32_t nBitCount) {
    bRandomize(generator, nBitCount);
}

CGxHugeInteger CGxHugeInteger::Power2(uint32_t nExponent) {
    CGxHugeInteger power;
    Require(power.bSetBit(nExponent));
    return power;
}

uint32_t CGxHugeInteger::nGetByteCount() const { return DivideRoundingUp(nGetBitCount(), kByteBits); }

uint32_t CGxHugeInteger::nGetBitCount() const {
    const uint32_t words = nGetWordCount();
    return words == 0 ? 0 : words * kGxWordBits - std::countl_zero(nGetWord(words - 1));
}

uint8_t CGxHugeInteger::nGetByte(uint32_t nIndex) const {
    return static_cast<uint8_t>(nGetWord(nIndex / kWordBytes) >> PlaceInWord(nIndex));
}

// Two neighbouring words are joined so that a field may straddle them: 4 bits from bit 30 take 2
// from each. nCount may be at most 32.
uint32_t CGxHugeInteger::nGetBits(uint32_t nFirst, uint32_t nCount) const {
    const uint32_t pair[] = {nGetWord(nFirst / kGxWordBits), nGetWord(nFirst / kGxWordBits + 1)};
    return static_cast<uint32_t>(GxWordsLoadPair(pair) >> nFirst % kGxWordBits & ((uint64_t{1} << nCount) - 1));
}

// nBits must lie within nMask, because they are merged in unmasked.
bool CGxHugeInteger::bSetBitsOfWord(uint32_t nWord, uint32_t nMask, uint32_t nBits) {
    if (!bGrow(nWord + 1)) return false;
    pnWords()[nWord] = (nGetWord(nWord) & ~nMask) | nBits;
    SetNegative(mNegative);
    return true;
}

bool CGxHugeInteger::bSetBit(uint32_t nIndex, bool bValue) {
    const uint32_t bit = 1u << nIndex % kGxWordBits;
    return bGetBit(nIndex) == bValue || bSetBitsOfWord(nIndex / kGxWordBits, bit, bValue ? bit : 0);
}

bool CGxHugeInteger::bSetByte(uint32_t nIndex, uint8_t nValue) {
    const uint32_t place = PlaceInWord(nIndex);
    return bSetBitsOfWord(nIndex / kWordBytes, 0xFFu << place, uint32_t{nValue} << place);
}

CGxHugeInteger& CGxHugeInteger::operator<<=(uint32_t nBits) {
    const uint32_t words = nGetWordCount() + DivideRoundingUp(nBits, kGxWordBits);
    Require(bGrow(words));
    GxWordsShiftLeftByWords(pnWords(), words, nBits / kGxWordBits);
    GxWordsShiftLeftByBits(pnWords(), words, nBits % kGxWordBits);
    return *this;
}

// Shifts the magnitude, so a negative value is cut toward zero: -5 >> 1 gives -2, not -3.
CGxHugeInteger& CGxHugeInteger::operator>>=(uint32_t nBits) {
    const uint32_t words = nGetWordCount();
    GxWordsShiftRightByWords(pnWords(), words, nBits / kGxWordBits);
    GxWordsShiftRightByBits(pnWords(), words, nBits % kGxWordBits);
    SetNegative(mNegative);
    return *this;
}

bool CGxHugeInteger::bDecode(const uint8_t* pBytes, uint32_t nByteCount, ESignedness eSignedness) {
    if (nByteCount == 0) return false;
    // The bytes of a negative value, inverted, are its magnitude less 1.
    const bool negative = eSignedness == kTwosComplement && (pBytes[0] & kSignBit) != 0;
    const uint8_t padding = negative ? 0xFF : 0x00;
    // Leading bytes that merely extend the sign add nothing to the magnitude. A lone 0xFF is
    // skipped entirely, and the increment below then makes it -1.
    for (; nByteCount != 0 && *pBytes == padding; --nByteCount) ++pBytes;

    CGxHugeInteger value;
    if (!value.bReallocateZeroed(DivideRoundingUp(nByteCount, kWordBytes))) return false;
    for (uint32_t i = 0; i < nByteCount; ++i)
        value.pnWords()[i / kWordBytes] |= static_cast<uint32_t>(pBytes[nByteCount - 1 - i] ^ padding)
                                           << PlaceInWord(i);
    // A carry out of the last stored word needs one more word, whose lowest bit it becomes.
    if (negative && GxWordsIncrement(value.pnWords(), value.mStoredWords) &&
        !value.bSetBitsOfWord(value.mStoredWords, 1, 1))
        return false;
    value.mNegative = negative;
    // The result is swapped in last, so a failed decode leaves this value as it was.
    Swap(value);
    return true;
}

// Fills exactly nLength bytes and drops higher ones that do not fit. The initial carry is the 1
// that two's complement adds after inverting: -256 in two bytes gives FF + 1 = 00 carry 1, then FE
// + 1 = FF, so FF 00.
uint32_t CGxHugeInteger::nEncode(uint8_t* pOutput, uint32_t nLength, ESignedness eSignedness) const {
    const bool complement = mNegative && eSignedness == kTwosComplement;
    uint32_t carry = complement;
    for (uint32_t i = 0; i < nLength; ++i) {
        carry += nGetByte(i) ^ (complement ? 0xFF : 0x00);
        pOutput[nLength - 1 - i] = static_cast<uint8_t>(carry);
        carry >>= kByteBits;
    }
    return nLength;
}

uint32_t CGxHugeInteger::nGetMinEncodedSize(ESignedness eSignedness) const {
    if (eSignedness != kTwosComplement) return std::max(1u, nGetByteCount());
    // Two's complement reaches one further below zero than above it. -128 counts the 7 bits of
    // -127 and fits 1 byte, while 128 has 8 bits and takes 2.
    const uint32_t bitsBesideSign = mNegative ? Plus(One()).nGetBitCount() : nGetBitCount();
    return bitsBesideSign / kByteBits + 1;
}

bool CGxHugeInteger::bRandomize(CGxRandomNumberGenerator& generator, uint32_t nBitCount) {
    if (nBitCount == 0) return bReallocateZeroed(kFewestWords);
    const uint32_t count = DivideRoundingUp(nBitCount, kByteBits);
    const uint8_t* const bytes = generator.pbGenerate(count);
    return bytes && bDecode(bytes, count, kUnsigned);
}

bool CGxHugeInteger::bRandomize(CGxRandomNumberGenerator& generator, const CGxHugeInteger& min,
                                const CGxHugeInteger& max) {
    const CGxHugeInteger range = max - min;
    if (range.mNegative) return false;
    CGxHugeInteger drawn;
    // Draws anew instead of reducing a value that is too large, which would favour some results.
    // For 10 to 14 the range is 4, so a draw of 5 or more is repeated.
    do {
        if (!drawn.bRandomize(generator, range.nGetBitCount())) return false;
    } while (drawn.nCompare(range) > 0);
    *this = drawn + min;
    return true;
}
