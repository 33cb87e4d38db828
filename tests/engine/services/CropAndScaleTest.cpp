/*
 * Exercises the small text languages for cropping and scaling: a text is parsed into a record, the
 * record is resolved against an image size, and its written form must parse back to an equal
 * record. Parsed and ExpectFault are templates, so both record types take the same path. Parsing
 * consumes its text, which lets the last test read two options from one command line.
 */
#include "foundation/GxString.h"
#include "services/GxCropSpecification.h"
#include "services/GxResampleSpecification.h"

#include <gtest/gtest.h>

namespace CropAndScaleTest {
namespace {

using Crop = CGxCropSpecification;
using Scale = CGxResampleSpecification;
using Edges = std::array<int32_t, 4>;

// Takes the text by value because parsing cuts it. The position starts at 1 so that the 0 of a
// success is seen to be written. After a failure the caller goes on with a default record.
template <class Record>
Record Parsed(CGxString text) {
    uint32_t position = 1;
    CGxString message;
    const auto record = Record::poParse(text, position, message);
    EXPECT_TRUE(record && position == 0) << message.View();
    return record ? *record : Record();
}

Edges Kept(const Crop& crop, uint32_t width, uint32_t height, bool noClip = false) {
    CGxRect rect;
    crop.Resolve(width, height, rect, noClip);
    return {rect.left, rect.top, rect.right, rect.bottom};
}

struct Fault {
    const char* text;
    // Counted in characters, but no index into the caller's text, as it can exceed the length: 16
    // 9 100:50 has 11 characters and is reported at 13.
    uint32_t position;
    const char* message;
};

template <class Record>
void ExpectFault(const Fault& fault) {
    // Message, position and record start with values that a fault must replace: even an empty
    // message overwrites the old one, and the record returns to its default.
    SCOPED_TRACE(fault.text);
    CGxString text = fault.text, message = "stale";
    uint32_t position = 99;
    Record record = Parsed<Record>("1 1");
    EXPECT_FALSE(record.bParse(text, position, message));
    EXPECT_EQ(position, fault.position);
    EXPECT_EQ(message.View(), fault.message);
    EXPECT_TRUE(record == Record());
}

// One or two numbers alone mean width and height, three or four mean left, top, width and height;
// a crop without a fixed side is centred. For 101 the left edge is (1440 - 101) / 2 = 669.5, cut
// to 669. For l40 b80 w1:h2 the height is 1000, the width 500 and the left edge 40 + (1400 - 500)
// / 2 = 490. A crop that leaves no pixel gives the whole image.
TEST(Crop, TextsResolveToPixelsAndReadBackFromTheirWrittenForm) {
    constexpr Edges kWhole = {0, 0, 1440, 1080};
    constexpr struct {
        const char* text;
        const char* written;
        Edges kept;
    } kCases[] = {
        {"720 50%", "W720 H50%", {360, 270, 1080, 810}},
        {"101", "W101", {669, 0, 770, 1080}},
        {"16:9", "W16 : H9", {0, 135, 1440, 945}},
        {"1 : 1", "W1 : H1", {180, 0, 1260, 1080}},
        {"l40 b80 w1:h2", "L40 W1 : H2 B80", {490, 0, 990, 1000}},
        {"  R10%  l10%", "L10% R10%", {144, 0, 1296, 1080}},
        {"10 10 100", "L10 T10 W100", {10, 10, 110, 1080}},
        {".5 10.49 25% 50%", "L0.5 T10.49 W25% H50%", {1, 10, 361, 550}},
        {"10 w50", "L10 W50", {10, 0, 60, 1080}},
        {"r40 w100 b80", "W100 R40 B80", {1300, 0, 1400, 1000}},
        {"l5 r5 w100", "L5 W100 R5", {5, 0, 105, 1080}},
        {"l1400 w100", "L1400 W100", {1400, 0, 1440, 1080}},
        {"t5 w1e10", "T5 W10000000000", {0, 5, 1440, 1080}},
        {"l1500 w100", "L1500 W100", kWhole},
        {"l3e9 r3e9", "L3000000000 R3000000000", kWhole},
        {"l10 w0:h9", "L10 W0 : H9", kWhole},
        {"1000000:1", "W1000000 : H1", kWhole},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        const Crop crop = Parsed<Crop>(c.text);
        EXPECT_EQ(Kept(crop, 1440, 1080), c.kept);
        EXPECT_EQ(crop.Format().View(), c.written);
        EXPECT_TRUE(Parsed<Crop>(c.written) == crop);
        EXPECT_FALSE(crop == Crop());
    }
    EXPECT_EQ(Kept(Parsed<Crop>("l1500 w100 h2000"), 1440, 1080, true), (Edges{1500, -460, 1600, 1540}));
}

TEST(Crop, TheNextOfAChainCutsInsideTheFirst) {
    Crop crop = Parsed<Crop>("l0 w100%");
    EXPECT_TRUE(crop.bIsIdentity());
    crop.next = std::make_shared<Crop>(Parsed<Crop>("l50% t10"));
    EXPECT_FALSE(crop.bIsIdentity());
    crop.left.value = 100;
    crop.width.value = 40;
    // Only the values were changed, so the width is still in percent and the first crop keeps 100
    // to 500. The next one takes its half from those 400, which gives 100 + 200 = 300.
    EXPECT_EQ(Kept(crop, 1000, 500), (Edges{300, 10, 500, 500}));
    crop.right.value = 1;
    EXPECT_TRUE(crop.bIsSet());
    crop.next = nullptr;
    EXPECT_FALSE(crop.bIsSet());
    EXPECT_FALSE(Crop().bIsSet());
}

TEST(Crop, NamesTheTermsThatConflict) {
    // The flags: left, top, right, bottom, width, height, aspect width, aspect height.
    constexpr std::tuple<const char*, bool, const char*> kCases[] = {
        {"l1 r1 t1 h1", true, "--------"}, {"l1 r1 w1", false, "x-x-x---"}, {"t1 b1 h1 w1", false, "-x-x-x--"},
        {"l1 r1 w4:h3", true, "--------"}, {"w4:", false, "-------x"},      {":h3", false, "------x-"},
        {"0:3", false, "--------"},
    };
    // 0:3 is unsound without raising a flag, so the result must be read as well as the flags.
    for (const auto& [text, sound, expected] : kCases) {
        const Crop crop = Parsed<Crop>(text);
        bool in[8] = {};
        EXPECT_EQ(crop.GetConflicts(in[0], in[1], in[2], in[3], in[4], in[5], in[6], in[7]), sound) << text;
        EXPECT_EQ(crop.bIsSet(), sound) << text;
        std::string flags;
        for (const bool flag : in) flags += flag ? 'x' : '-';
        EXPECT_EQ(flags, expected) << text;
    }
}

TEST(Crop, FaultyTextsAreExplained) {
    constexpr Fault kFaults[] = {
        {"w50 10 h3", 7, "Use specifier T L R B W H on number in crop parameter"},
        {"w%", 2, "Missing parameter in crop command line"},
        {"l-1", 3, "Number expected in crop parameter"},
        {"wnan", 4, "Number expected in crop parameter"},
        {"1 2x", 4, "Number expected in crop parameter"},
        {"1 2 3 4 5", 9, "Too many parameters in crop"},
        {"X5%", 3, "Unknown specifier in crop command line: x5%"},
        {"16 9 100:50", 13, "Aspect ratio crop needs T L R B W H specifiers or no more than two parameters"},
        {"", 0, ""},
    };
    for (const Fault& fault : kFaults) ExpectFault<Crop>(fault);
}

// Without fit, a zero stands for the side that follows from the other by the image's ratio: w960
// h0 gives 960 * 1080 / 1920 = 540. With fit the sizes are a box: 50% by 25% is 960 by 270, and
// the largest 16:9 picture inside is 480 by 270.
TEST(Scale, TextsResolveToPixelsAndReadBackFromTheirWrittenForm) {
    using Size = std::pair<uint32_t, uint32_t>;
    constexpr std::tuple<const char*, const char*, Size> kCases[] = {
        {"W960", "W960", {960, 1080}},
        {"w960\th0", "W960 H0", {960, 540}},
        {"0\r\n50%", "W0 H50%", {960, 540}},
        {"0 0", "W0 H0", {1920, 1080}},
        {"W20 50.5", "W20 H50.5", {20, 51}},
        {"H20 50 h30", "W50 H30", {50, 30}},
        {"fit W50% H25%", "fit W50% H25%", {480, 270}},
        {"3840 3840 FIT", "fit W3840 H3840", {3840, 2160}},
        {"fit 3840", "fit W3840", {1920, 1080}},
        {"fit 0 100", "fit W0 H100", {1920, 1080}},
        {"0 1e12", "W0 H1000000000000", {INT32_MAX, INT32_MAX}},
    };
    for (const auto& [text, written, expected] : kCases) {
        SCOPED_TRACE(text);
        const Scale scale = Parsed<Scale>(text);
        Size size;
        scale.Resolve(1920, 1080, size.first, size.second);
        EXPECT_EQ(size, expected);
        scale.Resolve(0, 1080, size.first, size.second);
        EXPECT_EQ(size, Size(0, 1080));
        EXPECT_EQ(scale.Format().View(), written);
        EXPECT_TRUE(Parsed<Scale>(written) == scale);
        // Identity goes by the terms and not by the outcome: 0 0 gives back the image size and is
        // still no identity.
        EXPECT_FALSE(scale.bIsIdentity());
    }
    EXPECT_TRUE(Parsed<Scale>("fit h100%").bIsIdentity());
    EXPECT_FALSE(Parsed<Scale>("h100").bIsIdentity());
}

TEST(Scale, FaultyTextsAreExplained) {
    constexpr Fault kFaults[] = {
        {"50 W20 fit", 7, "Use specifier W H on number in scale parameter"},
        {"W", 1, "Missing parameter in scale command line"},
        {"%", 1, "Missing parameter in scale command line"},
        {"-5", 2, "Number expected in scale parameters"},
        {"1 2 3", 5, "Too many parameter in scale command line"},
        {"fit", 3, ""},
    };
    for (const Fault& fault : kFaults) ExpectFault<Scale>(fault);
}

// Parsing stops before a hyphen that begins an option and drops the blanks in front of it, so
// bCutPrefix finds -scale at the start. With -out x left, neither parser finds a term and both
// give null.
TEST(CropAndScale, LeaveTheCallersNextOptionInTheText) {
    CGxString text = "10 20  -scale W50% -out x", message;
    uint32_t position;
    EXPECT_TRUE(Crop().bParse(text, position, message));
    ASSERT_TRUE(text.bCutPrefix("-scale"));
    EXPECT_TRUE(Scale().bParse(text, position, message));
    EXPECT_EQ(text.View(), "-out x");
    EXPECT_FALSE(Crop::poParse(text, position, message) || Scale::poParse(text, position, message));
}

} // namespace
} // namespace CropAndScaleTest
