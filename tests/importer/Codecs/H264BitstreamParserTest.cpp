/*
 * Checks what the parser reads from H.264 sequence parameter sets against two sources: real
 * streams, where ffmpeg tells size, depth and range, and sets packed bit by bit, where the
 * expected values are written down. Real streams pass through FirstSps, which cuts out the
 * payload, then through the parser, and ExpectState compares the state it leaves. Parse takes
 * writable bytes and lets the range flag be changed in them, while ParseSequenceParameterSet only
 * reads. The last tests cover the slice header and the bit reader underneath.
 */
#include "Codecs/H264BitstreamParser.h"

#include "Codecs/NalUnits.h"
#include "importer/Codecs/PackedSps.h"
#include "support/FfmpegStream.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <fstream>

namespace H264BitstreamParserTest {
using BitstreamUtils::BaseImpl;
using test_support::PackedSps;
using Parser = BitstreamUtils::H264Parser::Impl;

namespace {

// Copies the payload of the first SPS and sets offset to its place in the frame, so that a caller
// can parse either the copy or the bytes in the frame. A unit starts at its header byte, which the
// parser does not take, hence the + 1; its end is the last byte itself, so + 1 makes the range
// half open. Without an SPS the result is empty and offset keeps its value.
std::vector<uint8_t> FirstSps(std::vector<uint8_t>& frame, size_t& offset) {
    std::vector<Zarquin::AvcNalUnit> units;
    Zarquin::FindNalUnits(frame.size(), frame.data(), units);
    for (const auto& unit : units) {
        if (unit.type != Zarquin::kAvcSps) continue;
        offset = static_cast<size_t>(unit.start + 1 - frame.data());
        return {unit.start + 1, unit.end + 1};
    }
    return {};
}

// What a state must report. A bit depth of 0 stands for luma and chroma that differ, a rate of 0/1
// for one that is not known, and a size of 0 x 0 for one that makes no sense.
struct Expected {
    uint32_t width, height;
    bool interlaced;
    uint32_t bitDepth;
    uint32_t rateNumerator, rateDenominator;
};

void ExpectState(const BitstreamUtils::H264ParseState& state, const Expected& expected) {
    uint32_t width, height, numerator, denominator;
    state.GetFrameSize(width, height);
    state.GetFrameRate(numerator, denominator);
    EXPECT_EQ(width, expected.width);
    EXPECT_EQ(height, expected.height);
    EXPECT_EQ(state.IsInterlaced(), expected.interlaced);
    EXPECT_EQ(state.GetBitDepth(), expected.bitDepth);
    EXPECT_EQ(numerator, expected.rateNumerator);
    EXPECT_EQ(denominator, expected.rateDenominator);
}

} // namespace

TEST(H264BitstreamParser, AgreesWithFfmpegAboutEncodedStreams) {
    struct Clip {
        const char* name;
        uint32_t rateNumerator, rateDenominator; ///< of bare streams ffmpeg 7 tells the rate of fields
    };
    for (const auto& [clip, numerator, denominator] :
         {Clip{"h264-full-range.h264", 30000, 1001}, {"h264-long.mxf", 25, 1}, {"avci100.mxf", 25, 1}}) {
        SCOPED_TRACE(clip);
        auto stream = test_support::ReadFfmpegStream(test_support::Clip(clip), 1);
        size_t offset = 0;
        const std::vector<uint8_t> sps = FirstSps(stream.packets.at(0), offset);
        Parser parser;
        ASSERT_TRUE(parser.ParseSequenceParameterSet(sps.data(), static_cast<uint32_t>(sps.size())));
        // The interlaced flag and the rate are written down here; size and depth come from ffmpeg.
        // Of the three clips only the AVC-Intra one holds fields.
        ExpectState(*parser.GetParseState(), {static_cast<uint32_t>(stream.width), static_cast<uint32_t>(stream.height),
                                              std::string(clip) == "avci100.mxf",
                                              static_cast<uint32_t>(stream.bitDepth), numerator, denominator});
        EXPECT_EQ(parser.GetParseState()->IsVideoFullRange(), stream.isFullRange);
    }
}

TEST(H264BitstreamParser, RewritesTheFullRangeFlagInPlace) {
    const std::string original = test_support::Clip("h264-full-range.h264");
    std::ifstream in(original, std::ios::binary);
    std::vector<uint8_t> bytes(std::istreambuf_iterator<char>(in), {});
    size_t offset = 0;
    // Only the size of the copy is used. Parsing at bytes.data() + offset makes the parser work on
    // the file's own bytes, so the changed flag ends up in what is written out below.
    const auto size = static_cast<uint32_t>(FirstSps(bytes, offset).size());
    Parser parser;
    ASSERT_TRUE(parser.Parse(bytes.data() + offset, size));
    ASSERT_TRUE(parser.SetVideoFullRangeFlag(false));

    const test_support::TemporaryFolder folder;
    // The stream is a temporary, so the file is flushed and closed at the end of this statement,
    // before ffmpeg opens it.
    std::ofstream(folder / "legal.h264", std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    EXPECT_TRUE(test_support::ReadFfmpegStream(original, 0).isFullRange);
    EXPECT_FALSE(test_support::ReadFfmpegStream(folder / "legal.h264", 0).isFullRange);

    // The same parser now gets the bytes as const. It has to forget the writable buffer of the
    // earlier Parse, or the flag could still be changed.
    ASSERT_TRUE(parser.ParseSequenceParameterSet(bytes.data() + offset, size));
    EXPECT_FALSE(parser.SetVideoFullRangeFlag(true)) << "bytes that are only read must not change";
}

TEST(H264BitstreamParser, ReadsWhatTheStandardAllows) {
    // Sizes are macroblocks times 16 less the cropping, whose unit depends on the chroma format.
    // With fields, 34 map units are 34 * 2 * 16 = 1088 lines, and a crop of 2 in units of 4 lines
    // leaves 1080. In 4:2:2 a crop of 1 takes two columns (1918), in 4:4:4 one (1919). A frame
    // lasts two ticks, so 60000 / (2 * 1001) gives 30000/1001. A crop of 600 * 2 lines exceeds the
    // picture, and 0x10000000 * 16 no longer fits 32 bits; both give 0 x 0.
    const struct {
        const char* name;
        PackedSps sps;
        Expected expected;
    } cases[] = {
        {"main profile has no chroma fields", {.profile = 77}, {1920, 1080, false, 8, 0, 1}},
        {"high profile, 10 bits", {.lumaDepth = 10, .chromaDepth = 10}, {1920, 1080, false, 10, 0, 1}},
        {"depths differ", {.lumaDepth = 10}, {1920, 1080, false, 0, 0, 1}},
        {"fields", {.heightInMapUnits = 34, .frameMbsOnly = false, .cropBottom = 2}, {1920, 1080, true, 8, 0, 1}},
        {"4:2:2 crops single lines",
         {.chromaFormat = 2, .cropRight = 1, .cropBottom = 8},
         {1918, 1080, false, 8, 0, 1}},
        {"4:4:4 in separate planes",
         {.chromaFormat = 3, .separatePlanes = true, .cropRight = 1, .cropBottom = 8},
         {1919, 1080, false, 8, 0, 1}},
        {"rate", {.timing = {{1001, 60000}}}, {1920, 1080, false, 8, 30000, 1001}},
        {"rate, reduced, with zero bytes to escape", {.timing = {{1, 50}}}, {1920, 1080, false, 8, 25, 1}},
        {"no units in a tick", {.timing = {{0, 50}}}, {1920, 1080, false, 8, 0, 1}},
        {"a rate beyond numbers", {.timing = {{0xFFFFFFFF, 0xFFFFFFFE}}}, {1920, 1080, false, 8, 0, 1}},
        {"cropped away", {.cropBottom = 600}, {0, 0, false, 8, 0, 1}},
        {"larger than any picture", {.widthInMbs = 0x10000000}, {0, 0, false, 8, 0, 1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::vector<uint8_t> payload = c.sps.Payload();
        Parser parser;
        ASSERT_TRUE(parser.Parse(payload.data(), static_cast<uint32_t>(payload.size())));
        ExpectState(*parser.GetParseState(), c.expected);

        // Cut off anywhere, it is invalid, and nothing behind its end is read.
        for (size_t size = 0; size + 2 < payload.size(); ++size) {
            // The copy has exactly the size under test, so a read behind it leaves the allocation,
            // where a memory checker can notice it. Size 0 is tried too, possibly with a null
            // pointer.
            const std::vector<uint8_t> part(payload.begin(), payload.begin() + static_cast<ptrdiff_t>(size));
            Parser partParser;
            EXPECT_FALSE(partParser.ParseSequenceParameterSet(part.data(), static_cast<uint32_t>(size)));
        }
    }
}

TEST(H264BitstreamParser, AnswersBitRateAndSliceTypeOnceTheyAreKnown) {
    Parser parser;
    EXPECT_EQ(parser.GetParseState()->GetHrdBitRate(), 0u);
    EXPECT_EQ(parser.GetParseState()->GetSliceType(), -1);
    const auto payload = PackedSps{.hrdBitRateValue = 140625}.Payload();
    parser.ParseSequenceParameterSet(payload.data(), static_cast<uint32_t>(payload.size()));
    // The packed scale is 0, which means units of 64 bits per second: 140625 * 64 = 9000000.
    EXPECT_EQ(parser.GetParseState()->GetHrdBitRate(), 9000000u);

    test_support::BitWriter slice;
    slice.UE(0);
    slice.UE(7);
    slice.UE(0);
    const auto header = slice.Escaped();
    parser.ParseSliceHeader(header.data(), static_cast<uint32_t>(header.size()));
    EXPECT_EQ(parser.GetParseState()->GetSliceType(), 7);
}

TEST(H264BitstreamParser, SkipsEmulationPreventionAndRefusesEndlessPrefixes) {
    // The override only makes the base class usable by itself; the test calls its read functions
    // directly.
    struct BitReader : BaseImpl {
        bool DoParse() override { return true; }
    } reader;
    const uint8_t escaped[] = {0, 0, 3, 1, 0, 0, 3};
    reader.AttachNoStart(escaped, sizeof(escaped));
    // The 3 after two zero bytes is dropped, so the 24 bits are 0, 0, 1.
    EXPECT_EQ(reader.ReadBits(24), 1u);
    EXPECT_EQ(reader.ReadBits(16), 0u);
    EXPECT_EQ(reader.GetError(), BaseImpl::kNone);
    // The last 3 is an escape as well and holds no data. Were it read, the bit would be 0 without
    // an error; behind the end the reader gives 1 and notes the error.
    EXPECT_EQ(reader.ReadBit(), 1u);
    EXPECT_EQ(reader.GetError(), BaseImpl::kPastTheEnd);

    const uint8_t zeros[] = {0, 0, 0, 0, 1};
    reader.AttachNoStart(zeros, sizeof(zeros));
    // 39 zero bits precede the first 1, more than a prefix of a 32 bit value can have. The read
    // gives 0 and an error rather than shifting too far.
    EXPECT_EQ(reader.ReadUE(), 0u);
    EXPECT_EQ(reader.GetError(), BaseImpl::kBadExpGolomb);
}
} // namespace H264BitstreamParserTest
