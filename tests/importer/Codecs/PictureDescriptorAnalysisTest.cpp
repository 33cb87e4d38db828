/*
 * Builds clips from a descriptor set and, in one test, a patched frame, has them analysed and
 * compares the resulting video info with a table. Coding prepares the options from a label, a
 * function that changes the set and perhaps a company; MakeClip turns them into a clip and
 * Describe yields the result. Each row names just what differs from the values Coding supplies, so
 * a change of those defaults shifts many expectations at once.
 */
#include "importer/Codecs/FakeClip.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace PictureDescriptorAnalysisTest {
using namespace Zarquin;
using namespace test_support;
using mxf_testing::Set;

namespace {

constexpr const char* kMpeg2 = "06.0e.2b.34.04.01.01.03.04.01.02.02.01.04.03.00";
// Differs from kMpeg2 in the fourteenth byte alone. With this label a display width of 1920 does
// not replace the stored 1440; the clip stays 1440 wide and gets pixels of 4:3.
constexpr const char* kXdcam35 = "06.0e.2b.34.04.01.01.03.04.01.02.02.01.03.03.00";

} // namespace

// The pixel aspect follows from picture aspect and size: 1440 x 1080 at 16:9 gives 16 x 1080 / (9
// x 1440) = 4/3. Where no small fraction exists it is cut to ten-thousandths: 17777/10001 x
// 1080/1920 = 0.99986 becomes 9998/10000.
TEST(PictureDescriptorAnalysis, FindsSizeFieldsAndPixelAspect) {
    const struct {
        const char* name;
        const char* coding;
        // Works on the set that Coding has filled. What the function leaves alone keeps its value,
        // so "lower field first" expects a width of 1920 without setting one.
        std::function<void(Set&)> picture;
        int32_t width, height;
        // Segments count as progressive, 0, although they store half the height. Fields give 1
        // unless the dominance says 2.
        int fieldType;
        uint32_t aspectNum, aspectDen;
    } cases[] = {
        {"stored fields", kMpeg2,
         [](Set& s) { s.Put("FrameLayout", 1).Put("StoredWidth", 1440).Put("StoredHeight", 540); }, 1440, 1080, 1, 4,
         3},
        {"lower field first", kMpeg2,
         [](Set& s) { s.Put("FrameLayout", 1).Put("StoredHeight", 540).Put("FieldDominance", 2); }, 1920, 1080, 2, 1,
         1},
        {"display size of one field", kMpeg2,
         [](Set& s) {
             // Both heights are those of one field here, and 540 is doubled to 1080.
             s.Put("FrameLayout", 1).Put("StoredHeight", 540).Put("DisplayWidth", 1920).Put("DisplayHeight", 540);
         },
         1920, 1080, 1, 1, 1},
        {"display size of both fields", kMpeg2,
         [](Set& s) {
             // This display height is already that of the frame; doubling it too would give 2160.
             s.Put("FrameLayout", 1).Put("StoredHeight", 540).Put("DisplayWidth", 1920).Put("DisplayHeight", 1080);
         },
         1920, 1080, 1, 1, 1},
        {"whole macroblocks", kMpeg2, [](Set& s) { s.Put("StoredHeight", 1088); }, 1920, 1080, 0, 1, 1},
        {"whole macroblocks in fields", kMpeg2, [](Set& s) { s.Put("FrameLayout", 1).Put("StoredHeight", 544); }, 1920,
         1080, 1, 1, 1},
        {"fields whose frame's height is stored", kMpeg2, [](Set& s) { s.Put("FrameLayout", 1); }, 1920, 1080, 1, 1, 1},
        {"mixed fields", kMpeg2, [](Set& s) { s.Put("FrameLayout", 3).Put("FieldDominance", 2); }, 1920, 1080, 2, 1, 1},
        {"segments", kMpeg2, [](Set& s) { s.Put("FrameLayout", 4).Put("StoredHeight", 540); }, 1920, 1080, 0, 1, 1},
        {"segments of whole macroblocks", kMpeg2,
         [](Set& s) {
             // Stored, 544 doubles to 1088, which is whole macroblocks; the display height of 540
             // doubles to the 1080 that counts.
             s.Put("FrameLayout", 4).Put("StoredHeight", 544).Put("DisplayWidth", 1920).Put("DisplayHeight", 540);
         },
         1920, 1080, 0, 1, 1},
        {"segments whose frame's height is stored", kMpeg2, [](Set& s) { s.Put("FrameLayout", 4); }, 1920, 1080, 0, 1,
         1},
        {"narrow segments", kMpeg2,
         [](Set& s) {
             s.Put("FrameLayout", 4).Put("StoredWidth", 720).Put("StoredHeight", 288);
             // With 2 x 288 = 576 lines the pixels become 4 x 576 / (3 x 720) = 16/15.
             s.Put("AspectRatio", MSDK::Pro::Types::Rational(4, 3));
         },
         720, 576, 0, 16, 15},
        {"no layout, but the shape of a field", kMpeg2,
         [](Set& s) { s.Remove("FrameLayout").Put("StoredHeight", 540); }, 1920, 1080, 1, 1, 1},
        {"XDCAM HD's wide pixels", kXdcam35,
         [](Set& s) { s.Put("StoredWidth", 1440).Put("DisplayWidth", 1920).Put("DisplayHeight", 1080); }, 1440, 1080, 0,
         4, 3},
        {"no aspect", kMpeg2, [](Set& s) { s.Remove("AspectRatio"); }, 1920, 1080, 0, 1, 1},
        {"an aspect without small numbers", kMpeg2,
         [](Set& s) { s.Put("AspectRatio", MSDK::Pro::Types::Rational(17777, 10001)); }, 1920, 1080, 0, 9998, 10000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto found = Describe(MakeClip(Coding(c.coding, c.picture)));
        ASSERT_TRUE(found);
        const auto& info = found->mVideoInfo;
        EXPECT_EQ(int32_t{info.width}, c.width);
        EXPECT_EQ(int32_t{info.height}, c.height);
        EXPECT_EQ(info.fieldType, c.fieldType);
        EXPECT_EQ(uint32_t{info.pixelAspectNum}, c.aspectNum);
        EXPECT_EQ(uint32_t{info.pixelAspectDen}, c.aspectDen);
    }
}

// Company and version must both fit. The third row shows that a longer company name beginning with
// the same words does not match.
TEST(PictureDescriptorAnalysis, KnowsOldMatroxFiles) {
    const struct {
        const char16_t* company;
        const char16_t* version;
        bool isOld;
    } cases[] = {
        {u"Matrox Electronic", u"3.5", true},
        {u"Matrox Electronic", u"4.0", false},
        {u"Matrox Electronic Systems", u"3.5", false},
    };
    for (const auto& c : cases) {
        auto options = Coding(kMpeg2, {}, c.company);
        options.version = c.version;
        EXPECT_EQ(Describe(MakeClip(options))->mIsOldMatroxFile, c.isOld);
    }
}

// The same 1440 x 1080 that yields 4:3 pixels for MPEG-2 is reported here at its full width of
// 1920 with square pixels.
TEST(PictureDescriptorAnalysis, ThinRastersOfDNxAreShownAtFullWidth) {
    constexpr size_t kWidth = 0x1A, kCompressionID = 0x28;
    // A copy that both cases patch in turn; each overwrites both fields, so nothing of the first
    // case is left in the second.
    auto frame = OpenFfmpegClip(Clip("dnxhd.mxf"))->firstFrame;
    const struct {
        int32_t compressionID, stored, height, shown;
    } cases[] = {{1259, 1440, 1080, 1920}, {1258, 960, 720, 1280}};
    for (const auto& c : cases) {
        std::ranges::copy(mxf_testing::Number(c.stored, 2), frame.begin() + kWidth);
        std::ranges::copy(mxf_testing::Number(c.compressionID, 4), frame.begin() + kCompressionID);
        // The descriptor repeats the width written into the frame, so that stream and metadata do
        // not contradict each other.
        const auto picture = [&](Set& s) { s.Put("StoredWidth", c.stored).Put("StoredHeight", c.height); };
        const auto found =
            Describe(MakeClip(Coding("06.0e.2b.34.04.01.01.0a.04.01.02.02.71.01.00.00", picture), frame));
        ASSERT_TRUE(found);
        EXPECT_EQ(int32_t{found->mVideoInfo.width}, c.shown);
        // Compares numerator with denominator, so square pixels pass in whatever terms they are
        // written.
        EXPECT_EQ(uint32_t{found->mVideoInfo.pixelAspectNum}, uint32_t{found->mVideoInfo.pixelAspectDen});
    }
}
} // namespace PictureDescriptorAnalysisTest
