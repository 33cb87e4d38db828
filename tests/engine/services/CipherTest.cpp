/*
 * Checks the byte generators and the AES cipher against sources that share no code with them: a
 * model run in Python, the vectors of the AES standard, and libavutil. The seeded generator also
 * supplies the input for the comparison with libavutil, so a failure there can be repeated. Hex
 * turns bytes into text for comparison, and Draw fetches random bytes.
 */
#include "services/GxDefaultRNG.h"
#include "services/GxMersenneTwister.h"
#include "services/GxRijndaelBlockCipher.h"

#include "foundation/GxString.h"
#include "support/Python.h"

#include <gtest/gtest.h>

#include <numeric>
#include <set>

extern "C" {
#include <libavutil/aes.h>
#include <libavutil/mem.h>
}

namespace CipherTest {
namespace {

using Bytes = std::vector<uint8_t>;

std::string Hex(const uint8_t* bytes, unsigned size) {
    CGxString text;
    text.SetBinary(bytes, size, true);
    return text.pcGetText();
}

// A size of 0 must succeed too: the comparison with libavutil draws an empty vector that way, and
// data() may then be null.
Bytes Draw(CGxRandomNumberGenerator& random, uint32_t size) {
    Bytes bytes(size);
    EXPECT_TRUE(random.bGenerate(bytes.data(), size));
    return bytes;
}

// The model fixes how requests use up a stream of 32-bit words. Drawing 6 bytes takes two words
// and drops the last 2 bytes; the 5 bytes asked for with a null buffer are skipped and take two
// more. The next draw begins at byte 16, hence out[:6] + out[16:].
TEST(RandomBytes, SeededOnesEqualThoseOfAModelInPython) {
    const std::vector<std::string> seeds = {"0", "1", "305419896", "4294967295"};
    const auto expected = test_support::PythonLines(R"(
import sys
for seed in map(int, sys.stdin):
    *x, carry = [seed := (seed * 29943829 - 1) % 2**32 for _ in range(5)]
    out = b''
    for _ in range(19 + 104):
        carry, low = divmod(5115 * x[0] + 1776 * x[1] + 1492 * x[2] + 2111111111 * x[3] + carry, 2**32)
        x = [low] + x[:3]
        out += low.to_bytes(4, 'little')
    out = out[19 * 4:]
    print((out[:6] + out[16:]).hex().upper())
)",
                                                    seeds);
    ASSERT_EQ(expected.size(), seeds.size());
    for (size_t i = 0; i < seeds.size(); ++i) {
        CGxMersenneTwister random(static_cast<uint32_t>(std::stoul(seeds[i])));
        const std::string first = Hex(random.pbGenerate(6), 6);
        EXPECT_TRUE(random.bGenerate(nullptr, 5));
        EXPECT_EQ(first + Hex(random.pbGenerate(400), 400), expected[i]);
    }
}

TEST(RandomBytes, ThoseOfTheSystemFillTheBufferAndDiffer) {
    CGxDefaultRNG random;
    EXPECT_TRUE(random.bIsReady());
    const Bytes bytes = Draw(random, 100000);
    // Looks at the tail, which a generator that stops early would leave at zero. Each value is
    // expected about 78 times in 20000 bytes.
    EXPECT_EQ(std::set<uint8_t>(bytes.end() - 20000, bytes.end()).size(), 256u);
    EXPECT_NE(bytes, Draw(random, 100000));
}

TEST(Rijndael, GivesTheVectorsOfTheStandard) {
    const std::pair<uint32_t, const char*> kCases[] = {{16, "69C4E0D86A7B0430D8CDB78070B4C55A"},
                                                       {24, "DDA97CA4864CDFE06EAF70A0EC0D7191"},
                                                       {32, "8EA2B7CA516745BFEAFC49904B496089"}};
    uint8_t key[32], block[16];
    std::iota(std::begin(key), std::end(key), 0);
    for (int i = 0; i < 16; ++i) block[i] = static_cast<uint8_t>(i * 0x11);

    CGxRijndaelBlockCipher cipher;
    EXPECT_FALSE(cipher.bProcess(block, nullptr, block, 16));
    for (const auto& [keySize, expected] : kCases) {
        ASSERT_TRUE(cipher.bSetKey(CGxBlockCipher::kEncipher, key, keySize));
        // Refusing a size must leave the enciphering key in force, and refusing 17 bytes must
        // leave the block as it was; otherwise the next call would miss the vector.
        for (const uint32_t badSize : {0, 20, 40})
            EXPECT_FALSE(cipher.bSetKey(CGxBlockCipher::kDecipher, key, badSize));
        EXPECT_FALSE(cipher.bProcess(block, nullptr, block, 17));
        EXPECT_TRUE(cipher.bProcess(block, nullptr, block, 16));
        EXPECT_EQ(Hex(block, 16), expected);

        ASSERT_TRUE(cipher.bSetKey(CGxBlockCipher::kDecipher, key, keySize));
        EXPECT_TRUE(cipher.bProcess(block, nullptr, block, 16));
        EXPECT_EQ(Hex(block, 16), "00112233445566778899AABBCCDDEEFF");
    }
}

// The vector comes by value because libavutil writes its chaining state back into it. An empty one
// selects ECB, otherwise CBC runs. The direction doubles as libavutil's decrypt flag, where 0
// enciphers.
Bytes CryptWithLibavutil(uint32_t direction, const Bytes& key, Bytes vector, const Bytes& source) {
    const std::unique_ptr<AVAES, decltype(&av_free)> aes(av_aes_alloc(), av_free);
    av_aes_init(aes.get(), key.data(), static_cast<int>(8 * key.size()), static_cast<int>(direction));
    Bytes result(source.size());
    av_aes_crypt(aes.get(), result.data(), source.data(), static_cast<int>(source.size() / 16),
                 vector.empty() ? nullptr : vector.data(), static_cast<int>(direction));
    return result;
}

TEST(Rijndael, EqualsLibavutilAlsoWhereTheBuffersOverlap) {
    CGxMersenneTwister random(7);
    for (const uint32_t direction : {CGxBlockCipher::kEncipher, CGxBlockCipher::kDecipher})
        for (const uint32_t keySize : {16, 24, 32})
            for (const uint32_t vectorSize : {0, 16})
                for (const uint32_t size : {16, 16 * 37, 16 * 64}) {
                    const Bytes key = Draw(random, keySize), vector = Draw(random, vectorSize),
                                source = Draw(random, size);
                    CGxRijndaelBlockCipher cipher;
                    ASSERT_TRUE(cipher.bSetKey(direction, key.data(), keySize));
                    // The output goes to the start of the buffer, the input lies lead bytes behind
                    // it. With 4, writing the first block overwrites 12 bytes of the input block
                    // it came from, which CBC still needs to decipher the second.
                    for (const uint32_t lead : {0u, 4u, size}) {
                        Bytes buffer(lead + size);
                        std::copy(source.begin(), source.end(), buffer.begin() + lead);
                        ASSERT_TRUE(
                            cipher.bProcess(buffer.data(), vectorSize ? vector.data() : nullptr, &buffer[lead], size));
                        buffer.resize(size);
                        ASSERT_EQ(buffer, CryptWithLibavutil(direction, key, vector, source))
                            << direction << " " << keySize << " " << vectorSize << " " << size << " " << lead;
                    }
                }
}

} // namespace
} // namespace CipherTest
