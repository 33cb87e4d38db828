/*
 * Holds the writer and the reader of audio association files to one table of bytes: a count of
 * names, then the folder once and each name, both with a length in front and a zero behind. Bytes
 * that are cut or altered must not yield more names than were written.
 */
#include "Module/AudioAssociationFile.h"

#include <gtest/gtest.h>

#include <random>

namespace AudioAssociationFileTest {
using namespace Zarquin;

namespace {

using Paths = std::vector<std::u16string>;

std::vector<uint8_t> GetBytes(std::string_view text) { return {text.begin(), text.end()}; }

TEST(AudioAssociationFile, KeepsNamesOfOneFolder) {
    using namespace std::string_view_literals;
    struct Case {
        Paths paths;
        std::string_view bytes;
    };
    // Lengths count UTF-8 bytes without the closing zero, so "Ton ä.MXF" has 9 characters but
    // length 10. An empty list is the count alone, without a folder.
    for (const Case& row : {Case{{}, "\0\0\0\0"sv},
                            {{u"./a.mxf"}, "\1\0\0\0\2\0\0\0./\0\5\0\0\0a.mxf\0"sv},
                            {{u"../AUDIO/Ton ä.MXF", u"../AUDIO/2"},
                             "\2\0\0\0\x09\0\0\0../AUDIO/\0\x0a\0\0\0Ton \xC3\xA4.MXF\0\1\0\0\0"
                             "2\0"sv}}) {
        EXPECT_EQ(WriteAudioAssociationFile(row.paths), GetBytes(row.bytes));
        // The old entry must be gone after reading, even if the file lists no names.
        Paths read = {u"before"};
        EXPECT_TRUE(ReadAudioAssociationFile(GetBytes(row.bytes), read));
        EXPECT_EQ(read, row.paths);
    }
}

TEST(AudioAssociationFile, DamageIsHarmless) {
    const std::vector<uint8_t> whole = WriteAudioAssociationFile({u"../AUDIO/a.mxf", u"../AUDIO/b.mxf"});
    Paths paths;
    for (size_t size = 0; size < whole.size(); ++size)
        EXPECT_FALSE(ReadAudioAssociationFile({whole.begin(), whole.begin() + size}, paths)) << size;
    std::minstd_rand random;
    for (int i = 0; i < 20'000; ++i) {
        std::vector<uint8_t> damaged = whole;
        // Changes one to three bytes, as change runs from i % 3 down to 0.
        for (int change = i % 3; change >= 0; --change) damaged[random() % damaged.size()] = random() >> 8;
        ReadAudioAssociationFile(damaged, paths);
        EXPECT_LE(paths.size(), 2u);
    }
}

} // namespace
} // namespace AudioAssociationFileTest
