/*
 * Checks Guid and the 128-bit hash that yields one. The Guid test takes one value through text,
 * UTF-16 text and bytes and back again. The hash test feeds each text to a HashValueMixerState in
 * pieces of every length and compares the result, turned into numbers by AsNumbers, with fixed
 * vectors.
 */
#include "zelcore/Guid.h"

#include <gtest/gtest.h>

#include <string_view>

namespace GuidTest {
using namespace zelcore::utility;

namespace {

/// The form in which the hash's test vectors are published: two 64-bit numbers.
std::pair<uint64_t, uint64_t> AsNumbers(const Guid& guid) {
    uint8_t bytes[16];
    guid.GuidToBytes(bytes);
    uint64_t numbers[2] = {};
    // Reads the bytes as two little-endian numbers: going down from 15, byte 15 ends at the top of
    // numbers[1] and byte 0 at the bottom of numbers[0].
    for (int i = 15; i >= 0; --i) numbers[i / 8] = numbers[i / 8] << 8 | bytes[i];
    return {numbers[0], numbers[1]};
}

} // namespace

TEST(Guid, ReadsAndWritesItsText) {
    const std::string text = "0a1b2c3d-4e5f-6071-8293-a4b5c6d7e8f9";
    const Guid guid(text);
    EXPECT_EQ(guid.AsUTF8String(), text);
    EXPECT_EQ(Guid(u"{0A1B2C3D-4E5F-6071-8293-A4B5C6D7E8F9}"), guid);
    uint8_t bytes[16];
    guid.GuidToBytes(bytes);
    EXPECT_EQ(bytes[0], 0x0A);
    EXPECT_EQ(bytes[15], 0xF9);
    EXPECT_EQ(Guid::FromBytes(bytes), guid);

    // Empty text, a missing digit, a wrong digit, separator or closing bracket all give the
    // default Guid instead of an exception.
    for (const char* bad : {"", "0a1b2c3d-4e5f-6071-8293-a4b5c6d7e8f", "0a1b2c3d-4e5f-6071-8293-a4b5c6d7e8fg",
                            "0a1b2c3d04e5f-6071-8293-a4b5c6d7e8f9", "{0a1b2c3d-4e5f-6071-8293-a4b5c6d7e8f9)"})
        EXPECT_EQ(Guid(bad), Guid()) << bad;
    EXPECT_NE(Guid::CreateUnique(), Guid::CreateUnique());
}

TEST(HashMixer, GivesPublishedResultsHoweverItIsFed) {
    struct Case {
        std::string_view text;
        uint64_t h1, h2;
    };
    constexpr Case kCases[] = {
        {"", 0, 0},
        {"hello", 0xcbd8a7b341bd9b02, 0x5b1e906a48ae1d19},
        {"hello, world", 0x342fac623a5ebc8e, 0x4cdcbc079642414d},
        {"The quick brown fox jumps over the lazy dog.", 0xcd99481f9ee902c9, 0x695da1a38987b6e7},
    };
    for (const Case& c : kCases)
        for (size_t piece = 1; piece <= c.text.size() + 1; ++piece) {
            HashValueMixerState state;
            for (size_t at = 0; at < c.text.size(); at += piece) {
                const std::string_view part = c.text.substr(at, piece);
                UpdateHashState(state, part.data(), part.size());
                GetHashResult(state); // does not end it
            }
            EXPECT_EQ(AsNumbers(GetHashResult(state)), std::pair(c.h1, c.h2)) << c.text << " by " << piece;
        }
}
} // namespace GuidTest
