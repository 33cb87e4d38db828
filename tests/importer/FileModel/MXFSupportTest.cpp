/*
 * Checks small helpers one by one: those that tell from a packet's key what it holds, those that
 * take paths and texts apart, the test for the start of an H.264 access unit, and the copying of a
 * value into a file.
 */
#include "FileModel/MXFSupport.h"

#include "HSX/File.h"
#include "mxf/Klv.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

namespace MXFSupportTest {
using namespace Zarquin;
using namespace MSDK::Pro;

TEST(MXFSupport, KeysTellWhatAPacketHolds) {
    struct Case {
        const char* key;
        const char* answers; ///< names of the tests that say yes
    };
    // One byte can decide: a picture key with 02 instead of 01 in the eighth byte is none, while
    // data elements are accepted with 07 there. A key may satisfy two tests, as the first one
    // does. The last has only 15 bytes and satisfies none.
    const Case cases[] = {
        {"06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.05.01", "picture arri"},
        {"06.0e.2b.34.01.02.01.01.0d.01.03.01.05.01.01.01", "picture"},
        {"06.0e.2b.34.01.02.01.01.0d.01.03.01.18.01.01.01", "picture"},
        {"06.0e.2b.34.01.02.01.02.0d.01.03.01.15.01.05.01", ""},
        {"06.0e.2b.34.01.02.01.01.0d.01.03.01.16.01.03.05", "number gcSound"},
        {"06.0e.2b.34.01.02.01.01.0d.01.03.01.06.01.10.05", "number"},
        {"06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.02.01", "anc"},
        {"06.0e.2b.34.01.02.01.07.0d.01.03.01.17.09.02.09", "anc"},
        {"06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.01.01", ""},
        {"06.0e.2b.34.02.05.01.01.0d.01.03.01.04.01.01.00", "system"},
        {"06.0e.2b.34.02.05.01.01.0d.01.03.01.14.01.02.00", ""},
        {"06.0e.2b.34.02.53.01.01.0c.02.01.01.02.01.00.00", "camera"},
        {"06.0e.2b.34.02.53.01.01.0c.02.01.01.7f.01.00.00", "userDefined"},
        {"06.0e.2b.34.01.02.01.06.0e.06.0d.03.19.01.45.00", "sonyRaw"},
        {"06.0e.2b.34.01.02.01.0d.0f.01.03.01.01.01.07.07", "arri"},
        {"06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.05", ""},
    };
    for (const Case& test : cases) {
        // The source holds nothing, so the answers have to come from the key alone.
        DataIO::Memory::MemoryDataSource empty(nullptr, 0);
        const KLV::Packet packet(KLV::Key(test.key), 1, 0, empty);
        uint32_t number = 0;
        std::string answers;
        const auto note = [&](bool yes, const char* name) {
            if (yes) answers += (answers.empty() ? "" : " ") + std::string(name);
        };
        note(IsPictureElementKey(&packet), "picture");
        note(GetSoundElementNumber(&packet, number), "number");
        note(IsGCSoundElement(&packet, 5), "gcSound");
        note(IsANCDataElement(&packet), "anc");
        note(IsSystemMetadataPackKey(&packet), "system");
        note(IsCameraUnitMetadataSetKey(&packet), "camera");
        note(IsUserDefinedAcquisitionMetadataSetKey(&packet), "userDefined");
        note(IsSonyRawElementKey(&packet), "sonyRaw");
        note(IsArriFrameStartKey(&packet), "arri");
        EXPECT_EQ(answers, test.answers) << test.key;
        // The number is the last byte of the key, 05 in both sound keys. For other keys the
        // variable must be left at 0.
        EXPECT_EQ(number, answers.starts_with("number") ? 5u : 0u);
    }
    EXPECT_FALSE(IsPictureElementKey(nullptr));
}

TEST(MXFSupport, TextsAndPaths) {
    // The "UNC" part is recognised only in capital letters; in small letters just the first four
    // characters go.
    const std::pair<const char16_t*, const char16_t*> paths[] = {
        {u"\\\\?\\UNC\\server\\share\\a.mxf", u"\\\\server\\share\\a.mxf"},
        {u"\\\\?\\C:\\a.mxf", u"C:\\a.mxf"},
        {u"\\\\?\\unc\\server", u"unc\\server"},
        {u"/media/a.mxf", u"/media/a.mxf"},
    };
    for (const auto& [path, stripped] : paths) {
        std::u16string changed = path;
        StripLongPathPrefix(changed);
        EXPECT_EQ(changed, stripped);
    }

    // The folder must bear exactly this name; a longer name that ends with it does not count.
    EXPECT_TRUE(IsAvidMediaFilesPath(u"/media/Avid MediaFiles/MXF/1/a.mxf"));
    EXPECT_FALSE(IsAvidMediaFilesPath(u"/media/My Avid MediaFiles/a.mxf"));
    // "Sub" has to be the folder that holds the file and has to lie in another folder itself.
    EXPECT_TRUE(IsInSubFolder(u"/card/Sub/a.mxf"));
    EXPECT_FALSE(IsInSubFolder(u"/Sub/a.mxf"));
    EXPECT_FALSE(IsInSubFolder(u"/card/Sub/Clip/a.mxf"));
    EXPECT_EQ(AppendNumber(u"Clip ", 12), u"Clip 12");

    EXPECT_TRUE(ContainsNoCase(u"SONY CORPORATION", u"Sony"));
    // An empty text is found in any other, but nothing is found in an empty one, not even an empty
    // text.
    EXPECT_TRUE(ContainsNoCase(u"x", u""));
    EXPECT_FALSE(ContainsNoCase(u"", u""));
    EXPECT_FALSE(ContainsNoCase(u"Son", u"Sony"));
    EXPECT_FALSE(ContainsNoCase(u"\u00c4", u"\u00e4")) << "only ASCII letters have two cases";

    // Reading stops at the comma, and a text without a number gives 0.
    EXPECT_FLOAT_EQ(ParseFloat(u"0.265,0.69"), 0.265f);
    EXPECT_EQ(ParseFloat(u"none"), 0);
}

TEST(MXFSupport, AccessUnitsThatBeginWithDelimiterAndParameterSet) {
    // A start code, the delimiter 0x09 with its one byte 0x10, a second start code, and 0x67 for a
    // sequence parameter set. Cut to ten bytes, the unit ends just before that 0x67.
    std::vector<uint8_t> unit = {0, 0, 0, 1, 0x09, 0x10, 0, 0, 0, 1, 0x67, 0x42};
    EXPECT_TRUE(HasLeadingAUDAndSPS(unit));
    EXPECT_FALSE(HasLeadingAUDAndSPS(std::span(unit).first(10)));
    unit[10] = 0x68;
    EXPECT_FALSE(HasLeadingAUDAndSPS(unit)) << "a picture parameter set";
    // Put back first, so that the next check fails because of the delimiter's byte alone.
    unit[10] = 0x67;
    unit[5] = 0xF0;
    EXPECT_FALSE(HasLeadingAUDAndSPS(unit)) << "another picture type";
}

TEST(MXFSupport, ValuesGoIntoFilesOfTheirOwn) {
    const test_support::TemporaryFolder folder;
    const std::string text = "the value";
    DataIO::Memory::MemoryDataSource source(text.data(), text.size());
    KLV::Value value(source, text.size());
    // Moves the reading position past "the ", yet the file must get the value from its beginning.
    value.skip(4);
    DumpKLVValueToFile(HSX::FromSystemPath(folder / "value.bin"), value);
    std::ifstream file(folder / "value.bin");
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), text);
}
} // namespace MXFSupportTest
