/*
 * Decodes frames through HWDecodeRequest and checks what reaches the decoder session and what
 * comes back into the stream's state. Most tests register a mock session for a codec, build a
 * HardwareClip on an MXF file and run requests. Decode() waits for the result, while a request
 * that is not synchronous leaves the picture to the session's callback, which a test may hold back
 * and run later. The last two tests use no mock and compare pictures with those of ffmpeg. A mock
 * is registered before the clip is built and outlives it, hence the order of the declarations.
 */
#include "Decoding/HWDecodeRequest.h"

#include "host/HostReports.h"
#include "importer/Index/LongGOP.h"
#include "importer/support/LongGOPClip.h"
#include "importer/support/MockDecompressor.h"
#include "support/FfmpegPictures.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <numeric>
#include <random>
#include <thread>

namespace HWDecodeRequestTest {
using namespace Zarquin;
using test_support::AddedDecompressor;
using test_support::LongGOPClip;
using test_support::NiceDecompressor;

namespace {

constexpr auto kVendor = EssenceDescriptor::kIntel;

/// A stream that may be decoded in hardware.
class HardwareClip : public LongGOPClip {
public:
    // LongGOPClip sets up the essence first; the hardware settings are added on top, before any
    // request can be made. The setup data is no more than a start code and the header byte of an
    // H.264 sequence parameter set, and it is the same whatever codec the description names.
    HardwareClip(const std::string& path, const Description& description, int64_t frames)
        : LongGOPClip(path, description, frames) {
        essence->mUseHardwareDecode = true;
        essence->mHardwareVendor = kVendor;
        essence->mDecoderSetupData.Set(Importer::CopySettings(std::vector<uint8_t>{0, 0, 1, 0x67}));
    }

    // Each request gets an identifier of its own, so two requests for one frame are distinct and
    // meet only in the clip's shared state. The caller decides whether to run it with
    // DoCPUProcessing() or to put it into a queue.
    std::shared_ptr<HWDecodeRequest> MakeHWRequest(int64_t frame) const {
        return std::make_shared<HWDecodeRequest>(mExecutor, zelcore::utility::Guid::CreateUnique(), frame,
                                                 mDescription.width, mDescription.height, mDescription.pixelFormat,
                                                 state, std::span<const uint8_t>(), VmSDKGuid(), 1);
    }
    // Has the request wait for its picture, so that a test may look the frame up straight
    // afterwards. A frame that needs nothing more from the session also gives host::kNoError.
    int Decode(int64_t frame) const {
        const auto request = MakeHWRequest(frame);
        request->SetSynchronous(true);
        return request->DoCPUProcessing();
    }
};

TEST(HWDecodeRequest, TheSessionGetsWhatItHasNotGotYet) {
    struct Request {
        int64_t frame;
        std::vector<int64_t> sent; ///< frames whose units the session gets, in order
        // True where decoding starts anew, false where the session goes on from what it already
        // holds.
        bool isReset = false;
    };
    struct Case {
        const char* what;
        bool isReverse;
        std::vector<Request> requests;
    };
    //                          0         1
    //                          0123456789012345678
    constexpr const char* kPictures = "IBBPBBPBBIBBPBBPBBI";
    // Forwards, frame 7 follows 6: the units up to 5 were sent, so 9 goes first because 7 refers
    // to it, then 7. Going back from 5 to 2 resets the session and sends 0 3 1 2 again, whereas in
    // reverse playback 4 and 0 are still there and cost nothing. Frame 13 lies in the group of 9,
    // whose pictures 7 and 8 also need 6; so 0 3 6 go ahead without their B pictures, and from 9
    // on every unit is sent.
    const Case kCases[] = {
        {"forwards",
         false,
         {{4, {0, 3, 1, 2, 6, 4}, true},
          {5, {5}},
          {6, {}},
          {7, {9, 7}},
          {8, {8}},
          {9, {}},
          {10, {12, 10}},
          {11, {11}}}},
        {"forwards with gaps", false, {{1, {0, 3, 1}, true}, {5, {2, 6, 4, 5}}, {10, {9, 7, 8, 12, 10}}}},
        {"back to the start", false, {{5, {0, 3, 1, 2, 6, 4, 5}, true}, {2, {0, 3, 1, 2}, true}}},
        {"into a group whose first pictures need the one before",
         false,
         {{13, {0, 3, 6, 9, 7, 8, 12, 10, 11, 15, 13}, true}}},
        {"backwards", true, {{5, {0, 3, 1, 2, 6, 4, 5}, true}, {4, {}}, {0, {}}}},
    };
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    mxf_testing::WriteOP1a(path, MakePictures(kPictures));
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.what);
        // A new session and a new clip for each case, so nothing that was sent in one case counts
        // as sent in the next.
        const auto session = std::make_shared<NiceDecompressor>();
        const AddedDecompressor added("avc "_codec, kVendor, [&] { return session; });
        std::vector<int64_t> sent;
        bool isReset = false;
        ON_CALL(*session, Reset).WillByDefault([&] { isReset = true; });
        ON_CALL(*session, DecodeList)
            .WillByDefault([&](const NiceDecompressor::Callback& callback, const NiceDecompressor::Buffers& buffers,
                               auto, auto, auto, const std::vector<QPixHandle>& pictures, auto) {
                sent.push_back(buffers.at(0)->GetData()[3]); // pictures begin with their number
                // The callback runs before DecodeList returns, so the picture is finished by the
                // time the request goes on.
                callback(Pakrill::kCodecNoError, pictures.at(0));
                return Pakrill::kCodecNoError;
            });
        const HardwareClip clip(path, {"avc "_codec, "nv12"_format, 64, 32}, 19);
        clip.state->SetReversePlayback(test.isReverse);
        for (const Request& request : test.requests) {
            sent.clear();
            isReset = false;
            EXPECT_EQ(clip.Decode(request.frame), host::kNoError) << request.frame;
            EXPECT_EQ(sent, request.sent) << request.frame;
            EXPECT_EQ(isReset, request.isReset) << request.frame;
            // Also holds for requests that sent nothing: their picture must have been kept from an
            // earlier one.
            EXPECT_TRUE(clip.FindFrame(request.frame)) << request.frame;
        }
    }
}

/// A bare stream in an MXF file that tells in which order its pictures are shown.
struct WrappedStream {
    // Decodes the bare stream with ffmpeg for reference, then splits it into access units and
    // wraps these as an OP1a file. The coding label must fit the codec in the description.
    WrappedStream(const char* name, const LongGOPClip::Description& description,
                  const mxf_testing::UniversalLabel& coding)
        : mDescription(description), mDecoded(test_support::DecodeWithFfmpeg(test_support::Clip(name), 100)) {
        mxf_testing::WriteOP1a(mFolder / "clip.mxf", mxf_testing::SplitElementaryStream(test_support::Clip(name)), {},
                               {.pictureCoding = coding});
    }
    // Each call builds a clip with a state of its own, so tests can start from an untouched
    // session as often as they like.
    HardwareClip Open() const { return {mFolder / "clip.mxf", mDescription, GetFrameCount()}; }
    int64_t GetFrameCount() const { return std::ssize(mDecoded.units); }
    // The reference units lie in stored order, and `shown` gives the frame number for each of
    // them. With 0 3 1 2 stored, frame 1 is found at place 2 and is compared with units[2]. The
    // frame must occur in `shown`, since the place is used as an index unchecked. A missing
    // picture ends this function only, not the test that calls it.
    void Expect(const HardwareClip& clip, int64_t frame) const {
        const auto picture = clip.FindFrame(frame);
        ASSERT_TRUE(picture) << frame;
        const auto unit = std::ranges::find(mDecoded.shown, frame) - mDecoded.shown.begin();
        EXPECT_TRUE(test_support::GetCodes(host::GetPicture(picture.get())) == mDecoded.units[unit].picture) << frame;
    }

    // The file that Open() hands out lies in here, so a stream is declared before the clips opened
    // from it.
    const test_support::TemporaryFolder mFolder;
    const LongGOPClip::Description mDescription;
    const test_support::DecodedClip mDecoded;
};
// Size and pixel format have to agree with the test streams, because Expect() compares the
// pictures code by code.
const LongGOPClip::Description kAvc{"avc "_codec, "yv17"_format, 320, 180},
    kHevc{"hevc"_codec, "y210"_format, 640, 360};

// A session can refuse at three points: when it is opened, when it is given a frame, and in the
// callback after it took the frame. Each time the request still has to succeed with the right
// picture, hardware decoding has to be off for that stream from then on, and the host must not
// hear of an error. One clip has only intra pictures, the other predicted ones.
TEST(HWDecodeRequest, AStreamThatTheSessionRefusesIsDecodedInSoftware) {
    struct Case {
        const char* what;
        Pakrill::CodecErrorType opened, sent, decoded;
    };
    constexpr Case kCases[] = {
        {"it does not open", 1, 0, 0}, {"it takes no frame", 0, 1, 0}, {"it fails at the frame", 0, 0, 1}};
    // Three units are enough, as frame 2 is the last one compared. Intra pictures are stored as
    // they are shown, so the frame number is the index.
    const auto intraUnits = test_support::DecodeWithFfmpeg(test_support::Clip("avci100.mxf"), 3).units;
    const WrappedStream predicted("h264-open.h264", kAvc, mxf_testing::coding::kAVCHigh);
    // The reports belong to the whole process; without this, errors from earlier tests would spoil
    // the check at the end.
    host::HostReports::Instance().Clear();
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.what);
        const auto session = std::make_shared<NiceDecompressor>();
        const AddedDecompressor intra("avci"_codec, kVendor, [&] { return session; });
        const AddedDecompressor longGOP("avc "_codec, kVendor, [&] { return session; });
        ON_CALL(*session, Open).WillByDefault(testing::Return(test.opened));
        // A frame that is not taken gets no callback, only the error code. One that is taken gets
        // its callback at once, with success or failure.
        ON_CALL(*session, DecodeList).WillByDefault([&](auto callback, auto&, auto, auto, auto, auto& pictures, auto) {
            if (test.sent == Pakrill::kCodecNoError) callback(test.decoded, pictures.at(0));
            return test.sent;
        });
        const HardwareClip intraClip(test_support::Clip("avci100.mxf"), {"avci"_codec, "v211"_format, 1920, 1080}, 25);
        const HardwareClip predictedClip = predicted.Open();
        for (const HardwareClip* clip : {&intraClip, &predictedClip}) {
            EXPECT_EQ(clip->Decode(2), host::kNoError);
            EXPECT_FALSE(clip->state->IsHardwareDecodeEnabled());
            EXPECT_EQ(clip->state->GetLastDecodedFrame(), -1) << "requests that are queued must not go on from it";
            EXPECT_TRUE(clip->state->IsQPixMapEmpty());
        }
        predicted.Expect(predictedClip, 2);
        const auto picture = intraClip.FindFrame(2);
        ASSERT_TRUE(picture);
        EXPECT_TRUE(test_support::GetCodes(host::GetPicture(picture.get())) == intraUnits[2].picture);
    }
    EXPECT_TRUE(host::HostReports::Instance().GetFrameErrors().empty());
}

// Here the requests have returned without error before the session fails, so their result can no
// longer tell the host, and the failure has to arrive as a report for each frame that was asked
// for.
TEST(HWDecodeRequest, TheHostHearsOfFramesThatTheSessionLosesLater) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    mxf_testing::WriteOP1a(path, MakePictures("IBBPBBP"));
    const auto session = std::make_shared<NiceDecompressor>();
    const AddedDecompressor added("avc "_codec, kVendor, [&] { return session; });
    std::vector<std::function<void()>> atWork;
    ON_CALL(*session, DecodeList).WillByDefault([&](auto callback, auto&, auto, auto, auto, auto& pictures, auto) {
        // The picture is used after DecodeList has returned, so the closure holds a reference of
        // its own, which is given back when the last copy of the closure goes.
        const std::shared_ptr<QPix*> picture(host::RetainQPix(pictures.at(0)), host::DisposeQPix);
        atWork.push_back([=] { callback(Pakrill::kCodecFailed, picture.get()); });
        return Pakrill::kCodecNoError;
    });
    const HardwareClip clip(path, {"avc "_codec, "nv12"_format, 64, 32}, 7);
    host::HostReports::Instance().Clear();
    // Stored as 0 3 1 2 6 4 5. 3 and 6 are on their way because others refer to them; nobody asks for 6.
    for (const int64_t frame : {1, 4, 3}) EXPECT_EQ(clip.MakeHWRequest(frame)->DoCPUProcessing(), host::kNoError);
    // Finished in the order of sending: 0 3 1 for frame 1, then 2 6 4 for frame 4; frame 3 was
    // already on its way and sends nothing. Of these only 3, 1 and 4 were asked for, so they are
    // reported in that order, and 0, 2 and 6 are not.
    for (const auto& finish : atWork) finish();
    std::vector<int64_t> reported;
    for (const auto& error : host::HostReports::Instance().GetFrameErrors())
        reported.push_back(error.ticks / clip.kTicksPerFrame);
    EXPECT_EQ(reported, (std::vector<int64_t>{3, 1, 4}));
}

// Frame 0 is asked for twice while it is being decoded, frame 1 once, and two calls of DecodeList
// must do for all three requests.
TEST(HWDecodeRequest, AFrameInProgressIsNotSentAgainAndMayBeCancelled) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    mxf_testing::WriteOP1a(path, MakePictures("IPPP"));
    const auto session = std::make_shared<NiceDecompressor>();
    const AddedDecompressor added("avc "_codec, kVendor, [&] { return session; });
    std::vector<std::function<void()>> atWork;
    std::shared_ptr<HWDecodeRequest> cancelled;
    EXPECT_CALL(*session, DecodeList)
        .Times(2)
        .WillRepeatedly([&](auto callback, auto&, auto, auto, auto, auto& pictures, auto) {
            const std::shared_ptr<QPix*> picture(host::RetainQPix(pictures.at(0)), host::DisposeQPix);
            // Null during the request for frame 0. For frame 1 the cancellation comes while the
            // session is taking the frame, so its callback arrives for a request that is already
            // cancelled.
            if (cancelled) cancelled->CancelIO();
            atWork.push_back([=] { callback(Pakrill::kCodecNoError, picture.get()); });
            return Pakrill::kCodecNoError;
        });

    const HardwareClip clip(path, {"avc "_codec, "nv12"_format, 64, 32}, 4);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(clip.MakeHWRequest(0)->DoCPUProcessing(), host::kNoError);
    cancelled = clip.MakeHWRequest(1);
    EXPECT_EQ(cancelled->DoCPUProcessing(), host::kNoError);
    for (const auto& finish : atWork) finish();
    EXPECT_TRUE(clip.FindFrame(0));
    EXPECT_FALSE(clip.FindFrame(1));
    // The cancelled frame must leave the map too, although its picture is not kept for anybody.
    EXPECT_TRUE(clip.state->IsQPixMapEmpty());
}

TEST(HWDecodeRequest, AFrameForWhichThereIsNoPictureFails) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    mxf_testing::WriteOP1a(path, MakePictures("IPPP"));
    const auto session = std::make_shared<NiceDecompressor>();
    const AddedDecompressor added("avc "_codec, kVendor, [&] { return session; });
    const HardwareClip clip(path, {"avc "_codec, "????"_format, 64, 32}, 4);
    EXPECT_EQ(clip.MakeHWRequest(1)->DoCPUProcessing(), host::kOperationFailed);
}

// Frame 5 needs all pictures from 0 on. Those before 3 are still whole after the cut, yet nothing
// may go to the session when a part of the run cannot be read.
TEST(HWDecodeRequest, AFrameBehindTheEndOfTheFileFails) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    mxf_testing::WriteOP1a(path, MakePictures("IPPPPPPP"));
    const auto session = std::make_shared<NiceDecompressor>();
    const AddedDecompressor added("avc "_codec, kVendor, [&] { return session; });
    EXPECT_CALL(*session, DecodeList).Times(0);
    const HardwareClip clip(path, {"avc "_codec, "nv12"_format, 64, 32}, 8);
    uint64_t size = 0, offset = 0;
    ASSERT_EQ(clip.file->GetFrameInfo(3, size, offset), host::kNoError);
    // The clip was opened while the file was whole, so it still knows where frames 3 to 7 were.
    // The cut is made exactly where frame 3 began.
    std::filesystem::resize_file(path, offset);
    EXPECT_EQ(clip.Decode(5), host::kOperationFailed);
}

// Replaces the mock by a setting under which sessions do real decoding. The setting holds for the
// whole process, so it is removed after each test lest it reach the others.
class HWDecodeRequestOfSession : public testing::Test {
protected:
    void SetUp() override { zelcore::debug::DebugDatabase::Instance().SetEntry("Pakrill.SessionsInSoftware", "true"); }
    void TearDown() override { zelcore::debug::DebugDatabase::Instance().RemoveEntry("Pakrill.SessionsInSoftware"); }
};

TEST_F(HWDecodeRequestOfSession, EveryFrameEqualsTheOneThatFfmpegDecodes) {
    const WrappedStream streams[] = {{"hevc.hevc", kHevc, mxf_testing::coding::kHEVC},
                                     {"h264-open.h264", kAvc, mxf_testing::coding::kAVCHigh},
                                     {"h264-closed.h264", kAvc, mxf_testing::coding::kAVCHigh},
                                     {"h264-cuts.h264", kAvc, mxf_testing::coding::kAVCHigh}};
    constexpr size_t kJumps = 12;
    for (const WrappedStream& stream : streams) {
        std::vector<int64_t> forwards(stream.GetFrameCount());
        std::iota(forwards.begin(), forwards.end(), 0);
        std::vector<int64_t> jumps = forwards;
        // The generator has its default seed, so the jumps are the same in each run.
        std::ranges::shuffle(jumps, std::minstd_rand());
        jumps.resize(kJumps);
        const std::vector<int64_t> backwards(forwards.rbegin(), forwards.rend());
        // Each order gets a fresh clip, and only the backwards one switches reverse playback on;
        // the jumps go back and forth without it.
        for (const auto& frames : {forwards, backwards, jumps}) {
            const HardwareClip clip = stream.Open();
            clip.state->SetReversePlayback(frames == backwards);
            for (const int64_t frame : frames) {
                EXPECT_EQ(clip.Decode(frame), host::kNoError) << frame;
                stream.Expect(clip, frame);
            }
            // Software decoding would give the same pictures, so this shows that the session made
            // them and no fallback took place.
            EXPECT_TRUE(clip.state->IsHardwareDecodeEnabled());
        }
    }
}

using HWDecodeRequestThreads = HWDecodeRequestOfSession;
// Three threads, each with a queue and a seed of its own, ask the same clip for frames and cancel
// about half of the requests right after queueing them. Now and then a whole queue is cancelled as
// well. Afterwards the stream must still decode, and no picture may remain in the map.
TEST_F(HWDecodeRequestThreads, CancelledFramesLeaveNothingBehind) {
    const WrappedStream stream("h264-closed.h264", kAvc, mxf_testing::coding::kAVCHigh);
    const HardwareClip clip = stream.Open();
    std::vector<std::jthread> hosts;
    for (uint32_t seed = 1; seed <= 3; ++seed) {
        hosts.emplace_back([&, seed] {
            const auto queue = QB::CreateIdentifiedDecodeQueue(zelcore::threads::CreateCPUBoundExecutor(), 1, 1, false);
            std::minstd_rand random(seed);
            for (int i = 0; i < 30; ++i) {
                const auto request = clip.MakeHWRequest(random() % 24);
                queue->Queue(request);
                if (random() % 2) request->CancelIO();
                if (random() % 8 == 0) queue->CancelAll();
            }
            queue->WaitUntilIdle();
        });
    }
    // Destroying the threads joins them, and each waits for its queue to be idle, so no request is
    // running from here on.
    hosts.clear();
    EXPECT_EQ(clip.Decode(5), host::kNoError);
    stream.Expect(clip, 5);
    // The session is destroyed under its lock, which is held until the end of the test.
    const auto lock = clip.state->LockSession("test");
    clip.state->DestroySession();
    EXPECT_TRUE(clip.state->IsQPixMapEmpty());
}

} // namespace
} // namespace HWDecodeRequestTest
