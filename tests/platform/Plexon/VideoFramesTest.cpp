/*
 * Checks how video frames are created, cut into sub-frames and wrapped as QPix. A sub-frame is a
 * view: it points into the pixels of its parent instead of copying them, so its area must start at
 * a byte where a pixel group begins. The tests reach pixels through IVideoFrameMemoryAccess, which
 * each frame is queried for.
 */
#include "Plexon/VideoFrames.h"

#include "Quorbit/Quorbit.h"

#include <gtest/gtest.h>

namespace VideoFramesTest {
namespace {

zelmediatypes::PixelFormat GetFormat(const char (&name)[5]) {
    return QB::SDKToBEPixelFormat(MakePixelFormatName(name));
}

// The unusual aspect ratio lets the sub-frame test see that it is inherited.
PX::VideoFrameRef MakeFrame(const char (&format)[5], int32_t width, int32_t height) {
    PX::VideoFrameRef frame;
    PX::CreateVideoFrame(frame, GetFormat(format), width, height, zelmediatypes::kPixelAspectRatio_DVPAL);
    return frame;
}

TEST(VideoFrames, AreMadeOfPicturesOnly) {
    struct Case {
        char format[5];
        int32_t width, height;
        uint64_t bytes; // 0: refused
    };
    // 65535 is the largest side: 65535 * 4 bytes are 262140. For the compressed dvn2 the size is
    // that of one DV frame.
    constexpr Case kCases[] = {
        {"bgra", 65535, 1, 262140}, {"bgra", 65536, 1, 0}, {"bgra", 0, 16, 0},         {"bgra", 16, -1, 0},
        {"@MIX", 16, 16, 0},        {"badf", 16, 16, 0},   {"dvn2", 720, 480, 120000},
    };
    for (const Case& test : kCases) {
        PX::VideoFrameRef frame;
        const int32_t result = PX::CreateVideoFrame(frame, GetFormat(test.format), test.width, test.height, {});
        EXPECT_EQ(result >= 0, test.bytes > 0) << test.format;
        EXPECT_EQ(static_cast<bool>(frame), test.bytes > 0) << test.format;
        if (!frame) continue;
        EXPECT_EQ(frame.Query<PX::IVideoFrameMemoryAccess>()->GetImageSize(), test.bytes);
    }
}

TEST(VideoFrames, SubFramesShareTheirPixels) {
    struct Case {
        char format[5];
        zelmediatypes::Rect area;
        int32_t offset; // of the first byte; -1: refused
    };
    // Areas are left, top, right, bottom, with the last two exclusive, so 5 to 5 is empty. In uyv7
    // two pixels share four bytes, so x = 5 would split a pair. In v211 6 pixels take 16 bytes, so
    // a row of 96 has 256. nv12 is refused even for an area that bgra accepts.
    constexpr Case kCases[] = {
        {"bgra", {0, 0, 96, 30}, 0},         {"bgra", {5, 2, 6, 3}, 2 * 96 * 4 + 5 * 4},
        {"bgra", {5, 2, 97, 3}, -1},         {"bgra", {5, 2, 5, 3}, -1},
        {"uyv7", {4, 1, 10, 5}, 96 * 2 + 8}, {"uyv7", {5, 1, 10, 5}, -1},
        {"v211", {6, 1, 12, 5}, 256 + 16},   {"nv12", {0, 0, 96, 30}, -1},
    };
    for (const Case& test : kCases) {
        const PX::VideoFrameRef frame = MakeFrame(test.format, 96, 32);
        const PX::VideoFrameRef part = PX::CreateVideoSubFrame(frame, test.area);
        ASSERT_EQ(static_cast<bool>(part), test.offset >= 0) << test.format << &test - kCases;
        if (!part) continue;
        const auto* pixels = static_cast<uint8_t*>(frame.Query<PX::IVideoFrameMemoryAccess>()->GetData());
        EXPECT_EQ(part.Query<PX::IVideoFrameMemoryAccess>()->GetData(), pixels + test.offset) << test.format;
        EXPECT_EQ(part->GetBounds().GetWidth(), test.area.GetWidth());
        EXPECT_EQ(part->GetPixelAspectRatio(), zelmediatypes::kPixelAspectRatio_DVPAL);
    }
}

TEST(VideoFrames, QPixOutlivesItsFrame) {
    PX::VideoFrameRef frame = MakeFrame("bgra", 3, 2);
    frame.Query<QB::IVideoFrameClearable>()->Clear();
    const host::QPixReference part(PX::NewQPixFromVideoFrame(PX::CreateVideoSubFrame(frame, {1, 1, 3, 2})));
    // Index 4 is x = 1 in row 1 of a picture 3 wide, the first pixel of the part. Writing after
    // the QPix was made proves that it shares the memory.
    static_cast<uint32_t*>(frame.Query<PX::IVideoFrameMemoryAccess>()->GetData())[4] = 0x01020304;
    // Drops the test's last reference to the frame; from here on the QPix alone must keep the
    // pixels alive.
    frame = {};
    const auto* pixels = reinterpret_cast<const uint32_t*>(host::GetPicture(part.get()).pixels.get());
    EXPECT_EQ(pixels[0], 0x01020304u);
    EXPECT_EQ(pixels[1], 0u);
}

} // namespace
} // namespace VideoFramesTest
