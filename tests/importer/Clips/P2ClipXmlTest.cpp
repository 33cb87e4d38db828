/*
 * Checks what is read from the XML file beside a P2 media file: the metadata as lines of text, the
 * clip's name, and the record that relates the clip to others. AddP2Clip writes a clip into a
 * temporary folder and answers its media path, which the functions under test then take. The
 * second test changes the files between its calls, so the order of its steps decides whether a
 * kept or a fresh record is expected.
 */
#include "Clips/P2ClipXml.h"

#include "HSX/File.h"
#include "importer/Clips/P2Card.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

namespace P2ClipXmlTest {
using namespace Zarquin;
using test_support::AddP2Clip;

TEST(P2ClipXml, MetadataBecomeLinesForTheUser) {
    const test_support::TemporaryFolder folder;
    const std::string deep = "<a><b><c><d><e><f>6</f> </e> </d> </c> </b> </a>";
    struct Case {
        const char* what;
        std::string metadata;
        const char16_t* text;
        const char16_t* name;
    };
    const Case cases[] = {
        {"none", "", u"", u"before"},
        {"blank", "<ClipMetadata> </ClipMetadata>", u"\nP2 Metadata details:\n", u"000"},
        {"groups",
         "<ClipMetadata>\n<UserClipName>A</UserClipName>\n<Access>\n<Creator>B</Creator>\n</Access><Empty "
         "x='1'/></ClipMetadata>",
         u"\nP2 Metadata details:\nUserClipName: A\n\nAccess:\n    Creator: B\n", u"A"},
        {"a group of one", "<ClipMetadata><Access><Creator>B</Creator></Access></ClipMetadata>",
         u"\nP2 Metadata details:\n\nAccess:\n    Creator: B\n", u""},
        {"the identifier as name", "<ClipMetadata><UserClipName>id</UserClipName></ClipMetadata>",
         u"\nP2 Metadata details:\nUserClipName: id\n", u"000"},
        {"deep", "<ClipMetadata><z><y>" + deep + " </y></z></ClipMetadata>",
         u"\nP2 Metadata details:\n\nz:\n\ny:\n\na:\n\nb:\n\nc:\n\nd:\n\ne:\n                    f: 6\n", u""},
    };
    int number = 0;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        // The number is raised only on the next line, so 1 means the blank case. With neither
        // identifier nor UserClipName the two are equal, and the name becomes the file's 000, just
        // as where both are "id". The group of one has an identifier but no UserClipName, and its
        // name becomes empty.
        const std::string id = number == 1 ? "" : "id";
        const std::u16string media = AddP2Clip({folder / std::to_string(number++), "000", id, test.metadata});
        std::u16string name = u"before";
        EXPECT_EQ(GetP2MetadataDetails(media, name), test.text);
        EXPECT_EQ(name, test.name);
    }
    std::u16string name = u"before";
    EXPECT_EQ(GetP2MetadataDetails(u"/nowhere/1.MXF", name), u"");
    EXPECT_EQ(name, u"before");
}

TEST(P2ClipXml, RecordsAreReadOnceForAMediaFile) {
    const test_support::TemporaryFolder folder;
    const std::string relation = "<Duration>7</Duration><Relation><OffsetInShot>5</OffsetInShot></Relation>";
    const std::u16string single = AddP2Clip({folder / "A", "1", "P2ClipXml single", "<Duration>7</Duration>"});
    EXPECT_EQ(GetP2ClipRecord(single).mDuration, 0u) << "no part of a recording";
    EXPECT_EQ(FindP2ClipPath(u"P2ClipXml single"), single);

    const std::u16string media = AddP2Clip({folder / "A", "2", "P2ClipXml", relation});
    EXPECT_EQ(GetP2ClipRecord(media).mDuration, 7u);
    EXPECT_EQ(GetP2ClipRecord(media).mOffsetInShot, 5u);
    EXPECT_EQ(GetP2ClipRecord(media).mNextGlobalClipID, u"");

    const std::filesystem::path xml = folder / "A/CONTENTS/CLIP/2.XML";
    std::filesystem::copy_file(folder / "A/CONTENTS/CLIP/1.XML", xml,
                               std::filesystem::copy_options::overwrite_existing);
    // Two seconds more keep the change visible even if both writes fall into one step of the file
    // system's clock.
    std::filesystem::last_write_time(xml, std::filesystem::last_write_time(xml) + std::chrono::seconds(2));
    EXPECT_EQ(GetP2ClipRecord(media).mDuration, 0u) << "the camera has written it anew";
    std::filesystem::remove(xml);
    // While the media file is untouched, the loss of the XML file leaves the last record in force.
    // Only the new write time set below makes the clip be read again, now without a result.
    EXPECT_EQ(GetP2ClipRecord(media).mGlobalClipID, u"P2ClipXml single");
    std::filesystem::last_write_time(HSX::ToSystemPath(media), std::filesystem::file_time_type::clock::now());
    EXPECT_EQ(GetP2ClipRecord(media).mGlobalClipID, u"");
    EXPECT_EQ(FindP2ClipPath(u""), u"") << "clips without identifier are not related";
}
} // namespace P2ClipXmlTest
