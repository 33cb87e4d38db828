#include "FileModel/MediaFileDescriptor.h"

#include "Codecs/FourCharacterCodes.h"
#include "FileModel/OperationalPatterns.h"
#include "HSX/File.h"
#include "Readers/ClipWrappedReaders.h"
#include "Readers/CustomAsyncReader.h"
#include "Readers/IndexBasedReaders.h"
#include "Readers/Op1bAudioElementReader.h"
#include "Readers/RawFormatReaders.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

namespace MediaFileElementReadersTest {
using namespace Zarquin;
using MSDK::Pro::MXFIO::ElementReader;

namespace {

template <class Reader>
bool Is(const ElementReader* reader) {
    return dynamic_cast<const Reader*>(reader);
}

/// Which of the importer's own readers it is; the library's reader is "plain".
std::string GetKind(const ElementReader* reader) {
    if (!reader) return "none";
    if (Is<AvidXDCAMReader>(reader)) return "Avid XDCAM";
    if (Is<SonyRAWReader>(reader)) return "Sony RAW";
    if (Is<ArriRawReader>(reader)) return "ARRIRAW";
    if (Is<CustomIndexBasedElementReader>(reader)) return "index";
    if (Is<CustomClipWrappedElementReader>(reader)) return "measured";
    if (Is<CustomAsyncReader>(reader)) return "asynchronous";
    if (Is<CustomOp1bAudioElementReader>(reader)) return "OP1b";
    return "plain";
}

} // namespace

TEST(MediaFileElementReaders, FitTheFile) {
    using namespace mxf_testing;
    struct Case {
        const char* video;
        const char* audio;
        const char16_t* company;
        uint32_t codec;
        bool isFinished, hasIndex;
        const char* setting;
        uint64_t op1bSamples = 0;
        IndexPlace index = IndexPlace::header; ///< which tells a constant size
    };
    constexpr const char *kAsync = "Zarquin.EnableAsyncVideoReader", *kAsyncSound = "Zarquin.EnableAsyncAudioReader";
    const Case cases[] = {
        {"plain", "plain", u"Any", "avc "_codec, true, false, nullptr},
        {"plain", "plain", u"Any", "avc "_codec, true, true, nullptr},
        {"measured", "measured", u"Any", "avc "_codec, false, false, nullptr},
        {"index", "index", u"Any", "avc "_codec, false, true, nullptr},
        {"asynchronous", "plain", u"Any", "avc "_codec, true, false, kAsync},
        {"plain", "asynchronous", u"Any", "avc "_codec, true, false, kAsyncSound},
        {"plain", "plain", u"Any", "avc "_codec, true, false, kAsync, 0, IndexPlace::following},
        {"plain", "plain", u"Any", "avc "_codec, true, false, kAsyncSound, 0, IndexPlace::following},
        {"plain", "OP1b", u"Any", "avc "_codec, true, false, nullptr, 1920},
        {"Avid XDCAM", "plain", u"AVID Inc.", "mpg2"_codec, true, true, nullptr},
        {"Avid XDCAM", "index", u"Marquis", "mpg2"_codec, false, true, kAsync},
        {"Sony RAW", "plain", u"SONY", "sraw"_codec, true, false, nullptr},
        {"plain", "plain", u"Any", "sraw"_codec, true, false, nullptr},
        {"ARRIRAW", "plain", u"ARRI Cine", "arri"_codec, true, false, nullptr},
    };
    const test_support::TemporaryFolder folder;
    int number = 0;
    for (const Case& test : cases) {
        SCOPED_TRACE(number);
        const std::string path = folder / (std::to_string(number++) + ".mxf");
        OP1aWriter writer(path, {{}}, {.company = test.company, .index = test.index});
        writer.Append(std::vector<AccessUnit>(5, Bytes(2000)));
        if (test.isFinished) writer.Finish();

        MediaFileDescriptor file(HSX::FromSystemPath(path), 0);
        ASSERT_TRUE(file.OpenFile(false));
        VideoFormatInfo format;
        format.mCodec = test.codec;
        format.mOPKind = kOpAtom;
        file.SetVideoFormatInfo(format);
        TrackAudioInfo audio;
        audio.mTracks = {{.mNumChannels = 1}};
        audio.mEditRateNum = 25;
        audio.mOp1bSamplesPerEditUnit = test.op1bSamples;
        file.SetTrackAudioInfo(audio);
        if (test.hasIndex) file.InitializeIndexTable(1, false);

        auto& settings = zelcore::debug::DebugDatabase::Instance();
        if (test.setting) settings.SetEntry(test.setting, "true");
        const ElementReader* video = file.GetVideoElementReader();
        EXPECT_EQ(GetKind(video), test.video);
        EXPECT_EQ(file.GetVideoElementReader(), video);
        EXPECT_EQ(GetKind(file.GetAudioElementReader(0)), test.audio);
        if (test.setting) settings.RemoveEntry(test.setting);
    }
}

TEST(MediaFileElementReaders, SoundTracksHaveReadersOfTheirOwn) {
    const auto file =
        std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(test_support::Clip("opatom-video.mxf")), 0);
    ASSERT_TRUE(file->OpenFile(false));
    EXPECT_EQ(file->GetAudioElementReader(0), nullptr) << "no sound is described";
    EXPECT_TRUE(file->GetEssenceReader());
    EXPECT_EQ(file->GetEssenceReader(), file->GetEssenceReader());
    EXPECT_EQ(file->GetContentStorageReader(1), nullptr);

    MediaFileDescriptor closed(u"/none", 0);
    EXPECT_EQ(closed.GetVideoElementReader(), nullptr);
    EXPECT_EQ(closed.GetAudioElementReader(0), nullptr);
    EXPECT_EQ(closed.GetEssenceReader(), nullptr);
}
} // namespace MediaFileElementReadersTest
