/*
 * Checks what strings do with paths, files, XML and HTML, largely through tables of input and
 * expected result. The strings keep paths with backslashes, so FromSystemPath and ToSystemPath
 * convert between them and the forward slashes used in the tables. File tests work in a temporary
 * folder and read the bytes back without the string class, so that its writing is checked apart
 * from its reading.
 */
#include "foundation/GxString.h"
#include "foundation/GxTime.h"
#include "services/GxTimeCode.h"
#include "support/FullDisk.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>

namespace StringDocumentsTest {
namespace {

using Change = std::pair<const char*, const char*>;

TEST(StringPaths, Normalising) {
    // A root absorbs a step up, so "/../x" becomes "/x", while a relative path keeps what it can't
    // resolve: "a/../../x" becomes "../x". A step up at the very end stays, and of two single dots
    // in a row only one goes.
    constexpr Change kCases[] = {
        {"C:/a/b/../c/./d.txt", "C:/a/c/d.txt"},
        {"/a/b/../../c", "/c"},
        {"/../x", "/x"},
        {"C:/../x", "C:/x"},
        {"C:a/../x", "C:x"},
        {"//server/share/a/../x", "//server/share/x"},
        {"a/../x", "x"},
        {"a/..//x", "x"},
        {"a/../../x", "../x"},
        {"../../x", "../../x"},
        {"./../x", "./../x"},
        {"a/b/..", "a/b/.."},
        {"a../..b/../x", "a../x"},
        {"a/././b", "a/./b"},
    };
    for (const auto& [before, after] : kCases) {
        CGxString path(before);
        path.NormalizePath();
        // The inputs go in with forward slashes, and normalising must turn them all into
        // backslashes.
        EXPECT_EQ(path.nFindChar('/'), -1);
        EXPECT_EQ(ToSystemPath(path), after) << before;
    }
}

TEST(StringPaths, SubPathsEndAtASeparator) {
    struct Case {
        const char *path, *folder;
        bool inside;
    };
    // Whole names are compared, with their case, so "/database" isn't below "/data". An empty
    // folder contains only the empty path.
    constexpr Case kCases[] = {
        {"/data/x", "/data", true},  {"/data", "/data", true},   {"/data/x", "/", true}, {"/database", "/data", false},
        {"/Data/x", "/data", false}, {"/data", "/data/", false}, {"", "", true},         {"/a", "", false},
    };
    for (const Case& c : kCases)
        EXPECT_EQ(FromSystemPath(c.path).bIsSubPathOf(FromSystemPath(c.folder)), c.inside) << c.path << " " << c.folder;
}

TEST(StringPaths, MakingRelative) {
    struct Case {
        const char *path, *base, *relative;
    };
    // Steps up are counted from the last shared leading name: "/a/b/c.txt" seen from "/a/d" shares
    // "/a", goes up once and then down. A null result stands for paths without a common root, such
    // as two drives or two shares; the call must then fail and leave the path as it was.
    constexpr Case kCases[] = {
        {"/a/b/c.txt", "/a/d", "../b/c.txt"},
        {"/x/b/", "/a/b/", "../../x/b"},
        {"/a/b", "/", "a/b"},
        {"/a", "/a/", ""},
        {"/a", "/a/b/c", "../.."},
        {"/A/x", "/a", "../A/x"},
        {"C:/abc/x", "C:/ab", "../abc/x"},
        {"\\\\s/t/a/x", "\\\\s/t/b", "../a/x"},
        {"D:/x", "C:/a", nullptr},
        {"\\\\s/t/x", "\\\\s/u", nullptr},
        {"\\\\s/t/x", "/s/t", nullptr},
        {"/x", "C:/", nullptr},
        {"a/x", "/a", nullptr},
        {"/a/x", "a", nullptr},
    };
    for (const Case& c : kCases) {
        CGxString path = FromSystemPath(c.path);
        EXPECT_EQ(path.bMakeRelativeTo(FromSystemPath(c.base)), c.relative != nullptr) << c.path << " " << c.base;
        EXPECT_EQ(path.View(), FromSystemPath(c.relative ? c.relative : c.path).View());
    }
}

TEST(StringPaths, Extensions) {
    // An extension of digits alone counts as a frame or part number and is skipped, and a dot in a
    // folder name doesn't count.
    for (const auto& [path, extension] :
         {Change{"shot.dpx", ".dpx"}, {"shot.0001", ""}, {"clip.tar.001", ".tar"}, {"a.b/c", ""}})
        EXPECT_EQ(CGxString(path).sGetFileExtension().View(), extension);

    CGxString path("/luts.d/warm");
    EXPECT_TRUE(path.bAddDefaultExtension(".cube"));
    EXPECT_FALSE(path.bAddDefaultExtension("3dl"));
    EXPECT_EQ(path.View(), "\\luts.d\\warm.cube");
}

TEST(StringPaths, EnvironmentVariablesAreExpandedOnce) {
    // The value looks like a variable itself, which shows that inserted text isn't expanded again.
    setenv("GX_TEST", "%HOME%", true);
    // An unset variable becomes empty. A percent sign that closes one name doesn't open the next,
    // so the second GX_UNSET of the last row stays as text.
    constexpr Change kCases[] = {
        {"50%", "50%"},
        {"%%", "%%"},
        {"%GX_UNSET%\\x", "\\x"},
        {"a%%GX_TEST%b%GX_TEST%%", "a%%HOME%b%HOME%%"},
        {"<%GX_UNSET%%GX_TEST%GX_UNSET%>", "<%HOME%GX_UNSET%>"},
    };
    for (const auto& [before, after] : kCases) {
        CGxString text(before);
        text.ExpandEnvironmentVariables();
        EXPECT_EQ(text.View(), after);
    }
    unsetenv("GX_TEST");
}

std::string Contents(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(StringFiles, TextModeWritesCRLFAndATextEndsAtAZeroByte) {
    const test_support::TemporaryFolder folder;
    const std::string file = folder / "a, b \xFF.txt";
    const CGxString path = FromSystemPath(file);
    // Text mode puts a carriage return before each line feed, even where there is one already, so
    // the second line ends in two. Reading in text mode takes that extra one out again.
    ASSERT_TRUE(CGxString("a\nb\r\n").bWriteFile(path, false));
    EXPECT_EQ(Contents(file), "a\r\nb\r\r\n");

    CGxString text;
    EXPECT_TRUE(text.bReadFile(path, false));
    EXPECT_EQ(text.View(), "a\r\nb\r\n");
    std::ofstream(file, std::ios::app) << '\0' << "unseen";
    EXPECT_TRUE(text.bReadFile(path, true));
    EXPECT_EQ(text.View(), "a\r\nb\r\r\n");

    ASSERT_TRUE(CGxString().bWriteFile(path, true));
    EXPECT_TRUE(text.bReadFile(path, true));
    EXPECT_EQ(text.View(), "");
}

TEST(StringFiles, AFailureLeavesTheFileAndTheString) {
    const test_support::TemporaryFolder folder;
    const CGxString path = FromSystemPath(folder / "file");
    CGxString text("old\n");
    ASSERT_TRUE(text.bWriteFile(path, true));
    {
        // The disk is full only within this block. The failed write must leave the earlier
        // contents in place.
        const test_support::FullDisk full(10);
        EXPECT_FALSE(CGxString('x', 100).bWriteFile(path, true));
    }
    EXPECT_EQ(Contents(folder / "file"), "old\n");
    EXPECT_FALSE(text.bWriteFile(path + "\\below", true));

    // The size is 4294967298, which would look like 2 if it were cut to 32 bits.
    std::filesystem::resize_file(folder / "file", (1ul << 32) + 2);
    for (const CGxString& unreadable : {path, path + "2", FromSystemPath(folder / "")})
        EXPECT_FALSE(text.bReadFile(unreadable, true)) << unreadable.View();
    EXPECT_EQ(text.View(), "old\n");
}

TEST(StringXML, EscapingGoesOneLevelEachWay) {
    // The ampersand of an existing entity is escaped again, while the apostrophe stays.
    EXPECT_EQ(CGxString::sEscapeXML("<a b=\"&lt;'\">").View(), "&lt;a b=&quot;&amp;lt;'&quot;&gt;");
    // Only one level is undone, so an escaped entity comes out as an entity. Unknown or upper-case
    // names are left alone.
    EXPECT_EQ(CGxString::sUnescapeXML("&lt;&quot;&gt; &amp;lt; &x &LT; &").View(), "<\"> &lt; &x &LT; &");
}

TEST(StringXML, ElementsHoldTheirValuesInQuotes) {
    using S = CGxString;
    EXPECT_EQ(S::sXMLElement("Gamma", 2, "<2.2").View(), "  <Gamma>\"<2.2\"</Gamma>\n");
    const int ints[] = {1, -2, 3, 4};
    const double doubles[] = {0.5, 1e-7, 3};
    const float floats[] = {0.1f, 2, 3, 4};
    // Each line is paired with the value expected between its quotes. The colour 0xFF030201 gives
    // 1,2,3: lowest byte first, without the top one. The time code digits "102" are read from the
    // right, as 2 frames and 1 second.
    const std::pair<CGxString, std::string> kCases[] = {
        {S::sXMLElementText("v", 0, nullptr), ""},
        {S::sXMLElementUInt("v", 0, UINT_MAX), "4294967295"},
        {S::sXMLElementUInt8("v", 0, 65), "65"},
        {S::sXMLElementInt("v", 0, -3), "-3"},
        {S::sXMLElementBool("v", 0, true), "1"},
        {S::sXMLElementDouble("v", 0, 0.5, 4, true), ".5"},
        {S::sXMLElementDoublePair("v", 0, doubles), "0.5,1e-07"},
        {S::sXMLElementDoubleTriple("v", 0, doubles), "0.5,1e-07,3"},
        {S::sXMLElementIntPair("v", 0, ints), "1,-2"},
        {S::sXMLElementIntQuad("v", 0, ints), "1,-2,3,4"},
        {S::sXMLElementFloat4("v", 0, floats), "0.1, 2, 3, 4"},
        {S::sXMLElementColor("v", 0, {0xFF030201}), "1,2,3"},
        {S::sXMLElementTime("v", 0, CGxTime(61)), "1970-01-01 00:01:01"},
        {S::sXMLElementTimeCode("v", 0, CGxTimeCode::FromDigitText("102", 25, false)), "00:00:01:02"},
    };
    for (const auto& [line, value] : kCases) EXPECT_EQ(line.View(), "<v>\"" + value + "\"</v>\n");
}

TEST(StringXML, AnElementIsRemovedWithItsLine) {
    // The name matches in any case, and the element takes its indentation and one line end with
    // it. The closing tag before it and the opening tag after it have no partner and stay, so the
    // second round changes neither string.
    CGxString text("</size><a>\r\n \t<SIZE>\"4\"</size> \r\n\n<Size>"), removed;
    for (int round = 0; round < 2; ++round) {
        text.RemoveXMLElement("Size", &removed);
        EXPECT_EQ(text.View(), "</size><a>\r\n\n<Size>");
        EXPECT_EQ(removed.View(), " \t<SIZE>\"4\"</size> \r\n");
    }
}

TEST(StringHTML, ParagraphsAndHead) {
    // Quotes stay as they are here, unlike in sEscapeXML, and an empty line gives an empty
    // paragraph.
    constexpr Change kCases[] = {
        {"a<\"&>\n\nc", "<p>a&lt;\"&amp;&gt;</p><p></p><p>c</p>"}, {"x\n", "<p>x</p></p>"}, {"", "</p>"}};
    for (const auto& [before, after] : kCases) {
        CGxString text(before);
        text.ConvertToHTMLParagraphs();
        EXPECT_EQ(text.View(), after);
    }
    EXPECT_EQ(CGxString::sHTMLHead("Report", "").nFind("<link"), -1);
    EXPECT_TRUE(CGxString::sHTMLHead("Report", "a.css")
                    .bStartsWith("<HTML><HEAD><TITLE>Report</TITLE>\n<link REL=\"stylesheet\" HREF=\"a.css\" "
                                 "TYPE=\"text/css\">\n<body "));
}

} // namespace
} // namespace StringDocumentsTest
