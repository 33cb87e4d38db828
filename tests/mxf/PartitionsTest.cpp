#include "mxf/Partitions.h"

#include "Reference.h"
#include "mxf/Exceptions.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <set>

using namespace MSDK::Pro;

namespace {

// Several body partitions; essence in the header partition; one element for the whole clip; sound alone.
constexpr const char* kLayouts[] = {"h264-long.mxf", "mpeg2-ntsc.mxf",   "prores.mxf",      "dnxhd.mxf",
                                    "imx50.mxf",     "opatom-video.mxf", "opatom-audio.mxf"};

std::shared_ptr<DataIO::File::FileDataSource> Open(const std::string& path) {
    return std::make_shared<DataIO::File::FileDataSource>(path);
}

std::vector<reference::Partition> PartitionsOf(MXFIO::Reader& reader) {
    std::vector<reference::Partition> found;
    for (const MXFIO::Partition* partition = reader.headerPartition(); partition;
         partition = reader.nextPartition(*partition)) {
        const Packs::PartitionPack& pack = partition->pack();
        found.push_back({partition->partitionAbsoluteOffset(), pack.previousPartition(), pack.footerPartition(),
                         pack.indexSID(), pack.bodySID()});
    }
    return found;
}

} // namespace

TEST(MxfPackets, AreWhereAnotherDemuxerFindsThem) {
    for (const char* clip : kLayouts) {
        const std::string path = test_support::Clip(clip);
        std::set<reference::Packet> ours;
        const auto source = Open(path);
        KLV::Reader reader(source);
        uint64_t end = 0;
        while (!source->endOfStream()) {
            const auto packet = reader.nextKLV();
            EXPECT_GE(packet->keyAbsoluteOffset(), end) << clip;
            end = packet->keyAbsoluteOffset() + packet->klvLength();
            ours.insert({packet->keyAbsoluteOffset(), packet->length()});
            packet->value().discard();
        }
        EXPECT_EQ(end, std::filesystem::file_size(path)) << clip;

        for (const reference::Packet& packet : reference::StructureOf(path).packets) {
            source->seek(packet.offset);
            EXPECT_TRUE(KLV::isFill(KLV::readHeader(*source).key) || ours.contains(packet)) << clip << packet.offset;
        }
    }
}

TEST(MxfPartitions, AreTheSameWithoutRandomIndexPackAndFooter) {
    const test_support::TemporaryFolder folder;
    for (const char* clip : kLayouts) {
        const std::string path = test_support::Clip(clip);
        auto expected = reference::StructureOf(path).partitions;
        ASSERT_GE(expected.size(), 2u);

        MXFIO::Reader2 listed(Open(path), nullptr, 0);
        ASSERT_TRUE(listed.loadRIP()) << clip;
        EXPECT_EQ(listed.rip()->size(), expected.size()) << clip;
        EXPECT_EQ(PartitionsOf(listed), expected) << clip;
        EXPECT_EQ(listed.lastPartition()->partitionAbsoluteOffset(), expected.back().offset) << clip;

        MXFIO::Reader2 chained(Open(path), nullptr, 0);
        EXPECT_EQ(PartitionsOf(chained), expected) << clip;
        EXPECT_EQ(chained.lastPartition()->partitionAbsoluteOffset(), expected.back().offset) << clip;
        EXPECT_EQ(chained.footerPartition(), chained.lastPartition()) << clip;

        const std::string cut = folder / clip;
        std::filesystem::copy_file(path, cut);
        std::filesystem::resize_file(cut, expected.back().offset);
        expected.pop_back();
        MXFIO::Reader2 walked(Open(cut), nullptr, 0);
        EXPECT_FALSE(walked.loadRIP()) << clip;
        EXPECT_EQ(walked.footerPartition(), nullptr) << clip;
        EXPECT_EQ(PartitionsOf(walked), expected) << clip;
        EXPECT_EQ(walked.lastPartition(UINT64_MAX)->partitionAbsoluteOffset(), expected.back().offset) << clip;
    }
}
