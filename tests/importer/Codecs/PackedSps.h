#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace test_support {

/// Writes the bits of an H.264 header.
class BitWriter {
public:
    void U(uint32_t count, uint64_t value) {
        while (count-- > 0) mBits.push_back(value >> count & 1);
    }
    void UE(uint32_t value) {
        const uint64_t code = uint64_t{value} + 1;
        uint32_t length = 1;
        while (code >> length) ++length;
        U(length - 1, 0);
        U(length, code);
    }
    void SE(int32_t value) { UE(static_cast<uint32_t>(value > 0 ? 2 * value - 1 : -2 * value)); }
    /// The bytes, ended by a 1 bit, with a 03 wherever two zero bytes would make a start code possible.
    std::vector<uint8_t> Escaped() const;

private:
    std::vector<bool> mBits;
};

/// The elements of a sequence parameter set that the tests vary; at first a progressive 1920 x 1080 picture.
struct PackedSps {
    uint32_t profile = 100;
    uint32_t chromaFormat = 1;
    bool separatePlanes = false;
    uint32_t lumaDepth = 8, chromaDepth = 8;
    uint32_t widthInMbs = 120, heightInMapUnits = 68;
    bool frameMbsOnly = true;
    uint32_t cropRight = 0, cropBottom = 4;
    std::optional<bool> fullRange = {};
    struct Timing {
        uint32_t unitsInTick, timeScale;
    };
    std::optional<Timing> timing = {};
    std::optional<uint32_t> hrdBitRateValue = {}; ///< in 64 bits a second

    /// The payload behind the NAL header byte.
    std::vector<uint8_t> Payload() const;
};

/// A frame with the parameter set, perhaps an SEI that begins with a recovery point, and so many slices.
std::vector<uint8_t> AvcAccessUnit(const PackedSps& sps, bool recoveryPoint, int slices);

} // namespace test_support
