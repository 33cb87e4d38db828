/*
 * Drives the group decoder by hand, one step at a time: ReadGOP fetches the group of pictures that
 * a frame needs and marks its frames as in flight, and DecodeGOP turns them into pictures for the
 * host. Between the two steps the tests cancel, flush or damage something and check both result
 * codes. Decoders of one clip share the file's list of groups in flight, through which a second
 * decoder learns that the first already reads its group. Whatever happens, that list must be empty
 * in the end, or later requests would wait for frames that nobody delivers.
 */
#include "Decoding/GOPDecoderDeprecated.h"

#include "host/HostReports.h"
#include "importer/Index/LongGOP.h"
#include "importer/support/LongGOPClip.h"
#include "support/DamagedClips.h"
#include "support/FfmpegPictures.h"
#include "support/FfmpegStream.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <functional>

namespace GOPDecoderDeprecatedTest {
using namespace Zarquin;
using test_support::LongGOPClip;

namespace {

constexpr uint32_t kWidth = 1280, kHeight = 720;
constexpr int64_t kFrames = 150;
const LongGOPClip::Description kDescription{"mpg2"_codec, "yv17"_format, kWidth, kHeight};

class TestDecoder : public GOPDecoderDeprecated {
public:
    // Takes essence, file and importer from the clip, so several decoders of one clip meet in the
    // same file and their pictures can be found through the clip. Without further arguments it
    // decodes at full size and with the default colours.
    explicit TestDecoder(const LongGOPClip& clip, bool isSynchronous = false, FrameSize size = {kWidth, kHeight},
                         const VmSDKGuid& colors = {})
        : GOPDecoderDeprecated(clip.essence, clip.file, size,
                               Importer::HostFrames(clip.state->GetImporterID(), nullptr, colors), isSynchronous) {}
};

// The expected lists name frames in the order in which they are shown. In "IBBP BBIBBP" the
// pictures 4 and 5 also need key frame 6, so the first group reaches to 6. A group that starts at
// 6 leaves 4 and 5 out. Where each picture is a key frame, reading starts at the frame itself and
// takes twelve, here 3 to 14.
TEST(GOPDecoderDeprecated, ReadsTheGroupThatAFrameNeeds) {
    struct Case {
        const char* what;
        const char* pictures; ///< as they are shown
        int64_t frame;
        std::vector<int64_t> read;
    };
    const Case kCases[] = {
        {"closed groups end before the next key frame", "IBBPBBP IBBPBBP IBBP", 4, {0, 1, 2, 3, 4, 5, 6}},
        {"open groups end behind the pictures shown before it", "IBBP BBIBBP BBIBBP", 1, {0, 1, 2, 3, 4, 5, 6}},
        {"those before the first key frame belong to the group before",
         "IBBP BBIBBP BBIBBP",
         7,
         {6, 7, 8, 9, 10, 11, 12}},
        {"and are read with that one", "IBBP BBIBBP BBIBBP", 5, {0, 1, 2, 3, 4, 5, 6}},
        {"the last group", "IBBP BBIBBP BBIBBP", 15, {12, 13, 14, 15}},
        {"key frames alone", "IIIIIIIIIIIIIIIIIIII", 3, {3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14}},
    };
    const test_support::TemporaryFolder folder;
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.what);
        // The place of the case in the table names its file, so no case overwrites another's.
        const std::string path = folder / (std::to_string(&test - kCases) + ".mxf");
        mxf_testing::WriteOP1a(path, MakePictures(test.pictures));
        const LongGOPClip clip(path, kDescription, kFrames);
        TestDecoder decoder(clip);
        // Nothing is decoded afterwards, so the frames that were read are still listed as in
        // flight below.
        ASSERT_EQ(decoder.ReadGOP(test.frame, true), host::kNoError);
        std::vector<int64_t> read;
        for (const FrameInFlight& frame : clip.file->GetGroupsInFlight().GetFrames()) read.push_back(frame.mFrame);
        EXPECT_EQ(read, test.read);
    }
}

TEST(GOPDecoderDeprecated, AGroupIsReadOnceHoweverManyAskForIt) {
    const LongGOPClip clip(test_support::Clip("mpeg2-closed.mxf"), kDescription, kFrames);
    TestDecoder first(clip), second(clip);
    EXPECT_EQ(first.ReadGOP(5, true), host::kNoError);
    // Frame 7 lies in the group that was read for frame 5. Asking twice shows that a repeated
    // request adds no second gate.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(second.ReadGOP(7, true), host::kFrameInFlight);
    EXPECT_EQ(clip.file->GetGroupsInFlight().CountGates(), 1u);
    const auto gate = clip.file->GetGroupsInFlight().FindGate(second.InFlight(7));
    ASSERT_TRUE(gate);

    // The second request relies on the first one, which nobody can stop any more.
    first.CancelFrameInGOP(5);
    EXPECT_EQ(first.DecodeGOP(), host::kNoError);
    // The deadline is now, so the gate must already be open when DecodeGOP returns.
    EXPECT_TRUE(gate->PassThroughUntil(std::chrono::steady_clock::now()));
    EXPECT_TRUE(clip.FindFrame(7));
    EXPECT_TRUE(clip.IsIdle());
    // The picture is already there, so a new decoder finds nothing to read.
    EXPECT_EQ(TestDecoder(clip).ReadGOP(7, true), host::kNothingToDo);
}

TEST(GOPDecoderDeprecated, AFrameArrivesAtEachSizeAndInAllColoursThatAreAskedFor) {
    const LongGOPClip clip(test_support::Clip("mpeg2-closed.mxf"), kDescription, kFrames);
    constexpr GOPDecoder::FrameSize kSizes[] = {{kWidth, kHeight}, {kWidth / 2, kHeight / 2}};
    constexpr VmSDKGuid kColors{{1, 2, 3}};
    TestDecoder whole(clip, false, kSizes[0]), half(clip, false, kSizes[1]), other(clip, false, kSizes[0], kColors);
    // All three read before one of them decodes. None is told that the frame is in flight, so a
    // group counts as the same only at equal size and colours.
    for (TestDecoder* decoder : {&whole, &half, &other}) EXPECT_EQ(decoder->ReadGOP(5, true), host::kNoError);
    for (TestDecoder* decoder : {&whole, &half, &other}) EXPECT_EQ(decoder->DecodeGOP(), host::kNoError);
    // Frame 5 was asked for but 7 is looked up, since the whole group is delivered.
    for (const auto [width, height] : kSizes)
        EXPECT_TRUE(clip.GetHostFrames().Find(7, {width, height, kDescription.pixelFormat})) << width;
    EXPECT_TRUE(
        Importer::HostFrames(clip.state->GetImporterID(), nullptr, kColors).Find(7, {0, 0, kDescription.pixelFormat}));
    EXPECT_TRUE(clip.IsIdle());
}

/// Makes a copy of a clip of which a picture is lost.
std::string Damage(const std::string& clip, const std::string& copy, int64_t stored) {
    // Packets come in stored order and count from 0, so the last of stored + 1 packets is the
    // picture to lose.
    const auto frames = test_support::ReadFfmpegStream(clip, stored + 1).packets;
    test_support::CopyWithDamage(clip, copy, frames.back(), test_support::Damage::lostWhole);
    return copy;
}

TEST(GOPDecoderDeprecated, LeavesNoFrameInFlightHoweverItEnds) {
    constexpr int64_t kFrame = 13; // of the second group, which is stored from 10 on
    const std::string path = test_support::Clip("mpeg2-closed.mxf");
    const test_support::TemporaryFolder folder;
    const std::string damaged = Damage(path, folder / "damaged.mxf", 10), cut = folder / "cut.mxf";
    std::filesystem::copy_file(path, cut);
    // A twentieth of 150 frames ends before the second group, so the index promises pictures that
    // the file no longer has.
    std::filesystem::resize_file(cut, std::filesystem::file_size(cut) / 20);

    using Step = std::function<void(GOPDecoderDeprecated&, const LongGOPClip&)>;
    const Step nothing = [](auto&, auto&) {}, cancel = [](auto&decoder, auto&) { decoder.CancelFrameInGOP(kFrame); };
    const Step flush = [](GOPDecoderDeprecated& decoder, const LongGOPClip& clip) {
        clip.file->CancelGroups();
        decoder.CancelFrameInGOP(kFrame);
    };
    const Step cancelWhileItReads = [](GOPDecoderDeprecated& decoder, auto&) {
        // The trace serves as a hook: when the decoder reports that it reads unit 13, the sink
        // cancels the frame from within ReadGOP. The sink refers to the decoder and must be
        // removed before that is destroyed.
        zelcore::debug::SetTraceLevel("Zarquin", 7);
        zelcore::debug::SetTraceSink([&decoder](const char*, int, std::string_view text) {
            if (text.starts_with("Edit Unit from start: 13")) decoder.CancelFrameInGOP(kFrame);
        });
    };
    struct Case {
        const char* what;
        // Refers to one of the path strings above, which outlive the table.
        const std::string& path;
        Step beforeReading, beforeDecoding;
        int32_t read, decoded;
    };
    // Read and decoded are the results of the two steps. A frame cancelled before reading leaves
    // DecodeGOP without a group, hence a failure; cancelled later, there is simply nothing to do.
    // Losing picture 10, on which the second group rests, is noticed only in decoding, while the
    // cut file already fails in reading.
    const Case kCases[] = {
        {"decoded", path, nothing, nothing, host::kNoError, host::kNoError},
        {"quieted", path, [](auto&, const LongGOPClip& clip) { clip.file->CloseFile(); }, nothing, host::kNoError,
         host::kNoError},
        {"cancelled early", path, cancel, nothing, host::kNothingToDo, host::kOperationFailed},
        {"cancelled while it reads", path, cancelWhileItReads, nothing, host::kNothingToDo, host::kNothingToDo},
        {"cancelled late", path, nothing, cancel, host::kNoError, host::kNothingToDo},
        {"cancelled by a flush", path, nothing, flush, host::kNoError, host::kNothingToDo},
        {"damaged", damaged, nothing, nothing, host::kNoError, host::kOperationFailed},
        {"cut off", cut, nothing, nothing, host::kOperationFailed, host::kOperationFailed},
        {"of an unknown codec", path, nothing, [](auto&, const LongGOPClip& clip) { clip.essence->mCodec = 0; },
         host::kNoError, host::kNoDecoder},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.what);
        const LongGOPClip clip(test.path, kDescription, kFrames);
        TestDecoder decoder(clip);
        test.beforeReading(decoder, clip);
        EXPECT_EQ(decoder.ReadGOP(kFrame, true), test.read);
        zelcore::debug::SetTraceSink({});
        zelcore::debug::SetTraceLevel("Zarquin", 0);
        test.beforeDecoding(decoder, clip);
        // Decoding is tried even after a failed read, as that too must neither deliver a picture
        // nor leave a frame in flight.
        EXPECT_EQ(decoder.DecodeGOP(), test.decoded);
        EXPECT_EQ(clip.FindFrame(kFrame) != nullptr, test.decoded == host::kNoError);
        EXPECT_TRUE(clip.IsIdle());
    }

    const LongGOPClip clip(path, kDescription, kFrames);
    // The temporary decoder dies at the end of this statement, so its destructor has to withdraw
    // the group that it read.
    EXPECT_EQ(TestDecoder(clip).ReadGOP(kFrame, true), host::kNoError);
    EXPECT_TRUE(clip.IsIdle()) << "destroyed before it decoded";
}

TEST(GOPDecoderDeprecated, ADamagedPictureIsReplacedAndReportedOnce) {
    // Stored order differs from shown order: frame 12 is the fourth picture of its group, stored
    // at 13. No other picture is built on a B picture, so the rest of the group stays intact.
    constexpr int64_t kFrame = 12, kStored = 13; // a B picture of the second group
    const test_support::TemporaryFolder folder;
    const std::string path = test_support::Clip("mpeg2-closed.mxf");
    const std::string damaged = Damage(path, folder / "damaged.mxf", kStored);
    const auto units = test_support::DecodeWithFfmpeg(path, 24);
    const auto getExpected = [&](int64_t frame) {
        // Looks up the unit that is shown at this frame. The 24 decoded units reach beyond frame
        // 18, the last one asked for.
        return units.units[std::ranges::find(units.shown, frame) - units.shown.begin()].picture;
    };
    ASSERT_EQ(units.shown[kStored], kFrame);

    auto& settings = zelcore::debug::DebugDatabase::Instance();
    for (const bool isReplaced : {true, false}) {
        settings.SetEntry("DecodeErrors.MXF.PatchGOP", isReplaced ? "true" : "false");
        host::HostReports::Instance().Clear();
        const LongGOPClip clip(damaged, kDescription, kFrames);
        for (int64_t frame = 10; frame < 19; ++frame) {
            const auto picture = clip.FetchFrame(frame);
            ASSERT_EQ(picture != nullptr, isReplaced || frame != kFrame) << frame;
            if (!picture) continue;
            const auto codes = test_support::GetCodes(host::GetPicture(picture.get()));
            // In place of the lost frame 12 the picture of frame 11 is expected; its neighbours
            // must be untouched.
            EXPECT_TRUE(codes == getExpected(frame == kFrame ? kFrame - 1 : frame)) << frame;
        }
        // Nine frames are fetched from the group, yet the replacement counts as one event. With
        // replacement switched off the frame is missing and no event is logged.
        EXPECT_EQ(host::HostReports::Instance().GetEvents().size(), isReplaced ? 1u : 0u);
    }
    settings.RemoveEntry("DecodeErrors.MXF.PatchGOP");
}

} // namespace
} // namespace GOPDecoderDeprecatedTest
