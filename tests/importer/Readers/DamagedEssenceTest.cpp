/*
 * Damages copies of two small clips, one OP1a and one OP1b, by cutting them and overwriting bytes,
 * and lets each reader of kReaders and FetchAll loose on every copy. A reader may give nothing,
 * give bytes that no longer make sense or throw a BaseException. Another kind of exception, a
 * crash or more bytes than the file could hold fails the test.
 */
#include "HSX/AsyncFileReader.h"
#include "HSX/File.h"
#include "ReaderTests.h"
#include "Readers/ClipWrappedReaders.h"
#include "Readers/CustomAsyncReader.h"
#include "Readers/Op1bAudioElementReader.h"
#include "Readers/RawFormatReaders.h"
#include "mxf/Exceptions.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>

namespace DamagedEssenceTest {
using namespace Zarquin;
using namespace reader_tests;

namespace {

using Reader = std::unique_ptr<MSDK::Pro::MXFIO::ElementReader>;

template <class T, class... Arguments>
Reader Make(const std::string& path, const Arguments&... arguments) {
    return std::make_unique<T>(Open(path), arguments...);
}

std::shared_ptr<HSX::AsyncFileReader> OpenAsync(const std::string& path) {
    auto file = std::make_shared<HSX::AsyncFileReader>();
    // The result is not looked at: a file that did not open is one more state in which the reader
    // must end in an error or nothing.
    file->Open(HSX::FromSystemPath(path));
    return file;
}

void FetchAll(const std::string& path) {
    CustomAsyncAudioReader audio(Open(path), OpenAsync(path));
    Bytes samples(30000 * 4);
    uint32_t read = 0;
    audio.FetchAudio(30000, 2, 100, samples.data(), read);
    // The buffer has room for just the 30000 sample frames asked for, so a larger count would mean
    // writing behind it.
    EXPECT_LE(read, 30000u);
}

// Functions instead of finished readers, because a constructor may already throw on a damaged file
// and has to run inside the try block.
const std::function<Reader(const std::string&)> kReaders[] = {
    [](const std::string& path) { return Make<CustomClipWrappedVideoElementReader>(path); },
    [](const std::string& path) { return Make<CustomClipWrappedAudioElementReader>(path); },
    [](const std::string& path) { return Make<CustomOp1bAudioElementReader>(path, 2u); },
    [](const std::string& path) { return Make<ArriRawReader>(path, 400u); },
    [](const std::string& path) { return Make<CustomAsyncVideoReader>(path, OpenAsync(path)); },
};

} // namespace

TEST(DamagedEssence, EndsInErrorsOrNothing) {
    const test_support::TemporaryFolder folder;
    const std::vector<mxf_testing::AccessUnit> pictures(8, mxf_testing::AccessUnit(Bytes(300)));
    const std::vector<mxf_testing::SoundTrack> sound(2, {.sampleRate = 2000});
    mxf_testing::WriteOP1a(folder / "op1a.mxf", pictures, sound, {.index = mxf_testing::IndexPlace::header});
    mxf_testing::WriteOP1b(folder / "op1b.mxf", pictures, sound);

    // The seed is the default one, so each run does the same damage. All rounds draw from this one
    // generator, so a round can be repeated only together with those before it.
    std::minstd_rand random;
    for (const char* clip : {"op1a.mxf", "op1b.mxf"})
        for (int round = 0; round < 60; ++round) {
            SCOPED_TRACE(testing::Message() << clip << " " << round);
            const std::string path = folder / "damaged.mxf";
            std::filesystem::copy_file(folder / clip, path, std::filesystem::copy_options::overwrite_existing);
            const uint64_t size = std::filesystem::file_size(path);
            // Every third round cuts the file to between 0 and size - 1 bytes. The size from
            // before the cut still limits the writes below, which may make the file longer again
            // but never longer than size.
            if (round % 3 == 0) std::filesystem::resize_file(path, random() % size);
            std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
            // Rounds 20 and 40 write no byte and are not cut, so the readers also meet a whole
            // copy.
            for (int i = 0; i < round % 20; ++i) file.seekp(random() % size).put(static_cast<char>(random()));
            // Brings the buffered bytes to the file before the readers open it.
            file.close();

            for (const auto& make : kReaders) try {
                    const Reader reader = make(path);
                    // There are 8 pictures: 7 is the last edit unit, 8 lies just behind it, and
                    // UINT64_MAX overflows a position that is multiplied without a check.
                    for (const uint64_t editUnit : {uint64_t{0}, uint64_t{1}, uint64_t{7}, uint64_t{8}, UINT64_MAX}) {
                        reader->seek(editUnit);
                        EXPECT_LE(Next(*reader).size(), size);
                    }
                } catch (const MSDK::Pro::Exceptions::BaseException&) {
                }
            try {
                FetchAll(path);
            } catch (const MSDK::Pro::Exceptions::BaseException&) {
            }
        }
}
} // namespace DamagedEssenceTest
