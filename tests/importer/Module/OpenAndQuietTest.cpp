/*
 * Opens clips, quiets them and uses them again, checking which files, decoders and bytes are still
 * held in between. Several tests go through HostedImporter and its numbered calls, as a host does;
 * the local Clip derives from the importer's instance instead and reaches its queue, container and
 * decoder state directly. A quiet is either OnQuietFile or Call with 8, and the clip has to work
 * afterwards without being opened again. The last tests look at how a decoder is chosen and how a
 * duration in frames is found.
 */
#include "Clips/ParentMediaContainer.h"
#include "Codecs/CodecFamilies.h"
#include "Decoding/DecoderStateMXF.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "Module/Zarquin.h"
#include "host/FrameCache.h"
#include "host/HostApplication.h"
#include "importer/Clips/P2Card.h"
#include "importer/support/HostedClip.h"
#include "mxf/testing/ArriRawTestClip.h"
#include "support/OpenHandles.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/ThreadPool.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <thread>

namespace OpenAndQuietTest {
using namespace Zarquin;
using test_support::HostedClip;
using test_support::HostedImporter;

namespace {

/// The importer's instance, opened without a host.
struct Clip : Zarquin::Zarquin {
    using Zarquin::mContainer;
    using Zarquin::mDecoderState;
    using Zarquin::mFrameDecodeQueue;

    // Suites and standard parameters are handed over before OnOpenFile, in the order a host would
    // do it. The checks are EXPECT because an ASSERT returns from its function, which a
    // constructor does not allow.
    explicit Clip(const std::string& file) : path(HSX::FromSystemPath(file)) {
        RegisterSuiteProvider(host::GetBasicSuite());
        SetStdParms(host::GetStandardParameters());
        uint64_t handle = 0;
        host::OpenFileRecord record{};
        record.path = path.c_str();
        record.importerId = 8000;
        EXPECT_EQ(OnOpenFile(&handle, record), host::kNoError);
        EXPECT_EQ(handle, host::kOwnFileAccess);
    }

    // A member and not a local, so that the pointer put into the record stays valid as long as the
    // clip lives.
    const std::u16string path;
};

// Sets no more than the codec and a pixel format, which is enough for EnsureDecoderState to make a
// session.
std::shared_ptr<EssenceDescriptor> MakeEssence(uint32_t codec) {
    auto essence = std::make_shared<OmnivorousEssenceDescriptor>();
    essence->mCodec = codec;
    essence->mPixelFormat = "bgra"_format;
    return essence;
}

} // namespace

TEST(OpenAndQuiet, OnlyClipsOpen) {
    const HostedImporter importer;
    const std::string file = test_support::Clip("tiny.mxf");
    EXPECT_EQ(HostedClip(importer, file).Open(), host::kNoError);
    EXPECT_EQ(HostedClip(importer, file + ".missing").Open(), host::kCannotOpenFile);
    // A folder is told apart from a missing file: it gives kNoSegments, not kCannotOpenFile.
    EXPECT_EQ(HostedClip(importer, test_support::BuildFolder()).Open(), host::kNoSegments);

    auto& database = zelcore::debug::DebugDatabase::Instance();
    // The same file opened a moment ago, so the setting alone makes the difference. It is removed
    // again because the database outlives this test.
    database.SetEntry("ZarquinEnable", "false");
    EXPECT_EQ(HostedClip(importer, file).Open(), host::kCannotOpenFile);
    database.RemoveEntry("ZarquinEnable");
}

TEST(OpenAndQuiet, AnInstanceTakesAnotherClip) {
    const HostedImporter importer;
    // The same file under a new name is one as well.
    for (const auto& [name, width] : {std::pair("dnxhr-hq.mxf", 1280u), {"dnxhd.mxf", 1920u}}) {
        SCOPED_TRACE(name);
        HostedClip clip(importer, test_support::Clip("dnxhd.mxf")), other(importer, test_support::Clip(name));
        for (HostedClip* next : {&clip, &other}) {
            // In the first round this takes the instance from the clip and gives it straight back.
            // In the second it moves to the other clip and leaves nullptr behind, so that two
            // clips do not hold one instance.
            next->instance = std::exchange(clip.instance, nullptr);
            ASSERT_EQ(next->Open(), host::kNoError);
            ASSERT_EQ(next->Describe(), host::kNoError);
            const host::FrameFormat format = next->GetOwnFormat();
            // The width shows whether the description is that of the new file: in the first row
            // 1920 has to turn into 1280 within the same instance.
            EXPECT_EQ(format.width, next == &clip ? 1920u : width);
            const test_support::HostedPlayer player(*next);
            ASSERT_EQ(player.Start(1, format), host::kNoError);
            EXPECT_TRUE(player.WaitForPicture(1));
        }
    }
}

TEST(OpenAndQuiet, ASilentClipIsSilentBehindOneWithSound) {
    const HostedImporter importer;
    HostedClip clip(importer, test_support::Clip("dnxhd.mxf")), silent(importer, test_support::Clip("h264-cuts.mxf"));
    for (const char* time : {"first in the instance of the other", "again"}) {
        SCOPED_TRACE(time);
        ASSERT_EQ(clip.Open(), host::kNoError);
        ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
        EXPECT_EQ(clip.information->hasAudio, 1);
        // Happens in the first round only. In the second, the silent clip still has an instance
        // and is opened in that one.
        if (!silent.instance) silent.instance = std::exchange(clip.instance, nullptr);
        // The record now says hasAudio = 1 from the clip before, so describing the silent one has
        // to write the 0 and cannot just leave the field alone.
        std::swap(silent.information, clip.information); // a host may use its record again
        ASSERT_EQ(silent.Open(), host::kNoError);
        ASSERT_EQ(silent.DescribeAgain(), host::kNoError);
        EXPECT_EQ(silent.information->hasAudio, 0);
        std::swap(silent.information, clip.information);
    }
}

TEST(OpenAndQuiet, AQuietClipHoldsNothingOpenAndComesBack) {
    const std::string file = test_support::Clip("dnxhd.mxf");
    Clip clip(file);
    // Without an open handle here, the count of 0 after the quiet would prove nothing.
    EXPECT_GT(test_support::CountOpenHandles(file), 0u);
    clip.OnQuietFile();
    EXPECT_EQ(test_support::CountOpenHandles(file), 0u);
    EXPECT_FALSE(clip.mFrameDecodeQueue);
    // The queue is made anew on demand; the clip is not opened a second time.
    clip.EnsureDecodeQueues();
    EXPECT_TRUE(clip.mFrameDecodeQueue);
}

TEST(OpenAndQuiet, NoClipKeepsAHandleAfterAQuiet) {
    using namespace mxf_testing;
    const test_support::TemporaryFolder folder;
    for (const char* name : {"h264-long.mxf", "ntsc-non-drop.mxf", "prores-narrow.mxf"})
        std::filesystem::copy_file(test_support::Clip(name), folder / name);
    // Three frames of 64 * 32 * 3 / 2 = 3072 bytes each, with one sound track.
    WriteArriRaw(folder / "arriraw.mxf", std::vector(3, Bytes(64 * 32 * 3 / 2)), {.sound = {{}}});
    WriteOP1a(folder / "captions.mxf", std::vector<AccessUnit>(3, Bytes(100)), {},
              {.anc = {{AncValue({{.line = 9}})}}});
    test_support::AddP2Shot({{folder / "card", "0001AB", "one", {}}, {folder / "card", "0002AB", "two", {}}});
    const HostedImporter importer;
    for (const char* name : {"h264-long.mxf", "ntsc-non-drop.mxf", "prores-narrow.mxf", "arriraw.mxf", "captions.mxf",
                             "card/CONTENTS/VIDEO/0001AB.MXF"}) {
        SCOPED_TRACE(name);
        const test_support::DescribedClip clip(importer, folder / name);
        const test_support::HostedPlayer player(clip);
        const host::FrameFormat format = clip.GetOwnFormat();
        // Touches whatever could open a file: ancillary data, a picture and sound. The cache is
        // emptied first, or the second use could be answered from memory without reading. Not each
        // clip has all of these, so the results of Start and the wait are not checked, and the
        // wait ends after a second.
        const auto use = [&] {
            host::FrameCache::Instance().PurgeImporter(clip.importerID);
            player.Start(0, {16, 16, MakePixelFormatName("@ANC")});
            player.Start(1, format);
            player.WaitForPicture(1, std::chrono::seconds(1));
            if (clip.information->hasAudio) clip.ReadSound(0, 2000);
            return clip.GetPicture(0, format) != nullptr;
        };
        const bool hasPictures = use();
        player.Flush();
        EXPECT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError);
        // The second shot of the card is counted too, although the test itself opens only the
        // first.
        for (const std::string& file : {folder / name, folder / "card/CONTENTS/VIDEO/0002AB.MXF"})
            EXPECT_EQ(test_support::CountOpenHandles(file), 0u) << file;
        // Compared with the first use and not with true, since a clip without pictures must merely
        // behave as it did before the quiet.
        EXPECT_EQ(use(), hasPictures);
    }
}

// Large blocks that malloc maps on their own are missing from uordblks and counted in hblkhd, so
// both are needed to see big buffers.
size_t CountBytes() { return mallinfo2().uordblks + mallinfo2().hblkhd; }

TEST(OpenAndQuiet, AQuietClipKeepsNoDecodersForItsPlayer) {
    constexpr size_t kLess = 2'000'000; // than the smallest decoder of these
    const HostedImporter importer;
    for (const char* name :
         {"prores.mxf", "dnxhd.mxf", "jpeg2000.mxf", "avci100.mxf", "mpeg2-closed.mxf", "h264-long.mxf"}) {
        SCOPED_TRACE(name);
        // Lives outside the scope below, because it is compared after the clip and its player are
        // gone.
        size_t quiet = 0;
        {
            const test_support::DescribedClip clip(importer, test_support::Clip(name));
            const test_support::HostedPlayer player(clip);
            const host::FrameFormat format = clip.GetOwnFormat();
            const auto forAllFrames = [&](const auto& use) {
                for (int64_t frame = 1; frame < clip.information->videoDuration; ++frame) use(frame);
            };
            ASSERT_EQ(player.Start(0, format), host::kNoError);
            EXPECT_TRUE(player.WaitForPicture(0));
            // All frames are asked for before the quiet and awaited after it, so the quiet falls
            // among requests that may still be running. They must all be answered, and the
            // decoders used for them must not stay. An ASSERT in here leaves the inner lambda
            // only; the loop goes on.
            forAllFrames([&](int64_t frame) { ASSERT_EQ(player.Start(frame, format), host::kNoError); });
            EXPECT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError);
            forAllFrames([&](int64_t frame) { EXPECT_TRUE(player.WaitForPicture(frame)) << frame; });
            // Cached pictures and busy threads hold memory as well. Both have to be out of the way
            // before counting, or they would be taken for decoders.
            host::FrameCache::Instance().PurgeImporter(clip.importerID);
            zelcore::threads::ThreadPool::WaitUntilAllRest();
            quiet = CountBytes();
        }
        // What is in use now, with clip and player destroyed, is the measure: the quiet clip may
        // have held less than 2,000,000 bytes more.
        EXPECT_LT(quiet, CountBytes() + kLess);
    }
}

TEST(OpenAndQuiet, AQuietClipGivesTheMemoryOfItsSoundBack) {
    constexpr uint32_t kHalf = 2500, kBytesOfBlock = 65536 * 8 * 3; // 8 channels of 24 bits
    const HostedImporter importer;
    const test_support::DescribedClip clip(importer, test_support::Clip("mpeg2-ntsc.mxf"));
    const size_t before = CountBytes();
    clip.ReadSound(0, kHalf);
    EXPECT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError);
    // A block is 65536 * 8 * 3 = 1,572,864 bytes, so growth has to stay below 786,432: the block
    // cannot have been kept whole.
    EXPECT_LT(CountBytes(), before + kBytesOfBlock / 2);
    // A start of -1 goes on behind the last read, here at sample 2500. It has to come before the
    // read with an explicit start, which moves that position.
    const std::vector<float> next = clip.ReadSound(-1, kHalf);
    EXPECT_EQ(next, clip.ReadSound(kHalf, kHalf)) << "it goes on where it was";
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which bring allocators of their own
TEST(OpenAndQuiet, FreedMemoryGoesBackToTheSystemBehindAQuiet) {
    constexpr size_t kBlock = 1 << 20, kBlocks = 200;
    const auto countMegabytes = [] {
        size_t all = 0, resident = 0;
        // The first two numbers of statm are the total and the resident size, both in pages.
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident * getpagesize() / kBlock;
    };
    const HostedImporter importer;
    const test_support::DescribedClip clip(importer, test_support::Clip("tiny.mxf"));
    // Filling the blocks touches their pages; untouched ones would not count as resident.
    std::vector<std::string> blocks(kBlocks, std::string(kBlock, 'x'));
    // Taken while all 200 blocks are alive. With 260 megabytes resident the mark is 160, reached
    // only when at least 100 went back to the system.
    const size_t half = countMegabytes() - kBlocks / 2;
    blocks.clear();
    EXPECT_GT(countMegabytes(), half) << "whoever plays would need it again";
    EXPECT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError);
    // The memory may go back some time after the call has returned, so the count is polled for up
    // to 20 seconds.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (countMegabytes() > half && std::chrono::steady_clock::now() < deadline)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_LE(countMegabytes(), half);
}
#endif

TEST(DecoderSession, FitsTheCodec) {
    Clip clip(test_support::Clip("tiny.mxf"));
    EXPECT_FALSE(clip.EnsureDecoderState()) << "not described";
    const auto container = clip.mContainer;
    VideoFormatInfo format;
    format.mWidth = format.mHeight = 64;
    format.mDuration = 7;
    struct Case {
        uint32_t codec, decoder;
    };
    constexpr Case kCases[] = {{"mpg2"_codec, "mp2i"_codec},
                               {"avc "_codec, "avci"_codec},
                               {"avci"_codec, "avci"_codec},
                               {"hevc"_codec, "hvci"_codec},
                               {"apch"_codec, "apch"_codec}};
    for (const Case& test : kCases) {
        format.mCodec = test.codec;
        // The codec is set in the file's format and in the container's essence alike, so that the
        // two agree in each case.
        container->mSegments.front()->mVideoFile->SetVideoFormatInfo(format);
        container->mEssenceDescriptor.Set(MakeEssence(test.codec));
        // A session once made is kept, as the end of the loop shows. Without the reset the next
        // case would get the decoder of the one before.
        clip.mDecoderState.reset();
        ASSERT_TRUE(clip.EnsureDecoderState());
        const auto state = clip.mDecoderState;
        EXPECT_EQ(state->GetCodecFourCC(), test.decoder);
        EXPECT_EQ(state->GetDurationInFrames(), 7);
        EXPECT_TRUE(clip.EnsureDecoderState());
        EXPECT_EQ(clip.mDecoderState, state) << "made once";
    }
}

TEST(ClipDuration, CountsFramesNotFields) {
    ParentMediaContainer container;
    const auto frames = std::make_shared<DVEssenceDescriptor>(), fields = std::make_shared<DVEssenceDescriptor>();
    fields->mDVFieldPairs = true;
    frames->mDuration = fields->mDuration = 40;
    container.mDuration = 101;
    const auto get = [&](const std::shared_ptr<EssenceDescriptor>& essence) {
        container.mEssenceDescriptor.Set(essence);
        return Zarquin::Zarquin::GetClipDurationInFrames(container);
    };
    // Here the 40 of the essence is taken as it is, even for pairs of fields. With two segments
    // the container's 101 counts instead, and pairs halve it: 101 / 2 = 50, rounded down.
    EXPECT_EQ(get(fields), 40);
    EXPECT_EQ(get(nullptr), 0);
    container.mSegments.resize(2);
    EXPECT_EQ(get(frames), 101);
    EXPECT_EQ(get(fields), 50);
}

TEST(ClipDuration, IsEstimatedFromTheFileSize) {
    constexpr uint32_t kFrameSize = 20000;
    const test_support::TemporaryFolder folder;
    mxf_testing::WriteOP1a(folder / "clip.mxf",
                           std::vector<mxf_testing::AccessUnit>(100, mxf_testing::Bytes(kFrameSize)));
    Clip clip(folder / "clip.mxf");
    VideoFormatInfo format;
    EXPECT_EQ(clip.EstimateFrameCount(format), 0) << "no rate";
    format.mFrameRateNum = 25;
    EXPECT_EQ(clip.EstimateFrameCount(format), 0) << "no bit rate";
    format.mBitRate = 1;
    // At 25 frames a second the 100 frames written give 100 - 25 = 75.
    EXPECT_EQ(clip.EstimateFrameCount(format), 75) << "a second less than there is";
    const auto inPairs = std::make_shared<DVEssenceDescriptor>();
    inPairs->mDVFieldPairs = true;
    clip.mContainer->mEssenceDescriptor.Set(inPairs);
    // Pairs are halved before the second is taken off: 100 / 2 - 25 = 25. The other way round it
    // would be 75 / 2 = 37.
    EXPECT_EQ(clip.EstimateFrameCount(format), 25);
}
} // namespace OpenAndQuietTest
