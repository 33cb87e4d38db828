/*
 * Holds the steps that the readers of LUT files share, from sizing a table to attaching its
 * shaper.
 */
#include "grading/GxLUTForms.h"

#include "grading/GxTextScanner.h"

#include <algorithm>
#include <bit>

namespace Tinctora::GxLUTForms {

bool bMakeTable(CGx3DLUT& lut, uint32_t size, bool is3D, size_t mostEntries) {
    if (size < 2 || size > CGx3DLUT::kMax1DSize) return false;
    // The product is formed in 64 bits: 2048 cubed is 2^33, which would wrap to 0 in 32.
    return (is3D ? uint64_t{size} * size * size : size) <= mostEntries && lut.bSetSize(size, is3D);
}

// The added 1 stands for a last line without its line break: "0 0 0" has 5 characters and counts
// as one line.
size_t nMostTriples(std::string_view text) { return (text.size() + 1) / std::string_view("0 0 0\n").size(); }

bool bReadEntry(std::string_view line, float* entry) {
    entry[3] = 1;
    return CGxTextScanner(line).bTakeNumbers(entry[0], entry[1], entry[2]);
}

uint64_t nWhiteThatHolds(uint64_t code) {
    for (const uint64_t white : {255, 1023, 4095, 16383, 65535})
        if (code <= white) return white;
    // One less than a power of two: 70000 gives 131071.
    return std::bit_ceil(code + 1) - 1;
}

float* pfEntryWithBlueFastest(float* table, size_t size, size_t index) {
    const size_t blue = index % size, green = index / size % size, red = index / size / size;
    // The table has red fastest. In a cube of size 2, point 1 is blue alone and goes to entry 4.
    return table + 4 * ((blue * size + green) * size + red);
}

bool bUpsample(CGx3DLUT& lut, uint32_t cap) {
    return std::has_single_bit(lut.nGetSize()) || lut.bResample(std::min(std::bit_ceil(lut.nGetSize()), cap));
}

bool bFinishGrid(CGx3DLUT& lut, CGx3DLUT& shaper, SRequest request) {
    constexpr uint32_t kLargestUpsampled = 128;
    if (request.upsample && !bUpsample(lut, kLargestUpsampled)) return false;
    if (shaper.nGetSize() == 0) return true;

    // Taken after the upsampling, because it depends on the final size. For 32 it is 0.015625, so
    // the shaper's values run from there to 0.984375.
    const float halfTexel = 0.5f / float(lut.nGetSize());
    float* entry = shaper.pfGetWritableTable();
    for (uint32_t i = 0; i < shaper.nGetSize(); ++i, entry += 4)
        for (size_t c = 0; c < 3; ++c) entry[c] = entry[c] * (1 - 2 * halfTexel) + halfTexel;
    lut.SetShaper(&shaper);
    lut.SetDomain(halfTexel, 1 - halfTexel);
    return true;
}

} // namespace Tinctora::GxLUTForms
