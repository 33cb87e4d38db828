/*
 * Checks the analysis of Sony and ARRI raw clips and the colour spaces their descriptors offer.
 * The maker's own data come from fields of the FakeClip, and ColorManagement turns on the host
 * switches that the colour answers depend on. The switches have to be set before Describe and stay
 * on while the descriptor is questioned.
 */
#include "CameraRaw/ArriRawPictureEssenceDescriptor.h"
#include "Codecs/CodecFamilies.h"
#include "importer/Codecs/FakeClip.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

#include <cstring>

namespace CameraRawAnalysisTest {
// No camera's own files are at hand: the header metadata are made here.

using namespace Zarquin;
using namespace test_support;

namespace {

/// Switches of the host's colour management, for as long as the object lives.
class ColorManagement {
public:
    explicit ColorManagement(std::vector<std::string> switches) : mSwitches(std::move(switches)) {
        for (const auto& name : mSwitches) Database().SetEntry("QB::ColorSpaceUtils::" + name, "true");
    }
    // The database is shared by the whole process, so entries left behind would reach later tests.
    // They are removed, not set back, so two living objects should not name the same switch.
    ~ColorManagement() {
        for (const auto& name : mSwitches) Database().RemoveEntry("QB::ColorSpaceUtils::" + name);
    }

private:
    static zelcore::debug::DebugDatabase& Database() { return zelcore::debug::DebugDatabase::Instance(); }
    std::vector<std::string> mSwitches;
};

// Packs the words in the machine's byte order, four bytes each, as the parameter block that the
// colour space queries take. An empty list gives an empty block.
std::vector<uint8_t> Words(std::vector<uint32_t> words) {
    std::vector<uint8_t> bytes(words.size() * 4);
    std::memcpy(bytes.data(), words.data(), bytes.size());
    return bytes;
}

} // namespace

TEST(CameraRawAnalysis, ListsTheColorSpacesOfSonyRaw) {
    const auto clip = MakeClip(Coding("06.0e.2b.34.04.01.01.06.0e.06.04.01.02.06.05.01"));
    clip->sonyCameraType = 3;
    const ColorManagement switches({"IsPreNCMFeatureEnabled"});
    const auto found = Describe(clip);
    ASSERT_TRUE(found);
    uint32_t cameraType = 0;
    EXPECT_TRUE(found->mDecoderParameters.GetValue("SonyRawCameraType", cameraType));
    EXPECT_EQ(cameraType, 3u);

    host::ColorSpaceRecord record{};
    // The first word picks from the list that belongs to camera type 3. Choice 4 lies beyond it
    // and an empty block names no choice, so both are refused below.
    const struct { uint32_t choice, primaries; } cases[] = {{0, 1}, {1, 1010}, {3, 1012}};
    for (const auto& c : cases) {
        EXPECT_TRUE(found->GetSourceColorSpace(Words({c.choice}), record));
        EXPECT_EQ(uint32_t{record.kind}, 3u);
        EXPECT_EQ(uint32_t{record.color.primaries}, c.primaries);
    }
    EXPECT_FALSE(found->GetSourceColorSpace(Words({4}), record));
    EXPECT_FALSE(found->GetSourceColorSpace({}, record));
    // Choice 0 is valid as a source, yet there is no working space to return for this clip.
    EXPECT_FALSE(found->GetWorkingColorSpace(Words({0}), record));
}

TEST(CameraRawAnalysis, DescribesArriRawFromItsOwnDescriptor) {
    using namespace MSDK::Pro::Types;
    constexpr UniversalLabel kContainer{"06.0e.2b.34.04.01.01.0d.0d.01.03.01.02.22.02.00"};
    constexpr UniversalLabel kCoding{"06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.01.00"};
    auto options = Coding("06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.01.00");
    options.pictureContainer = kContainer;
    const auto clip = MakeClip(options, std::vector<uint8_t>(1000));
    clip->arriDescriptor =
        std::make_shared<ArriRawPictureEssenceDescriptor>(MSDK::Pro::KLV::Key(), nullptr, clip->metadata);
    const UInt32 width(2880), height(1620), imageStart(4096);
    const Rational rate(24, 1);
    clip->arriDescriptor->pictureEssenceCoding(&kCoding);
    clip->arriDescriptor->storedWidth(&width);
    clip->arriDescriptor->storedHeight(&height);
    clip->arriDescriptor->sampleRate(&rate);
    clip->arriDescriptor->imageStartOffset(&imageStart);
    // With a single prototype in the list, a null result can only mean that this family turned the
    // clip down.
    const EssenceDescriptorList arri = {std::make_shared<ArriRawEssenceDescriptor>()};
    EXPECT_FALSE(Describe(clip, arri)) << "the maker's library does not open the file";

    clip->isArri = true;
    // GetFrameInfo now reports 1001 bytes while firstFrame still holds 1000, so the end of the
    // frame cannot be read. At exactly 1000 the clip is accepted.
    clip->storedSize = 1001;
    EXPECT_FALSE(Describe(clip, arri)) << "the file ends within the first frame";
    clip->storedSize = 1000;
    clip->arriColorSpace = 8;
    const ColorManagement switches({"IsArriRawColorManaged", "IsPreNCMFeatureEnabled", "IsVideoRangeSupportEnabled"});
    const auto found = Describe(clip, arri);
    ASSERT_TRUE(found);
    EXPECT_EQ(int32_t{found->mVideoInfo.width}, 2880);
    // One frame of 1000 bytes at 24 frames a second gives 192000 bits a second.
    EXPECT_EQ(found->mBitRate, 24u * 1000 * 8);
    EXPECT_TRUE(found->mArriRawContainerFlag);
    // The image start offset of the ARRI descriptor must have reached the clip through
    // SetStoredOption.
    EXPECT_EQ(clip->storedOption, 4096u);
    EXPECT_FALSE(found->mDecoderSetupData) << "it would keep a frame of many megabytes for each clip";
    EXPECT_TRUE(found->mSourceColorSpaces.empty());

    host::ColorSpaceRecord record{};
    // The second word matters as well: with 11 in front, 2 leads to primaries 1041 and 0 to
    // primaries 1.
    EXPECT_TRUE(found->GetWorkingColorSpace(Words({11, 2}), record));
    EXPECT_EQ(uint32_t{record.color.primaries}, 1041u);
    EXPECT_TRUE(found->GetWorkingColorSpace(Words({11, 0}), record));
    EXPECT_EQ(uint32_t{record.color.primaries}, 1u);
}
} // namespace CameraRawAnalysisTest
