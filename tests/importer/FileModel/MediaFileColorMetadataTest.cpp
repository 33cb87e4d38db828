/*
 * Checks what MediaFileDescriptor learns about colour from different places in an MXF file: the
 * gamma label in the picture descriptor, an XML document in a partition before the footer, an
 * element behind each picture, and a packet in the header partition. Each test writes a clip with
 * one of these present, altered or absent, opens it through Open and asks the descriptor. Failing
 * cases also check the output arguments, which must keep the values they were given.
 */
#include "FileModel/MediaFileDescriptor.h"

#include "CameraRaw/RDControlColor.h"
#include "HSX/File.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "zelcore/DebugDatabase.h"

#include <gtest/gtest.h>

namespace MediaFileColorMetadataTest {
using namespace mxf_testing;
using Zarquin::MediaFileDescriptor;

namespace {

const std::vector<AccessUnit> kPictures(3, AccessUnit(Bytes(1000)));

// A failed open is reported but doesn't end the test, so the caller gets a descriptor either way.
std::shared_ptr<MediaFileDescriptor> Open(const std::string& path) {
    auto file = std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(path), 0);
    EXPECT_TRUE(file->OpenFile(false));
    return file;
}

Bytes ToBytes(const std::string& text) { return {text.begin(), text.end()}; }

} // namespace

TEST(MediaFileColorMetadata, OneLabelMeansHLG) {
    const test_support::TemporaryFolder folder;
    for (const auto& [gamma, isHLG] : {std::pair("06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0b.00.00", true),
                                       {"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0a.00.00", false},
                                       {"", false}}) {
        const std::string path = folder / "clip.mxf";
        WriteOP1a(path, kPictures, {}, {.adjust = [&](Metadata& metadata) {
                      // The empty string stands for a clip without CaptureGamma; its first
                      // character is the terminating zero, so nothing is put.
                      if (*gamma) metadata["CDCIEssenceDescriptor"].Put("CaptureGamma", UniversalLabel(gamma));
                  }});
        EXPECT_EQ(Open(path)->IsHLG(), isHLG) << gamma;
        // The entry lives in an instance shared by the whole process, so it must be gone before
        // the next round and the next test, which expect detection to work. An ASSERT between
        // setting and removing it would return early and leave it behind.
        zelcore::debug::DebugDatabase::Instance().SetEntry("Zarquin.DisableHLGDetection", "true");
        EXPECT_FALSE(Open(path)->IsHLG());
        zelcore::debug::DebugDatabase::Instance().RemoveEntry("Zarquin.DisableHLGDetection");
        std::filesystem::remove(path);
    }
}

TEST(MediaFileColorMetadata, TheMasteringDisplayStandsBeforeTheFooter) {
    const auto makeDocument = [](const std::string& display) {
        return "<Any><PluginNode><DolbyEDR><Characteristics><MasteringDisplay>" + display +
               "</MasteringDisplay></Characteristics></DolbyEDR></PluginNode></Any>";
    };
    const std::string primaries =
        "<Primaries><Red>0.68,0.32</Red><Green>0.265, 0.69</Green><Blue>0.15,0.06</Blue></Primaries>";
    const std::string rest = "<WhitePoint>0.3127,0.329</WhitePoint><Encoding>PQ</Encoding>";
    using Numbers = std::vector<float>;
    struct Case {
        const char* what;
        std::string document;
        PartitionKind partition;
        bool isFound, isPQ;
        Numbers primaries, whitePoint;
    };
    // The six primaries come back as red, blue, green, although the document has green before
    // blue. The parentheses in none(6) and noWhite(2) make that many zeros; braces would make a
    // single element.
    const Numbers all{0.68f, 0.32f, 0.15f, 0.06f, 0.265f, 0.69f}, none(6), white{0.3127f, 0.329f}, noWhite(2);
    // The Primaries element decides whether a display is found: with a Red that is no pair the
    // search succeeds and the numbers stay zero, while white point and encoding alone fail. The
    // encoding is compared with its case, so "pq" isn't PQ. The cut after 200 characters falls
    // right behind the opening Encoding tag; primaries and white point are complete by then, yet
    // nothing of the document is used.
    const Case cases[] = {
        {"whole", makeDocument(primaries + rest), PartitionKind::genericStream, true, true, all, white},
        {"another encoding", makeDocument(primaries + "<Encoding>pq</Encoding>"), PartitionKind::genericStream, true,
         false, all, noWhite},
        {"no pairs", makeDocument("<Primaries><Red>0.68</Red></Primaries>"), PartitionKind::genericStream, true, false,
         none, noWhite},
        {"no primaries", makeDocument(rest), PartitionKind::genericStream, false, false, none, noWhite},
        {"another partition", makeDocument(primaries + rest), PartitionKind::body, false, false, none, noWhite},
        {"cut off", makeDocument(primaries + rest).substr(0, 200), PartitionKind::genericStream, false, false, none,
         noWhite},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        const test_support::TemporaryFolder folder;
        OP1aWriter writer(folder / "clip.mxf", {},
                          {.duration = 3, .file = {.kagSize = 512}, .index = IndexPlace::none});
        writer.Append(kPictures);
        // These partitions are written through File() because the document has to stand between
        // the pictures and the footer.
        writer.File().StartPartition({.kind = test.partition, .bodySID = 7});
        writer.File().Write(
            Packet(KLV::Key("06.0e.2b.34.01.01.01.0c.0d.01.05.09.01.00.00.00"), ToBytes(test.document)));
        writer.File().StartPartition({.kind = PartitionKind::footer});
        writer.File().Finish();

        const auto file = Open(folder / "clip.mxf");
        Numbers display(6), whitePoint(2);
        // Opening the file doesn't look for the document; IsPQ can turn true only once
        // LocateGlobalHDRData has run.
        EXPECT_FALSE(file->IsPQ());
        EXPECT_EQ(file->LocateGlobalHDRData(), test.isFound);
        EXPECT_EQ(file->IsPQ(), test.isPQ);
        // The getters take references to arrays of six and two floats, so the vectors must have
        // these sizes before the cast.
        EXPECT_EQ(file->GetHDRPrimaries(*reinterpret_cast<float(*)[6]>(display.data())), test.isFound);
        EXPECT_EQ(file->GetHDRWhitePoint(*reinterpret_cast<float(*)[2]>(whitePoint.data())), test.isFound);
        EXPECT_EQ(display, test.primaries);
        EXPECT_EQ(whitePoint, test.whitePoint);
    }
}

TEST(MediaFileColorMetadata, ASonyCameraNotesHowToDevelopItsFrames) {
    const KLV::Key kGain("06.0e.2b.34.02.53.01.01.0c.02.01.01.02.01.00.00");
    const KLV::Key kColor("06.0e.2b.34.02.53.01.01.0c.02.01.01.7f.01.00.00");
    const auto word = [](uint16_t tag, uint16_t value) { return Item(tag, Number(value, 2)); };
    const auto label = [](uint16_t tag, const char* text) {
        // Qualified because the ToBytes above, which takes text, hides this one from ordinary
        // lookup.
        return Item(tag, mxf_testing::ToBytes(UniversalLabel(text)));
    };
    // Tag 0x1234 has to be skipped without losing the item behind it: the gain expected below is
    // the 1600 of 0x8115, not the 800 of 0x810B.
    const Bytes gain = word(0x810B, 800) + word(0x810E, 5600) + word(0x1234, 1) + word(0x8115, 1600);
    const Bytes levels = word(0xE105, 512) + word(0xE107, 4000);
    const Bytes log2 = label(0xE111, "06.0e.2b.34.04.01.01.06.0e.06.04.01.01.01.05.08");
    const Bytes space = label(0xE000, "96.69.08.00.46.78.03.1c.20.50.00.09.f0.c0.11.81");
    // Differs from the label above in one byte, 0x4f for 0x50, which is enough to yield no colour
    // space.
    const Bytes otherSet = label(0xE000, "96.69.08.00.46.78.03.1c.20.4f.00.09.f0.c0.11.81");
    struct Case {
        const char* what;
        Bytes element;
        bool isFound;
        uint32_t gammaMode, colorSpace;
    };
    // Differs from each value a label gives, so an argument that wasn't written can be told from
    // one that was.
    constexpr uint32_t kUntouched = 99;
    // The sets may come in either order. The log2 label turns gamma mode 3 into 1, but only inside
    // the kColor set, and a later set with another label doesn't undo colour space 7. In the case
    // of the item too long, the last item claims 0xFFFF bytes and has none behind it.
    const Case cases[] = {
        {"all", Packet(kGain, gain) + Packet(kColor, levels + log2 + space), true, 1, 7},
        {"another set follows", Packet(kGain, gain) + Packet(kColor, levels + space) + Packet(kColor, otherSet), true,
         3, 7},
        {"no labels", Packet(kColor, levels + otherSet) + Packet(kGain, gain), true, 3, kUntouched},
        {"labels in the wrong set", Packet(kColor, levels) + Packet(kGain, gain + log2 + space), true, 3, kUntouched},
        {"three items", Packet(kGain, word(0x810B, 800)) + Packet(kColor, levels), false, 0, kUntouched},
        {"an item too long for its set", Packet(kGain, gain + Bytes{0x81, 0x0B, 0xFF, 0xFF}), false, 0, kUntouched},
        {"no element", {}, false, 0, kUntouched},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        const test_support::TemporaryFolder folder;
        const auto writeElement = [&](uint32_t) {
            return test.element.empty()
                       ? Bytes()
                       : Packet(KLV::Key("06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.02.01"), test.element);
        };
        WriteOP1a(folder / "clip.mxf", kPictures, {}, {.behindPicture = writeElement});
        const auto file = Open(folder / "clip.mxf");
        uint32_t colorSpace = kUntouched;
        EXPECT_EQ(file->LocateSonyRawColorMetadata(colorSpace), test.isFound);
        EXPECT_EQ(colorSpace, test.colorSpace);
        EXPECT_EQ(file->mSonyRawGammaMode, test.gammaMode);
        const auto color = file->mSonyRawColor.Get();
        ASSERT_EQ(color != nullptr, test.isFound);
        // Cases without metadata end here, as they have no colour object to look into.
        if (!color) continue;
        EXPECT_EQ(color->GetGainValue(), 1600);
        EXPECT_EQ(color->mColorTemperature, 5600u);
        EXPECT_EQ(color->mWhiteLevel, 4000u);
    }
}

TEST(MediaFileColorMetadata, TheMakersSetStandsInTheHeaderPartition) {
    constexpr uint64_t kStart = 32768;
    const test_support::TemporaryFolder folder;
    const KLV::Key kOther("06.0e.2b.34.01.01.01.09.0e.0e.01.01.11.01.02.00");
    const KLV::Key kSony("06.0e.2b.34.01.01.01.09.0e.0e.01.01.11.01.01.00");
    for (const bool isThere : {true, false}) {
        const std::string path = folder / (isThere ? "with" : "without");
        MxfFile file(path);
        Metadata metadata;
        metadata.Add("Preface");
        file.StartPartition({.kind = PartitionKind::header});
        file.WriteMetadata(metadata);
        // The fill takes up the room left before kStart, so the header must end below 32768 or the
        // unsigned difference would wrap. A packet with a different key always comes first, so the
        // reader has to go past it to reach the wanted one.
        file.Write(Fill(kStart - file.FileOffset()) + Packet(kOther, ToBytes("other")) +
                   Packet(isThere ? kSony : kOther, ToBytes("sony")));
        file.StartPartition({.kind = PartitionKind::footer});
        file.Finish();
        // A read that finds nothing must leave this text as it is.
        std::string bytes = "before";
        EXPECT_EQ(Open(path)->ReadSonyRawMetadataSet(bytes), isThere);
        EXPECT_EQ(bytes, isThere ? "sony" : "before");
    }
}
} // namespace MediaFileColorMetadataTest
