/*
 * Builds Canon XF cards in a temporary folder and checks how a card path is recognised, which
 * files a clip consists of, and how a copy recreates the card tree. Card writes the source files;
 * GetDestination turns a requested path into the one to copy to, and Copy takes that result, so
 * most tests call them in this order. The pieces of a clip contain their own file names, so a copy
 * that mixes them up shows as soon as contents are compared.
 */
#include "Clips/CanonXFCardFiles.h"

#include "HSX/File.h"
#include "host/HostRecords.h"
#include "support/FullDisk.h"
#include "support/TemporaryFolder.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <fstream>

namespace CanonXFCardFilesTest {
using namespace Zarquin;

namespace fs = std::filesystem;

namespace {

// Makes the parent folders first, because an ofstream does not create them and would fail
// silently. An existing file is overwritten.
void Write(const fs::path& path, const std::string& text) {
    fs::create_directories(path.parent_path());
    std::ofstream(path) << text;
}

std::string Read(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::u16string ToPath(const fs::path& path) { return HSX::FromSystemPath(path.string()); }

/// A clip of two pieces in a folder of its own, or a clip of one file beside the index.
struct Card {
    explicit Card(bool isFlat) : clips(folder / "in/CARD/CONTENTS/CLIPS001") {
        // The index marks the folder of a flat clip: once the first test removes it, the same
        // media path is no card path any more.
        Write(clips / "INDEX.MIF", "index");
        if (isFlat) {
            media = clips / "A001C002_220101AB.MXF";
            Write(media, "media");
        } else {
            media = clips / "AA0001/AA000101.MXF";
            // This order differs from the one in which AppendCanonXFClipFiles has to list the
            // files: the media first, then SIF, CIF and XMP.
            for (const char* name : {"AA0001.XMP", "AA0001.CIF", "AA000102.MXF", "AA000101.SIF", "AA000101.MXF"})
                Write(clips / "AA0001" / name, name);
        }
    }
    std::u16string GetDestination(const std::string& requested) const {
        // Both strings need names of their own, as the request only holds pointers into them and
        // temporaries would be gone before the call.
        const std::u16string source = ToPath(media), destination = ToPath(folder / requested);
        host::FileCopyRequest request{};
        request.source = source.c_str();
        request.destination = destination.c_str();
        return GetCanonXFCopyDestinationPath(request);
    }
    int32_t Copy(const std::u16string& destination) const {
        const std::u16string source = ToPath(media);
        host::FileCopyRequest request{};
        request.source = source.c_str();
        request.destination = destination.c_str();
        return CopyClipToCardStructure(request);
    }

    // Stands before the paths because members are initialised in order of declaration, and clips
    // is built from it.
    test_support::TemporaryFolder folder;
    fs::path clips, media;
};

} // namespace

TEST(CanonXFCardFiles, ACardIsKnownByItsTree) {
    Card card(false), flat(true);
    // The requested name has no influence here: asking for New.MXF leads to the same path as
    // asking for AA000101.MXF.
    EXPECT_EQ(card.GetDestination("out/New.MXF"), card.GetDestination("out/AA000101.MXF"))
        << "lists know it by its name";
    // A clip in pieces is named after its folder, a flat one after its file without the extension.
    EXPECT_EQ(GetCanonXFClipName(ToPath(card.media)), u"AA0001");
    EXPECT_EQ(GetCanonXFClipName(ToPath(flat.media)), u"A001C002_220101AB");
    // The function replaces what the list holds: "before" is missing from the expected files, and
    // the second call below leaves none of the first clip's five.
    std::vector<std::u16string> files{u"before"};
    AppendCanonXFClipFiles(ToPath(card.media), files);
    std::vector<std::u16string> expected;
    for (const char* name : {"AA000101.MXF", "AA000102.MXF", "AA000101.SIF", "AA0001.CIF", "AA0001.XMP"})
        expected.push_back(ToPath(card.clips / "AA0001" / name));
    EXPECT_EQ(files, expected);

    // A001C003 is a neighbour in the same folder and must not be listed; the XMP file shares the
    // clip's name and must be.
    for (const char* name : {"A001C003_220101AB.MXF", "A001C002_220101AB.XMP"}) Write(flat.clips / name, name);
    AppendCanonXFClipFiles(ToPath(flat.media), files);
    EXPECT_EQ(files, (std::vector{ToPath(flat.media), ToPath(flat.clips / "A001C002_220101AB.XMP")}));

    // Near misses of AA0001: one letter with five digits, two letters with five digits, three
    // letters with three digits.
    for (const char* name : {"A00001", "AA00012", "AAA001"}) {
        fs::rename(card.media.parent_path(), card.clips / name);
        // Has to follow the rename, since the next round renames the folder in which media lies
        // now.
        card.media = card.clips / name / "AA000101.MXF";
        EXPECT_FALSE(IsCanonXFCardPath(ToPath(card.media))) << name;
    }
    fs::remove(flat.clips / "INDEX.MIF");
    EXPECT_FALSE(IsCanonXFCardPath(ToPath(flat.media)));
    // The first three have too few folders above the file, so the check has to cope with a path
    // that ends early.
    for (const char16_t* path : {u"", u"/1.MXF", u"1.MXF", u"/CONTENTS/CLIPS001/AA0001/1.MXF"})
        EXPECT_FALSE(IsCanonXFCardPath(path));
}

TEST(CanonXFCardFiles, ACopyIsACardAgain) {
    for (const bool isFlat : {false, true}) {
        const Card card(isFlat);
        const std::u16string destination = card.GetDestination("out/" + card.media.filename().string());
        const fs::path copy = HSX::ToSystemPath(destination);
        // Four folders go along in both cases: CARD/CONTENTS/CLIPS001/AA0001 for a clip in pieces,
        // in/CARD/CONTENTS/CLIPS001 for a flat one. That is why the flat source is compared from
        // one level higher.
        EXPECT_EQ(copy.parent_path().lexically_relative(card.folder / "out"),
                  card.media.parent_path().lexically_relative(card.folder / (isFlat ? "" : "in")));
        // The second round finds its own finished copy in place, which has to count as success and
        // must not add files.
        for (int round = 0; round < 2; ++round) {
            ASSERT_EQ(card.Copy(destination), host::kNoError);
            EXPECT_TRUE(IsCanonXFCardPath(destination));
            size_t count = 0;
            for (const auto& file : fs::directory_iterator(card.media.parent_path())) {
                EXPECT_EQ(Read(copy.parent_path() / file.path().filename()), Read(file)) << file;
                ++count;
            }
            // The loop proves that no source file is missing; the equal count proves that nothing
            // else was written.
            EXPECT_EQ(std::distance(fs::directory_iterator(copy.parent_path()), {}), count);
        }
    }
}

TEST(CanonXFCardFiles, AFailedCopySaysSo) {
    const Card card(false);
    const std::u16string destination = card.GetDestination("out/AA000101.MXF");
    const fs::path copy = fs::path(HSX::ToSystemPath(destination)).parent_path();

    // The clip's own file contains its name, 12 characters like BB000102.MXF, so comparing sizes
    // would not be enough to notice the other file.
    for (const char* other : {"another clip's", "BB000102.MXF"}) { // one of them as long as the clip's own
        Write(copy / "AA000102.MXF", other);
        EXPECT_EQ(card.Copy(destination), host::kCopyFailed);
        EXPECT_EQ(Read(copy / "AA000102.MXF"), other);
    }
    fs::remove(copy / "AA000102.MXF");

    Write(card.clips / "AA0001/AA000102.MXF", std::string(10000, 'x'));
    {
        // The limit lies below the 10000 bytes of the second piece, so writing breaks off inside
        // it. The block ends the limit before the next copy.
        const test_support::FullDisk disk(5000);
        EXPECT_EQ(card.Copy(destination), host::kCopyFailed);
    }
    // A partial file left here would look like another clip's and make the following copy fail.
    EXPECT_FALSE(fs::exists(copy / "AA000102.MXF"));
    EXPECT_EQ(card.Copy(destination), host::kNoError) << "goes on with what is missing";
    EXPECT_TRUE(fs::exists(copy / "AA000102.MXF"));

    // A plain file stands where a folder is needed, so the tree cannot be created below it.
    Write(card.folder / "file", "");
    EXPECT_EQ(card.Copy(ToPath(card.folder / "file/CONTENTS/CLIPS001/AA0001/AA000101.MXF")), host::kCopyFailed);
}

TEST(CanonXFCardFiles, OtherFilesTakeTheirSidecarAlong) {
    Card card(false);
    // Moves the media out of the card tree, so the ordinary file copy is tested and the requested
    // name is kept.
    card.media = card.folder / "clip.mxf";
    Write(card.media, "media");
    Write(card.folder / "clip.XMP", "sidecar");
    const std::u16string destination = card.GetDestination("copy.mxf");
    EXPECT_EQ(destination, ToPath(card.folder / "copy.mxf"));
    // The first copy occupies copy.mxf, so the second becomes copy_1.mxf, and the sidecar has to
    // follow to the same new name.
    for (const char* name : {"copy", "copy_1"}) {
        EXPECT_EQ(card.Copy(destination), host::kNoError);
        EXPECT_EQ(Read(card.folder / (name + std::string(".mxf"))), "media");
        EXPECT_EQ(Read(card.folder / (name + std::string(".xmp"))), "sidecar");
    }
    fs::remove(card.media);
    EXPECT_EQ(card.Copy(destination), host::kCopyFailed);
}
} // namespace CanonXFCardFilesTest
