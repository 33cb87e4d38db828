/*
 * Drives the decoder state of an H.264 stream through its sessions with a mock in place of the
 * hardware decompressor. Stream wires essence, container and state together; AddedDecompressor
 * registers the mock for the same codec and vendor, which is how CreateSession finds it. Tests
 * submit a picture by entering it in the state's map and play the decoder's part by calling
 * FrameReadyCallback themselves. Good frames then appear in the host's frame cache under
 * kImporter. A last test covers the decode statistics, which are shared by the whole process.
 */
#include "Decoding/DecoderStateMXF.h"

#include "Clips/ParentMediaContainer.h"
#include "Codecs/CodecFamilies.h"
#include "Decoding/DecodeStatistics.h"
#include "HostFrames.h"
#include "HostSuiteCache.h"
#include "Quorbit/Quorbit.h"
#include "importer/support/MockDecompressor.h"
#include "support/FfmpegStream.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <sstream>
#include <thread>

namespace DecoderStateMXFTest {
using namespace Zarquin;
using test_support::AddedDecompressor;
using test_support::NiceDecompressor;
using testing::_;
using testing::Return;
using zelcore::allocator::RecycledMemory;

namespace {

// The state is created with this number and IsCached searches under it; with different ones no
// frame would be found.
constexpr uint32_t kImporter = 4712;
constexpr uint32_t kWidth = 64, kHeight = 32;
constexpr VmPixelFormat kFormat = "bgra"_format;
// Must be the same in the essence and in AddedDecompressor, or CreateSession does not reach the
// mock.
constexpr auto kVendor = EssenceDescriptor::kIntel;

// Copies the bytes into a block of its own, so the caller's vector may change or go afterwards.
std::shared_ptr<RecycledMemory> MakeMemory(const std::vector<uint8_t>& bytes) {
    auto memory = RecycledMemory::Create(bytes.size());
    std::ranges::copy(bytes, memory->GetData());
    return memory;
}

/// An H.264 stream that a decoder may be asked to decode in hardware.
struct Stream {
    // Shared with the container from which the state is made. The tests change vendor, parameter
    // sets and range flag here, and the next CreateSession goes by the new values.
    std::shared_ptr<EssenceDescriptor> essence = std::make_shared<AVCLongGopEssenceDescriptor>();
    std::shared_ptr<DecoderStateMXF> state;

    Stream() {
        // Comes first, before the state is created and pictures are allocated.
        Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
        essence->mHardwareVendor = kVendor;
        essence->mUseHardwareDecode = true;
        // A start code and a single byte: enough to count as parameter sets for a mock that does
        // not parse them.
        essence->mDecoderSetupData.Set(MakeMemory({0, 0, 1, 0x67}));
        const auto container = std::make_shared<ParentMediaContainer>();
        container->mEssenceDescriptor.Set(essence);
        Pakrill::DecoderStateParameters parameters;
        parameters.mOutputPixelFormat = kFormat;
        parameters.mWidth = kWidth;
        parameters.mHeight = kHeight;
        parameters.mCodec = "avci"_codec;
        state = DecoderStateMXF::Create(parameters, 100, 10, container, kImporter);
    }

    // Does what precedes a decode without asking a decompressor: closes the gate and enters the
    // picture under its frame. The returned handle is what the test later passes to
    // FrameReadyCallback.
    QPixHandle Submit(int64_t frame) {
        const QPixHandle picture =
            host::NewQPix(host::AllocatePicture(QB::SDKToBEPixelFormat(kFormat), kWidth, kHeight));
        // Closed here, so that a gate found open later was opened by the callback.
        state->GetGate().Close();
        state->SetQPixMap(frame, picture);
        return picture;
    }
    // Size and format belong to the key, so a frame cached at another size would not count.
    bool IsCached(int64_t frame) const {
        return Importer::HostFrames(kImporter, nullptr, {}).Find(frame, {kWidth, kHeight, kFormat}) != nullptr;
    }
    // The deadline is the present moment, so this asks without waiting.
    bool IsGateOpen() const { return state->GetGate().PassThroughUntil(std::chrono::steady_clock::now()); }
};

// Walks through the reasons for which a session cannot open, then opens one, asks for it again and
// destroys it. Each failure must leave the state able to try once more.
TEST(DecoderStateMXF, ASessionOpensOnceAndMayBeTriedAgain) {
    Stream stream;
    const auto decompressor = std::make_shared<NiceDecompressor>();
    int made = 0;
    const AddedDecompressor added("avci"_codec, kVendor, [&] {
        ++made;
        return decompressor;
    });
    // Open gets the 64 x 32 of the state's parameters, although the session is asked for at 32 x
    // 16. It answers twice, first with a failure; a third call would fail the test.
    EXPECT_CALL(*decompressor, Open(kWidth, kHeight, QB::SDKToBEPixelFormat(kFormat), _, _))
        .WillOnce(Return(Pakrill::kCodecFailed))
        .WillOnce(Return(Pakrill::kCodecNoError));

    const auto sets = stream.essence->mDecoderSetupData.Get();
    const auto create = [&] { return stream.state->CreateSession(kWidth / 2, kHeight / 2); };
    stream.essence->mHardwareVendor = EssenceDescriptor::kNoHardwareDecoder;
    EXPECT_EQ(create(), host::kOperationFailed);
    // Without a vendor the attempt ends before a decompressor is even made.
    EXPECT_EQ(made, 0);
    stream.essence->mHardwareVendor = kVendor;
    stream.essence->mDecoderSetupData.Reset();
    EXPECT_EQ(create(), host::kOperationFailed); // no parameter sets
    stream.essence->mDecoderSetupData.Set(sets);
    EXPECT_EQ(create(), host::kOperationFailed); // does not open
    EXPECT_FALSE(stream.state->GetDecompressor());
    // The first pass uses up the second answer of Open; the second finds the session open and must
    // not open it again.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(create(), host::kNoError);
        EXPECT_EQ(stream.state->GetDecompressor(), decompressor);
    }
    // The decompressor whose Open failed is kept and used for the next try.
    EXPECT_EQ(made, 1);
    // Compared with the size asked of CreateSession, not with the one given to Open.
    EXPECT_FALSE(stream.state->IsSessionSizeDifferent(kWidth / 2, kHeight / 2));

    EXPECT_CALL(*decompressor, Close);
    stream.state->DestroySession();
    EXPECT_FALSE(stream.state->GetDecompressor());
}

// Runs once with the flag believed and once with it declared wrong. The sets that reach Open are
// kept and read back by ffmpeg, which tells whether the full range flag is still in them.
TEST(DecoderStateMXF, AWrongFullRangeFlagIsClearedForTheSession) {
    const std::string path = test_support::Clip("h264-full-range.h264");
    std::ifstream file(path, std::ios::binary);
    const std::vector<uint8_t> bytes(std::istreambuf_iterator<char>(file), {});
    // If the clip were not flagged as full range, a cleared flag would prove nothing.
    ASSERT_TRUE(test_support::ReadFfmpegStream(path, 1).isFullRange);

    for (const bool isWrong : {false, true}) {
        Stream stream;
        const auto stored = MakeMemory(bytes);
        stream.essence->mDecoderSetupData.Set(stored);
        stream.essence->mInterpretAsLegalRange = isWrong;
        std::vector<uint8_t> given;
        const auto decompressor = std::make_shared<NiceDecompressor>();
        EXPECT_CALL(*decompressor, Open).WillOnce([&](auto, auto, auto, const std::vector<uint8_t>& sets, auto&) {
            given = sets;
            return 0;
        });
        const AddedDecompressor added("avci"_codec, kVendor, [&] { return decompressor; });
        ASSERT_EQ(stream.state->CreateSession(kWidth, kHeight), host::kNoError);

        const test_support::TemporaryFolder folder;
        // The stream is a temporary and closes at the end of this statement, so the file is
        // complete when ffmpeg reads it.
        std::ofstream(folder / "given.h264", std::ios::binary)
            .write(reinterpret_cast<const char*>(given.data()), static_cast<std::streamsize>(given.size()));
        EXPECT_EQ(test_support::ReadFfmpegStream(folder / "given.h264", 1).isFullRange, !isWrong);
        // Fetched anew: corrected sets replace the block in the essence instead of being written
        // into the old one.
        const auto kept = stream.essence->mDecoderSetupData.Get();
        EXPECT_TRUE(std::ranges::equal(given, std::span(kept->GetData(), kept->GetSize())));
        // Who reads the bytes of before is not disturbed.
        EXPECT_TRUE(std::ranges::equal(bytes, std::span(stored->GetData(), stored->GetSize())));
    }
}

// A frame leaves the map and opens the gate however it ends. Just a good one that is still wanted
// gets cached, and just an error turns hardware decoding off.
TEST(DecoderStateMXF, FramesOfTheSessionAreCachedDroppedOrForgotten) {
    struct Case {
        const char* what;
        Pakrill::CodecErrorType error;
        bool isErased, isCached, staysInHardware;
    };
    constexpr Case kCases[] = {
        {"a good frame", 0, false, true, true},
        {"a failed frame", 1, false, false, false},
        {"a frame that nobody wants any more", 0, true, false, true},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.what);
        Stream stream;
        // A frame number for each case, 100 to 102, because the cache is not tied to a Stream and
        // could still hold the frame of an earlier case.
        const int64_t frame = 100 + (&test - kCases);
        const QPixHandle picture = stream.Submit(frame);
        // Holds the picture for the callback, which gets the bare handle even after the frame was
        // erased from the map.
        const host::QPixReference ofTheSession(host::RetainQPix(picture));
        EXPECT_FALSE(stream.IsGateOpen());
        EXPECT_TRUE(stream.state->IsFrameAlreadyInProgress(frame, {kWidth, kHeight}));
        // The same frame at another size is a different request.
        EXPECT_FALSE(stream.state->IsFrameAlreadyInProgress(frame, {kWidth, kHeight / 2}));

        if (test.isErased) stream.state->EraseFrameFromQPixMap(frame, {kWidth, kHeight});
        EXPECT_EQ(stream.state->IsQPixMapEmpty(), test.isErased);
        // In the third case the picture is no longer in the map, yet the gate must open all the
        // same, or whoever waits at it would go on waiting.
        stream.state->FrameReadyCallback(test.error, picture, nullptr, 1, {});
        EXPECT_TRUE(stream.state->IsQPixMapEmpty());
        EXPECT_TRUE(stream.IsGateOpen());
        EXPECT_EQ(stream.IsCached(frame), test.isCached);
        EXPECT_EQ(stream.state->IsHardwareDecodeEnabled(), test.staysInHardware);
    }
}

// DestroySession has to wait for the frame that is still out, while Quiet must not: it leaves a
// busy session alone and closes an idle one.
TEST(DecoderStateMXFThreads, ASessionClosesWhenItsFramesAreBack) {
    Stream stream;
    const auto decompressor = std::make_shared<NiceDecompressor>();
    const AddedDecompressor added("avci"_codec, kVendor, [&] { return decompressor; });
    ASSERT_EQ(stream.state->CreateSession(kWidth, kHeight), host::kNoError);
    // Called once by DestroySession and once by the second Quiet. Had the first Quiet closed the
    // session, frame 7 would not be cached yet and the check inside would fail.
    EXPECT_CALL(*decompressor, Close).Times(2).WillRepeatedly([&] { EXPECT_TRUE(stream.IsCached(7)); });

    const QPixHandle picture = stream.Submit(7);
    stream.state->Quiet(); // doesn't wait for it
    // The delay lets the main thread reach DestroySession before the frame comes back. The thread
    // is declared after the stream and therefore joined before the stream goes.
    const std::jthread session([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        stream.state->FrameReadyCallback(0, picture, nullptr, 1, {});
    });
    // Held while DestroySession waits, so the callback on the other thread must be able to finish
    // in the meantime.
    const auto lock = stream.state->LockSession("test");
    stream.state->DestroySession();

    ASSERT_EQ(stream.state->CreateSession(kWidth, kHeight), host::kNoError);
    stream.state->Quiet();
    EXPECT_FALSE(stream.state->GetDecompressor());
}

// The first time is taken whole as the recent mean; each later one counts for a hundredth: 10,
// then 10.1, then 10.1 x 0.99 + 60 x 0.01 = 10.599. The lifetime mean is 90 / 3 = 30.
TEST(DecodeStatistics, TellCountAndMeans) {
    const auto write = [] {
        std::wostringstream text;
        WriteDecodeStatistics(text);
        return text.str();
    };
    // Frames decoded by earlier tests in the same process would count otherwise.
    ResetDecodeStatistics();
    for (const double time : {10.0, 20.0, 60.0}) RecordDecodeTime(DecodedBy::software, time);
    RecordDecodeTime(DecodedBy::hardware, 1.5);
    // Recent: 10 x 0.99 + 20 x 0.01 = 10.1, and so on.
    EXPECT_EQ(write(), L"SW Frames Decompressed: 3\n"
                       L"SW Decompress (msec/frame) mean - recent: 10.599 lifetime: 30.000\n"
                       L"Hardware Decompressed: 1\n"
                       L"HW Decompress (msec/frame) mean - recent: 1.500 lifetime: 1.500");
    // With no frames the means are written as zero rather than as a division by zero.
    ResetDecodeStatistics();
    EXPECT_EQ(write(), L"SW Frames Decompressed: 0\n"
                       L"SW Decompress (msec/frame) mean - recent: 0.000 lifetime: 0.000\n"
                       L"Hardware Decompressed: 0\n"
                       L"HW Decompress (msec/frame) mean - recent: 0.000 lifetime: 0.000");
}

} // namespace
} // namespace DecoderStateMXFTest
