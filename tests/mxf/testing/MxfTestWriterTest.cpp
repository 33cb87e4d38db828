/*
 * Builds MXF files from the coded pictures of real clips and lets FFmpeg read them back, so that
 * the writer is judged by an independent reader. Pictures come from ExtractStream, which runs the
 * ffmpeg program, and SplitElementaryStream, which cuts the result into access units. The tests
 * check that packets return byte for byte, that the index yields display order, and that a changed
 * identification leaves the picture data alone. Each test works in its own TemporaryFolder, so the
 * clips themselves are not written to.
 */
#include "mxf/testing/MxfTestWriter.h"

#include "support/FfmpegStream.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <cstdlib>

extern "C" {
#include <libavformat/avformat.h>
}

namespace MxfTestWriterTest {
using namespace mxf_testing;
using test_support::ReadFfmpegStream;

namespace {

constexpr size_t kAll = SIZE_MAX;

/// The elementary stream of a clip.
std::string ExtractStream(const test_support::TemporaryFolder& folder, const std::string& clip,
                          const std::string& name) {
    // Stream copy keeps the coded bytes as they are in the clip. ffmpeg picks the output format
    // from the extension in name, so callers must pass a fitting one such as clip.h264 or
    // clip.m2v.
    const std::string command =
        "ffmpeg -v error -i '" + test_support::Clip(clip) + "' -map 0:v -c copy '" + (folder / name) + "'";
    EXPECT_EQ(std::system(command.c_str()), 0);
    return folder / name;
}

std::string ProductOf(const std::string& path) {
    AVFormatContext* file = nullptr;
    EXPECT_EQ(avformat_open_input(&file, path.c_str(), nullptr, nullptr), 0);
    std::string names;
    // A bar ends each tag that was found and a missing tag adds nothing, so the result shows both
    // a wrong value and an absent one.
    for (const char* name : {"company_name", "product_name", "product_version"})
        if (const AVDictionaryEntry* entry = av_dict_get(file->metadata, name, nullptr, 0))
            names += entry->value + std::string("|");
    avformat_close_input(&file);
    return names;
}

} // namespace

TEST(MxfTestWriter, MakesFilesThatFfmpegReadsPacketForPacket) {
    const test_support::TemporaryFolder folder;
    const std::vector<AccessUnit> pictures = SplitElementaryStream(ExtractStream(folder, "h264-long.mxf", "clip.h264"));
    std::vector<Bytes> packets;
    for (const AccessUnit& picture : pictures) packets.push_back(picture.bytes);
    ASSERT_EQ(packets.size(), 100u);

    const std::string path = folder / "clip.mxf";
    const std::vector<SoundTrack> sound{{.channels = 2}, {.bits = 24}};
    const std::pair<const char*, std::function<void()>> recipes[] = {
        {"OP1a", [&] { WriteOP1a(path, pictures, sound); }},
        {"OP1a in partitions with other elements",
         [&] {
             WriteOP1a(path, pictures, sound,
                       {.systemItem = true,
                        .anc = {AncValue({{.words = {0x61, 0x01, 0x02}}})},
                        .file = {.kagSize = 512},
                        .editUnitsPerPartition = 30});
         }},
        {"OP1a, written in two pieces",
         [&] {
             OP1aWriter clip(path, sound, {.index = IndexPlace::footer, .essenceInHeaderPartition = true});
             clip.Append(std::span(pictures).first(48));
             // The first call takes pictures 0 to 47 and this one the remaining 52 of 100; the
             // comparison below shows whether the seam loses or doubles any.
             clip.Append(std::span(pictures).subspan(48));
             clip.Finish();
         }},
        {"OP-Atom", [&] { WriteOPAtom(path, pictures); }},
        {"OP1b", [&] { WriteOP1b(path, pictures, sound); }},
    };
    for (const auto& [name, write] : recipes) {
        SCOPED_TRACE(name);
        // All recipes write to the same path, so each file has to be read back before the next one
        // replaces it.
        write();
        EXPECT_EQ(ReadFfmpegStream(path, kAll).packets, packets);
    }

    packets = ReadFfmpegStream(test_support::Clip("dnxhd.mxf"), kAll).packets;
    WriteOP1a(path, {packets.begin(), packets.end()}, sound,
              {.pictureCoding = coding::kDNxHD,
               .pictureContainer = container::kVC3Frames,
               .index = IndexPlace::header,
               .essenceInHeaderPartition = true});
    EXPECT_EQ(ReadFfmpegStream(path, kAll).packets, packets) << "constant size";
}

// ffprobe derives the presentation times of an MXF file from the temporal offsets of its index.
TEST(MxfTestWriter, IndexesPicturesInDisplayOrder) {
    const test_support::TemporaryFolder folder;
    const std::vector<AccessUnit> pictures = SplitElementaryStream(ExtractStream(folder, "mpeg2-open.mxf", "clip.m2v"));
    WriteOP1a(folder / "clip.mxf", pictures, {},
              {.pictureCoding = coding::kMPEG2, .pictureContainer = container::kMPEGFrames});

    AVFormatContext* file = nullptr;
    ASSERT_EQ(avformat_open_input(&file, (folder / "clip.mxf").c_str(), nullptr, nullptr), 0);
    AVPacket* packet = av_packet_alloc();
    for (size_t stored = 0; stored < pictures.size(); ++stored) {
        ASSERT_EQ(av_read_frame(file, packet), 0);
        // Packets arrive in stored order, and delay is the distance from there to the place in
        // display order: the picture stored at 2 with a delay of -1 must carry the time 1.
        EXPECT_EQ(packet->pts, static_cast<int64_t>(stored) + pictures[stored].delay);
        av_packet_unref(packet);
    }
    av_packet_free(&packet);
    avformat_close_input(&file);
}

TEST(MxfTestWriter, ChangesWhoWroteAFile) {
    const test_support::TemporaryFolder folder;
    for (const char* clip : {"mpeg2-closed.mxf", "dnxhd.mxf", "opatom-video.mxf"}) {
        const std::string path = folder / clip;
        // PatchIdentification changes the file at the path it is given, hence the copy.
        std::filesystem::copy_file(test_support::Clip(clip), path);
        PatchIdentification(path, u"Grass Valley Group, Inc.", u"K2 Media Server, Summit", u"9.8.2.1704");
        EXPECT_EQ(ProductOf(path), "Grass Valley Group, Inc.|K2 Media Server, Summit|9.8.2.1704|");
        EXPECT_EQ(ReadFfmpegStream(path, kAll).packets, ReadFfmpegStream(test_support::Clip(clip), kAll).packets);
        // A name of 2000 characters must be refused by an exception.
        EXPECT_ANY_THROW(PatchIdentification(path, std::u16string(2000, u'x').c_str(), u"", u""));
    }
}
} // namespace MxfTestWriterTest
