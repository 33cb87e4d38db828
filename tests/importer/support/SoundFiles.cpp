/*
 * Lets tests run single steps of the importer on sound files and read the samples back. OpenSound
 * has a SoundImporter describe the sound and stores that description in the file descriptor, from
 * which ReadSound then takes channel count and sample size. So ReadSound needs a descriptor whose
 * audio info has been set. TakeTracksOf works earlier, on metadata that still has to be written.
 */
#include "importer/support/SoundFiles.h"

#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "host/HostApplication.h"
#include "importer/support/HeaderMetadata.h"

#include <gtest/gtest.h>

#include <cstring>

namespace test_support {

namespace {

// Does no work of its own: the flags set by MakePictures are all it carries, and Clone gives null,
// so a step that needs a copy cannot be tested with it.
struct Pictures final : Zarquin::EssenceDescriptor {
    bool Analyze() override { return true; }
    std::shared_ptr<EssenceDescriptor> Clone(const Zarquin::EssenceFileContext&, const host::VideoInformationRecord&,
                                             std::shared_ptr<Zarquin::IEssenceDescriptorSupport>) const override {
        return nullptr;
    }
};

} // namespace

std::shared_ptr<Zarquin::EssenceDescriptor> MakePictures(uint32_t streamFlags, uint32_t opAtomKind) {
    auto pictures = std::make_shared<Pictures>();
    pictures->mStreamFlags = streamFlags;
    pictures->mOpAtomKind = opAtomKind;
    return pictures;
}

SoundImporter::SoundImporter() {
    SetStdParms(host::GetStandardParameters());
    ::Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
}

void TakeTracksOf(const std::vector<std::string>& paths, mxf_testing::Metadata& metadata) {
    for (const std::string& path : paths) {
        const auto other = ReadHeaderMetadata(path);
        const auto* storage = MSDK::Pro::Metadata::Structural::findPreface(other)->contentStorage();
        // The clip refers to the other file by the package ID of its first essence container;
        // further containers are not looked at.
        const auto& clip =
            metadata.Add("SourceClip").Put("SourcePackageID", *storage->essenceContainerData(0)->linkedPackageUID());
        const auto& sequence = metadata.Add("Sequence").Put("StructuralComponents", {&clip});
        metadata["MaterialPackage"].Append("Tracks", metadata.Add("TimelineTrack").Put("Sequence", sequence));
    }
}

std::shared_ptr<Zarquin::MediaFileDescriptor> OpenSound(const std::string& path, uint32_t streamFlags,
                                                        const SoundImporter::VideoTiming& timing) {
    auto file = std::make_shared<Zarquin::MediaFileDescriptor>(HSX::FromSystemPath(path), 0);
    Zarquin::TrackAudioInfo info;
    // A failure is recorded but does not stop the function, so the caller gets a descriptor even
    // then, with whatever info holds.
    EXPECT_EQ(SoundImporter().GetAudioSourceInfo(file, MakePictures(streamFlags), info, nullptr, timing, nullptr), 0);
    file->SetTrackAudioInfo(info);
    return file;
}

std::vector<int32_t> ReadSound(Zarquin::MediaFileDescriptor& file, int64_t start, uint32_t count) {
    const auto info = file.mTrackAudioInfo.Get();
    const uint32_t size = info->GetBytesPerSample();
    // Widening count first keeps the product from overflowing 32 bits.
    std::vector<uint8_t> bytes(size_t{count} * info->mNumChannels * size);
    int32_t read = 0;
    EXPECT_EQ(file.ReadAudioData(start, count, bytes.data(), read), 0);
    // Sized by what was read, not by what was asked for, so a read past the end gives a shorter
    // result.
    std::vector<int32_t> samples(size_t(read) * info->mNumChannels);
    // The bytes go to the end of each little-endian integer, the rest stays zero: the three bytes
    // 56 34 12 become 0x12345600.
    for (size_t i = 0; i < samples.size(); ++i)
        std::memcpy(reinterpret_cast<char*>(&samples[i]) + sizeof(int32_t) - size, &bytes[i * size], size);
    return samples;
}

} // namespace test_support
