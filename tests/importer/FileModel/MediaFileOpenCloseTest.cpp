/*
 * Tests what a MediaFileDescriptor learns when it opens a file, what it keeps after closing, and
 * what it can tell without being opened. OpenFile provides the reader, the partition metadata and
 * the preface; CloseFile gives up the reader and the file handles while the preface stays. The
 * place of a sample is worked out from a TrackAudioInfo alone, and the identifiers are asked of
 * descriptors that were never opened. Tests that change a file work in a temporary folder of their
 * own.
 */
#include "FileModel/MediaFileDescriptor.h"

#include "FileModel/CustomReader.h"
#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "mxf/GenericContainer.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/Ffprobe.h"
#include "support/OpenHandles.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Guid.h"

#include <gtest/gtest.h>

#include <fstream>

namespace MediaFileOpenCloseTest {
using namespace Zarquin;
using test_support::CountOpenHandles;
using namespace MSDK::Pro::GenericContainer;

namespace {

std::shared_ptr<MediaFileDescriptor> MakeFile(const std::string& path, int64_t start = 0) {
    return std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(path), start);
}

} // namespace

TEST(MediaFileOpenClose, EveryWrappingOpensClosesAndOpensAgain) {
    struct Case {
        const char* clip;
        EssenceContainerInfo container;
        // Where edit units vary in size, mEditUnitByteCount is 0.
        bool hasConstantSize;
    };
    const Case cases[] = {
        {"mpeg2-ntsc.mxf", {mpegVideo, frameWrapped}, false},
        {"h264-long.mxf", {avcByteStream, frameWrapped}, false},
        {"avci100.mxf", {avcByteStream, frameWrapped}, true},
        {"dnxhd.mxf", {vc3, frameWrapped}, true},
        {"prores.mxf", {proRes, frameWrapped}, false},
        {"imx50.mxf", {d10, frameWrapped}, true},
        {"dv25.mxf", {dv, frameWrapped}, true},
        {"jpeg2000.mxf", {jpeg2000, frameWrapped}, false},
        {"opatom-audio.mxf", {bwf, frameWrapped}, false},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.clip);
        const std::string path = test_support::Clip(test.clip);
        const auto file = MakeFile(path);
        // Another start within the clip must not keep the two from sharing their metadata.
        const auto other = MakeFile(path, 100);
        EXPECT_FALSE(file->IsOpen());
        ASSERT_TRUE(file->OpenFile(false));
        ASSERT_TRUE(other->OpenFile(true));
        EXPECT_EQ(file->GetPartitionMetadata(), other->GetPartitionMetadata()) << "known once for the process";
        EXPECT_NE(file->GetReader(), other->GetReader());

        for (int round = 0; round < 2; ++round) {
            // In the first round the file is already open, and opening it again has to succeed. In
            // the second it has been closed before.
            EXPECT_TRUE(file->OpenFile(false));
            EXPECT_EQ(file->GetEssenceContainerType(), test.container.kind);
            EXPECT_EQ(file->GetEssenceContainerMapping(), test.container.mapping);
            EXPECT_EQ(file->mEditUnitByteCount != 0, test.hasConstantSize);
            EXPECT_TRUE(file->HasFooter());
            EXPECT_FALSE(file->IsGrowing());
            ASSERT_TRUE(file->GetPreface());
            EXPECT_TRUE(file->GetFirstLinkedPackage()->packageUID());

            const auto preface = file->GetPreface();
            EXPECT_TRUE(file->CloseFile());
            EXPECT_FALSE(file->IsOpen());
            EXPECT_EQ(file->GetReader(), nullptr);
            EXPECT_EQ(file->GetPreface(), preface) << "what was learnt stays";
        }
    }
}

TEST(MediaFileOpenClose, ConstantEditUnitsTellTheDuration) {
    for (const char* clip : {"dnxhd.mxf", "avci100.mxf", "imx50.mxf", "dv100.mxf"}) {
        const auto file = MakeFile(test_support::Clip(clip));
        ASSERT_TRUE(file->OpenFile(false));
        int64_t duration = 0;
        EXPECT_EQ(file->GetDuration(duration), 0);
        const auto probed = test_support::Ffprobe(test_support::Clip(clip));
        // ffprobe gives duration_ts in units of the stream's time base, which for these clips is
        // one edit unit, so the numbers compare directly.
        EXPECT_EQ(duration, probed["streams"][0]["duration_ts"]) << clip;
    }
}

TEST(MediaFileOpenClose, HandlesGoBackToTheSystem) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    // A copy under a path of its own, so that the handles counted are only those of this
    // descriptor.
    std::filesystem::copy(test_support::Clip("dnxhd.mxf"), path);
    const auto file = MakeFile(path);
    ASSERT_TRUE(file->OpenFile(false));
    const size_t opened = CountOpenHandles(path);
    // The descriptor counts as open without these handles, and its reader takes a new one when it
    // next has to read.
    file->ReleaseFileHandles();
    EXPECT_LT(CountOpenHandles(path), opened);
    EXPECT_TRUE(file->IsOpen());
    EXPECT_TRUE(file->GetReader()->footerPartition()) << "reading takes a new one";
    file->CloseFile();
    EXPECT_EQ(CountOpenHandles(path), 0u);
}

TEST(MediaFileOpenClose, FilesThatAreNoMxf) {
    const test_support::TemporaryFolder folder;
    EXPECT_FALSE(MakeFile(folder / "missing.mxf")->OpenFile(false));

    std::ofstream(folder / "empty.mxf");
    EXPECT_FALSE(MakeFile(folder / "empty.mxf")->OpenFile(false));

    std::ofstream(folder / "text.mxf") << std::string(100000, 'x');
    const auto text = MakeFile(folder / "text.mxf");
    // The result is left unchecked. What matters is that there are no metadata and no picture
    // track, and that the duration is refused with 5 and set to -1.
    text->OpenFile(false);
    EXPECT_EQ(text->GetPartitionMetadata(), nullptr);
    EXPECT_EQ(text->GetPictureTrack(), nullptr);
    int64_t duration = 0;
    EXPECT_EQ(text->GetDuration(duration), 5);
    EXPECT_EQ(duration, -1);
}

TEST(MediaFileOpenClose, OneLabelOfManyDecidesTheContainer) {
    const mxf_testing::UniversalLabel anc("06.0e.2b.34.04.01.01.09.0d.01.03.01.02.0e.00.00");
    const mxf_testing::UniversalLabel sound("06.0e.2b.34.04.01.01.01.0d.01.03.01.02.06.01.00");
    const mxf_testing::UniversalLabel aLaw("06.0e.2b.34.04.01.01.03.0d.01.03.01.02.0a.01.00");
    const mxf_testing::UniversalLabel picture = mxf_testing::container::kVC3Frames;
    // The label of a picture wins wherever it stands in the list and gives 19. Sound gives 7 and
    // wins over ancillary data, which gives 16 only when alone. Without a label the kind is 0.
    const std::pair<std::vector<mxf_testing::UniversalLabel>, int32_t> cases[] = {
        {{anc}, 16},        {{anc, sound}, 7},          {{sound, picture, sound}, 19},
        {{sound, aLaw}, 7}, {{aLaw, anc, picture}, 19}, {{}, 0},
    };
    const test_support::TemporaryFolder folder;
    int number = 0;
    for (const auto& [labels, kind] : cases) {
        const std::string path = folder / (std::to_string(number++) + ".mxf");
        // The file has a preface but neither tracks nor essence, so nothing except the labels can
        // decide.
        mxf_testing::Metadata metadata;
        metadata.Add("Preface").Put("EssenceContainers", labels);
        mxf_testing::MxfFile writer(path);
        writer.StartPartition({.kind = mxf_testing::PartitionKind::header});
        writer.WriteMetadata(metadata);
        writer.StartPartition({.kind = mxf_testing::PartitionKind::footer});
        writer.Finish();
        const auto file = MakeFile(path);
        EXPECT_TRUE(file->OpenFile(false));
        EXPECT_EQ(file->GetEssenceContainerType(), kind);
    }
}

TEST(MediaFileDescriptor, SamplesLieInEditUnits) {
    struct Case {
        const char* name;
        std::vector<uint32_t> cadence;
        uint64_t op1bSamples;
        int64_t samplesPerEditUnit;
        int64_t sample;
        uint64_t editUnit, offset;
        uint32_t sampleRate = 48000;
        MSDK::Pro::Types::Rational editRate{25, 1};
        uint32_t rounding = 0;
    };
    // Running sums of the samples in five edit units of 1602, 1601, 1602, 1601 and 1602. The
    // pattern starts again after 8008 samples, so sample 8009 is number 1 of edit unit 5.
    const std::vector<uint32_t> ntsc = {0, 1602, 3203, 4805, 6406, 8008};
    // A cadence goes first, then the OP1b length: sample 2500 at 1000 per unit is unit 2, offset
    // 500, although 1920 is given too. With 1 or 0 samples per unit everything lies in unit 0. At
    // 44.1 kHz and 24 units a second a unit has 1837.5 samples, so unit 1 starts at (44100 + 12) /
    // 24 = 1838 with a rounding of 12, and at 1837 without. At 30000/1001, a hundred units are
    // exactly 147147 samples.
    const Case cases[] = {
        {"cadence, first unit", ntsc, 0, 1601, 1601, 0, 1601},
        {"cadence, second unit", ntsc, 0, 1601, 1602, 1, 0},
        {"cadence, last unit", ntsc, 0, 1601, 8007, 4, 1601},
        {"cadence, again", ntsc, 0, 1601, 8009, 5, 1},
        {"cadence of nothing", {0, 0, 0, 0, 0, 0}, 0, 1601, 5000, 0, 0},
        {"constant", {}, 0, 1920, 3841, 2, 1},
        {"OP1b", {}, 1000, 1920, 2500, 2, 500},
        {"whole clip", {}, 0, 1, 123456, 0, 123456},
        {"no length", {}, 0, 0, 77, 0, 77},
        {"44.1 kHz at 24, upwards", {}, 0, 1837, 1838, 1, 0, 44100, {24, 1}, 12},
        {"44.1 kHz at 24, downwards", {}, 0, 1837, 1836, 0, 1836, 44100, {24, 1}},
        {"44.1 kHz at 24, after a century", {}, 0, 1837, 3675'000'000'000 - 1, 1'999'999'999, 1837, 44100, {24, 1}},
        {"44.1 kHz at 29.97, 147147 samples in 100", {}, 0, 1471, 147147, 100, 0, 44100, {30000, 1001}, 15000},
    };
    for (const Case& test : cases) {
        TrackAudioInfo audio;
        audio.mCadence = test.cadence;
        audio.mOp1bSamplesPerEditUnit = test.op1bSamples;
        audio.mSamplesPerEditUnit = test.samplesPerEditUnit;
        audio.mSampleRate = test.sampleRate;
        audio.mEditRateNum = test.editRate.numerator();
        audio.mEditRateDen = test.editRate.denominator();
        audio.mRounding = test.rounding;
        // No such file is needed, as the calculation uses only the audio info.
        const auto file = MakeFile("/none");
        file->SetTrackAudioInfo(audio);
        // Starts at 99 so that an output left unwritten shows, even where 0 is expected.
        uint64_t editUnit = 99, offset = 99;
        file->GetEditUnitForSample(test.sample, editUnit, offset);
        EXPECT_EQ(editUnit, test.editUnit) << test.name;
        EXPECT_EQ(offset, test.offset) << test.name;
    }
}

TEST(MediaFileDescriptor, TheGuidChangesWithTheFile) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    std::ofstream(path) << "x";
    const auto guid = MakeFile(path)->GetFileGUID();
    // The start within the clip does not count for the identifier, but the duration and the time
    // of the last change do, as the next steps show.
    EXPECT_EQ(MakeFile(path, 5)->GetFileGUID(), guid);

    const auto longer = MakeFile(path);
    VideoFormatInfo format;
    format.mDuration = 7;
    longer->SetVideoFormatInfo(format);
    EXPECT_NE(longer->GetFileGUID(), guid);

    // Moves the time by a whole second instead of writing again, so the result does not depend on
    // the clock or on how finely the file system keeps time.
    std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) + std::chrono::seconds(1));
    EXPECT_NE(MakeFile(path)->GetFileGUID(), guid);
}

TEST(MediaFileDescriptor, TheHostNamesPathAndContent) {
    RegisterSuiteProvider(host::GetBasicSuite());
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    std::ofstream(path) << "x";
    // Room for the 36 characters of a GUID as text and the terminating zero.
    char a[37], b[37], sameA[37], otherB[37];
    const auto file = MakeFile(path);
    ASSERT_TRUE(file->GetMediaAcceleratorRecords(a, b));
    std::ofstream(path) << "xy";
    EXPECT_TRUE(MakeFile(path)->GetMediaAcceleratorRecords(sameA, otherB));
    // The first identifier stays with the path, while the second changes with the content.
    EXPECT_STREQ(a, sameA);
    EXPECT_STRNE(b, otherB);
}
} // namespace MediaFileOpenCloseTest
