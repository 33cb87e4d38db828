/*
 * Checks that the frames a MediaFileDescriptor hands out are byte for byte those in the file. Most
 * tests go through OpenClip and ReadFrame, where GetFrameInfo turns a frame number into a size and
 * an offset and RawMediaRead fetches those bytes. The expected bytes come from FFmpeg's packets or
 * from files that a test writes into a temporary folder. Further tests cover compressed frames in
 * host buffers, timecodes in group headers, packets of data tracks and essence outside the MXF
 * file.
 */
#include "FileModel/MediaFileDescriptor.h"

#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "mxf/Klv.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/FfmpegStream.h"
#include "support/Ffprobe.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <numeric>
#include <random>

namespace MediaFileFrameReadsTest {
using namespace Zarquin;

namespace {

std::shared_ptr<MediaFileDescriptor> OpenClip(const std::string& path) {
    auto file = std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(path), 0);
    EXPECT_TRUE(file->OpenFile(false));
    return file;
}

// Checks with EXPECT because GoogleTest's ASSERT macros return without a value and do not compile
// in a function that returns one. After a failure the caller therefore still gets a vector, which
// its own comparison then judges.
std::vector<uint8_t> ReadFrame(MediaFileDescriptor& file, int64_t frame) {
    uint64_t size = 0, offset = 0;
    EXPECT_EQ(file.GetFrameInfo(frame, size, offset), host::kNoError) << frame;
    std::vector<uint8_t> bytes(size);
    EXPECT_EQ(file.RawMediaRead(bytes.data(), size, offset), host::kNoError) << frame;
    return bytes;
}

} // namespace

TEST(MediaFileFrameReads, FramesAreThoseThatFfmpegReads) {
    for (const char* clip : {"mpeg2-ntsc.mxf", "h264-long.mxf", "avci100.mxf", "dnxhd.mxf", "prores.mxf",
                             "jpeg2000.mxf", "dv25.mxf", "imx50.mxf", "opatom-video.mxf"}) {
        SCOPED_TRACE(clip);
        const std::string path = test_support::Clip(clip);
        const auto packets = test_support::ReadFfmpegStream(path, SIZE_MAX).packets;
        std::vector<int64_t> frames(packets.size());
        std::iota(frames.begin(), frames.end(), 0);
        // The generator has its default seed, so the order is the same in each run and a failure
        // can be repeated. Reading out of order shows that a frame does not depend on the one read
        // before it.
        std::ranges::shuffle(frames, std::minstd_rand());

        const auto file = OpenClip(path);
        for (const int64_t frame : frames) ASSERT_EQ(ReadFrame(*file, frame), packets[frame]) << frame;

        // Both start at 1, so the sum below shows that the refused call set them to 0. The first
        // frame past the end and frame -1 are refused alike.
        uint64_t size = 1, offset = 1;
        for (const int64_t frame : {int64_t(packets.size()), int64_t{-1}}) {
            EXPECT_EQ(file->GetFrameInfo(frame, size, offset), host::kNoFramePosition) << frame;
            EXPECT_EQ(size + offset, 0u);
        }
    }
}

TEST(MediaFileFrameReads, FramesComeInHostBuffers) {
    RegisterSuiteProvider(host::GetBasicSuite());
    const std::string path = test_support::Clip("prores.mxf");
    const auto packets = test_support::ReadFfmpegStream(path, 3).packets;
    const auto file = OpenClip(path);
    QPixHandle buffer = nullptr;
    uint64_t size = 0;
    // Three packets were read above because frame 2 is the last one compared.
    ASSERT_EQ(file->ReadCompressedFrame(2, buffer, size), host::kNoError);
    void* bytes = nullptr;
    GetQPixSuite()->GetPixels(buffer, 0, &bytes);
    ASSERT_EQ(size, packets[2].size());
    EXPECT_TRUE(std::equal(packets[2].begin(), packets[2].end(), static_cast<uint8_t*>(bytes)));
    GetQPixSuite()->Dispose(buffer);

    // The handle still holds the buffer disposed of above, so the null check shows that a failed
    // read clears it and leaves the caller nothing to dispose of.
    EXPECT_EQ(file->ReadCompressedFrame(1000, buffer, size), host::kNoFramePosition);
    EXPECT_EQ(buffer, nullptr);
}

TEST(MediaFileFrameReads, GroupHeadersGetTheirTimecode) {
    // The encoder writes the same timecode there, counted from 0.
    const std::string path = test_support::Clip("mpeg2-closed.mxf");
    const auto file = OpenClip(path);
    int groups = 0;
    for (int64_t frame = 0; frame < 60; ++frame) {
        const std::vector<uint8_t> written = ReadFrame(*file, frame);
        constexpr uint8_t kGroup[] = {0, 0, 1, 0xB8};
        const auto group = std::search(written.begin(), written.end(), std::begin(kGroup), std::end(kGroup));
        std::vector<uint8_t> bytes = written;
        if (group != written.end()) {
            ++groups;
            uint8_t* timecode = bytes.data() + (group - written.begin()) + 4;
            // An MPEG-2 group header has its start code and then 25 bits of timecode: three whole
            // bytes and the top bit of the fourth. Only these are spoilt here, since the flags in
            // the lower bits of the fourth byte are not the timecode's and have to survive.
            timecode[0] = timecode[1] = timecode[2] = 0xFF;
            timecode[3] ^= 0x80;
        }
        // Called for frames without a group header too, which have to come back unchanged.
        file->InsertTimeCodeIntoGOPHeader(frame, bytes);
        EXPECT_EQ(bytes, written) << frame;
    }
    // Without this count the loop would also pass if no frame had a group header.
    EXPECT_GE(groups, 5);

    // The start code and three bytes, one short of the four that hold the timecode, so nothing may
    // be written.
    std::vector<uint8_t> shortFrame = {0, 0, 1, 0xB8, 1, 2, 3};
    file->InsertTimeCodeIntoGOPHeader(0, shortFrame);
    EXPECT_EQ(shortFrame[4], 1);
}

TEST(MediaFileFrameReads, DataTracksGiveTheirPackets) {
    using namespace mxf_testing;
    const test_support::TemporaryFolder folder;
    const std::vector<Bytes> values = {AncValue({{.words = {0x61, 0x01, 1, 7}}}), AncValue({{.words = {0x43, 0x02}}})};
    WriteOP1a(folder / "anc.mxf", {Bytes(1000), Bytes(1000), Bytes(1000)}, {}, {.anc = values});
    const auto file = OpenClip(folder / "anc.mxf");
    for (const int64_t editUnit : {1, 0, 2}) {
        const auto packet = file->ReadDataTrackPacket(editUnit);
        ASSERT_TRUE(packet);
        file->CloseFile(); // the packet holds its value
        // Two values stand against three pictures. Edit unit 2 is expected to give the last value
        // again, as min(2, 1) = 1.
        const Bytes& expected = values[std::min<size_t>(editUnit, 1)];
        Bytes value(packet->length());
        packet->value().readValue(value.data(), value.size());
        EXPECT_EQ(value, expected);
        file->OpenFile(false);
    }
    EXPECT_EQ(file->ReadDataTrackPacket(3), nullptr);
    EXPECT_EQ(OpenClip(test_support::Clip("dnxhd.mxf"))->ReadDataTrackPacket(0), nullptr);
}

TEST(MediaFileFrameReads, FramesMayLieInAFileBesideTheMxfFile) {
    using namespace mxf_testing;
    const test_support::TemporaryFolder folder;
    const auto nameEssence = [](Metadata& metadata) {
        const Set& locator = metadata.Add("NetworkLocator").Put("URLString", u"essence.bin");
        metadata["CDCIEssenceDescriptor"].Put("Locators", std::vector<const Set*>{&locator});
    };
    WriteOP1a(folder / "server.mxf", std::vector<AccessUnit>(4, Bytes(1000)), {},
              {.company = u"Grass Valley", .product = u"K2", .index = IndexPlace::header, .adjust = nameEssence});
    const auto file = OpenClip(folder / "server.mxf");
    // The size of an edit unit is known only after opening, so essence.bin is written afterwards.
    // Opening thus has to work while that file does not exist yet.
    const uint32_t frameSize = file->mEditUnitByteCount;
    ASSERT_GT(frameSize, 0u);
    std::ofstream essence(folder / "essence.bin", std::ios::binary);
    // Each frame is filled with its own number, so a read at a wrong offset shows in the bytes.
    for (char frame = 0; frame < 4; ++frame) essence << std::string(frameSize, frame);
    essence.close();

    for (const uint8_t frame : {2, 0, 3, 1}) EXPECT_EQ(ReadFrame(*file, frame), Bytes(frameSize, frame));
    uint64_t size = 0, offset = 0;
    EXPECT_EQ(file->GetFrameInfo(4, size, offset), host::kNoFramePosition);
}
} // namespace MediaFileFrameReadsTest
