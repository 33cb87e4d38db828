/*
 * Tests readers that find edit units by their constant size or distance, without an index being
 * handed to them. Clips from ffmpeg's point of view and clips written here go through
 * ExpectEditUnits, which reads in order and at random. One test reads a clip before its writer has
 * finished it, another reads sound that has partitions of its own. Camera raw files are put
 * together packet by packet, to check which keys and layouts each raw reader accepts.
 */
#include "ReaderTests.h"

#include "Readers/ClipWrappedReaders.h"
#include "Readers/Op1bAudioElementReader.h"
#include "Readers/RawFormatReaders.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

namespace ElementReadersTest {
using namespace Zarquin;
using namespace reader_tests;
using mxf_testing::AccessUnit;
using test_support::TemporaryFolder;

namespace {

// Two tracks that ffmpeg tells apart, and whose edit units have one size.
const std::vector<mxf_testing::SoundTrack> kTwoTracks = {{.channels = 2}, {.channels = 1, .bits = 24}};

// Fills picture i with the value i + 1, so a picture from the wrong place shows even where the
// sizes agree. MakePictures(9, 3000, 3512) gives one picture of 3512 bytes and eight of 3000.
std::vector<AccessUnit> MakePictures(size_t count, size_t size, size_t firstSize) {
    std::vector<AccessUnit> pictures;
    for (size_t i = 0; i < count; ++i) pictures.emplace_back(Bytes(i ? size : firstSize, static_cast<uint8_t>(i + 1)));
    return pictures;
}

} // namespace

TEST(ElementReaders, EditUnitsOfOneSizeNeedNoIndex) {
    for (const char* clip : {"avci100.mxf", "dnxhd.mxf", "dnxhr-hq.mxf", "imx50.mxf"}) {
        SCOPED_TRACE(clip);
        const std::string path = test_support::Clip(clip);
        CustomClipWrappedVideoElementReader video(Open(path));
        ExpectEditUnits(video, PacketsOf(path, 0));
        if (std::string_view(clip) == "imx50.mxf") continue; // ffmpeg unpacks its AES3 sound
        CustomClipWrappedAudioElementReader audio(Open(path));
        ExpectEditUnits(audio, PacketsOf(path, 1));
        audio.SetTrack(1);
        // ExpectEditUnits leaves the reader at some place of its random order. Going back to the
        // start makes sure that the missing track is the reason for the empty result.
        audio.seek(0);
        EXPECT_TRUE(Next(audio).empty()) << "there is one track";
    }
}

TEST(ElementReaders, EditUnitsAreFoundWhileTheFileIsWritten) {
    struct Case {
        const char* what;
        size_t firstPicture;
        mxf_testing::ClipOptions options;
    };
    Case cases[] = {
        {"plain", 3000, {}},
        {"parameter sets before the first picture", 3512, {}},
        {"system items", 3512, {.systemItem = true}},
        {"in the header partition", 3000, {.essenceInHeaderPartition = true}},
        {"aligned", 3000, {.file = {.kagSize = 512}}},
    };
    const TemporaryFolder folder;
    for (Case& test : cases) {
        SCOPED_TRACE(test.what);
        const std::string path = folder / test.what;
        const std::vector<AccessUnit> pictures = MakePictures(9, 3000, test.firstPicture);
        // Without an index the readers have only the essence itself to work from.
        test.options.index = mxf_testing::IndexPlace::none;
        mxf_testing::OP1aWriter clip(path, kTwoTracks, test.options);
        clip.Append(pictures);

        std::vector<Bytes> expected;
        for (const AccessUnit& picture : pictures) expected.push_back(picture.bytes);
        // Nothing has closed the clip yet, so all nine pictures must be found in a file that still
        // lacks its end.
        CustomClipWrappedVideoElementReader video(Open(path));
        ExpectEditUnits(video, expected);
        // Made before Finish and read after it: the reader must bear that the file is completed
        // under it.
        CustomClipWrappedAudioElementReader audio(Open(path));
        clip.Finish(); // ffmpeg wants to know the end
        // Track 1 comes first, so the reader cannot get by with the track it starts on. Stream 0
        // of ffmpeg is the picture, so track 1 is stream 2.
        for (uint32_t track : {1, 0}) {
            audio.SetTrack(track);
            ExpectEditUnits(audio, PacketsOf(path, 1 + track));
        }
    }
}

TEST(ElementReaders, SoundOfPartitionsOfItsOwn) {
    const TemporaryFolder folder;
    const std::string path = folder / "op1b.mxf";
    mxf_testing::WriteOP1b(path, MakePictures(7, 1000, 1000), kTwoTracks);
    // One number is enough for both sound tracks; SetTrack chooses between them. Track 2 does not
    // exist and gives nothing.
    constexpr uint32_t kFirstSoundBody = 2;
    CustomOp1bAudioElementReader reader(Open(path), kFirstSoundBody);
    for (uint32_t track : {1, 0}) {
        reader.SetTrack(track);
        ExpectEditUnits(reader, PacketsOf(path, 1 + track));
    }
    reader.SetTrack(2);
    EXPECT_TRUE(Next(reader).empty());
}

TEST(ElementReaders, CameraRawFramesLieAtAConstantDistance) {
    using namespace mxf_testing;
    constexpr KLV::Key kArri("06.0e.2b.34.01.02.01.0d.0f.01.03.01.01.01.07.09");
    constexpr KLV::Key kArriPicture("06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.05.00");
    constexpr KLV::Key kSony("06.0e.2b.34.01.02.01.06.0e.06.0d.03.19.01.45.00");
    constexpr KLV::Key kOther("06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.02.01");
    constexpr uint32_t kDistance = 1000;

    struct Case {
        const char* what;
        KLV::Key key;
        bool startsEmpty; ///< a partition without essence comes first
        // Which reader must give the five frames. The other one must give none, not even a wrong
        // packet.
        bool isArri, isSony;
    };
    // Behind an empty partition the Arri frames are still expected, but the Sony frames are not.
    // In the last case the frames carry the same key as the packet in front of them, and neither
    // reader takes them.
    const Case cases[] = {
        {"arri", kArri, false, true, false},        {"arri picture", kArriPicture, false, true, false},
        {"arri, later", kArri, true, true, false},  {"sony", kSony, false, false, true},
        {"sony, later", kSony, true, false, false}, {"neither", kOther, false, false, false},
    };
    const TemporaryFolder folder;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        MxfFile file(folder / test.what);
        file.StartPartition({.kind = PartitionKind::header});
        if (test.startsEmpty) file.StartPartition({.bodySID = 1});
        file.StartPartition({.bodySID = 1});
        // Stands before the first frame, so a reader has to look for its key and cannot take the
        // first packet it meets.
        file.Write(Packet(kOther, Bytes(77)));
        std::vector<Bytes> frames;
        for (uint8_t i = 1; i < 6; ++i) {
            frames.push_back(Bytes(500, i));
            const Bytes packet = Packet(test.key, frames.back());
            // Fill makes up the rest, so each frame starts exactly 1000 bytes behind the one
            // before it, although its value has only 500 bytes.
            file.Write(packet + Fill(kDistance - packet.size()));
        }
        file.Finish();
        ArriRawReader arri(Open(folder / test.what), kDistance);
        SonyRAWReader sony(Open(folder / test.what), kDistance);
        ExpectEditUnits(arri, test.isArri ? frames : std::vector<Bytes>());
        ExpectEditUnits(sony, test.isSony ? frames : std::vector<Bytes>());
    }

    // A distance of 0 is none: only the first frame can be found.
    ArriRawReader unknown(Open(folder / "arri"), 0);
    // The file was written by the case named "arri" above, so renaming that case would take the
    // file away from this check.
    EXPECT_FALSE(Next(unknown).empty());
    EXPECT_TRUE(Next(unknown).empty());
}
} // namespace ElementReadersTest
