/*
 * Checks how essence container labels are turned into a kind of essence and a way of wrapping, and
 * how the bit rate of MPEG-2 video is found. The labels come first from a table of endings put
 * behind a common prefix, then from the picture descriptors of real clips, whose header metadata
 * is loaded through a reader. For the bit rate a source of a single slice feeds one frame to the
 * analyzer, which has to be preloaded before it is asked.
 */
#include "mxf/GenericContainer.h"

#include "Reference.h"
#include "mxf/Partitions.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfFile.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <cstring>

namespace GenericContainerTest {
using namespace MSDK::Pro;
using namespace MSDK::Pro::GenericContainer;

TEST(MxfGenericContainer, LabelsTellWhatIsWrappedAndHow) {
    // Which byte tells the wrapping depends on the kind. For AVC it is the last: 10.60.01 is by
    // frame, 10.60.02 by clip. For sound it is the one in the middle, which also parts broadcast
    // wave from AES3: 06.01 and 06.02 are the former by frame and by clip, 06.03 and 06.04 the
    // latter.
    const struct {
        const char* name;
        const char* end; // of the label, from byte 13 on
        EssenceContainerInfo info;
    } kCases[] = {
        {"D-10", "01.01.01", {d10, frameWrapped}},
        {"D-10, picture only", "01.06.7f", {d10, frameWrapped}},
        {"DV by frame", "02.51.01", {dv, frameWrapped}},
        {"DV by clip", "02.51.02", {dv, clipWrapped}},
        {"MPEG video by frame", "04.60.01", {mpegVideo, frameWrapped}},
        {"MPEG video by clip", "04.60.02", {mpegVideo, clipWrapped}},
        {"uncompressed HD by frame", "05.02.29", {uncompressed, frameWrapped}},
        {"uncompressed HD by clip", "05.02.2a", {uncompressed, clipWrapped}},
        {"uncompressed by line", "05.01.03", {uncompressed, otherWrapped}},
        {"broadcast wave by frame", "06.01.00", {bwf, frameWrapped}},
        {"broadcast wave by clip", "06.02.00", {bwf, clipWrapped}},
        {"broadcast wave, custom", "06.08.00", {bwf, customWrapped}},
        {"AES3 by frame", "06.03.00", {aes3, frameWrapped}},
        {"AES3 by clip", "06.04.00", {aes3, clipWrapped}},
        {"AES3, custom", "06.09.00", {aes3, customWrapped}},
        {"A-law, custom", "0a.03.00", {aLaw, customWrapped}},
        {"JPEG 2000 by clip", "0c.02.00", {jpeg2000, clipWrapped}},
        {"JPEG 2000, fields", "0c.03.00", {jpeg2000, frameWrapped}},
        {"ancillary data", "0e.00.00", {anc, frameWrapped}},
        {"AVC by frame", "10.60.01", {avcByteStream, frameWrapped}},
        {"AVC by clip", "10.60.02", {avcByteStream, clipWrapped}},
        {"VC-3 by clip", "11.02.00", {vc3, clipWrapped}},
        {"timed text", "13.01.01", {timedText, frameWrapped}},
        {"ProRes", "1c.01.00", {proRes, frameWrapped}},
        {"JPEG XS, interlaced", "21.02.00", {jpegXS, frameWrapped}},
        {"JPEG XS by clip", "21.03.00", {jpegXS, clipWrapped}},
        {"multiple wrappings", "7f.01.00", {unknown, otherWrapped}},
    };
    for (const auto& c : kCases) {
        // The prefix holds bytes 0 to 12 and ends in a dot, so the three bytes of the ending
        // complete the 16 of a label.
        const std::string label = std::string("06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.") + c.end;
        const EssenceContainerInfo info = essenceContainerInfo(Types::UniversalLabel(label));
        EXPECT_EQ(info.kind, c.info.kind) << c.name;
        EXPECT_EQ(info.mapping, c.info.mapping) << c.name;
    }
    // The ending is that of AVC by frame, but bytes 8 and 9 are 0e.04 instead of 0d.01. The ending
    // must not be looked at under a foreign prefix, and the answer is the default one.
    EXPECT_EQ(essenceContainerInfo(Types::UniversalLabel("06.0e.2b.34.04.01.01.0a.0e.04.03.01.02.10.60.01")),
              EssenceContainerInfo());
}

TEST(MxfGenericContainer, PicturesOfClips) {
    constexpr std::pair<const char*, int32_t> kClips[] = {{"mpeg2-open.mxf", mpegVideo},
                                                          {"h264-long.mxf", avcByteStream},
                                                          {"dnxhd.mxf", vc3},
                                                          {"imx50.mxf", d10},
                                                          {"prores.mxf", proRes},
                                                          {"dv25.mxf", dv},
                                                          {"jpeg2000.mxf", jpeg2000}};
    for (const auto& [clip, kind] : kClips) {
        MXFIO::Reader reader(std::make_shared<DataIO::File::FileDataSource>(test_support::Clip(clip)),
                             mxf_testing::Definitions(), 0);
        const auto metadata = reader.headerPartition()->headerMetadata();
        int pictures = 0;
        // The cast also finds the classes derived from the picture descriptor, so one test serves
        // all clips whatever their codec.
        for (const auto& set : metadata->sets())
            if (const auto* picture =
                    dynamic_cast<const Metadata::Structural::GenericPictureEssenceDescriptor*>(set.get())) {
                ++pictures;
                EXPECT_EQ(essenceContainerInfo(*picture->essenceContainer()),
                          (EssenceContainerInfo{kind, frameWrapped}))
                    << clip;
            }
        // Without this count a clip in which no descriptor was found would pass unchecked.
        EXPECT_EQ(pictures, 1) << clip;
    }
}

TEST(MxfGenericContainer, BitRateOfMpeg2Video) {
    // Hands out its slice once: moving it away leaves null behind, so AtEnd() turns true and a
    // further NextSlice() gives null.
    struct OneSlice : DataIO::SliceSource {
        std::unique_ptr<DataIO::Slice> NextSlice() override { return std::move(slice); }
        uint64_t Position() const override { return 0; }
        bool AtEnd() const override { return !slice; }
        uint64_t TotalSize() const override { return 0; }
        std::unique_ptr<DataIO::Slice> slice;
    };
    // Gives 0 when the analyzer can't preload, so that a failure and a missing bit rate look alike
    // to the checks below.
    const auto bitrate = [](const std::vector<uint8_t>& frame) -> uint64_t {
        const auto block = DataIO::Memory::MemoryBlockFactory::create(frame.size());
        std::memcpy(block->data(), frame.data(), frame.size());
        const auto source = std::make_shared<OneSlice>();
        source->slice = std::make_unique<DataIO::Slice>(block, 0, frame.size());
        MPEG::MPEG2Video::MPEG2VideoEssenceAnalyzer analyzer(source, false, 0xE0);
        return analyzer.preload() ? analyzer.bitrate() : 0;
    };
    EXPECT_EQ(bitrate(reference::EssenceOf(test_support::Clip("imx50.mxf")).packets.at(0).bytes), 50'000'000u);
    // 300 Mbit/s need the extension.
    EXPECT_EQ(bitrate({0, 0, 1, 0xB3, 0x78, 0x04, 0x38, 0x33, 0xDC, 0x6C, 0x20, 0x00, //
                       0, 0, 1, 0xB5, 0x14, 0x82, 0x00, 0x05, 0x00, 0x00}),
              300'000'000u);
    // A header cut off after five bytes must give no rate instead of a read past the end.
    EXPECT_EQ(bitrate({0, 0, 1, 0xB3, 0x78}), 0u);
}
} // namespace GenericContainerTest
