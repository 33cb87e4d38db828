#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <random>

namespace DamagedFilesTest {
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

namespace {

/// A small file with all kinds of partitions, index entries and two tracks.
std::vector<uint8_t> SmallFile() {
    const test_support::TemporaryFolder folder;
    mxf_testing::ClipOptions options;
    options.editUnitsPerPartition = 3;
    mxf_testing::WriteOP1a(folder / "clip.mxf", std::vector<mxf_testing::AccessUnit>(10, mxf_testing::Bytes(50)),
                           {{.sampleRate = 250}}, options);
    std::ifstream file(folder / "clip.mxf", std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void Read(const std::vector<uint8_t>& bytes) { LLVMFuzzerTestOneInput(bytes.data(), bytes.size()); }

} // namespace

// Memory errors show under the sanitizers, endless loops as a test that does not end.

TEST(MxfDamagedFiles, CutOffAnywhere) {
    const std::vector<uint8_t> file = SmallFile();
    for (size_t size = 0; size < file.size(); size += 7) Read({file.begin(), file.begin() + size});
}

TEST(MxfDamagedFiles, RandomBytesChanged) {
    const std::vector<uint8_t> sound = SmallFile();
    std::minstd_rand random(1);
    for (int round = 0; round < 500; ++round) {
        std::vector<uint8_t> file = sound;
        for (int change = 0; change < 1 + round % 8; ++change)
            file[random() % file.size()] = round % 3 ? static_cast<uint8_t>(random()) : 0xFF;
        Read(file);
    }
}
} // namespace DamagedFilesTest
