/*
 * Tests readers that take the place of each edit unit from an IndexTable. MakeIndex builds and
 * fills the table, and the reader gets it beside its own opened file. Clips with pictures of
 * varying size are compared with ffmpeg, and a clip with all pictures in one packet is compared
 * with what was written, including the mark for random access.
 */
#include "Readers/IndexBasedReaders.h"

#include "HSX/File.h"
#include "Index/IndexTable.h"
#include "ReaderTests.h"
#include "Readers/RawFormatReaders.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

namespace IndexBasedReadersTest {
using namespace Zarquin;
using namespace reader_tests;

namespace {

std::shared_ptr<IndexTable> MakeIndex(const std::string& path) {
    constexpr uint32_t kBodySID = 1;
    auto table = std::make_shared<IndexTable>(HSX::FromSystemPath(path), nullptr, kBodySID, 0, false, false);
    // Done before the table is handed out, so a reader starts with the entries already read.
    table->Refresh();
    return table;
}

} // namespace

TEST(IndexBasedReaders, PicturesAndSoundAreWhatFfmpegReads) {
    for (const char* clip : {"mpeg2-open.mxf", "mpeg2-ntsc.mxf", "h264-long.mxf", "prores.mxf", "dnxhd.mxf"}) {
        SCOPED_TRACE(clip);
        const std::string path = test_support::Clip(clip);
        const auto index = MakeIndex(path);
        CustomIndexBasedElementReader video(Open(path), index);
        ExpectEditUnits(video, PacketsOf(path, 0));

        std::vector<Bytes> sound = PacketsOf(path, 1);
        CustomIndexBasedAudioElementReader audio(Open(path), index);
        ExpectEditUnits(audio, sound);
        audio.SetTrack(1);
        audio.seek(0);
        EXPECT_TRUE(Next(audio).empty());
    }
}

TEST(IndexBasedReaders, OnePacketForTheClipIsCutByTheIndex) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "avid.mxf";
    std::vector<mxf_testing::AccessUnit> pictures;
    // Picture i has 900 + 100 * i bytes of the value i, so the sizes run from 900 to 1400 and a
    // cut at a wrong place changes either length or content.
    for (const char type : {'I', 'P', 'B', 'B', 'I', 'P'})
        pictures.emplace_back(Bytes(900 + 100 * pictures.size(), static_cast<uint8_t>(pictures.size())), type);
    pictures[4].flags = 0x40; // an I picture that needs what came before
    mxf_testing::WriteOPAtom(path, pictures, {.pictureCoding = mxf_testing::coding::kMPEG2, .company = u"Avid"});

    std::vector<Bytes> expected;
    for (const auto& picture : pictures) expected.push_back(picture.bytes);
    AvidXDCAMReader reader(Open(path), MakeIndex(path));
    ExpectEditUnits(reader, expected);

    MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit record;
    reader.seek(0);
    for (const bool isRandomAccess : {true, false, false, false, false, false}) {
        reader.nextEditUnit(0, record);
        EXPECT_EQ(record.randomAccess, isRandomAccess);
    }
}
} // namespace IndexBasedReadersTest
