/*
 * Describes the GPU kernels in one constant table: for each name, the inputs that fix its layout,
 * the variables of its parameter block and, for some, a colour-aware form. An array of name hashes
 * is computed at compile time and runs parallel to that table. A lookup hashes the wanted name,
 * searches that array and uses the position found as the index into the table. Nothing here
 * changes at run time, so callers may keep the pointers and need no lock.
 */
#include "gpu_compositing/KernelCases.h"

#include "foundation/GxCRC32CheckSum.h"

#include <algorithm>
#include <array>

namespace Tinctora {
namespace {

using enum SGxKernelCase::EInputs;

// These lists are macros because adjacent string literals join at compile time, which named
// constants would not do. Their order is that of the parameter block, so moving a name here moves
// it for each kernel that uses the list.
#define LUT "__scale1 __offset1"
// The leading blank lets this follow another list: BASIC1 GAMMAS ends in "Specular GammaPre
// GammaPost", where without it the first two names would fuse into one. It is appended to plain
// forms; the aware forms do without it.
#define GAMMAS " GammaPre GammaPost"
// Appended to aware forms. One comes before zero here, whereas the aware form of the tone curves
// has them the other way round and therefore spells them out.
#define LIMITS " oneInLinearSpace zeroInLinearSpace"
#define BASIC1 "tempTint Saturation lumaCoeff ExposureMin ExposureMax prePostScale HDRExp Specular"
// Differs from BASIC1 in having no ExposureMin. A change here also reaches BASIC3, which begins
// with this list.
#define BASIC2 "tempTint Saturation lumaCoeff ExposureMax prePostScale HDRExp Specular"
#define BASIC3 BASIC2 " Slope Blacks Whites"
// Also the beginning of SECONDARY, so a change shifts the block of the wheels and of the secondary
// layer, in the plain and the aware form.
#define WHEELS "WheelsMinGain WheelsMinOffset WheelsMaxGain WheelsMaxOffset prePostScale Specular specOffset"
#define SECONDARY WHEELS " tempTint contrastMinMax Saturation lumaCoeff"
#define LOOK "Vibrance Saturation lumaCoeff"
// Stands in the middle of the list of GANTRIX.Primary and alone in both colour matches. It has no
// blank at either end, so the strings around it must bring their own.
#define RANGES "gainLow gainMid gainHigh offsetLow offsetMid offsetHigh"
#define SQUARE "center side corner invSum"
// Used for the short line kernels in both directions; the bloom pair takes seven weights from
// LONG_LINE instead.
#define SHORT_LINE "w1 w2 w3 w4 invSum"
#define LONG_LINE "w1 w2 w3 w4 w5 w6 w7 invSum"

// clang-format off
constexpr SGxKernelCase kCases[] = {
    {"COMPOP_LUT1D",                            kTable,     LUT},
    {"COMPOP_LUT3D",                            kTable,     LUT},
    {"COMPOP_LUT3D_TetrahedralInterpolation",   kTable,     LUT " __textureSize"},
    {"COMPOP_LUT1D3D",                          kTwoTables, LUT},
    {"COMPOP_LUT1D3D_TetrahedralInterpolation", kTwoTables, LUT " __textureSize"},
    {"SolidFill",                kNothingMore,      "FillColor"},
    {"Gain",                     kNothingMore,      "gain"},

    {"VmColor.BasicCorrection",  kPanel,            BASIC1 GAMMAS,  {BASIC1, "BasicCorrection"}},
    {"VmColor.BasicCorrection2", kTableAndFlags,    BASIC2},
    {"VmColor.BasicCorrection3", kPanel,            BASIC3 GAMMAS,  {BASIC3 LIMITS, "BasicCorrection3"}},
    {"VmColor.Wheels",           kPanel,            WHEELS,         {WHEELS LIMITS, "Wheels"}},
    {"VmColor.SecondaryLayer",   kPanel,            SECONDARY,      {SECONDARY LIMITS, "SecondaryLayer", true}},
    {"VmColor.ToneCurves",       kToneCurves,       "prePostScale", {"zeroInLinearSpace oneInLinearSpace",
                                                                     "Tone Curves"}},
    {"VmColor.LookAdjustments",  kPanel,            LOOK GAMMAS,    {LOOK, "LookAdjustments"}},

    {"GANTRIX.Primary",          kTableAndFlags,    "luminance saturationLMH " RANGES " gammaLow gammaMid gammaHigh "
                                                    "postSaturationLMH"},
    {"GANTRIX.SimplePrimary",    kFlags,            "pregain preoffset postgain postoffset luminance presaturation "
                                                    "postsaturation gamma"},
    {"GANTRIX.GainOffset",       kNothingMore,      "gain offset"},
    {"PrimaryRGBCurves",         kTable,            "luminance"},
    {"Wheels",                   kTable},
    {"HDRLayer",                 kNothingMore,      "newAlpha gain"},
    {"ASC-Combined",             kNothingMore,      "slope offset power saturation"},
    {"BleachBypass",             kNothingMore,      "saturation gain luminance"},
    {"SecondaryPass1",           kNothingMore,      "maxDiff3"},
    {"SecondaryPass2",           kOriginalAndTable, "invert maxDiff5 strength"},
    {"SecondaryPass3",           kNothingMore,      "weights invSum"},
    {"SecondaryPass4",           kOriginal,         "offset gamma gain weights invSum outsideA outsideB luminance "
                                                    "saturation postSaturation"},

    {"Linearize",                kLinearize,        "Gamma",        {""}},
    {"ColorSpace",               kNothingMore,      "RCoeffs GCoeffs BCoeffs"},
    {"Rec709toPQ",               kNothingMore},
    {"ColorMatch",               kNothingMore,      "black inScale refBlack outScale exponent"},
    {"ColorMatch2",              kNothingMore,      "black scale refBlack exponent"},
    {"GANTRIX.AutoColorMatch",   kFlags,            RANGES},
    {"GANTRIX.StereoColorMatch", kFlags,            RANGES},
    {"GANTRIX.BadTexture",       kNothingMore},

    {"Convolve",                 kFlags,            SQUARE GAMMAS,     {SQUARE, "Convolve"}},
    {"ConvolveH",                kFlags,            SHORT_LINE GAMMAS, {SHORT_LINE, "ConvolveH"}},
    {"ConvolveV",                kFlags,            SHORT_LINE GAMMAS, {SHORT_LINE, "ConvolveV"}},
    {"GaussianBlur(Range)",      kOriginal,         SHORT_LINE " middleHLS toleranceHLS oneOverToleranceHLS center "
                                                    "side corner invSumRange"},

    {"fxMedianFilter(3x3)H",     kNothingMore},
    {"fxMedianFilter(3x3)V",     kNothingMore},
    {"fxMedianFilter(5x5)H",     kNothingMore},
    {"fxMedianFilter(5x5)V",     kNothingMore},
    {"fxMedianFilter(7x7)H",     kNothingMore},
    {"fxMedianFilter(7x7)V",     kNothingMore},
    {"fxKuwaharaFilter(5x5)",    kNothingMore},
    {"fxKuwaharaFilter(7x7)",    kNothingMore},
    {"fxAntiAliasH",             kNothingMore},
    {"fxAntiAliasV",             kNothingMore},
    {"fxAntiAliasComposerH",     kOriginal,         "w1 invSum"},
    {"fxAntiAliasComposerV",     kOriginal,         "w1 invSum"},
    {"fxDegrainPass1",           kNothingMore,      "maxDiff3"},
    {"fxDegrainPass2",           kOriginal,         "maxDiff5 strength"},
    {"fxBloomH",                 kNothingMore,      LONG_LINE " threshold"},
    {"fxBloomV",                 kOriginal,         LONG_LINE " negThreshold intensity blend"},
    {"fxSobelOperator",          kNothingMore},
    {"fxEmboss",                 kNothingMore,      "embossLevel"},
    {"fxOutline",                kNothingMore,      "lineWidth"},

    {"fxDay2NiteH",              kNothingMore,      SHORT_LINE " bleachBypass"},
    {"fxDay2NiteV",              kOriginal,         SHORT_LINE " colorTone desat"},
    {"fxCopperplate",            kNothingMore,      "exponent ambient diffuse specular embossLevel"},
    {"fxLegalizePAL",            kNothingMore,      "clampScale"},
    {"fxLegalizeNTSC",           kNothingMore,      "clampScale"},
    {"fxPaletteCut",             kNothingMore,      "numOfColors invNumOfColors"},
    {"fxTechnicolor(2strip)",    kNothingMore},
    {"fxTechnicolor(3strip)",    kTable},
    {"fxDithering",              kNothingMore,      "numOfColors invNumOfColors"},
    {"fxTinting",                kNothingMore,      "color invColor cmp0 cmp1 cmp2 cmp3 cmp4"},
    {"fxNight",                  kNothingMore,      "colorTone"},
    {"fxInversion",              kNothingMore,      "inverse"},
    {"fxCrayonDrawing",          kNothingMore,      "desatCoeffs"},
    {"fxKeyer",                  kNothingMore,      "screenColor scaleToOne remap showRange"},
    {"fxSepiaTone",              kNothingMore,      "IQMask"},
};
// clang-format on

constexpr auto kHashes = [] {
    // Left without initial values, which a constant expression allows as long as each element is
    // written before it is read. The loop does that for the whole array.
    std::array<uint32_t, std::size(kCases)> hashes;
    // Must be the same function that the lookup applies to its argument. Hash i belongs to case i,
    // which is what lets a position here serve as an index there.
    for (size_t i = 0; i < hashes.size(); ++i) hashes[i] = nGxHashName(kCases[i].pcName);
    return hashes;
}();

} // namespace

// Works on a copy, so the name in the table stays as it is. "fxMedianFilter(3x3)H" becomes
// "fxMedianFilter3x3H" and "ASC-Combined" becomes "ASCCombined".
std::string SGxKernelCase::sGetModule() const {
    std::string sModule = pcName;
    // Other characters stay, such as the underscores of "COMPOP_LUT3D". A new name with a
    // different punctuation mark would carry it into the module name.
    std::erase_if(sModule, [](char c) { return c == '-' || c == '.' || c == '(' || c == ')'; });
    return sModule;
}

// A view of the static table in its written order, without a copy.
std::span<const SGxKernelCase> GxGetKernelCases() { return kCases; }

// Compares hashes and not the text, and the first match wins. A new entry must therefore not share
// its hash with an earlier one, which would hide it.
const SGxKernelCase* poGxFindKernelCase(std::string_view sName) {
    const auto found = std::ranges::find(kHashes, nGxHashName(sName));
    // The end is tested first because its distance would index one past the table. "COMPOP_LUT3D"
    // is found at position 1 and so yields the second case.
    return found == kHashes.end() ? nullptr : &kCases[found - kHashes.begin()];
}

} // namespace Tinctora
