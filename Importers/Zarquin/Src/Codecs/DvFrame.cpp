/*
 * Searches the auxiliary blocks of a raw DV frame for a small data pack and reads the frame
 * duration or the 24p pulldown flag from it. FindDvPack does the walking; the other functions hand
 * it a test and interpret the pack it returns. That result points into the frame's own data, so it
 * lasts no longer than the buffer.
 */
#include "Codecs/DvFrame.h"

#include <algorithm>
#include <iterator>

namespace Zarquin {

const uint8_t* FindDvPack(const CDVFrame& frame, bool (*matches)(const uint8_t* pack)) {
    constexpr int32_t kSequenceSize = 12000, kFirstAuxiliaryBlock = 240, kBlockSize = 80, kBlockHeader = 3;
    constexpr int kBlocks = 3, kPacksInBlock = 15, kPackSize = 5;
    // With no size given, the top bit of byte 3 chooses 12 or 10 sequences, so the buffer must
    // then hold 144000 or 120000 bytes.
    const bool is625Lines = frame.mSize == 0 && (frame.mData[3] & 0x80);
    const int32_t sequences = frame.mSize != 0 ? frame.mSize / kSequenceSize : is625Lines ? 12 : 10;
    for (int32_t sequence = 0; sequence < sequences; ++sequence) {
        for (int block = 0; block < kBlocks; ++block) {
            const uint8_t* pack = frame.mData + int64_t{sequence} * kSequenceSize + kFirstAuxiliaryBlock +
                                  block * kBlockSize + kBlockHeader;
            for (int i = 0; i < kPacksInBlock; ++i, pack += kPackSize)
                if (matches(pack)) return pack;
        }
    }
    return nullptr;
}

int64_t ReadDvFrameDuration(const CDVFrame& frame) {
    const uint8_t* pack = FindDvPack(frame, [](const uint8_t* p) {
        // The checksum covers the three middle bytes: C0 24 00 add up to E4, and E4 ^ 55 gives B1
        // for the last one.
        return p[0] == kDvRecordingPack && p[4] == (static_cast<uint8_t>(p[1] + p[2] + p[3]) ^ 0x55);
    });
    constexpr struct {
        uint8_t code;
        int64_t ticks;
    } kDurations[] = {{0x24, kDvDuration24000_1001}, {0x25, kDvDuration25}, {0x30, kDvDuration30000_1001}};
    if (!pack) return kNoDvFrameDuration;
    const auto found = std::ranges::find(kDurations, pack[2], [](const auto& row) { return row.code; });
    return found == std::end(kDurations) ? kNoDvFrameDuration : found->ticks;
}

const uint8_t* FindDv24pPack(const CDVFrame& frame) {
    return FindDvPack(frame, [](const uint8_t* p) {
        const int high = p[1] >> 4;
        return p[0] == kDvRecordingPack && p[2] == 0x24 && (high == 0xC || high == 0x8);
    });
}

bool ReadDv24pPulldownFlag(const CDVFrame& frame, bool& isAlternate) {
    const uint8_t* pack = FindDv24pPack(frame);
    // Without a pack, isAlternate keeps the caller's value.
    if (pack) isAlternate = pack[1] >> 4 == 0xC;
    return pack != nullptr;
}

} // namespace Zarquin
