/*
 * Checks the answers a finished descriptor gives about colour, code range and hardware decoding.
 * The first two tests vary the header metadata or the camera's data packet and describe a new clip
 * for each case. The last keeps one descriptor and changes entries in the shared debug database
 * between calls.
 */
#include "importer/Codecs/FakeClip.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

namespace DescriptorColorAnswersTest {
using namespace Zarquin;
using namespace test_support;
using mxf_testing::Set;

namespace {

constexpr const char* kMpeg2 = "06.0e.2b.34.04.01.01.03.04.01.02.02.01.04.03.00";
constexpr const char* kBT709 = "06.0e.2b.34.04.01.01.01.04.01.01.01.02.02.00.00";
constexpr const char* kBT2020 = "06.0e.2b.34.04.01.01.0d.04.01.01.01.03.04.00.00";

} // namespace

TEST(DescriptorColorAnswers, PrefersTheCamerasWordOverTheWrappers) {
    // Names primaries and matrix but no transfer, so the transfer stays at 2 unless the camera
    // supplies it.
    const auto labelled = [](Set& s) {
        s.Put("ColorPrimaries", MSDK::Pro::Types::UniversalLabel(kBT2020))
            .Put("CodingEquations", MSDK::Pro::Types::UniversalLabel(kBT709));
    };
    // S-Log3 alone replaces the wrapper's primaries 9 with 1011, so the camera's data must be
    // weighed before the wrapper's labels. The last case carries the same kind of data under
    // another company name, and there the wrapper's 9 stands.
    const struct {
        const char* name;
        const char16_t* company;
        std::function<void(Set&)> picture;
        std::map<uint16_t, const char*> camera;
        uint32_t primaries, transfer, matrix;
    } cases[] = {
        {"nothing is known", u"Test", {}, {}, 2, 2, 2},
        {"wrapper without transfer", u"Test", labelled, {}, 9, 2, 1},
        {"S-Log3 alone", u"Sony", labelled, {{kCaptureGammaTag, kSLog3Label}}, 1011, 1001, 1},
        {"Sony's own primaries and matrix", u"Sony", {}, {{0x3219, kBT2020}, {0x321A, kBT709}}, 9, 2, 1},
        {"another maker's data", u"Test", labelled, {{0x3219, kBT709}}, 9, 2, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto clip = MakeClip(Coding(kMpeg2, c.picture, c.company));
        // With no camera labels the packet stays empty, and ReadDataTrackPacket then returns null.
        if (!c.camera.empty()) clip->dataPacket = SonyAcquisitionMetadata(c.camera);
        // Left unset, so the checks rely on GetColorDescription writing all three, with 2 for what
        // is unknown.
        uint32_t primaries, transfer, matrix;
        Describe(clip)->GetColorDescription(primaries, transfer, matrix);
        EXPECT_EQ(primaries, c.primaries);
        EXPECT_EQ(transfer, c.transfer);
        EXPECT_EQ(matrix, c.matrix);
    }
}

TEST(DescriptorColorAnswers, TellsFullRangeByTheRangeOfCodes) {
    const struct {
        // The type is wider than 32 bits so that 0xFFFFFFFF stays a positive number.
        int64_t colorRange;
        bool isFull;
    } cases[] = {{255, true}, {1023, true}, {940, false}, {225, false}, {0, false}, {0xFFFFFFFF, true}};
    for (const auto& c : cases) {
        const auto found = Describe(MakeClip(Coding(kMpeg2, [&](Set& s) { s.Put("ColorRange", c.colorRange); })));
        EXPECT_EQ(found->IsFullRange(false), c.isFull) << c.colorRange;
    }
}

TEST(DescriptorColorAnswers, ChoosesTheFirstHardwareDecoderThatIsThere) {
    // The vendor is worked out anew at each call, and Intel goes before Nvidia when both are
    // enabled. The first check needs both entries to be absent at the start. EXPECT lets the test
    // run on after a failure, so the entries are still removed at the end.
    auto& switches = zelcore::debug::DebugDatabase::Instance();
    const auto found = Describe(MakeClip(Coding(kMpeg2)));
    found->SelectHardwareDecoderVendor();
    EXPECT_EQ(found->mHardwareVendor, EssenceDescriptor::kNoHardwareDecoder);
    switches.SetEntry("Pakrill::IsNvidiaHWDecodeEnabled", "true");
    found->SelectHardwareDecoderVendor();
    EXPECT_EQ(found->mHardwareVendor, EssenceDescriptor::kNvidia);
    switches.SetEntry("Pakrill::IsIntelHWDecodeEnabled", "true");
    found->SelectHardwareDecoderVendor();
    EXPECT_EQ(found->mHardwareVendor, EssenceDescriptor::kIntel);
    switches.RemoveEntry("Pakrill::IsNvidiaHWDecodeEnabled");
    switches.RemoveEntry("Pakrill::IsIntelHWDecodeEnabled");
}
} // namespace DescriptorColorAnswersTest
