/*
 * Lets reads fail while the importer describes clips, decodes pictures and reads sound, and checks
 * that it answers correctly or not at all, and recovers afterwards. The writers produce clips of
 * different structure, and an Experience collects what a host gets from one, so that a disturbed
 * run can be compared with an undisturbed one. Most tests raise the number of the refused read
 * round by round until the work ends before that read is reached. The refusals last as long as
 * their FailingReads object lives, so the blocks around it separate the failing phase from the
 * recovery.
 */
#include "support/FailingReads.h"
#include "HSX/File.h"
#include "host/FrameCache.h"
#include "importer/Clips/P2Card.h"
#include "importer/support/Footage.h"
#include "importer/support/SoundFiles.h"
#include "mxf/testing/ArriRawTestClip.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <array>
#include <fstream>
#include <functional>
#include <map>
#include <optional>

namespace FailingReadsTest {
// Storage that refuses a read now and then, as networks do. Each read of a clip is refused once in turn.

using namespace mxf_testing;
using namespace test_support;

namespace {

// Given as the count of refused reads, it stands for a storage that stays away: the chosen read
// fails and so do those behind it.
constexpr int kAllReads = 1'000'000;

// ---- Clips of many shapes. Each function answers the name of the file that opens.

ClipOptions InPartitions(ClipOptions options, uint32_t editUnits) {
    // The options came in as a copy, so those of the footage stay as they are.
    options.editUnitsPerPartition = editUnits;
    return options;
}

std::string CopyClip(const char* name, const std::filesystem::path& folder) {
    std::filesystem::copy_file(Clip(name), folder / "clip.mxf");
    return "clip.mxf";
}

std::string WriteGroups(const std::filesystem::path& folder) {
    const Footage footage("h264-closed.h264", 24);
    WriteOP1a(folder / "clip.mxf", footage.units, {{}}, InPartitions(footage.options, 8));
    return "clip.mxf";
}

// The clip is finished properly and then loses its last 20 bytes. MXF keeps the list of partitions
// at the very end of a file, so the partitions have to be found in another way.
std::string WriteWithoutPartitionList(const std::filesystem::path& folder) {
    const Footage footage("ntsc-non-drop.mxf", 28);
    WriteOP1a(folder / "clip.mxf", footage.units, {{}}, InPartitions(footage.options, 8));
    std::filesystem::resize_file(folder / "clip.mxf", std::filesystem::file_size(folder / "clip.mxf") - 20);
    return "clip.mxf";
}

// The writer is a temporary that goes away without a call of Finish, which leaves the file as a
// recording in progress. The 36 pictures fill four partitions of eight and begin a fifth.
std::string WriteUnfinished(const std::filesystem::path& folder) {
    const Footage footage("h264-closed.h264", 36);
    OP1aWriter(folder / "clip.mxf", {{}}, InPartitions(footage.options, 8)).Append(footage.units);
    return "clip.mxf";
}

std::string WriteUnfinishedFramesOfOneSize(const std::filesystem::path& folder) {
    Footage footage("dnxhr-narrow.mxf", 3);
    footage.options.index = IndexPlace::header;
    OP1aWriter writer(folder / "clip.mxf", {{}}, footage.options);
    // 45 rounds of three pictures give 135.
    for (int i = 0; i < 45; ++i) writer.Append(footage.units);
    return "clip.mxf";
}

std::string WriteUnfinishedFramesOfAnySize(const std::filesystem::path& folder) {
    Footage footage("prores-narrow.mxf", 3);
    OP1aWriter writer(folder / "clip.mxf", {{}}, footage.options);
    for (int i = 0; i < 3; ++i) writer.Append(footage.units);
    return "clip.mxf";
}

// Pictures and sounds lie in files of their own. The sound files are written first, because the
// metadata of the picture file takes over their tracks.
std::string WriteAtoms(const std::filesystem::path& folder) {
    const Footage footage("ntsc-non-drop.mxf", 28);
    ClipOptions options = footage.options;
    std::vector<std::string> sounds;
    for (const char* name : {"sound1.mxf", "sound2.mxf"}) {
        WriteOPAtom(folder / name, CountSamples(0, 28 * 1920));
        sounds.push_back(folder / name);
    }
    options.company = u"Avid";
    // This replaces the adjustment that came with the footage, so that one is called first and
    // keeps its effect.
    options.adjust = [&](Metadata& metadata) { footage.options.adjust(metadata), TakeTracksOf(sounds, metadata); };
    WriteOPAtom(folder / "clip.mxf", footage.units, options);
    return "clip.mxf";
}

std::string WriteRawFrames(const std::filesystem::path& folder) {
    // A picture has 64 * 32 = 2048 values of one and a half bytes each, 3072 bytes in all.
    WriteArriRaw(folder / "clip.mxf", std::vector(4, Bytes(64 * 32 * 3 / 2, 0x47)), {.sound = {{.channels = 2}}});
    return "clip.mxf";
}

std::string WriteP2Card(const std::filesystem::path& folder) {
    // Both clips belong to one shot. The second is the one to open, and its path is answered
    // relative to the folder, so that it also holds in a copy of the folder.
    const auto clips = AddP2Shot({{folder / "card", "0001AB", "one", {}}, {folder / "card", "0002AB", "two", {}}});
    return std::filesystem::relative(HSX::ToSystemPath(clips[1]), folder);
}

/// In an open group, so that the second piece needs the first one.
std::string WriteCanonSpan(const std::filesystem::path& folder) {
    const Footage footage("ntsc-non-drop.mxf", 28);
    ClipOptions options = footage.options;
    options.company = u"CANON";
    // The list begins with 60 bytes: four of signature, 52 zeros and the number of pieces in four.
    // Eight bytes follow for each piece, its number in the first four and its count of pictures in
    // the others.
    Bytes list = Bytes{'C', 'I', 1, 0} + Bytes(52) + Number(2, 4);
    size_t start = 0;
    // Pieces of 13 and 15 pictures cover the 28 of the footage; the second starts at picture 13.
    for (const uint8_t frames : {13, 15}) {
        const uint8_t number = start == 0 ? 1 : 2;
        WriteOP1a(folder / ("AA00010" + std::to_string(number) + ".MXF"), footage.Cut(start, frames), {{}}, options);
        list = list + Bytes{number, 0, 0, 0} + Number(frames, 4);
        start += frames;
    }
    std::ofstream(folder / "AA0001.CIF", std::ios::binary) << std::string(list.begin(), list.end());
    // The second piece is the one that opens, so the first has to be found from there.
    return "AA000102.MXF";
}

struct Case {
    const char* name;
    std::function<std::string(const std::filesystem::path& folder)> write;
};
// The names become parts of the test names, so gtest needs them to be unique and free of spaces
// and punctuation. The writers take the folder alone; bind_front fills in the name of the clip
// that is copied.
const Case kCases[] = {
    {"MPEG2", std::bind_front(CopyClip, "ntsc-non-drop.mxf")},
    {"ProRes", std::bind_front(CopyClip, "prores-narrow.mxf")},
    {"JPEG2000", std::bind_front(CopyClip, "jpeg2000-narrow.mxf")},
    {"AVC", std::bind_front(CopyClip, "h264-open.mxf")},
    {"AVCInPartitions", WriteGroups},
    {"WithoutPartitionList", WriteWithoutPartitionList},
    {"Unfinished", WriteUnfinished},
    {"UnfinishedFramesOfOneSize", WriteUnfinishedFramesOfOneSize},
    {"UnfinishedFramesOfAnySize", WriteUnfinishedFramesOfAnySize},
    {"Atoms", WriteAtoms},
    {"ArriRaw", WriteRawFrames},
    {"P2Card", WriteP2Card},
    {"CanonSpan", WriteCanonSpan},
};
class FailingReadsOf : public testing::TestWithParam<Case> {};

// ---- What the host gets

/// Empty without a picture.
std::vector<uint16_t> GetCodesOf(const host::QPixReference& handle) {
    if (!handle) return {};
    const host::Picture& picture = host::GetPicture(handle.get());
    // The low byte of the format decides. Pictures of this kind are compared by their plain bytes,
    // each widened to 16 bits, and the others by the codes that GetCodes finds in them.
    const bool isDeveloped = static_cast<char>(picture.pixelFormat) == 'b';
    if (!isDeveloped) return GetCodes(picture).codes;
    return {picture.pixels.get(), picture.pixels.get() + picture.byteSize};
}

// The first and the last picture. The clip must have been described, as the last one follows from
// the duration; a clip of one picture names picture 0 twice.
std::array<int64_t, 2> GetSomeFrames(const HostedClip& clip) { return {0, clip.information->videoDuration - 1}; }

// What a host gets from a clip, compared exactly, member by member. One with isDescribed false
// holds nothing else.
struct Experience {
    bool isDescribed = false;
    std::string record, startTimecode;
    std::vector<std::vector<uint16_t>> pictures;
    std::vector<float> sound;
    bool operator==(const Experience&) const = default;
};

Experience Describe(HostedClip& clip) {
    Experience got;
    if (clip.Open() != host::kNoError || clip.Describe() != host::kNoError) return got;
    got.isDescribed = true;
    // Worked on as a copy, so that the clip keeps its own record. Since the bytes are compared as
    // a whole, the pointers have to go: they differ from one instance to the next.
    host::FileInformationRecord record = *clip.information;
    record.instance = record.privateData = nullptr;
    record.path = {}; // each round has a folder of its own
    got.record.assign(reinterpret_cast<const char*>(&record), sizeof(record));
    got.startTimecode = clip.GetStartTimecode();
    return got;
}

Experience Experienced(HostedClip& clip) {
    Experience got = Describe(clip);
    if (!got.isDescribed) return got;
    // Without this, pictures could come from the host's cache and the file would not be read for
    // them.
    host::FrameCache::Instance().PurgeImporter(clip.importerID);
    for (const int64_t frame : GetSomeFrames(clip))
        got.pictures.push_back(GetCodesOf(clip.GetPicture(frame, clip.GetOwnFormat())));
    // A clip without sound leaves the samples empty.
    if (clip.information->hasAudio)
        got.sound = clip.ReadSound(0, static_cast<uint32_t>(clip.information->audioDuration));
    return got;
}

} // namespace

// Writes the clip once and gives each round a copy under a new path. In a round the clip is
// described while reads fail, then experienced again in the same instance and in a new one, both
// without failures. At the end a new importer goes over all the paths.
TEST_P(FailingReadsOf, LeaveNoWrongDescription) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "clip");
    const std::string name = GetParam().write(folder / "clip");
    const auto copyTo = [&](const std::string& round) { // nothing is known of it yet
        // Hard links give each round a folder of its own without writing the bytes again.
        std::filesystem::copy(folder / "clip", folder / round,
                              std::filesystem::copy_options::recursive |
                                  std::filesystem::copy_options::create_hard_links);
        return folder / round + "/" + name;
    };
    const auto experience = [](const HostedImporter& importer, const std::string& path) {
        HostedClip clip(importer, path);
        return Experienced(clip);
    };
    // The measure for all rounds comes from an importer of its own, which is gone before the first
    // read is refused.
    const Experience expected = experience(HostedImporter(), copyTo("undisturbed"));
    ASSERT_TRUE(expected.isDescribed);

    std::vector<std::string> paths;
    {
        const HostedImporter importer;
        // One refused read must be made good within the call, whereas a storage that stays away
        // must lead to an error and not to a description made of what was read so far.
        for (const int count : {1, kAllReads}) {
            bool haveBegun = true;
            // If describing takes 40 reads, rounds 1 to 40 each meet a refusal; round 41 meets
            // none, which ends the loop. A failed expectation ends it too.
            for (int read = 1; haveBegun && !HasFailure(); ++read) {
                SCOPED_TRACE("read " + std::to_string(read) + (count == 1 ? "" : " and all behind it"));
                paths.push_back(copyTo(std::to_string(count) + "." + std::to_string(read)));
                HostedClip clip(importer, paths.back());
                Experience disturbed;
                {
                    const FailingReads failing(read, count);
                    disturbed = Describe(clip);
                    // Has to be asked while the object still lives, as reads after the block are
                    // no longer refused.
                    haveBegun = failing.HaveBegun();
                }
                if (disturbed.isDescribed) {
                    EXPECT_EQ(disturbed.record, expected.record);
                    EXPECT_EQ(disturbed.startTimecode, expected.startTimecode);
                }
                // With a single refusal the clip is described in any case. With all reads refused
                // it is described only in the last round, where the refusals were not reached.
                EXPECT_EQ(disturbed.isDescribed, count == 1 || !haveBegun);
                // Nothing that was half read during the failures may have stayed in the instance
                // or in the importer.
                EXPECT_TRUE(Experienced(clip) == expected) << "the same instance";
                EXPECT_TRUE(experience(importer, paths.back()) == expected) << "another instance";
            }
        }
    }
    // The importer of the rounds is gone by now, so what it kept in memory cannot help or harm
    // here.
    const HostedImporter later;
    for (const std::string& path : paths)
        EXPECT_TRUE(experience(later, path) == expected) << path << ", with what is kept on disk";
}

// Here the clip is described before reads fail, so the refusals hit the fetching of pictures, once
// by direct requests and once through a player. The picture may be missing as long as reads fail,
// but not afterwards.
TEST_P(FailingReadsOf, CostNoLaterPicture) {
    const TemporaryFolder folder;
    const std::string path = folder / GetParam().write(folder.Path());
    const HostedImporter importer;
    std::map<int64_t, std::vector<uint16_t>> expected;
    {
        const DescribedClip clip(importer, path);
        for (const int64_t frame : GetSomeFrames(clip))
            expected[frame] = GetCodesOf(clip.GetPicture(frame, clip.GetOwnFormat()));
    }
    for (const bool isPlayed : {false, true}) {
        bool haveBegun = true;
        for (int read = 1; haveBegun && !HasFailure(); ++read) {
            SCOPED_TRACE((isPlayed ? "played, read " : "read ") + std::to_string(read));
            const DescribedClip clip(importer, path);
            const HostedPlayer player(clip);
            const host::FrameFormat format = clip.GetOwnFormat();
            // Time counts only when played. A player that does not start answers like a missing
            // picture, with no codes.
            const auto get = [&](int64_t frame, std::chrono::milliseconds time) {
                if (!isPlayed) return GetCodesOf(clip.GetPicture(frame, format));
                const bool isStarted = player.Start(frame, format) == host::kNoError;
                return isStarted ? GetCodesOf(player.WaitForPicture(frame, time)) : std::vector<uint16_t>();
            };
            {
                const FailingReads failing(read);
                for (const auto& [frame, picture] : expected) {
                    const auto got = get(frame, std::chrono::milliseconds(400));
                    // An empty answer is allowed while reads fail; a wrong picture is not.
                    EXPECT_TRUE(got.empty() || got == picture) << frame;
                }
                haveBegun = failing.HaveBegun();
            }
            // Now each picture has to come. Where no picture is expected there is nothing to wait
            // for, hence 0 seconds instead of 20.
            for (const auto& [frame, picture] : expected)
                EXPECT_TRUE(get(frame, std::chrono::seconds(picture.empty() ? 0 : 20)) == picture) << frame;
        }
    }
}

/// A disk was taken out and put back, which revives no handle.
TEST_P(FailingReadsOf, EndWithTheHandlesThatFail) {
    const TemporaryFolder folder;
    const HostedImporter importer;
    DescribedClip clip(importer, folder / GetParam().write(folder.Path()));
    const HostedPlayer player(clip);
    const host::FrameFormat format = clip.GetOwnFormat();
    const auto play = [&](std::chrono::milliseconds time) {
        // Empties the host's cache, so that each round of playing has to fetch its pictures again.
        host::FrameCache::Instance().PurgeImporter(clip.importerID);
        std::vector<std::vector<uint16_t>> pictures;
        for (const int64_t frame : GetSomeFrames(clip)) {
            const bool isStarted = player.Start(frame, format) == host::kNoError;
            pictures.push_back(GetCodesOf(isStarted ? player.WaitForPicture(frame, time) : nullptr));
        }
        return pictures;
    };
    // Without sound the answer is empty, just as in the Experience it is compared with.
    const auto hear = [&] {
        const auto samples = static_cast<uint32_t>(clip.information->audioDuration);
        return clip.information->hasAudio ? clip.ReadSound(0, samples) : std::vector<float>();
    };
    const Experience expected = Experienced(clip);
    // If no handle was broken, the rest of the test would prove nothing.
    ASSERT_GT(BreakHandles(folder.Path()), 0);
    // The first playing and hearing meet the broken handles. Their results are not looked at; what
    // counts is that the next attempts work.
    play(std::chrono::milliseconds(400));
    hear();
    // A picture that was replaced while reads failed may still come late.
    const std::chrono::seconds time(expected.pictures[0].empty() ? 0 : 20);
    EXPECT_TRUE(play(time) == expected.pictures || play(time) == expected.pictures);
    EXPECT_TRUE(hear() == expected.sound);
}

// A recording grows between two descriptions, and reads fail during the second one. Until a
// description succeeds, the clip must go on serving pictures as described before.
TEST(FailingReads, LeaveARecordingAsItWasDescribedUntilTheyAreOver) {
    const Footage footage("h264-closed.h264", 48);
    for (const int count : {1, kAllReads}) {
        bool haveBegun = true;
        for (int read = 1; haveBegun && !testing::Test::HasFailure(); ++read) {
            SCOPED_TRACE("read " + std::to_string(read) + (count == 1 ? "" : " and all behind it"));
            const TemporaryFolder folder;
            OP1aWriter writer(folder / "clip.mxf", {{}}, InPartitions(footage.options, 8));
            writer.Append(footage.Cut(0, 24));
            const HostedImporter importer;
            HostedClip clip(importer, folder / "clip.mxf");
            ASSERT_TRUE(Describe(clip).isDescribed);
            // Of the three partitions written, the index covers two, 16 pictures, because it
            // follows behind each partition. The last of them is not counted, as it is shown only
            // after a picture that is still to come: 16 - 1 = 15.
            EXPECT_EQ(int64_t{clip.information->videoDuration}, 15);
            writer.Append(footage.Cut(24, 24));
            {
                const FailingReads failing(read, count);
                const bool isDescribed = clip.DescribeAgain() == host::kNoError;
                haveBegun = failing.HaveBegun();
                EXPECT_EQ(isDescribed, count == 1 || !haveBegun);
            }
            // Asked before the clip is described again, and due even if the attempt above has
            // failed.
            footage.ExpectPicture(clip.GetPicture(3, clip.GetOwnFormat()), 3);
            EXPECT_EQ(clip.DescribeAgain(), host::kNoError);
            // Six partitions are written and five are covered by the index: 40 - 1 = 39.
            EXPECT_EQ(int64_t{clip.information->videoDuration}, 39);
            EXPECT_EQ(int64_t{clip.information->audioDuration}, 39 * 1920);
            footage.ExpectPicture(clip.GetPicture(38, clip.GetOwnFormat()), 38);
        }
    }
}

TEST(FailingReads, OfOnePageLeaveTheRecordingInFrontOfIt) {
    const TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    Footage footage("prores-narrow.mxf", 3);
    // Without an index the pictures have to be found in the file itself, which the unreadable page
    // interrupts.
    footage.options.index = IndexPlace::none;
    OP1aWriter writer(path, {{}}, InPartitions(footage.options, 90));
    for (int i = 0; i < 20; ++i) writer.Append(footage.units);
    // The page must be set between the two loops, as its place is the end of the file at this
    // moment. Sixty pictures lie in front of it and sixty follow.
    const UnreadablePage page(path, std::filesystem::file_size(path)); // the next picture begins there
    for (int i = 0; i < 20; ++i) writer.Append(footage.units);

    const HostedImporter importer;
    const DescribedClip clip(importer, path);
    // The duration ends at the unreadable page: 20 rounds of three pictures, although twice as
    // many are written.
    ASSERT_EQ(clip.information->videoDuration, 60);
    for (const int64_t frame : {58, 0}) footage.ExpectPicture(clip.GetPicture(frame, clip.GetOwnFormat()), frame % 3);
}

// A page in the middle of a recording cannot be read. The picture on it is lost, but neither its
// neighbours nor the growth of the clip may suffer, and it has to come back once the page can be
// read.
TEST(FailingReads, OfOnePageCostOnlyThePictureThere) {
    const TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    const Footage footage("dnxhr-narrow.mxf", 3);
    OP1aWriter writer(path, {}, InPartitions(footage.options, 15));
    const auto append = [&](int rounds) {
        for (int i = 0; i < rounds; ++i) writer.Append(footage.units);
    };
    append(50);
    // Where the file is looked at to know it again.
    const std::string bytes(std::istreambuf_iterator<char>(std::ifstream(path, std::ios::binary).rdbuf()), {});
    const size_t size = footage.units[0].bytes.size();
    const std::string_view picture(reinterpret_cast<const char*>(footage.units[0].bytes.data()), size);
    // Searches backwards for a picture that ends no later than the middle of the file, and aims at
    // the middle of that picture, so that its data is hit and not its beginning.
    auto page = std::make_optional<UnreadablePage>(path, bytes.rfind(picture, bytes.size() / 2 - size) + size / 2);

    const HostedImporter importer;
    DescribedClip clip(importer, path);
    footage.ExpectPicture(clip.GetPicture(4, clip.GetOwnFormat()), 1);
    // Ten more rounds bring the 150 pictures to 180, so the description below has to take in new
    // pictures while the page is still unreadable.
    append(10);
    writer.Finish();
    EXPECT_EQ(clip.DescribeAgain(), host::kNoError);
    // Described only now that the file is complete, whereas the first clip has seen it grow; both
    // must lose the same single picture.
    const DescribedClip other(importer, path);
    const auto expectLostPictures = [&](const HostedClip& described, int expected) {
        int lost = 0;
        for (int64_t frame = 0; frame < 180; ++frame) {
            const auto got = described.GetPicture(frame, described.GetOwnFormat());
            // The cast to void gives both branches of the conditional the same type.
            got ? footage.ExpectPicture(got, frame % 3) : void(++lost);
        }
        EXPECT_EQ(lost, expected);
    };
    expectLostPictures(clip, 1);
    expectLostPictures(other, 1);
    // From here on the page can be read. The lost picture has to appear without a new description,
    // so its absence must not have been remembered.
    page.reset();
    expectLostPictures(clip, 0);
    EXPECT_EQ(clip.DescribeAgain(), host::kNoError);
    expectLostPictures(clip, 0);
}

INSTANTIATE_TEST_SUITE_P(Module, FailingReadsOf, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });
} // namespace FailingReadsTest
