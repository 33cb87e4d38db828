/*
 * Checks which element reader MediaFileDescriptor picks for a file and that the different readers
 * deliver the same data. The first test varies company, codec, index, debug settings and whether
 * the file was finished, then names the class it gets through GetKind. The second reads pictures
 * and sound by four roads from files whose first picture is longer than the rest. The last covers
 * files without sound and descriptors that were not opened. Format, sound and index table have to
 * be set before a reader is asked for, since the choice depends on them.
 */
#include "FileModel/MediaFileDescriptor.h"

#include "Codecs/FourCharacterCodes.h"
#include "FileModel/OperationalPatterns.h"
#include "HSX/File.h"
#include "Readers/ClipWrappedReaders.h"
#include "Readers/CustomAsyncReader.h"
#include "Readers/IndexBasedReaders.h"
#include "Readers/Op1bAudioElementReader.h"
#include "Readers/RawFormatReaders.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

namespace MediaFileElementReadersTest {
using namespace Zarquin;
using MSDK::Pro::MXFIO::ElementReader;

namespace {

template <class Reader>
bool Is(const ElementReader* reader) {
    // The cast yields null for a null pointer and also accepts classes derived from Reader, so a
    // derived reader has to be asked for before its base.
    return dynamic_cast<const Reader*>(reader);
}

/// Which of the importer's own readers it is; the library's reader is "plain".
std::string GetKind(const ElementReader* reader) {
    if (!reader) return "none";
    if (Is<AvidXDCAMReader>(reader)) return "Avid XDCAM";
    if (Is<SonyRAWReader>(reader)) return "Sony RAW";
    if (Is<ArriRawReader>(reader)) return "ARRIRAW";
    if (Is<CustomIndexBasedElementReader>(reader)) return "index";
    if (Is<CustomClipWrappedElementReader>(reader)) return "measured";
    if (Is<CustomAsyncReader>(reader)) return "asynchronous";
    if (Is<CustomOp1bAudioElementReader>(reader)) return "OP1b";
    // Whatever isn't listed above ends here too, so a new reader class counts as "plain" until it
    // gets a line of its own.
    return "plain";
}

} // namespace

TEST(MediaFileElementReaders, FitTheFile) {
    using namespace mxf_testing;
    struct Case {
        const char* video;
        const char* audio;
        const char16_t* company;
        uint32_t codec;
        bool isFinished, hasIndex;
        const char* setting;
        uint64_t op1bSamples = 0;
        IndexPlace index = IndexPlace::header; ///< which tells a constant size
    };
    constexpr const char *kAsync = "Zarquin.EnableAsyncVideoReader", *kAsyncSound = "Zarquin.EnableAsyncAudioReader";
    // A finished file gets the plain reader even with an index table; an unfinished one gets
    // "index" with the table and "measured" without. The asynchronous settings act on picture and
    // sound separately, and have no effect when the index only follows the essence. A camera or
    // maker's reader goes before these: the Marquis file is unfinished, has a table and the
    // asynchronous setting, yet its picture reader is "Avid XDCAM" while its sound uses "index".
    // The codec "sraw" alone isn't enough, as the company must fit as well.
    const Case cases[] = {
        {"plain", "plain", u"Any", "avc "_codec, true, false, nullptr},
        {"plain", "plain", u"Any", "avc "_codec, true, true, nullptr},
        {"measured", "measured", u"Any", "avc "_codec, false, false, nullptr},
        {"index", "index", u"Any", "avc "_codec, false, true, nullptr},
        {"asynchronous", "plain", u"Any", "avc "_codec, true, false, kAsync},
        {"plain", "asynchronous", u"Any", "avc "_codec, true, false, kAsyncSound},
        {"plain", "plain", u"Any", "avc "_codec, true, false, kAsync, 0, IndexPlace::following},
        {"plain", "plain", u"Any", "avc "_codec, true, false, kAsyncSound, 0, IndexPlace::following},
        {"plain", "OP1b", u"Any", "avc "_codec, true, false, nullptr, 1920},
        {"Avid XDCAM", "plain", u"AVID Inc.", "mpg2"_codec, true, true, nullptr},
        {"Avid XDCAM", "index", u"Marquis", "mpg2"_codec, false, true, kAsync},
        {"Sony RAW", "plain", u"SONY", "sraw"_codec, true, false, nullptr},
        {"plain", "plain", u"Any", "sraw"_codec, true, false, nullptr},
        {"ARRIRAW", "plain", u"ARRI Cine", "arri"_codec, true, false, nullptr},
    };
    const test_support::TemporaryFolder folder;
    int number = 0;
    for (const Case& test : cases) {
        SCOPED_TRACE(number);
        const std::string path = folder / (std::to_string(number++) + ".mxf");
        OP1aWriter writer(path, {{}}, {.company = test.company, .index = test.index});
        writer.Append(std::vector<AccessUnit>(5, Bytes(2000)));
        // Without this call the file stays as a recording still in progress would leave it.
        if (test.isFinished) writer.Finish();

        MediaFileDescriptor file(HSX::FromSystemPath(path), 0);
        ASSERT_TRUE(file.OpenFile(false));
        VideoFormatInfo format;
        // The codec is set by hand because the pictures are mere filler, with no stream to
        // recognise it from.
        format.mCodec = test.codec;
        format.mOPKind = kOpAtom;
        file.SetVideoFormatInfo(format);
        TrackAudioInfo audio;
        audio.mTracks = {{.mNumChannels = 1}};
        audio.mEditRateNum = 25;
        audio.mOp1bSamplesPerEditUnit = test.op1bSamples;
        file.SetTrackAudioInfo(audio);
        if (test.hasIndex) file.InitializeIndexTable(1, false);

        auto& settings = zelcore::debug::DebugDatabase::Instance();
        // The setting is made after the file is open and before the first request for a reader,
        // which is when it counts. It must be removed again, or the following cases would see it.
        if (test.setting) settings.SetEntry(test.setting, "true");
        const ElementReader* video = file.GetVideoElementReader();
        EXPECT_EQ(GetKind(video), test.video);
        // A second request must return the same object, not build another reader.
        EXPECT_EQ(file.GetVideoElementReader(), video);
        EXPECT_EQ(GetKind(file.GetAudioElementReader(0)), test.audio);
        if (test.setting) settings.RemoveEntry(test.setting);
    }
}

TEST(MediaFileElementReaders, AgreeWhereTheFirstPictureIsLonger) {
    using namespace mxf_testing;
    // Recorders write the parameter sets once, and leave them out of the size that the index gives, or not.
    std::vector<AccessUnit> pictures{Bytes(5512, 1)};
    for (uint8_t i = 2; i < 10; ++i) pictures.emplace_back(Bytes(5000, i));
    const struct {
        const char* name;
        bool firstUnitHasSegment, hasSound, isInOnePartition;
    } shapes[] = {{"one segment", false, true, true},         {"one segment, mute", false, false, true},
                  {"two segments", true, true, true},         {"two segments, mute", true, false, true},
                  {"one segment, parts", false, true, false}, {"two segments, parts", true, true, false}};
    const struct {
        const char* reader;
        bool isFinished, hasIndex;
    } roads[] = {
        {"plain", true, false}, {"asynchronous", true, false}, {"measured", false, false}, {"index", false, true}};
    const test_support::TemporaryFolder folder;
    for (const auto& shape : shapes)
        for (const auto& road : roads) {
            SCOPED_TRACE(std::string(shape.name) + ", " + road.reader);
            if (!shape.isInOnePartition && road.reader == std::string("asynchronous")) continue;
            const std::string path = folder / (shape.name + std::string(road.reader));
            // With 0 edit units per partition the essence isn't split; with 1 each edit unit gets
            // a partition to itself, so offsets can't be had by multiplying a constant size.
            OP1aWriter writer(path, shape.hasSound ? std::vector<SoundTrack>{{}, {}} : std::vector<SoundTrack>(),
                              {.systemItem = true,
                               .index = IndexPlace::header,
                               .firstUnitHasSegment = shape.firstUnitHasSegment,
                               .editUnitsPerPartition = shape.isInOnePartition ? 0u : 1u});
            writer.Append(pictures);
            if (road.isFinished) writer.Finish();

            MediaFileDescriptor file(HSX::FromSystemPath(path), 0);
            ASSERT_TRUE(file.OpenFile(false));
            VideoFormatInfo format;
            format.mCodec = "avci"_codec;
            file.SetVideoFormatInfo(format);
            TrackAudioInfo sound;
            sound.mTracks = {{.mNumChannels = 1}, {.mTrackIndex = 1, .mNumChannels = 1}};
            sound.mEditRateNum = 25;
            file.SetTrackAudioInfo(sound);
            // This road reads an unfinished file, so monitoring starts before the index table is
            // set up.
            if (road.hasIndex) {
                file.BeginGrowingFileMonitoring();
                file.InitializeIndexTable(1, false);
            }
            const bool isAsync = road.reader == std::string("asynchronous");
            auto& settings = zelcore::debug::DebugDatabase::Instance();
            if (isAsync) settings.SetEntry("Zarquin.EnableAsyncVideoReader", "true");
            EXPECT_EQ(GetKind(file.GetVideoElementReader()), road.reader);
            settings.RemoveEntry("Zarquin.EnableAsyncVideoReader");

            // The order mixes jumps back and forth with steps to the next picture, and asks for
            // the longer first one only after later ones, so a reader can't rely on having passed
            // it.
            for (const size_t i : {8, 7, 0, 1, 4, 2, 3}) {
                uint64_t size = 0, offset = 0;
                ASSERT_EQ(file.GetFrameInfo(i, size, offset), host::kNoError) << i;
                Bytes bytes(size);
                ASSERT_EQ(file.RawMediaRead(bytes.data(), size, offset), host::kNoError);
                // The comparison includes the length, so a size of 5000 for the first picture
                // fails.
                EXPECT_TRUE(bytes == pictures[i].bytes) << i;
            }
            for (uint32_t track = 0; shape.hasSound && track < 2; ++track)
                for (const uint64_t i : {8, 0, 1, 5}) {
                    ElementReader* const reader = file.GetAudioElementReader(track);
                    // A reader of this class has to be told the track before it seeks; the others
                    // are already bound to the one asked for.
                    if (auto* all = dynamic_cast<CustomAudioElementReader*>(reader)) all->SetTrack(track);
                    ASSERT_TRUE(reader && reader->seekEditUnit(i));
                    MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit unit;
                    reader->nextEditUnit(0, unit);
                    ASSERT_TRUE(unit.packet) << i;
                    const Bytes sample = MSDK::Pro::DataIO::readBytes(unit.packet->value(), 2);
                    // At 25 edit units a second and 48 kHz, each unit holds 1920 samples, and the
                    // written samples count upwards. Unit 5 thus starts with 9600 and unit 8 with
                    // 15360, stored low byte first. Both tracks carry the same count.
                    EXPECT_EQ(sample[0] | sample[1] << 8, (i * 1920) % 65536) << i;
                }
        }
}

TEST(MediaFileElementReaders, SoundTracksHaveReadersOfTheirOwn) {
    // SetTrackAudioInfo isn't called here, so a sound reader is refused although the file is open.
    const auto file =
        std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(test_support::Clip("opatom-video.mxf")), 0);
    ASSERT_TRUE(file->OpenFile(false));
    EXPECT_EQ(file->GetAudioElementReader(0), nullptr) << "no sound is described";
    EXPECT_TRUE(file->GetEssenceReader());
    EXPECT_EQ(file->GetEssenceReader(), file->GetEssenceReader());
    EXPECT_EQ(file->GetContentStorageReader(1), nullptr);

    // Nothing is opened here, so each getter must return null instead of reaching for a file.
    MediaFileDescriptor closed(u"/none", 0);
    EXPECT_EQ(closed.GetVideoElementReader(), nullptr);
    EXPECT_EQ(closed.GetAudioElementReader(0), nullptr);
    EXPECT_EQ(closed.GetEssenceReader(), nullptr);
}
} // namespace MediaFileElementReadersTest
