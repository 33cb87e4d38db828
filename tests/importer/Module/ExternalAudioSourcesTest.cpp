/*
 * Writes an MXF file whose sound lies in raw files beside it, named by locators, and checks which
 * of them become audio files of the segment and what is read from them. The test puts the sound
 * files into the folder first, because FindSound writes the clip and searches for its companions
 * in one go. The samples follow a known pattern, so each value read can be traced back to its
 * byte.
 */
#include "Clips/ParentMediaContainer.h"
#include "HSX/File.h"
#include "importer/support/SoundFiles.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>

namespace ExternalAudioSourcesTest {
using namespace Zarquin;
using namespace mxf_testing;

namespace {

/// The sound that a server's file names, by its URLs, beside the file's pictures.
std::vector<std::shared_ptr<MediaFileDescriptor>> FindSound(const test_support::TemporaryFolder& folder,
                                                            const std::vector<const char16_t*>& urls, uint32_t bits) {
    WriteOP1b(folder / "server.mxf", std::vector<AccessUnit>(10, Bytes(500)), {{.channels = 2, .bits = bits}},
              {.company = u"Grass Valley", .product = u"K2", .adjust = [&](Metadata& metadata) {
                   // Each URL becomes a locator of its own in the sound descriptor, in the order
                   // of the list.
                   for (const char16_t* url : urls)
                       metadata["WaveAudioEssenceDescriptor"].Append(
                           "Locators", metadata.Add("NetworkLocator").Put("URLString", url));
               }});
    const std::u16string path = HSX::FromSystemPath(folder / "server.mxf");
    const auto segment = std::make_shared<MediaSegment>(path, 0, 0);
    EXPECT_TRUE(segment->OpenFiles(path));
    host::FileInformationRecord record{};
    record.hasVideo = 1;
    // The second call must not list the files again: one URL still has to end in one file.
    for (int stream = 0; stream < 2; ++stream) // the host has the clip described once for each
        test_support::SoundImporter().FindCompanionAudioFiles(segment, {}, record);
    // The list is copied out, because the segment is given up when the function returns.
    return *segment->mAudioFiles.Get();
}

TEST(ExternalAudioSources, SamplesLieInFilesOfTheirOwn) {
    struct Case {
        std::vector<const char16_t*> urls;
        uint32_t bits;
        size_t files;
        uint32_t channels; ///< of the first file
    };
    for (const Case& row : {Case{{u"SOUND.pcm"}, 16, 1, 2},
                            {{u"SOUND.pcm", u"other.pcm"}, 24, 2, 2},
                            {{u"sub/SOUND.pcm"}, 16, 1, 0}, // not the name of the file alone
                            {{u"SOUND.pcm"}, 8, 0, 0},
                            {{u"missing.pcm"}, 16, 0, 0},
                            {{u"../SOUND.pcm"}, 16, 0, 0}}) {
        SCOPED_TRACE(row.bits * 10 + row.files);
        const test_support::TemporaryFolder folder;
        std::filesystem::create_directory(folder / "sub");
        std::string samples;
        // The bytes count from 0 to 250 and start over. As 251 is prime, the pattern does not line
        // up with samples of two or three bytes, so a read from a wrong place shows.
        for (int i = 0; i < 8000; ++i) samples += static_cast<char>(i % 251);
        for (const char* name : {"SOUND.pcm", "other.pcm", "sub/SOUND.pcm"})
            std::ofstream(folder / name, std::ios::binary) << samples;

        const auto files = FindSound(folder, row.urls, row.bits);
        ASSERT_EQ(files.size(), row.files);
        if (files.empty()) continue;
        const auto info = files[0]->mTrackAudioInfo.Get();
        ASSERT_EQ(info->mNumChannels, row.channels);
        // The file is listed but has no channels, so there is no sound to compare.
        if (row.channels == 0) continue;
        // The length follows the clip, ten pictures of 1920 samples, and not the sound file: its
        // 8000 bytes hold only 2000 samples for each of two 16-bit channels.
        EXPECT_EQ(info->mDurationInSamples, 19200);
        // Fifty samples from sample 100 on, for two channels, make 100 interleaved values, the
        // first of which is value 200 of the file.
        const auto read = test_support::ReadSound(*files[0], 100, 50);
        ASSERT_EQ(read.size(), 100u);
        const uint32_t size = row.bits / 8;
        // Only the top byte of each value is compared, which is the last one of a little-endian
        // sample. With 16 bits the first value lies in bytes 400 and 401, and 401 % 251 gives 150;
        // with 24 bits its top byte is 602, which holds 100.
        for (uint32_t i = 0; i < 100; ++i)
            ASSERT_EQ(static_cast<uint8_t>(read[i] >> 24), static_cast<uint8_t>(samples[(200 + i) * size + size - 1]));
        // Once the sound file is gone, opening it again has to fail.
        std::filesystem::remove(folder / "SOUND.pcm");
        EXPECT_FALSE(files[0]->OpenFile(false));
    }
}

} // namespace
} // namespace ExternalAudioSourcesTest
