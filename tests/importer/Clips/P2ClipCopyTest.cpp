/*
 * Copies P2 clips and recordings to a new card and checks the files, the links in their XML and
 * the clip that opens from the result. Copy sets up a recording of three parts on two cards; Run
 * opens one of its files, derives the destination and copies, leaving destination and completed
 * behind for the test to look at. The later tests cover single clips, sound files, names already
 * taken, copies that break off, and the list of a clip's files.
 */
#include "Clips/P2ClipCopy.h"

#include "Clips/P2CardStructure.h"
#include "Clips/P2ClipXml.h"
#include "Clips/ParentMediaContainer.h"
#include "HSX/File.h"
#include "host/HostRecords.h"
#include "importer/Clips/P2Card.h"
#include "support/FullDisk.h"
#include "support/TemporaryFolder.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

namespace P2ClipCopyTest {
using namespace Zarquin;
using test_support::AddP2Shot;
using test_support::OpenClip;
using Paths = std::vector<std::u16string>;

namespace fs = std::filesystem;

namespace {

std::string Read(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

fs::path ToSystem(const std::u16string& path) { return HSX::ToSystemPath(path); }

/// A recording on two cards, and where a copy of it goes.
struct Copy {
    // The suffixes 1 to 3 give the parts different ids. The last part lies on card B, so it may
    // have the same name as a part on card A.
    explicit Copy(const std::string& id, const std::string& lastName = "0003")
        : shot(AddP2Shot({{folder / "A", "0001", id + "1", ""},
                          {folder / "A", "0002", id + "2", ""},
                          {folder / "B", lastName, id + "3", ""}})) {}

    /// `damaged` becomes a folder once the clip is open, and can no more be read as a file.
    int32_t Run(const std::u16string& opened, const std::string& name, HSX::File::ProgressCallback progress = nullptr,
                const std::string& damaged = {}) {
        // Opened before the damage is done, so that the copy fails and not the opening.
        ParentMediaContainer container;
        EXPECT_TRUE(container.Initialize(opened));
        if (!damaged.empty()) fs::remove(folder / damaged);
        if (!damaged.empty()) fs::create_directory(folder / damaged);
        const std::u16string requested = HSX::FromSystemPath(folder / ("out/" + name));
        host::CopyRecord request{};
        request.source = opened.c_str();
        request.destination = requested.c_str();
        // MakeP2VideoPath still needs the requested path in the request, and only then is the
        // pointer replaced. The result is a member because the request points into it and the
        // tests read it after the run.
        destination = MakeP2VideoPath(request);
        request.destination = destination.c_str();
        int64_t current = 0;
        return CopyP2Clip(request, container, current, completed, progress);
    }

    // Has to be declared before shot, whose initialiser already writes the cards into it.
    const test_support::TemporaryFolder folder;
    const Paths shot;
    std::u16string destination;
    int64_t completed = 0;
};

} // namespace

TEST(P2ClipCopy, ACopiedRecordingOpensAgain) {
    struct Case {
        const char *name, *first, *second, *third;
        const char* lastName = "0003"; ///< on its own card
    };
    // Keeping the name of the opened file keeps all names. A new name is given to the whole
    // recording and numbered from its first part, although the second was opened. In the last case
    // two parts called 0001 meet on one card, so the later one becomes 0001_1.
    for (const Case& test : {Case{"0002.MXF", "0001", "0002", "0003"},
                             {"New.MXF", "New", "New_1", "New_2"},
                             {"0002.MXF", "0001", "0002", "0001_1", "0001"}}) {
        SCOPED_TRACE(testing::Message() << test.name << " " << test.lastName);
        Copy copy(std::string(test.name) + test.lastName, test.lastName);
        ASSERT_EQ(copy.Run(copy.shot[1], test.name), host::kNoError);
        // Three parts of 10 frames each.
        EXPECT_EQ(copy.completed, 30);
        const fs::path contents = ToSystem(copy.destination).parent_path().parent_path();
        // All parts land on one card, named after that of the opened file, even the part from card
        // B.
        EXPECT_EQ(contents, fs::path(copy.folder / "out/A/CONTENTS"));

        const std::vector<std::string> names{test.first, test.second, test.third};
        Paths copied;
        for (size_t i = 0; i < names.size(); ++i) {
            // Each part is compared with the card it came from, under its old name there and its
            // new name in the copy.
            const fs::path source = ToSystem(copy.shot[i]), card = source.parent_path().parent_path();
            copied.push_back(HSX::FromSystemPath((contents / "VIDEO" / (names[i] + ".MXF")).string()));
            EXPECT_EQ(Read(ToSystem(copied[i])), Read(source));
            for (const std::string channel : {"00.MXF", "01.MXF"})
                EXPECT_EQ(Read(contents / "AUDIO" / (names[i] + channel)),
                          Read(card / "AUDIO" / (source.stem().string() + channel)));
            EXPECT_EQ(Read(contents / "ICON" / (names[i] + ".BMP")), "BM");
            // The XML cannot be a plain copy when names change: its links have to lead to the new
            // names, and the last part has no next one.
            const P2ClipRecord record = GetP2ClipRecord(copied[i]);
            EXPECT_EQ(record.mTopClipName, HSX::FromSystemPath(names[0]));
            EXPECT_EQ(record.mNextClipName, i < 2 ? HSX::FromSystemPath(names[i + 1]) : u"");
        }
        EXPECT_EQ(Read(contents / "CLIP" / (names[0] + ".XML")).find("Previous"), std::string::npos);
        // Opening the last copy has to find the parts before it as well. The originals must still
        // open as themselves, although a second recording now exists.
        EXPECT_EQ(OpenClip(copied[2]), copied);
        EXPECT_EQ(OpenClip(copy.shot[2]), copy.shot);

        const bool isRenamed = names[0] == "New"; // then it gets new names once more
        // With unchanged names the files of the first run are in the way and the copy is refused.
        // Either way the first copy must remain intact, which the next line checks.
        EXPECT_EQ(copy.Run(copy.shot[1], test.name), isRenamed ? host::kNoError : host::kCopyFailed);
        EXPECT_EQ(OpenClip(copied[2]), copied);
    }
}

TEST(P2ClipCopy, AClipOfItsOwnStaysAsItIs) {
    Copy copy("own");
    // A fourth clip on card A, with neither a previous nor a next part.
    const Paths single = AddP2Shot({{copy.folder / "A", "0009", "own", ""}});
    std::ofstream(copy.folder / "A/CONTENTS/CLIP/0009.XMP") << "sidecar";
    fs::remove(copy.folder / "A/CONTENTS/AUDIO/000900.MXF"); // nobody needed that channel
    ASSERT_EQ(copy.Run(single[0], "New.MXF"), host::kNoError);
    const fs::path contents = copy.folder / "out/A/CONTENTS";
    // Byte for byte the same, so the XML still gives the name 0009 although the file is now called
    // New: without other parts no link has to be adjusted.
    EXPECT_EQ(Read(contents / "CLIP/New.XML"), Read(copy.folder / "A/CONTENTS/CLIP/0009.XML"));
    EXPECT_EQ(Read(contents / "CLIP/New.XMP"), "sidecar");
    EXPECT_EQ(Read(contents / "ICON/New.BMP"), "BM");
    EXPECT_EQ(Read(contents / "AUDIO/New01.MXF"), Read(copy.folder / "A/CONTENTS/AUDIO/000901.MXF"));
}

TEST(P2ClipCopy, ASoundFileBringsTheWholeClip) {
    Copy copy("sound");
    const std::u16string channel = HSX::FromSystemPath(copy.folder / "A/CONTENTS/AUDIO/000101.MXF");
    const fs::path contents = copy.folder / "out/A/CONTENTS";
    // The first request is the channel's own file name, so the clip keeps the name 0001. Take01 is
    // a new clip name, whose final 01 is not taken for a channel: the files become Take0100.MXF
    // and Take0101.MXF.
    for (const auto& [requested, name] : {std::pair("000101.MXF", "0001"), {"Take01.MXF", "Take01"}}) {
        EXPECT_EQ(copy.Run(channel, requested), host::kNoError);
        for (const std::string file : {"00.MXF", "01.MXF"})
            EXPECT_EQ(Read(contents / "AUDIO" / (name + file)), Read(copy.folder / ("A/CONTENTS/AUDIO/0001" + file)));
        EXPECT_TRUE(fs::exists(contents / "CLIP" / (name + std::string(".XML"))));
        // The clip does have a picture file, but opening a sound file does not bring it along.
        EXPECT_TRUE(fs::is_empty(contents / "VIDEO"));
        // The destination of a sound file leads to the copied channel itself; nothing lies in
        // VIDEO that could be read instead.
        EXPECT_EQ(Read(ToSystem(copy.destination)), Read(ToSystem(channel)));
        // Unlike a renamed recording, the sound gets no further name on a second run, even when a
        // new one was requested.
        EXPECT_EQ(copy.Run(channel, requested), host::kCopyFailed) << "it is there already";
    }
}

// One leftover file is enough to refuse the copy, even one the clip has no counterpart for:
// channel 07, or an XMP file in lower case. Otherwise the copied clip would take on another clip's
// sound or sidecar.
TEST(P2ClipCopy, AnotherClipOfThatNameStays) {
    for (const char* file :
         {"AUDIO/000200.MXF", "AUDIO/000207.MXF", "CLIP/0002.XML", "CLIP/0002.xmp", "ICON/0002.BMP"}) {
        SCOPED_TRACE(file);
        Copy copy(file);
        const fs::path contents = copy.folder / "out/A/CONTENTS", other = contents / file;
        fs::create_directories(other.parent_path());
        std::ofstream(other) << "another clip's";
        EXPECT_EQ(copy.Run(copy.shot[1], "0002.MXF"), host::kCopyFailed);
        EXPECT_EQ(Read(other), "another clip's");
        // The picture has not been written either, so no half of a clip remains beside the other
        // one's file.
        EXPECT_FALSE(fs::exists(contents / "VIDEO/0002.MXF"));
    }
}

TEST(P2ClipCopy, AnIncompleteCopySaysSo) {
    // A progress callback that returns true asks the copy to stop.
    const auto stop = [](float, void*) { return true; };
    {
        Copy copy("stopped");
        EXPECT_EQ(copy.Run(copy.shot[0], "New.MXF", stop), host::kCopyStopped);
        EXPECT_FALSE(fs::exists(copy.folder / "out/A/CONTENTS/VIDEO/New.MXF"));
    }
    // A picture, a sound and an XML file, each from a different part. One failure makes the result
    // an error but does not end the copy; even the part whose own XML is unreadable still gets its
    // picture.
    for (const char* damaged :
         {"A/CONTENTS/VIDEO/0002.MXF", "A/CONTENTS/AUDIO/000101.MXF", "B/CONTENTS/CLIP/0003.XML"}) {
        SCOPED_TRACE(damaged);
        Copy copy(damaged);
        EXPECT_EQ(copy.Run(copy.shot[0], "0001.MXF", nullptr, damaged), host::kCopyFailed);
        EXPECT_TRUE(fs::exists(copy.folder / "out/A/CONTENTS/VIDEO/0003.MXF")) << "the others are saved";
    }
    Copy copy("full disk");
    // Set only after the source cards are written, as they would not fit. Each picture file holds
    // 10 frames of 1000 bytes and thus exceeds the limit.
    const test_support::FullDisk disk(1000);
    EXPECT_EQ(copy.Run(copy.shot[0], "0001.MXF"), host::kCopyFailed);
    // The reason for the failure has to survive the removal of the partial files.
    EXPECT_EQ(errno, EFBIG);
    EXPECT_TRUE(fs::is_empty(copy.folder / "out/A/CONTENTS/VIDEO"));
}

TEST(P2ClipCopy, AllFilesOfTheClipAreListed) {
    Copy copy("listed");
    // Reduces each path to its last folder and file name, followed by a space, so that counting
    // spaces counts files.
    const auto list = [](const std::u16string& path) {
        ParentMediaContainer container;
        EXPECT_TRUE(container.Initialize(path));
        Paths files;
        EXPECT_EQ(GetP2ClipFileList(container, files), host::kNoError);
        std::string text;
        for (const std::u16string& file : files)
            text += ToSystem(file).parent_path().filename().string() + "/" + ToSystem(file).filename().string() + " ";
        return text;
    };
    // AddP2Clip writes no XMP file, yet it is expected here: the list names it without asking
    // whether it exists.
    const std::string companions = "CLIP/0001.XML CLIP/0001.XMP ICON/0001.BMP ";
    EXPECT_EQ(list(AddP2Shot({{copy.folder / "C", "0001", "listed", ""}})[0]),
              "VIDEO/0001.MXF AUDIO/000100.MXF AUDIO/000101.MXF " + companions);
    // The opened channel comes first, then the other one, and the picture is left out.
    EXPECT_EQ(list(HSX::FromSystemPath(copy.folder / "C/CONTENTS/AUDIO/000101.MXF")),
              "AUDIO/000101.MXF AUDIO/000100.MXF " + companions);
    // Six files for each of the three parts, whichever part is opened.
    EXPECT_EQ(std::ranges::count(list(copy.shot[1]), ' '), 18);

    Paths files;
    // A container that was never initialised, and below one whose file is empty, have no clip to
    // list and must report an error.
    EXPECT_EQ(GetP2ClipFileList(ParentMediaContainer(), files), host::kCannotOpenFile);
    std::ofstream(copy.folder / "empty.mxf");
    ParentMediaContainer empty;
    empty.Initialize(HSX::FromSystemPath(copy.folder / "empty.mxf"));
    EXPECT_EQ(GetP2ClipFileList(empty, files), host::kCannotOpenFile);
}
} // namespace P2ClipCopyTest
