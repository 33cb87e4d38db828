/*
 * Checks what a clip hands to the host about its camera: the source settings of raw clips and the
 * report on the mastering display. The local Clip is built from two file descriptors without
 * opening anything; a test sets fields on those files, calls one method and looks at the record or
 * at HostReports.
 */
#include "CameraRaw/RDControlColor.h"
#include "Clips/ParentMediaContainer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/Zarquin.h"
#include "host/HostApplication.h"
#include "host/HostReports.h"

#include <gtest/gtest.h>

#include <cstring>

namespace RawClipSourceSettingsTest {
using namespace Zarquin;

namespace {

/// A clip of two files that nobody opened.
struct Clip : Zarquin::Zarquin {
    using Zarquin::ReportHDRMasteringData;
    using Zarquin::WriteSourceSettings;

    // Segments and test share the descriptors, so whatever a test sets on files[i] is seen by the
    // clip afterwards.
    Clip() {
        SetStdParms(host::GetStandardParameters());
        for (const auto& file : files) {
            const auto segment = std::make_shared<MediaSegment>();
            segment->mVideoFile = file;
            mContainer->mSegments.push_back(segment);
        }
    }

    const std::shared_ptr<MediaFileDescriptor> files[2] = {std::make_shared<MediaFileDescriptor>(u"1.mxf", 0),
                                                           std::make_shared<MediaFileDescriptor>(u"2.mxf", 10)};
};

} // namespace

TEST(RawClipSourceSettings, SonyRawClipsGetTheCamerasGamma) {
    const host::MemoryFunctions& memory = *host::GetStandardParameters()->suites->memory;
    Clip clip;
    auto record = std::make_unique<host::FileInformationRecord>();
    clip.WriteSourceSettings(*record);
    EXPECT_EQ(record->privateData, nullptr) << "not a raw clip";
    EXPECT_TRUE(record->sourceSettingsKey.IsEmpty());

    for (uint32_t i = 0; i < 2; ++i) clip.files[i]->mSonyRawGammaMode = i + 1;
    clip.files[0]->mSonyRawColor.Set(std::make_shared<RDControlColor>());
    struct Case {
        std::vector<uint32_t> old, written;
    };
    // Without old settings the last word becomes 2. Old ones of two words are replaced by four,
    // keeping a 1 but turning a 3 into 2. Those that begin with 4 stay as they are, even with five
    // words.
    const Case cases[] = {{{}, {4, host::kSonyRawSettingsCode, 4, 2}},
                          {{1, 7}, {4, host::kSonyRawSettingsCode, 4, 1}},
                          {{3, 7}, {4, host::kSonyRawSettingsCode, 4, 2}},
                          {{4, 7, 8, 9, 10}, {4, 7, 8, 9, 10}}};
    for (const auto& [old, written] : cases) {
        // Comes from the host's memory functions, because the settings may be replaced by a block
        // of another size: 8 bytes turn into 16 in the second case.
        record->privateData = old.empty() ? nullptr : memory.Allocate(4 * old.size());
        if (!old.empty()) std::memcpy(record->privateData, old.data(), 4 * old.size());
        clip.WriteSourceSettings(*record);
        ASSERT_EQ(memory.SizeOf(record->privateData), 4 * written.size());
        EXPECT_EQ(std::memcmp(record->privateData, written.data(), 4 * written.size()), 0);
        EXPECT_EQ(record->sourceSettingsKey.Get(), u"KW.QVRA Zarquin.SourceSettings");
        memory.Release(record->privateData);
    }
}

TEST(HDRReport, NamesTheMasteringDisplayOfPQClips) {
    Clip clip;
    host::FileAccessRecord access{};
    access.path = u"1.mxf";
    host::HostReports::Instance().Clear();
    // The primaries are stored as red, blue, green, while the report below names them as red,
    // green, blue.
    HDRMasterData data{{0.68f, 0.32f, 0.15f, 0.06f, 0.265f, 0.69f}, {0.3127f, 0.329f}, false};
    for (const bool isPQ : {false, true}) {
        data.mIsPQ = isPQ;
        clip.files[0]->mHDRMasterData.Set(std::make_shared<const HDRMasterData>(data));
        clip.ReportHDRMasteringData(access);
    }
    const auto usage = host::HostReports::Instance().GetUsage();
    // Both rounds reported to the same place, so a single entry shows that the clip without PQ
    // added none.
    ASSERT_EQ(usage.size(), 1u);
    EXPECT_EQ(std::get<std::u16string>(usage[0].value),
              u"PQ;RedPrimary=0.68,0.32;GreenPrimary=0.265,0.69;BluePrimary=0.15,0.06;WhitePoint=0.3127,0.329");
}
} // namespace RawClipSourceSettingsTest
