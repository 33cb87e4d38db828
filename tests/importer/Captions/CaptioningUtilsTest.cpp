/*
 * Checks both directions of the caption path: packets read from a host are gathered into text
 * tracks, and finished text is handed to a host in the format it names. For the first, Source
 * plays the host, answering the open, read and finish callbacks from a list of packets and noting
 * how the run ended. For the second, each case asks twice, once without a buffer to learn the size
 * and once with one to get the bytes.
 */
#include "Captions/CaptioningUtils.h"

#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>

namespace CaptioningUtilsTest {
namespace {

constexpr uint32_t kTTML = 0x54544D4C;

/// One packet as the host's source gives it.
struct Packet {
    uint32_t format;
    std::string bytes;
    uint64_t size = 0; ///< when it differs from that of the bytes
    int64_t rate = 25;
};

/// CEA-608 pairs, with parity, that show a text and clear it.
std::vector<Packet> Show(uint32_t format, std::string text) {
    // Characters travel in pairs, so an odd text gets a blank: "pairs" becomes six bytes and, with
    // its eight control bytes, seven packets.
    text += text.size() % 2 ? " " : "";
    std::vector<Packet> packets;
    for (size_t i = 0; const char c : "\x14\x20\x14\x70" + text + "\x14\x2f\x14\x2c") {
        if (i++ % 2 == 0) packets.push_back({format, ""});
        // Odd parity: a byte with an even number of set bits gets its top bit, so 0x14 becomes
        // 0x94 while 0x20 stays.
        packets.back().bytes += static_cast<char>(std::popcount(static_cast<uint8_t>(c)) % 2 ? c : c | 0x80);
    }
    return packets;
}

// The first list is taken by value, so shared lists such as timedText can be used in several
// cases.
std::vector<Packet> operator+(std::vector<Packet> a, const std::vector<Packet>& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

/// Gives the packets and ends with `lastStatus`.
struct Source {
    std::vector<std::string> Collect(const std::vector<Packet>& packets, uint32_t openStatus = host::kNoError,
                                     uint32_t lastStatus = host::kNoMoreCaptions) {
        int64_t position = 0;
        const auto read = [&](host::CaptionPacketRecord& record) -> uint32_t {
            EXPECT_EQ(reinterpret_cast<uintptr_t>(record.instance), 11u);
            // On entry the size field holds the room for a packet, on return the size of the
            // packet given.
            EXPECT_EQ(uint64_t{record.size}, 275u);
            if (static_cast<size_t>(position) == packets.size()) return lastStatus;
            const Packet& packet = packets[position];
            record.format = packet.format;
            record.rateDen = 1;
            record.rateNum = packet.rate;
            record.position = position++;
            record.size = packet.size ? packet.size : packet.bytes.size();
            // Timed text has a field of its own. The real byte count is copied even when the
            // packet claims more, so an exaggerated size tests the reader without overrunning the
            // record.
            std::memcpy(packet.format == kTTML ? record.text : static_cast<void*>(record.buffer), packet.bytes.data(),
                        packet.bytes.size());
            return host::kNoError;
        };
        const auto finish = [&](const CaptioningUtils::RawCaptionSourceState&, bool complete) {
            isComplete = complete;
        };
        return CaptioningUtils::CollectRawCaptionData(
            {1920, 1080}, {11, 12},
            {[&](CaptioningUtils::RawCaptionSourceState&) { return openStatus; }, read, finish});
    }
    // Stays empty when finish was never called, which differs from a run that ended incomplete.
    std::optional<bool> isComplete;
};

} // namespace

// Braces and lower case in the identifier make no difference, but a wrong or missing last digit
// yields no text, as do an empty and a null format.
TEST(CaptioningUtils, TheHostGetsTheTextInTheFormatItNames) {
    const std::string text = "Grüße";
    struct Case {
        const char* format;
        uint32_t capacity; ///< 0: not told
        std::string expected;
    };
    const Case cases[] = {
        {"1E2AB699-96C2-4D8B-B6D9-A1478CF30598", 0, text},
        {"{1e2ab699-96c2-4d8b-b6d9-a1478cf30598}", 100, text},
        {"1E2AB699-96C2-4D8B-B6D9-A1478CF30598", 3, text.substr(0, 3)},
        {"1E2AB699-96C2-4D8B-B6D9-A1478CF30599", 0, ""},
        {"1E2AB699-96C2-4D8B-B6D9-A1478CF3059", 0, ""},
        {"", 0, ""},
        {nullptr, 0, ""},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.format ? test.format : "none");
        host::CaptionDataRecord record{};
        record.format = test.format;
        EXPECT_EQ(CaptioningUtils::GetCaptionData(record, text), 0);
        EXPECT_EQ(uint32_t{record.isSizeOnly}, 1u);
        // The size is counted in bytes, 7 for these five letters in UTF-8. A limit of 3 therefore
        // cuts the text inside the third letter.
        EXPECT_EQ(uint32_t{record.size}, test.expected.empty() ? 0 : text.size());

        std::vector<uint8_t> buffer(20, '#');
        // A value no case expects, so the call must write the size even when it is 0.
        uint64_t size = 99;
        record.buffer = buffer.data();
        record.size = test.capacity;
        record.sizeOut = &size;
        EXPECT_EQ(CaptioningUtils::GetCaptionData(record, text), 0);
        ASSERT_EQ(size, test.expected.size());
        EXPECT_EQ(std::string(buffer.begin(), buffer.begin() + size), test.expected);
        // The filler just behind the text must be untouched, which shows that nothing more was
        // written.
        EXPECT_EQ(buffer[size], '#');
    }
}

TEST(CaptioningUtils, TheBestSourceOfCaptionsBecomesText) {
    // The empty packet in the middle must neither end the text nor split it: "ti" and "med" join
    // to "timed".
    const std::vector<Packet> timedText = {
        {kTTML, "<tt><body><div><p begin='1s' end='2s'>ti"}, {kTTML, ""}, {kTTML, "med</p></div></body></tt>"}};
    // Claims 276 bytes where 275 fit, and a frame rate of 0, from which no time can be derived.
    const Packet byteStream{1, "bytes"}, tooLarge{608, "xx", 276}, timeless{608, "xx", 0, 0};
    const std::vector<Packet> large = {{kTTML, "<tt", 513}};
    struct Case {
        const char* what;
        std::vector<Packet> packets;
        const char* text; ///< null: no track
    };
    // The kind of packet decides, not the order of arrival: 708 wins over 608, and 608 over timed
    // text. One byte stream packet is enough to make 608 win over 708.
    const Case cases[] = {
        {"608 before timed text", timedText + Show(608, "pairs"), "pairs"},
        {"708 before 608", Show(608, "pairs") + Show(708, "digital"), "digital"},
        {"a byte stream makes 708 doubtful", Show(708, "digital") + Show(608, "pairs") + std::vector{byteStream},
         "pairs"},
        {"timed text in pieces", timedText, "timed"},
        {"a byte stream alone", {byteStream}, nullptr},
        {"damaged packets", std::vector{tooLarge, timeless} + large, nullptr},
        {"nothing", {}, nullptr},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        Source source;
        const std::vector<std::string> tracks = source.Collect(test.packets);
        EXPECT_EQ(source.isComplete, true);
        // Stops before the loop, so a null text is never searched for.
        ASSERT_EQ(tracks.size(), test.text ? 1u : 0u);
        for (const std::string& track : tracks) EXPECT_NE(track.find(test.text), std::string::npos) << track;
    }

    Source source;
    EXPECT_TRUE(source.Collect(timedText, host::kNoMoreCaptions).empty());
    EXPECT_FALSE(source.isComplete) << "never begun";
    // A failure while reading keeps the track gathered so far, but finish is told that it is
    // incomplete.
    EXPECT_EQ(source.Collect(timedText, host::kNoError, host::kFailed).size(), 1u);
    EXPECT_EQ(source.isComplete, false);
}
} // namespace CaptioningUtilsTest
