/*
 * Checks how the maker and class of an AVC stream are sensed from the bytes of one access unit.
 * AvcAccessUnit packs a chosen SPS, an optional recovery point and a number of slices, and
 * SenseAvcBitstream returns the maker and fills an AvcBitstreamInfo. With false as its third
 * argument the slice count decides; with true the bit rate, timing and recovery point do.
 */
#include "Codecs/AvcBitstreamSensing.h"

#include "Codecs/EssenceDescriptor.h"
#include "importer/Codecs/PackedSps.h"

#include <gtest/gtest.h>

namespace AvcBitstreamSensingTest {
using namespace Zarquin;
using test_support::AvcAccessUnit;
using test_support::PackedSps;

namespace {

constexpr uint64_t kNone = EssenceDescriptor::kNotSensed;
constexpr uint64_t kSony = EssenceDescriptor::kSony;
constexpr uint64_t kPanasonic = EssenceDescriptor::kPanasonic;

// The division drops any remainder. The rates used here are multiples of 64, so they survive
// unchanged: 74999808 / 64 = 1171872.
PackedSps WithBitRate(uint32_t bitRate, PackedSps::Timing timing) {
    return {.timing = timing, .hrdBitRateValue = bitRate / 64};
}

} // namespace

TEST(AvcBitstreamSensing, TellsCamerasByTheirSlices) {
    const struct {
        int slices;
        uint64_t type;
    } cases[] = {{8, kSony}, {9, kNone}, {10, kPanasonic}};
    for (const auto& c : cases) {
        const auto unit = AvcAccessUnit({.lumaDepth = 10, .chromaDepth = 10, .fullRange = true}, true, c.slices);
        AvcBitstreamInfo info;
        EXPECT_EQ(SenseAvcBitstream(unit.data(), static_cast<int32_t>(unit.size()), false, &info), c.type);
        EXPECT_EQ(info.bitrateClass, 0u);
        EXPECT_EQ(info.bitDepth, 10u);
        EXPECT_TRUE(info.videoFullRange);
    }
}

TEST(AvcBitstreamSensing, TellsCamerasByTheirBitRate) {
    // The second number is ticks per second and a frame takes two ticks, so 50 means 25 frames a
    // second and 100 means 50.
    constexpr PackedSps::Timing k25p = {1, 50}, k50p = {1, 100};
    PackedSps interlaced = WithBitRate(74999808, k50p);
    interlaced.frameMbsOnly = false;
    // Without frameMbsOnly a map unit covers 32 lines instead of 16, so 34 units make 1088 lines.
    interlaced.heightInMapUnits = 34;
    interlaced.cropBottom = 2;
    // At 50000000 the recovery point alone separates Sony from neither. For Panasonic the class
    // halves when the frame rate doubles, from 50 to 25, but field coding at the same timing
    // brings it back to 50.
    const struct {
        const char* name;
        PackedSps sps;
        bool recoveryPoint;
        uint64_t type;
        uint32_t bitrateClass;
    } cases[] = {
        {"Sony", WithBitRate(50000000, k25p), true, kSony, 50},
        {"Sony, a little less", WithBitRate(49900032, k25p), true, kSony, 50},
        {"Sony, too little less", WithBitRate(49800000, k25p), true, kSony, 49},
        {"Panasonic", WithBitRate(74999808, k25p), false, kPanasonic, 50},
        {"Panasonic, twice the rate", WithBitRate(74999808, k50p), false, kPanasonic, 25},
        {"Panasonic, fields", interlaced, false, kPanasonic, 50},
        {"neither", WithBitRate(50000000, k25p), false, kNone, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto unit = AvcAccessUnit(c.sps, c.recoveryPoint, 1);
        AvcBitstreamInfo info;
        EXPECT_EQ(SenseAvcBitstream(unit.data(), static_cast<int32_t>(unit.size()), true, &info), c.type);
        EXPECT_EQ(info.bitrateClass, c.bitrateClass);
    }
}

TEST(AvcBitstreamSensing, LeavesTheRecordAloneWhenThereIsTooLittleData) {
    const std::vector<uint8_t> bytes(35);
    // The preset width shows that the record is neither filled nor cleared when the call gives up.
    AvcBitstreamInfo info{.width = 7};
    EXPECT_EQ(SenseAvcBitstream(bytes.data(), 35, true, &info), kNone);
    EXPECT_EQ(info.width, 7u);
}

TEST(AvcBitstreamSensing, NamesFamilyAndClass) {
    const auto unit = AvcAccessUnit(WithBitRate(50000000, {1, 50}), true, 1);
    uint64_t type = 0;
    AvcBitstreamInfo info;
    EXPECT_EQ(DescribeAvcBitstream(type, unit.data(), static_cast<int32_t>(unit.size()), true, &info),
              u"Bitstream Format: Sony\nClass 50\n");
}
} // namespace AvcBitstreamSensingTest
