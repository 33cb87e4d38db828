/*
 * Compares what the helpers read from clips with what ffprobe reports, rewrites the header
 * metadata of a copied clip, and checks the decoding of lengths and local sets on short byte
 * arrays.
 */
#include "FileSummary.h"

#include "HSX/File.h"
#include "MetadataUtilities.h"
#include "importer/support/HeaderMetadata.h"
#include "support/Ffprobe.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

namespace FileSummaryTest {
using namespace MXFUtils;

TEST(FileSummary, AgreesWithFfprobe) {
    const std::string path = test_support::Clip("prores.mxf");
    // The interval ends after one packet, the first picture, whose place and size are compared
    // below.
    const auto probed =
        test_support::Ffprobe(path, "-show_format -show_packets -select_streams v:0 -read_intervals %+#1");
    FileSummary summary;
    ASSERT_TRUE(GetFileSummary(HSX::FromSystemPath(path), summary));
    EXPECT_EQ(summary.mFileName, u"prores.mxf");
    EXPECT_EQ("0x" + MSDK::Pro::Utils::wstringToString(summary.mUMID),
              probed["format"]["tags"]["material_package_umid"].get<std::string>());
    EXPECT_EQ(summary.mStartTimecode, 3600 * 24) << "01:00:00:00";
    const uint64_t key = std::stoull(probed["packets"][0]["pos"].get<std::string>());
    // The essence begins behind the key and length of its packet, so its offset must exceed the
    // position of the packet.
    EXPECT_GT(summary.mEssenceOffset, key);
    EXPECT_EQ(std::to_string(summary.mEssenceLength), probed["packets"][0]["size"].get<std::string>());

    EXPECT_FALSE(GetFileSummary(u"/none", summary));
    EXPECT_NE(GetFileUMID(u"/none"), GetFileUMID(u"/none"));
}

TEST(FileSummary, HeaderMetadataAreReplacedInPlace) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    std::filesystem::copy(test_support::Clip("dnxhd.mxf"), path);
    const auto rewrite = [&](const std::u16string& company) {
        const auto metadata = test_support::ReadHeaderMetadata(path);
        const MSDK::Pro::Types::UTF16String text{std::u16string_view(company)};
        MSDK::Pro::Metadata::Structural::findPreface(metadata)->identification(0)->companyName(&text);
        return RewriteHeaderMetadata(HSX::FromSystemPath(path), *metadata);
    };
    EXPECT_TRUE(rewrite(u"Another company"));
    // 10000 bytes of UTF-16 do not fit. What ffprobe reads afterwards shows that the refused
    // attempt left the first one in place.
    EXPECT_FALSE(rewrite(std::u16string(5000, u'x'))) << "no room";
    const auto probed = test_support::Ffprobe(path);
    EXPECT_EQ(probed["format"]["tags"]["company_name"], "Another company");
    EXPECT_EQ(probed["streams"][0]["duration_ts"], 25);
}

TEST(MetadataUtilities, Lengths) {
    struct Case {
        std::vector<uint8_t> bytes;
        uint32_t size; ///< 0: refused
        uint64_t length;
    };
    // A first byte below 0x80 is the length itself; otherwise its low seven bits count the
    // big-endian bytes that follow, so 83 01 02 03 takes 4 bytes and gives 0x010203. Refused are
    // values over INT64_MAX, 0x80 with its count of 0, and arrays that end too early. Nine bytes
    // pass when the first of them is 0.
    const Case cases[] = {
        {{0x7F}, 1, 0x7F},
        {{0x83, 0x01, 0x02, 0x03}, 4, 0x010203},
        {{0x88, 0x7F, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, 9, INT64_MAX},
        {{0x88, 0x80, 0, 0, 0, 0, 0, 0, 0}, 0, 0},
        {{0x89, 0, 0, 0, 0, 0, 0, 0, 0, 5}, 10, 5},
        {{0x89, 1, 0, 0, 0, 0, 0, 0, 0, 5}, 0, 0},
        {{0x80}, 0, 0},
        {{0x83, 0x01, 0x02}, 0, 0},
        {{}, 0, 0},
    };
    for (const Case& test : cases) {
        uint32_t size = 0;
        uint64_t length = 0;
        EXPECT_EQ(DecodeBERLength(test.bytes, size, length), test.size != 0);
        EXPECT_EQ(size, test.size);
        EXPECT_EQ(length, test.length);
    }
}

TEST(MetadataUtilities, ItemsOfLocalSets) {
    // Three items of tag, length and value: 3C0A with two bytes, 4801 whose length 1 takes the
    // long form 81 01, and 4802 that claims nine bytes where one is left.
    const std::vector<uint8_t> set = {0x3C, 0x0A, 0x02, 1, 2, 0x48, 0x01, 0x81, 0x01, 3, 0x48, 0x02, 0x09, 4};
    std::span<const uint8_t> value;
    ASSERT_TRUE(FindLocalTag(set, 0x4801, value));
    EXPECT_EQ(value.size(), 1u);
    EXPECT_EQ(value[0], 3);
    EXPECT_FALSE(FindLocalTag(set, 0x4802, value)) << "longer than the set";
    EXPECT_FALSE(FindLocalTag({}, 0x4802, value));

    EXPECT_EQ(SplitPath(u"/media/A001.mxf", u"B002"), u"/media/B002.mxf");
    EXPECT_EQ(ParseInteger(u"-12 frames"), -12);
    EXPECT_EQ(ParseInteger(u"none"), 0);
}
} // namespace FileSummaryTest
