/*
 * Writes clips in many layouts, opens them through the hosted importer and compares what the host
 * receives with the footage they were made from. Most tests cut pictures from a Footage, change
 * the options, the metadata or the bytes, write the file and then check duration, pictures, sound
 * and captions. The test sound is a running count of samples and each caption carries the number
 * of its edit unit, so a shift of even one place shows up. Expected frames are numbered by their
 * place in the footage, which is why the helpers are given the first one that is shown. The
 * importer is declared before the clips that use it and so outlives them.
 */
#include "host/FrameCache.h"
#include "host/HostReports.h"
#include "importer/support/Footage.h"
#include "importer/support/SoundFiles.h"
#include "support/DebugEntry.h"
#include "support/FfmpegSound.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

namespace ClipShapesTest {
// Clips in the shapes that other writers than ffmpeg give them, from the file to what the host gets.

using namespace mxf_testing;
using namespace test_support;

namespace {

// These names become part of the test names, so within a table they must be unique and made of
// letters, digits and underscores.
constexpr auto kNameOfCase = [](const auto& info) { return std::string(info.param.name); };

/// At 29.97: 0, 1602, 3203, 4805, 6406, 8008.
int64_t GetFirstSample(int64_t frame, const Types::Rational& rate) {
    // Rounds to the nearest sample in whole numbers by adding half the divisor. Frame 3 at
    // 30000/1001 gives (288288000 + 30000) / 60000, which is 4805; the exact place is 4804.8.
    return (2 * frame * 48000 * rate.denominator() + rate.numerator()) / (2 * rate.numerator());
}

Bytes MakeCaption(int64_t editUnit) {
    // The third byte is the edit unit's number, which ExpectCaptions reads back. It is cut to
    // eight bits, so clips must stay below 256 edit units for it to be unambiguous.
    return AncValue({{.words = Bytes{0x61, 0x01, static_cast<uint8_t>(editUnit)} + Bytes(20)}});
}

/// Both the scan and the packets of each frame begin at an edit unit and end with the pictures.
void ExpectCaptions(const HostedClip& clip, int64_t first) {
    // Checks captions in two ways: first the scan, which delivers one packet after another by
    // selectors 61 to 63, then the player, which is asked for each frame. The argument first is
    // the number in the caption that belongs to frame 0 of the clip.
    const int64_t frames = clip.information->videoDuration;
    host::CaptionScanRecord scan{};
    ASSERT_EQ(clip.Ask(61, scan), host::kNoError);
    uint8_t bytes[100];
    host::CaptionPacketRecord packet{};
    packet.instance = clip.instance;
    packet.reader = scan.reader;
    packet.buffer = bytes;
    int64_t count = 0;
    // The size is set anew before each call, so whatever a call leaves there doesn't limit the
    // next one. The scan ends with the first result that is not kNoError; the count after it shows
    // whether it ended at the right place.
    for (; packet.size = sizeof(bytes), clip.importer.Call(62, nullptr, &packet) == host::kNoError; ++count) {
        EXPECT_EQ(int64_t{packet.position}, count);
        EXPECT_EQ(bytes[2], first + count);
    }
    EXPECT_EQ(count, frames);
    clip.importer.Call(63, nullptr, &scan);

    // Drops the importer's cached frames, so that the player's answers have to come from the
    // importer.
    host::FrameCache::Instance().PurgeImporter(clip.importerID);
    const HostedPlayer player(clip);
    for (int64_t frame = 0; frame < frames; ++frame) {
        ASSERT_EQ(player.Start(frame, {16, 16, MakePixelFormatName("@ANC")}), host::kNoError);
        const auto record = player.WaitForPicture(frame);
        ASSERT_TRUE(record);
        // Behind the header lies the caption as it was stored. All captions have the same length,
        // so that of number 0 serves for each.
        EXPECT_TRUE(
            std::ranges::equal(MakeCaption(first + frame),
                               std::span(host::GetPicture(record.get()).pixels.get() + sizeof(host::DataFrameHeader),
                                         MakeCaption(0).size())));
    }
}

// ---- What is stored before a clip begins

enum class Wrapping { op1a, constantIndex, withoutFooter, op1b, opAtom };

struct OriginCase {
    const char* name;
    const char* clip;
    // The file holds this many edit units, and those before the origin are not shown: with 28
    // stored and an origin of 7, the clip has 21 frames and begins with picture 7.
    int64_t stored, origin;
    Wrapping wrapping = Wrapping::op1a;
    Types::Rational rate{25, 1};
};
const OriginCase kOriginCases[] = {
    {"MPEG2", "ntsc-non-drop.mxf", 28, 7, Wrapping::op1a, {30000, 1001}},
    {"MPEG2At5994", "ntsc-non-drop.mxf", 28, 3, Wrapping::op1a, {60000, 1001}},
    {"MPEG2Atom", "ntsc-non-drop.mxf", 28, 14, Wrapping::opAtom},
    {"AVC", "h264-closed.h264", 24, 5},
    {"AVCWithoutFooter", "h264-closed.h264", 24, 4, Wrapping::withoutFooter, {30000, 1001}},
    {"AVCInOP1b", "h264-closed.h264", 24, 5, Wrapping::op1b},
    {"ProRes", "prores-narrow.mxf", 3, 1},
    {"JPEG2000", "jpeg2000-narrow.mxf", 3, 2},
    {"DNx", "dnxhr-narrow.mxf", 3, 1, Wrapping::constantIndex},
    {"DNxAtom", "dnxhr-narrow.mxf", 3, 2, Wrapping::opAtom},
    {"ProResAtom", "prores-narrow.mxf", 3, 1, Wrapping::opAtom},
    {"DVAtom", "dv25.mxf", 6, 2, Wrapping::opAtom},
    {"DV", "dv25.mxf", 6, 2, Wrapping::constantIndex},
};
class Origin : public testing::TestWithParam<OriginCase> {};

// Writes the case's pictures with the wrapping it asks for. The options already hold rate, origin
// and timecode. OP1b and OP-Atom return early, before any captions are added, so captions exist in
// the other shapes only.
void Write(const TemporaryFolder& folder, const Footage& footage, const OriginCase& test, ClipOptions options) {
    const std::string path = folder / "clip.mxf";
    const auto pictures = footage.Cut(0, test.stored);
    if (test.wrapping == Wrapping::op1b) {
        options.pictureContainer = container::kAVCCustom;
        return WriteOP1b(path, pictures, {{}}, options);
    }
    if (test.wrapping == Wrapping::opAtom) {
        // The sound is a file of its own and has its origin in samples: 14 frames at 25 are 26880
        // samples. It is written before the picture file, whose metadata takes over its tracks.
        WriteOPAtom(folder / "sound.mxf", CountSamples(0, GetFirstSample(test.stored, test.rate)),
                    {.origin = GetFirstSample(test.origin, test.rate)});
        options.company = u"Avid";
        options.adjust = [&](Metadata& metadata) {
            // Setting adjust replaces the footage's own function, so that one is called first.
            footage.options.adjust(metadata), TakeTracksOf({folder / "sound.mxf"}, metadata);
        };
        return WriteOPAtom(path, pictures, options);
    }
    // One caption for each stored edit unit, including those before the origin. The first caption
    // that is shown therefore has the origin as its number.
    for (int64_t i = 0; i < test.stored; ++i) options.anc.push_back(MakeCaption(i));
    if (test.wrapping == Wrapping::constantIndex) options.index = IndexPlace::header;
    options.duration = test.stored;
    // All pictures fill one partition here, so the additional one below has to open the next. Zero
    // is passed for the other shapes.
    options.editUnitsPerPartition = test.wrapping == Wrapping::withoutFooter ? test.stored : 0;
    options.firstSoundElement = 1;
    OP1aWriter writer(path, {{}}, options);
    writer.Append(pictures);
    // The file without footer is left as it is, never finished, and gets one more picture instead.
    if (test.wrapping != Wrapping::withoutFooter) return writer.Finish();
    writer.Append(footage.Cut(test.stored, 1)); // which brings the index of the others
}

TEST_P(Origin, AllTracksBeginAndEndTogether) {
    const OriginCase& test = GetParam();
    const TemporaryFolder folder;
    // Without a footer one picture behind the stored ones is needed too, so the footage must be
    // longer than test.stored.
    const Footage footage(test.clip, test.wrapping == Wrapping::withoutFooter ? 36 : test.stored);
    ClipOptions options = footage.options;
    options.editRate = test.rate;
    options.origin = test.origin;
    options.startTimecode = 20;
    Write(folder, footage, test, options);

    const HostedImporter importer;
    const DescribedClip clip(importer, folder / "clip.mxf");
    ASSERT_EQ(clip.information->videoDuration, test.stored - test.origin);
    // The start timecode belongs to the first frame that is shown; the origin doesn't move it.
    EXPECT_EQ(clip.GetStartTimecode(), "00:00:00:20");
    footage.ExpectPictures(clip, test.origin);
    const int64_t firstSample = GetFirstSample(test.origin, test.rate);
    // The last argument is the tolerance: one sample while the clip counts as growing, and none
    // otherwise.
    EXPECT_NEAR(clip.information->audioDuration, GetFirstSample(test.stored, test.rate) - firstSample,
                clip.information->isGrowing);
    ExpectCountedSamples(clip, firstSample);
    if (test.wrapping == Wrapping::op1a || test.wrapping == Wrapping::constantIndex) ExpectCaptions(clip, test.origin);
}
INSTANTIATE_TEST_SUITE_P(ClipShapes, Origin, testing::ValuesIn(kOriginCases), kNameOfCase);

TEST(ClipShapes, PicturesThatCannotBeShownTakeTheirSoundAndTimeWithThem) {
    // The file begins with the group at picture 13 of the stream. The first two pictures shown
    // there depend on the group before, which the file lacks, so 13 of the 15 stored frames remain
    // and the first one is picture 15 of the footage.
    constexpr int64_t kSecondGroup = 13, kStored = 15, kLeading = 2;
    const TemporaryFolder folder;
    const Footage footage("ntsc-non-drop.mxf", kSecondGroup + kStored);
    ClipOptions options = footage.options;
    for (int64_t i = 0; i < kStored; ++i) options.anc.push_back(MakeCaption(i));
    WriteOP1a(folder / "clip.mxf", footage.Cut(kSecondGroup, kStored), {{}}, options);

    const HostedImporter importer;
    const DescribedClip clip(importer, folder / "clip.mxf");
    ASSERT_EQ(clip.information->videoDuration, kStored - kLeading);
    EXPECT_EQ(clip.information->audioDuration, (kStored - kLeading) * 1920);
    // Unlike an origin, the dropped pictures do move the timecode. Sound and captions also begin
    // two frames later, at sample 3840 and caption 2.
    EXPECT_EQ(clip.GetStartTimecode(), "00:00:00:02");
    footage.ExpectPictures(clip, kSecondGroup + kLeading);
    ExpectCountedSamples(clip, kLeading * 1920);
    ExpectCaptions(clip, kLeading);
}

TEST(ClipShapes, ACompressedStreamThatEndsInsideAGroupCanBeCopiedWhole) {
    // Each shows a picture that is stored behind the last place that it shows.
    const struct {
        const char* clip;
        // So many edit units are in the index, although the file stores all 30.
        int64_t indexed;
        int64_t end; ///< of the clip, by its metadata
        int64_t origin = 0;
    } cases[] = {{"ntsc-non-drop.mxf", 18, 18},
                 {"ntsc-non-drop.mxf", 28, 17, 7},
                 {"h264-closed.h264", 16, 16},
                 {"h264-closed.h264", 24, 14, 5}};
    const HostedImporter importer;
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << test.clip << ' ' << test.indexed);
        const TemporaryFolder folder;
        const Footage footage(test.clip, 30);
        ClipOptions options = footage.options;
        options.origin = test.origin;
        options.duration = test.end;
        // The writer's own index is switched off. A footer partition made by hand carries an index
        // that covers just the wanted number of edit units.
        options.index = IndexPlace::none;
        OP1aWriter writer(folder / "clip.mxf", {}, options);
        writer.Append(footage.units);
        writer.File().StartPartition({.kind = PartitionKind::footer, .indexSID = 129});
        writer.File().WriteIndex(writer.Index(0, test.indexed));
        writer.File().Finish();

        const DescribedClip clip(importer, folder / "clip.mxf");
        // Fewer frames are shown than are indexed, even where indexed and end are equal, as with
        // 18 and 18. Otherwise the loop below would not go past the clip's end.
        ASSERT_LT(clip.information->videoDuration + test.origin, test.indexed);
        host::FrameFormat format = clip.GetOwnFormat();
        format.pixelFormat = MakePixelFormatName("_raw");
        const HostedPlayer player(clip);
        // Raw frames are counted in stored order from the beginning of the file. The loop includes
        // those before the origin and those behind the last shown frame, and frame i must have
        // exactly the bytes of unit i, whether it is asked for directly or through the player.
        for (int64_t i = 0; i < test.indexed; ++i) {
            EXPECT_EQ(player.Start(i, format), host::kNoError);
            for (const auto& frame : {clip.GetPicture(i, format), player.WaitForPicture(i)}) {
                ASSERT_TRUE(frame) << i;
                const host::Picture& bytes = host::GetPicture(frame.get());
                EXPECT_TRUE(std::ranges::equal(std::span(bytes.pixels.get(), bytes.byteSize), footage.units[i].bytes))
                    << i;
            }
        }
    }
}

// ---- Key frames and their groups

TEST(ClipShapes, KeyFramesLookLikeTheOtherPicturesOfTheirGroup) {
    using namespace zelmediatypes::PixelAttribute;
    const struct {
        const char* clip;
        // The full set of the three attributes compared below, so a missing bit counts as much as
        // a given one: kRec601 alone also says that kVideoRange must be absent.
        uint32_t meaning;
        int hiddenRows = 0;
    } cases[] = {{"h264-full-range.h264", kRec601},           {"h264-rec709.h264", kVideoRange},
                 {"h264-rec601.h264", kVideoRange | kRec601}, {"h264-rec2020.h264", kVideoRange | kRec2020},
                 {"hevc-rec709.hevc", kVideoRange},           {"mpeg2-608.m2v", kVideoRange, 32},
                 {"mpeg2-512.m2v", kVideoRange | kRec601, 26}};
    const HostedImporter importer;
    for (const auto& test : cases) {
        SCOPED_TRACE(test.clip);
        const TemporaryFolder folder;
        Footage footage(test.clip, 10);
        // The metadata states fewer rows than the stream holds. The importer has to leave out the
        // hidden ones, and ExpectPicture is told their number.
        footage.options.height -= test.hiddenRows;
        WriteOP1a(folder / "clip.mxf", footage.units, {}, footage.options);
        const DescribedClip clip(importer, folder / "clip.mxf");
        const HostedPlayer player(clip);
        host::FrameFormat format = clip.GetOwnFormat();
        format.pixelFormat = MakePixelFormatName("bgra");
        // Frame 0 is the key frame and frame 1 another picture of its group; both must match the
        // footage and have the same attributes.
        for (const int64_t frame : {0, 1}) {
            ASSERT_EQ(player.Start(frame, format), host::kNoError);
            const auto picture = player.WaitForPicture(frame);
            // A fatal failure inside the helper leaves just the helper. This macro ends the test
            // as well, before the picture is read below.
            ASSERT_NO_FATAL_FAILURE(footage.ExpectPicture(picture, frame, test.hiddenRows));
            // The attributes are in the upper 32 bits of the pixel format. The mask removes those
            // that this test doesn't look at.
            const auto attributes = static_cast<uint32_t>(host::GetPicture(picture.get()).pixelFormat >> 32);
            EXPECT_EQ(attributes & (kVideoRange | kRec601 | kRec2020), test.meaning) << frame;
        }
    }
}

// ---- Streams that tell their parameters only once

/// Whether a unit of the stream holds them.
bool HoldsParameters(std::string_view clip, const uint8_t* unit) {
    // The unit begins right behind its start code. In H.264 the low five bits are the type, and 7
    // and 8 are the sequence and picture parameter sets; in HEVC the types 32 to 34 sit one bit
    // higher. For MPEG-2 it is the sequence header or an extension whose number is below 8; the
    // picture coding extension has 8 and must stay, as a picture can't be decoded without it.
    constexpr uint8_t kSequence = 0xB3, kExtension = 0xB5, kPictureExtension = 8;
    if (clip.starts_with("h264")) return (unit[0] & 0x1F) == 7 || (unit[0] & 0x1F) == 8;
    if (clip.starts_with("hevc")) return unit[0] >> 1 >= 32 && unit[0] >> 1 <= 34;
    return unit[0] == kSequence || (unit[0] == kExtension && unit[1] >> 4 < kPictureExtension);
}

/// Only the first picture keeps them, except for units that begin with this byte.
void RemoveParameters(const std::string& clip, std::vector<AccessUnit>& pictures, int repeated = -1) {
    constexpr Bytes::value_type kStartCode[] = {0, 0, 1};
    // The first picture is skipped, so the list must not be empty.
    for (AccessUnit& picture : std::span(pictures).subspan(1)) {
        Bytes rest;
        // Each round takes one unit together with its start code. The search begins three bytes
        // on, so as not to find the unit's own code again. If the next code has four bytes, its
        // first zero ends up at the end of the current range and the next round sees a code of
        // three bytes.
        for (auto at = picture.bytes.begin(), end = at; at != picture.bytes.end(); at = end) {
            end = std::search(at + 3, picture.bytes.end(), std::begin(kStartCode), std::end(kStartCode));
            const uint8_t* unit = &at[at[2] == 0 ? 4 : 3];
            // Kept are units without parameters and those that begin with the repeated byte. The
            // default of -1 equals no byte, so then all parameters go.
            if (*unit == repeated || !HoldsParameters(clip, unit)) rest.insert(rest.end(), at, end);
        }
        picture.bytes = std::move(rest);
    }
}

TEST(ClipShapes, GroupsWithoutParametersHaveThoseOfTheFirstPicture) {
    // The first bytes of the sequence parameter sets. With one of them given as repeated, each
    // later group still has its sequence parameters but lacks the picture parameters.
    constexpr int kH264Sequence = 0x67, kHEVCSequence = 33 << 1;
    const struct {
        const char* clip;
        size_t frames;
        bool isOrderIndexed = true;
        int repeated = -1;
    } cases[] = {{"ntsc-non-drop.mxf", 43},
                 {"h264-open.h264", 45},
                 {"h264-open.h264", 45, false},
                 {"h264-closed.h264", 36, false},
                 {"hevc.hevc", 25},
                 {"hevc.hevc", 25, false},
                 {"h264-open.h264", 45, true, kH264Sequence},
                 {"hevc.hevc", 25, true, kHEVCSequence}};
    const HostedImporter importer;
    for (const auto& test : cases) {
        SCOPED_TRACE(test.clip + std::to_string(test.isOrderIndexed) + std::to_string(test.repeated));
        const TemporaryFolder folder;
        Footage footage(test.clip, test.frames);
        RemoveParameters(test.clip, footage.units, test.repeated);
        // ffmpeg marks key frames by the parameters in them, and does not note the order of H.264.
        for (AccessUnit& picture : std::span(footage.units).subspan(1))
            if (picture.isKey) picture.flags = 0;
        // With a delay of 0 for every picture the file no longer tells in which order they are
        // shown, so the importer has to find it from the stream.
        for (AccessUnit& picture : footage.units)
            if (!test.isOrderIndexed) picture.delay = 0;
        WriteOP1a(folder / "clip.mxf", footage.units, {}, footage.options);
        // The reports are shared by all tests in the process. They are cleared before opening, so
        // that the check at the end sees the events of this clip alone.
        host::HostReports::Instance().Clear();
        const DescribedClip clip(importer, folder / "clip.mxf");
        ASSERT_EQ(clip.information->videoDuration, std::ssize(footage.units));
        footage.ExpectPictures(clip, 0);
        EXPECT_TRUE(host::HostReports::Instance().GetEvents().empty());
    }
}

// ---- Small copies that cameras make of their recordings

struct ProxyCase {
    const char* name;
    Types::Rational rate;
    int64_t chunk; ///< pictures in an edit unit of the file
    // The picture rate divided by the chunk: 25 / 50 is 1/2, and 30000/1001 / 60 is 500/1001. A
    // chunk therefore lasts 2 or 2.002 seconds.
    Types::Rational chunkRate;
    uint32_t sampleRate;
};
const ProxyCase kProxyCases[] = {
    {"At25", {25, 1}, 50, {1, 2}, 8000},
    {"At2997", {30000, 1001}, 60, {500, 1001}, 8000},
    {"At2997With48kHz", {30000, 1001}, 60, {500, 1001}, 48000},
};
class Proxy : public testing::TestWithParam<ProxyCase> {};

TEST_P(Proxy, ChunksOfPicturesAndALawSoundPlay) {
    // The same 20 pictures are repeated through all chunks, so frame n of the clip must look like
    // picture n % 20.
    constexpr size_t kTwoGroups = 20, kChunks = 3;
    const ProxyCase& test = GetParam();
    const DecodedClip decoded = DecodeWithFfmpeg(Clip("mpeg4.m4v"), kTwoGroups);
    const int64_t frames = kChunks * test.chunk;
    std::vector<AccessUnit> chunks(kChunks, Bytes());
    for (int64_t frame = 0; frame < frames; ++frame)
        chunks[frame / test.chunk].bytes =
            std::move(chunks[frame / test.chunk].bytes) + decoded.units[frame % kTwoGroups].bytes;
    // Two channels of one byte per sample, two seconds for each chunk, and a thousandth more
    // because chunks at 29.97 last that much longer. At 8000 Hz that is 96096 bytes, or 48048
    // samples for each channel.
    Bytes sound(2 * 2 * kChunks * test.sampleRate * 1001 / 1000);
    // The squares run through changing byte values, so that sound from a wrong place is unlikely
    // to match.
    for (size_t i = 0; i < sound.size(); ++i) sound[i] = static_cast<uint8_t>(i * i >> 7);
    const TemporaryFolder folder;
    WriteOP1a(
        folder / "clip.mxf", chunks,
        {{.channels = 2, .bits = 8, .sampleRate = test.sampleRate, .coding = SoundCoding::aLaw, .samples = sound}},
        {.pictureCoding = coding::kMPEG4,
         .editRate = test.chunkRate,
         .width = 480,
         .height = 270,
         .duration = frames,
         .adjust = [&](Metadata& metadata) {
             // The writer was given the rate of the chunks and stores three edit units. The
             // metadata is changed to count pictures, in the tracks and in the descriptors, so the
             // duration of 150 or 180 fits them and not the stored units.
             for (uint32_t track = 0; track < 6; ++track)
                 metadata.Get("TimelineTrack", track).Put("EditRate", test.rate);
             metadata["CDCIEssenceDescriptor"].Put("SampleRate", test.rate);
             metadata["GenericSoundEssenceDescriptor"]
                 .Put("SampleRate", test.rate)
                 .Put("SoundEssenceCompression", UniversalLabel("06.0e.2b.34.04.01.01.03.04.02.02.02.03.01.01.00"));
         }});

    const HostedImporter importer;
    const DescribedClip clip(importer, folder / "clip.mxf");
    ASSERT_EQ(clip.information->videoDuration, frames);
    // Jumps to the beginning, into the middle of a chunk, to the end and back, so that pictures
    // are not asked for in stored order. With chunks of 50 the second place is frame 83, which
    // looks like picture 3.
    for (const int64_t frame : {int64_t{0}, test.chunk + 33, frames - 1, int64_t{7}}) {
        const auto picture = clip.GetPicture(frame, clip.GetOwnFormat());
        ASSERT_TRUE(picture) << frame;
        // The host gets chroma of full height.
        const PictureCodes& expected = decoded.units[frame % kTwoGroups].picture;
        // Only the first width times height codes are compared, those of the luma plane; the
        // chroma planes differ in height from ffmpeg's.
        const auto shown = GetCodes(host::GetPicture(picture.get())).codes;
        EXPECT_TRUE(std::equal(shown.begin(), shown.begin() + expected.width * expected.height, expected.codes.begin()))
            << frame;
    }
    // The reference is ffmpeg's decoding of the very same file. It interleaves the two channels,
    // hence the division by 2 for the duration and the step of 2 below. Its 32-bit samples are
    // scaled by 2 to the power of -31 to match the host's floats, and the first channel is
    // compared.
    const auto expected = DecodeSoundWithFfmpeg(folder / "clip.mxf");
    const int64_t samples = clip.information->audioDuration;
    ASSERT_EQ(samples, std::ssize(expected.samples) / 2);
    for (const int64_t start : {samples / 2 + 7, int64_t{0}, samples - 100}) {
        // Reads no further than the end of the clip: from the last start there are just 100
        // samples left.
        const auto count = static_cast<uint32_t>(std::min<int64_t>(samples - start, 70000));
        const auto heard = clip.ReadSound(start, count);
        for (uint32_t i = 0; i < count; ++i)
            ASSERT_EQ(heard[i], static_cast<float>(expected.samples[2 * (start + i)]) * 0x1p-31f) << start << '+' << i;
    }
}
INSTANTIATE_TEST_SUITE_P(ClipShapes, Proxy, testing::ValuesIn(kProxyCases), kNameOfCase);

// ---- Partitions between frames of one size

TEST(ClipShapes, FramesOfOneSizeMayLieInSeveralPartitions) {
    const HostedImporter importer;
    for (const char* name : {"dnxhr-narrow.mxf", "dv25.mxf"})
        for (const bool isFinished : {true, false}) {
            SCOPED_TRACE(name + std::to_string(isFinished));
            const TemporaryFolder folder;
            Footage footage(name, 3);
            // As all frames have one size, an index in the header can describe them before the
            // first one is written.
            footage.options.index = IndexPlace::header;
            // Every picture gets a partition of its own, so the partition packs lie between frames
            // whose size is otherwise constant. A place computed from the frame size alone would
            // be wrong from the second picture on.
            footage.options.editUnitsPerPartition = 1;
            footage.options.duration = 3;
            OP1aWriter writer(folder / "clip.mxf", {{}}, footage.options);
            // Of a file without its end the last seconds are not shown.
            for (int round = 0; round < (isFinished ? 1 : 45); ++round) writer.Append(footage.units);
            if (isFinished) writer.Finish();
            const DescribedClip clip(importer, folder / "clip.mxf");
            // The unfinished file has been given 135 pictures in 45 rounds, yet both shapes must
            // come out as 3 frames, the duration that their options state.
            ASSERT_EQ(clip.information->videoDuration, 3);
            footage.ExpectPictures(clip, 0);
            ExpectCountedSamples(clip, 0);
        }
}

// ---- Parameter sets before the first picture only

TEST(ClipShapes, ParameterSetsMayStandBeforeTheFirstPictureOnly) {
    constexpr size_t kFirst = 1, kPictures = 4; // the encoder's very first picture has parameter sets of its own
    const Footage footage("avci100.mxf", kFirst + kPictures);
    auto pictures = footage.Cut(kFirst, kPictures);
    // The parameter sets stand in the first 512 bytes of a picture. All but the first picture lose
    // them, which leaves the first one 512 bytes longer than each of the others.
    for (size_t i = 1; i < pictures.size(); ++i)
        pictures[i].bytes.erase(pictures[i].bytes.begin(), pictures[i].bytes.begin() + 512);
    const HostedImporter importer;
    for (const char* shape : {"one segment", "two segments", "OP-Atom", "Avid OP-Atom"}) {
        SCOPED_TRACE(shape);
        const TemporaryFolder folder;
        ClipOptions options = footage.options;
        options.index = IndexPlace::header;
        // In this shape the longer first picture has an index segment of its own. In the others
        // the importer must find the following pictures although one of them differs in size.
        options.firstUnitHasSegment = std::string_view(shape) == "two segments";
        const bool isAtom = std::string_view(shape).ends_with("Atom");
        if (std::string_view(shape).starts_with("Avid")) options.company = u"Avid";
        if (isAtom)
            WriteOPAtom(folder / "clip.mxf", pictures, options);
        else
            WriteOP1a(folder / "clip.mxf", pictures, {{}}, options);
        const DescribedClip clip(importer, folder / "clip.mxf");
        ASSERT_EQ(clip.information->videoDuration, kPictures);
        footage.ExpectPictures(clip, kFirst);
        // The OP-Atom shapes are written with pictures alone, so there is no sound to check.
        if (!isAtom) ExpectCountedSamples(clip, 0);
    }
}

// ---- One container for each track

TEST(ClipShapes, TheContainerWithThePicturesMayStandAnywhere) {
    const HostedImporter importer;
    const std::pair<const char*, int64_t> clips[] = {
        {"h264-closed.h264", 12}, {"ntsc-non-drop.mxf", 13}, {"dnxhr-narrow.mxf", 3}};
    for (const auto& [name, frames] : clips)
        for (const std::vector<uint32_t>& order : {std::vector<uint32_t>{1, 0, 2}, {1, 2, 0}, {2, 1, 0}}) {
            SCOPED_TRACE(name + std::to_string(order[0]) + std::to_string(order[1]));
            const TemporaryFolder folder;
            const Footage footage(name, frames);
            ClipOptions options = footage.options;
            // The footage's own function is called first, since setting adjust replaces it. Then
            // the three containers, one for the pictures and two for the sounds, are listed in
            // another order; the stored essence is left alone.
            options.adjust = [&](Metadata& metadata) {
                footage.options.adjust(metadata);
                std::vector<const Set*> containers;
                for (const uint32_t i : order) containers.push_back(&metadata.Get("EssenceContainerData", i));
                metadata["ContentStorage"].Put("EssenceContainerData", containers);
            };
            WriteOP1b(folder / "clip.mxf", footage.units, {{}, {}}, options);
            const DescribedClip clip(importer, folder / "clip.mxf");
            ASSERT_EQ(clip.information->videoDuration, frames);
            footage.ExpectPictures(clip, 0);
            ExpectCountedSamples(clip, 0);
            const auto count = static_cast<uint32_t>(clip.information->audioDuration);
            const auto samples = clip.ReadSound(0, count); // the second channel is like the first one
            // The samples come channel after channel, not interleaved: the first count belong to
            // the first channel and the rest to the second.
            ASSERT_EQ(samples.size(), 2 * count);
            EXPECT_TRUE(std::equal(samples.begin(), samples.begin() + count, samples.begin() + count));
        }
}

// ---- No index

TEST(ClipShapes, OnlyPicturesThatStandAlonePlayWithoutIndex) {
    const HostedImporter importer;
    for (const char* name : {"h264-closed.h264", "ntsc-non-drop.mxf", "dnxhr-narrow.mxf", "prores-narrow.mxf"}) {
        SCOPED_TRACE(name);
        const TemporaryFolder folder;
        Footage footage(name, 3);
        footage.options.index = IndexPlace::none;
        WriteOP1a(folder / "clip.mxf", footage.units, {{}}, footage.options);
        // A HostedClip lets the test make both calls itself. Opening must succeed for every file,
        // while describing may be refused.
        HostedClip clip(importer, folder / "clip.mxf");
        ASSERT_EQ(clip.Open(), host::kNoError);
        // One picture that is no key frame is enough for a refusal: without an index nothing in
        // the file says where its group begins.
        const bool standAlone = std::ranges::none_of(footage.units, [](const AccessUnit& unit) { return !unit.isKey; });
        ASSERT_EQ(clip.Describe(), standAlone ? host::kNoError : host::kCannotOpenFile);
        if (standAlone) footage.ExpectPictures(clip, 0);
    }
}

struct BrokenCase {
    const char* name;
    const char* clip;
    const char* coding = nullptr; ///< as labelled for pictures that stand alone
    const char16_t* company = u"Test";
    uint32_t editUnitsPerPartition = 0; ///< with an index of those before
    bool hasOtherDepth = false;         ///< than ffmpeg's pictures, so that they can't be compared
};
const BrokenCase kBrokenCases[] = {
    {"ProRes", "prores-narrow.mxf"},
    {"ProResPartlyIndexed", "prores-narrow.mxf", nullptr, u"Test", 10},
    {"ProResOfKnownRate", "prores-narrow.mxf", nullptr, u"ARRI"},
    {"JPEG2000", "jpeg2000-narrow.mxf"},
    {"MPEG2", "mpeg2-512.m2v", "06.0e.2b.34.04.01.01.03.04.01.02.02.01.04.02.00"},
    {"HEVC", "hevc-rec709.hevc", "06.0e.2b.34.04.01.01.0d.04.01.02.02.01.44.10.01"},
    {"AVC", "h264-intra.h264", "06.0e.2b.34.04.01.01.0a.04.01.02.02.01.32.30.01", u"Test", 0, true},
};
class BrokenRecording : public testing::TestWithParam<BrokenCase> {};

TEST_P(BrokenRecording, AllWholePicturesPlay) {
    // The recording is written with 35 pictures and never finished, so it has no footer. It is
    // then cut at four places, and each cut may cost no more than the picture that it goes
    // through.
    constexpr int64_t kPictures = 35;
    const BrokenCase& test = GetParam();
    const TemporaryFolder folder;
    Footage footage(test.clip, 3);
    footage.options.company = test.company;
    footage.options.editUnitsPerPartition = test.editUnitsPerPartition;
    // The label says that every picture stands alone, which is not true of all pictures in these
    // streams. That is why just the first one is repeated for them below.
    if (test.coding) footage.options.pictureCoding = UniversalLabel(test.coding);
    OP1aWriter writer(folder / "clip.mxf", {{}}, footage.options);
    uint64_t lastUnit = 0;
    const int64_t places = test.coding ? 1 : 3; // the others may need the first one
    for (int64_t i = 0; i < kPictures; ++i) {
        AccessUnit picture = footage.units[i % places];
        // Adds 0 to 600 zero bytes in turn, for example 100 to picture 8. The sizes differ, so no
        // place can be computed from the size of the first picture.
        picture.bytes.resize(picture.bytes.size() + i % 7 * 100);
        // Taken before each Append, so after the loop it is where the last edit unit begins.
        lastUnit = std::filesystem::file_size(folder / "clip.mxf");
        writer.Append({&picture, 1});
    }
    const uint64_t end = std::filesystem::file_size(folder / "clip.mxf");
    struct Cut {
        const char* place;
        uint64_t size;
        int64_t frames;
        bool hasAllSound = true;
    };
    // Cuts from the end inwards. A last picture that is whole counts even if its sound is not; one
    // that is cut, or has no more than 5 of the 16 bytes of its key, does not.
    const Cut cuts[] = {{"between two pictures", end, kPictures},
                        {"in a sound", end - 100, kPictures, false},
                        {"in a picture", end - 5000, kPictures - 1},
                        {"in a key", lastUnit + 5, kPictures - 1}};
    const HostedImporter importer;
    for (const auto& [place, size, frames, hasAllSound] : cuts) {
        SCOPED_TRACE(place);
        // The size is part of the name, so every cut gets a file of its own and the recording
        // itself stays whole.
        const std::string path = folder / (std::to_string(size) + ".mxf");
        std::filesystem::copy_file(folder / "clip.mxf", path);
        std::filesystem::resize_file(path, size);
        const DescribedClip clip(importer, path);
        ASSERT_EQ(clip.information->videoDuration, frames);
        const HostedPlayer player(clip);
        // Runs backwards from the last picture, so the first request already needs a place at the
        // end of the file.
        for (int64_t frame = frames - 1; frame >= 0; --frame) {
            ASSERT_EQ(player.Start(frame, clip.GetOwnFormat()), host::kNoError);
            const auto picture = player.WaitForPicture(frame);
            ASSERT_TRUE(picture);
            if (!test.hasOtherDepth) footage.ExpectPicture(picture, frame % places);
        }
        // The duration of the sound follows the pictures, 1920 samples for each, even where the
        // last sound is cut short. In that case its samples are not compared.
        EXPECT_EQ(clip.information->audioDuration, frames * 1920);
        if (hasAllSound) ExpectCountedSamples(clip, 0);
    }
}
INSTANTIATE_TEST_SUITE_P(ClipShapes, BrokenRecording, testing::ValuesIn(kBrokenCases), kNameOfCase);

// ---- Clips of many hours

TEST(ClipShapes, LongClipsPlayHoweverTheyAreWrapped) {
    // With a threshold of 0 even these short clips are treated as long ones. The entry is declared
    // before the importer and stays in force until the test ends.
    const DebugEntry everyClipIsLong("Zarquin.SpeculativeIndexingModeThreshold", "0");
    const HostedImporter importer;
    const std::pair<const char*, int64_t> clips[] = {{"h264-closed.h264", 24}, {"ntsc-non-drop.mxf", 28}};
    for (const auto& [name, frames] : clips)
        for (const char* shape : {"OP1a", "OP-Atom", "OP-Atom with a key of its maker"}) {
            SCOPED_TRACE(std::string(name) + ", " + shape);
            const TemporaryFolder folder;
            Footage footage(name, frames);
            // This shape has another key for its picture element than the writer would use. It is
            // an OP-Atom file too, so the next condition applies to both names.
            if (std::string_view(shape).ends_with("maker"))
                footage.options.pictureKey = KLV::Key("06.0e.2b.34.01.02.01.01.0e.04.03.01.15.01.03.01");
            if (std::string_view(shape).starts_with("OP-Atom"))
                WriteOPAtom(folder / "clip.mxf", footage.units, footage.options);
            else
                WriteOP1a(folder / "clip.mxf", footage.units, {{}}, footage.options);
            const DescribedClip clip(importer, folder / "clip.mxf");
            ASSERT_EQ(clip.information->videoDuration, frames);
            footage.ExpectPictures(clip, 0);
        }
}

// ---- Split recordings

struct SplitCase {
    const char* name;
    const char* clip;
    std::vector<int64_t> cuts; ///< where each piece begins in the stream, and where the last one ends
    int64_t leading = 0;       ///< pictures that cannot be shown
    Types::Rational rate{25, 1};
    int64_t origin = 0; ///< of each piece but the first, which repeats so many edit units of the one before
    bool hasParametersOnce = false;
};
// A case with n pieces has n + 1 cuts: {0, 13, 43, 58} makes pieces of 13, 30 and 15 pictures.
// With an origin of 12, the second piece of {0, 12, 36} stores pictures 0 to 35 and begins to show
// at 12.
const SplitCase kSplitCases[] = {
    {"MPEG2InOpenGroups", "ntsc-non-drop.mxf", {0, 13, 43, 58}, 0, {30000, 1001}},
    {"MPEG2BeginningInOne", "ntsc-non-drop.mxf", {13, 28, 43}, 2},
    {"AVCInOpenGroups", "h264-open.h264", {0, 9, 33, 45}},
    {"AVCWithOrigins", "h264-closed.h264", {0, 12, 36}, 0, {25, 1}, 12},
    {"AVCWithParametersOnce", "h264-open.h264", {0, 21, 33, 45}, 0, {25, 1}, 0, true},
    {"MPEG2WithParametersOnce", "ntsc-non-drop.mxf", {0, 28, 43, 58}, 0, {30000, 1001}, 0, true},
    {"DNx", "dnxhr-narrow.mxf", {0, 1, 3}},
    {"DVWithOrigins", "dv25.mxf", {0, 3, 5, 8}, 0, {25, 1}, 2},
    {"DV", "dv25.mxf", {0, 3, 5, 8}},
};
class Split : public testing::TestWithParam<SplitCase> {};

TEST_P(Split, PiecesJoinWithoutASeam) {
    const SplitCase& test = GetParam();
    const TemporaryFolder folder;
    Footage footage(test.clip, test.cuts.back());
    if (test.hasParametersOnce) RemoveParameters(test.clip, footage.units);
    const size_t pieces = test.cuts.size() - 1;
    // The list that joins the pieces has a fixed beginning with their number at its end. The loop
    // then adds an entry for each piece, with its number from 1 and its frames without those
    // before the origin.
    Bytes list = Bytes{'C', 'I', 1, 0} + Bytes(52) + Number(pieces, 4);
    int64_t samples = 0;
    for (size_t i = 0; i < pieces; ++i) {
        const int64_t frames = test.cuts[i + 1] - test.cuts[i];
        const std::u16string product(1 + 100 * i, u'x'); // headers differ in length
        ClipOptions options = footage.options;
        options.company = u"CANON";
        options.product = product.c_str();
        options.editRate = test.rate;
        // The clips whose names begin with d have frames of one size, so their index can stand in
        // the header.
        if (std::string_view(test.clip).starts_with('d')) options.index = IndexPlace::header;
        options.origin = i > 0 ? test.origin : 0;
        const int64_t stored = options.origin + frames;
        // Captions are numbered by their place in the whole stream. The edit units that a piece
        // repeats before its origin therefore have the same numbers as in the piece before.
        for (int64_t unit = 0; unit < stored; ++unit)
            options.anc.push_back(MakeCaption(test.cuts[i] - options.origin + unit));
        // The count of samples runs on across the pieces and goes back by the origin. For the
        // second piece of DVWithOrigins, 5760 samples came before and the origin is 3840, so its
        // sound starts at 1920 and has 7680 samples for four stored frames.
        WriteOP1a(
            folder / ("AA00010" + std::to_string(i + 1) + ".MXF"), footage.Cut(test.cuts[i] - options.origin, stored),
            {CountSamples(samples - GetFirstSample(options.origin, test.rate), GetFirstSample(stored, test.rate))},
            options);
        // Each piece rounds its own number of samples, and the whole clip is expected to have the
        // sum of them.
        samples += GetFirstSample(frames, test.rate);
        list = list + Bytes{static_cast<uint8_t>(i + 1), 0, 0, 0} + Number(frames, 4);
    }
    std::ofstream(folder / "AA0001.CIF", std::ios::binary) << std::string(list.begin(), list.end());

    const HostedImporter importer;
    // Opens the second piece, not the first. The importer still has to deliver the whole recording
    // from its beginning.
    const DescribedClip clip(importer, folder / "AA000102.MXF");
    // The first picture that can be shown. For the cuts {13, 28, 43} with two leading pictures it
    // is 15, which leaves 28 frames; the sound loses the time of the same two pictures.
    const int64_t first = test.cuts.front() + test.leading;
    ASSERT_EQ(clip.information->videoDuration, test.cuts.back() - first);
    footage.ExpectPictures(clip, first);
    EXPECT_EQ(clip.information->audioDuration, samples - GetFirstSample(test.leading, test.rate));
    ExpectCountedSamples(clip, GetFirstSample(test.leading, test.rate));
    ExpectCaptions(clip, first);
}
INSTANTIATE_TEST_SUITE_P(ClipShapes, Split, testing::ValuesIn(kSplitCases), kNameOfCase);

} // namespace
} // namespace ClipShapesTest
