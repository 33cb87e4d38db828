/*
 * Checks that the scanner finds the partitions of a file that grows, is very long or has a damaged
 * chain of partition packs. GenerateRIP does the search and may be called again to go on with it;
 * the partition list, the last partition and the random index pack then show what it has found.
 * The expected offsets come from the file's own random index pack or from the writer that made the
 * file.
 */
#include "FileModel/PartitionScanner.h"

#include "mxf/Partitions.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iterator>

namespace PartitionScannerTest {
using namespace MSDK::Pro;
using OffsetMap = Packs::RandomIndexPack::OffsetMap;

namespace {

constexpr uint64_t kLimit = 500 << 20;
// The test of the border places its pack by this number, so it says something only while the
// scanner reads in blocks of this size.
constexpr uint64_t kBlockSize = 1 << 20;
/// Key, length and the numbers of a partition pack: less than that is no partition yet.
constexpr uint64_t kPackHeadSize = 16 + 4 + 64;

std::string ReadAll(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

/// What the file's own random index pack says.
OffsetMap GetPartitions(const std::string& path) {
    MXFIO::Reader reader(std::make_shared<DataIO::File::FileDataSource>(path), nullptr, 65536);
    EXPECT_TRUE(reader.loadRIP()) << path;
    return reader.rip()->offsetIndexedMap();
}

} // namespace

TEST(PartitionScanner, FollowsAFileWhileItGrows) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "growing.mxf";
    // Several partitions over many megabytes, and few in less than one.
    for (const char* clip : {"mpeg2-ntsc.mxf", "opatom-audio.mxf"}) {
        const std::string bytes = ReadAll(test_support::Clip(clip));
        const OffsetMap all = GetPartitions(test_support::Clip(clip));
        std::vector<uint64_t> sizes = {bytes.size() / 3, bytes.size()};
        // Two lengths for each partition: at offset + 20 only key and length are there and the
        // partition must not be listed, at offset + 84 it must be. For the first one, at 0, these
        // are 20 and 84 bytes.
        for (const auto& [offset, bodySID] : all) sizes.insert(sizes.end(), {offset + 20, offset + kPackHeadSize});
        // In rising order, because one scanner follows the file through all these lengths and it
        // must only grow.
        std::ranges::sort(sizes);

        PartitionScanner scanner(HSX::FromSystemPath(path));
        for (const uint64_t size : sizes) {
            std::ofstream(path, std::ios::binary) << bytes.substr(0, size);
            // This call must not spoil the state for the next one, which has to find everything.
            scanner.GenerateRIP(kLimit, std::chrono::milliseconds(-1)); // has no time to look
            scanner.GenerateRIP(kLimit);
            OffsetMap expected = all;
            std::erase_if(expected, [&](const auto& entry) { return entry.first + kPackHeadSize > size; });
            EXPECT_EQ(scanner.BuildRandomIndexPack()->offsetIndexedMap(), expected) << clip << " at " << size;
        }
    }
}

TEST(PartitionScanner, FindsAPackAcrossTheBorderOfTwoBlocks) {
    using namespace mxf_testing;
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    // The file ends at packOffset + 1 MiB + shift, so the last block, counted back from the end,
    // begins at packOffset + shift. With -16 it begins 16 bytes before the pack, with 0 exactly at
    // it, and with 1 it misses the first byte of the key.
    for (const int64_t shift : {-17, -16, -15, -8, -1, 0, 1}) {
        MxfFile file(path);
        file.StartPartition({.kind = PartitionKind::header});
        const uint64_t packOffset = file.FileOffset();
        file.StartPartition({.kind = PartitionKind::body, .bodySID = 7});
        file.Write(Bytes(packOffset + kBlockSize + shift - file.FileOffset()));

        PartitionScanner scanner(HSX::FromSystemPath(path));
        scanner.GenerateRIP(kLimit);
        ASSERT_TRUE(scanner.GetLastPartition());
        EXPECT_EQ(scanner.GetLastPartition()->mThisPartition, packOffset) << shift;
        EXPECT_EQ(scanner.GetPartitionList().size(), 2u);
    }
}

TEST(PartitionScanner, FindsTheStartOfALongRecording) {
    using namespace mxf_testing;
    const test_support::TemporaryFolder folder;
    MxfFile file(folder / "clip.mxf");
    constexpr size_t kPartitions = 4 * 3600; // one a second
    file.StartPartition({.kind = PartitionKind::header});
    // Starts at 1 because the header partition is the first of the 14,400.
    for (size_t i = 1; i < kPartitions; ++i) file.StartPartition({.bodySID = 1});
    // A failing ASSERT leaves only this lambda, not the whole test.
    const auto expectAll = [&](PartitionScanner& scanner) {
        const auto list = scanner.GetPartitionList();
        ASSERT_EQ(list.size(), kPartitions);
        EXPECT_EQ(list.front().mThisPartition, 0u);
        EXPECT_TRUE(std::ranges::is_sorted(list, {}, &PartitionScanner::PartitionRecord::mThisPartition));
    };
    PartitionScanner scanner(HSX::FromSystemPath(folder / "clip.mxf"));
    EXPECT_TRUE(scanner.GenerateRIP(kLimit));
    expectAll(scanner);
    // A scan that had too little time goes on the next time.
    PartitionScanner hasty(HSX::FromSystemPath(folder / "clip.mxf"));
    // Each call must keep what the earlier ones found, or the loop would never get to the end. The
    // limit of 1000 calls stops it in that case.
    for (int time = 0; !hasty.GenerateRIP(kLimit, std::chrono::milliseconds(20)); ++time) ASSERT_LT(time, 1000);
    expectAll(hasty);
}

TEST(PartitionScanner, DamagedChainsEnd) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "damaged.mxf";
    const std::string bytes = ReadAll(test_support::Clip("mpeg2-ntsc.mxf"));
    const OffsetMap all = GetPartitions(test_support::Clip("mpeg2-ntsc.mxf"));
    const uint64_t footer = all.rbegin()->first;
    // Behind the key (16 bytes) and the length (4) stand two version numbers, the KAG size and the
    // pack's own offset, 2 + 2 + 4 + 8 bytes.
    constexpr size_t kPreviousPartition = 16 + 4 + 16;
    for (const uint64_t previous : {footer, footer + 1, uint64_t{1}, uint64_t{0}, UINT64_MAX}) {
        std::string damaged = bytes;
        // Writes the number with its highest byte first, as MXF stores it.
        for (int i = 0; i < 8; ++i)
            damaged[footer + kPreviousPartition + i] = static_cast<char>(previous >> (56 - 8 * i));
        std::ofstream(path, std::ios::binary) << damaged;
        PartitionScanner scanner(HSX::FromSystemPath(path));
        scanner.GenerateRIP(kLimit);
        // The footer is always found. An offset of 0 leads on to the header partition, which makes
        // two; the other values point at the footer itself, behind it or to a place without a
        // pack, and the search stops there.
        EXPECT_EQ(scanner.GetPartitionList().size(), previous == 0 ? 2u : 1u) << previous;
    }

    // The first pack claims another place than its own, so that the one before it seems to be itself.
    std::string damaged = bytes;
    // This is the last byte of the pack's own offset, so the header partition at 0 now claims to
    // be at 1. All partitions must be found nevertheless.
    damaged[kPreviousPartition - 1] = 1;
    std::ofstream(path, std::ios::binary) << damaged;
    PartitionScanner scanner(HSX::FromSystemPath(path));
    scanner.GenerateRIP(kLimit);
    EXPECT_EQ(scanner.GetPartitionList().size(), all.size());
}
} // namespace PartitionScannerTest
