#include "grading/GxBuiltInLUTs.h"

#include "grading/Gx3DLUT.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Tinctora {

namespace {

double fPower(double x, double exponent) { return std::pow(x, exponent); }

/// Video's black and white, 16 and 235 of 8 bits, as shares of the largest code of so many bits.
double fLegalLevel(double level, double bits) { return level * std::exp2(bits - 8) / (std::exp2(bits) - 1); }
double fToLegal(double x, double bits) { return std::lerp(fLegalLevel(16, bits), fLegalLevel(235, bits), x); }
double fToFull(double x, double bits) { return (x - fLegalLevel(16, bits)) / fLegalLevel(235 - 16, bits); }

/// A row of `entries` on the domain 0 to 1. A look-up holds what lies outside at the ends.
struct SBuiltIn {
    const char* name;
    double (*curve)(double x, double parameter);
    double parameter;
    uint32_t entries;
};
constexpr uint32_t kStraight = 256, kCurved = 4096;

// Stored documents hold these names: a row may be added, but not changed.
constexpr SBuiltIn kBuiltIns[] = {
    {"Technical_Gamma22_to_Linear.cube", fPower, 2.2, kCurved},
    {"Technical_Gamma24_to_Linear.cube", fPower, 2.4, kCurved},
    {"Technical_Linear_to_Gamma22.cube", fPower, 1 / 2.2, kCurved},
    {"Technical_Linear_to_Gamma24.cube", fPower, 1 / 2.4, kCurved},
    {"Technical_Clip.cube", fPower, 1, kStraight},
    {"Technical_Full_to_Legal_8bit.cube", fToLegal, 8, kStraight},
    {"Technical_Full_to_Legal_10bit.cube", fToLegal, 10, kStraight},
    {"Technical_Full_to_Legal_12bit.cube", fToLegal, 12, kStraight},
    {"Technical_Legal_to_Full_8bit.cube", fToFull, 8, kStraight},
    {"Technical_Legal_to_Full_10bit.cube", fToFull, 10, kStraight},
    {"Technical_Legal_to_Full_12bit.cube", fToFull, 12, kStraight},
};

CGxString sTextOf(const SBuiltIn& row) {
    constexpr unsigned kDecimals = 9;
    CGxString text = "LUT_1D_SIZE " + CGxString(row.entries) + "\n";
    for (uint32_t i = 0; i < row.entries; ++i) {
        const CGxString value(row.curve(i / (row.entries - 1.0), row.parameter), kDecimals, false, false);
        text += value + " " + value + " " + value + "\n";
    }
    return text;
}

using Hash = std::array<uint8_t, CGx3DLUT::kHashSize>;

/// Of the very texts that the files hold, through the same loader.
std::vector<Hash> MakeHashes() {
    std::vector<Hash> hashes;
    for (const SGxBuiltInLUTFile& file : GxMakeBuiltInLUTFiles()) {
        Hash& hash = hashes.emplace_back();
        if (CGx3DLUT lut; lut.bLoadFromMemory(file.sText.pcGetText(), file.sText.nGetLength(), /*upsample=*/false))
            std::memcpy(hash.data(), lut.pGetHash(), hash.size());
    }
    return hashes;
}

} // namespace

bool bIsBuiltInLUTName(const CGxString& fileName) {
    return std::any_of(std::begin(kBuiltIns), std::end(kBuiltIns),
                       [&](const SBuiltIn& row) { return fileName.nCompare(row.name, CGxString::kComparePaths) == 0; });
}

bool bFindBuiltInLUT(const uint8_t* hash, CGxString* fileName) {
    static const std::vector<Hash> hashes = MakeHashes();
    for (size_t row = 0; hash && row < hashes.size(); ++row) {
        if (!std::equal(hashes[row].begin(), hashes[row].end(), hash)) continue;
        if (fileName) *fileName = kBuiltIns[row].name;
        return true;
    }
    return false;
}

std::vector<SGxBuiltInLUTFile> GxMakeBuiltInLUTFiles() {
    std::vector<SGxBuiltInLUTFile> files;
    for (const SBuiltIn& row : kBuiltIns) files.push_back({row.name, sTextOf(row)});
    return files;
}

} // namespace Tinctora
