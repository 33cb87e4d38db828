/*
 * Plays clips through a hosted importer and compares the delivered pictures with what ffmpeg
 * decodes from the same source. DescribedClip opens a clip, HostedPlayer starts requests and waits
 * for their pictures, and DescribedClip::GetPicture fetches one directly; ExpectShows checks both
 * ways against the decoded reference. The reference units are in stored order, and `decoded.shown`
 * gives the display number of each, so a frame is first looked up there. Further tests damage
 * clips, cut them at an open group, split them over files, ask for data packets, and cancel or
 * flush from several threads. Reports and cached frames sit in singletons, which some tests have
 * to clear.
 */
#include "HSX/File.h"
#include "host/FrameCache.h"
#include "host/HostReports.h"
#include "importer/Clips/P2Card.h"
#include "importer/support/HostedClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/DamagedClips.h"
#include "support/FfmpegPictures.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Strings.h"
#include "zelcore/ThreadPool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <numeric>
#include <random>
#include <thread>

namespace AsyncZarquinTest {
using test_support::DecodedClip;
using test_support::DescribedClip;
using test_support::HostedImporter;
using test_support::HostedPlayer;
using test_support::PictureCodes;

namespace {

/// Streams are wrapped with a frame index that knows the order of display.
std::string WrapWhenBare(const std::string& path, const PictureCodes& size,
                         const test_support::TemporaryFolder& folder) {
    // A wrapped clip is used as it is. Otherwise the new file lies in `folder`, which has to live
    // as long as the path is used.
    if (path.ends_with(".mxf")) return path;
    const std::string wrapped = folder / "clip.mxf";
    mxf_testing::ClipOptions options{.width = static_cast<uint32_t>(size.width),
                                     .height = static_cast<uint32_t>(size.height)};
    const mxf_testing::UniversalLabel kMain422Profile10("06.0e.2b.34.04.01.01.0d.04.01.02.02.01.42.20.01");
    const bool isHEVC = path.ends_with(".hevc"); // 4:2:2 in 10 bits; the others are 4:2:0 in 8
    if (isHEVC) options.pictureCoding = kMain422Profile10;
    // Vertical subsampling 1 keeps chroma at full height, as in 4:2:2, and 2 halves it, as in
    // 4:2:0, so the descriptor agrees with the stream.
    options.adjust = [isHEVC](mxf_testing::Metadata& metadata) {
        metadata["CDCIEssenceDescriptor"]
            .Put("ComponentDepth", isHEVC ? 10 : 8)
            .Put("VerticalSubsampling", isHEVC ? 1 : 2);
    };
    mxf_testing::WriteOP1a(wrapped, mxf_testing::SplitElementaryStream(path), {}, options);
    return wrapped;
}

// ---- Every picture, one now and many at a time

struct Case {
    const char* name;
    const char* clip;
    int hiddenRows = 0; ///< at the top, which are stored and not shown
    int64_t frames = 20;
};
// Names ending in .mxf are opened as they are, the bare streams through WrapWhenBare;
// h264-cuts.h264 and h264-cuts.mxf thus test an index with the display order and one without it.
constexpr Case kCases[] = {
    {"DNxHD", "dnxhd.mxf"},
    {"DNxHR", "dnxhr-hq.mxf"},
    {"OPAtom", "opatom-video.mxf"},
    {"ProRes", "prores.mxf"},
    {"AVCIntra", "avci100.mxf"},
    {"JPEG2000", "jpeg2000.mxf"},
    {"IMX", "imx50.mxf", 32},
    {"DV25", "dv25.mxf"},
    {"DV100", "dv100.mxf"},
    {"MPEG2", "mpeg2-ntsc.mxf"},
    {"MPEG2ClosedGroups", "mpeg2-closed.mxf"},
    {"AVC", "h264-open.h264"},
    {"AVCWith16BPictures", "h264-16b.h264"},
    {"AVCInSlices", "h264-slices.h264"},
    {"AVCWithSceneCuts", "h264-cuts.h264", 0, 40},
    {"HEVC", "hevc.hevc"},
    {"HEVCWithSceneCuts", "hevc-cuts.hevc", 0, 40},
    // The index of these leaves out in which order pictures are shown, and takes every I frame for a key frame.
    {"AVCWithoutOrder", "h264-open.mxf"},
    {"AVCWithSceneCutsWithoutOrder", "h264-cuts.mxf", 0, 40},
    {"AVCWithSceneCutsWithoutOrderInOPAtom", "h264-cuts-opatom.mxf", 0, 40},
    {"AVCWithSceneCutsWithoutBPictures", "h264-cuts-no-b.mxf", 0, 40},
};
class EveryPicture : public testing::TestWithParam<Case> {};

/// Of a picture with chroma of half the width.
PictureCodes CutTop(const PictureCodes& picture, int rows) {
    if (rows == 0) return picture;
    PictureCodes cut{picture.width, picture.height - rows, {}};
    auto plane = picture.codes.begin();
    // The three planes follow each other, each of the full height. Cutting 32 rows from 720 by 608
    // drops 720 * 32 = 23040 codes of luma and 360 * 32 = 11520 of each chroma plane, and leaves
    // 576 rows.
    for (const int width : {picture.width, picture.width / 2, picture.width / 2}) {
        cut.codes.insert(cut.codes.end(), plane + width * rows, plane + width * picture.height);
        plane += width * picture.height;
    }
    return cut;
}

// The asserts inside leave only this function, so a caller goes on with its next frame.
void ExpectShows(const host::QPixReference& handle, const DecodedClip& decoded, int64_t frame, const Case& test) {
    ASSERT_TRUE(handle) << frame;
    const host::Picture& picture = host::GetPicture(handle.get());
    // The position in `shown` is the index of the stored unit. A frame that is not there gives the
    // position behind the last entry, for which at() throws when both lists are equally long.
    const auto unit = std::ranges::find(decoded.shown, frame) - decoded.shown.begin();
    const test_support::DecodedUnit& expected = decoded.units.at(unit);
    // The cast keeps the low byte of the pixel format. DV is compared as stored bytes, over the
    // length of the expected unit, so the buffer must be at least that long.
    if (static_cast<char>(picture.pixelFormat) == 'd') // the host decodes DV itself
        ASSERT_TRUE(std::equal(expected.bytes.begin(), expected.bytes.end(), picture.pixels.get())) << frame;
    else
        ASSERT_TRUE(test_support::GetCodes(picture) == CutTop(expected.picture, test.hiddenRows)) << frame;
}

TEST_P(EveryPicture, EqualsTheOneThatFfmpegDecodes) {
    const Case& test = GetParam();
    const test_support::TemporaryFolder folder;
    const std::string source = test_support::Clip(test.clip);
    // A picture can be stored behind ones that are shown after it, so more are decoded than are
    // compared.
    const DecodedClip decoded = test_support::DecodeWithFfmpeg(source, test.frames + 8);
    const std::string path = WrapWhenBare(source, decoded.units[0].picture, folder);
    const HostedImporter importer;

    const DescribedClip played(importer, path);
    const host::FrameFormat format = played.GetOwnFormat();
    std::vector<int64_t> frames(std::min<int64_t>(played.information->videoDuration, test.frames));
    std::iota(frames.begin(), frames.end(), 0);
    // The generator has its default seed, so the order is mixed but does not change from run to
    // run.
    std::ranges::shuffle(frames, std::minstd_rand());
    const HostedPlayer player(played);
    // All requests are out before the first wait, so that many are pending at once.
    for (const int64_t frame : frames) ASSERT_EQ(player.Start(frame, format), host::kNoError);
    for (const int64_t frame : frames) ExpectShows(player.WaitForPicture(frame), decoded, frame, test);

    // The same file opened again, for direct requests without a player. The list was shuffled, so
    // its first half is a mixed selection of frames.
    const DescribedClip shown(importer, path);
    frames.resize(frames.size() / 2);
    for (const int64_t frame : frames) ExpectShows(shown.GetPicture(frame, format), decoded, frame, test);
}
INSTANTIATE_TEST_SUITE_P(AsyncZarquin, EveryPicture, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(AsyncZarquin, GroupsMayHaveMoreThan256Pictures) {
    const std::string path = test_support::Clip("mpeg2-long-groups.mxf");
    const DecodedClip decoded = test_support::DecodeWithFfmpeg(path, 600);
    const HostedImporter importer;
    const DescribedClip clip(importer, path);
    const HostedPlayer player(clip);
    // Around the ends of the two groups, and each without the help of another.
    for (const int64_t first : {254, 512}) {
        for (int64_t frame = first; frame < first + 8; ++frame) {
            ASSERT_EQ(player.Start(frame, clip.GetOwnFormat()), host::kNoError);
            ExpectShows(player.WaitForPicture(frame), decoded, frame, {});
            // Without the flush and the purge, the next frame could come from what was decoded for
            // this one.
            player.Flush();
            host::FrameCache::Instance().PurgeImporter(clip.importerID);
        }
    }
}

TEST(AsyncZarquin, PicturesOfASplitRecordingComeFromEachOfItsFiles) {
    struct Recording {
        const char* stream;
        mxf_testing::UniversalLabel coding;
    };
    const Recording recordings[] = {{"avci100.mxf", mxf_testing::coding::kAVCIntra100},
                                    {"h264-intra.h264", mxf_testing::coding::kAVCHigh}};
    constexpr int64_t kFramesOfAFile = 10;
    const HostedImporter importer;
    for (const auto& [stream, coding] : recordings) {
        SCOPED_TRACE(stream);
        const test_support::TemporaryFolder card;
        const DecodedClip decoded = test_support::DecodeWithFfmpeg(test_support::Clip(stream), 2 * kFramesOfAFile);
        const PictureCodes& size = decoded.units[0].picture;
        const auto paths = test_support::AddP2Shot(
            {{card.Path(), "0001", "first half", ""}, {card.Path(), "0002", "second half", ""}});
        for (size_t file = 0; file < paths.size(); ++file) {
            std::vector<mxf_testing::AccessUnit> units;
            // File 0 gets units 0 to 9 and file 1 units 10 to 19, so frame 13 is the fourth
            // picture of the second file. Both streams are intra-coded, hence a cut between two
            // pictures leaves each decodable.
            for (int64_t i = 0; i < kFramesOfAFile; ++i)
                units.emplace_back(decoded.units[file * kFramesOfAFile + i].bytes);
            mxf_testing::WriteOPAtom(HSX::ToSystemPath(paths[file]), units,
                                     {.pictureCoding = coding,
                                      .width = static_cast<uint32_t>(size.width),
                                      .height = static_cast<uint32_t>(size.height),
                                      .company = u"Panasonic",
                                      .product = u"P2",
                                      .adjust = [](mxf_testing::Metadata& metadata) {
                                          metadata["CDCIEssenceDescriptor"].Put("VerticalSubsampling", 2);
                                      }});
        }
        // Opened through the second file and through the first; either name must lead to the whole
        // shot of 20 frames.
        const DescribedClip clip(importer, HSX::ToSystemPath(paths[1])), shown(importer, HSX::ToSystemPath(paths[0]));
        ASSERT_EQ(clip.information->videoDuration, 2 * kFramesOfAFile);
        const HostedPlayer player(clip);
        std::vector<int64_t> frames(2 * kFramesOfAFile);
        std::iota(frames.begin(), frames.end(), 0);
        std::ranges::shuffle(frames, std::minstd_rand());
        for (const int64_t frame : frames) ASSERT_EQ(player.Start(frame, clip.GetOwnFormat()), host::kNoError);
        for (const int64_t frame : frames) {
            ExpectShows(player.WaitForPicture(frame), decoded, frame, {});
            ExpectShows(shown.GetPicture(frame, clip.GetOwnFormat()), decoded, frame, {});
        }
    }
}

// ---- Damage

using test_support::Damage;

/// How often the user and the host have heard of a frame.
struct Reports {
    Reports(const DescribedClip& clip, int64_t frame) {
        // The blank at the end keeps frame 1 from matching a text about frame 16.
        const std::u16string text =
            zelcore::string::Std8ToUTF16String("retrieving frame " + std::to_string(frame) + " ");
        for (const auto& event : host::HostReports::Instance().GetEvents())
            toUser += event.description.find(text) != text.npos;
        for (const auto& error : host::HostReports::Instance().GetFrameErrors())
            toHost += error.ticks == frame * clip.GetTicksPerFrame();
    }
    int toUser = 0, toHost = 0;
};

// `frame` and the range from `firstLost` to `lastLost`, both included, are display numbers. With P
// picture 21 damaged in groups of 15, the B pictures 19 and 20 refer to it, and the P pictures 24
// and 27 and the B pictures around them build on it, which gives 19 to 29. When picture 14 of the
// AVC clip is lost, 16 is spared, because it is stored before 14.
struct DamageCase {
    const char* name;
    const char* clip;
    int frame;
    Damage damage;
    int firstLost, lastLost;
    int spared = -1; ///< between them
};
// Groups of MPEG-2 are IBBPBBP... of 15 and open; those of H.264 are closed and stored as 0 4 2 1 3 8 ... up to 11.
constexpr DamageCase kDamageCases[] = {
    {"MPEG2BPicture", "ntsc-non-drop.mxf", 16, Damage::lostMiddle, 16, 16},
    {"MPEG2UnreadableBPicture", "ntsc-non-drop.mxf", 16, Damage::lostKey, 16, 16},
    {"MPEG2PPicture", "ntsc-non-drop.mxf", 21, Damage::lostMiddle, 19, 29},
    {"MPEG2UnreadablePPicture", "ntsc-non-drop.mxf", 18, Damage::lostKey, 16, 29},
    {"MPEG2KeyFrame", "ntsc-non-drop.mxf", 15, Damage::lostWhole, 13, 29},
    {"AVCBPicture", "h264-closed.h264", 13, Damage::lostEnd, 13, 13},
    {"AVCUnreadableBPicture", "h264-closed.h264", 13, Damage::lostKey, 13, 13},
    {"AVCBPictureThatOthersNeed", "h264-closed.h264", 14, Damage::lostWhole, 13, 23, 16},
    {"AVCPPicture", "h264-closed.h264", 20, Damage::lostMiddle, 17, 23},
    {"AVCFirstKeyFrame", "h264-closed.h264", 0, Damage::lostEnd, 0, 11},
    {"HEVCKeyFrame", "hevc.hevc", 0, Damage::lostMiddle, 0, 11},
};
class DamagedPicture : public testing::TestWithParam<DamageCase> {};

TEST_P(DamagedPicture, CostsThoseThatReferToItAndEachIsReported) {
    const DamageCase& test = GetParam();
    const test_support::TemporaryFolder folder;
    const std::string source = test_support::Clip(test.clip), path = folder / "damaged.mxf";
    const DecodedClip decoded = test_support::DecodeWithFfmpeg(source, 60);
    // Finds the stored unit of the damaged frame; its bytes tell CopyWithDamage which part of the
    // wrapped file is meant.
    const auto unit = std::ranges::find(decoded.shown, test.frame) - decoded.shown.begin();
    test_support::CopyWithDamage(WrapWhenBare(source, decoded.units[0].picture, folder), path,
                                 decoded.units[unit].bytes, test.damage);
    // Reports gather in a singleton, and those of earlier tests would be counted too.
    host::HostReports::Instance().Clear();
    const HostedImporter importer;
    const DescribedClip clip(importer, path);
    const HostedPlayer player(clip);
    const int64_t frames = std::ssize(decoded.units);
    for (int64_t frame = 0; frame < frames; ++frame)
        ASSERT_EQ(player.Start(frame, clip.GetOwnFormat()), host::kNoError);
    // Once the pool rests, the pictures and reports are there, so the waits below get no time.
    zelcore::threads::ThreadPool::WaitUntilAllRest();

    for (int64_t frame = 0; frame < frames; ++frame) {
        SCOPED_TRACE(frame);
        const auto picture = player.WaitForPicture(frame, {});
        const Reports reports(clip, frame);
        if (frame < test.firstLost || frame > test.lastLost || frame == test.spared) {
            ExpectShows(picture, decoded, frame, {});
            EXPECT_EQ(reports.toUser + reports.toHost, 0);
        } else if (picture) {
            const PictureCodes codes = test_support::GetCodes(host::GetPicture(picture.get()));
            // A substitute must equal exactly one decoded picture: it may be that of another
            // frame, but not a partly decoded one.
            EXPECT_EQ(std::ranges::count(decoded.units, codes, &test_support::DecodedUnit::picture), 1) << "a good one";
            EXPECT_EQ(reports.toUser, 1);
        } else {
            EXPECT_EQ(reports.toHost, 1);
            EXPECT_LE(reports.toUser, 1);
        }
    }
}
INSTANTIATE_TEST_SUITE_P(AsyncZarquinThreads, DamagedPicture, testing::ValuesIn(kDamageCases),
                         [](const auto& info) { return std::string(info.param.name); });

// ---- Who decodes a picture

TEST(AsyncZarquin, KeyFramesComeAloneAndOthersWithTheirGroup) {
    using namespace std::chrono_literals;
    // The frame behind `frame` is never requested; if it arrives, the request for `frame` has
    // brought it along.
    struct Request {
        const char* clip;
        const char* format; ///< null: the clip's own
        int64_t frame;
        bool bringsTheNext;
    };
    constexpr Request kRequests[] = {
        {"dnxhd.mxf", nullptr, 3, false},      {"mpeg2-open.mxf", nullptr, 12, false},
        {"mpeg2-open.mxf", nullptr, 13, true}, {"mpeg2-open.mxf", "@M42", 13, false}, // as it is stored
        {"h264-long.mxf", nullptr, 24, false}, {"h264-long.mxf", nullptr, 25, true},
        {"h264-long.mxf", "@NFO", 25, false},  {"h264-open.mxf", nullptr, 12, true}, // interlaced
    };
    const HostedImporter importer;
    for (const Request& test : kRequests) {
        const DescribedClip clip(importer, test_support::Clip(test.clip));
        host::FrameFormat format = clip.GetOwnFormat();
        // Four characters replace the pixel format alone; the size stays the clip's own.
        if (test.format) std::memcpy(&format.pixelFormat, test.format, 4);
        const HostedPlayer player(clip);
        EXPECT_EQ(player.Start(test.frame, format), host::kNoError);
        EXPECT_TRUE(player.WaitForPicture(test.frame)) << test.clip << ' ' << test.frame;
        // A wait of 20 s ends as soon as the picture comes, while 50 ms limits the time spent on a
        // picture that is not expected.
        const auto next = player.WaitForPicture(test.frame + 1, test.bringsTheNext ? 20s : 50ms);
        EXPECT_EQ(next != nullptr, test.bringsTheNext) << test.clip << ' ' << test.frame;
    }
}

TEST(AsyncZarquin, ClipsThatBeginInAnOpenGroupShowTheirFirstWholePicture) {
    const test_support::TemporaryFolder folder;
    const std::string source = test_support::Clip("ntsc-non-drop.mxf");
    const DecodedClip decoded = test_support::DecodeWithFfmpeg(source, 60);
    {
        std::ofstream stream(folder / "clip.m2v", std::ios::binary);
        // The block around this closes the stream, so that the file is complete when it is split
        // again below.
        for (const auto& unit : decoded.units)
            stream.write(reinterpret_cast<const char*>(unit.bytes.data()), std::ssize(unit.bytes));
    }
    auto units = mxf_testing::SplitElementaryStream(folder / "clip.m2v");
    // Starts at the second unit, as the first is a key frame itself. The display number is taken
    // before erase() invalidates the iterator.
    const auto secondGroup = std::find_if(units.begin() + 1, units.end(), [](const auto& unit) { return unit.isKey; });
    const int itsKeyFrame = decoded.shown[secondGroup - units.begin()];
    units.erase(units.begin(), secondGroup);
    const mxf_testing::UniversalLabel kMainProfile("06.0e.2b.34.04.01.01.03.04.01.02.02.01.03.03.00");
    mxf_testing::WriteOP1a(folder / "clip.mxf", units, {},
                           {.pictureCoding = kMainProfile, .width = 320, .height = 240});

    const HostedImporter importer;
    const DescribedClip played(importer, folder / "clip.mxf"), shown(importer, folder / "clip.mxf");
    // Two B pictures stored behind the key frame are shown before it and refer to the group that
    // was cut off. They do not count, so frame 0 of the clip is the key frame.
    EXPECT_EQ(played.information->videoDuration, std::ssize(units) - 2);
    const HostedPlayer player(played);
    for (int64_t frame = 0; frame < played.information->videoDuration; ++frame) {
        ASSERT_EQ(player.Start(frame, played.GetOwnFormat()), host::kNoError);
        ExpectShows(player.WaitForPicture(frame), decoded, itsKeyFrame + frame, {});
        ExpectShows(shown.GetPicture(frame, shown.GetOwnFormat()), decoded, itsKeyFrame + frame, {});
    }
}

// ---- Data beside the pictures

TEST(AsyncZarquin, DataPacketsComeFromTheTrackThatTheFormatMeans) {
    const test_support::TemporaryFolder folder;
    std::vector<mxf_testing::Bytes> anc;
    // The last word is the number of the frame, which makes each packet different.
    for (uint8_t i = 0; i < 10; ++i) anc.push_back(mxf_testing::AncValue({{.line = 9, .words = {0x61, 0x01, 1, i}}}));
    // Pictures of 100 zero bytes suffice, since this test asks only for data.
    mxf_testing::WriteOP1a(folder / "clip.mxf", std::vector<mxf_testing::AccessUnit>(10, mxf_testing::Bytes(100)), {},
                           {.anc = anc});
    const HostedImporter importer;
    const DescribedClip clip(importer, folder / "clip.mxf");
    const HostedPlayer player(clip);
    const host::FrameFormat ancFormat{1920, 1080, MakePixelFormatName("@ANC")};
    const host::FrameFormat vbiFormat{1920, 1080, MakePixelFormatName("@VBI")};
    for (const int64_t frame : {7, 2}) {
        EXPECT_EQ(player.Start(frame, vbiFormat), 2) << "there is no such track";
        ASSERT_EQ(player.Start(frame, ancFormat), host::kNoError);
        const auto record = player.WaitForPicture(frame);
        ASSERT_TRUE(record);
        const uint8_t* bytes = host::GetPicture(record.get()).pixels.get();
        // A record starts with its size in eight bytes, followed by the packet as it was written.
        uint64_t size = 0;
        std::memcpy(&size, bytes, sizeof(size));
        EXPECT_EQ(mxf_testing::Bytes(bytes + sizeof(size), bytes + sizeof(size) + size), anc[frame]);
    }
}

// ---- Scrubbing, and changes of mind

TEST(AsyncZarquin, NamesAKeyFrameToShowWhileScrubbing) {
    struct Alias {
        const char* clip;
        int64_t frame;
        double rate;
        int64_t shown; ///< -1: no other
    };
    constexpr Alias kAliases[] = {
        {"mpeg2-open.mxf", 5, 1, 12},  {"mpeg2-open.mxf", 5, 0, 0},   {"mpeg2-open.mxf", 5, -1, -1},
        {"mpeg2-open.mxf", 12, 1, 12}, {"mpeg2-open.mxf", 49, 1, -1}, {"h264-long.mxf", 30, 0, 24},
        {"h264-open.mxf", 5, 1, -1},   {"dnxhd.mxf", 5, 1, -1},
    };
    const HostedImporter importer;
    for (const Alias& test : kAliases) {
        const DescribedClip clip(importer, test_support::Clip(test.clip));
        int64_t frame = test.frame;
        EXPECT_EQ(HostedPlayer(clip).FindAlias(frame, test.rate), test.shown < 0 ? 1 : 0);
        EXPECT_EQ(frame, test.shown < 0 ? test.frame : test.shown) << test.clip << ' ' << test.frame;
    }
}

TEST(AsyncZarquin, CancelledDataLeaveThePicturesBesideThemToCome) {
    const HostedImporter importer;
    const DescribedClip clip(importer, test_support::Clip("h264-open.mxf"));
    const HostedPlayer player(clip);
    const host::FrameFormat own = clip.GetOwnFormat(), data{own.width, own.height, MakePixelFormatName("@ANC")};
    constexpr int64_t kAhead = 16;
    for (int64_t frame = 0; frame < kAhead; ++frame) ASSERT_EQ(player.Start(frame, own), host::kNoError);
    // Same frames and size, but another pixel format: only the format tells these cancellations
    // from the running requests.
    for (int64_t frame = 0; frame < kAhead; ++frame) player.Cancel(frame, data);
    for (int64_t frame = 0; frame < kAhead; ++frame)
        EXPECT_TRUE(player.WaitForPicture(frame, std::chrono::seconds(5))) << frame;
}

TEST(AsyncZarquinThreads, RequestsCancelsAndFlushesLeaveTheClipInOrder) {
    const HostedImporter importer;
    for (const char* name : {"ntsc-non-drop.mxf", "h264-open.mxf", "dv25.mxf"}) {
        SCOPED_TRACE(name);
        // `untouched` gets no request from the threads and serves as the reference afterwards.
        const DescribedClip clip(importer, test_support::Clip(name)), untouched(importer, test_support::Clip(name));
        const host::FrameFormat format = clip.GetOwnFormat();
        constexpr int64_t kFrames = 24;
        {
            const HostedPlayer player(clip);
            // Declared after the player, so the threads are joined before the player goes.
            std::vector<std::jthread> hosts;
            // Fixed seeds give each thread its own sequence of random numbers, the same in every
            // run; how the threads interleave still varies.
            for (uint32_t seed = 1; seed <= 4; ++seed) {
                hosts.emplace_back([&, seed] {
                    std::minstd_rand random(seed);
                    for (int i = 0; i < 60; ++i) {
                        int64_t frame = random() % kFrames;
                        EXPECT_EQ(player.Start(frame, format, random() % 2 ? 1 : -1), host::kNoError);
                        if (random() % 2) player.Cancel(random() % kFrames, format);
                        // May replace `frame` by a key frame, which GetPicture below then asks
                        // for.
                        if (random() % 8 == 0) player.FindAlias(frame, 1);
                        if (random() % 16 == 0) player.Flush();
                        EXPECT_TRUE(random() % 16 != 0 || clip.GetPicture(frame, format));
                    }
                });
            }
        }
        const HostedPlayer player(clip);
        for (int64_t frame = 0; frame < kFrames; ++frame) {
            ASSERT_EQ(player.Start(frame, format), host::kNoError);
            const auto picture = player.WaitForPicture(frame), expected = untouched.GetPicture(frame, format);
            ASSERT_TRUE(picture && expected) << frame;
            const host::Picture &a = host::GetPicture(picture.get()), &b = host::GetPicture(expected.get());
            // Equal sizes are asserted first, as memcmp reads that many bytes of both.
            ASSERT_EQ(a.byteSize, b.byteSize);
            EXPECT_EQ(std::memcmp(a.pixels.get(), b.pixels.get(), a.byteSize), 0) << frame;
        }
    }
}

} // namespace
} // namespace AsyncZarquinTest
