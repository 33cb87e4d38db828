/*
 * Checks big integers, the modular arithmetic built on them and the word-array kernels beneath,
 * mostly against Python's own integers. In those tests Let queues a named value and Expect queues
 * a result beside an expression; TearDown then sends the queue to one Python script, which reads
 * it in order. A name must therefore be queued before the expectations that use it, and a wrong
 * result is reported at the end of its test, not at its line. Tests of storage, exceptions and
 * scripted random bytes assert directly, and with an empty queue no Python starts.
 */
#include "services/GxMersenneTwister.h"
#include "services/GxMontgomeryRepresentation.h"
#include "services/GxWords.h"
#include "support/Python.h"

#include <gtest/gtest.h>

#include <random>

namespace HugeIntegerTest {
namespace {

using Huge = CGxHugeInteger;
using Words = std::vector<uint32_t>;

// Words lie least significant first, so printing starts at the back and pads each to eight digits:
// {1, 2} gives 0x00000000200000001. The 0 in the prefix keeps even an empty array a valid number.
std::string Text(const Words& words) {
    std::string text = "0x0";
    for (auto word = words.rbegin(); word != words.rend(); ++word) {
        char digits[9];
        std::snprintf(digits, sizeof digits, "%08x", *word);
        text += digits;
    }
    return text;
}

// Each queued Huge passes through here, so each is also held to two invariants: zero has no minus
// sign, and the number of stored words is a power of two.
std::string Text(const Huge& value) {
    EXPECT_FALSE(value.bIsZero() && value.bIsNegative());
    EXPECT_TRUE(std::has_single_bit(value.nGetStoredWordCount()));
    return (value.bIsNegative() ? "-" : "") +
           Text(Words(value.pnGetWords(), value.pnGetWords() + value.nGetStoredWordCount()));
}

std::string Text(int64_t value) { return std::to_string(value); }

/// Collects our results beside the Python expressions that must give them, and has Python judge them all at once.
class HugeIntegers : public testing::Test {
protected:
    // The judge splits a line at its semicolons into three fields, so names and expressions must
    // hold none. Binding a name again replaces its value for later lines.
    void Let(const char* name, const auto& value) { mLines.push_back(std::string("let;") + name + ";" + Text(value)); }
    void Expect(const auto& ours, const char* python) {
        mLines.push_back(std::string("is;") + python + ";" + Text(ours));
    }

    void TearDown() override {
        if (mLines.empty()) return;
        // quotient goes with a remainder that is never negative: -7 by 2 gives -4 and leaves 1, 7
        // by -2 gives -3 and leaves 1. inverse yields 0 where none exists. An expression that has
        // failed once is not evaluated again, so it is reported for one set of operands only.
        const char* const judge = R"(
import sys, math
def quotient(a, b): return (a - a % abs(b)) // b
def inverse(a, m): return pow(a, -1, m) if math.gcd(a, m) == 1 else 0
def sign(a): return (a > 0) - (a < 0)
names, wrong = {}, set()
for line in sys.stdin:
    verb, text, value = line.split(';')
    if verb == 'let': names[text] = int(value, 0)
    elif text not in wrong and eval(text, globals() | names) != int(value, 0):
        wrong.add(text)
        print(text, 'is not', value.strip(), 'for', {name: hex(value) for name, value in names.items()})
print('judged')
)";
        // The closing line shows that the script ran to its end; an exception on the way would
        // leave it out.
        EXPECT_EQ(test_support::PythonLines(judge, mLines), std::vector<std::string>{"judged"});
    }

    uint32_t Below(uint32_t limit) { return mRandom() % limit; }

    /// Runs of zeros and of ones, and equal halves, are what carries and borrows go wrong on.
    Words RandomWords(size_t count) {
        const uint32_t kind = Below(6);
        Words words(count);
        for (uint32_t& word : words) {
            const uint32_t choices[] = {0, UINT32_MAX, static_cast<uint32_t>(mRandom()), 1, UINT32_MAX - 1};
            word = choices[kind == 0 ? 1 : kind == 1 ? Below(2) : kind == 2 ? Below(5) : 2];
        }
        if (Below(8) == 0) std::copy_n(words.begin(), count / 2, words.begin() + count / 2);
        return words;
    }

    /// Of up to so many bits, often few, in storage that may be much too large.
    Huge RandomMagnitude(uint32_t mostBits) {
        // One time in eight the size is mostBits halved up to seven times, which for 100 can reach
        // 0 bits. Otherwise the nested draws favour short values and stay within 1 to mostBits.
        const uint32_t bits = Below(8) == 0 ? mostBits >> Below(8) : 1 + Below(1 + Below(mostBits) / (1 + Below(16)));
        // The extra word lets the mask work at word boundaries: 64 bits take three words, the last
        // masked to 0, and 70 bits keep six bits of the third.
        Words words = RandomWords(bits / 32 + 1);
        words.back() &= (1u << bits % 32) - 1;
        Huge value(0, Below(4) == 0 ? Below(300) : 0);
        for (uint32_t i = 0; i < (bits + 7) / 8; ++i) value.bSetByte(i, words[i / 4] >> i % 4 * 8 & 0xFF);
        return value;
    }

    Huge RandomInteger() { return Below(2) ? RandomMagnitude(4096) : -RandomMagnitude(4096); }

    Huge RandomOdd(uint32_t mostBits) {
        Huge value = RandomMagnitude(mostBits);
        value.bSetBit(0);
        return value;
    }

    /// Reduced, in as many words as the modulus, or fewer, or more.
    Huge RandomBelow(const Huge& modulus) {
        // -1 reduces to modulus - 1, the largest residue, so sums of two such values pass the
        // modulus.
        Huge value = (Below(8) == 0 ? Huge(-1) : RandomInteger()) % modulus;
        value.bGrow(modulus.nGetStoredWordCount() * Below(3));
        return value;
    }

private:
    std::mt19937 mRandom{11};
    std::vector<std::string> mLines;
};

TEST_F(HugeIntegers, SumsProductsAndQuotientsEqualPythons) {
    for (int round = 0; round < 600; ++round) {
        const Huge a = RandomInteger();
        // Every tenth b is a - 1, a or a + 1 by turns, as in rounds 0, 10 and 20, to give
        // comparisons near ties. The round after it takes -a, whose sum must be a zero without a
        // sign.
        const Huge b = round % 10 == 0 ? a + Huge(round % 3 - 1) : round % 10 == 1 ? -a : RandomInteger();
        Let("a", a), Let("b", b);
        Expect(a + b, "a + b");
        Expect(a - b, "a - b");
        // One object runs through the next four steps: a + 1, a - 1, 2 * a - 2, 0. The last two
        // pass it as its own operand, and Expect turns each value into text before the next step
        // changes it.
        Huge changed = a;
        Expect(++changed, "a + 1");
        Expect(-- --changed, "a - 1");
        Expect(changed += changed, "2 * a - 2");
        Expect(changed -= std::as_const(changed), "0");
        Expect(a.nCompare(b), "sign(a - b)");
        Expect(a.nComparePositive(b), "sign(abs(a) - abs(b))");
        Expect(a == b, "a == b");
        Expect(a.Times(b), "a * b");
        Expect(a.Times(a), "a * a");
        if (b.bIsZero()) continue;
        Expect(a / b, "quotient(a, b)");
        Expect(a % b, "a % abs(b)");
        // This dividend leaves |b| - 1, the largest possible remainder, so a quotient one too high
        // shows up.
        Expect((a.Times(b) - Huge::One()) / b, "quotient(a * b - 1, b)");
    }
}

TEST_F(HugeIntegers, WordDivisorsBitsAndBytesEqualPythons) {
    constexpr uint32_t kDivisors[] = {1, 2, 3, 4, 5, 7, 255, 0x80000000, 0xFFFFFFFB, 0xFFFFFFFF};
    for (int round = 0; round < 500; ++round) {
        // The powers of two and their neighbours are where encodings and `long` end.
        const Huge edge = Huge::Power2(8 * (round / 12) + 7 + round % 2) + Huge(round % 3 - 1);
        // Twelve rounds cover the exponents 8k + 7 and 8k + 8, the offsets -1, 0 and 1, and both
        // signs; k grows from 0 to 16 before random values take over. Round 40 gives 2**31, just
        // too big for a signed 32-bit number, and round 46 gives -2**31, which still fits.
        const Huge a = round >= 204 ? RandomInteger() : round % 12 < 6 ? edge : -edge;
        const uint32_t w = kDivisors[Below(std::size(kDivisors))];
        const uint32_t n = Below(2) ? 32 * Below(8) : Below(a.nGetBitCount() + 70), count = Below(33);
        Let("a", a), Let("w", w), Let("n", n), Let("count", count);

        uint32_t wordRemainder;
        Huge remainder(-9), quotient(-9), changed;
        Huge::Divide(wordRemainder, quotient, a, w);
        Expect(wordRemainder, "a % w");
        Expect(a.DividedBy(w), "a // w");
        Expect(a.nModulo(w), "a % w");
        Expect(a.nInverseMod(w), "inverse(a, w)");
        // This division rounds down, so its remainder is never negative: -5 with n = 1 gives -3
        // and 1. The >>= operator below shifts the magnitude instead and gives -2.
        Huge::DivideByPowerOf2(remainder, quotient, a, n);
        Expect(quotient, "a >> n");
        Expect(remainder, "a % 2**n");

        Expect((changed = a) <<= n, "a << n");
        Expect((changed = a) >>= n, "sign(a) * (abs(a) >> n)");
        Expect(a.nGetBits(n, count), "(abs(a) >> n) % 2**count");
        (changed = a).bSetBit(n, !a.bGetBit(n));
        Expect(changed, "(sign(a) or 1) * (abs(a) ^ 2**n)");
        (changed = a).bSetByte(n / 8, ~a.nGetByte(n / 8));
        Expect(changed, "(sign(a) or 1) * (abs(a) ^ 255 << n // 8 * 8)");
        Expect(a.nGetBitCount(), "a.bit_length()");
        Expect(a.nGetByteCount(), "(a.bit_length() + 7) // 8");
        Expect(a.nToLong(), "(a + 2**31) % 2**32 - 2**31");
        Expect(a.bFitsLong(), "-2**31 <= a < 2**31");

        // size is the fewest bytes whose top bit still tells the sign: 127 and -128 take one, 128
        // takes two. length goes from one byte less, but at least 1, to two bytes more, so
        // encodings are both cut and padded.
        const uint32_t size = a.nGetMinEncodedSize(Huge::kTwosComplement), length = std::max(1u, size + Below(4) - 1);
        Let("length", length);
        Expect(size, "next(k for k in range(1, 600) if -128 * 256**(k - 1) <= a < 128 * 256**(k - 1))");
        Expect(a.nGetMinEncodedSize(Huge::kUnsigned), "max(1, (a.bit_length() + 7) // 8)");
        std::vector<uint8_t> bytes(length);
        a.nEncode(bytes.data(), length, Huge::kUnsigned);
        Expect(Huge(bytes.data(), length, Huge::kUnsigned), "abs(a) % 256**length");
        a.nEncode(bytes.data(), length, Huge::kTwosComplement);
        Expect(bytes[0], "(a >> 8 * (length - 1)) % 256");
        Expect(Huge(bytes.data(), length, Huge::kUnsigned), "a % 256**length");
        Expect(Huge(bytes.data(), length, Huge::kTwosComplement),
               "int.from_bytes((a % 256**length).to_bytes(length, 'big'), 'big', signed=True)");
    }
}

TEST_F(HugeIntegers, NumberTheoryEqualsPythons) {
    for (int round = 0; round < 150; ++round) {
        const Huge factor = round % 3 ? Huge::One() : RandomOdd(100);
        const Huge a = RandomInteger().Times(factor), m = (RandomMagnitude(4096) + Huge::One()).Times(factor);
        Let("a", a), Let("m", m);
        // When a divides m the result is a itself, sign included: -3 and 12 give -3.
        Expect(Huge::Gcd(a, m), "a if a and m % a == 0 else math.gcd(a, m)");
        Expect(a.InverseMod(m), "inverse(a, m)");
        Expect(a.SquareRoot(), "math.isqrt(max(a, 0))");
        // One below a square, the root must still round down: for m = 5, that of 24 is 4.
        Expect((m.Times(m) - Huge::One()).SquareRoot(), "m - 1");
        Expect(a.bIsSquare(), "a >= 0 and math.isqrt(a)**2 == a");
        EXPECT_TRUE(m.Times(m).bIsSquare());
    }
}

TEST_F(HugeIntegers, ModularArithmeticEqualsPythons) {
    for (int round = 0; round < 200; ++round) {
        const Huge m = round % 3 ? RandomOdd(4096) : RandomMagnitude(4096) + Huge::Two();
        const Huge a = RandomBelow(m), b = RandomBelow(m), x = RandomInteger(), e = RandomMagnitude(80);
        Let("m", m), Let("a", a), Let("b", b), Let("x", x), Let("e", e);
        CGxModularArithmetic plain(m);
        Huge changed;
        Expect(plain.Add(a, b), "(a + b) % m");
        Expect(plain.Subtract(a, plain.Add(b, b)), "(a - 2 * b) % m");
        Expect(plain.Accumulate(changed = a, b), "(a + b) % m");
        Expect(plain.Reduce(changed = a, b), "(a - b) % m");
        Expect(plain.AdditiveInverse(plain.Subtract(a, b)), "(b - a) % m");
        Expect(plain.Multiply(plain.Square(a), plain.ConvertIn(x)), "a * a * x % m");
        Expect(ModularExponentiation(x, e, m), "pow(x, e, m)");
        if (!m.bIsOdd()) continue;

        // An odd m makes m + 1 even, so the product halves exactly: for m = 7 and a = 3 the half
        // is 5, as 2 * 5 = 10 leaves 3.
        Expect(plain.Half(a), "a * (m + 1) // 2 % m");
        CGxMontgomeryRepresentation form(m);
        const Huge inA = form.ConvertIn(a), inX = form.ConvertIn(x), longZero = form.ConvertIn(Huge(0, 1024));
        // n sets the scale of the form: x is held as x * 2**(32 * n) modulo m. Multiply takes the
        // surplus factor out again, so its results remain in this form until ConvertOut.
        Let("n", m.nGetStoredWordCount());
        Expect(inX, "(x << 32 * n) % m");
        Expect(form.ConvertOut(form.Multiply(form.Square(inA), inX)), "a * a * x % m");
        Expect(form.ConvertOut(form.MultiplicativeInverse(inA)), "inverse(a, m)");
        Expect(form.ConvertOut(form.Exponentiate(inX, e)), "pow(x, e, m)");
        Expect(form.Multiply(longZero, inA), "0");
        Expect(form.ConvertOut(longZero), "0");
    }
}

TEST_F(HugeIntegers, ExponentsOfEveryWindowSizeShareOneBase) {
    CGxMersenneTwister generator(1);
    std::vector<Huge> exponents = {Huge(0), Huge(1), Huge(65537)};
    for (const uint32_t bits : {24, 64, 190, 530, 1400, 4096}) exponents.emplace_back(generator, bits);
    for (const Huge& m : {Huge(1), Huge(1000), Huge::Power2(521) - Huge::One(), Huge::Power2(300) + Huge::Two()}) {
        const Huge x(generator, 600);
        std::vector<Huge> powers(exponents.size());
        CGxModularArithmetic(m).SimultaneousExponentiate(powers.data(), x, exponents.data(), exponents.size());
        Let("x", x), Let("m", m);
        for (size_t i = 0; i < powers.size(); ++i) Let("e", exponents[i]), Expect(powers[i], "pow(x, e, m)");
    }
}

TEST_F(HugeIntegers, ModularRootUndoesAPower) {
    // The root is unique only if e is coprime to p - 1 and q - 1. The powers of 2 repeat modulo
    // 65537 after 32 steps, and neither 520 nor 606 is a multiple of 32, so 65537 divides neither
    // 2**520 - 1 nor 2**606 - 1.
    const Huge p = Huge::Power2(521) - Huge::One(), q = Huge::Power2(607) - Huge::One(), e(65537); // two primes
    for (int round = 0; round < 5; ++round) {
        const Huge x = RandomBelow(p.Times(q)), power = ModularExponentiation(x, e, p.Times(q));
        EXPECT_TRUE(ModularRoot(power, e, p, q) == x);
        EXPECT_TRUE(ModularRoot(power, e, q, p) == x);
    }
}

// Every array has exactly the size that the header asks for, so the address sanitizer checks those too.
TEST_F(HugeIntegers, WordKernelsEqualPythons) {
    for (int round = 0; round < 700; ++round) {
        const uint32_t N = 2u << round % 7, NB = 2u << Below(7);
        const Words A = RandomWords(N), B = RandomWords(N), other = RandomWords(NB);
        Words M = RandomWords(N), X = RandomWords(2 * N), R(N), L(N), U(N), wide(2 * N), mixed(N + NB);
        M[0] |= 1;
        Let("a", A), Let("b", B), Let("other", other), Let("m", M), Let("x", X), Let("bits", 32 * N);

        GxWordsMultiply(wide.data(), Words(2 * N).data(), A.data(), B.data(), N);
        Expect(wide, "a * b");
        GxWordsSquare(wide.data(), Words(2 * N).data(), A.data(), N);
        Expect(wide, "a * a");
        GxWordsAsymmetricMultiply(mixed.data(), Words(N + NB).data(), A.data(), N, other.data(), NB);
        Expect(mixed, "a * other");
        GxWordsMultiplyBottom(L.data(), Words(N).data(), A.data(), B.data(), N);
        Expect(L, "a * b % 2**bits");
        // L is an input here, the low half of the same product, so GxWordsMultiplyBottom has to
        // run first.
        GxWordsMultiplyTop(R.data(), Words(2 * N).data(), L.data(), A.data(), B.data(), N);
        Expect(R, "a * b >> bits");
        GxWordsInverseModPower2(U.data(), Words(2 * N).data(), M.data(), N);
        Let("u", U), Expect(1, "u * m % 2**bits");
        if (round < 140) {
            // The inverse is off by a power of two: r * a equals 2**k modulo m. Without an inverse
            // r and k are both 0, and a = 0 counts as such even for m = 1, where the gcd is 1.
            Let("k", GxWordsAlmostInverse(R.data(), Words(4 * N).data(), A.data(), N, M.data(), N));
            Let("r", R), Expect(true, "(r * a - 2**k) % m == 0 if math.gcd(a, m) == 1 and a else r == k == 0");
        }
        if (N < 4) continue;

        Huge modulus;
        for (uint32_t i = 0; i < 4 * N; ++i) modulus.bSetByte(i, M[i / 4] >> i % 4 * 8 & 0xFF);
        // V is 2 to the power of one and a half times the bits of m, reduced: 2**192 for N = 4.
        // The remainder may be stored in fewer than N words, hence the bGrow.
        Huge V = Huge::Power2(48 * N) % modulus;
        V.bGrow(N);
        GxWordsHalfMontgomeryReduce(R.data(), Words(2 * N).data(), X.data(), M.data(), U.data(), V.pnGetWords(), N);
        // Only half the bits are divided out, so r shifted up by that half, 64 bits for N = 4,
        // must match x.
        Let("r", R), Expect(0, "((r << bits // 2) - x) % m");
    }
}

TEST_F(HugeIntegers, StorageIsAPowerOfTwoThatGrowsWithTheValue) {
    const uint8_t ones[] = {0, 0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    Huge key;
    key.bSetBit(1000, false);
    EXPECT_EQ(key.nGetStoredWordCount(), 2u);
    key.bSetBit(64);
    // Bit 64 needs a third word, which rounds up to 4. Leading zero bytes take no storage, so the
    // ten bytes fit in 2 words until the increment carries into bit 64. The sum keeps the larger
    // storage of its operands, 16, while the product gets 8 words although one factor is stored in
    // 64.
    const std::pair<Huge, uint32_t> cases[] = {
        {key, 4},
        {Huge(7, 65), 128},
        {Huge(ones, 10, Huge::kUnsigned), 2},
        {++Huge(ones, 10, Huge::kUnsigned), 4},
        {Huge(1) <<= 64, 4},
        {Huge(1) + Huge(1, 16), 16},
        {key.Times(Huge(1, 64)), 8},
    };
    for (const auto& [value, words] : cases) EXPECT_EQ(value.nGetStoredWordCount(), words) << Text(value);

    EXPECT_FALSE(key.bGrow(UINT32_MAX));
    EXPECT_TRUE(key == Huge::Power2(64));
    EXPECT_THROW(Huge(0, UINT32_MAX), Huge::COutOfMemory);
    EXPECT_THROW(Huge(ones, 0, Huge::kUnsigned), Huge::COutOfMemory);
}

TEST_F(HugeIntegers, ZeroDividesNothingAndOnlyUnitsHaveInverses) {
    const Huge seven(7), zero;
    EXPECT_THROW(seven / zero, Huge::CDivideByZero);
    EXPECT_THROW(seven.DividedBy(0), Huge::CDivideByZero);
    EXPECT_THROW(seven.nInverseMod(0), Huge::CDivideByZero);
    EXPECT_THROW(seven.InverseMod(zero), Huge::CDivideByZero);
    EXPECT_THROW(ModularExponentiation(seven, seven, zero), Huge::CDivideByZero);
    EXPECT_THROW(CGxMontgomeryRepresentation(Huge(8)), Huge::CDivideByZero);
    EXPECT_TRUE(Huge(3).InverseMod(-seven).bIsZero());
    // Among the integers only 1 and -1 have inverses. In C++ value % 2 keeps the sign, which gives
    // 0, -1, 0, 1, 0 for -2 to 2.
    for (int value = -2; value <= 2; ++value) EXPECT_EQ(Huge(value).MultiplicativeInverse().nToLong(), value % 2);
}

TEST_F(HugeIntegers, RandomValuesAreWholeBytesOfTheGenerator) {
    struct Scripted : CGxRandomNumberGenerator {
        std::string bytes;
        bool bGenerate(void* buffer, uint32_t size) override {
            if (bytes.copy(static_cast<char*>(buffer), size) != size) return false;
            bytes.erase(0, size);
            return true;
        }
    } generator;
    generator.bytes = "\xAB\xCD\x09\x06\x05";

    // Nine bits take two whole bytes, the first being the most significant, and the seven surplus
    // bits are kept.
    Huge value(generator, 9);
    EXPECT_EQ(value.nToLong(), 0xABCD);
    // The bounds are 5 apart, so single bytes are drawn until one is at most 5; the last byte
    // gives -3 + 5 = 2 and empties the script.
    EXPECT_TRUE(value.bRandomize(generator, Huge(-3), Huge(2))); // 9 and 6 lie beyond the range
    EXPECT_EQ(value.nToLong(), 2);
    EXPECT_TRUE(value.bRandomize(generator, Huge(8), Huge(8)));
    EXPECT_EQ(value.nToLong(), 8);
    EXPECT_FALSE(value.bRandomize(generator, Huge(8), Huge(7)));
    EXPECT_FALSE(value.bRandomize(generator, Huge(7), Huge(8)));
    EXPECT_TRUE(Huge(generator, 8).bIsZero());
}

} // namespace
} // namespace HugeIntegerTest
