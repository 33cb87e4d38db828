/*
 * Keeps a fixed list of transfer curves that turn coded values into light and back on the CPU, and
 * that supply shader program text for the same work. The virtual calls land in a shared template,
 * which applies the concrete curve's formula to three channels in place. Where a curve defines no
 * formula or text, the template passes values through or gives an empty text. One manager builds
 * the list on first use, and callers pick a curve by its position.
 */
#include "shaders/GxColorCurveManager.h"

#include "services/GxLocalizationDictionary.h"

#include <algorithm>
#include <cmath>

namespace {

float fPower10(float exponent) { return std::pow(10.0f, exponent); }

/// A curve that treats the three channels alike, with the formulas and texts of `Curve`.
template <class Curve>
class CChannelCurve : public CGxColorCurveManager::IColorCurve {
public:
    // For the curves that have none of their own.
    static float fToLinear(float code) { return code; }
    static float fFromLinear(float light) { return light; }
    static constexpr char kToLinear[] = "";
    static constexpr char kFromLinear[] = "";

    const char* pcGetDisplayName() const override {
        return CGxLocalizationDictionary::poGetInstance()->sLocalize(mName).pcGetText();
    }
    void ToLinear(float* rgb) const override {
        // The cast selects the formula at compile time, so it may be a static function or a member
        // that reads the curve's constants. A function of the same name in `Curve` hides the
        // fallback above.
        for (int c = 0; c < 3; ++c) rgb[c] = static_cast<const Curve*>(this)->fToLinear(rgb[c]);
    }
    void FromLinear(float* rgb) const override {
        for (int c = 0; c < 3; ++c) rgb[c] = static_cast<const Curve*>(this)->fFromLinear(rgb[c]);
    }
    const char* pcGetToLinearProgram() const override { return Curve::kToLinear; }
    const char* pcGetFromLinearProgram() const override { return Curve::kFromLinear; }

private:
    const CGxString mName = Curve::kName;
};

/// The density of film as 10-bit codes, stretched so that its black is 0 and its white 1.
class CFilmLog {
public:
    /// `black` is the decimal logarithm of the darkest light, relative to white.
    CFilmLog(float whiteCode, float codesPerDecade, float decadesPerCode, float black)
        : mWhiteCode(whiteCode),
          mCodesPerDecade(codesPerDecade),
          mDecadesPerCode(decadesPerCode),
          mStretch(1 / (1 - fPower10(black))),
          mPedestal(mStretch - 1) {}

    // The white code gives a power of 1, and `mStretch` - `mPedestal` is 1. For 685 and 300 codes
    // per decade, code 95 lies (95 - 685) / 300 = -1.96667 decades down; with that as `black` the
    // result is 0. Lower codes give negative light.
    float fToLinear(float code) const {
        return fPower10((1023 * code - mWhiteCode) * mDecadesPerCode) * mStretch - mPedestal;
    }
    // The light must lie above -`mPedestal`: at that value the logarithm is minus infinity, and
    // below it the result is not a number.
    float fFromLinear(float light) const {
        return (std::log10((light + mPedestal) / mStretch) * mCodesPerDecade + mWhiteCode) / 1023;
    }

private:
    // Members are initialized in this order, and `mPedestal` is computed from `mStretch`, so it
    // has to stay behind it.
    float mWhiteCode, mCodesPerDecade, mDecadesPerCode, mStretch, mPedestal;
};

} // namespace

// Replaces x, y and z of the register by ten to their power, one instruction for each, and leaves
// w as it was. The argument is pasted into the text, so it must be a bare register name.
#define GX_POWER_OF_10(r)                                                                                              \
    "POW " #r ".x, {10}.x, " #r ".x;\nPOW " #r ".y, {10}.x, " #r ".y;\nPOW " #r ".z, {10}.x, " #r ".z;\n"
#define GX_RAISE_TO(e) "POW r0.x, r0.x, {" #e "}.x;\nPOW r0.y, r0.y, {" #e "}.x;\nPOW r0.z, r0.z, {" #e "}.x;\n"

// clang-format off
class CGxColorCurveManager::CLinearCurve : public CChannelCurve<CLinearCurve> {
public:
    static constexpr char kName[] = "$$$/ColorCurves/Linear=Linear";
};

class CGxColorCurveManager::CArriscanCurve : public CChannelCurve<CArriscanCurve> {
public:
    static constexpr char kName[] = "$$$/ColorCurves/Arriscan=Arriscan Log";
    // These are the constants of `fToLinear` multiplied out: 1023 / 300 = 3.41 and 685 / 300 =
    // 2.28333. The program and the function have to change together.
    static constexpr char kToLinear[] =
        "MAD r0, r0, 3.41, -2.28333333333333333333;\n"
        GX_POWER_OF_10(r0);

    static float fToLinear(float code) { return fPower10((1023 * code - 685) * 0.0033333334f); }
    static float fFromLinear(float light) { return (300 * std::log10(light) + 685) / 1023; }
};

class CGxColorCurveManager::CLogCV2Curve : public CChannelCurve<CLogCV2Curve> {
public:
    static constexpr char kName[] = "$$$/ColorCurves/AlexaLogCV2=Alexa LogC V2";
    // Both branches are computed, and CMP picks for each channel: the straight line in r2 where
    // the code minus 0.131292 is negative, else the power in r1. The final factor of 36 is already
    // folded in: 36 / 182.2024 = 0.19758, 36 / 178.2469 = 0.20197 and 0.003907204 * 36 = 0.140659.
    static constexpr char kToLinear[] =
        "MAD r1, r0, 4.045477641454171211, -1.581809267056542831899;\n"
        GX_POWER_OF_10(r1)
        "MAD r1, r1, 0.19758246872708592, 0.1230769451994046168967;\n"
        "MAD r2, r0, 0.20196704683223102, 0.1141426459590601575672;\n"
        "SUB r3, r0, 0.131292;\n"
        "CMP r0, r3, r2, r1;\n"
        "ADD r0, r0, -0.140659344;\n";

    static float fToLinear(float code) {
        // Both pieces give about 0.0039072 at the cut, so they join without a jump. The
        // subtraction below turns that into zero light, and codes under the cut come out negative.
        const float sensor = double{code} > 0.131292
            ? (fPower10((code - 0.3910068f) / 0.2471896f) + 0.6229143f) / 182.2024f
            : (code + 0.5651548f) / 178.2469f;
        return (sensor - 0.003907204f) * 36;
    }
};

class CGxColorCurveManager::CLogCV3Curve : public CChannelCurve<CLogCV3Curve> {
public:
    static constexpr char kName[] = "$$$/ColorCurves/AlexaLogCV3=Alexa LogC V3";
    static constexpr char kToLinear[] =
        "MAD r1, r0, 4.045477641454171211, -1.5596813134533168062;\n"
        GX_POWER_OF_10(r1)
        "MAD r2, r0, 1.035006400479580566, -0.04378604;\n"
        "SUB r3, r0, 0.1496582;\n"
        "CMP r0, r3, r2, r1;\n"
        "MAD r0, r0, 0.18, -0.00937677;\n";

    static float fToLinear(float code) {
        // At the cut the power and the line both give about 0.1111. Changing a constant in one of
        // them alone would open a step there.
        const float greys = code > 0.1496582f
            ? fPower10((code - 0.385537f) / 0.2471896f)
            : code / 0.9661776f - 0.04378604f;
        return greys * 0.18f - 0.00937677f;
    }
};

class CGxColorCurveManager::CSLogACurve : public CChannelCurve<CSLogACurve> {
public:
    static constexpr char kName[] = "$$$/ColorCurves/SLog=S-Log A";
    // The first line folds the video range and the logarithm's scale into one factor, 255 / 219 /
    // 0.432699 = 2.69098. The last offset is 0.037584 * 0.9 = 0.0338256.
    static constexpr char kToLinear[] =
        "MAD r0, r0, 2.6909781664478901417345, -1.663177776538872535656;\n"
        GX_POWER_OF_10(r0)
        "MAD r0, r0, 0.9, -0.0338256;\n";

    static float fToLinear(float code) {
        // Maps the 8-bit video range to 0 to 1: code 16 / 255 becomes 0 and 235 / 255 becomes 1.
        // Codes outside it go below 0 or above 1 and are not clamped.
        const float video = (255 * code - 16) / 219;
        return (fPower10((video - 0.646596f) / 0.432699f) - 0.037584f) * 0.9f;
    }
    static float fFromLinear(float light) {
        return ((std::log10(light / 0.9f + 0.037584f) * 0.432699f + 0.646596f) * 219 + 16) / 255;
    }
};

class CGxColorCurveManager::CCineonCurve : public CChannelCurve<CCineonCurve> {
public:
    static constexpr char kName[] = "$$$/ColorCurves/CineonREDLog=Cineon Log / REDlogfilm";
    static constexpr char kToLinear[] =
        "MAD r0, r0, 3.41, -2.2833333333333333333333;\n"
        GX_POWER_OF_10(r0)
        "MAD r0, r0, 1.0109156157307529, -0.0109156157307529;\n";

    float fToLinear(float code) const { return mLog.fToLinear(code); }
    float fFromLinear(float light) const { return mLog.fFromLinear(light); }

private:
    // Ten to the power of -1.9666667 is 0.0107978, so the stretch is 1 / (1 - 0.0107978) =
    // 1.0109156 and the pedestal 0.0109156. The last line of the program holds the same two
    // numbers.
    const CFilmLog mLog{685, 300, 0.0033333334f, -1.9666667f};
};

class CGxColorCurveManager::CREDlogCurve : public CChannelCurve<CREDlogCurve> {
public:
    static constexpr char kName[] = "$$$/ColorCurves/REDLog=REDlog";
    // As the white code is 1023, the exponent is (code - 1) * 1023 / 510, hence the ADD before the
    // MUL. The last line joins the stretch, the pedestal and the shift by 0.012185, all multiplied
    // by 2.201.
    static constexpr char kToLinear[] =
        "ADD r0, r0, -1;MUL r0, r0, 2.00588235294117647;\n"
        GX_POWER_OF_10(r0)
        "MAD r0, r0, 2.2229302449168148474494996957799, -0.04874942991681484744949969577998;\n";

    // Light may exceed 1 here: code 1 gives (1 - 0.012185) * 2.201 = 2.174.
    float fToLinear(float code) const { return (mLog.fToLinear(code) - 0.012185f) * 2.201f; }
    float fFromLinear(float light) const { return mLog.fFromLinear(light / 2.201f + 0.012185f); }

private:
    const CFilmLog mLog{1023, 509.99997f, 0.0019607844f, -2.0058825f};
};

class CGxColorCurveManager::CPanalogCurve : public CChannelCurve<CPanalogCurve> {
public:
    static constexpr char kName[] = "$$$/ColorCurves/SMPTE=SMPTE-274 SMPTE-292 Panalog";
    static constexpr char kToLinear[] =
        "MAD r0, r0, 3.41, -2.2668866666666666666666666666667;\n"
        GX_POWER_OF_10(r0)
        "MAD r0, r0, 1.00891872657381955847295456877764, -0.00891872657381955847295456877764;\n";

    float fToLinear(float code) const { return mLog.fToLinear(code); }
    float fFromLinear(float light) const { return mLog.fFromLinear(light); }

private:
    // 680.066 / 300 = 2.266887 is the offset in the program's first line; the black level yields
    // its last two constants.
    const CFilmLog mLog{680.066f, 300, 0.0033333334f, -2.0535533f};
};

class CGxColorCurveManager::CJPEGGammaCurve : public CChannelCurve<CJPEGGammaCurve> {
public:
    static constexpr char kName[] = "$$$/ColorCurves/JPEG=JPEG Gamma (2.2)";
    static constexpr char kToLinear[] = GX_RAISE_TO(2.2);
    static constexpr char kFromLinear[] = GX_RAISE_TO(0.4545454545454545);

    // Needs a code of zero or more, since `std::pow` of a negative base with a fractional exponent
    // is not a number.
    static float fToLinear(float code) { return std::pow(code, 2.2f); }
    static float fFromLinear(float light) { return std::pow(light, 0.45454547f); }
};
// clang-format on

CGxColorCurveManager::CGxColorCurveManager() {
    // The order fixes the index of each curve, from 0 for the linear one to 8 for the JPEG gamma.
    // Inserting one in between would shift what callers get for the later indices.
    mCurves.push_back(std::make_unique<CLinearCurve>());
    mCurves.push_back(std::make_unique<CArriscanCurve>());
    mCurves.push_back(std::make_unique<CLogCV2Curve>());
    mCurves.push_back(std::make_unique<CLogCV3Curve>());
    mCurves.push_back(std::make_unique<CSLogACurve>());
    mCurves.push_back(std::make_unique<CCineonCurve>());
    mCurves.push_back(std::make_unique<CREDlogCurve>());
    mCurves.push_back(std::make_unique<CPanalogCurve>());
    mCurves.push_back(std::make_unique<CJPEGGammaCurve>());
}

const CGxColorCurveManager* CGxColorCurveManager::poGetInstance() {
    // Initialized once, even if several threads arrive together, and never deleted, so the curves
    // handed out stay valid until the process ends.
    static const auto* const manager = new CGxColorCurveManager;
    return manager;
}

const CGxColorCurveManager::IColorCurve* CGxColorCurveManager::poGetCurve(uint32_t index) const {
    // An index beyond the end gives the last curve instead of failing: with a count of 9, index 20
    // becomes 8.
    return mCurves[std::min(index, nGetCount() - 1)].get();
}
