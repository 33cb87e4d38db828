/*
 * Checks that a length claimed in a file is not turned into memory. WriteHugePicture() makes a
 * sparse file in which 50 index entries lead to one packet of 500,000,000 bytes, the test opens it
 * and asks for pictures, and GetPeakMemory() reads what the process used at most. That peak never
 * falls again, so the test runs in a process of its own.
 */
#include "importer/support/HostedClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/OwnProcess.h"
#include "support/TemporaryFolder.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

namespace ClaimedLengthsTest {
using namespace mxf_testing;

namespace {

/// A clip of many pictures, all of them the same one, which takes half a gigabyte but no space on the disk.
void WriteHugePicture(const std::filesystem::path& path, const ClipOptions& options) {
    constexpr uint64_t kPictures = 50, kSize = 500'000'000;
    OP1aWriter clip(path, {}, options);
    const std::vector<AccessUnit> small(1, Bytes(1000, 1));
    clip.Append(small);
    clip.File().StartPartition({.bodySID = 1, .indexSID = 129});
    IndexSegment index{.duration = kPictures};
    // All entries carry the same offset, the place in the stream where the huge packet comes next.
    // They are therefore filled in before that packet is written.
    for (uint64_t i = 0; i < kPictures; ++i)
        index.entries.push_back({.flags = uint8_t(i ? 0x22 : 0xC0), .streamOffset = clip.File().StreamOffset()});
    clip.File().WriteIndex(index);
    // Keeps the key and the first byte of the nine-byte length, which says that eight bytes
    // follow; those eight are then replaced by the claimed size.
    Bytes header = Packet(options.pictureKey, {}, 9);
    header.resize(KLV::Key::kSize + 1);
    clip.File().Write(header + Number(kSize, 8) + Bytes(1000, 1));
    // Only 1000 bytes of the picture are written. The rest is a hole that reads as zeros, so the
    // claimed length does fit into the file.
    std::filesystem::resize_file(path, std::filesystem::file_size(path) + kSize);
}

/// Of this process, in kilobytes.
int64_t GetPeakMemory() {
    std::ifstream status("/proc/self/status");
    std::string name;
    int64_t size = 0;
    // Reads word by word; the number stands right after the name "VmHWM:".
    while (status >> name)
        if (name == "VmHWM:" && status >> size) return size;
    throw std::runtime_error("the system does not tell");
}

} // namespace

TEST(ClaimedLengths, OfPicturesCostNoMemory) {
    test_support::InProcessOfItsOwn([] {
        const test_support::TemporaryFolder folder;
        const test_support::HostedImporter importer;
        for (const UniversalLabel& coding : {coding::kMPEG2, coding::kAVCHigh, coding::kAVCIntra100}) {
            // The writer is told to make no index, as WriteHugePicture() adds its own; the
            // duration matches its 50 entries.
            WriteHugePicture(folder / "clip.mxf", {.pictureCoding = coding, .duration = 50, .index = IndexPlace::none});
            test_support::HostedClip clip(importer, folder / "clip.mxf");
            ASSERT_EQ(clip.Open(), host::kNoError);
            ASSERT_EQ(clip.Describe(), host::kNoError);
            for (const int64_t frame : {0, 5, 30})
                EXPECT_FALSE(clip.GetPicture(frame, {1920, 1080, MakePixelFormatName("bgra")}));
        }
        // One picture of 500,000,000 bytes held in memory would be about 488,000 kilobytes and
        // break this limit by itself.
        EXPECT_LT(GetPeakMemory(), 400'000);
    });
}
} // namespace ClaimedLengthsTest
