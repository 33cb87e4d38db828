/*
 * Checks what an index table says about MXF files: durations, stored positions, key frames,
 * offsets, sound packets and sizes. Tests take a clip or write a small file, build a table, call
 * Refresh and compare the answers with a LongGOP of the same pictures or with fixed numbers. For
 * growing files Refresh is called again after each addition, with the partition scanner run before
 * it where the table depends on its list. Several tests run with and without speculative building,
 * which must lead to the same answers. The last one damages a file and compares no answers.
 */
#include "Index/IndexTable.h"

#include "Codecs/FourCharacterCodes.h"
#include "FileModel/CustomReader.h"
#include "FileModel/PartitionScanner.h"
#include "LongGOP.h"
#include "mxf/Exceptions.h"
#include "support/FfmpegPictures.h"
#include "support/ReadCalls.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

#include <malloc.h>

#include <algorithm>
#include <fstream>

namespace IndexTableTest {
using namespace mxf_testing;
using Zarquin::IndexTable;
using Zarquin::operator""_codec;

namespace {

constexpr uint32_t kBodySID = 1;

std::unique_ptr<IndexTable> MakeTable(const std::string& path, bool speculative = false, int64_t offsetInShot = 0,
                                      std::shared_ptr<PartitionScanner> scanner = nullptr) {
    auto table = std::make_unique<IndexTable>(HSX::FromSystemPath(path), std::move(scanner), kBodySID, offsetInShot,
                                              false, speculative);
    // A table knows nothing of the file before its first Refresh, so tests that build one by hand
    // must call it too.
    table->Refresh();
    return table;
}

} // namespace

TEST(IndexTable, AgreesWithFfmpeg) {
    // The last ones have edit units of one size and no entries.
    for (const char* name : {"mpeg2-open.mxf", "mpeg2-closed.mxf", "mpeg2-ntsc.mxf", "h264-long.mxf", "prores.mxf",
                             "dnxhd.mxf", "imx50.mxf", "avci100.mxf"}) {
        const std::string path = test_support::Clip(name);
        const LongGOP clip = LongGOP::Read(path);
        for (const bool speculative : {false, true}) {
            const auto table = MakeTable(path, speculative);
            EXPECT_EQ(table->GetDuration(), std::ssize(clip.stored)) << name;
            // For this clip the duration alone is checked.
            if (std::string_view(name) != "h264-long.mxf") // whose index leaves out the display order
                ExpectAgreement(*table, clip, path, std::ssize(clip.stored));
        }
    }
}

TEST(IndexTable, APictureWithoutHeadersKeepsItsPlaceWhereOnlyPicturesTellTheOrder) {
    const std::string original = test_support::Clip("h264-cuts.mxf");
    const auto clip = test_support::DecodeWithFfmpeg(original, 100);
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    // A P picture, two B pictures to one of which the other refers, and the last picture.
    for (const size_t damaged : {size_t{14}, size_t{15}, size_t{16}, clip.units.size() - 1}) {
        std::ifstream input(original, std::ios::binary);
        Bytes file(std::istreambuf_iterator<char>(input), {});
        // Wipes the first 40 bytes of the picture where it lies in the file. The length stays the
        // same, so the offsets in the index still hold for the pictures behind it.
        std::fill_n(std::ranges::search(file, clip.units[damaged].bytes).begin(), 40, 0);
        std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(file.data()), std::ssize(file));
        const auto table = MakeTable(path);
        // Has to come before the questions, because the order is read from the pictures and that
        // depends on the codec.
        table->SetCodec("avc "_codec);
        // Asks for all pictures, so that an error in the damaged one cannot shift its neighbours
        // unnoticed.
        for (size_t stored = 0; stored < clip.units.size(); ++stored)
            EXPECT_EQ(table->GetStoredPosition(clip.shown[stored]), stored) << damaged;
    }
}

TEST(IndexTable, KeyFramesNeedNoMarks) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    auto pictures = SplitElementaryStream(test_support::Clip("h264-closed.h264"));
    // The first key frame keeps its flags. The later ones can be recognised only by their content.
    for (AccessUnit& picture : std::span(pictures).subspan(1))
        if (picture.isKey) picture.flags = 0;
    WriteOP1a(path, pictures);
    const auto table = MakeTable(path);
    table->SetCodec("avc "_codec);
    ExpectAgreement(*table, LongGOP(pictures), path, std::ssize(pictures));
}

TEST(IndexTable, KeyFramesNeedNoParametersOfTheStream) {
    const test_support::TemporaryFolder folder;
    for (const char* stream : {"h264-closed.h264", "h264-open.h264"}) {
        auto pictures = SplitElementaryStream(test_support::Clip(stream));
        for (AccessUnit& picture : std::span(pictures).subspan(1)) {
            if (!picture.isKey) continue;
            picture.flags = 0;
            // In H.264 the low five bits of the byte behind the start code give the type of the
            // unit: 0x67 is type 7, a sequence parameter set, and 12 is filler data. Changing that
            // one byte hides the parameters without moving anything.
            constexpr uint8_t kParameters[] = {0, 0, 1, 0x67}, kFiller = 12;
            const auto parameters = std::ranges::search(picture.bytes, kParameters);
            ASSERT_FALSE(parameters.empty());
            parameters.back() = kFiller;
        }
        WriteOP1a(folder / "clip.mxf", pictures);
        const auto table = MakeTable(folder / "clip.mxf");
        table->SetCodec("avc "_codec);
        // An offset of 0 to the key frame means that the picture is one itself. This must hold for
        // exactly the key frames, although their flags are gone.
        for (size_t stored = 0; stored < pictures.size(); ++stored)
            EXPECT_EQ(table->GetIndexEntryForPosition(stored).keyFrameOffset() == 0, pictures[stored].isKey) << stored;
    }
}

TEST(IndexTable, PicturesThatToldTheirOrderLeaveNoMemoryBehind) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    auto pictures = SplitElementaryStream(test_support::Clip("h264-16b.h264"));
    // Made before the delays are cleared below, so it keeps the true order that the table has to
    // find out from the pictures.
    const LongGOP clip(pictures);
    for (AccessUnit& picture : pictures) picture.delay = 0;
    // Groups that are read in turn, a little at a time.
    constexpr int64_t kGroups = 20;
    const int64_t length = std::ssize(pictures);
    std::vector<AccessUnit> repeated;
    for (int64_t i = 0; i < kGroups; ++i) repeated.insert(repeated.end(), pictures.begin(), pictures.end());
    WriteOP1a(path, repeated);
    const auto table = MakeTable(path);
    table->SetCodec("avc "_codec);
    // Memory in use on the heap plus blocks mapped separately. It counts the whole process, so
    // nothing else that is large may be allocated between the two measurements.
    const auto countBytes = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    const size_t before = countBytes();
    // Goes through the 20 groups for one display position before it takes the next. Each group is
    // thus left and entered again many times, which would pile up memory if every visit kept its
    // pictures.
    for (int64_t display = 0; display < length; ++display)
        for (int64_t start = 0; start < length * kGroups; start += length)
            ASSERT_EQ(table->GetStoredPosition(start + display), start + clip.GetStored(display));
    // Closes the file but keeps the table, so what the table has learned still counts against the
    // limit of 200 bytes for each picture.
    table->CloseFile();
    constexpr size_t kBytesOfPicture = 200;
    EXPECT_LT(countBytes(), before + repeated.size() * kBytesOfPicture);
}

TEST(IndexTable, AgreesWithThePicturesWhereverTheIndexLies) {
    constexpr const char* kOpen = "IBBPBBPBBP BBIBBPBBPBBP BBIBBPBBP BBIBBPBBPBBP";
    constexpr const char* kClosed = "IBBPBBP IBPBBPP IBBP IPPPP IBBPBBP";
    // Begins with two B pictures whose earlier reference was cut away.
    constexpr const char* kCutOut = "BBIBBPBBP BBIBBPBBPBBP BBIBBPBBP";
    struct Case {
        const char* name;
        const char* pictures;
        ClipOptions options;
    };
    const Case cases[] = {
        {"behind the essence", kOpen, {.systemItem = true, .editUnitsPerPartition = 10}},
        {"behind the essence, closed", kClosed, {.file = {.kagSize = 512}, .editUnitsPerPartition = 6}},
        {"behind the essence, cut out", kCutOut, {.editUnitsPerPartition = 11}},
        {"in the footer", kOpen, {.index = IndexPlace::footer}},
        {"in the footer, for many partitions", kOpen, {.index = IndexPlace::footer, .editUnitsPerPartition = 5}},
        {"essence in the header partition", kClosed, {.editUnitsPerPartition = 9, .essenceInHeaderPartition = true}},
        {"behind other bytes", kOpen, {.file = {.runIn = Bytes(1000)}, .editUnitsPerPartition = 10}},
    };
    const test_support::TemporaryFolder folder;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        const std::string path = folder / "clip.mxf";
        const auto pictures = MakePictures(test.pictures);
        const LongGOP clip(pictures);
        WriteOP1a(path, pictures, {{.channels = 2}}, test.options);
        // Four tables for each case: with and without speculation, and with the shot beginning at
        // 0 and at 1000.
        for (const bool speculative : {false, true})
            for (const int64_t offsetInShot : {0, 1000}) {
                const auto table = MakeTable(path, speculative, offsetInShot);
                ASSERT_EQ(table->GetDuration(), std::ssize(pictures));
                ExpectAgreement(*table, clip, path, std::ssize(pictures), offsetInShot);
                // Compares the pointers, not the text. This works because the cases hold these
                // very constants.
                EXPECT_EQ(table->HasLeadingBFrames(), test.pictures == kCutOut);
            }
    }
}

TEST(IndexTable, TellsSeveralBodiesApart) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    const auto pictures = MakePictures("IBBPBBP BBIBBP IBBP");
    WriteOP1b(path, pictures, {{.channels = 2}, {}});
    for (const bool speculative : {false, true}) {
        const auto table = MakeTable(path, speculative);
        ExpectAgreement(*table, LongGOP(pictures), path, std::ssize(pictures));
        EXPECT_FALSE(table->WasBuiltSpeculatively());
    }
    // The file has no body 9. Asking for the duration or a segment is then harmless, while asking
    // for a position throws.
    IndexTable none(HSX::FromSystemPath(path), nullptr, 9, 0, false, false);
    none.Refresh();
    EXPECT_EQ(none.GetDuration(), 0);
    EXPECT_EQ(none.FindSegment(0), nullptr);
    EXPECT_THROW(none.GetStoredPosition(0), MSDK::Pro::Exceptions::InvalidIndexSegment);
}

TEST(IndexTable, FindsSegmentsOfAnyLengthWhenTheyAreAskedFor) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    const auto pictures = MakePictures(std::string(30, 'I') + std::string(90, 'P'));
    const LongGOP clip(pictures);
    // The writer adds no index of its own, so the loop below decides how long each segment is.
    OP1aWriter writer(path, {}, {.index = IndexPlace::none});
    uint32_t written = 0;
    // The counts add up to the 120 pictures. Long and very short segments alternate, so a position
    // cannot be found by assuming one common length.
    for (const uint32_t count : {10, 3, 30, 2, 2, 1, 60, 4, 8}) {
        writer.Append(std::span(pictures).subspan(written, count));
        written += count;
        const bool isLast = written == pictures.size();
        // The new partition holds the index of the pictures just written and, unless it is the
        // footer, also the essence that comes next. The footer has no essence and therefore body
        // SID 0.
        writer.File().StartPartition({.kind = isLast ? PartitionKind::footer : PartitionKind::body,
                                      .bodySID = isLast ? 0u : kBodySID,
                                      .indexSID = 129});
        writer.File().WriteIndex(writer.Index(written - count, count));
    }
    writer.File().Finish();
    // Makes a new table for each position and goes backwards, so no answer can rest on segments
    // found for an earlier question.
    for (int64_t display = std::ssize(pictures); display-- > 0;) {
        const auto table = MakeTable(path, true);
        EXPECT_TRUE(table->WasBuiltSpeculatively());
        EXPECT_EQ(table->GetStoredPosition(display), display);
        EXPECT_EQ(table->GetKeyFrameForPosition(display, false, false), std::min<int64_t>(display, 29));
    }
    ExpectAgreement(*MakeTable(path, true), clip, path, std::ssize(pictures));
}

// The parameter tells whether two neighbouring B pictures are stored in reverse order.
class GrowingIndexTable : public testing::TestWithParam<bool> {};

TEST_P(GrowingIndexTable, GrowsWithItsFile) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "growing.mxf";
    auto pictures = MakePictures("IBBPBBPBBP BBIBBPBBPBBP BBIBBPBBP BBIBBPBBPBBP BBIBBPBBP");
    const bool isLaterBFirst = GetParam(); // as where B pictures refer to each other
    // Swaps the two pictures of each pair. The one that is now stored earlier waits one place
    // longer to be shown, the other one less, hence the changed delays. The increment within the
    // last statement skips the pair, so that no picture is moved twice.
    for (size_t i = 1; isLaterBFirst && i < pictures.size(); ++i)
        if (pictures[i - 1].type == 'B' && pictures[i].type == 'B') {
            std::swap(pictures[i - 1], pictures[i]);
            ++pictures[i - 1].delay;
            --pictures[i++].delay;
        }
    const LongGOP clip(pictures);
    OP1aWriter writer(path, {}, {.editUnitsPerPartition = 6});
    const auto scanner = std::make_shared<PartitionScanner>(HSX::FromSystemPath(path));
    std::unique_ptr<IndexTable> table;
    for (size_t written = 0; written < pictures.size();) {
        // Eleven pictures do not fit evenly into partitions of six, so the file is usually looked
        // at in the middle of a partition.
        const size_t count = std::min<size_t>(11, pictures.size() - written);
        writer.Append(std::span(pictures).subspan(written, count));
        written += count;
        if (written == pictures.size()) writer.Finish();
        // Comes before Refresh, because the table shares this scanner and learns of new partitions
        // through it.
        scanner->GenerateRIP(UINT64_MAX);
        if (table) table->Refresh();
        if (!table) table = MakeTable(path, true, 0, scanner);

        // Essence is indexed when its partition ends. The last pictures may be shown behind ones that are missing.
        const int64_t indexed = static_cast<int64_t>(written == pictures.size() ? written : (written - 1) / 6 * 6);
        EXPECT_EQ(table->GetStoredDuration(), indexed);
        // Counts the positions from the start whose pictures are all indexed. If the six stored
        // pictures are shown at 0, 3, 1, 2, 6 and 4, position 5 is missing and the duration is 5.
        int64_t shown = 0;
        while (shown < indexed && clip.GetStored(shown) < indexed) ++shown;
        EXPECT_EQ(table->GetDuration(), shown);
        ExpectAgreement(*table, clip, path, shown);
    }
    // Even when the file is emptied, Refresh must not throw away what the table already knows.
    std::filesystem::resize_file(path, 0);
    table->Refresh();
    EXPECT_EQ(table->GetDuration(), std::ssize(pictures));
}
INSTANTIATE_TEST_SUITE_P(IndexTable, GrowingIndexTable, testing::Bool());

TEST(IndexTable, ReadsOnlyWhatIsNewOfAFileWithoutIndexAndPartitionList) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "growing.mxf";
    OP1aWriter writer(path);
    const std::vector pictures(100, AccessUnit(Bytes(100'000)));
    writer.Append(pictures);
    const auto scanner = std::make_shared<PartitionScanner>(HSX::FromSystemPath(path)); // has found nothing yet
    const auto table = MakeTable(path, true, 0, scanner);
    writer.Append(std::span(pictures).first(5));
    // The table has seen 100 pictures, and five new ones follow. Fewer than 50 read calls are
    // allowed, so the old pictures cannot be visited one by one again.
    const int64_t before = test_support::CountReadCalls();
    table->Refresh();
    EXPECT_LT(test_support::CountReadCalls() - before, 50);
    writer.Finish();
    scanner->GenerateRIP(UINT64_MAX);
    table->Refresh();
    EXPECT_EQ(table->GetDuration(), 105);
}

TEST(IndexTable, GrowsWithAFileThatKeepsItsIndexApart) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "growing.mxf";
    const auto pictures = MakePictures("IBBPBBPBBP IBBPBBPBBP IBBPBBPBBP IBBPBBPBBP");
    OP1aWriter writer(path, {}, {.index = IndexPlace::none});
    const auto scanner = std::make_shared<PartitionScanner>(HSX::FromSystemPath(path));
    // Speculation is allowed here, but the index in the file must be preferred, as the check of
    // WasBuiltSpeculatively shows.
    IndexTable table(HSX::FromSystemPath(path), scanner, kBodySID, 0, false, true);
    for (uint32_t written = 0; written < pictures.size(); written += 10) {
        writer.Append(std::span(pictures).subspan(written, 10));
        // Each round puts the index into a partition of its own and then opens a new one for the
        // essence of the next round.
        writer.File().StartPartition({.indexSID = 129});
        writer.File().WriteIndex(writer.Index(written, 10));
        writer.File().StartPartition({.bodySID = kBodySID});
        scanner->GenerateRIP(UINT64_MAX);
        table.Refresh();
        EXPECT_FALSE(table.WasBuiltSpeculatively());
        EXPECT_EQ(table.GetDuration(), written + 10);
        ExpectAgreement(table, LongGOP(pictures), path, written + 10);
    }
}

TEST(IndexTable, FindsEssenceWhoseWriterHasNotSaidWhereItBegins) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "growing.mxf";
    const auto pictures = MakePictures("IBBPBBP BBIBBPBBP BBIBBPBBP");
    OP1aWriter writer(path, {}, {.editUnitsPerPartition = 6});
    writer.Append(pictures);

    const auto scanner = std::make_shared<PartitionScanner>(HSX::FromSystemPath(path));
    scanner->GenerateRIP(UINT64_MAX);
    std::fstream file(path, std::ios::binary | std::ios::in | std::ios::out);
    // In a partition pack the body offset follows the key and length (20 bytes) and 52 bytes of
    // other fields.
    constexpr uint64_t kBodyOffsetInPack = 72;
    for (const auto& partition : scanner->GetPartitionList()) {
        file.seekp(static_cast<std::streamoff>(partition.mThisPartition + kBodyOffsetInPack));
        // The literal has seven zeros and its terminating one makes the eighth.
        file.write("\0\0\0\0\0\0\0", 8);
    }
    file.close();
    const auto table = MakeTable(path, true, 0, scanner);
    // How much is found is left open, but whatever the table claims must be right.
    ExpectAgreement(*table, LongGOP(pictures), path, table->GetDuration());
}

namespace {

constexpr uint8_t kI = 0xC0, kP = 0x22, kB = 0x33;

/// A file with nothing but an index. `unlisted`: another packet stands among the segments.
void WriteIndex(const std::string& path, const std::vector<IndexSegment>& segments, bool unlisted = false) {
    MxfFile file(path);
    file.StartPartition({.kind = PartitionKind::header});
    file.StartPartition({.kind = PartitionKind::footer, .indexSID = 129});
    const uint64_t foreignPacket = file.FileOffset();
    if (unlisted) file.WriteIndex({.bodySID = 9});
    for (const IndexSegment& segment : segments) file.WriteIndex(segment);
    file.Finish();
    constexpr uint64_t kItemInKey = 13;
    if (unlisted) {
        std::fstream bytes(path, std::ios::binary | std::ios::in | std::ios::out);
        bytes.seekp(static_cast<std::streamoff>(foreignPacket + kItemInKey)).put(0x55);
    }
}

} // namespace

TEST(IndexTable, KeyFramesOfUnusualIndexes) {
    struct Case {
        const char* name;
        std::vector<IndexEntry> entries;
        int64_t display;
        bool unlisted, alreadyStepped, stepBack;
        int64_t keyFrame;
    };
    const std::vector<IndexEntry> plain = {{0, 0, kI}, {0, -1, kP}, {0, -2, kP}, {0, 0, kI}, {0, -1, kP}, {0, -2, kP}};
    const std::vector<IndexEntry> open = {{0, 0, kI}, {0, -1, kP}, {1, 0, kI}, {1, -1, kB}, {-2, -2, kB}};
    const std::vector<IndexEntry> unnoted = {{0, 0, 0x3B}, {0, -1, kP},  {0, -2, kP},
                                             {0, -3, kP},  {0, 0, 0x3B}, {0, 0, 0x3B}};
    std::vector<IndexEntry> longGroup = {{0, 0, kI}};
    for (int i = 1; i < 600; ++i) longGroup.push_back({0, static_cast<int8_t>(-i), kP});
    const Case cases[] = {
        {"behind the I frame", plain, 5, false, false, false, 3},
        {"past the end", plain, 999, false, false, false, 3},
        {"a frame late", plain, 4, false, false, true, 3},
        {"a frame late, at the start", plain, 1, false, false, true, 0},
        {"I frame", plain, 3, false, false, false, 3},
        {"I frame of an index that the library refuses", plain, 3, true, false, false, 0},
        {"the same, stepped already", plain, 3, true, true, false, 3},
        {"shown before the I frame", open, 2, false, false, false, 0},
        {"second one shown before the I frame", open, 3, false, false, false, 0},
        {"farther behind the I frame than the index can tell", longGroup, 249, false, false, false, 0},
        {"so far that the distance starts anew", longGroup, 256, false, false, false, 0},
        {"farther still", longGroup, 599, false, false, false, 0},
        {"without key frame, at the start", unnoted, 0, false, false, false, 0},
        {"without key frame, behind another", unnoted, 5, false, false, false, 0},
    };
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    for (const Case& test : cases) {
        const auto count = std::ssize(test.entries);
        WriteIndex(path, {{.duration = count, .entries = test.entries}}, test.unlisted);
        const auto table = MakeTable(path);
        EXPECT_EQ(table->HasIndexThatMOGCannotRead(), test.unlisted);
        EXPECT_EQ(table->GetKeyFrameForPosition(test.display, test.alreadyStepped, test.stepBack), test.keyFrame)
            << test.name;
    }
}

TEST(IndexTable, EntriesOfFieldsBecomeEntriesOfFrames) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    const auto pictures = MakePictures("IBBPBBP BBIBBPBBP");
    const LongGOP clip(pictures);
    // The duration counts the 16 frames, while 32 entries follow, one for each field. From this
    // mismatch the table can tell that the entries belong to fields.
    IndexSegment fields{.duration = std::ssize(pictures)};
    for (int i = 0; i < std::ssize(pictures); ++i) {
        const int keyFrame = i < 7 ? 0 : 7;
        // Offsets are counted in fields and are therefore twice as large. The table has to halve
        // them again.
        const IndexEntry entry{static_cast<int8_t>(2 * (clip.GetStored(i) - i)),
                               static_cast<int8_t>(2 * (keyFrame - i)), pictures[i].type == 'I' ? kI : kB,
                               static_cast<uint64_t>(i) * 1000};
        fields.entries.insert(fields.entries.end(), {entry, entry});
    }
    WriteIndex(path, {fields});
    for (const bool speculative : {false, true}) {
        const auto table = MakeTable(path, speculative);
        EXPECT_EQ(table->GetDuration(), std::ssize(pictures));
        for (int i = 0; i < std::ssize(pictures); ++i) {
            EXPECT_EQ(table->GetStoredPosition(i), clip.GetStored(i));
            EXPECT_EQ(table->GetIndexEntryForPosition(i).streamOffset(), i * 1000u);
            EXPECT_EQ(table->GetIndexEntryForPosition(i).keyFrameOffset(), (i < 7 ? 0 : 7) - i);
        }
    }
    // Where the duration counts fields as well, so do all positions.
    fields.duration *= 2;
    WriteIndex(path, {fields});
    // Now 32 entries stand for 32 positions and nothing is halved. Position 3 is the second field
    // of frame 1, whose offset is 1000.
    EXPECT_EQ(MakeTable(path)->GetIndexEntryForPosition(3).streamOffset(), 1000u);
}

TEST(IndexTable, FindsSoundByTheNumberOfItsElement) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    constexpr int kEditUnits = 20, kSamples = 1920; // 48,000 a second at 25 frames
    std::vector<SoundTrack> tracks(2);
    // Two bytes for each sample, all of them 0x77, so that the second track cannot be mistaken for
    // the first.
    tracks[1].samples = Bytes(2 * kSamples * kEditUnits, 0x77);
    WriteOP1a(path, MakePictures(std::string(kEditUnits, 'I')), tracks, {.editUnitsPerPartition = 6});
    const auto table = MakeTable(path);
    const auto reader = std::make_shared<Zarquin::CustomReader>(
        std::make_shared<MSDK::Pro::DataIO::File::FileDataSource>(path), nullptr);
    for (int editUnit = 0; editUnit < kEditUnits; ++editUnit) {
        const auto readSample = [&](uint32_t element) {
            const auto packet = table->GetAudioPacket(reader, editUnit, element);
            const auto bytes = packet ? MSDK::Pro::DataIO::readBytes(packet->value(), 2) : Bytes(2);
            // Samples are stored with the low byte first.
            return bytes[1] << 8 | bytes[0];
        };
        // Each sample of the first track holds its own number, so the value shows the exact place
        // that was read. The largest expected, 1920 * 19 = 36480, still fits into 16 bits.
        EXPECT_EQ(readSample(0), kSamples * editUnit);
        EXPECT_EQ(readSample(1), 0x7777);
        EXPECT_EQ(table->GetAudioPacket(reader, editUnit, 2), nullptr);
        // Cut to one byte, 256 would become element 0 and wrongly give a packet.
        EXPECT_EQ(table->GetAudioPacket(reader, editUnit, 256), nullptr);
    }
    EXPECT_EQ(table->GetAudioPacket(reader, kEditUnits, 0), nullptr);
}

TEST(IndexTable, MendsTheLastEntryOfSomeWriters) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    const std::vector<IndexEntry> wrong = {{0, 0, kI}, {0, 0, kI}}, right = {{0, 0, kI}, {0, -1, kP}};
    WriteIndex(path, {{.duration = 2, .entries = wrong}, {.start = 2, .duration = 2, .entries = right}});
    // The fifth argument, false in MakeTable, switches this correction on.
    IndexTable table(HSX::FromSystemPath(path), nullptr, kBodySID, 0, true, false);
    table.Refresh();
    // Only the last entry of the first segment changes, from 0 to 1.
    const int offsets[] = {0, 1, 0, 0};
    for (int i = 0; i < 4; ++i) EXPECT_EQ(table.GetIndexEntryForPosition(i).temporalOffset(), offsets[i]) << i;
}

TEST(IndexTable, IsDumpedOnRequest) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    WriteIndex(path, {{.start = 0,
                       .duration = 2,
                       .deltas = {{-1, 0, 0}},
                       .entries = {{0, 0, kI, 0x1000, {600}}, {0, -1, kP, 0x2000, {700}}}}});
    std::vector<std::string> lines;
    zelcore::debug::SetTraceSink(
        [&](const char*, int, std::string_view text) { lines.emplace_back(text.substr(0, text.find('\r'))); });
    zelcore::debug::SetTraceLevel("Zarquin.IndexTable", 1);
    // Must be set before the table is made, because the dump is written while MakeTable runs.
    zelcore::debug::DebugDatabase::Instance().SetEntry("MXFDumpFullTableToConsole", "true");
    MakeTable(path);
    zelcore::debug::DebugDatabase::Instance().RemoveEntry("MXFDumpFullTableToConsole");
    zelcore::debug::SetTraceLevel("Zarquin.IndexTable", 0);
    // The sink refers to the local list of lines, so it has to be removed before the test ends.
    zelcore::debug::SetTraceSink({});
    const std::string expected[] = {
        "\tPos:Slice -1:0 Offset 0",
        "\tStorageFrame: 0 PresentationFrame: 0 TemporalOffset: 0 KeyFrame: 0(sf) Flags: 0xc0 Offset: 0x1000 (I)",
        "\t\tSliceOffsets: 0x00000258 ",
        "\tStorageFrame: 1 PresentationFrame: 1 TemporalOffset: 0 KeyFrame: 0(sf) Flags: 0x22 Offset: 0x2000 (P)",
        "\t\tSliceOffsets: 0x000002bc ",
    };
    ASSERT_GE(lines.size(), std::size(expected));
    // Looks only at the last five lines, as other traces may come before the dump. The slice
    // offsets appear in hexadecimal: 600 is 0x258 and 700 is 0x2bc.
    EXPECT_TRUE(std::ranges::equal(std::span(lines).last(std::size(expected)), expected))
        << testing::PrintToString(lines);
}

TEST(IndexTable, MeasuresGOPsAndEditUnits) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    const auto makeEntries = [](int gop) {
        std::vector<IndexEntry> entries;
        for (int i = 0; i < 100; ++i)
            entries.push_back({0, static_cast<int8_t>(-(i % gop)), i % gop ? kP : kI, static_cast<uint64_t>(i) * 1000});
        // Some writers leave the offset of the sound at 0 when there is none.
        if (gop == 24)
            for (IndexEntry& entry : entries) entry.sliceOffsets = {0};
        return entries;
    };
    for (const int gop : {12, 24}) {
        WriteIndex(path, {{.duration = 100, .entries = makeEntries(gop)}});
        const auto table = MakeTable(path);
        // The answer is never below 15: groups of 12 give 15, groups of 24 give 24.
        EXPECT_EQ(table->GetGOPLength(), static_cast<uint32_t>(std::max(gop, 15)));
        bool variable = false;
        uint64_t largest = 0;
        // The offsets run from 0 to 99,000, and 40 bytes are taken off for each of the 100
        // entries, which leaves 95,000. In the same way the largest is 1000 - 40 = 960. The zero
        // slice offsets in the run with 24 must not change either number.
        EXPECT_EQ(table->GetMaxEditUnitSize(&variable, &largest), 99 * 1000 - 100 * 40);
        EXPECT_TRUE(variable);
        EXPECT_EQ(largest, 960u);
    }
    // System item, picture, sound: the picture is the largest.
    WriteIndex(path, {{.editUnitByteCount = 5000, .deltas = {{0, 0, 0}, {-1, 0, 512}, {0, 0, 4512}}}});
    const auto table = MakeTable(path);
    bool variable = true;
    uint64_t largest = 0;
    EXPECT_EQ(table->GetMaxEditUnitSize(&variable, &largest), 0);
    EXPECT_FALSE(variable);
    // The deltas divide the 5000 bytes into 512, 4000 and 488.
    EXPECT_EQ(largest, 4000u);
    // This table was never refreshed. Its answer must overwrite the 4000 left from the call
    // before.
    EXPECT_EQ(IndexTable(u"none", nullptr, 1, 0, false, false).GetMaxEditUnitSize(&variable, &largest), 0);
    EXPECT_EQ(largest, 0u);
}

TEST(IndexTable, DamagedFilesEnd) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    WriteOP1a(path, MakePictures("IBBPBBP BBIBBPBBP BBIBBPBBP"), {}, {.editUnitsPerPartition = 10});
    std::fstream file(path, std::ios::binary | std::ios::in | std::ios::out);
    const std::string sound{std::istreambuf_iterator<char>(file), {}};
    // The flush is needed because the table opens the file by itself and would otherwise not see
    // the changed byte.
    const auto write = [&](size_t at, char byte) { file.seekp(static_cast<std::streamoff>(at)).put(byte).flush(); };

    // Partition packs, index segments and the random index pack are a small part of the file.
    constexpr std::string_view kStructure = "\x06\x0e\x2b\x34\x02";
    std::vector<size_t> places;
    // The byte at index 10 is 2 in the keys that are wanted, as in the index segment key
    // 06.0e.2b.34.02.53.01.01.0d.01.02.
    for (size_t at = 0; (at = sound.find(kStructure, at)) != sound.npos; ++at)
        if (sound[at + 10] == 2) places.push_back(at);
    const QuietTraces quiet;
    uint32_t flips = 0;
    for (const size_t place : places)
        for (size_t at = place; at < std::min(place + 200, sound.size()); at += 3, ++flips) {
            // Flips a different bit each time and puts the byte back afterwards, so the file has
            // only one damaged place at a time.
            write(at, static_cast<char>(sound[at] ^ 1 << flips % 8));
            TryEverything(*MakeTable(path, flips % 3 == 0), path);
            write(at, sound[at]);
        }
    // Makes sure that the search above found enough places and the loop was not empty.
    EXPECT_GT(flips, 500u);
    // Goes from the back to the front, so that each step shortens the file further. In the other
    // direction resize_file would lengthen it with zeros. The cut lies 50 bytes behind the start
    // of a key, within the packet or shortly after it.
    for (auto place = places.rbegin(); place != places.rend(); ++place) {
        std::filesystem::resize_file(path, *place + 50);
        TryEverything(*MakeTable(path, false), path);
        TryEverything(*MakeTable(path, true), path);
    }
}
} // namespace IndexTableTest
