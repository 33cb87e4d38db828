/*
 * Tests how AudioHandler fetches blocks of interleaved samples through a read callback and hands
 * them out as one float array per channel. A made-up stream whose samples tell their own frame and
 * channel takes the place of a file, so the expected output can be computed. Most tests loop as a
 * caller would: take what the buffer holds, have the next block read, and go on until nothing is
 * wanted. Others look at the host's cache, which handlers share, at read positions and at sample
 * formats.
 */
#include "Audio/AudioHandler.h"

#include "HostSuiteCache.h"
#include "zelcore/Guid.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

namespace AudioHandlerTest {
namespace {

// Ten blocks of 100 frames. The largest sample, 16 * 999 + 15 = 15999, still fits 16 signed bits,
// and with up to 16 channels no two samples are equal.
constexpr int64_t kDuration = 1000;
constexpr uint32_t kFramesPerBlock = 100;

/// Sample `i` of channel `c` is 16 * i + c, in 16 bits.
struct Stream {
    int32_t Read(const AudioHandler& handler, int64_t start, uint32_t frames, uint8_t* buffer, uint32_t& framesRead) {
        ++reads;
        // Near the end fewer frames come than were wanted: 100 from frame 970 give 30, and at
        // frame 1000 none.
        framesRead = static_cast<uint32_t>(std::min<int64_t>(frames, kDuration - start)) + surplus;
        // The surplus is claimed but not written, because the buffer has room for `frames` only.
        for (uint32_t i = 0; i < std::min(frames, framesRead); ++i)
            for (uint32_t c = 0; c < handler.mSourceChannels; ++c, buffer += 2) {
                const auto sample = static_cast<uint16_t>(16 * (start + i) + c);
                std::memcpy(buffer, &sample, 2);
            }
        // Frames are delivered even when a failure is returned, so the handler has to go by the
        // code and not by `framesRead`.
        return failure;
    }

    int reads = 0;
    int32_t failure = 0;
    uint32_t surplus = 0; ///< frames that it claims beyond those wanted
};

void Configure(AudioHandler& handler, uint32_t source, uint32_t destination) {
    handler.mReadMode = AudioHandler::kReadAnywhere;
    handler.SetChannelCounts(source, destination);
    handler.mDuration = kDuration;
    // Two bytes a sample, so a block has 100 frames whatever the channel count: 400 bytes for
    // stereo, 1600 for eight channels.
    handler.SetBufferSize(static_cast<int32_t>(2 * source * kFramesPerBlock));
    // The callback is a plain function pointer and cannot capture; the stream arrives as the
    // context given to TransferToAudioBuffer.
    handler.mReadCallback = [](void* context, const AudioHandler& from, int64_t start, uint32_t frames, uint8_t* buffer,
                               uint32_t& read) {
        return static_cast<Stream*>(context)->Read(from, start, frames, buffer, read);
    };
    handler.SetSampleFormat(AudioHandler::kInteger);
}

using Channels = std::vector<std::vector<float>>;

/// Empty when a block cannot be had.
Channels Read(AudioHandler& handler, Stream& stream, int64_t start, uint32_t count) {
    Channels channels(handler.mDestinationChannels, std::vector<float>(count));
    std::vector<float*> arrays;
    for (auto& channel : channels) arrays.push_back(channel.data());
    for (uint32_t offset = 0; count > 0;) {
        // Takes what the buffer already holds and moves `start`, `count` and `offset` on by it.
        // What remains in `count` is missing from the buffer, and the next block is read from the
        // new `start`.
        handler.TransferFromAudioBuffer(arrays.data(), start, count, offset);
        if (count > 0 && handler.TransferToAudioBuffer(start, &stream) != 0) return {};
    }
    return channels;
}

/// `map` names the source of each channel, -1 for silence.
Channels GetExpected(const std::vector<int>& map, int64_t start, uint32_t count) {
    Channels channels;
    for (const int source : map) {
        auto& channel = channels.emplace_back(count);
        // Silent channels skip the loop and keep their zeros. Frame 10 of channel 1 is 161 /
        // 32768.
        for (uint32_t i = 0; i < count && source >= 0; ++i)
            channel[i] = static_cast<int16_t>(16 * (start + i) + source) / 32768.f;
    }
    return channels;
}

TEST(AudioHandler, GivesEveryChannelWhateverTheBlocks) {
    // The length of `map` is also the number of destination channels. Without `select` the handler
    // keeps the assignment that Configure gave it.
    struct Case {
        uint32_t source;
        std::vector<int> map;
        void (*select)(AudioHandler&) = nullptr;
    };
    // Surplus destinations are silent and surplus sources dropped. A pair from channel 7 of 8 has
    // no second half. Channel 0x80000000 must be silent too, though its byte offset would wrap to
    // 0 in 32 bits. In mask 0b1101 the set bits take the sources in turn: 0, silence, 1, 2. The
    // number returned matches the leading channels that keep their place: 1, 2 and, for an empty
    // mask, all 4.
    std::vector<Case> cases = {
        {2, {0, 1, -1}},
        {3, {0, 1}},
        {8, {5}, [](AudioHandler& h) { h.SelectMonoChannel(5); }},
        {8, {7, -1}, [](AudioHandler& h) { h.SelectChannelPair(7); }},
        {2, {-1}, [](AudioHandler& h) { h.SelectMonoChannel(0x80000000); }},
        {4, {0, -1, 1, 2}, [](AudioHandler& h) { EXPECT_EQ(h.SetChannelMask(0b1101), 1u); }},
        {2, {0, 1}, [](AudioHandler& h) { EXPECT_EQ(h.SetChannelMask(0b111111), 2u); }},
        {4, {0, 1, 2, 3}, [](AudioHandler& h) { EXPECT_EQ(h.SetChannelMask(0), 4u); }},
    };
    for (uint32_t channels = 1; channels <= 16; ++channels) {
        // The reference holds because nothing is added to `cases` before the next round.
        Case& all = cases.emplace_back(Case{channels, {}});
        for (uint32_t c = 0; c < channels; ++c) all.map.push_back(static_cast<int>(c));
    }
    for (const Case& row : cases) {
        AudioHandler handler;
        Stream stream;
        Configure(handler, row.source, static_cast<uint32_t>(row.map.size()));
        if (row.select) row.select(handler);
        // The whole stream, its last 63 frames, a piece inside one block, two and a half blocks,
        // and two frames. They run on one handler, so the last range steps back behind what the
        // one before left in the buffer.
        for (const auto& [start, count] : {std::pair{0, 1000}, {937, 63}, {5, 7}, {0, 250}, {99, 2}})
            EXPECT_EQ(Read(handler, stream, start, count), GetExpected(row.map, start, count))
                << row.source << " to " << row.map.size() << " from " << start;
    }
}

TEST(AudioHandler, ReadsOnAfterAFailure) {
    AudioHandler handler;
    Stream stream;
    Configure(handler, 2, 2);
    stream.failure = -1;
    EXPECT_EQ(handler.TransferToAudioBuffer(0, &stream), -1);
    stream.failure = 0;
    // The first frame behind the end is not an error of the stream and has a code of its own.
    EXPECT_EQ(handler.TransferToAudioBuffer(kDuration, &stream), AudioHandler::kEndOfStream);
    // Empty and not one silent sample, because Read gives up as soon as a block is refused.
    EXPECT_EQ(Read(handler, stream, kDuration, 1), Channels());
    // The handler must limit the claim to what its buffer holds, or it would give out stale bytes
    // as frames 110 and later.
    stream.surplus = 1'000'000;
    EXPECT_EQ(Read(handler, stream, 10, 300), GetExpected({0, 1}, 10, 300));

    // Calls back into the handler that is just reading. The inner call must be refused, or the two
    // would recurse without end; the outer call passes the refusal on.
    handler.mReadCallback = [](void*, const AudioHandler& from, int64_t start, uint32_t, uint8_t*, uint32_t&) {
        return const_cast<AudioHandler&>(from).TransferToAudioBuffer(start, nullptr);
    };
    EXPECT_EQ(handler.TransferToAudioBuffer(0, nullptr), AudioHandler::kBusy);
}

TEST(AudioHandler, FindsFullBlocksInTheHostsCache) {
    // The suites used below come from this provider, so it is registered first.
    Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
    // A new name for each run keeps blocks cached under another clip from being found.
    const std::string clip = zelcore::utility::Guid::CreateUnique().AsUTF8String();
    const auto configure = [&](AudioHandler& handler, const host::QPixSuite* pixels, int32_t number) {
        Configure(handler, 2, 2);
        handler.SetCacheContext(pixels, Zarquin::GetQPixCreator2Suite(), Zarquin::GetQPixCacheSuite(), clip.c_str(),
                                number);
    };
    // A block from 970 holds 30 of its 100 frames and so is not a full one.
    constexpr int64_t kLast = kDuration - 30;
    Stream stream;
    AudioHandler first, second, otherStream;
    configure(first, Zarquin::GetQPixSuite(), 0);
    configure(second, Zarquin::GetQPixSuite(), 0);
    configure(otherStream, Zarquin::GetQPixSuite(), 1);
    // Block 300 is read once and then found. The short block at 970 is read both times, which
    // makes three reads.
    for (const int64_t start : {int64_t{300}, kLast, int64_t{300}, kLast})
        EXPECT_EQ(Read(first, stream, start, 30), GetExpected({0, 1}, start, 30));
    EXPECT_EQ(stream.reads, 3) << "only the short block is read again";
    // Another handler finds the block, and all 100 frames of it although the first had asked for
    // 30.
    EXPECT_EQ(Read(second, stream, 300, 100), GetExpected({0, 1}, 300, 100));
    EXPECT_EQ(stream.reads, 3);
    // Same clip and position, but stream number 1, so the cached block must not be taken for it.
    Read(otherStream, stream, 300, 100);
    EXPECT_EQ(stream.reads, 4);

    // A host whose buffers cannot be read costs the cache, not the sound.
    host::QPixSuite locked = *Zarquin::GetQPixSuite();
    locked.GetPixels = [](QPixHandle, int32_t, void**) { return -1; };
    AudioHandler withoutAccess;
    configure(withoutAccess, &locked, 0);
    for (const int64_t start : {300, 500})
        EXPECT_EQ(Read(withoutAccess, stream, start, 200), GetExpected({0, 1}, start, 200));
}

TEST(AudioHandler, ReadsOnWhereTheHostWantsIt) {
    struct Case {
        uint32_t mode;
        int64_t requested, start;
        bool restarts;
    };
    // When reading anywhere, a position from 0 up is taken as it is and -1 means the running one,
    // 77. When reading continuously only 0 is obeyed, as a restart; 5000 still goes on from 77.
    for (const Case& row : {Case{AudioHandler::kReadAnywhere, 5000, 5000, false},
                            {AudioHandler::kReadAnywhere, 0, 0, false},
                            {AudioHandler::kReadAnywhere, -1, 77, false},
                            {AudioHandler::kReadContinuously, 0, 0, true},
                            {AudioHandler::kReadContinuously, 5000, 77, false},
                            {AudioHandler::kReadContinuously, -1, 77, false}}) {
        AudioHandler handler;
        handler.mReadMode = row.mode;
        handler.mRunningPosition = 77;
        // A value that no row expects, so a position that was not written is noticed.
        int64_t start = -5;
        EXPECT_EQ(handler.GetReadPosition(row.requested, start), row.restarts);
        EXPECT_EQ(start, row.start) << row.mode << " " << row.requested;
    }

    AudioHandler handler;
    // 50 frames from 100 end at 150. With duration 200 they fit; with 150 they fit too, but the
    // end is reported; with 120 there are 20 left; with 90 the count must become 0 and not wrap
    // below it.
    for (const auto& [duration, start, clamped, ends] :
         {std::tuple{200, 100, 50, false}, {150, 100, 50, true}, {120, 100, 20, true}, {90, 100, 0, true}}) {
        handler.mDuration = duration;
        uint32_t count = 50;
        EXPECT_EQ(handler.ClampToDuration(count, start), ends) << duration;
        EXPECT_EQ(count, clamped) << duration;
    }
}

TEST(AudioHandler, KnowsTheSampleFormats) {
    struct Case {
        uint32_t kind;
        std::string_view sample;
        float value;
    };
    using namespace std::string_view_literals;
    using enum AudioHandler::SampleKind;
    // The length of the text is the sample size, and the sv suffix keeps the zero bytes in it.
    // One-byte kInteger is unsigned, so 0xFF is (255 - 128) / 128. Two bytes 00 80 are -32768 /
    // 32768. 0x7FFFFF is just below 1, while 0x7FFFFFFF has more digits than a float and rounds to
    // 1.
    for (const Case& row : {Case{kInteger, "\xFF"sv, 0.9921875f},
                            {kInteger, "\x00\x80"sv, -1},
                            {kInteger, "\xFF\xFF\x7F"sv, 1 - 0x1p-23f},
                            {kInteger, "\xFF\xFF\xFF\x7F"sv, 1},
                            {kInteger, "\0\0\0\0\0\0\0\x40"sv, 0}, // none for such samples
                            {kIntegerSigned8, "\x80"sv, -1},
                            {kIntegerBigEndian, "\x7F"sv, 0.9921875f},
                            {kIntegerBigEndian, "\x40\x00"sv, 0.5f},
                            {kIntegerBigEndian, "\xC0\x00\x00"sv, -0.5f},
                            {kIntegerBigEndian, "\x20\x00\x00\x00"sv, 0.25f},
                            {kFloatingPoint, "\0\0\x20\x40"sv, 2.5f},
                            {kFloatingPoint, "\0\0\0\0\0\0\x04\xC0"sv, -2.5f},
                            {kFloatingPoint, "\x00\x40"sv, 0.5f}, // not known: the earlier format stays
                            {kFloatingPointBigEndian, "\x40\x20\0\0"sv, 2.5f},
                            {kOther, "\x00\x40"sv, 0}}) {
        AudioHandler handler;
        handler.SetChannelCounts(1, 1);
        // The kind alone does not settle the conversion: kInteger covers one to four bytes here,
        // told apart by this width.
        handler.mBytesPerSample = static_cast<uint32_t>(row.sample.size());
        handler.SetBufferSize(static_cast<int32_t>(row.sample.size()));
        // Delivers the row's sample, at most 8 bytes, as a single frame.
        handler.mReadCallback = [](void* sample, const AudioHandler&, int64_t, uint32_t, uint8_t* buffer,
                                   uint32_t& read) {
            read = static_cast<uint32_t>(
                static_cast<std::string_view*>(sample)->copy(reinterpret_cast<char*>(buffer), 8) > 0);
            return 0;
        };
        handler.SetSampleFormat(row.kind);
        std::string_view sample = row.sample;
        ASSERT_EQ(handler.TransferToAudioBuffer(0, &sample), 0);
        // Compared exactly, since each expected value can be held by a float without rounding.
        EXPECT_EQ(*handler.GetSampleBuffer(true), row.value) << row.kind << " in " << row.sample.size() << " bytes";
    }
}

} // namespace
} // namespace AudioHandlerTest
