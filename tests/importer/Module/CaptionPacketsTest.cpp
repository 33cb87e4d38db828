/*
 * Tests how captions are found in the ANC packets of a clip and handed to the host. AncClip writes
 * one MXF file per piece and joins the pieces in a container; CaptionScan::Begin searches it and
 * returns a scan only if there are captions. The host's calls then fetch them one edit unit at a
 * time, through a record that carries the scan, until kNoMoreCaptions. ParseANCPackets, the lowest
 * step, is tested on its own with damaged bytes, and the last test takes the whole way from
 * opening a file to closing the scan.
 */
#include "Clips/ParentMediaContainer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "Module/CaptionScan.h"
#include "Module/Zarquin.h"
#include "host/HostApplication.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/ReadCalls.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/DebugDatabase.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace CaptionPacketsTest {
using namespace Zarquin;
using mxf_testing::AncValue;
using mxf_testing::Bytes;
using mxf_testing::operator+;

namespace {

/// Identifiers, data count, then what SMPTE ST 334-2 puts around the bytes of two caption pairs.
const Bytes kCEA708 = {0x61, 0x01, 0x13, 0x96, 0x69, 0x13, 0x4F, 0x43, 0x00, 0x01, 0x72,
                       0xE2, 0xFC, 0x94, 0x20, 0xFD, 0x80, 0x80, 0x74, 0x00, 0x01, 0x5D};

/// A subtitling distribution packet of SMPTE RDD 8 with one teletext row of a page.
Bytes MakeOP47(const Bytes& address, uint8_t text) {
    // With 4 bytes of address and 40 of text this makes 59 bytes. Only the address and the text
    // tell a row from an empty page, so the scan has to look at these.
    const Bytes header = {0x43, 0x02, 0x37, 0x51, 0x15, 0x37, 0x02, 0x95, 0, 0, 0, 0, 0x55, 0x55, 0x27};
    return header + address + Bytes(40, text);
}
const Bytes kTextRow = MakeOP47({0x15, 0x02, 0x49, 0x2F}, 'a');
const Bytes kEmptyPage = MakeOP47({0x15, 0x15, 0xEA, 0xEA}, 0x20);
const Bytes kOther = {0x60, 0x60, 0x01, 0x00};

/// The ANC packets of each edit unit of a file; none: it has no track for them.
using EditUnits = std::vector<std::vector<Bytes>>;

/// A clip of one piece or more, each of as many frames as it has edit units of ANC packets, or of 3 without any.
struct AncClip {
    // Pieces follow each other without gaps: each one starts where the frames of those before it
    // end.
    explicit AncClip(const std::vector<EditUnits>& pieces, size_t pictureSize = 100) {
        int64_t start = 0;
        for (const EditUnits& editUnits : pieces) {
            mxf_testing::ClipOptions options;
            for (const auto& packets : editUnits) {
                std::vector<mxf_testing::DataLine> lines;
                for (const Bytes& packet : packets) lines.push_back({.words = packet});
                options.anc.push_back(AncValue(lines));
            }
            // A piece without edit units gets no ANC track but still needs pictures, so that it
            // takes up time between the others.
            const size_t frames = editUnits.empty() ? 3 : editUnits.size();
            // The start serves as the file name. It is unique because each piece has at least one
            // frame, and APieceThatIsGoneIsNoEnd relies on it to find "1.mxf".
            const std::string path = folder / (std::to_string(start) + ".mxf");
            mxf_testing::WriteOP1a(path, {frames, mxf_testing::AccessUnit(Bytes(pictureSize))}, {}, options);
            const auto segment = std::make_shared<MediaSegment>(HSX::FromSystemPath(path), start, frames);
            EXPECT_TRUE(segment->OpenFiles(segment->mPath));
            VideoFormatInfo format;
            format.mDuration = segment->mDuration;
            segment->mVideoFile->SetVideoFormatInfo(format);
            container->mSegments.push_back(segment);
            start += segment->mDuration;
        }
    }

    // Declared before the container and so destroyed after it, which lets the container release
    // its segments before the folder goes.
    test_support::TemporaryFolder folder;
    std::shared_ptr<ParentMediaContainer> container = std::make_shared<ParentMediaContainer>();
};

struct Expected {
    // Counts edit units from the start of the whole clip, not of a piece. The empty page that ends
    // teletext stands one past the last unit, at the duration itself.
    int64_t position;
    uint32_t format;
    // How much of the clip is done after this edit unit, at most 1: position 1 of 8 gives 2/8, and
    // position 8 gives 8/8.
    float fraction;
    Bytes bytes;
};

/// What the scan has to say from where it stands to its end.
void ExpectCaptions(CaptionScan& scan, const std::vector<Expected>& expected) {
    Bytes buffer(275);
    host::CaptionPacketRecord record{};
    record.reader = &scan;
    record.buffer = buffer.data();
    for (const Expected& next : expected) {
        SCOPED_TRACE(next.position);
        // The size goes both ways: the call reads the room in the buffer from it and leaves the
        // number of bytes written. It must be set again each time, or the next packet would have
        // only the room of the last one.
        record.size = buffer.size();
        ASSERT_EQ(::Zarquin::Zarquin::OnGetNextClosedCaption(record), host::kNoError);
        EXPECT_EQ(int64_t{record.position}, next.position);
        EXPECT_EQ(uint32_t{record.format}, next.format);
        EXPECT_EQ(float{record.fraction}, next.fraction);
        EXPECT_EQ(int64_t{record.rateNum}, 25);
        EXPECT_EQ(int64_t{record.rateDen}, 1);
        EXPECT_EQ(Bytes(buffer.begin(), buffer.begin() + record.size), next.bytes);
    }
    // One more call proves that nothing follows the expected captions.
    record.size = buffer.size();
    EXPECT_EQ(::Zarquin::Zarquin::OnGetNextClosedCaption(record), host::kNoMoreCaptions);
}

// The length is a single byte, so this holds only for packets of up to 255 bytes; a text row has
// 59.
Bytes WithLength(const Bytes& packet) { return Bytes{static_cast<uint8_t>(packet.size())} + packet; }

} // namespace

TEST(CaptionPackets, DamagedElementsEndWhereTheyMakeNoSense) {
    const Bytes sound = AncValue({{.line = 9, .words = kCEA708}, {.line = 572, .wrapping = 3, .words = kTextRow}});
    std::vector<ANCPacket> packets;
    ASSERT_TRUE(ParseANCPackets(sound, packets));
    ASSERT_EQ(packets.size(), 2u);
    EXPECT_EQ(packets[0].mPayload, std::vector<Bytes>{kCEA708});
    EXPECT_EQ(packets[1].mPayload, std::vector<Bytes>{kTextRow});
    EXPECT_EQ(packets[1].mLineNumber, 572);
    EXPECT_EQ(packets[1].mWrappingType, 3);

    constexpr size_t kChunkSize = 8, kChunkCount = 12; // of the first packet, 4 bytes each
    struct Case {
        size_t place;
        uint32_t value;
        size_t packets;
    };
    // The result is true if at least one packet was kept. With an impossible size or count in the
    // first packet nothing is kept, not even the intact second packet, since its start can no
    // longer be known.
    for (const Case& test : {Case{kChunkSize, 0, 0},
                             {kChunkSize, UINT32_MAX, 0},
                             {kChunkCount, UINT32_MAX, 0},
                             {kChunkCount, 2, 1},
                             {kChunkCount, 0, 1}}) {
        Bytes damaged = sound;
        std::ranges::copy(mxf_testing::Number(test.value, 4), damaged.begin() + test.place);
        EXPECT_EQ(ParseANCPackets(damaged, packets), test.packets > 0) << test.place << " " << test.value;
        EXPECT_EQ(packets.size(), test.packets) << test.place << " " << test.value;
    }
    // No beginning of the element may upset the parser. What remains in packets comes from the
    // last round, one byte short of the whole, where the first packet is complete and the second
    // is not.
    for (size_t size = 0; size < sound.size(); ++size) ParseANCPackets(std::span(sound).first(size), packets);
    EXPECT_EQ(packets.size(), 1u) << "the second one is cut";
}

TEST(CaptionPackets, CaptionsAreSoughtInSomeEditUnits) {
    zelcore::debug::DebugDatabase& settings = zelcore::debug::DebugDatabase::Instance();
    const auto hasCaptions = [&](size_t place, const char* step) {
        EditUnits editUnits(12, {kOther});
        // Even places get teletext and odd ones CEA-708, so the search has to know both. The other
        // packet in front shows that it looks beyond the first packet of an edit unit.
        editUnits[place] = {kOther, place % 2 ? kCEA708 : kTextRow};
        const AncClip clip({editUnits});
        settings.SetEntry("Zarquin.StepWidthToScanForCaptions", step);
        const bool found = CaptionScan::Begin(clip.container) != nullptr;
        // The settings are shared by the whole process; a step left behind would change the search
        // in later tests.
        settings.RemoveEntry("Zarquin.StepWidthToScanForCaptions");
        return found;
    };
    for (const size_t place : {0, 1, 4, 7, 11}) EXPECT_TRUE(hasCaptions(place, "0")) << place;
    // A step of 5 looks at edit units 0, 5 and 10, so captions at 10 are found and those at 8 are
    // missed.
    EXPECT_TRUE(hasCaptions(10, "5"));
    EXPECT_FALSE(hasCaptions(8, "5"));
}

TEST(CaptionPackets, TheSearchEndsWhateverLengthAClipClaims) {
    // The file has a single edit unit, but the format set below claims INT64_MAX frames. A search
    // that tried each claimed place would practically never end.
    const AncClip clip({{{kOther}}});
    VideoFormatInfo format;
    format.mDuration = INT64_MAX;
    format.mFrameRateNum = 25;
    format.mFrameRateDen = 1;
    clip.container->mSegments.front()->mVideoFile->SetVideoFormatInfo(format);
    EXPECT_EQ(CaptionScan::Begin(clip.container), nullptr);
}

TEST(CaptionPackets, ALongClipIsSearchedAtSomeHundredPlaces) {
    // 2500 edit units of more than 20000 bytes each make about 50 MB. Visiting each unit with a
    // read of its own would already exceed the 600 calls allowed below.
    const AncClip clip({EditUnits(2500, {kOther})}, 20000);
    const int64_t before = test_support::CountReadCalls();
    EXPECT_EQ(CaptionScan::Begin(clip.container), nullptr);
    EXPECT_LT(test_support::CountReadCalls() - before, 600);
}

TEST(CaptionPackets, TheHostGetsCaptionsEditUnitByEditUnit) {
    // The edit units 0 to 7 cover the choices of the scan. Unit 1 has both formats, and CEA-708
    // wins; unit 2 has an empty page between two rows, and only the rows are kept; in unit 4 the
    // CEA-708 packet makes no sense, so the teletext beside it is used. Units 0, 3, 5 and 7 give
    // nothing of their own.
    const AncClip clip({{{kOther},
                         {kOther, kCEA708, kTextRow},
                         {kTextRow, kEmptyPage, kTextRow},
                         {kEmptyPage},
                         {kTextRow, Bytes{0x61, 0x01} + Bytes(100)},
                         {},
                         {kCEA708},
                         {kEmptyPage}}});
    auto scan = CaptionScan::Begin(clip.container);
    ASSERT_TRUE(scan);
    // Teletext of one edit unit comes as a single block: the number of packets, then each with its
    // length in front. Two rows make 1 + 2 * (1 + 59) = 121 bytes, whereas a CEA-708 packet is
    // passed on as it is.
    ExpectCaptions(*scan, {{1, 708, 2 / 8.f, kCEA708},
                           {2, 1, 3 / 8.f, Bytes{2} + WithLength(kTextRow) + WithLength(kTextRow)},
                           {4, 1, 5 / 8.f, Bytes{1} + WithLength(kTextRow)},
                           {6, 708, 7 / 8.f, kCEA708},
                           {8, 1, 8 / 8.f, Bytes{1} + WithLength(kEmptyPage)}});

    scan = CaptionScan::Begin(clip.container);
    uint8_t none;
    host::CaptionPacketRecord record{};
    record.reader = scan.get();
    record.buffer =
        &none; // OP-47 that does not fit ends the call, at 2; the packet of CEA-708 before it is passed over
    EXPECT_EQ(::Zarquin::Zarquin::OnGetNextClosedCaption(record), host::kBufferTooSmall);

    host::CaptionScanRecord closed{};
    // From here on the scan belongs to the record, and closing frees it. The second close gets the
    // same record and must fail instead of freeing the scan again.
    closed.reader = scan.release();
    EXPECT_EQ(::Zarquin::Zarquin::OnCloseClosedCaptionScan(closed), host::kNoError);
    EXPECT_EQ(::Zarquin::Zarquin::OnCloseClosedCaptionScan(closed), host::kFailed);
    // The scan is gone by now, so the old pointer must not be used; a record without a reader has
    // to fail.
    record.reader = nullptr;
    EXPECT_EQ(::Zarquin::Zarquin::OnGetNextClosedCaption(record), host::kFailed);
}

TEST(CaptionPackets, CaptionsGoOnThroughAllPieces) {
    // A piece named none lasts 3 frames and has no ANC track. The scan must step over it both at
    // the search and while fetching.
    const EditUnits none, others(3, {kOther}), seldom = {{kOther}, {kOther}, {kOther}, {kCEA708}, {kOther}},
                                               text = {{kTextRow}, {kEmptyPage}};
    const AncClip clip({others, none, text, none, seldom, text}); // from 0, 3, 6, 8, 11 and 16
    const auto scan = CaptionScan::Begin(clip.container);
    ASSERT_TRUE(scan);
    EXPECT_EQ(scan->GetDuration(), 18);
    // The only CEA-708 packet is unit 3 of the piece that starts at 11, so it is at 14. The
    // fraction refers to all 18 frames, not to those of the piece.
    ExpectCaptions(*scan, {{6, 1, 7 / 18.f, Bytes{1} + WithLength(kTextRow)},
                           {14, 708, 15 / 18.f, kCEA708},
                           {16, 1, 17 / 18.f, Bytes{1} + WithLength(kTextRow)},
                           {18, 1, 18 / 18.f, Bytes{1} + WithLength(kEmptyPage)}});

    // The unnamed clip lives until the end of this statement, so its files are still there while
    // Begin searches them.
    EXPECT_EQ(CaptionScan::Begin(AncClip({others, none}).container), nullptr);
}

TEST(CaptionPackets, APieceThatIsGoneIsNoEnd) {
    const AncClip clip({{{kCEA708}}, {{kCEA708}, {kCEA708}}});
    const auto scan = CaptionScan::Begin(clip.container);
    ASSERT_TRUE(scan);
    Bytes buffer(100);
    host::CaptionPacketRecord record{};
    record.reader = scan.get();
    record.buffer = buffer.data();
    const auto next = [&] {
        record.size = buffer.size();
        return ::Zarquin::Zarquin::OnGetNextClosedCaption(record);
    };
    EXPECT_EQ(next(), host::kNoError);
    // The second piece starts at 1, hence its name. Moving it away now has an effect only if the
    // scan opens a piece when it gets there.
    std::filesystem::rename(clip.folder / "1.mxf", clip.folder / "away");
    EXPECT_EQ(next(), host::kFailed);
    std::filesystem::rename(clip.folder / "away", clip.folder / "1.mxf");
    // The failed call must not have moved the scan on: once the file is back, the same edit unit
    // is delivered, at position 1.
    EXPECT_EQ(next(), host::kNoError);
    EXPECT_EQ(int64_t{record.position}, 1);
}

TEST(CaptionPackets, AnOpenClipIsSearchedForCaptions) {
    const test_support::TemporaryFolder folder;
    const auto pictures = mxf_testing::SplitElementaryStream(test_support::Clip("h264-full-range.h264"));
    struct Case {
        const char* name;
        std::vector<Bytes> anc;
        int32_t expected;
    };
    const Case cases[] = {{"captions.mxf", {AncValue({{.words = kCEA708}})}, host::kNoError},
                          {"others.mxf", {AncValue({{.words = kOther}})}, host::kNoMoreCaptions},
                          {"none.mxf", {}, host::kNoMoreCaptions}};
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        mxf_testing::WriteOP1a(folder / test.name, pictures, {}, {.editRate = {30000, 1001}, .anc = test.anc});
        const std::u16string path = HSX::FromSystemPath(folder / test.name);
        const auto importer = ::Zarquin::Zarquin::CreateImportModuleInstance(host::GetStandardParameters());
        host::OpenFileRecord open{};
        open.path = path.c_str();
        uint64_t handle = 0;
        // The calls build on each other: the importer must have opened the file and told its
        // information before a scan can be started.
        ASSERT_EQ(importer->OnOpenFile(&handle, open), host::kNoError);
        host::FileAccessRecord access{};
        access.path = path.c_str();
        host::FileInformationRecord information{};
        ASSERT_EQ(importer->OnGetInfo8(access, information), host::kNoError);

        host::CaptionScanRecord scan{};
        ASSERT_EQ(importer->OnInitiateAsyncClosedCaptionScan(scan), test.expected);
        // Without captions there is no scan, so there is nothing to fetch or to close.
        if (test.expected != host::kNoError) continue;
        // Compares the products, so that any form of the fraction is accepted, such as 60000/2002
        // for 30000/1001.
        EXPECT_EQ(int64_t{scan.frameRateNum} * 1001, int64_t{scan.frameRateDen} * 30000);
        EXPECT_EQ(int64_t{scan.duration}, int64_t(pictures.size()));
        Bytes buffer(100);
        host::CaptionPacketRecord packet{};
        packet.reader = scan.reader;
        packet.buffer = buffer.data();
        // Captions are expected at each picture, though only one ANC value was given to the
        // writer.
        for (size_t i = 0; i < pictures.size(); ++i) {
            packet.size = buffer.size();
            ASSERT_EQ(importer->OnGetNextClosedCaption(packet), host::kNoError);
            EXPECT_EQ(int64_t{packet.position}, int64_t(i));
        }
        // A clip with CEA-708 alone ends right after its last picture, without the empty page that
        // closes teletext.
        EXPECT_EQ(importer->OnGetNextClosedCaption(packet), host::kNoMoreCaptions);
        EXPECT_EQ(importer->OnCloseClosedCaptionScan(scan), host::kNoError);
    }
}
} // namespace CaptionPacketsTest
