/*
 * Turns closed caption bytes and timed text into caption tracks and checks the text and times of
 * their cues. For closed captions the same byte pairs are given parity, wrapped in one of four
 * packagings and put into an EncodedStream at one chunk a second; whatever the packaging, the same
 * single cue must come out. Timed text goes straight into a CaptionTrackList. Either way GetTrack
 * then picks the track of one format.
 */
#include "zelcaptioning/Captioning.h"

#include <gtest/gtest.h>

#include <bit>
#include <stdexcept>

namespace CaptioningTest {
using namespace zelcaptioning;
using zelmediatypes::TickTime;

namespace {

using Bytes = std::vector<uint8_t>;

// CEA-608 wants an odd number of set bits in each byte. 0x14 has two and becomes 0x94; 0x20 has
// one and stays as it is.
uint8_t AddParity(uint8_t code) { return std::popcount(code) % 2 ? code : code | 0x80; }

/// The pairs of CEA-608 for a caption of two lines that is shown with its last pair, then the one that clears it.
std::vector<std::pair<uint8_t, uint8_t>> MakePairs() {
    // The pairs with 0x50 and 0x70 each begin a line. The zero fills up the pair of the single
    // letter 'u' and must not show in the text.
    return {{0x14, 0x20}, {0x14, 0x50}, {'H', 'i'}, {0x14, 0x70}, {'y', 'o'}, {'u', 0}, {0x14, 0x2f}, {0x14, 0x2c}};
}

using Wrap = Bytes (*)(uint8_t, uint8_t);
Bytes WrapPair(uint8_t a, uint8_t b) { return {a, b}; }
// 0xfc marks the triplet as valid and as data of the first CEA-608 field.
Bytes WrapTriplet(uint8_t a, uint8_t b) { return {0xfc, a, b}; }
// The 3 counts the bytes that follow it: the line byte and the pair.
Bytes WrapLineData(uint8_t a, uint8_t b) { return {0x61, 0x02, 3, 0x80 | 12, a, b}; }
// Both 19s must be kept in step with the content: the first counts the bytes after it, the second
// the packet itself from 0x96 to the end. The low five bits of 0xe2 give the two triplets.
Bytes WrapDistributionPacket(uint8_t a, uint8_t b) {
    // An unused triplet of CEA-708 follows; then the footer.
    return {0x61, 0x01, 19, 0x96, 0x69, 19, 0x3f, 0x43, 0, 1, 0x72, 0xe2, 0xfc, a, b, 0xfa, 0, 0, 0x74, 0, 1, 0};
}

std::shared_ptr<CaptionList> GetTrack(const CaptionTrackList& list, StreamFormat format) {
    std::map<StreamFormat, std::shared_ptr<CaptionList>> tracks;
    list.GetCaptionTracks(tracks);
    // Gives null when the list has no track of this format, because the index operator adds an
    // empty entry.
    return tracks[format];
}

} // namespace

TEST(Captioning, ClosedCaptionsBecomeCues) {
    struct Case {
        const char* name;
        StreamFormat format;
        Wrap wrap;
    };
    constexpr Case kCases[] = {
        {"pairs", StreamFormat::kCEA608, WrapPair},
        {"triplets", StreamFormat::kCEA608, WrapTriplet},
        {"ancillary line data", StreamFormat::kCEA608, WrapLineData},
        {"caption distribution packets", StreamFormat::kCEA708, WrapDistributionPacket},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        std::vector<std::shared_ptr<DataChunk>> chunks;
        for (const auto& [first, second] : MakePairs()) {
            // The number of chunks so far is the time in seconds, so the pair that shows the
            // caption comes at 6 and the one that clears it at 7.
            const TickTime time{static_cast<int64_t>(chunks.size()) * zelmediatypes::kTicksPerSecond};
            chunks.push_back(std::make_shared<DataChunk>(time, c.wrap(AddParity(first), AddParity(second))));
        }
        EncodedStream stream;
        stream.SetData(c.format, chunks);
        const auto track = GetTrack(*stream.ConvertToCaptioningDataModel(), c.format);
        ASSERT_TRUE(track);
        // Has to come before ToJSON, as the expected text includes the anchor.
        UpdateAnchorIDs(c.format, *track);
        EXPECT_EQ(track->ToJSON(), R"({"cues":[{"start":6.0,"end":7.0,"text":"Hi\nyou","anchor":1}]})");
    }
}

TEST(Captioning, TimedTextBecomesCues) {
    struct Case {
        const char* name;
        const char* attributes;
        double start, end; // seconds
    };
    // The body begins at 10 seconds and all times count from there. At 24 frames a second
    // "00:00:01:12" is 1.5 seconds, giving 11.5, and "0.5m" is 30 seconds, giving 40.
    constexpr Case kCases[] = {
        {"clock times", R"(begin="00:00:01.5" end="00:00:02")", 11.5, 12},
        {"frames", R"(begin="00:00:01:12" dur="00:00:01:00")", 11.5, 12.5},
        {"units", R"(begin="500ms" end="0.5m")", 10.5, 40},
        {"frame count", R"(begin="24f" end="48f")", 11, 12},
    };
    for (const Case& c : kCases) {
        const std::string text = std::string(R"(<?xml version="1.0"?>
<tt xmlns="http://www.w3.org/ns/ttml" xmlns:ttp="http://www.w3.org/ns/ttml#parameter" ttp:frameRate="24">
<head><title>no caption</title></head><body begin="10s"><div><p )") +
                                 c.attributes + "> One <span>&amp;\n  two</span><br/>caf\u00e9</p></div></body></tt>";
        CaptionTrackList tracks;
        SerializeInFromString(text, tracks, zelmediatypes::TimeDisplay(999), 1920, 1080);
        // Timed text is filed under the CEA-608 format, although no such bytes were read.
        const auto track = GetTrack(tracks, StreamFormat::kCEA608);
        ASSERT_TRUE(track && track->GetCues().size() == 1) << c.name;
        const Cue& cue = track->GetCues()[0];
        // The line break and the spaces in the markup shrink to one space; only the br element
        // starts a new line.
        EXPECT_EQ(cue.mText, "One & two\ncaf\u00e9");
        // The table has whole and half seconds only, which a double holds exactly, so the ticks
        // can be compared for equality.
        EXPECT_EQ(cue.mStart.ticks, static_cast<int64_t>(c.start * zelmediatypes::kTicksPerSecond)) << c.name;
        EXPECT_EQ(cue.mEnd.ticks, static_cast<int64_t>(c.end * zelmediatypes::kTicksPerSecond)) << c.name;
    }
}

TEST(Captioning, RefusesWhatIsNoTimedText) {
    // From empty text and unclosed markup to a wrong root element. The last one is well formed but
    // declares an entity that names a file, and it must be refused like the rest.
    constexpr const char* kTexts[] = {
        "", "no markup", "<tt><body>", "<html/>",
        R"(<!DOCTYPE tt [<!ENTITY file SYSTEM "file:///etc/passwd">]><tt><body><p>&file;</p></body></tt>)"};
    for (const char* text : kTexts) {
        CaptionTrackList tracks;
        EXPECT_THROW(SerializeInFromString(text, tracks, zelmediatypes::TimeDisplay(999), 0, 0), std::runtime_error)
            << text;
    }
}

TEST(Captioning, OtherBytesGiveNoTrack) {
    EncodedStream stream;
    stream.SetData(StreamFormat::kByteStream, {std::make_shared<DataChunk>(TickTime(), Bytes{1, 2, 3})});
    // Bytes of a format without captions do not throw; there is simply no track.
    EXPECT_FALSE(GetTrack(*stream.ConvertToCaptioningDataModel(), StreamFormat::kByteStream));
}
} // namespace CaptioningTest
