/*
 * Asks an importer to describe itself and its clips, and checks the records it fills in and the
 * codes it returns. Some tests call handlers directly on a Clip whose file and essence are set by
 * hand; others go through HostedImporter and HostedClip with numbered selectors and real test
 * clips, opening and describing a clip before asking about it. Switch turns on debug entries that
 * change some of the answers, and takes them away again so that later tests do not see them.
 */
#include "Clips/ParentMediaContainer.h"
#include "Codecs/CodecFamilies.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/Zarquin.h"
#include "importer/support/HostedClip.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

#include <cstring>

namespace DescriptiveSelectorsTest {
using namespace Zarquin;
using test_support::HostedClip;
using test_support::HostedImporter;

namespace {

/// An instance whose clip a test describes by hand.
struct Clip : Zarquin::Zarquin {
    // The file and the essence are members with initializers, so they exist before this body runs.
    // The instance shares both, and a test may change them after construction and have the
    // handlers see it.
    Clip() {
        const auto segment = std::make_shared<MediaSegment>();
        segment->mVideoFile = file;
        mContainer->mSegments = {segment};
        mEssenceDescriptor = essence;
    }

    const std::shared_ptr<MediaFileDescriptor> file = std::make_shared<MediaFileDescriptor>(u"clip.mxf", 0);
    const std::shared_ptr<EssenceDescriptor> essence = std::make_shared<OmnivorousEssenceDescriptor>();
};

/// Switches of the debug database for a scope.
struct Switch {
    // The destructor removes the entry and does not restore an earlier value, so two switches for
    // one key must not overlap. Only the pointer to the key is kept; the text must live as long as
    // the switch, as a literal does.
    explicit Switch(const char* key) : key(key) { zelcore::debug::DebugDatabase::Instance().SetEntry(key, "true"); }
    ~Switch() { zelcore::debug::DebugDatabase::Instance().RemoveEntry(key); }
    const char* key;
};

// Takes the bytes as they lie in memory, so a failed comparison shows readable text such as bgra
// instead of a number.
std::string ToText(VmPixelFormat format) { return {reinterpret_cast<const char*>(&format), sizeof(format)}; }

} // namespace

TEST(DescriptiveSelectors, TellTheFileTypeOnce) {
    const HostedImporter importer;
    host::FormatRecord record;
    // With no zero byte left in the record, a terminator that the importer forgets to write cannot
    // go unnoticed.
    std::memset(&record, 0xFF, sizeof(record));
    ASSERT_EQ(importer.Call(14, nullptr, &record), host::kNoError);
    EXPECT_EQ(record.fileType, "MXFF"_codec);
    EXPECT_STREQ(record.name, "MXF");
    // The length is given because a plain string comparison would stop at the first zero, and both
    // zeros after the extension count.
    EXPECT_EQ(std::string(record.extensions, 5), std::string("mxf\0\0", 5));
    // The pointer argument carries the index itself: null above is index 0, and 1 is already past
    // the only file type.
    EXPECT_EQ(importer.Call(14, reinterpret_cast<void*>(1), &record), host::kIndexPastEnd);
}

TEST(DescriptiveSelectors, ListFormatsAndSizesOnOffer) {
    Clip clip;
    VideoFormatInfo format;
    format.mWidth = 1920;
    format.mHeight = 1080;
    clip.file->SetVideoFormatInfo(format);
    clip.essence->mPixelFormat = "bgra"_format;
    // The full size in bgra is missing here and comes from the clip itself. Both formats occur
    // twice, but each must be offered once as a native format.
    clip.essence->mDecodeFormats = {
        {960, 540, "bgra"_format}, {1920, 1080, "uyv7"_format}, {480, 270, "bgra"_format}, {960, 540, "uyv7"_format}};

    host::NativeFormatRecord native{};
    for (const char* expected : {"bgra", "uyv7"}) {
        // The comparison doubles as the index: false is 0 for bgra, true is 1 for uyv7.
        EXPECT_EQ(clip.OnGetNativePixelFormat(expected[0] == 'u', native), host::kNoError);
        EXPECT_EQ(ToText(native.pixelFormat), expected);
    }
    EXPECT_EQ(clip.OnGetNativePixelFormat(2, native), host::kIndexPastEnd);
    EXPECT_EQ(native.pixelFormat, kInvalidPixelFormat);

    struct Case {
        VmPixelFormat format;
        uint32_t index;
        int32_t answer;
        uint32_t width;
    };
    // Sizes run from large to small within a format. For bgra these are 1920, 960 and 480, and the
    // answer is 0 only at 480, the last one. Index 3, and a format not on offer such as argb, give
    // 24 again but with a width of 0.
    constexpr Case kCases[] = {{"bgra"_format, 0, 24, 1920}, {"bgra"_format, 1, 24, 960},  {"bgra"_format, 2, 0, 480},
                               {"bgra"_format, 3, 24, 0},    {"uyv7"_format, 0, 24, 1920}, {"uyv7"_format, 1, 0, 960},
                               {"argb"_format, 0, 24, 0}};
    for (const Case& test : kCases) {
        host::FrameSizeRecord size{};
        size.pixelFormat = test.format;
        size.index = test.index;
        EXPECT_EQ(clip.OnGetFrameSize(size), test.answer);
        EXPECT_EQ(size.width, test.width);
    }
}

TEST(DescriptiveSelectors, TellTimecodeAndTapeWithinTheirFields) {
    Clip clip;
    host::TimeInfoRecord record{};
    EXPECT_EQ(clip.OnGetTimeInfo(record), host::kNoTimecode);

    // Each of these characters has two bytes, and the 39th byte would be the first half of one.
    const std::u16string longName = u"x" + std::u16string(44, u'\u00e4');
    clip.file->SetStartTimecode({u"01:00:00;00", longName, 30000, 1001});
    EXPECT_EQ(clip.OnGetTimeInfo(record), host::kNoError);
    EXPECT_STREQ(record.startTimecode, "01:00:00;00");
    // The x takes one byte and 19 further characters take 38, so the text fills 39 bytes without
    // splitting a character.
    EXPECT_EQ(std::strlen(record.tapeName), 39u);
    EXPECT_STREQ(record.tapeName, record.alternateTapeName);
    EXPECT_EQ(record.rateNum, 30000u);
    EXPECT_EQ(record.alternateRateDen, 1001u);

    // The record is not cleared, so the alternate rate of the first call now stands for one that
    // the host has set.
    clip.file->SetStartTimecode({std::u16string(30, u'1'), std::u16string(39, u'\u00e4'), 25, 1});
    clip.OnGetTimeInfo(record);
    EXPECT_EQ(std::strlen(record.startTimecode), 17u);
    // Without the x, 19 characters end at byte 38. The next would need bytes 39 and 40, so it is
    // left out whole.
    EXPECT_EQ(std::strlen(record.tapeName), 38u);
    EXPECT_EQ(record.alternateRateNum, 30000u) << "the host's own rate stays";
}

TEST(DescriptiveSelectors, TellTheColoursThatTheHostManages) {
    const HostedImporter importer;
    HostedClip clip(importer, test_support::Clip("dnxhd.mxf"));
    ASSERT_EQ(clip.Open(), host::kNoError);
    host::ColorSpaceRecord record{};
    ASSERT_EQ(clip.Describe(), host::kNoError);
    EXPECT_EQ(clip.Ask(73, record), host::kNoColorDescription);

    // The clip is described a second time with the switch on; the same question found no colours
    // before.
    const Switch managed("QB::ColorSpaceUtils::IsDNxColorManaged");
    ASSERT_EQ(clip.Describe(), host::kNoError);
    constexpr uint32_t kCodes = 3, kNotFull = 0, kLegal = 2;
    for (const auto& [selector, range] : {std::pair(73, kNotFull), std::pair(85, kLegal)}) {
        // Clearing the record keeps the values of the first selector from passing as answers of
        // the second. The two differ only in the range they report.
        record = {};
        EXPECT_EQ(clip.Ask(selector, record), host::kNoError);
        EXPECT_EQ(record.kind, kCodes);
        EXPECT_EQ(record.color.bitsPerChannel, 8u);
        EXPECT_EQ(record.color.range, range);
        EXPECT_EQ(record.color.secondRange, 0u);
        EXPECT_EQ(clip.Ask(selector, record, 1), host::kNoColorDescription);
    }
}

TEST(DescriptiveSelectors, ChooseTheFormatForReducedSizes) {
    const HostedImporter importer;
    struct Case {
        const char* clip;
        bool isDecimated;
        int32_t width, height, quality;
        uint32_t mode;
        const char* answer;
    };
    // A null answer is the clip's own format.
    constexpr Case kCases[] = {
        {"dnxhr-444.mxf", true, 640, 360, 2, 0, "bgrx"},   {"dnxhr-444.mxf", false, 640, 360, 2, 0, nullptr},
        {"dnxhr-444.mxf", true, 1280, 360, 2, 0, nullptr}, {"dnxhr-444.mxf", true, 640, 360, 3, 0, nullptr},
        {"dnxhr-444.mxf", true, 640, 360, 2, 1, nullptr},  {"dnxhr-hq.mxf", true, 640, 360, 2, 0, nullptr},
        {"mpeg2-open.mxf", true, 640, 360, 2, 0, "host"}};
    // Only the first case gets bgrx. The next five each change one thing about it, namely the
    // switch, the width, the quality, the mode or the clip, and fall back to the native format. In
    // the last case the record keeps the format it came with, and the call still succeeds.
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.clip);
        HostedClip clip(importer, test_support::Clip(test.clip));
        ASSERT_EQ(clip.Open(), host::kNoError);
        ASSERT_EQ(clip.Describe(), host::kNoError);
        host::NativeFormatRecord native{};
        clip.Ask(27, native);

        host::ClipFrameDescriptorRecord record{};
        record.instance = clip.instance;
        record.requestedWidth = test.width;
        record.requestedHeight = test.height;
        record.quality = test.quality;
        record.mode = test.mode;
        // This starting value makes an answer that was never written recognizable, as the last
        // case expects.
        record.answerFormat = "host"_format;
        // The optional keeps the switch on until the end of this pass, beyond the if, and removes
        // it before the next case.
        std::optional<Switch> decimated;
        if (test.isDecimated) decimated.emplace("Zarquin.DNx.EnableDecimation");
        EXPECT_EQ(importer.Call(83, nullptr, &record), host::kNoError);
        EXPECT_EQ(ToText(record.answerFormat), test.answer ? test.answer : ToText(native.pixelFormat));
    }
}
} // namespace DescriptiveSelectorsTest
