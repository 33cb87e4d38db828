/*
 * Takes four-letter names through the whole chain of pixel format calls: name to format, format to
 * the renderer's own code, and from these the bytes of a row and of a picture. Each row of the
 * table is one such trip, so a wrong code in the middle also shows in the row bytes.
 */
#include "zelmediatypes/PixelFormat.h"

#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"

#include <gtest/gtest.h>

namespace PixelFormatTest {
namespace {

TEST(PixelFormat, TellsAttributesRowsAndSizes) {
    struct Case {
        char name[5];
        uint32_t attributes; // 0: only the renderer's code is given
        int32_t rendererFormat;
        int32_t width, height;
        int32_t rowBytes;
        uint64_t size;
    };
    // Odd widths show the rounding. In v21f 48 pixels fill 128 bytes, so 49 take 256; uyvy stores
    // pixels in pairs of 4 bytes, so 3 take 8.
    constexpr Case kCases[] = {
        {"bgra", 0x80120, 0x12200, 1920, 1080, 7680, 8294400},
        {"Bgra", 0x80124, 0x12280, 7, 3, 56, 168},
        {"Bgrx", 0x80324, 0x32280, 7, 3, 56, 168},
        {"BGra", 0x8013A, 0x13340, 7, 3, 112, 336},
        {"v211", 0, 0xA71, 1920, 1080, 5120, 5529600},
        {"v21f", 0, 0x271, 49, 2, 256, 512},
        {"uyvy", 0, 0x8A11, 3, 2, 8, 16},
        {"y210", 0, 0x34A51, 3, 2, 16, 32},
        // Luma 33 x 3 in rows of 64, then chroma of 2 rows.
        {"nv12", 0, 0xD000A31, 33, 3, 64, 64 * 5},
        {"yvi7", 0, 0x9080A31, 33, 3, 64, 64 * 3 + 2 * 32 * 2},
        {"Yv1F", 0, 0x90002B1, 1920, 1080, 3840, 6220800},
        {"RGB1", 0, 0x240, 5, 2, 20, 40},
        {"dvp5", 0, 0x4008801, 720, 576, 0, 288000},
        {"@MIX", 0, 0, 16, 16, 0, 0},
        {"badf", 0, 0, 16, 16, 0, 0},
    };
    for (const Case& test : kCases) {
        const zelmediatypes::PixelFormat format = QB::SDKToBEPixelFormat(MakePixelFormatName(test.name));
        EXPECT_EQ(static_cast<uint32_t>(format), MakePixelFormatName(test.name));
        // The upper 32 bits hold the attributes, the lower ones the name.
        EXPECT_TRUE(test.attributes == 0 || format >> 32 == test.attributes) << test.name;
        const int32_t renderer = SV_ZELPixelFormatToSVPixelFormat(format);
        EXPECT_EQ(renderer, test.rendererFormat) << test.name << std::hex << " " << renderer;
        EXPECT_EQ(SV_GetRowBytes(renderer, test.width), test.rowBytes) << test.name;
        EXPECT_EQ(zelmediatypes::PixelFormatSize(format, test.width, test.height), test.size) << test.name;
    }
}

} // namespace
} // namespace PixelFormatTest
