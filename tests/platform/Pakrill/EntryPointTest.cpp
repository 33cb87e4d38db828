/*
 * Feeds hand-written H.264 and HEVC pictures to IsEntryPoint, which tells whether a decoder can
 * start there. The low five bits of an H.264 unit's first byte are its type: 0x65 is a key slice
 * (5), 0x67 parameters (7), 0x41 an ordinary slice (1), 6 a message.
 */
#include "Pakrill/EntryPoint.h"

#include <gtest/gtest.h>

#include <vector>

namespace EntryPointTest {
TEST(EntryPoint, PicturesTellWhetherDecodingCanStartWithThem) {
    const struct {
        const char* what;
        bool expected;
        // A recovery point counts only if it recovers at once: 0xC4 starts with a 1 bit, a frame
        // count of 0, while 9, 0x50 codes 17 and outweighs the parameters before it. The 3 in 0,
        // 0, 3, 0, 9 is no payload; counting it would misplace the next message.
        std::vector<uint8_t> picture;
        // HEVC keeps the type in the six bits above the lowest: 0x2A is 21, clean random access.
        bool isHEVC = false;
    } cases[] = {
        {"key frame", true, {0, 0, 0, 1, 9, 16, 0, 0, 1, 0x65, 1}},
        {"parameters", true, {0, 0, 1, 0x67, 1, 2, 0, 0, 1, 0x68, 1, 0, 0, 1, 0x41, 1}},
        {"recovery point", true, {0, 0, 1, 6, 6, 1, 0xC4, 0x80, 0, 0, 1, 0x41, 1}},
        {"behind another message whose zeros are protected", true, {0, 0, 1, 6,    5,    4, 0, 0, 3,    0,
                                                                    9, 6, 1, 0xC4, 0x80, 0, 0, 1, 0x41, 1}},
        {"scene that is renewed bit by bit", false, {0, 0, 1, 0x67, 1,    2, 0, 0, 1,    6,
                                                     6, 2, 9, 0x50, 0x80, 0, 0, 1, 0x41, 1}},
        {"another message", false, {0, 0, 1, 6, 5, 2, 6, 1, 0x80, 0, 0, 1, 0x41, 1}},
        {"message that breaks off", false, {0, 0, 1, 6, 0xFF, 0xFF}},
        {"parameters behind the first slice", false, {0, 0, 1, 0x41, 1, 0, 0, 1, 0x67, 1}},
        {"nothing", false, {}},
        {"clean random access", true, {0, 0, 1, 0x46, 1, 0x50, 0, 0, 1, 0x2A, 1}, true},
        {"parameters of HEVC", true, {0, 0, 1, 0x42, 1, 1, 0, 0, 1, 0x02, 1}, true},
        {"trailing picture", false, {0, 0, 1, 0x46, 1, 0x50, 0, 0, 1, 0x02, 1}, true},
    };
    for (const auto& test : cases)
        EXPECT_EQ(Pakrill::IsEntryPoint(test.picture, test.isHEVC), test.expected) << test.what;
}
} // namespace EntryPointTest
