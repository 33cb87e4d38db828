/*
 * Tests the decoder state with mock decompressors, added for a test codec, whose hooks count how
 * often they are made, opened, used and closed. The threaded tests hold decodes inside a
 * decompressor with semaphores and spin on atomic counts, so that a wanted overlap is reached
 * before the next step. Further tests check asynchronous results in the host's cache and error
 * reports, and the attributes of finished pictures. Shared decompressors live in a pool that
 * outlasts a stream, so tests that use it must release it before the locals used by their mocks
 * go.
 */
#include "PakrillDecoderState.h"

#include "HostFrames.h"
#include "HostSuiteCache.h"
#include "Quorbit/Quorbit.h"
#include "host/HostReports.h"
#include "importer/support/MockDecompressor.h"
#include "support/OwnProcess.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <future>
#include <thread>

namespace PakrillDecoderStateTest {
using namespace Pakrill;
using test_support::AddedDecompressor;
using test_support::NiceDecompressor;
using testing::_;

namespace {

constexpr CodecType kCodec = MakeCodecType("test");
constexpr CodecVendor kSoftware = 5;
// Must not be 0, which Create refuses; tests with several streams add to it.
constexpr uint32_t kImporter = 4711;
constexpr VmPixelFormat kBGRA = MakePixelFormatName("bgra");

// The limit is how many decodes of the stream may be at work at once. With the default of 0, two
// decodes run side by side without waiting, which the tests of Quiet need.
DecoderStateParameters MakeStream(uint32_t limit = 0) {
    DecoderStateParameters stream;
    stream.mOutputPixelFormat = kBGRA;
    stream.mWidth = 64;
    stream.mHeight = 32;
    stream.mPixelAspectNum = stream.mPixelAspectDen = 1;
    stream.mCodec = kCodec;
    stream.mDecoderLimit = limit;
    // Errors are reported in ticks, so frame 2 shows up at 200.
    stream.mTicksPerFrame = 100;
    return stream;
}

FrameToDecode MakeFrame(int64_t frame = 0) {
    // Static, so the bytes outlast this call even if the frame merely points to them.
    static constexpr uint8_t kBytes[16] = {};
    return {.mBytes = kBytes, .mFrame = frame, .mSize = {64, 32}};
}

/// A decode on a thread of its own.
struct Decoding {
    // Stays 0 until the decode has to wait. It is declared before the future, so it is destroyed
    // after it: the future's destructor blocks until the thread has ended, and the thread writes
    // to this key. The thread holds the object's address, so a Decoding must stay where it was
    // made.
    DecoderState::WaitKey key{0};
    std::future<bool> hasPicture;

    explicit Decoding(DecoderState& state) {
        hasPicture = std::async(std::launch::async, [&] {
            QPixHandle picture = nullptr;
            // A decode that is cancelled, or gets no decompressor, returns true all the same; the
            // missing picture is what tells.
            EXPECT_TRUE(state.DecodeFrame(picture, MakeFrame(), false, false, &key));
            return host::QPixReference(picture) != nullptr;
        });
    }
    // Spins until the decode is in the queue. It does not return if a decompressor is free, as the
    // key then stays 0.
    void AwaitWaiting() const {
        while (key == 0) std::this_thread::yield();
    }
};

bool IsReady(const std::future<bool>& result) {
    // Waiting for zero seconds asks for the state without blocking.
    return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

/// Decompressors that decode until the test lets them end.
struct HeldDecompressors {
    // The count atWork goes up when a decode begins and never down, so it tells how many have
    // begun, not how many are running.
    std::atomic<int> made = 0, atWork = 0;
    std::counting_semaphore<> leaveToEnd{0};
    // Declared last because its factory uses the members above, which are thus made before it and
    // destroyed after it.
    AddedDecompressor added{kCodec, kSoftware, [this] {
                                ++made;
                                auto decompressor = std::make_shared<NiceDecompressor>();
                                ON_CALL(*decompressor, Decode).WillByDefault([this] {
                                    ++atWork;
                                    // One release lets one decode end, whichever thread gets it.
                                    leaveToEnd.acquire();
                                    return kCodecNoError;
                                });
                                return decompressor;
                            }};
    void AwaitWork(int count) const {
        while (atWork < count) std::this_thread::yield();
    }
};

TEST(DecoderStateThreads, DecodesOverTheLimitWaitForAReturnOrACancel) {
    HeldDecompressors decompressors;
    const auto state = DecoderState::Create(MakeStream(2), kImporter);
    Decoding first(*state), second(*state);
    decompressors.AwaitWork(2);

    // Both places are taken, so this decode waits. The fourth is started once the third has its
    // key, which puts a second waiting decode beside the one that is cancelled.
    Decoding third(*state);
    third.AwaitWaiting();
    Decoding fourth(*state);
    fourth.AwaitWaiting();
    EXPECT_TRUE(state->CancelWaitingDecode(third.key));
    EXPECT_FALSE(third.hasPicture.get());
    // The decode has ended by now, so its old key must no longer cancel anything.
    EXPECT_FALSE(state->CancelWaitingDecode(third.key));

    // One of the first two ends and its decompressor goes to the fourth, the third decode to
    // begin, as the cancelled one never reached a decompressor. The two releases below are for the
    // two still at work.
    decompressors.leaveToEnd.release();
    decompressors.AwaitWork(3); // the fourth has the first one's decompressor
    decompressors.leaveToEnd.release(2);
    for (Decoding* each : {&first, &second, &fourth}) EXPECT_TRUE(each->hasPicture.get());
    EXPECT_EQ(decompressors.made, 2);
}

TEST(DecoderStateThreads, NobodyWaitsForADecompressorThatCannotBeMade) {
    std::promise<void> fail;
    std::atomic<bool> isMaking = false;
    // A shared future lets several calls of the factory wait on it from different threads. The
    // factory blocks until the test has two more decodes waiting, then returns null.
    const AddedDecompressor added(kCodec, kSoftware, [&, failing = fail.get_future().share()] {
        isMaking = true;
        failing.wait();
        return nullptr;
    });
    const auto state = DecoderState::Create(MakeStream(1), kImporter);
    Decoding first(*state);
    while (!isMaking) std::this_thread::yield();
    Decoding second(*state), third(*state);
    second.AwaitWaiting();
    third.AwaitWaiting();
    fail.set_value();
    // The failed attempt must give up the only place and wake the others; if it did not, these
    // calls would block for good.
    for (Decoding* each : {&first, &second, &third}) EXPECT_FALSE(each->hasPicture.get());
}

TEST(DecoderStateThreads, AStormOfDecodesAndCancelsKeepsTheLimit) {
    constexpr int kLimit = 3, kThreads = 8, kDecodes = 150;
    std::atomic<int> atWork = 0, mostAtWork = 0, pictures = 0, cancelled = 0;
    const AddedDecompressor added(kCodec, kSoftware, [&] {
        auto decompressor = std::make_shared<NiceDecompressor>();
        ON_CALL(*decompressor, Decode).WillByDefault([&] {
            const int now = ++atWork;
            // Keeps a running maximum. A failed exchange loads the current value into most, so the
            // loop goes on until the stored maximum is at least now.
            for (int most = mostAtWork; most < now && !mostAtWork.compare_exchange_weak(most, now);) {
            }
            // Gives other threads a chance to overlap while this decode is counted as at work.
            std::this_thread::yield();
            --atWork;
            return kCodecNoError;
        });
        return decompressor;
    });
    const auto state = DecoderState::Create(MakeStream(kLimit), kImporter);
    DecoderState::WaitKey keys[kThreads]{};
    std::vector<std::jthread> threads;
    // The loop variable is a reference, so a thread's capture means its own element of the array
    // even after the loop has moved on.
    for (auto& key : keys) {
        threads.emplace_back([&] {
            for (int i = 0; i < kDecodes; ++i) {
                QPixHandle picture = nullptr;
                EXPECT_TRUE(state->DecodeFrame(picture, MakeFrame(), false, false, &key));
                pictures += host::QPixReference(picture) != nullptr;
            }
        });
    }
    // A decode ends either with a picture or cancelled, so the sum must reach 8 * 150 = 1200 for
    // the loop to end. A key may be 0 or belong to a decode that is over; such a cancel must
    // return false, or the sum would run too high.
    while (pictures + cancelled < kThreads * kDecodes) {
        for (const auto& key : keys) cancelled += state->CancelWaitingDecode(key);
        std::this_thread::yield();
    }
    // Joins the threads, so the counts are final when they are compared.
    threads.clear();
    EXPECT_EQ(pictures + cancelled, kThreads * kDecodes);
    EXPECT_LE(mostAtWork, kLimit);
}

TEST(DecoderState, StreamsOfOneCodecShareDecompressorsUntilTheyAreReleased) {
    int made = 0, opened = 0, closed = 0;
    std::shared_ptr<zelcore::allocator::RecycledMemory> sets;
    const AddedDecompressor added(kCodec, kSoftware, [&] {
        ++made;
        auto decompressor = std::make_shared<NiceDecompressor>();
        ON_CALL(*decompressor, Open).WillByDefault([&] {
            ++opened;
            return kCodecNoError;
        });
        ON_CALL(*decompressor, Close).WillByDefault([&] { ++closed; });
        ON_CALL(*decompressor, WantsPrivateData).WillByDefault(testing::Return(true));
        ON_CALL(*decompressor, SetPrivateData).WillByDefault(testing::SaveArg<0>(&sets));
        return decompressor;
    });
    DecoderStateParameters stream = MakeStream();
    // Without this the two streams would not use the same decompressor.
    stream.mSharePool = true;
    const auto decode = [](DecoderState& state) {
        QPixHandle picture = nullptr;
        state.DecodeFrame(picture, MakeFrame(), false);
        EXPECT_TRUE(host::QPixReference(picture));
    };
    // Created before the private data is set below, so this stream has none.
    auto second = DecoderState::Create(stream, kImporter + 1);
    stream.mCodecPrivateData = zelcore::allocator::RecycledMemory::Create(4);
    auto first = DecoderState::Create(stream, kImporter);
    decode(*first);
    decode(*first);
    EXPECT_EQ(opened, 1);
    EXPECT_EQ(sets, stream.mCodecPrivateData);
    // The same decompressor changes streams, so it must be opened again and lose the private data
    // of the first stream.
    decode(*second);
    EXPECT_FALSE(sets);   // the other stream has none
    EXPECT_EQ(opened, 2); // for the other stream
    EXPECT_EQ(made, 1);

    ReleasePooledDecoders();
    // The pool is empty, so this stream needs a new decompressor, which stays behind when the
    // temporary stream ends.
    decode(*DecoderState::Create(stream, kImporter));
    EXPECT_EQ(made, 2);
    decode(*first);
    EXPECT_EQ(made, 2);
    first.reset();
    second.reset();
    // Of the two decompressors one is closed once both streams are gone; the other closes when the
    // pool is released.
    EXPECT_EQ(closed, 1);
    ReleasePooledDecoders();
    EXPECT_EQ(closed, 2);
}

TEST(DecoderState, OfManyStreamsThoseUsedLastKeepTheirDecompressorsOpen) {
    constexpr int kStreams = 20, kMostOpen = 16;
    int opened = 0, closed = 0;
    const AddedDecompressor added(kCodec, kSoftware, [&] {
        auto decompressor = std::make_shared<NiceDecompressor>();
        ON_CALL(*decompressor, Open).WillByDefault([&] {
            ++opened;
            return kCodecNoError;
        });
        ON_CALL(*decompressor, Close).WillByDefault([&] { ++closed; });
        return decompressor;
    });
    std::vector<std::shared_ptr<DecoderState>> streams(kStreams);
    const auto decode = [&](int stream) {
        QPixHandle picture = nullptr;
        EXPECT_TRUE(streams[stream]->DecodeFrame(picture, MakeFrame(), false));
        EXPECT_TRUE(host::QPixReference(picture));
    };
    // Stream 0 is used again after each new stream, so it never becomes the oldest. From the 17th
    // stream on, each new one closes the stream unused for longest, which makes streams 1 to 4 and
    // four closes in all. Stream 1 must therefore be opened again at the end.
    for (int i = 0; i < kStreams; ++i) {
        streams[i] = DecoderState::Create(MakeStream(), kImporter + i);
        decode(i);
        decode(0);
    }
    EXPECT_EQ(opened, kStreams);
    EXPECT_EQ(closed, kStreams - kMostOpen);
    decode(1);
    EXPECT_EQ(opened, kStreams + 1) << "the one that was closed";
}

TEST(DecoderStateThreads, AQuietStreamKeepsNoDecompressorOpen) {
    for (const bool isShared : {false, true}) {
        SCOPED_TRACE(isShared);
        std::atomic<int> open = 0, atWork = 0;
        std::counting_semaphore<> leaveToEnd{0};
        const AddedDecompressor added(kCodec, kSoftware, [&] {
            auto decompressor = std::make_shared<NiceDecompressor>();
            ON_CALL(*decompressor, Open).WillByDefault([&] {
                ++open;
                return kCodecNoError;
            });
            ON_CALL(*decompressor, Close).WillByDefault([&] { --open; });
            ON_CALL(*decompressor, Decode).WillByDefault([&] {
                ++atWork;
                leaveToEnd.acquire();
                return kCodecNoError;
            });
            return decompressor;
        });
        DecoderStateParameters stream = MakeStream();
        stream.mSharePool = isShared;
        const auto state = DecoderState::Create(stream, kImporter), other = DecoderState::Create(stream, kImporter + 1);
        Decoding first(*state), second(*state);
        while (atWork < 2) std::this_thread::yield();
        // Either of the two may end, so the wait below asks for both. The one that ended leaves
        // its decompressor idle but open.
        leaveToEnd.release();
        while (!IsReady(first.hasPicture) && !IsReady(second.hasPicture)) std::this_thread::yield();
        EXPECT_EQ(open, 2);
        state->Quiet();
        EXPECT_EQ(open, 1) << "the one at work";
        leaveToEnd.release();
        EXPECT_TRUE(first.hasPicture.get() && second.hasPicture.get());
        // Checked right after the decode returned, so the decode itself must close the
        // decompressor of a quiet stream before it comes back.
        EXPECT_EQ(open, 0);

        // Until the stream is woken, a decompressor would be closed again as soon as its decode
        // ended.
        state->Wake();
        leaveToEnd.release();
        EXPECT_TRUE(Decoding(*state).hasPicture.get());
        // Quiet concerns one stream: even with a shared pool it must not close what the other
        // stream has open.
        other->Quiet();
        EXPECT_EQ(open, 1);
        // A shared pool outlasts this turn of the loop, while its mocks use the turn's locals, so
        // it has to be emptied before they go.
        ReleasePooledDecoders();
    }
}

TEST(DecoderStateThreads, WhoDecodesDuringAQuietNeedsNoFurtherDecompressor) {
    std::atomic<int> made = 0, atWork = 0, closing = 0;
    std::counting_semaphore<> leaveToEnd{0}, leaveToClose{0};
    const AddedDecompressor added(kCodec, kSoftware, [&] {
        ++made;
        auto decompressor = std::make_shared<NiceDecompressor>();
        ON_CALL(*decompressor, Decode).WillByDefault([&] {
            ++atWork;
            leaveToEnd.acquire();
            return kCodecNoError;
        });
        ON_CALL(*decompressor, Close).WillByDefault([&] {
            ++closing;
            leaveToClose.acquire();
        });
        return decompressor;
    });
    const auto state = DecoderState::Create(MakeStream(), kImporter);
    {
        const Decoding first(*state), second(*state);
        while (atWork < 2) std::this_thread::yield();
        // Two for the decodes here, and one kept for the decode after Wake. The end of the block
        // waits for both threads, which leaves two idle decompressors.
        leaveToEnd.release(3);
    }
    // Runs on its own thread because the first Close blocks. Meanwhile the second decompressor
    // must still be available, or the decode below would make a third.
    std::jthread quiet([&] { state->Quiet(); });
    while (closing == 0) std::this_thread::yield();
    state->Wake();
    EXPECT_TRUE(Decoding(*state).hasPicture.get());
    EXPECT_EQ(made, 2);
    // More than enough for the closes still to come. Without it the quiet thread would stay in
    // Close and its join would never return.
    leaveToClose.release(10);
}

TEST(DecoderState, ServesThreadsThatDecodeWhileTheProcessEnds) {
    test_support::InProcessOfItsOwn([] {
        DecoderStateParameters parameters = MakeStream();
        parameters.mCodec = MakeCodecType("dnhd");
        parameters.mCompressionID = 1235;
        // Allocated with new and never deleted, so the stream is still there when the exit
        // handlers run.
        static const auto& stream = *new auto(DecoderState::Create(parameters, kImporter));
        // Captures nothing, as the stream is static, and so converts to the plain function pointer
        // that atexit takes.
        const auto decode = [] {
            QPixHandle picture = nullptr;
            EXPECT_FALSE(stream->DecodeFrame(picture, MakeFrame(), false)) << "damaged";
        };
        std::atexit(decode); // behind the end of all that the first frame makes
        decode();
    });
}

TEST(DecoderState, AsynchronousFramesReachTheCacheOrAreReported) {
    Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
    struct Case {
        CodecErrorType accepted, result;
        bool isCached;
    };
    // The first value is what the call itself returns, the second what the callback gets. In the
    // last case the call is refused and the callback never runs, yet the frame must still be
    // reported.
    constexpr Case kCases[] = {{0, 0, true}, {0, kCodecFailed, false}, {kCodecNotOpen, 0, false}};
    for (const Case& test : kCases) {
        const AddedDecompressor added(kCodec, kSoftware, [&] {
            auto decompressor = std::make_shared<NiceDecompressor>();
            ON_CALL(*decompressor, DecodeAsync)
                .WillByDefault([&](const DecompressorBase::Callback& callback, auto, auto, auto, auto, auto,
                                   const QPixHandle* holder, auto) {
                    if (test.accepted == 0) callback(test.result, *holder);
                    return test.accepted;
                });
            return decompressor;
        });
        host::HostReports::Instance().Clear();
        // The index of the case is its frame number, so a picture cached by an earlier case cannot
        // be found in place of a missing one.
        const int64_t frame = &test - kCases;
        const auto state = DecoderState::Create(MakeStream(), kImporter);
        // True means that the frame was accepted, even if its decode fails afterwards.
        EXPECT_EQ(state->DecodeFrameAndDispose(MakeFrame(frame), false), test.accepted == 0);
        const Importer::HostFrames frames(kImporter, nullptr, {});
        EXPECT_EQ(frames.Find(frame, {64, 32, kBGRA}) != nullptr, test.isCached);
        const auto reports = host::HostReports::Instance().GetFrameErrors();
        ASSERT_EQ(reports.size(), test.isCached ? 0u : 1u);
        for (const auto& report : reports) EXPECT_EQ(report.ticks, 100 * frame);
    }
}

TEST(DecoderState, AFrameThatIsNotDecodedMustFitItsPicture) {
    Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
    constexpr size_t kFrameSize = 144000;
    DecoderStateParameters stream = MakeStream();
    stream.mOutputPixelFormat = MakePixelFormatName("dvp2");
    const auto state = DecoderState::Create(stream, kImporter);
    // One byte longer than a frame, so the oversized case stays inside the buffer.
    const std::vector<uint8_t> bytes(kFrameSize + 1, 7);
    for (const size_t size : {kFrameSize, kFrameSize + 1, size_t{5}}) {
        QPixHandle picture = nullptr;
        const bool fits = size <= kFrameSize;
        // With true as the last argument the bytes go into the picture undecoded. Too many are
        // refused and leave the picture null, while too few are accepted.
        EXPECT_EQ(state->DecodeFrame(picture, {.mBytes = {bytes.data(), size}, .mSize = {720, 576}}, true), fits);
        const host::QPixReference reference(picture);
        ASSERT_EQ(picture != nullptr, fits);
        if (!fits) continue;
        const uint8_t* pixels = host::GetPicture(picture).pixels.get();
        // The source is all sevens, so five bytes must give exactly five of them: the rest of the
        // picture may not hold bytes read past the end.
        EXPECT_EQ(std::count(pixels, pixels + kFrameSize, 7), static_cast<ptrdiff_t>(size));
    }
}

TEST(DecoderState, PicturesOfAnotherHeightHaveNoFields) {
    const AddedDecompressor added(kCodec, kSoftware, [] { return std::make_shared<NiceDecompressor>(); });
    const auto state = DecoderState::Create(MakeStream(), kImporter);
    for (const int32_t height : {32, 16}) {
        FrameToDecode frame = MakeFrame();
        frame.mPixelFormat = MakePixelFormatName("yvi7");
        frame.mSize.height = height;
        QPixHandle decoded = nullptr;
        ASSERT_TRUE(state->DecodeFrame(decoded, frame, false));
        const host::QPixReference picture(decoded);
        // The attributes are in the upper 32 bits of the pixel format. The stream is 32 high, so
        // the picture of 16 must lose the interlaced chroma.
        const auto attributes = static_cast<uint32_t>(host::GetPicture(decoded).pixelFormat >> 32);
        EXPECT_EQ((attributes & zelmediatypes::PixelAttribute::kInterlacedChroma) != 0, height == 32) << height;
    }
}

TEST(DecoderState, PicturesTellWhatTheirCodesMean) {
    using namespace zelmediatypes::PixelAttribute;
    // The mask leaves out attributes that come with the format itself, but keeps Rec. 601 so that
    // one set by mistake shows.
    constexpr uint32_t kMeaning = kVideoRange | kRec601 | kRec2020;
    const AddedDecompressor added(kCodec, kSoftware, [] { return std::make_shared<NiceDecompressor>(); });
    DecoderStateParameters stream = MakeStream();
    stream.mProperties.SetValue("DecoderParameter_CodeAttributes", static_cast<int32_t>(kVideoRange | kRec2020));
    stream.mHDRConversion = HDRConversion::pq;
    const auto state = DecoderState::Create(stream, kImporter);
    for (const VmPixelFormat format :
         {MakePixelFormatName("v210"), MakePixelFormatName("v211"), MakePixelFormatName("v21f")})
        for (const auto& [keepHDR, meaning] : {std::pair(true, kVideoRange | kRec2020), {false, kVideoRange}}) {
            FrameToDecode frame = MakeFrame();
            frame.mPixelFormat = format;
            // With HDR kept, the picture has the stream's attributes unchanged; without it the PQ
            // conversion applies and Rec. 2020 must be gone.
            frame.mKeepHDR = keepHDR;
            QPixHandle decoded = nullptr;
            ASSERT_TRUE(state->DecodeFrame(decoded, frame, false));
            const host::QPixReference picture(decoded);
            EXPECT_EQ(static_cast<uint32_t>(host::GetPicture(decoded).pixelFormat >> 32) & kMeaning, meaning) << format;
        }
}

TEST(DecoderState, NeedsImporterSizeAndKnownCompression) {
    DecoderStateParameters stream = MakeStream();
    EXPECT_TRUE(DecoderState::Create(stream, kImporter));
    EXPECT_FALSE(DecoderState::Create(stream, 0));
    stream.mCodec = MakeCodecType("dnhd");
    stream.mCompressionID = 1;
    EXPECT_FALSE(DecoderState::Create(stream, kImporter));
    // Create accepts the stream again, which shows that the compression ID alone was the reason
    // before, and that the height alone is the reason below.
    stream.mCompressionID = 1235;
    EXPECT_TRUE(DecoderState::Create(stream, kImporter));
    stream.mHeight = 0;
    EXPECT_FALSE(DecoderState::Create(stream, kImporter));
}

} // namespace
} // namespace PakrillDecoderStateTest
