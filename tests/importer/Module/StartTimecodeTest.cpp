/*
 * Checks the start timecode, the tape name and the package name that are read from a clip's
 * metadata. GetStart writes a small clip to a temporary folder, loads its header metadata again
 * and asks for the start. A test shapes the clip through the options and changes single metadata
 * sets in the adjust callback. The tape test writes its files itself and takes the expected text
 * from ffprobe, while the package name test builds its metadata in memory without a file.
 */
#include "Module/StartTimecode.h"

#include "FileModel/WideStringPair.h"
#include "importer/support/HeaderMetadata.h"
#include "support/Ffprobe.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

namespace StartTimecodeTest {
using namespace Zarquin;
using MSDK::Pro::Types::Rational;
using mxf_testing::ClipOptions;
using mxf_testing::Metadata;
using mxf_testing::Set;

namespace {

struct StartOfFile {
    bool isFound;
    WideStringPair start;
};

StartOfFile GetStart(const ClipOptions& options) {
    const test_support::TemporaryFolder folder;
    mxf_testing::WriteOP1a(folder / "clip.mxf", {mxf_testing::Bytes(100)}, {}, options);
    // The old texts are there to be overwritten: a field that the search leaves alone shows up as
    // "old" in a comparison, also when nothing is found.
    StartOfFile answer{false, {u"old", u"old", 1, 1}};
    answer.isFound = GetStartTimecode(answer.start, test_support::ReadHeaderMetadata(folder / "clip.mxf"),
                                      options.editRate.numerator(), options.editRate.denominator());
    return answer;
}

} // namespace

TEST(StartTimecode, CountsAsItsRateDoes) {
    // In drop frame, frame 1800 opens the second minute, whose numbers 00 and 01 are left out, so
    // it reads 00:01:00;02. At 25 a second, 24 * 90000 frames are a full day and the count is back
    // at zero.
    struct Case {
        Rational rate;
        int64_t start;
        bool isDropFrame;
        // A semicolon before the frames marks drop frame. At 100 and 120 pictures a second no
        // clock is expected but the bare frame number.
        const char16_t* text;
    };
    // Drop frame leaves out two numbers (four at 60) in every minute but each tenth: 108 (216) in an hour.
    const Case cases[] = {
        {{24000, 1001}, 86400, false, u"01:00:00:00"},
        {{24, 1}, 86401, false, u"01:00:00:01"},
        {{25, 1}, 90000, false, u"01:00:00:00"},
        {{30000, 1001}, 107892, true, u"01:00:00;00"},
        {{30000, 1001}, 1800, true, u"00:01:00;02"},
        {{30000, 1001}, 108000, false, u"01:00:00:00"},
        {{30, 1}, 108000, false, u"01:00:00:00"},
        {{30, 1}, 107892, true, u"01:00:00;00"},
        {{48, 1}, 172847, false, u"01:00:00:47"},
        {{48000, 1001}, 172800, false, u"01:00:00:00"},
        {{50, 1}, 180000, false, u"01:00:00:00"},
        {{60000, 1001}, 215784, true, u"01:00:00;00"},
        {{60000, 1001}, 216000, false, u"01:00:00:00"},
        {{60, 1}, 216059, false, u"01:00:00:59"},
        {{60, 1}, 215784, true, u"01:00:00;00"},
        {{100, 1}, 4711, false, u"4711"},
        {{120, 1}, 4711, false, u"4711"},
        {{25, 1}, 0, false, u"00:00:00:00"},
        {{25, 1}, 24 * 90000, false, u"00:00:00:00"},
    };
    for (const Case& test : cases) {
        const auto [isFound, start] =
            GetStart({.editRate = test.rate, .startTimecode = test.start, .dropFrame = test.isDropFrame});
        EXPECT_TRUE(isFound);
        EXPECT_EQ(start.mTimecode, test.text) << test.rate.numerator() << ", frame " << test.start;
        // The text counts by the rounded rate, 24 for 24000/1001, but the rate comes back
        // unrounded.
        EXPECT_EQ(start.mTimecodeRateNum, static_cast<uint32_t>(test.rate.numerator()));
        EXPECT_EQ(start.mTapeName, u"");
    }
    // No clock goes so far, but a damaged file may.
    EXPECT_TRUE(GetStart({.startTimecode = INT64_MAX}).isFound);
}

TEST(StartTimecode, CountsFramesOfItsOwnBase) {
    struct Case {
        Rational pictures;
        // The base is the number of frames that the timecode counts in a second, whatever the
        // picture rate: 90024 at base 25 is 3600 seconds and 24 frames, although the clip has 50
        // pictures a second.
        int64_t base, start;
        bool isDropFrame;
        const char16_t* text;
        // The rate expected back follows the base but keeps the denominator of the pictures:
        // 24000/1001 with base 30 gives 30000/1001, and 120/1 with base 30 gives 30/1.
        Rational rate;
    };
    const Case cases[] = {
        {{50, 1}, 25, 90024, false, u"01:00:00:24", {25, 1}},
        {{24000, 1001}, 30, 108000, false, u"01:00:00:00", {30000, 1001}},
        {{24000, 1001}, 30, 107892, true, u"01:00:00;00", {30000, 1001}},
        {{60000, 1001}, 30, 107892, true, u"01:00:00;00", {30000, 1001}},
        {{30000, 1001}, 60, 215784, true, u"01:00:00;00", {60000, 1001}},
        {{120, 1}, 30, 108000, false, u"01:00:00:00", {30, 1}},
    };
    for (const Case& test : cases) {
        // Both timecode components get the base, so the result does not hinge on which of them is
        // read.
        const auto setBase = [&](Metadata& metadata) {
            for (uint32_t i = 0; i < 2; ++i) metadata.Get("TimecodeComponent", i).Put("RoundedTimecodeBase", test.base);
        };
        const auto start = GetStart({.editRate = test.pictures,
                                     .startTimecode = test.start,
                                     .dropFrame = test.isDropFrame,
                                     .adjust = setBase})
                               .start;
        EXPECT_EQ(start.mTimecode, test.text) << test.pictures.numerator() << ", base " << test.base;
        EXPECT_EQ(start.mTimecodeRateNum, static_cast<uint32_t>(test.rate.numerator()));
        EXPECT_EQ(start.mTimecodeRateDen, test.rate.denominator());
    }
}

TEST(StartTimecode, OfATapeIsThatOfTheClipsPlaceOnIt) {
    struct Case {
        const char* name;
        Rational clip, tape;
        // The place counts in units of the clip's rate, the start in tape frames. 250 pictures at
        // 50 a second are 5 seconds or 125 tape frames, which puts the clip at 01:00:05:00. Sample
        // 1728000000 lies 36000 seconds in, at 10:00:00:00.
        int64_t base, start, place;
        bool isDropFrame = false;
    };
    // Sample 482081 is the last one before tape frame 301, which begins at 301 * 1601.6 =
    // 482081.6, so the last case shows what becomes of a fraction of a frame.
    const Case cases[] = {
        {"pictures", {25, 1}, {25, 1}, 25, 90000, 250},
        {"from the start", {25, 1}, {25, 1}, 25, 90000, 0},
        {"twice as many pictures", {50, 1}, {25, 1}, 25, 90000, 250},
        {"drop frame", {30000, 1001}, {30000, 1001}, 30, 107892, 1800, true},
        {"sound", {48000, 1}, {25, 1}, 25, 0, 1728000000},
        {"sound between two frames", {48000, 1}, {30000, 1001}, 30, 107892, 482081, true},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        const test_support::TemporaryFolder folder;
        const auto path = folder / "clip.mxf";
        const auto comeFromTape = [&](Metadata& metadata) {
            // Neither the clip nor its file has a timecode.
            metadata["MaterialPackage"].Put("Tracks", {&metadata.Get("TimelineTrack", 3)});
            metadata["SourcePackage"].Put("Tracks", {&metadata.Get("TimelineTrack", 2)});
            // The same UID goes into the clip's SourcePackageID and the new package's PackageUID;
            // this pair is what leads from the clip to the tape.
            const auto uid = MSDK::Pro::Types::UMID32::generate();
            metadata["SourceClip"].Put("StartPosition", test.place).Put("SourcePackageID", uid);
            metadata["TimecodeComponent"]
                .Put("RoundedTimecodeBase", test.base)
                .Put("StartTimecode", test.start)
                .Put("DropFrame", test.isDropFrame);
            const Set& track = metadata["TimelineTrack"].Put("EditRate", test.tape);
            metadata["ContentStorage"].Append(
                "Packages", metadata.Add("SourcePackage").Put("PackageUID", uid).Put("Tracks", {&track}));
        };
        // A rate of 48000 stands for samples, so that clip is written as a sound track instead of
        // pictures.
        if (test.clip.numerator() == 48000)
            mxf_testing::WriteOPAtom(path, mxf_testing::SoundTrack{}, {.adjust = comeFromTape});
        else
            mxf_testing::WriteOP1a(path, {mxf_testing::Bytes(100)}, {},
                                   {.pictureCoding = mxf_testing::coding::kMPEG2,
                                    .pictureContainer = mxf_testing::container::kMPEGFrames,
                                    .editRate = test.clip,
                                    .adjust = comeFromTape});
        WideStringPair start;
        EXPECT_TRUE(GetStartTimecode(start, test_support::ReadHeaderMetadata(path), test.clip.numerator(),
                                     test.clip.denominator()));
        // The text is plain ASCII, so copying it character by character is enough to widen it.
        const std::string expected = test_support::Ffprobe(path)["streams"][0]["tags"]["timecode"];
        EXPECT_EQ(start.mTimecode, std::u16string(expected.begin(), expected.end()));
    }
}

TEST(StartTimecode, AClipThatStartsLaterOnItsTapeWins) {
    const auto startAt250 = [](Metadata& metadata) { metadata["SourceClip"].Put("StartPosition", 250); };
    // The timecode starts at 0 here, so position 250 counts: 10 seconds at 25 a second. With a
    // timecode that starts at 25, the next case expects that one alone, without the position
    // added. An origin of 3 moves the start to frame 253, or 00:00:10:03.
    EXPECT_EQ(GetStart({.adjust = startAt250}).start.mTimecode, u"00:00:10:00");
    EXPECT_EQ(GetStart({.startTimecode = 25, .adjust = startAt250}).start.mTimecode, u"00:00:01:00");
    EXPECT_EQ(GetStart({.origin = 3, .duration = 9, .adjust = startAt250}).start.mTimecode, u"00:00:10:03");

    // Without a timecode, the rate of the picture's track counts.
    const auto removeTimecode = [](Metadata& metadata) {
        for (uint32_t i = 0; i < 2; ++i) metadata.Get("TimecodeComponent", i).Remove("StartTimecode");
    };
    const auto [isFound, start] = GetStart({.editRate = {50, 1}, .adjust = [&](Metadata& metadata) {
                                                removeTimecode(metadata);
                                                startAt250(metadata);
                                            }});
    EXPECT_TRUE(isFound);
    // Position 250 at 50 pictures a second is 5 seconds.
    EXPECT_EQ(start.mTimecode, u"00:00:05:00");

    // With neither a timecode nor a later position the search fails, and it empties the text on
    // the way.
    const auto nothing = GetStart({.adjust = removeTimecode});
    EXPECT_FALSE(nothing.isFound);
    EXPECT_EQ(nothing.start.mTimecode, u"");

    // Called with no metadata and a rate of 25/0, the function fails too but leaves the text as it
    // was.
    WideStringPair untouched{u"text", u"", 1, 1};
    EXPECT_FALSE(GetStartTimecode(untouched, nullptr, 25, 0));
    EXPECT_EQ(untouched.mTimecode, u"text");
}

TEST(StartTimecode, TheTapeIsThePackageWithoutEssence) {
    const auto addTapes = [](std::vector<const char16_t*> names) {
        return [names = std::move(names)](Metadata& metadata) {
            // The file's own package gets a name as well, so a search that took the first named
            // source package would answer "File".
            metadata["SourcePackage"].Put("Name", u"File");
            for (const char16_t* name : names)
                metadata["ContentStorage"].Append("Packages", metadata.Add("SourcePackage").Put("Name", name));
        };
    };
    // The empty name and "Signature Source Mob" are passed over, and of the two tapes left the
    // first one counts.
    EXPECT_EQ(GetStart({.adjust = addTapes({u"", u"Signature Source Mob", u"Tape 7", u"Tape 8"})}).start.mTapeName,
              u"Tape 7");
    EXPECT_EQ(GetStart({.adjust = addTapes({u"Signature Source Mob"})}).start.mTapeName, u"");
}

// The default name is recognised in any mix of case and with other words around it. The UID is
// returned even if the name is left out.
TEST(MaterialPackageName, LeavesOutWhatNoUserWrote) {
    for (const auto& [written, name] : {std::pair(u"Interview", u"Interview"), {u"My MATERIAL package 1", u""}}) {
        Metadata metadata;
        const auto& package =
            metadata.Add("MaterialPackage").Put("Name", written).Put("PackageUID", MSDK::Pro::Types::UMID32());
        metadata.Add("Preface").Put("ContentStorage", metadata.Add("ContentStorage").Put("Packages", {&package}));
        const auto loaded = test_support::LoadMetadata(metadata);
        std::u16string found = u"old", uid;
        GetMaterialPackageNameAndUID(MSDK::Pro::Metadata::Structural::findPreface(loaded), found, uid);
        EXPECT_EQ(found, name);
        EXPECT_EQ(uid, MSDK::Pro::Types::UMID32().toString());
    }
}
} // namespace StartTimecodeTest
