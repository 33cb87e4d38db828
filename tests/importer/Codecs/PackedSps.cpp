/*
 * Packs H.264 sequence parameter sets and small access units for parser tests. Payload writes the
 * syntax elements in the order of the standard into a BitWriter, whose Escaped turns the bits into
 * bytes, and AvcAccessUnit puts start codes and unit headers around such payloads. A parser reads
 * by position, so an element left out or moved shifts everything behind it.
 */
#include "importer/Codecs/PackedSps.h"

namespace test_support {

std::vector<uint8_t> BitWriter::Escaped() const {
    std::vector<bool> bits = mBits;
    // The stop bit. It keeps the last byte from being zero, whatever was written before.
    bits.push_back(true);
    while (bits.size() % 8) bits.push_back(false);

    std::vector<uint8_t> bytes;
    int zeros = 0;
    for (size_t i = 0; i < bits.size(); i += 8) {
        uint8_t byte = 0;
        for (size_t k = 0; k < 8; ++k) byte = static_cast<uint8_t>(byte << 1 | bits[i + k]);
        // After two zero bytes, a byte up to 3 would look like a start code or an escape, so a 3
        // goes in between: 0, 0, 1 becomes 0, 0, 3, 1. The count then starts again with the byte
        // itself.
        if (zeros == 2 && byte <= 3) {
            bytes.push_back(3);
            zeros = 0;
        }
        bytes.push_back(byte);
        zeros = byte == 0 ? zeros + 1 : 0;
    }
    return bytes;
}

std::vector<uint8_t> PackedSps::Payload() const {
    BitWriter w;
    w.U(8, profile);
    w.U(8, 0);
    w.U(8, 40); // level 4
    w.UE(0);
    if (profile >= 100) {
        w.UE(chromaFormat);
        if (chromaFormat == 3) w.U(1, separatePlanes);
        w.UE(lumaDepth - 8);
        w.UE(chromaDepth - 8);
        w.U(1, 0);
        w.U(1, 1); // scaling lists: the first one says "the default", the others are absent
        w.U(1, 1);
        w.SE(-8);
        // Flags of the remaining lists: 4:4:4 has 12 lists, the other formats 8, and the first is
        // already written.
        w.U(chromaFormat == 3 ? 11 : 7, 0);
    }
    w.UE(0);
    w.UE(0);
    w.UE(4);
    w.UE(2);
    w.U(1, 0);
    w.UE(widthInMbs - 1);
    w.UE(heightInMapUnits - 1);
    w.U(1, frameMbsOnly);
    if (!frameMbsOnly) w.U(1, 0);
    w.U(1, 1);
    w.U(1, 1);
    w.UE(0);
    w.UE(cropRight);
    w.UE(0);
    w.UE(cropBottom);

    w.U(1, 1); // usability information
    w.U(2, 0);
    w.U(1, fullRange.has_value());
    if (fullRange) {
        w.U(3, 5);
        w.U(1, *fullRange);
        w.U(1, 0);
    }
    w.U(1, 0);
    w.U(1, timing.has_value());
    if (timing) {
        w.U(32, timing->unitsInTick);
        w.U(32, timing->timeScale);
        w.U(1, 1);
    }
    w.U(1, hrdBitRateValue.has_value());
    if (hrdBitRateValue) {
        w.UE(0);
        w.U(8, 0);
        // Stored less one, as the standard asks, so a value of 0 would wrap around.
        w.UE(*hrdBitRateValue - 1);
        w.UE(0);
        w.U(1, 0);
        w.U(20, 0);
    }
    w.U(1, 0);
    // The low delay flag exists only if a bit rate block was written.
    if (hrdBitRateValue) w.U(1, 0);
    w.U(2, 0);
    return w.Escaped();
}

std::vector<uint8_t> AvcAccessUnit(const PackedSps& sps, bool recoveryPoint, int slices) {
    std::vector<uint8_t> bytes;
    const auto append = [&](uint8_t header, const std::vector<uint8_t>& payload) {
        bytes.insert(bytes.end(), {0, 0, 0, 1, header});
        bytes.insert(bytes.end(), payload.begin(), payload.end());
    };
    append(0x67, sps.Payload());
    // A recovery point message: type 6, one byte long, then the closing 0x80.
    if (recoveryPoint) append(0x06, {6, 1, 0xC4, 0x80});
    for (int i = 0; i < slices; ++i) append(0x65, {0x88, 0x84});
    // The filling lengthens the last unit; 0xFF cannot form a start code.
    bytes.resize(bytes.size() + 36, 0xFF);
    return bytes;
}

} // namespace test_support
