/*
 * Checks how MediaFileDescriptor treats camera raw clips. The first test writes small MXF files
 * partition by partition, opens each and compares the edit unit size that the descriptor has
 * measured with the sum of the packets written. The second opens no file: it hands settings
 * records straight to the descriptor and looks whether their gamma mode reaches the RDControlColor
 * object stored there.
 */
#include "CameraRaw/RDControlColor.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "host/HostRecords.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstring>

namespace MediaFileCameraRawTest {
using namespace Zarquin;
using namespace mxf_testing;

TEST(MediaFileCameraRaw, ArriRawFramesAreMeasured) {
    const KLV::Key picture("06.0e.2b.34.01.02.01.0d.0f.01.03.01.01.01.01.01");
    const KLV::Key sound("06.0e.2b.34.01.02.01.01.0d.01.03.01.16.01.03.01");
    const auto frame = [&](size_t size) { return Packet(picture, Bytes(size)) + Packet(sound, Bytes(100)); };
    // Key and length take 20 bytes in front of each value, so a picture of 3000 and a sound packet
    // of 100 bytes make 20 + 3000 + 20 + 100 = 3140.
    const uint32_t size = 20 + 3000 + 20 + 100;
    struct Case {
        const char* name;
        std::vector<Bytes> partitions;
        uint32_t byteCount;
    };
    // A first frame exactly 512 bytes longer than the second is still measured as 3140, while 511
    // bytes more give 3651. Sound ahead of the first picture doesn't count, and without a picture
    // the size is 0.
    const Case cases[] = {
        {"constant size", {frame(3000) + frame(3000)}, size},
        {"a longer first frame", {frame(3512) + frame(3000)}, size},
        {"another difference counts", {frame(3511) + frame(3000)}, size + 511},
        {"one frame", {frame(3000)}, size},
        {"a partition without essence first",
         {{}, Packet(sound, Bytes(9)), Packet(sound, Bytes(9)) + frame(3000)},
         size},
        {"no frame", {Packet(sound, Bytes(9))}, 0},
    };
    const test_support::TemporaryFolder folder;
    int number = 0;
    for (const Case& test : cases) {
        const std::string path = folder / (std::to_string(number++) + ".mxf");
        Metadata metadata;
        metadata.Add("Preface").Put("EssenceContainers",
                                    std::vector{UniversalLabel("06.0e.2b.34.04.01.01.0d.0f.01.02.01.01.01.01.00")});
        MxfFile writer(path);
        writer.StartPartition({.kind = PartitionKind::header});
        writer.WriteMetadata(metadata);
        for (const Bytes& essence : test.partitions) {
            writer.StartPartition({.kind = PartitionKind::body, .bodySID = 1});
            writer.Write(essence);
        }
        writer.StartPartition({.kind = PartitionKind::footer});
        writer.Finish();

        MediaFileDescriptor file(HSX::FromSystemPath(path), 0);
        // The second round reopens the same descriptor, so a size left over or added up from the
        // first would show.
        for (int round = 0; round < 2; ++round) {
            ASSERT_TRUE(file.OpenFile(false));
            EXPECT_EQ(file.mEditUnitByteCount, test.byteCount) << test.name;
            EXPECT_EQ(file.mVideoFormat->mCodec, 0x61727269u);
            file.CloseFile();
        }
    }
}

TEST(MediaFileCameraRaw, SonyFilesTakeTheColourSpaceOfTheirSettings) {
    struct Case {
        const char* name;
        std::vector<uint32_t> settings;
        uint32_t gammaMode;
    };
    // A record is taken when it starts with 4, has the Sony code and is complete; the others leave
    // the gamma mode at 0.
    const Case cases[] = {
        {"current record", {4, host::kSonyRawSettingsCode, 4, 2}, 2},
        {"old record", {3, host::kSonyRawSettingsCode, 4, 2}, 0},
        {"of another format", {4, host::kArriRawSettingsCode, 4, 2}, 0},
        {"cut short", {4, host::kSonyRawSettingsCode, 4}, 0},
        {"none", {}, 0},
    };
    for (const Case& test : cases) {
        MediaFileDescriptor file(u"/none", 0);
        const auto bytes = std::as_bytes(std::span(test.settings));
        const std::span settings(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
        // Until mSonyRawColor holds an object, even the complete record is turned down.
        EXPECT_FALSE(file.ApplySonyRawColorSpace(settings)) << "no Sony RAW file";
        file.mSonyRawColor.Set(std::make_shared<RDControlColor>());
        EXPECT_EQ(file.ApplySonyRawColorSpace(settings), test.gammaMode != 0) << test.name;
        EXPECT_EQ(file.mSonyRawColor->GetGammaMode(), test.gammaMode) << test.name;
    }
}
} // namespace MediaFileCameraRawTest
