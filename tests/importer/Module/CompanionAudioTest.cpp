/*
 * Writes small MXF files into a temporary folder, lets an importer look for the sound that belongs
 * to one of them, and compares the names it attaches, order included. ClipFolder writes the files
 * and, in Find, plays the host: it opens a segment, fills a file information record and runs the
 * search. References to packages tie sound to a clip, so a test writes the sound files before the
 * file that takes tracks from them. The folder lasts for a whole test, so one search can meet what
 * an earlier one left behind.
 */
#include "Clips/ParentMediaContainer.h"
#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "host/HostApplication.h"
#include "importer/support/SoundFiles.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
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
        // Two bytes are written for each sample, so the default of 4800 samples makes 9600 bytes,
        // a tenth of a second at 48000 Hz.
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
        // A new importer serves each search, so whatever is remembered between two calls of Find
        // does not lie in this object.
        SoundImporter importer;
        importer.mContainer->mEssenceDescriptor.Set(test_support::MakePictures(0, kind));
        const std::u16string path = HSX::FromSystemPath(mFolder / name);
        const auto segment = std::make_shared<MediaSegment>(path, 0, 0);
        EXPECT_TRUE(segment->OpenFiles(path));
        host::FileInformationRecord record{};
        record.hasVideo = hasVideo;
        const host::MemoryFunctions& memory = *host::GetStandardParameters()->suites->memory;
        if (hostText) {
            // The size counts two bytes for each UTF-16 unit and two for the terminator: "{}"
            // takes 6 bytes. An empty text still gives a block of 2 bytes, which differs from a
            // null hostText, where privateData stays null.
            const size_t bytes = 2 * std::u16string_view(hostText).size() + 2;
            record.privateData = std::memcpy(memory.Allocate(bytes), hostText, bytes);
        }
        // The block goes back through the same memory functions that gave it, even when the search
        // throws, as the last test expects it to for some texts.
        const std::shared_ptr<void> owner(record.privateData, [&](void* block) { memory.Release(block); });
        importer.FindCompanionAudioFiles(segment, {25, 1, 2, 1}, record);
        Names found;
        // The order of mAudioFiles is kept, so the tests check the order of the tracks too. Names
        // are relative to the folder, such as AUDIO/0001AB00.MXF.
        for (const auto& file : *segment->mAudioFiles.Get())
            found.push_back(
                std::filesystem::path(HSX::ToSystemPath(file->mFilePath)).lexically_relative(mFolder.Path()));
        return found;
    }

private:
    std::function<void(Metadata&)> TakeTracksOf(const Names& files) const {
        // The names are copied into the function, but the folder is reached through this, so the
        // ClipFolder must outlive the function.
        return [this, files](Metadata& metadata) {
            std::vector<std::string> paths;
            for (const std::string& file : files) paths.push_back(mFolder / file);
            test_support::TakeTracksOf(paths, metadata);
        };
    }

    const test_support::TemporaryFolder mFolder;
};

TEST(CompanionAudio, FilesOfTheClipAreFoundByTheirPackages) {
    struct Case {
        const char* pictures;
        Names sound;
        uint32_t place = EssenceDescriptor::kCompanionsInSameFolder;
    };
    // The sound list of a case serves both as the references written into the pictures and as the
    // expected answer. The last two cases use the same kind of place: from a VIDEO folder the
    // sound is found in the AUDIO folder beside it, from another folder in that folder itself.
    const Case cases[] = {
        {"C0001V01.mxf", {"C0001A01.mxf", "C0001A02.mxf"}},
        {"Interview.V14F5B8A3_123F5A78.mxf", {"Interview.A14F5B8A4_123F5A78.mxf", "Interview.A24F5B8A5_123F5A78.mxf"}},
        {"Interview_V1-0001.mxf", {"Interview_A1-0001.mxf", "Interview_A2-0001.mxf"}},
        {"renamed by the user.mxf", {"right.mxf", "left.mxf"}}, // the clip has its own order
        {"CONTENTS/VIDEO/take_v1.mxf", {"CONTENTS/AUDIO/take_a1.mxf"}, EssenceDescriptor::kCompanionsOnP2Card},
        {"copied/take_v1.mxf", {"copied/take_a1.mxf", "copied/b.mxf"}, EssenceDescriptor::kCompanionsOnP2Card},
    };
    ClipFolder folder;
    // The sound of all cases is written before the first search, so the clips in the top folder
    // must each pass over the sound of the others.
    for (const Case& test : cases)
        for (const std::string& name : test.sound) folder.AddSound(name);
    for (const Case& test : cases) {
        folder.AddPictures(test.pictures, test.sound);
        EXPECT_EQ(folder.Find(test.pictures, test.place), test.sound) << test.pictures;
    }
    // The same pictures had two sound files in the loop above, so an earlier find must not show
    // through when no companions are wanted.
    EXPECT_EQ(folder.Find("C0001V01.mxf", EssenceDescriptor::kNoCompanions), Names());
    folder.AddPictures("own.mxf", {});
    EXPECT_EQ(folder.Find("own.mxf"), Names());

    // Of two copies of a clip in one folder, each has its own sound.
    std::filesystem::copy(folder / "C0001V01.mxf", folder / "B copy v1.mxf");
    // The copies carry the same packages as the originals, so only the names can tell them apart.
    // B copy a1 wins over C0001A01 for the copied pictures, while the second track has just one
    // file and both clips share it.
    std::filesystem::copy(folder / "C0001A01.mxf", folder / "B copy a1.mxf");
    EXPECT_EQ(folder.Find("B copy v1.mxf"), (Names{"B copy a1.mxf", "C0001A02.mxf"}));
    EXPECT_EQ(folder.Find("C0001V01.mxf"), (Names{"C0001A01.mxf", "C0001A02.mxf"}));
}

TEST(CompanionAudio, FilesOfUnlikeFormatAreNoneOfAClip) {
    ClipFolder folder;
    folder.AddSound("A01.mxf");
    folder.AddSound("longer.mxf", 9600);
    folder.AddSound("slower.mxf", 4800, 44100);
    // The pictures refer to all three files, so the references cannot explain a missing one. A
    // different length is accepted, a different sample rate is not.
    folder.AddPictures("C0001V01.mxf", {"A01.mxf", "longer.mxf", "slower.mxf"});
    EXPECT_EQ(folder.Find("C0001V01.mxf"), (Names{"A01.mxf", "longer.mxf"}));
}

TEST(CompanionAudio, ASoundFileFindsTheOthersOfItsClip) {
    ClipFolder folder;
    for (const char* name : {"a.mxf", "b.mxf", "z.mxf", "foreign.mxf"}) folder.AddSound(name);
    folder.AddPictures("pictures.mxf", {});
    folder.AddSound("opened.mxf", 4800, 48000, {"a.mxf", "b.mxf", "z.mxf", "pictures.mxf"});
    // The opened file comes first, then the others in the order of its references. The pictures
    // are referred to but are no sound, and foreign.mxf is sound but not referred to.
    EXPECT_EQ(folder.Find("opened.mxf", EssenceDescriptor::kCompanionsInSameFolder, nullptr, false),
              (Names{"opened.mxf", "a.mxf", "b.mxf", "z.mxf"}));
}

TEST(CompanionAudio, CardsHaveNumberedFiles) {
    ClipFolder card;
    for (const char* name : {"AUDIO/0001AB00.MXF", "AUDIO/0001AB01.MXF", "AUDIO/0001AB03.MXF", "VIDEO/0001AB00.MXF"})
        card.AddSound(name);
    constexpr auto kCard = EssenceDescriptor::kCompanionsOnP2Card;
    // These pictures refer to no other file, so the sound can only be found by name: 0001AB
    // followed by 00, 01 and so on. Number 03 comes after a gap and is left out, as is the file in
    // the VIDEO folder.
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
    EXPECT_EQ(folder.Find("pictures.mxf"), (Names{"a.mxf", "b.mxf"})) << "the rest has come";
    // This copy has the packages of a.mxf and a name closer to that of the pictures, so a new
    // search would prefer it. As long as the answer stays a.mxf, the remembered files are in use;
    // once a.mxf is removed, the copy takes its place.
    std::filesystem::copy(folder / "a.mxf", folder / "pictures a.mxf");
    EXPECT_EQ(folder.Find("pictures.mxf"), (Names{"a.mxf", "b.mxf"})) << "the folder was searched again";
    std::filesystem::remove(folder / "a.mxf");
    EXPECT_EQ(folder.Find("pictures.mxf"), (Names{"pictures a.mxf", "b.mxf"})) << "a known file is gone";

    std::ofstream(folder / "diary.txt") << "somebody else's";
    MediaFileDescriptor pictures(HSX::FromSystemPath(folder / "pictures.mxf"), 0);
    ASSERT_TRUE(pictures.OpenFile(false));
    const std::string identity = pictures.GetFileGUID().AsUTF8String();
    // The AssociatedFiles entry for these pictures, under their GUID, now points to a text that
    // lists no sound. The search must still give its answer and must leave the diary on disk.
    GetMediaAcceleratorSuite()->RegisterMediaAccelerator(identity.c_str(), identity.c_str(),
                                                         HSX::FromSystemPath(folder / "diary.txt").c_str(),
                                                         u"AssociatedFiles", pictures.mFilePath.c_str());
    EXPECT_EQ(folder.Find("pictures.mxf"), (Names{"pictures a.mxf", "b.mxf"}));
    EXPECT_TRUE(std::filesystem::exists(folder / "diary.txt"));
}

TEST(CompanionAudio, TheHostMayNameTheFiles) {
    ClipFolder folder;
    for (const char* name : {"a.mxf", "b.mxf"}) folder.AddSound(name);
    folder.AddPictures("pictures.mxf", {"a.mxf", "b.mxf"});
    constexpr auto kPlace = EssenceDescriptor::kCompanionsInSameFolder;
    const Names all = {"a.mxf", "b.mxf"};
    // The host's list replaces the search: a.mxf is not added although the clip refers to it, and
    // gone.mxf drops out because there is no such file.
    EXPECT_EQ(folder.Find("pictures.mxf", kPlace, u"{\"mVersion\":1,\"mAudioFileNames\":[\"b.mxf\",\"gone.mxf\"]}"),
              Names{"b.mxf"});
    // None of these texts has a list at its top level, so the clip's own references decide. The
    // wrapped list names b.mxf first, yet the answer keeps the clip's order, which shows that the
    // list is not read.
    for (const char16_t* text :
         {u"{}", u"no JSON", u"", u"{\"SerializerWrappedObject\":{\"mAudioFileNames\":[\"b.mxf\",\"a.mxf\"]}}"})
        EXPECT_EQ(folder.Find("pictures.mxf", kPlace, text), all);
    EXPECT_EQ(folder.Find("pictures.mxf", kPlace, u"\4"), all) << "settings of a raw clip";
    // Unlike text that is no JSON, which is passed over, well-formed JSON of the wrong type ends
    // the search with an exception: a number in place of the list, or an array in place of the
    // object.
    for (const char16_t* text : {u"{\"mAudioFileNames\":5}", u"[1]"})
        EXPECT_THROW(folder.Find("pictures.mxf", kPlace, text), std::bad_cast);
}

} // namespace
} // namespace CompanionAudioTest
