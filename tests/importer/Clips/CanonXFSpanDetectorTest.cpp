/*
 * Checks which Canon files open together as one clip and where each of them starts. ClipFolder
 * fills a folder with identical small MXF files, MakeClipInformation or MakeClipIndex builds the
 * binary list to put beside them, and Open reports the resulting segments as text. As the media
 * are all alike, the expected starts can only come from the lists. A list that cannot be used
 * leaves the opened file as a clip of its own.
 */
#include "Clips/ParentMediaContainer.h"

#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

namespace CanonXFSpanDetectorTest {
using namespace Zarquin;
using mxf_testing::Bytes;
using mxf_testing::Number;

namespace fs = std::filesystem;

namespace {

/// Puts bytes into a block that is long enough.
void Put(Bytes& block, size_t offset, const Bytes& bytes) { std::ranges::copy(bytes, block.begin() + offset); }

Bytes ToBytes(const std::string& text) { return {text.begin(), text.end()}; }

void Write(const fs::path& path, const Bytes& bytes) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
}

struct Stream {
    std::string name; ///< in the clip information only its last two digits count
    uint32_t duration;
};

/// AA0001.CIF. Without the magic bytes its numbers are little-endian.
Bytes MakeClipInformation(const std::vector<Stream>& streams, bool hasMagic = true) {
    // Swapping the value first makes Number write its bytes in reverse: 300 is 00 00 01 2C with
    // the magic bytes and 2C 01 00 00 without.
    const auto number = [&](uint32_t value) { return Number(hasMagic ? value : __builtin_bswap32(value), 4); };
    Bytes block(2560);
    if (hasMagic) Put(block, 0, {'C', 'I', 1, 0});
    Put(block, 56, number(streams.size()));
    for (size_t i = 0; i < streams.size(); ++i) {
        // Entries are 8 bytes long: the third has its number at 76 and its duration at 80. The
        // name must end in two digits, or substr or stoi throws.
        block[60 + 8 * i] = static_cast<uint8_t>(std::stoi(streams[i].name.substr(streams[i].name.size() - 2)));
        Put(block, 64 + 8 * i, number(streams[i].duration));
    }
    return block;
}

/// INDEX.MIF, whose version decides how long names may be. Each clip has its streams.
Bytes MakeClipIndex(uint8_t version, const std::vector<std::vector<Stream>>& clips) {
    // The version changes the size of the records as well as of the names, so a reader that takes
    // the wrong one misses every record after the first.
    const bool isLong = version >= 3;
    const size_t entrySize = isLong ? 80 : 48, nameSize = isLong ? 64 : 32;
    // The header takes 256 bytes and the records follow without gaps, so with short records the
    // second clip starts at 256 + 7120 = 7376.
    Bytes index(256);
    index[2] = version;
    Put(index, 12, Number(clips.size(), 4));
    for (const auto& streams : clips) {
        Bytes record(isLong ? 10432 : 7120);
        Put(record, 0, {'C', 'I', 2, 0});
        Put(record, 32, Number(streams.size(), 4));
        // The count above is written in full but at most 99 entries are, so 100 streams give a
        // record that claims more than it contains.
        for (size_t i = 0; i < std::min<size_t>(streams.size(), 99); ++i) {
            // The block is zeroed, so zeros end the name. A name longer than its field would run
            // into the duration, which is written afterwards.
            Put(record, 48 + entrySize * i, ToBytes(streams[i].name));
            Put(record, 48 + entrySize * i + nameSize, Number(streams[i].duration, 4));
        }
        index.insert(index.end(), record.begin(), record.end());
    }
    return index;
}

/// A folder with media files of a Canon camera.
struct ClipFolder {
    ClipFolder(const std::string& name, const std::vector<std::string>& files) : path(folder / name) {
        fs::create_directory(path);
        for (const std::string& file : files) {
            fs::copy(test_support::Clip("tiny.mxf"), path / (file + ".MXF"));
            mxf_testing::PatchIdentification(path / (file + ".MXF"), u"CANON", u"XF", u"1");
        }
    }
    /// Names and starts of the segments as which the file opens, "AA000101 at 0, AA000102 at 300".
    std::string Open(const std::string& file) const {
        ParentMediaContainer container;
        // A failure is recorded but does not end the function, so the text then shows whatever
        // segments there are.
        EXPECT_TRUE(container.Initialize(HSX::FromSystemPath((path / (file + ".MXF")).string())));
        std::string text;
        for (const auto& segment : container.mSegments)
            text += (text.empty() ? "" : ", ") + fs::path(HSX::ToSystemPath(segment->mPath)).stem().string() + " at " +
                    std::to_string(segment->mStart);
        return text;
    }

    test_support::TemporaryFolder folder;
    fs::path path;
};

constexpr char kWhole[] = "AA000101 at 0, AA000102 at 300, AA000103 at 600";

} // namespace

TEST(CanonXFSpans, ThreeFilesOpenAsOneClip) {
    const std::vector<Stream> streams{{"01", 300}, {"02", 300}, {"03", 120}};
    const ClipFolder clip("AA0001", {"AA000101", "AA000102", "AA000103"});
    for (const bool hasMagic : {true, false}) {
        Write(clip.path / "AA0001.CIF", MakeClipInformation(streams, hasMagic));
        // Whichever of the files is opened, the clip begins with the first one.
        for (const char* file : {"AA000101", "AA000102", "AA000103"}) EXPECT_EQ(clip.Open(file), kWhole);
    }
    ParentMediaContainer container;
    ASSERT_TRUE(container.Initialize(HSX::FromSystemPath((clip.path / "AA000102.MXF").string())));
    // The durations in the list added up: 300 + 300 + 120.
    EXPECT_EQ(container.mDuration, 720);
    // A start belongs to its own segment, so 299 is still in the first and 300 in the second. 720
    // is one past the end and gives the first segment.
    for (const auto& [position, segment] : {std::pair(0, 0), {299, 0}, {300, 1}, {600, 2}, {719, 2}, {720, 0}})
        EXPECT_EQ(container.GetSegmentForPosition(position), container.mSegments[segment]) << position;
    EXPECT_EQ(container.mSegments[2]->GetVideoFileDescriptor()->mStartPosition, 600);

    // With the middle file gone the clip cannot be joined across the gap, so both remaining files
    // open alone, each from 0.
    fs::remove(clip.path / "AA000102.MXF");
    EXPECT_EQ(clip.Open("AA000101"), "AA000101 at 0");
    EXPECT_EQ(clip.Open("AA000103"), "AA000103 at 0") << "the list ends before it";
}

TEST(CanonXFSpans, TheClipIndexListsClipsWithoutInformation) {
    const std::string name = "A001C002_220101AB_CANON_"; // 24 characters
    const std::string one = name + "1", two = name + "2", first = one + " at 0", both = first + ", " + two + " at 50";
    // The first clip does not contain the opened file, so the search has to reach the second.
    // There OTHER has no file in the folder and its 7 frames do not count: the second file starts
    // at 50, not at 57.
    const std::vector<std::vector<Stream>> clips{{{"OTHER", 9}}, {{"OTHER", 7}, {one, 50}, {two, 60}}};
    const std::vector<Stream> tooMany(100, {one, 1});
    const Bytes plain = MakeClipIndex(2, clips);
    Bytes wrongMagic = plain;
    // The third magic byte of the second record: 256 for the header, 7120 for the first record,
    // then 2.
    wrongMagic[256 + 7120 + 2] = 4;
    // Changes only the number in the header; the two records stay as they are.
    const auto withClipCount = [&](uint32_t count) {
        Bytes index = plain;
        Put(index, 12, Number(count, 4));
        return index;
    };
    struct Case {
        const char* what;
        const char* folder;
        Bytes index;
        std::string found;
    };
    // A damaged record ends the search, even when the good one follows it. Of 999 announced clips
    // only two exist, which is enough because the wanted one is among them, while a count of 1000
    // rules out the whole index. The name with "/../" also stops the list, so the valid file after
    // it is not joined. The index cut to 300 bytes keeps its header and just 44 bytes of the first
    // record.
    const Case cases[] = {
        {"short records", "CLIPS001", plain, both},
        {"long records", "HEVC_001", MakeClipIndex(3, clips), both},
        {"another folder", "clips001", plain, first},
        {"a damaged record", "CLIPS001", wrongMagic, first},
        {"a damaged record before", "CLIPS001", MakeClipIndex(2, {tooMany, clips[1]}), first},
        {"999 clips, most of them cut off", "CLIPS001", withClipCount(999), both},
        {"1000 clips", "CLIPS001", withClipCount(1000), first},
        {"a name that leads elsewhere", "CLIPS001", MakeClipIndex(2, {{{one, 50}, {name + "/../", 60}, {two, 60}}}),
         first},
        {"cut off", "CLIPS001", Bytes(plain.begin(), plain.begin() + 300), first},
        {"empty", "CLIPS001", {}, first},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        // A new folder for each case, so no index of an earlier case is left over.
        const ClipFolder clip(test.folder, {one, two});
        Write(clip.path / "INDEX.MIF", test.index);
        EXPECT_EQ(clip.Open(one), test.found);
    }
}

TEST(CanonXFSpans, DamagedClipInformationLeavesTheFileAlone) {
    const ClipFolder clip("CLIPS001", {"AA000101", "AA000102"});
    // This index is valid and would join the two files. That they stay apart below shows that
    // damaged clip information is not made up for by the index.
    Write(clip.path / "INDEX.MIF", MakeClipIndex(2, {{{"AA000101", 5}, {"AA000102", 5}}}));
    Bytes manyStreams = MakeClipInformation({{"01", 5}});
    // One entry but a count of 4294967295: a reader that believed it would run far past the 2560
    // bytes.
    Put(manyStreams, 56, Number(0xFFFFFFFF, 4));
    // In turn: an empty file, zeros, bytes that are all 0xFF, a valid block without streams, and
    // the exaggerated count.
    for (const Bytes& information : {Bytes(), Bytes(2560), Bytes(2560, 0xFF), MakeClipInformation({}), manyStreams}) {
        Write(clip.path / "AA0001.CIF", information);
        EXPECT_EQ(clip.Open("AA000101"), "AA000101 at 0");
    }
}
} // namespace CanonXFSpanDetectorTest
