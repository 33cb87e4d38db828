#include "Clips/ParentMediaContainer.h"
#include "HSX/File.h"
#include "host/HostApplication.h"
#include "importer/support/SoundFiles.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <typeinfo>

namespace CompanionAudioTest {
using namespace Zarquin;
using namespace mxf_testing;
using test_support::SoundImporter;

namespace {

using Names = std::vector<std::string>;

/// Files of one clip: their pictures and each of their sound tracks for itself.
class ClipFolder {
public:
    std::string operator/(const std::string& name) const { return mFolder / name; }

    /// The sound goes on for so many samples. The clip may take tracks from the packages of other files.
    void AddSound(const std::string& name, size_t samples = 4800, uint32_t sampleRate = 48000,
                  const Names& otherFiles = {}) {
        std::filesystem::create_directories(std::filesystem::path(mFolder / name).parent_path());
        WriteOPAtom(mFolder / name, SoundTrack{.sampleRate = sampleRate, .samples = Bytes(2 * samples)},
                    {.adjust = TakeTracksOf(otherFiles)});
    }
    /// Its tracks come from the packages of these files.
    void AddPictures(const std::string& name, const Names& soundFiles) {
        std::filesystem::create_directories(std::filesystem::path(mFolder / name).parent_path());
        WriteOPAtom(mFolder / name, {Bytes(1000), Bytes(1000)}, {.adjust = TakeTracksOf(soundFiles)});
    }

    /// Names of the sound files that the importer finds, as a host would ask. A host may name files itself.
    Names Find(const std::string& name, uint32_t kind = EssenceDescriptor::kCompanionsInSameFolder,
               const char16_t* hostText = nullptr, bool hasVideo = true) const {
        SoundImporter importer;
        importer.mContainer->mEssenceDescriptor.Set(test_support::MakePictures(0, kind));
        const std::u16string path = HSX::FromSystemPath(mFolder / name);
        const auto segment = std::make_shared<MediaSegment>(path, 0, 0);
        EXPECT_TRUE(segment->OpenFiles(path));
        host::FileInformationRecord record{};
        record.hasVideo = hasVideo;
        const host::MemoryFunctions& memory = *host::GetStandardParameters()->suites->memory;
        if (hostText) {
            const size_t bytes = 2 * std::u16string_view(hostText).size() + 2;
            record.privateData = std::memcpy(memory.Allocate(bytes), hostText, bytes);
        }
        const std::shared_ptr<void> owner(record.privateData, [&](void* block) { memory.Release(block); });
        importer.FindCompanionAudioFiles(segment, {25, 1, 2, 1}, record);
        Names found;
        for (const auto& file : *segment->mAudioFiles.Get())
            found.push_back(
                std::filesystem::path(HSX::ToSystemPath(file->mFilePath)).lexically_relative(mFolder.Path()));
        return found;
    }

private:
    std::function<void(Metadata&)> TakeTracksOf(const Names& files) const {
        return [this, files](Metadata& metadata) {
            std::vector<std::string> paths;
            for (const std::string& file : files) paths.push_back(mFolder / file);
            test_support::TakeTracksOf(paths, metadata);
        };
    }

    const test_support::TemporaryFolder mFolder;
};

TEST(CompanionAudio, FilesOfTheClipAreFoundByTheirPackages) {
    ClipFolder folder;
    for (const char* name :
         {"V01.mxf", "A01.mxf", "A02.mxf", "foreign.mxf", "Interview_12345678.mxf", "x_12345678.mxf"})
        folder.AddSound(name);
    folder.AddSound("longer.mxf", 9600);
    folder.AddSound("slower.mxf", 4800, 44100);

    folder.AddPictures("own.mxf", {});
    EXPECT_EQ(folder.Find("own.mxf"), Names());
    folder.AddPictures("C0001V01.mxf", {"A02.mxf", "A01.mxf"});
    EXPECT_EQ(folder.Find("C0001V01.mxf"), (Names{"A01.mxf", "A02.mxf"}));
    EXPECT_EQ(folder.Find("C0001V01.mxf", EssenceDescriptor::kNoCompanions), Names());
    folder.AddPictures("other formats.mxf", {"A01.mxf", "longer.mxf", "slower.mxf"});
    EXPECT_EQ(folder.Find("other formats.mxf"), Names{"A01.mxf"});
    // Names with a part in common leave out the others.
    folder.AddPictures("Take.V1_12345678.mxf", {"A01.mxf", "Interview_12345678.mxf", "x_12345678.mxf"});
    EXPECT_EQ(folder.Find("Take.V1_12345678.mxf"), (Names{"Interview_12345678.mxf", "x_12345678.mxf"}));
}

TEST(CompanionAudio, ASoundFileFindsTheOthersOfItsClip) {
    ClipFolder folder;
    for (const char* name : {"a.mxf", "b.mxf", "z.mxf", "foreign.mxf"}) folder.AddSound(name);
    folder.AddPictures("pictures.mxf", {});
    folder.AddSound("opened.mxf", 4800, 48000, {"a.mxf", "b.mxf", "z.mxf", "pictures.mxf"});
    EXPECT_EQ(folder.Find("opened.mxf", EssenceDescriptor::kCompanionsInSameFolder, nullptr, false),
              (Names{"a.mxf", "b.mxf", "opened.mxf", "z.mxf"}));
}

TEST(CompanionAudio, CardsHaveNumberedFiles) {
    ClipFolder card;
    for (const char* name : {"AUDIO/0001AB00.MXF", "AUDIO/0001AB01.MXF", "AUDIO/0001AB03.MXF", "VIDEO/0001AB00.MXF"})
        card.AddSound(name);
    constexpr auto kCard = EssenceDescriptor::kCompanionsOnP2Card;
    card.AddPictures("VIDEO/0001AB.MXF", {});
    EXPECT_EQ(card.Find("VIDEO/0001AB.MXF", kCard), (Names{"AUDIO/0001AB00.MXF", "AUDIO/0001AB01.MXF"}));
}

TEST(CompanionAudio, FoundFilesAreRemembered) {
    ClipFolder folder;
    folder.AddSound("a.mxf");
    folder.AddSound("b.mxf");
    folder.AddPictures("pictures.mxf", {"a.mxf", "b.mxf"});
    std::filesystem::rename(folder / "b.mxf", folder / "b.away");
    EXPECT_EQ(folder.Find("pictures.mxf"), Names{"a.mxf"});
    std::filesystem::rename(folder / "b.away", folder / "b.mxf");
    EXPECT_EQ(folder.Find("pictures.mxf"), Names{"a.mxf"}) << "the folder was searched again";
    std::filesystem::remove(folder / "a.mxf");
    EXPECT_EQ(folder.Find("pictures.mxf"), Names{"b.mxf"}) << "none of the known files is there";

    folder.AddSound("c.mxf");
    folder.AddPictures("silent.mxf", {"c.mxf"});
    std::filesystem::rename(folder / "c.mxf", folder / "c.away");
    EXPECT_EQ(folder.Find("silent.mxf"), Names());
    std::filesystem::rename(folder / "c.away", folder / "c.mxf");
    EXPECT_EQ(folder.Find("silent.mxf"), Names());
}

TEST(CompanionAudio, TheHostMayNameTheFiles) {
    ClipFolder folder;
    for (const char* name : {"a.mxf", "b.mxf"}) folder.AddSound(name);
    folder.AddPictures("pictures.mxf", {"a.mxf", "b.mxf"});
    constexpr auto kPlace = EssenceDescriptor::kCompanionsInSameFolder;
    const Names all = {"a.mxf", "b.mxf"};
    EXPECT_EQ(folder.Find("pictures.mxf", kPlace, u"{\"mVersion\":1,\"mAudioFileNames\":[\"b.mxf\",\"gone.mxf\"]}"),
              Names{"b.mxf"});
    for (const char16_t* text :
         {u"{}", u"no JSON", u"", u"{\"SerializerWrappedObject\":{\"mAudioFileNames\":[\"b.mxf\",\"a.mxf\"]}}"})
        EXPECT_EQ(folder.Find("pictures.mxf", kPlace, text), all);
    EXPECT_EQ(folder.Find("pictures.mxf", kPlace, u"\4"), all) << "settings of a raw clip";
    for (const char16_t* text : {u"{\"mAudioFileNames\":5}", u"[1]"})
        EXPECT_THROW(folder.Find("pictures.mxf", kPlace, text), std::bad_cast);
}

} // namespace
} // namespace CompanionAudioTest
