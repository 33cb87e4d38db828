/*
 * Checks how paths on a P2 card are taken apart and put together, first on plain strings and then
 * on folders made by AddP2Clip. The path of a media file is the starting point throughout: the
 * CONTENTS folder in it leads to the card, to the companions of the clip and to neighbouring
 * cards. P2Place decides whether a companion is looked for, put beside the media, or given a place
 * on a new card.
 */
#include "Clips/P2CardStructure.h"

#include "HSX/File.h"
#include "host/HostRecords.h"
#include "importer/Clips/P2Card.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>

namespace P2CardStructureTest {
using namespace Zarquin;

namespace fs = std::filesystem;

TEST(P2CardStructure, PathsLeadThroughTheCard) {
    struct Case {
        const char16_t* path;
        const char16_t* contents;
        const char16_t* cardName;
        const char16_t* onOtherCard;
    };
    // Only a folder called exactly CONTENTS counts, neither CONTENTS_old nor lower case. The card
    // name ends in a slash, so it can stand directly before CONTENTS, and is empty when nothing
    // lies above it. Rebasing replaces everything before CONTENTS, so /cards/A gives way to /B,
    // and leaves a path unchanged if no slash follows CONTENTS or there is no such folder.
    constexpr Case kCases[] = {
        {u"/cards/A/CONTENTS/VIDEO/1.MXF", u"/cards/A/CONTENTS/", u"A/", u"/B/CONTENTS/VIDEO/1.MXF"},
        {u"/CONTENTS/VIDEO/1.MXF", u"/CONTENTS/", u"", u"/B/CONTENTS/VIDEO/1.MXF"},
        {u"/A/CONTENTS", u"/A/CONTENTS/", u"A/", u"/A/CONTENTS"},
        {u"/CONTENTS_old/A/CONTENTS/1.MXF", u"/CONTENTS_old/A/CONTENTS/", u"A/", u"/B/CONTENTS/1.MXF"},
        {u"/A/contents/VIDEO/1.MXF", u"", u"", u"/A/contents/VIDEO/1.MXF"},
        {u"", u"", u"", u""},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(testing::PrintToString(std::u16string(test.path)));
        EXPECT_EQ(GetP2ContentsFolder(test.path), test.contents);
        EXPECT_EQ(GetP2CardFolderName(test.path), test.cardName);
        EXPECT_EQ(RebaseP2Path(test.path, u"/B"), test.onOtherCard);
    }
    host::FileCopyRequest request{};
    request.source = u"/cards/A/CONTENTS/VIDEO/1.MXF";
    request.destination = u"/out/2.MXF";
    // The card folder A/ comes from the source, the place /out and the file name 2.MXF from the
    // destination.
    EXPECT_EQ(MakeP2VideoPath(request), u"/out/A/CONTENTS/VIDEO/2.MXF");
}

TEST(P2CardStructure, ACardIsKnownByItsFolders) {
    const test_support::TemporaryFolder folder;
    const fs::path card = folder / "A";
    const std::u16string media = test_support::AddP2Clip({card, "0001AB", "id", ""});
    std::ofstream(card / "LASTCLIP.TXT");
    EXPECT_TRUE(IsP2CardPath(media));
    EXPECT_TRUE(IsP2CardRoot(HSX::FromSystemPath(card.string())));
    // A folder that merely contains a card is not a card itself.
    EXPECT_FALSE(IsP2CardRoot(HSX::FromSystemPath(folder.Path().string())));
    for (const char* name : {"AUDIO", "PROXY"}) fs::remove_all(card / "CONTENTS" / name); // an archive lacks empty ones
    EXPECT_TRUE(IsP2CardPath(media));
    // Unlike AUDIO and PROXY, this folder is required, so the card is no longer recognised until
    // the next call restores it.
    fs::remove_all(card / "CONTENTS" / "ICON");
    EXPECT_FALSE(IsP2CardPath(media));
    EXPECT_TRUE(CreateP2CardFolders(media));
    EXPECT_TRUE(IsP2CardPath(media));
    // VOICE was never there: the call creates the whole set of folders, not just those needed to
    // recognise a card.
    for (const char* name : {"AUDIO", "PROXY", "VOICE"}) EXPECT_TRUE(fs::is_directory(card / "CONTENTS" / name));
    // Folder names are compared with their case.
    fs::rename(card / "CONTENTS" / "VIDEO", card / "CONTENTS" / "Video");
    EXPECT_FALSE(IsP2CardPath(media));
    EXPECT_FALSE(CreateP2CardFolders(u"/nowhere/1.MXF"));
}

TEST(P2CardStructure, FilesOfAClipAreFoundFromItsMediaFile) {
    const test_support::TemporaryFolder folder;
    const std::u16string root = HSX::FromSystemPath(folder.Path().string());
    const std::u16string media = test_support::AddP2Clip({folder / "A", "0001AB", "id", ""});
    const std::u16string contents = root + u"/A/CONTENTS/";
    EXPECT_EQ(MakeP2AudioPath(media, 1, P2Place::existing), contents + u"AUDIO/0001AB01.MXF");
    EXPECT_EQ(MakeP2AudioPath(media, 3, P2Place::existing), contents + u"AUDIO/0001AB03.MXF") << "there is none";
    // The sound path is turned into the clip's media path first, which takes off the channel
    // number; otherwise the new number would be added behind the old one.
    EXPECT_EQ(MakeP2AudioPath(GetP2ClipMediaPath(contents + u"AUDIO/0001AB00.MXF"), 1, P2Place::existing),
              contents + u"AUDIO/0001AB01.MXF");
    EXPECT_EQ(MakeP2ClipFilePath(media, P2Place::existing, u"XML"), contents + u"CLIP/0001AB.XML");
    EXPECT_EQ(MakeP2IconPath(media, P2Place::existing), contents + u"ICON/0001AB.BMP");
    // This place involves no search: the path is returned although the icon lies in ICON and
    // nothing stands here.
    EXPECT_EQ(MakeP2IconPath(media, P2Place::sameFolder), contents + u"VIDEO/0001AB.BMP");

    // The extension is asked for in capitals, but the answer has the spelling of the file on disk.
    std::ofstream(folder / "A/CONTENTS/CLIP/0001AB.xmp");
    EXPECT_EQ(MakeP2ClipFilePath(media, P2Place::existing, u"XMP"), contents + u"CLIP/0001AB.xmp");
    // The channel now exists twice, in AUDIO and here, and the one beside the media wins.
    std::ofstream(folder / "A/CONTENTS/VIDEO/0001AB01.MXF");
    EXPECT_EQ(MakeP2AudioPath(media, 1, P2Place::existing), contents + u"VIDEO/0001AB01.MXF") << "beside the media";

    const std::u16string copy = root + u"/B/CONTENTS/VIDEO/2.MXF";
    // The number 15 follows the clip name 2, which gives 215. Card B does not exist yet; asking
    // for a place on a new card also creates the folder.
    EXPECT_EQ(MakeP2AudioPath(copy, 15, P2Place::newCard), root + u"/B/CONTENTS/AUDIO/215.MXF");
    EXPECT_TRUE(fs::is_directory(folder / "B/CONTENTS/AUDIO"));
    EXPECT_EQ(MakeP2IconPath(root + u"/2.MXF", P2Place::newCard), root + u"/2.BMP") << "no card";
}

TEST(P2CardStructure, TheCardsBesideOneAreListed) {
    const test_support::TemporaryFolder folder;
    const std::u16string root = HSX::FromSystemPath(folder.Path().string());
    // The roots are added behind what the vector holds, so "before" has to stay in front.
    const auto list = [&] {
        std::vector<std::u16string> roots{u"before"};
        GetP2CardRoots(root + u"/A/CONTENTS/VIDEO/1.MXF", roots);
        return roots;
    };
    // Made in reverse order, as the list has to come out with A first. Both folders are empty, so
    // a neighbour is listed without being checked for the folders of a card.
    fs::create_directory(folder / "B");
    fs::create_directory(folder / "A");
    EXPECT_EQ(list(), (std::vector<std::u16string>{u"before", root + u"/A", root + u"/B"}));
    fs::create_directory(folder / "C");
    // Makes sure that the write time differs from that at the first call, even on a file system
    // with coarse times. A list kept under the old time would lack C.
    fs::last_write_time(folder.Path(), fs::file_time_type::clock::now() + std::chrono::seconds(1));
    // The entry "before" and the cards A, B and C.
    EXPECT_EQ(list().size(), 4u);
    std::vector<std::u16string> none;
    // None of these has neighbours to list: no card folder above CONTENTS, no CONTENTS at all, a
    // folder that does not exist, an empty path.
    for (const char16_t* path : {u"/CONTENTS/VIDEO/1.MXF", u"/A/1.MXF", u"/nowhere/A/CONTENTS/VIDEO/1.MXF", u""})
        GetP2CardRoots(path, none);
    EXPECT_TRUE(none.empty());
}

TEST(P2CardStructure, AMountedFolderLiesOnAnotherFileSystem) {
    const test_support::TemporaryFolder folder;
    // On Linux this is a file system of its own, which the temporary folder is expected not to be.
    EXPECT_TRUE(IsVolumeMounted(u"/proc"));
    EXPECT_FALSE(IsVolumeMounted(HSX::FromSystemPath(folder.Path().string())));
    EXPECT_FALSE(IsVolumeMounted(u"/nowhere"));
}
} // namespace P2CardStructureTest
