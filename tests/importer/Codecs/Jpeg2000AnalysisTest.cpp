/*
 * Checks how JPEG 2000 clips are described: component order, colour space and depth from the label
 * and pixel layout, the chroma formats taken, the pairing of fields, and the mastering display.
 * Each test builds a clip from a label and picture descriptor, calls Describe and reads the
 * decoder parameters back, mostly through Parameter. An empty result means that no codec took the
 * clip, which several cases expect.
 */
#include "importer/Codecs/FakeClip.h"

#include <gtest/gtest.h>

namespace Jpeg2000AnalysisTest {
using namespace Zarquin;
using namespace test_support;
using mxf_testing::Bytes;
using mxf_testing::Set;

namespace {

constexpr const char* kJ2K = "06.0e.2b.34.04.01.01.07.04.01.02.02.03.01.01.00";
constexpr const char* kCinema = "06.0e.2b.34.04.01.01.09.04.01.02.02.03.01.01.03";
constexpr const char* kInteroperableMaster = "06.0e.2b.34.04.01.01.0d.04.01.02.02.03.01.02.03";

// Gives -1 for a key that is not set, a value that no test here expects, so a missing parameter
// fails the comparison instead of passing as 0.
int32_t Parameter(const EssenceDescriptor& descriptor, const char* key) {
    int32_t value = -1;
    descriptor.mDecoderParameters.GetValue(key, value);
    return value;
}

// A layout is a list of pairs, a component letter and its depth, in a fixed 16 bytes. The zeros
// added here end the list: three components fill 6 bytes and leave 10 of zero.
Bytes Layout(Bytes components) {
    components.resize(16);
    return components;
}

} // namespace

TEST(Jpeg2000Analysis, FindsComponentsAndDepthOfRGBAndXYZ) {
    // The cinema label means XYZ even where the layout says RGB, whereas the interoperable master
    // follows its layout. Without a layout, 8 bit RGB is assumed. Differing depths, a single
    // component and five components are refused.
    const struct {
        const char* name;
        const char* coding;
        std::function<void(Set&)> picture;
        VmPixelFormat format; ///< 0: refused
        // The order holds one component index per byte. Alpha adds index 3 at the top, which turns
        // 0x000102 into 0x03000102.
        int32_t order, isXYZ, depth;
        const char16_t* analysis;
    } cases[] = {
        {"digital cinema", kCinema,
         [](Set& s) {
             s.PutBytes("PixelLayout", Layout({'X', 12, 'Y', 12, 'Z', 12}));
         },
         "BGrx"_format, 0x000102, 1, 12, u"XYZ 4:4:4 12 bit\nJPEG 2000\n"},
        {"digital cinema that says RGB", kCinema,
         [](Set& s) {
             s.PutBytes("PixelLayout", Layout({'R', 12, 'G', 12, 'B', 12}));
         },
         "BGrx"_format, 0x000102, 1, 12, u"XYZ 4:4:4 12 bit\nJPEG 2000\n"},
        {"interoperable master", kInteroperableMaster,
         [](Set& s) {
             s.PutBytes("PixelLayout", Layout({'R', 12, 'G', 12, 'B', 12}));
         },
         "BGrx"_format, 0x000102, 0, 12, u"RGB 4:4:4 12 bit\nJPEG 2000\n"},
        {"interoperable master in XYZ", kInteroperableMaster,
         [](Set& s) {
             s.PutBytes("PixelLayout", Layout({'X', 12, 'Y', 12, 'Z', 12}));
         },
         "BGrx"_format, 0x000102, 1, 12, u"XYZ 4:4:4 12 bit\nJPEG 2000\n"},
        {"8 bits with alpha", kJ2K,
         [](Set& s) {
             s.PutBytes("PixelLayout", Layout({'R', 8, 'G', 8, 'B', 8, 'A', 8}));
         },
         "bgra"_format, 0x03000102, 0, 8, u"RGBA 4:4:4:4 8 bit\nJPEG 2000\n"},
        {"10 bits with alpha", kJ2K,
         [](Set& s) {
             s.PutBytes("PixelLayout", Layout({'R', 10, 'G', 10, 'B', 10, 'A', 10}));
         },
         "BGRa"_format, 0x03000102, 0, 10, u"RGBA 4:4:4:4 10 bit\nJPEG 2000\n"},
        {"no layout", kJ2K, [](Set&) {}, "bgrx"_format, 0x000102, 0, 8, u"RGB 4:4:4 8 bit\nJPEG 2000\n"},
        {"depths differ", kJ2K,
         [](Set& s) {
             s.PutBytes("PixelLayout", Layout({'R', 8, 'G', 10, 'B', 8}));
         },
         0, 0, 0, 0, u""},
        {"luminance only", kJ2K,
         [](Set& s) {
             s.PutBytes("PixelLayout", Layout({'G', 8}));
         },
         0, 0, 0, 0, u""},
        {"five components", kCinema,
         [](Set& s) {
             s.PutBytes("PixelLayout", Layout({'X', 8, 'Y', 8, 'Z', 8, 'A', 8, 'F', 8}));
         },
         0, 0, 0, 0, u""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto found = Describe(MakeClip(Coding(c.coding, c.picture, u"Test", "RGBAEssenceDescriptor")));
        // Compares being taken with being expected, so a refused clip passes here and the loop
        // goes on. A mismatch ends the test before the null pointer could be used.
        ASSERT_EQ(found != nullptr, c.format != 0);
        if (!found) continue;
        EXPECT_EQ(found->mPixelFormat, c.format);
        EXPECT_EQ(Parameter(*found, "KakaduComponentOrder"), c.order);
        EXPECT_EQ(Parameter(*found, "KakaduColorspace"), c.isXYZ);
        EXPECT_EQ(Parameter(*found, "KakaduBitDepth"), c.depth);
        EXPECT_EQ(found->mAnalysisText, c.analysis);
    }
}

TEST(Jpeg2000Analysis, TakesOnly422OfYCbCr) {
    const struct {
        // Horizontal and vertical steps of the chroma samples: 2, 1 is 4:2:2; the others are
        // 4:4:4, 4:2:0 and 4:1:1.
        int horizontal, vertical;
        bool isTaken;
    } cases[] = {{2, 1, true}, {1, 1, false}, {2, 2, false}, {4, 1, false}};
    for (const auto& c : cases) {
        const auto found = Describe(MakeClip(Coding(kJ2K, [&](Set& s) {
            s.Put("HorizontalSubsampling", c.horizontal).Put("VerticalSubsampling", c.vertical);
        })));
        EXPECT_EQ(found != nullptr, c.isTaken) << c.horizontal << ", " << c.vertical;
    }
}

TEST(Jpeg2000Analysis, NeedsBothFieldsInOnePacket) {
    // The start of a codestream, the markers SOC (FF4F) and SIZ (FF51). Joined to itself it looks
    // like a packet of two codestreams, one for each field.
    const Bytes field = {0xFF, 0x4F, 0xFF, 0x51, 0, 0, 0, 0};
    // Layout 1 keeps the fields apart, so the stored height is that of one field, 540 of 1080
    // lines.
    const auto options = Coding(kJ2K, [](Set& s) { s.Put("FrameLayout", 1).Put("StoredHeight", 540); });
    using mxf_testing::operator+;
    EXPECT_FALSE(Describe(MakeClip(options, field)));
    const auto woven = Describe(MakeClip(options, field + field));
    ASSERT_TRUE(woven);
    EXPECT_EQ(Parameter(*woven, "KakaduFieldType"), 1);

    // Mixed fields are one picture, segments are woven though they make a progressive one.
    EXPECT_TRUE(Describe(MakeClip(Coding(kJ2K, [](Set& s) { s.Put("FrameLayout", 3); }), field)));
    // Layout 4 stores a progressive frame as two segments. The packet therefore needs two
    // codestreams as fields do, and the decoder must weave them, while the video info says
    // progressive.
    const auto segments = Coding(kJ2K, [](Set& s) { s.Put("FrameLayout", 4).Put("StoredHeight", 540); });
    EXPECT_FALSE(Describe(MakeClip(segments, field)));
    const auto progressive = Describe(MakeClip(segments, field + field));
    ASSERT_TRUE(progressive);
    EXPECT_EQ(progressive->mVideoInfo.fieldType, 0);
    EXPECT_EQ(Parameter(*progressive, "KakaduFieldType"), 1);
}

TEST(Jpeg2000Analysis, PassesTheMasteringDisplayOfPQ) {
    const auto clip = MakeClip(Coding(kJ2K));
    // Setting this also makes the clip report global HDR data. The pairs are red, blue, green, so
    // green x is the fifth number; a reader that assumed red, green, blue would pass 0.15.
    clip->masteringPrimaries = {0.68f, 0.32f, 0.15f, 0.06f, 0.265f, 0.69f};
    clip->hasDolbyMetadata = true;
    const auto found = Describe(clip);
    float greenX = 0;
    EXPECT_TRUE(found->mDecoderParameters.GetValue("KakaduColorPrimaries_GreenX", greenX));
    EXPECT_EQ(greenX, 0.265f);
    // The format for Dolby metadata has to be the last one on offer.
    EXPECT_EQ(found->mDecodeFormats.back().pixelFormat, "@DVM"_format);
}
} // namespace Jpeg2000AnalysisTest
