/*
 * Checks three functions that interpret DNxHD and DNxHR compression identifiers: one gives the
 * compressed frame size, one the name, one the field order. They work on plain numbers, so no
 * stream is decoded and the tests share no state. Sizes and field orders run through tables, where
 * a new case is one more row.
 */
#include "Pakrill/DNx.h"

#include <gtest/gtest.h>

namespace DNxTest {
using namespace Pakrill;

// Frame sizes as ffmpeg's encoder writes them (packet sizes that ffprobe shows).
TEST(DNx, FrameSizesFollowFromIdentifierAndPicture) {
    struct Case {
        int32_t id, width, height, bytes;
    };
    // A size of 0 means refused, as for 1236 or a negative width. 1253 gets its size even for a
    // 0x0 picture, so there the identifier alone decides.
    constexpr Case kCases[] = {
        {1238, 1920, 1080, 917504},  {1244, 1920, 1080, 606208}, {1253, 0, 0, 188416},
        {1272, 1280, 720, 405504},   {1274, 256, 128, 8192},     {1270, 1920, 1080, 1835008},
        {1271, 3840, 2160, 3641344}, {1270, 65535, 65535, 0}, // more than a frame can have
        {1270, -16, 16, 0},          {1236, 1920, 1080, 0},
    };
    for (const Case& c : kCases) {
        EXPECT_EQ(GetCompressedFrameSizeFromCompressionID(c.id, c.width, c.height), c.bytes) << c.id << " " << c.width;
    }
}

TEST(DNx, NamesOfIdentifiers) {
    std::u16string name = u"before";
    EXPECT_FALSE(GetCompressionIDName(1239, name));
    EXPECT_EQ(name, u"before");
    EXPECT_TRUE(GetCompressionIDName(1271, name));
    EXPECT_EQ(name, u"HQX");
    EXPECT_TRUE(GetCompressionIDName(1235, name));
    EXPECT_EQ(name, u"1235");
}

TEST(DNx, FieldTypeComesFromTheIdentifierBeforeTheHeader) {
    struct Case {
        const char* name;
        int32_t id;
        bool interlaced;
        uint8_t fieldByte;
        // In both, 0 is progressive, 1 upper field first and 2 lower field first.
        char fieldType, settled;
        bool inconsistent;
    };
    constexpr Case kCases[] = {
        {"progressive identifier, interlaced header", 1237, true, 1, 1, 0, true},
        {"interlaced identifier, progressive metadata", 1242, true, 1, 0, 1, false},
        {"lower field first stays", 1242, true, 2, 2, 2, false},
        {"field byte 3 means upper field first", 1242, true, 3, 2, 1, false},
        {"any size: the header decides", 1272, true, 1, 0, 1, false},
        {"any size, progressive", 1272, false, 0, 2, 0, false},
    };
    for (const Case& c : kCases) {
        char fieldType = c.fieldType;
        // Starts as the opposite of the expected value, so a function that forgets to write it
        // fails.
        bool inconsistent = !c.inconsistent, flag = true;
        GetFieldTypeAndConsistencyInfo(c.id, c.interlaced, c.fieldByte, fieldType, inconsistent, flag);
        EXPECT_EQ(fieldType, c.settled) << c.name;
        EXPECT_EQ(inconsistent, c.inconsistent) << c.name;
        EXPECT_TRUE(flag) << c.name;
    }
}
} // namespace DNxTest
