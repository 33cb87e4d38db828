/*
 * Asks clips for single frames through the hosted importer and compares the result with a
 * reference, such as ffmpeg's conversion, the same clip in another size or format, or the
 * undamaged source. A test opens a DescribedClip on a HostedImporter, calls GetPicture with a
 * frame number and a format, and brings the result to tightly packed BGRA before comparing bytes.
 * Formats that carry data instead of a picture are read as records. The importer is declared
 * before its clips and so outlives them.
 */
#include "Codecs/FourCharacterCodes.h"
#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"
#include "host/HostRecords.h"
#include "importer/support/HostedClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/DamagedClips.h"
#include "support/FfmpegStream.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/DebugDatabase.h"
#include "zelcore/Json.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Strings.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace SourceVideoTest {
using namespace Zarquin;
using test_support::DescribedClip;
using test_support::HostedImporter;

namespace {

using Pixels = std::vector<uint8_t>; ///< blue, green, red and alpha, without padding

/// One picture as ffmpeg decodes and converts it, with chroma between the samples that a row has.
Pixels ConvertWithFfmpeg(const std::string& path, int frame, const host::FrameFormat& size) {
    // The matrix follows the height: 480 or 576 rows take bt601, 720 or 1080 take bt709.
    const std::string matrix = size.height <= 576 ? "bt601" : "bt709", height = std::to_string(size.height);
    // The crop keeps the bottom rows, because its offset is the decoded height less the wanted
    // one: 608 decoded rows with 576 wanted start at row 32. The backslash keeps the comma inside
    // eq() from ending the select filter.
    const std::string command =
        "ffmpeg -v error -i " + path + " -vf 'select=eq(n\\," + std::to_string(frame) + "),crop=in_w:" + height +
        ":0:in_h-" + height + ",scale=in_h_chr_pos=0:in_color_matrix=" + matrix +
        ":flags=bilinear+accurate_rnd+full_chroma_int+full_chroma_inp,format=bgra' -frames:v 1 -f rawvideo -";
    Pixels pixels(size_t{4} * size.width * size.height);
    std::FILE* output = popen(command.c_str(), "r");
    // A short read, as when ffmpeg fails or has no such frame, fails the test here, and the
    // remaining bytes stay zero.
    EXPECT_EQ(std::fread(pixels.data(), 1, pixels.size(), output), pixels.size());
    pclose(output);
    return pixels;
}

/// The host converts what comes in another format.
Pixels ToBGRA(const host::Picture& picture) {
    const int32_t width = picture.bounds.GetWidth(), height = picture.bounds.GetHeight();
    Pixels pixels(size_t{4} * width * height);
    // Source rows advance by the picture's own rowBytes, while the result has exactly four bytes
    // per pixel. That drops any row padding, so two results of the same size can be compared byte
    // by byte, even if the source was BGRA already.
    EXPECT_EQ(SV_Convert(picture.pixels.get(), picture.rowBytes, SV_ZELPixelFormatToSVPixelFormat(picture.pixelFormat),
                         pixels.data(), 4 * width,
                         SV_ZELPixelFormatToSVPixelFormat(QB::SDKToBEPixelFormat("bgra"_format)), width, height, 4),
              0);
    return pixels;
}

template <class Record>
Record ReadRecord(const host::QPixReference& frame) {
    Record record;
    EXPECT_GE(host::GetPicture(frame.get()).byteSize, sizeof(record));
    // The bytes are copied instead of cast, since a pixel buffer promises no alignment for Record.
    // Record must therefore be trivially copyable.
    std::memcpy(&record, host::GetPicture(frame.get()).pixels.get(), sizeof(record));
    return record;
}

} // namespace

TEST(SourceVideo, BGRAIsWithinOneCodeOfFfmpeg) {
    const HostedImporter importer;
    for (const char* name : {"dnxhd.mxf", "dnxhr-444.mxf", "prores.mxf", "prores4444.mxf", "avci100.mxf",
                             "jpeg2000.mxf", "imx50.mxf", "dv50.mxf", "mpeg2-ntsc.mxf"}) {
        SCOPED_TRACE(name);
        const DescribedClip clip(importer, test_support::Clip(name));
        host::FrameFormat format = clip.GetOwnFormat();
        // With BGRA requested, the importer does the colour conversion itself, and ToBGRA is left
        // with packing the rows.
        format.pixelFormat = "bgra"_format;
        const auto picture = clip.GetPicture(7, format);
        ASSERT_TRUE(picture);
        const Pixels pixels = ToBGRA(host::GetPicture(picture.get()));
        const Pixels expected = ConvertWithFfmpeg(test_support::Clip(name), 7, format);
        // This has to stop the test, because the loop below indexes both buffers by the size of
        // the first.
        ASSERT_EQ(pixels.size(), expected.size());
        int largest = 0;
        // The bytes are promoted to int before the subtraction, so 3 less 5 gives -2 and counts as
        // 2 instead of wrapping. Alpha is compared as well.
        for (size_t i = 0; i < pixels.size(); ++i) largest = std::max(largest, std::abs(pixels[i] - expected[i]));
        EXPECT_LE(largest, 1);
    }
}

TEST(SourceVideo, AnInterlacedPictureAtHalfSizeHasTheColoursOfTheReducedOne) {
    const HostedImporter importer;
    const DescribedClip clip(importer, test_support::Clip("h264-open.mxf"));
    const host::FrameFormat whole = clip.GetOwnFormat();
    const host::FrameFormat half{whole.width / 2, whole.height / 2, whole.pixelFormat};
    const auto full = clip.GetPicture(7, whole), small = clip.GetPicture(7, half);
    ASSERT_TRUE(full && small);
    const Pixels from = ToBGRA(host::GetPicture(full.get())), pixels = ToBGRA(host::GetPicture(small.get()));
    // Blue less red, which the brightness does not change much.
    const auto getColour = [](const Pixels& bgra, size_t pixel) { return bgra[4 * pixel] - bgra[4 * pixel + 2]; };
    double difference = 0;
    for (size_t y = 0; y < half.height; ++y) {
        for (size_t x = 0; x < half.width; ++x) {
            // Index of the upper left of the four full-size pixels behind one small pixel. With a
            // width of 1920, x = 3 and y = 1 give 2 * (1920 + 3) = 3846, which is column 6 of row
            // 2; the pixel below it is 5766.
            const size_t first = 2 * (y * whole.width + x), below = first + whole.width;
            const int sum = getColour(from, first) + getColour(from, first + 1) + getColour(from, below) +
                            getColour(from, below + 1);
            // Dividing by 4.0 keeps the fraction of the mean, which an integer division would cut
            // off.
            difference += std::abs(getColour(pixels, y * half.width + x) - sum / 4.0);
        }
    }
    // The limit applies to the mean over the picture, so single pixels at sharp edges may differ
    // by more.
    EXPECT_LT(difference / (half.width * half.height), 4.3);
}

TEST(SourceVideo, AnInterlacedPictureHasItsColoursInTheClipsOwnFormatToo) {
    const HostedImporter importer;
    const DescribedClip clip(importer, test_support::Clip("avci50.mxf"));
    host::FrameFormat format = clip.GetOwnFormat();
    const auto own = clip.GetPicture(0, format);
    format.pixelFormat = "bgra"_format;
    const auto bgra = clip.GetPicture(0, format);
    ASSERT_TRUE(own && bgra);
    // One side is converted by the host's routine and the other by the importer, and the two must
    // agree exactly, with no tolerance.
    EXPECT_TRUE(ToBGRA(host::GetPicture(own.get())) == ToBGRA(host::GetPicture(bgra.get())));
}

TEST(SourceVideo, UnknownPicturesRunFromRedToBlue) {
    const test_support::TemporaryFolder folder;
    mxf_testing::ClipOptions options;
    options.pictureCoding = mxf_testing::UniversalLabel("06.0e.2b.34.04.01.01.0a.04.01.02.02.77.77.00.00");
    // Ten units of 100 bytes make frames 0 to 9 the valid ones, so frame 99 below lies behind the
    // end.
    mxf_testing::WriteOP1a(folder / "clip.mxf", std::vector<mxf_testing::AccessUnit>(10, mxf_testing::Bytes(100)), {},
                           options);
    const HostedImporter importer;
    auto& database = zelcore::debug::DebugDatabase::Instance();
    // The entry has to be set while the clip is opened. The database is shared by the whole
    // process, so the entry is removed at once, and the pictures have to come without it.
    database.SetEntry("ZarquinEatsEverything", "true");
    const DescribedClip clip(importer, folder / "clip.mxf");
    database.RemoveEntry("ZarquinEatsEverything");
    struct Case {
        int64_t frame;
        uint8_t blue;
    };
    // Frames 1 and 5 have 255 * frame / 10 rounded down, 25 and 127, while the last frame is fully
    // blue, and so is a frame behind the end. Red is the rest up to 255, so frame 1 has 230.
    for (const auto& [frame, blue] : {Case{0, 0}, {1, 25}, {5, 127}, {9, 255}, {99, 255}}) {
        const auto picture = clip.GetPicture(frame, {32, 16, "bgra"_format});
        ASSERT_TRUE(picture) << frame;
        const Pixels pixels = ToBGRA(host::GetPicture(picture.get()));
        ASSERT_EQ(pixels.size(), 4u * 32 * 16);
        for (size_t i = 0; i < pixels.size(); i += 4)
            ASSERT_EQ(Pixels(&pixels[i], &pixels[i] + 4), Pixels({blue, 0, uint8_t(255 - blue), 255})) << frame;
    }
}

TEST(SourceVideo, TheLastPictureStandsForTimesBehindTheEnd) {
    const HostedImporter importer;
    for (const char* name : {"dnxhr-hq.mxf", "ntsc-non-drop.mxf"}) {
        SCOPED_TRACE(name);
        const DescribedClip clip(importer, test_support::Clip(name));
        // Frames count from zero, so a clip of 150 frames ends with 149, and the request beyond it
        // would be for 249.
        const int64_t last = clip.information->videoDuration - 1;
        const auto picture = clip.GetPicture(last, clip.GetOwnFormat());
        const auto beyond = clip.GetPicture(last + 100, clip.GetOwnFormat());
        ASSERT_TRUE(picture && beyond);
        EXPECT_EQ(ToBGRA(host::GetPicture(picture.get())), ToBGRA(host::GetPicture(beyond.get())));
    }
}

TEST(SourceVideo, FormatsThatAreNoPictureBringWhatTheyStandFor) {
    const HostedImporter importer;
    const DescribedClip clip(importer, test_support::Clip("mpeg2-closed.mxf"));
    const auto get = [&](VmPixelFormat format) { return clip.GetPicture(3, {1280, 720, format}); };

    const auto fileInfo = ReadRecord<host::FileInfoFrame>(get("@NFO"_format));
    EXPECT_EQ(int64_t{fileInfo.width}, 1280);
    EXPECT_EQ(int64_t{fileInfo.height}, 720);

    const auto streamInfo = get("@MIX"_format);
    const uint64_t size = ReadRecord<host::DataFrameHeader>(streamInfo).size;
    const host::Picture& record = host::GetPicture(streamInfo.get());
    // The size in the header counts only the bytes behind the header. This check must come before
    // the copy below, which reads that many bytes from the buffer.
    ASSERT_EQ(record.byteSize, sizeof(host::DataFrameHeader) + size);
    // The text is UTF-16 with two bytes per unit, so 300 bytes make 150 units.
    std::u16string text(size / 2, 0);
    std::memcpy(text.data(), record.pixels.get() + sizeof(host::DataFrameHeader), size);
    const std::string json = zelcore::string::UTF16ToUTF8String(text);
    const auto parsed = zelcore::serialization::JSONParse(json.data(), json.size());
    EXPECT_EQ(parsed["mStorageFrames"].size(), 150u) << json;

    // Four packets are read so that index 3 exists, matching the frame that get asks for. The
    // compressed format must deliver exactly those bytes, with nothing added or decoded.
    const auto packet = test_support::ReadFfmpegStream(test_support::Clip("mpeg2-closed.mxf"), 4).packets[3];
    const auto compressed = get("_raw"_format);
    ASSERT_TRUE(compressed);
    const host::Picture& bytes = host::GetPicture(compressed.get());
    EXPECT_EQ(std::vector(bytes.pixels.get(), bytes.pixels.get() + bytes.byteSize), packet);

    EXPECT_FALSE(get("@ANC"_format));
}

TEST(SourceVideo, ADamagedPictureIsRefusedAndTheNextIsRight) {
    const HostedImporter importer;
    const struct {
        const char* clip;
        double share; ///< of the frame's bytes, that of which is lost
        test_support::Damage damage;
    } cases[] = {{"avci100.mxf", 0.625, test_support::Damage::lostEnd}, // the rest is filled with zeros anyway
                 {"dv50.mxf", 0.625, test_support::Damage::lostEnd},
                 {"jpeg2000.mxf", 0.02, test_support::Damage::lostWhole}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.clip);
        const test_support::TemporaryFolder folder;
        const std::string source = test_support::Clip(test.clip);
        const auto frame = test_support::ReadFfmpegStream(source, 4).packets[3];
        // The share is cut to whole bytes: for a frame of 1000 bytes, 0.625 selects the first 625
        // and 0.02 the first 20.
        const auto size = static_cast<size_t>(test.share * static_cast<double>(frame.size()));
        test_support::CopyWithDamage(source, folder / "damaged.mxf", std::span(frame).first(size), test.damage);
        // The folder is declared before the clips, so they are destroyed first and the damaged
        // file is no longer in use when the folder goes.
        const DescribedClip whole(importer, source), damaged(importer, folder / "damaged.mxf");
        host::FrameFormat format = whole.GetOwnFormat();
        format.pixelFormat = MakePixelFormatName("bgra");
        for (const int64_t frame : {0, 1, 2}) EXPECT_TRUE(damaged.GetPicture(frame, format)); // a decoder may keep them
        // The earlier frames were delivered just before, so this also shows that none of them is
        // passed off as the damaged one.
        EXPECT_FALSE(damaged.GetPicture(3, format));
        // The refusal must leave nothing behind in the clip: its next picture has to equal the one
        // from the undamaged source exactly.
        const auto expected = whole.GetPicture(4, format), next = damaged.GetPicture(4, format);
        ASSERT_TRUE(expected && next);
        EXPECT_TRUE(ToBGRA(host::GetPicture(next.get())) == ToBGRA(host::GetPicture(expected.get())));
    }
}

TEST(SourceVideo, AQuietClipDeliversPicturesAgain) {
    const HostedImporter importer;
    for (const char* name : {"dnxhr-hq.mxf", "h264-long.mxf", "ntsc-non-drop.mxf"}) {
        SCOPED_TRACE(name);
        const DescribedClip clip(importer, test_support::Clip(name));
        for (const int64_t frame : {3, 20}) { // in groups of their own
            EXPECT_TRUE(clip.GetPicture(frame, clip.GetOwnFormat()));
            // Selector 8 takes the instance itself and quiets the clip. It is called after a
            // picture was delivered, so there is something to let go of, and the next request has
            // to set it up again.
            EXPECT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError);
        }
        // Frame 7 lies before the last one delivered, 20, so the quieted clip also has to go
        // backwards.
        EXPECT_TRUE(clip.GetPicture(7, clip.GetOwnFormat()));
        // Playback has to start on the same clip too. The player is a temporary and is gone at the
        // end of this statement, before the clip is.
        EXPECT_TRUE(test_support::HostedPlayer(clip).Start(9, clip.GetOwnFormat()) == host::kNoError);
    }
}
} // namespace SourceVideoTest
