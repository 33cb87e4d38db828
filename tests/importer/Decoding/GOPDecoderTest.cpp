/*
 * Takes the decoder of grouped H.264 and HEVC video through its cycle: find the group around a
 * frame, register requests, read the group, decode it, then look for the pictures in the clip's
 * host frames. Short test streams are wrapped as MXF files, and what arrives is compared with
 * FFmpeg's pictures or, where a picture is lost, with a neighbour. A request has to precede the
 * read, because a group that nobody wants any more is not read. Debug settings and host reports
 * are singletons that outlive a test, so the tests that use them remove their entries or empty the
 * list.
 */
#include "Decoding/GOPDecoder.h"

#include "host/HostReports.h"
#include "importer/Index/LongGOP.h"
#include "importer/support/LongGOPClip.h"
#include "support/FfmpegPictures.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <set>
#include <thread>

namespace GOPDecoderTest {
using namespace Zarquin;
using test_support::LongGOPClip;

namespace {

using Frames = std::set<int64_t>;
using FrameSize = GOPDecoder::FrameSize;

// The size equals kSize, so a request without an explicit size gets unscaled pictures, which can
// be compared exactly with those of FFmpeg.
constexpr LongGOPClip::Description kDescription{"avc "_codec, "nv12"_format, 320, 180};
constexpr FrameSize kSize{320, 180}, kHalfSize{160, 90};
constexpr int64_t kGroup = 12; ///< frames of a closed group of the clips

/// An MXF file of a bare stream.
std::string Wrap(const test_support::TemporaryFolder& folder, const char* stream) {
    // The stream's name becomes part of the file name, so several streams can be wrapped in one
    // folder without overwriting each other.
    std::string path = folder / (std::string(stream) + ".mxf");
    mxf_testing::WriteOP1a(path, mxf_testing::SplitElementaryStream(test_support::Clip(stream)));
    return path;
}

// Finds its group on construction, so each instance stands for the group around one frame and can
// take requests at once.
class TestDecoder : public GOPDecoder {
public:
    TestDecoder(const LongGOPClip& clip, int64_t frame) : GOPDecoder(clip.essence, clip.file, clip.GetHostFrames()) {
        // ASSERT_TRUE would not compile here, as it returns from the function and a constructor
        // cannot return a value.
        EXPECT_TRUE(FindGOP(frame));
    }
    // The result tells whether the request was taken on. With a gate the caller counts as somebody
    // who waits, and the slot is filled for it; without one the frame is only wanted.
    bool Ask(int64_t frame, FrameSize size = kSize, GateSlot* gate = nullptr, bool partialDecode = false) {
        return RegisterOfficialDecodeRequest(frame, size, gate, partialDecode);
    }
};

// The deadline is the present moment, so this looks at the gate without waiting for it. The slot
// must have been filled by a request before, since it is dereferenced unchecked.
bool IsOpen(const GOPDecoder::GateSlot& gate) { return gate->PassThroughUntil(std::chrono::steady_clock::now()); }

// ---- Bounds

/// First and last frame that come with one, as the types and times of the pictures tell.
std::pair<int64_t, int64_t> FindBounds(const LongGOP& clip, int64_t frame) {
    // The list is in stored order while display holds the place on screen, so iterators compare
    // storage and display compares time. The search for the next key frame starts one behind the
    // group's own, which would otherwise be found first. Without a further key frame next is the
    // end, and the group takes in all that is left.
    const auto& stored = clip.stored;
    const auto start = stored.begin() + clip.GetKeyFrame(frame);
    const auto next = std::find_if(start + 1, stored.end(), [](const auto& picture) { return picture.isIFrame; });
    int64_t first = start->display, last = start->display;
    for (auto picture = start; picture != stored.end(); ++picture) {
        // Some pictures behind the next key frame are shown before it and need both.
        const bool isOfThisGroup = picture < next || (next != stored.end() && picture->display < next->display);
        // Pictures shown before the group's key frame need the previous group too and belong to
        // that one. Only at the start of the stream, where there is no previous group, do they
        // count here.
        if (!isOfThisGroup || (picture->display < start->display && start != stored.begin())) continue;
        first = std::min(first, picture->display);
        // A picture stored behind the next key frame needs that key frame decoded as well, so the
        // group then ends with it. If the next key frame is shown as 12 and followed by 10 and 11,
        // the last frame is 12, not 11.
        last = std::max(last, picture > next ? next->display : picture->display);
    }
    return {first, last};
}

TEST(GOPDecoder, AGroupBeginsAndEndsWhereItsReferencesDo) {
    const test_support::TemporaryFolder folder;
    for (const char* stream : {"h264-open.h264", "h264-closed.h264", "hevc.hevc"}) {
        SCOPED_TRACE(stream);
        const LongGOP expected(mxf_testing::SplitElementaryStream(test_support::Clip(stream)));
        const LongGOPClip clip(Wrap(folder, stream), kDescription, std::ssize(expected.stored));
        // The flag must not change the bounds. It is set on the essence that the clip shares with
        // its decoders, so it has to be in place before each decoder looks for its group.
        for (const bool isOldMatroxFile : {false, true}) {
            clip.essence->mIsOldMatroxFile = isOldMatroxFile;
            for (int64_t frame = 0; frame < std::ssize(expected.stored); ++frame) {
                const TestDecoder decoder(clip, frame);
                const std::pair bounds(decoder.GetFirstDeliverableFrame(), decoder.GetLastDeliverableFrame());
                EXPECT_EQ(bounds, FindBounds(expected, frame)) << frame;
            }
        }
    }
}

TEST(GOPDecoder, KeyFramesComeSomeAtATime) {
    const test_support::TemporaryFolder folder;
    const LongGOPClip clip(Wrap(folder, "h264-intra.h264"), kDescription, 25);
    // Every picture is a key frame here, so a group could be a single frame. Eleven are taken
    // together instead: from 3 that gives 3 to 13, and from 20 the end of the 25 frames cuts it to
    // 24.
    EXPECT_EQ(TestDecoder(clip, 3).GetFirstDeliverableFrame(), 3);
    EXPECT_EQ(TestDecoder(clip, 3).GetLastDeliverableFrame(), 13);
    EXPECT_EQ(TestDecoder(clip, 20).GetLastDeliverableFrame(), 24);
}

// ---- Requests

TEST(GOPDecoder, DecodesWhatIsAskedForAndTheRestForLater) {
    // Stored as 0 4 2 1 3 8 6 5 7 11 9 10. Each second B picture refers to the one in the middle.
    const Frames kAll{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
    constexpr int64_t kNone = -1;
    struct Case {
        const char* what;
        bool isSynchronous, isPartial;
        int64_t wanted, cancelled;
        Frames cached;
    };
    // Frame 2 needs 0 and 4, which are stored ahead of it, so a decoder that stops after it leaves
    // {0, 2, 4}. Frame 3 alone also needs 2; frame 1 lies between them in the file but nothing
    // refers to it, so it is left out.
    const Case kCases[] = {
        {"the whole group", false, false, 2, kNone, kAll},
        {"somebody waits", true, false, 2, kNone, kAll},
        {"others were cancelled", false, false, 2, 7, {0, 2, 4}},
        {"a key frame alone", false, true, 0, kNone, {0}},
        {"a frame alone, with what it refers to", false, true, 3, kNone, {0, 2, 3, 4}},
    };
    const test_support::TemporaryFolder folder;
    const std::string path = Wrap(folder, "h264-closed.h264");
    const auto units = test_support::DecodeWithFfmpeg(path, kGroup);
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.what);
        // A new clip for each case, so that frames left by the case before cannot pass for results
        // of this one.
        const LongGOPClip clip(path, kDescription, kGroup);
        TestDecoder decoder(clip, test.wanted);
        // The cancelled request comes first and is withdrawn before the wanted one. That alone
        // keeps the rest of the group from being decoded for later.
        if (test.cancelled != kNone) {
            EXPECT_TRUE(decoder.Ask(test.cancelled));
            decoder.CancelFrameInGOP(test.cancelled, kSize);
        }
        GOPDecoder::GateSlot gate;
        EXPECT_TRUE(decoder.Ask(test.wanted, kSize, test.isSynchronous ? &gate : nullptr, test.isPartial));
        EXPECT_TRUE(decoder.ReadGOP());
        EXPECT_TRUE(decoder.DecodeGOP());
        // The slot stays empty in the cases where nobody waits. Where somebody does, the gate has
        // to be open once decoding returns.
        EXPECT_TRUE(!gate || IsOpen(gate));
        Frames cached;
        for (int64_t unit = 0; unit < kGroup; ++unit) {
            // shown gives the frame number for a place in stored order, and units is indexed by
            // that same place. The picture is therefore looked up by frame number but compared by
            // unit.
            const auto picture = clip.FindFrame(units.shown[unit]);
            if (!picture) continue;
            cached.insert(units.shown[unit]);
            EXPECT_TRUE(test_support::GetCodes(host::GetPicture(picture.get())) == units.units[unit].picture);
        }
        EXPECT_EQ(cached, test.cached);
    }
}

TEST(GOPDecoder, TheRestOfAGroupGivesWayToOneThatSomebodyWaitsFor) {
    const test_support::TemporaryFolder folder;
    const LongGOPClip clip(Wrap(folder, "h264-closed.h264"), kDescription, 2 * kGroup);
    TestDecoder decoder(clip, 2);
    GOPDecoder::GateSlot gate;
    EXPECT_TRUE(decoder.Ask(2, kSize, &gate));
    EXPECT_TRUE(decoder.ReadGOP());
    host::QPixReference other;
    std::jthread waiting;
    {
        const zelcore::threads::ScopedLock fileIsBusy(*clip.file->mMutex);
        // The thread object lives outside the block, so its joining destructor cannot run while
        // the mutex is still held, and other is declared before it because the thread writes
        // there. Frame 12 is the first of the second group, which this decoder does not cover.
        waiting = std::jthread([&] { other = clip.FetchFrame(kGroup); });
        while (!clip.file->GetGOPDecoderManager().HasWaiter()) std::this_thread::yield();
        // Decoding starts only when the other request is known to wait. Started earlier, it could
        // finish the whole group before there was anybody to give way to.
        EXPECT_TRUE(decoder.DecodeGOP());
    }
    waiting.join();
    EXPECT_TRUE(other);
    EXPECT_TRUE(decoder.IsFrameCached(2, kSize));
    EXPECT_FALSE(decoder.IsFrameCached(1, kSize)) << "the next one that is stored";
}

TEST(GOPDecoder, AGroupRestsAndGoesOnFromItsPlace) {
    // Stored as 0 4 2 1 3 8 6 5 7 11 9 10.
    const test_support::TemporaryFolder folder;
    const std::string path = Wrap(folder, "h264-closed.h264");
    const auto units = test_support::DecodeWithFfmpeg(path, kGroup);
    auto& settings = zelcore::debug::DebugDatabase::Instance();
    settings.SetEntry("GOPDecoderManager.DecodeFullGOP", "false");
    // Held by pointer so that the clip can be destroyed below while the decoder still exists.
    auto clip = std::make_unique<LongGOPClip>(path, kDescription, kGroup);
    const auto decoder = std::make_shared<TestDecoder>(*clip, 2);
    EXPECT_TRUE(decoder->Ask(2));
    EXPECT_TRUE(decoder->ReadGOP() && decoder->DecodeGOP());
    // These are in stored order, at places 3, 5 and 7 counted from 0, so each request lies ahead
    // of where the decoder rests. After 2 it goes on to 1, then over 3 to 8, then over 6 to 5.
    for (const int64_t frame : {1, 8, 5}) {
        EXPECT_TRUE(decoder->IsResting() && !decoder->IsWokenUp());
        EXPECT_FALSE(clip->FindFrame(frame));
        EXPECT_TRUE(decoder->Ask(frame));
        EXPECT_TRUE(decoder->IsWokenUp());
        EXPECT_TRUE(decoder->DecodeGOP());
        const auto picture = clip->FindFrame(frame);
        ASSERT_TRUE(picture) << frame;
        const auto unit = std::ranges::find(units.shown, frame) - units.shown.begin();
        EXPECT_TRUE(test_support::GetCodes(host::GetPicture(picture.get())) == units.units[unit].picture) << frame;
    }
    EXPECT_TRUE(decoder->Ask(10));
    decoder->CancelFrameInGOP(10, kSize);
    EXPECT_TRUE(decoder->DecodeGOP());
    EXPECT_TRUE(decoder->IsResting()) << "cancelled before it went on";
    settings.RemoveEntry("GOPDecoderManager.DecodeFullGOP");

    // A resting decoder must not keep the file alive. Ending its work afterwards has to succeed
    // without the file, and it then takes no more requests.
    const std::weak_ptr file = clip->file;
    clip.reset();
    EXPECT_TRUE(file.expired());
    decoder->EndWorkForLater();
    EXPECT_TRUE(decoder->IsComplete());
    EXPECT_FALSE(decoder->Ask(10));
}

TEST(GOPDecoder, EachSizeThatIsAskedForArrives) {
    const test_support::TemporaryFolder folder;
    const LongGOPClip clip(Wrap(folder, "h264-closed.h264"), kDescription, kGroup);
    TestDecoder decoder(clip, 3);
    // The half size is asked for twice, which makes it the most wanted one and shows that the same
    // request may be repeated.
    for (const FrameSize size : {kSize, kHalfSize, kHalfSize}) EXPECT_TRUE(decoder.Ask(3, size));
    EXPECT_TRUE(decoder.ReadGOP() && decoder.DecodeGOP());
    EXPECT_TRUE(decoder.IsFrameCached(3, kSize) && decoder.IsFrameCached(3, kHalfSize));
    // The others come as most were asked for.
    EXPECT_TRUE(decoder.IsFrameCached(4, kHalfSize));
    EXPECT_FALSE(decoder.IsFrameCached(4, kSize));
}

TEST(GOPDecoder, TakesOnRequestsThatItCanServe) {
    const test_support::TemporaryFolder folder;
    const LongGOPClip clip(Wrap(folder, "h264-open.h264"), kDescription, 50);
    // Taken from a decoder of its own, so that the one under test has no history when the first
    // request is refused.
    const int64_t first = TestDecoder(clip, 20).GetFirstDeliverableFrame();
    TestDecoder decoder(clip, 20);
    GOPDecoder::GateSlot gate, another;
    EXPECT_FALSE(decoder.Ask(first - 1)) << "shown before the key frame";
    EXPECT_FALSE(decoder.Ask(49));
    EXPECT_TRUE(decoder.Ask(20, kSize, &gate));
    // A frame has one gate at most. The refusal concerns only the second waiter, as the same frame
    // is still accepted without a gate on the next line.
    EXPECT_FALSE(decoder.Ask(20, kSize, &another)) << "two cannot wait for one frame";
    EXPECT_TRUE(decoder.Ask(20));
    EXPECT_TRUE(decoder.HasWaiter());

    // Neither way of cancelling touches the request with the gate, so the group is still read and
    // the waiter served.
    decoder.CancelFrameInGOP(20, kSize);
    decoder.CancelAllFrames();
    EXPECT_TRUE(decoder.ReadGOP()) << "somebody waits";
    EXPECT_TRUE(decoder.Ask(21)) << "read and not decoded";
    EXPECT_TRUE(decoder.DecodeGOP());
    EXPECT_TRUE(IsOpen(gate));
    EXPECT_FALSE(decoder.HasWaiter());
    EXPECT_FALSE(decoder.Ask(22)) << "complete";

    // The counterpart without a waiter: once each request is withdrawn under the size it was made
    // with, reading gives up and the group counts as complete.
    TestDecoder cancelled(clip, 20);
    EXPECT_TRUE(cancelled.Ask(20) && cancelled.Ask(21, kHalfSize));
    cancelled.CancelFrameInGOP(20, kSize);
    cancelled.CancelFrameInGOP(21, kHalfSize);
    EXPECT_FALSE(cancelled.ReadGOP());
    EXPECT_TRUE(cancelled.IsComplete());
}

// ---- Failures

/// While it lives, every so many attempts fail.
class SimulatedError {
public:
    // The key is kept as a bare pointer and used again by the destructor, so it must outlive the
    // object; string literals do.
    SimulatedError(const char* key, int distance) : mKey(key) {
        zelcore::debug::DebugDatabase::Instance().SetEntry(key, std::to_string(distance));
    }
    ~SimulatedError() { zelcore::debug::DebugDatabase::Instance().RemoveEntry(mKey); }

private:
    const char* mKey;
};

// Empties the list as it returns it, so the next call yields only what was reported in between.
std::vector<std::string> TakeReports() {
    std::vector<std::string> texts;
    for (const auto& event : host::HostReports::Instance().GetEvents())
        texts.push_back(zelcore::string::UTF16ToUTF8String(event.description));
    host::HostReports::Instance().Clear();
    return texts;
}

TEST(GOPDecoder, MissingFramesAreReplacedByTheNearestAndReported) {
    const test_support::TemporaryFolder folder;
    const std::string path = Wrap(folder, "h264-closed.h264"), place = " from the file: " + path;
    const auto getBytes = [](const host::QPixReference& picture) { return host::GetPicture(picture.get()).pixels; };
    host::HostReports::Instance().Clear();

    const LongGOPClip clip(path, kDescription, 2 * kGroup);
    {
        const SimulatedError error("GOPDecoderManager.SimulateDecodeError", 3);
        TestDecoder decoder(clip, 0);
        // All twelve frames are asked for, so each failed one is missed by somebody and has to be
        // reported.
        for (int64_t frame = 0; frame < kGroup; ++frame) EXPECT_TRUE(decoder.Ask(frame));
        EXPECT_TRUE(decoder.ReadGOP());
        EXPECT_FALSE(decoder.DecodeGOP());
    }
    // The third, sixth, ninth and twelfth that are stored.
    EXPECT_EQ(TakeReports(),
              (std::vector{"Error retrieving frame 2 at time 00:00:00:02" + place + ", substituting frame 1",
                           "Error retrieving frame 7 at time 00:00:00:07" + place + ", substituting frame 1",
                           "Error retrieving frame 8 at time 00:00:00:08" + place + ", substituting frame 1",
                           "Error retrieving frame 10 at time 00:00:00:10" + place + ", substituting frame 1"}));
    // Errors strike in stored order, 2, 8, 7, 10, whereas the reports above come in display order.
    // The pictures must agree with what the reports say was put in place.
    for (const int64_t frame : {2, 7, 8, 10}) EXPECT_EQ(getBytes(clip.FindFrame(frame)), getBytes(clip.FindFrame(1)));
    EXPECT_NE(getBytes(clip.FindFrame(3)), getBytes(clip.FindFrame(1)));

    // With a distance of 1 every read fails.
    const SimulatedError error("GOPDecoderManager.SimulateReadError", 1);
    // A later piece of a split recording has a timecode of its own.
    constexpr int64_t kStart = 100;
    LongGOPClip::Description piece = kDescription;
    // The reported time counts from the start of the piece: frame 100 less the start of 100 gives
    // 00:00:00:00, while the frame number stays 100.
    piece.startPosition = kStart;
    const LongGOPClip unread(path, piece, 2 * kGroup);
    TestDecoder decoder(unread, kStart);
    GOPDecoder::GateSlot gate;
    EXPECT_TRUE(decoder.Ask(kStart, kSize, &gate));
    EXPECT_FALSE(decoder.ReadGOP());
    // A failed read must still open the gate, or the waiter would be stuck. No picture was decoded
    // that could be substituted, so the report names none and the frame stays absent.
    EXPECT_TRUE(IsOpen(gate));
    EXPECT_EQ(TakeReports(), std::vector{"Error retrieving frame 100 at time 00:00:00:00" + place});
    EXPECT_FALSE(unread.FindFrame(kStart));
}

TEST(GOPDecoder, ADamagedPictureSpoilsNoOther) {
    const test_support::TemporaryFolder folder;
    auto pictures = mxf_testing::SplitElementaryStream(test_support::Clip("h264-closed.h264"));
    const auto units = test_support::DecodeWithFfmpeg(test_support::Clip("h264-closed.h264"), kGroup);
    constexpr int kDamaged = 5; // no other picture refers to it
    // The pictures are in stored order, so the frame number has to be turned into a place first.
    // The bytes are zeroed and not removed, which leaves the sizes and places of all pictures as
    // they were.
    const auto damaged = std::ranges::find(units.shown, kDamaged) - units.shown.begin();
    std::ranges::fill(pictures[damaged].bytes, 0);
    const std::string path = folder / "damaged.mxf";
    mxf_testing::WriteOP1a(path, pictures);

    host::HostReports::Instance().Clear();
    const LongGOPClip clip(path, kDescription, kGroup);
    TestDecoder decoder(clip, 0);
    for (int64_t frame = 0; frame < kGroup; ++frame) EXPECT_TRUE(decoder.Ask(frame));
    EXPECT_TRUE(decoder.ReadGOP());
    EXPECT_FALSE(decoder.DecodeGOP());
    for (int64_t unit = 0; unit < kGroup; ++unit) {
        // Frame 5 is expected to show frame 4, and the others show themselves. The second search
        // finds where the expected picture is stored.
        const int shown = units.shown[unit] == kDamaged ? kDamaged - 1 : units.shown[unit];
        const auto expected = std::ranges::find(units.shown, shown) - units.shown.begin();
        const auto picture = clip.FindFrame(units.shown[unit]);
        ASSERT_TRUE(picture);
        EXPECT_TRUE(test_support::GetCodes(host::GetPicture(picture.get())) == units.units[expected].picture) << shown;
    }
    EXPECT_EQ(TakeReports().size(), 1u);
}

TEST(GOPDecoder, WhatLiesBeforeAnUnreadablePictureArrives) {
    // Stored as 0 4 2 1 3 8 ...
    constexpr int64_t kUnreadable = 5;
    const Frames before{0, 1, 2, 3, 4};
    const test_support::TemporaryFolder folder;
    const std::string path = Wrap(folder, "h264-closed.h264");
    {
        uint64_t size = 0, offset = 0;
        // This clip is a temporary that is gone at the end of the statement, before the file is
        // opened for writing.
        LongGOPClip(path, kDescription, kGroup).file->GetFrameInfo(kUnreadable, size, offset);
        constexpr int kHeader = 20;
        // Opening for both reading and writing keeps the content, where writing alone would
        // truncate the file. The stream closes at the end of the block, so the change is written
        // before the next clip opens the file.
        std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
        // The offset points at the picture's data, so the bytes overwritten are those just ahead
        // of it and the picture itself stays intact.
        file.seekp(static_cast<std::streamoff>(offset) - kHeader);
        file << std::string(kHeader, '\xFF');
    }
    const LongGOPClip clip(path, kDescription, kGroup);
    const auto getBytes = [&](int64_t frame) { return host::GetPicture(clip.FindFrame(frame).get()).pixels; };
    host::HostReports::Instance().Clear();
    TestDecoder decoder(clip, 0);
    for (int64_t frame = 0; frame < kGroup; ++frame) EXPECT_TRUE(decoder.Ask(frame));
    EXPECT_TRUE(decoder.ReadGOP());
    EXPECT_FALSE(decoder.DecodeGOP());
    // Everything from the unreadable place on is lost, not one picture as with damaged data: 12
    // less the 5 before it makes 7 reports.
    EXPECT_EQ(TakeReports().size(), kGroup - before.size());
    for (int64_t frame = 5; frame < kGroup; ++frame) EXPECT_EQ(getBytes(frame), getBytes(4)) << frame;
    // Frame 4 is exempt because it would be compared with itself. The others must differ from it,
    // which shows that none of them was replaced.
    for (const int64_t frame : before) EXPECT_TRUE(frame == 4 || getBytes(frame) != getBytes(4)) << frame;
}

} // namespace
} // namespace GOPDecoderTest
