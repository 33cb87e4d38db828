/*
 * Checks the CRC, MD5 and five-word hash code against zlib and published digests. FeedInPieces
 * sends a message through the three update methods in random portions, which must not affect the
 * result. The MD5 and five-word classes do not append the end marker and length themselves, so
 * Padded adds them before a comparison with published values. The random generators have fixed
 * seeds, so a failure can be repeated.
 */
#include "foundation/GxCRC32CheckSum.h"
#include "foundation/GxFiveWordHash.h"
#include "foundation/GxMD5CheckSum.h"
#include "support/Python.h"

#include <gtest/gtest.h>

#include <random>

namespace CheckSumTest {
namespace {

// Being a static_assert, this also requires that names can be hashed at compile time.
static_assert(nGxHashName("Gain") == 0x19FF3F4B);

/// Through all three ways in, in pieces of random sizes.
void FeedInPieces(CGxCheckSum& sum, std::string_view bytes, std::mt19937& random) {
    while (!bytes.empty()) {
        // Three pieces in four have 0 to 5 bytes, the others up to 149. Empty pieces do occur and
        // go to Update, which must accept them.
        const size_t n = std::min<size_t>(bytes.size(), random() % 4 ? random() % 6 : random() % 150);
        if (n == 1) {
            sum.UpdateByte(bytes[0]);
        } else if (uint32_t word; n == sizeof word) {
            // The piece may start at any address, so the word is copied rather than read through a
            // cast pointer.
            memcpy(&word, bytes.data(), n);
            sum.UpdateUInt32(word);
        } else {
            sum.Update(bytes.data(), n);
        }
        bytes.remove_prefix(n);
    }
}

TEST(CheckSum, TheCRCIsZlibsWithoutTheInversionAndNamesIgnoreCase) {
    const auto expected = test_support::PythonLines(R"(
import zlib
for n in range(300):
    data = bytes((i * 7 + n) % 255 + 1 for i in range(n))
    print(zlib.crc32(data) ^ 0xFFFFFFFF, zlib.crc32(data.upper()) ^ 0xFFFFFFFF))");
    std::mt19937 random(5);
    CGxCRC32CheckSum sum;
    // The reset after each round also leaves the sum fresh for the check that follows the loop.
    for (unsigned n = 0; n < 300; ++n, sum.Reset()) {
        CGxString text;
        // The values run from 1 to 255, so the text never contains a terminating zero. The Python
        // script builds the same bytes.
        for (unsigned i = 0; i < n; ++i) text += char((i * 7 + n) % 255 + 1);
        FeedInPieces(sum, text, random);
        // The name hash equals the CRC of the upper-cased bytes. Python's upper changes ASCII
        // letters only, so other bytes must keep their value.
        EXPECT_EQ(std::to_string(sum.nGetValue()) + " " + std::to_string(nGxHashName(text)), expected.at(n));
        EXPECT_EQ(text.nGetHash(false), sum.nGetValue());
    }
    sum.Update("123456789", 9);
    // The usual CRC-32 of these digits is CBF43926. Without the final inversion it is 340BC6D9,
    // and the string shows the lowest byte first.
    EXPECT_EQ(sum.sGetHexString().View(), "D9C60B34");
}

constexpr char kTwoBlocks[] = "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq";

/// With the end marker and the length that the published digests count on.
std::string Padded(std::string message, bool bigEndian) {
    // The length is taken before the marker is added. For the 56 bytes of kTwoBlocks, the marker
    // and zeros lead to 120 and the length to 128, exactly two blocks.
    const uint64_t bits = message.size() * 8, stored = bigEndian ? __builtin_bswap64(bits) : bits;
    message += '\x80';
    while (message.size() % 64 != 56) message += '\0';
    return message.append(reinterpret_cast<const char*>(&stored), sizeof stored);
}

TEST(CheckSum, TheMD5ChainGivesThePublishedDigestsOfPaddedMessages) {
    const std::pair<std::string, const char*> kCases[] = {
        {"abc", "900150983CD24FB0D6963F7D28E17F72"},
        {kTwoBlocks, "8215EF0796A20BCAAAE116D3876C664A"},
        {std::string(1000000, 'a'), "7707D6AE4E027C70EEA2A935C2296F21"},
    };
    std::mt19937 random(6);
    CGxMD5CheckSum sum;
    for (const auto& [message, digest] : kCases) {
        sum.Reset();
        FeedInPieces(sum, Padded(message, false), random);
        EXPECT_EQ(sum.sGetHexString().View(), digest);
    }
}

TEST(CheckSum, ReadingTheMD5ChainFillsItsBlockWithZeros) {
    CGxMD5CheckSum read, filled;
    // Without any input the chain shows its starting value, so reading must not add a block of
    // zeros.
    EXPECT_EQ(read.sGetHexString().View(), "0123456789ABCDEFFEDCBA9876543210");
    for (std::string piece : {std::string(70, 'x'), std::string("ab")}) {
        read.Update(piece.data(), piece.size());
        // Called for its side effect: it completes the open block.
        read.pGetData();
        // Rounds up to whole blocks, 70 to 128 and 2 to 64, and resize fills up with zeros.
        piece.resize((piece.size() + 63) / 64 * 64);
        filled.Update(piece.data(), piece.size());
    }
    EXPECT_EQ(read.sGetHexString().View(), filled.sGetHexString().View());
}

TEST(CheckSum, TheFiveWordTransformsGiveThePublishedDigests) {
    struct Case {
        void (CGxFiveWordHash::*transform)(const uint32_t*);
        bool bigEndian;
        const char* digest;
    };
    constexpr Case kCases[] = {
        {&CGxFiveWordHash::TransformSHA1, true, "84983E441C3BD26EBAAE4AA1F95129E5E54670F1"},
        {&CGxFiveWordHash::TransformRIPEMD160, false, "12A053384A9C0C88E405A06C27DCF49ADA62EB2B"},
    };
    for (const Case& c : kCases) {
        // SHA-1 reads its words with the highest byte first, so they are swapped on the way in,
        // and the state is swapped back so that its bytes in memory follow the digest. RIPEMD-160
        // needs neither.
        const auto order = [&](auto& words) {
            for (uint32_t& word : words) word = c.bigEndian ? __builtin_bswap32(word) : word;
        };
        uint32_t words[32];
        memcpy(words, Padded(kTwoBlocks, c.bigEndian).data(), sizeof words);
        order(words);
        // A new object for each case, because the transforms continue from the state they find.
        CGxFiveWordHash hash;
        (hash.*c.transform)(words);
        (hash.*c.transform)(words + 16);
        order(hash.anState);
        CGxString digest;
        digest.SetBinary(hash.anState, sizeof hash.anState, true);
        EXPECT_EQ(digest.View(), c.digest);
    }
}

} // namespace
} // namespace CheckSumTest
