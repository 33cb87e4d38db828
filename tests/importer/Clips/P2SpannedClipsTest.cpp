/*
 * Checks which files are joined into one recording when a single P2 clip is opened, and in which
 * order. AddP2Shot writes clips whose XML files link them by identifier and name, and answers
 * their media paths in the order of recording; OpenClip answers the paths found from one of them.
 * The tests then damage links, copy, replace or move whole cards, and open clips from several
 * threads, so that what was learned about a clip earlier has to give way to what is on disk now.
 */
#include "Clips/P2SpannedClips.h"

#include "Clips/P2ClipXml.h"
#include "Clips/ParentMediaContainer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "importer/Clips/P2Card.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

namespace P2SpannedClipsTest {
using namespace Zarquin;
using test_support::AddP2Shot;
using test_support::OpenClip;
using Paths = std::vector<std::u16string>;

namespace fs = std::filesystem;

namespace {

/// Replaces a text in the XML file of a clip, whose media file then counts as new.
void Edit(const std::u16string& mediaPath, const std::string& from, const std::string& to) {
    // The XML file lies in a sister folder: CONTENTS/VIDEO/0001.MXF leads to
    // CONTENTS/CLIP/0001.XML.
    const fs::path media = HSX::ToSystemPath(mediaPath);
    const fs::path xml = media.parent_path().parent_path() / "CLIP" / (media.stem().string() + ".XML");
    std::ifstream in(xml);
    std::string text(std::istreambuf_iterator<char>(in), {});
    const size_t place = text.find(from);
    // A failed assertion leaves only this function, not the test that called it, but it does so
    // before the XML file is emptied for writing.
    ASSERT_NE(place, text.npos);
    // The unnamed stream is closed at the end of this statement, so the text is written before the
    // times below are moved. A stream closed later could set the time anew.
    std::ofstream(xml) << text.replace(place, from.size(), to);
    for (const fs::path& file : {media, xml})
        fs::last_write_time(file, fs::last_write_time(file) + std::chrono::seconds(2));
}

} // namespace

TEST(P2SpannedClips, AnyClipOpensTheWholeRecording) {
    const test_support::TemporaryFolder folder;
    // The name 0001 occurs on both cards, so a file name alone cannot tell the first clip from the
    // third.
    const Paths shot = AddP2Shot({{folder / "A", "0001", "whole 1", ""},
                                  {folder / "A", "0002", "whole 2", ""},
                                  {folder / "B", "0001", "whole 3", ""}});
    const Paths other = AddP2Shot({{folder / "B", "0002", "whole 4", ""}});
    for (const std::u16string& path : shot) EXPECT_EQ(OpenClip(path), shot);
    EXPECT_EQ(OpenClip(other.front()), other);

    ParentMediaContainer container;
    ASSERT_TRUE(container.Initialize(shot[1]));
    EXPECT_EQ(container.mDuration, 30);
    // Each clip lasts 10, so the steps lie between 9 and 10 and between 19 and 20, and 29 is the
    // last position of the recording.
    for (const auto& [position, segment] : {std::pair(0, 0), {9, 0}, {10, 1}, {20, 2}, {29, 2}})
        EXPECT_EQ(container.GetSegmentForPosition(position), container.mSegments[segment]) << position;
    EXPECT_EQ(container.mSegments[2]->GetVideoFileDescriptor()->mStartPosition, 20);
}

TEST(P2SpannedClips, ARecordingEndsWhereItsLinksDo) {
    struct Case {
        const char* what;
        int clip; ///< whose XML file changes
        const char *from, *to;
        // Both this and the numbers in found are indices into the shot; found is in the order of
        // the recording.
        int opened;
        std::vector<int> found;
    };
    // A recording is expected to start at the clip that Top names and to run along the Next links
    // until one leads nowhere or back to a clip already found. If that way does not pass the
    // opened clip, as when the first link is broken and the third clip is opened, the opened clip
    // stands alone.
    const Case cases[] = {
        {"no name: any file with the identifier", 0, "<ClipName>0002</ClipName></Next>", "</Next>", 0, {0, 1, 2}},
        {"another name than the file's",
         0,
         "<ClipName>0002</ClipName></Next>",
         "<ClipName>9</ClipName></Next>",
         0,
         {0}},
        {"a name that leads elsewhere",
         0,
         "<ClipName>0002</ClipName></Next>",
         "<ClipName>../VIDEO/0002</ClipName></Next>",
         0,
         {0}},
        {"a ring",
         2,
         "</Top>",
         "</Top><Next><GlobalClipID>1</GlobalClipID><ClipName>0001</ClipName></Next>",
         1,
         {0, 1, 2}},
        {"a clip that follows itself",
         1,
         "<Next><GlobalClipID>3</GlobalClipID><ClipName>0003",
         "<Next><GlobalClipID>2</GlobalClipID><ClipName>0002",
         0,
         {0, 1}},
        {"a break before the clip", 0, "<Next><GlobalClipID>2", "<Next><GlobalClipID>x", 2, {2}},
        {"no first clip", 2, "<Top><GlobalClipID>1", "<Top><GlobalClipID>x", 2, {2}},
        {"no identifier", 2, "<GlobalClipID>3</GlobalClipID>", "", 2, {2}},
        {"damaged", 2, "</P2Main>", "", 2, {2}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        // The cases share the identifiers 1 to 3, so each gets a folder of its own and never meets
        // the edited files of another.
        const test_support::TemporaryFolder folder;
        const fs::path card = folder / "A";
        const Paths shot = AddP2Shot({{card, "0001", "1", ""}, {card, "0002", "2", ""}, {card, "0003", "3", ""}});
        Edit(shot[test.clip], test.from, test.to);
        Paths expected;
        for (const int clip : test.found) expected.push_back(shot[clip]);
        EXPECT_EQ(OpenClip(shot[test.opened]), expected);
    }
}

TEST(P2SpannedClips, ACopyOfACardStandsAlone) {
    const test_support::TemporaryFolder folder;
    const Paths shot = AddP2Shot({{folder / "A", "0001", "copied 1", ""}, {folder / "A", "0002", "copied 2", ""}});
    EXPECT_EQ(OpenClip(shot[0]), shot);
    fs::copy(folder / "A", folder / "B", fs::copy_options::recursive);
    const std::u16string root = HSX::FromSystemPath(folder / "B");
    const Paths copy{root + u"/CONTENTS/VIDEO/0001.MXF", root + u"/CONTENTS/VIDEO/0002.MXF"};
    // Both cards now hold the same identifiers. The neighbour on the same card has to win, even
    // though the original was opened first, and opening the copy must not draw the original over
    // to it.
    EXPECT_EQ(OpenClip(copy[1]), copy);
    EXPECT_EQ(OpenClip(shot[1]), shot);
}

TEST(P2SpannedClips, AnotherCardMayTakeTheSamePlace) {
    const test_support::TemporaryFolder folder;
    const Paths shot = AddP2Shot({{folder / "A", "0001", "first 1", ""}, {folder / "A", "0002", "first 2", ""}});
    EXPECT_EQ(OpenClip(shot[0]), shot);
    fs::remove_all(folder / "A");
    AddP2Shot({{folder / "A", "0002", "second 1", ""}, {folder / "A", "0001", "second 2", ""}});
    // The paths are the old ones but the order is reversed: 0002 now holds the first part. A
    // record kept from the removed card would give the old order.
    EXPECT_EQ(OpenClip(shot[0]), (Paths{shot[1], shot[0]}));
}

TEST(P2SpannedClips, AClipOpensWithoutThoseThatAreAway) {
    const test_support::TemporaryFolder folder, elsewhere;
    const Paths shot = AddP2Shot({{folder / "A", "0001", "left 1", ""}, {folder / "B", "0002", "left 2", ""}});
    // Moving a folder leaves the write times of its files alone, so the second round shows that
    // neither the absence nor the return is remembered wrongly.
    for (int round = 0; round < 2; ++round) {
        fs::rename(folder / "A", elsewhere / "A");
        EXPECT_EQ(OpenClip(shot[1]), Paths{shot[1]});
        fs::rename(elsewhere / "A", folder / "A");
        EXPECT_EQ(OpenClip(shot[1]), shot);
    }
}

TEST(P2SpannedClipsThreads, ManyClipsOpenAtOnce) {
    const test_support::TemporaryFolder folder;
    const Paths shot = AddP2Shot({{folder / "A", "0001", "threads 1", ""},
                                  {folder / "B", "0002", "threads 2", ""},
                                  {folder / "B", "0003", "threads 3", ""}});
    // Declared after the folder and the paths, the threads are joined before either is destroyed.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int round = 0; round < 3; ++round) EXPECT_EQ(OpenClip(shot[(thread + round) % 3]), shot);
        });
}
} // namespace P2SpannedClipsTest
