/*
 * Prepares test clips for wrapping and checks what the hosted importer makes of them. The
 * constructor decodes a clip with ffmpeg, keeps its stored units and derives the options that
 * describe them. ExpectPictures then runs through a hosted clip and hands each frame to
 * ExpectPicture, which finds ffmpeg's picture by its place in display order. Sound needs no
 * reference: CountSamples writes sample numbers as values, and ExpectCountedSamples computes the
 * same numbers again.
 */
#include "importer/support/Footage.h"

#include "host/FrameCache.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

namespace test_support {

using namespace mxf_testing;

namespace {

struct Codec {
    std::string_view clipPrefix;
    const char* streamName; ///< null for pictures that stand alone
    UniversalLabel coding, container;
};
// The first prefix that fits wins, so the empty one must stay last. It fits every name, which is
// why the constructor can dereference the search result without a test.
constexpr Codec kCodecs[] = {
    {"h264", "stream.h264", coding::kAVCHigh, container::kAVCFrames},
    {"hevc", "stream.hevc", UniversalLabel("06.0e.2b.34.04.01.01.0d.04.01.02.02.01.42.20.01"), container::kAVCFrames},
    {"mpeg2-512", "stream.m2v", coding::kMPEG2, container::kMPEGFrames},
    {"avci", nullptr, coding::kAVCIntra100, container::kAVCFrames},
    {"dnx", nullptr, coding::kDNxHD, container::kVC3Frames},
    {"dv", nullptr, UniversalLabel("06.0e.2b.34.04.01.01.01.04.01.02.02.02.01.02.00"),
     UniversalLabel("06.0e.2b.34.04.01.01.01.0d.01.03.01.02.02.02.01")},
    {"prores", nullptr, UniversalLabel("06.0e.2b.34.04.01.01.0d.04.01.02.02.03.06.02.00"),
     UniversalLabel("06.0e.2b.34.04.01.01.0d.0d.01.03.01.02.1c.01.00")},
    {"jpeg2000", nullptr, UniversalLabel("06.0e.2b.34.04.01.01.07.04.01.02.02.03.01.01.00"),
     UniversalLabel("06.0e.2b.34.04.01.01.07.0d.01.03.01.02.0c.01.00")},
    {"", "stream.m2v", UniversalLabel("06.0e.2b.34.04.01.01.03.04.01.02.02.01.03.03.00"), container::kMPEGFrames},
};

// Counts the codes of all planes together: 4:2:0 has one and a half per pixel, 4:2:2 has two. A
// 16x16 picture in 4:2:0 gives 384, less than 512, hence true.
bool HasHalfHeightChroma(const PictureCodes& picture) {
    return std::ssize(picture.codes) < 2 * picture.width * picture.height;
}

// Drops the same share of each of the three planes, which lie one behind the other. With 1920x1088
// in 4:2:0 and 8 rows, luma loses 15360 codes (8 rows of 1920) and each chroma plane 3840 (4 rows
// of 960). With half-height chroma `rows` must be even, or the cut falls inside a chroma row.
PictureCodes CutTop(const PictureCodes& picture, int rows) {
    PictureCodes cut{picture.width, picture.height - rows, {}};
    const int luma = picture.width * picture.height, chroma = (static_cast<int>(picture.codes.size()) - luma) / 2;
    auto plane = picture.codes.begin();
    for (const int size : {luma, chroma, chroma}) {
        cut.codes.insert(cut.codes.end(), plane + int64_t{size} * rows / picture.height, plane + size);
        plane += size;
    }
    return cut;
}

} // namespace

Footage::Footage(const std::string& clip, size_t most) : decoded(DecodeWithFfmpeg(Clip(clip), most)) {
    const Codec& codec =
        *std::ranges::find_if(kCodecs, [&](const Codec& each) { return clip.starts_with(each.clipPrefix); });
    for (const DecodedUnit& unit : decoded.units) units.emplace_back(unit.bytes);
    // For a codec with a stream name, the units from ffmpeg are joined to one elementary stream
    // and split anew; the result replaces them. The others keep one unit for each that ffmpeg
    // delivered.
    if (codec.streamName) {
        const TemporaryFolder folder;
        std::ofstream stream(folder / codec.streamName, std::ios::binary);
        for (const AccessUnit& unit : units)
            stream.write(reinterpret_cast<const char*>(unit.bytes.data()), std::ssize(unit.bytes));
        // Closed before the split, as bytes still in the buffer would be missing from the file
        // that is read there.
        stream.close();
        units = SplitElementaryStream(folder / codec.streamName);
    }
    // The first picture stands for the whole clip, so at least one unit must have been decoded.
    const PictureCodes& picture = decoded.units.front().picture;
    options = {.pictureCoding = codec.coding,
               .pictureContainer = codec.container,
               .width = static_cast<uint32_t>(picture.width),
               .height = static_cast<uint32_t>(picture.height)};
    // Captures the number and not the picture, so copies of the options stay valid without this
    // object. 4:2:0 puts 2 into the descriptor, 4:2:2 puts 1.
    options.adjust = [rows = HasHalfHeightChroma(picture) ? 2 : 1](Metadata& metadata) {
        metadata["CDCIEssenceDescriptor"].Put("VerticalSubsampling", rows);
    };
}

// Counts in stored order, not in display order, and copies: Cut(2, 3) gives units 2, 3 and 4.
// Nothing is checked, so `first + count` must not exceed the number of units.
std::vector<AccessUnit> Footage::Cut(size_t first, size_t count) const {
    return {units.begin() + first, units.begin() + first + count};
}

void Footage::ExpectPicture(const host::QPixReference& handle, int64_t place, int hiddenRows) const {
    ASSERT_TRUE(handle) << place;
    const host::Picture& picture = host::GetPicture(handle.get());
    // Entry i of `shown` is the display place of unit i. With {0, 3, 1, 2}, place 1 is found at
    // index 2 and so belongs to unit 2.
    const DecodedUnit& expected = decoded.units.at(std::ranges::find(decoded.shown, place) - decoded.shown.begin());
    // For DV the host gets the compressed bytes, so these are compared with the stored unit, and
    // `hiddenRows` plays no part.
    if (static_cast<char>(picture.pixelFormat) == 'd') // the host decodes DV itself
        EXPECT_TRUE(std::equal(expected.bytes.begin(), expected.bytes.end(), picture.pixels.get())) << place;
    else
        EXPECT_TRUE(GetCodes(picture) == CutTop(expected.picture, hiddenRows)) << place;
}

void Footage::ExpectPictures(const HostedClip& clip, int64_t first, int hiddenRows) const {
    const host::FrameFormat format = clip.GetOwnFormat();
    const int64_t frames = clip.information->videoDuration;
    {
        SCOPED_TRACE("played");
        const HostedPlayer player(clip);
        // A failed ASSERT in ExpectPicture leaves only that function. Without this test the loop
        // would go on, and each missing picture could cost another full wait.
        for (int64_t frame = frames - 1; frame >= 0 && !testing::Test::HasFatalFailure(); --frame) {
            ASSERT_EQ(player.Start(frame, format, -1), host::kNoError) << frame;
            ExpectPicture(player.WaitForPicture(frame), first + frame, hiddenRows);
        }
    }
    // The player is gone by now, as its block has ended. The purge removes the pictures it left in
    // the cache, so that the second pass cannot be served with them.
    host::FrameCache::Instance().PurgeImporter(clip.importerID);
    for (int64_t frame = 0; frame < frames; ++frame)
        ExpectPicture(clip.GetPicture(frame, format), first + frame, hiddenRows);
}

// Writes the low byte first and lets the number wrap at 16 bits: sample 300 becomes 2C 01.
SoundTrack CountSamples(int64_t first, int64_t count) {
    SoundTrack track;
    for (int64_t i = first; i < first + count; ++i)
        track.samples.insert(track.samples.end(), {uint8_t(i), uint8_t(i >> 8)});
    return track;
}

void ExpectCountedSamples(const HostedClip& clip, int64_t first) {
    const auto count = static_cast<uint32_t>(clip.information->audioDuration);
    // Without sound the loop below would compare nothing and the test would pass.
    ASSERT_GT(count, 0u);
    const std::vector<float> samples = clip.ReadSound(0, count);
    // The comparison may be exact, since a float holds each 16-bit value divided by 32768 without
    // loss. Sample 40000 wraps to -25536 and is read as -0.779296875. ReadSound puts the first
    // channel in front, so index i is its sample i.
    for (uint32_t i = 0; i < count; ++i)
        ASSERT_EQ(samples[i] * 32768, static_cast<int16_t>(first + i)) << "sample " << i;
}

} // namespace test_support
