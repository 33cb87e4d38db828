/*
 * Holds a colour transformation as curves, a 3D LUT or a script, and runs colours through it.
 * Loading tries a LUT first, then a script, then the texts that describe curves, and takes the
 * first that fits; a 1D LUT is turned into curves. Loading starts by clearing all three forms, so
 * that nothing of an earlier transformation shows through. With no form set, Sample and Apply give
 * the input back.
 */
#include "grading/GxColorTransformation.h"

#include "foundation/GxSaturate.h"
#include "grading/Gx3DLUT.h"
#include "grading/GxLUTForms.h"
#include "grading/GxTextScanner.h"
#include "services/GxError.h"
#include "services/GxFileOperations.h"
#include "services/GxGlobalSettings.h"
#include "services/GxLocalizationDictionary.h"
#include "services/GxPaths.h"
#include "services/GxScriptParser.h"

#include <algorithm>
#include <cmath>

using namespace Tinctora;

namespace {

constexpr char kNotFound[] =
    "$$$/Errors/LookUpTableCouldNotBeLoadedFileNotFound=Lookup table \"%s\" could not be loaded: file not found.";
constexpr char kOutOfMemory[] =
    "$$$/Errors/LookUpTableCouldNotBeLoadedOutOfMemory=Lookup table \"%s\" could not be loaded: out of memory.";
constexpr char kUnknownFormat[] =
    "$$$/Errors/LookUpTableCouldNotBeLoadedUnknownFormat=Lookup table \"%s\" could not be loaded: unknown format.";

CGxString sResolve(const CGxString& path) {
    // A missing file with an absolute path is not searched for: its path comes back as it is, and
    // reading it fails later.
    if (bGxFileExists(path, /*bScan=*/true) || bGxIsAbsolutePath(path)) return path;
    return CGxGlobalSettings::poGetInstance()->sFindLUT(path, "");
}

/// From log codes to eight bits of light: a power curve up to the soft clip, and a shoulder from there.
void SetCineonKeys(CGxAnimation& curve, const CGxColorTransformation::SCineon& cineon) {
    constexpr int kLastCode = 1023, kWhite = 255;
    constexpr double kCodesPerDecade = 300;
    const int white = int(cineon.nReferenceWhite), softClip = int(cineon.nSoftClip), knee = white - softClip;
    // A caller must keep fGammaLog from zero and black apart from white, or this and the gain
    // below divide by zero.
    const double gamma = cineon.fGammaDisplay / cineon.fGammaLog;
    // Relative to white, which gives 1. With a gamma of 1, a code 300 below white gives 0.1.
    const auto light = [&](int code) { return std::pow(10.0, (code - white) * gamma / kCodesPerDecade); };
    const double gain = kWhite / (1 - light(int(cineon.nReferenceBlack)));
    // Stretches the light so that the reference black falls on 0 and the reference white on 255.
    const auto level = [&](int code) { return light(code) * gain - (gain - kWhite); };
    const auto setKey = [&](int code, double value) {
        curve.nSetKey(std::clamp(nGxSaturateToInt(value), 0, kWhite) / double(kWhite), code / double(kLastCode));
    };

    for (int code = 0; code <= knee; ++code) setKey(code, level(code));
    const double power = softClip / 100.0;
    // Makes the shoulder start at the knee's level and reach 255 at 5 * softClip codes behind it:
    // with a soft clip of 20, 100 codes. With 0, the knee is white itself, the gain is 0 and the
    // rest stays at 255.
    const double shoulderGain = (kWhite - level(knee)) / std::pow(5.0 * softClip, power);
    for (int code = knee + 1; code <= kLastCode; ++code)
        setKey(code, std::pow(code - knee, power) * shoulderGain + level(knee));
}

} // namespace

CGxColorTransformation::CGxColorTransformation() = default;
CGxColorTransformation::~CGxColorTransformation() = default;

void CGxColorTransformation::Clear() {
    mCurves.clear();
    mLUT.reset();
    mScript.reset();
}

bool CGxColorTransformation::bLoad(std::string_view source, std::unique_ptr<CGxError>& error, bool tryLUT,
                                   bool fromMemory) {
    const CGxString path = fromMemory ? CGxString() : sResolve(CGxString(source));
    // Leaves no form set after a failure. From memory the path is empty, and so is the name in the
    // message.
    const auto fail = [&](const char* key) {
        Clear();
        CGxString message = sGxLocalize(key);
        message.bReplaceFirst("%s", path);
        error = std::make_unique<CGxError>(message, CGxError::kError);
        return false;
    };
    Clear();
    if (tryLUT) {
        auto lut = std::make_unique<CGx3DLUT>();
        if (fromMemory ? lut->bLoadFromMemory(source.data(), source.size(), false, CGx3DLUT::kAnyKind, false)
                       : lut->bLoadFile(path, false, CGx3DLUT::kAnyKind, false))
            return bAdoptLUT(std::move(lut)) || fail(kOutOfMemory);
    }

    CGxString content;
    if (!fromMemory && !content.bReadFile(path, /*bBinary=*/false)) return fail(kNotFound);
    // Text from memory ends at its first zero, or at the end of the source when it has none.
    const std::string_view text =
        GxWithoutByteOrderMark(fromMemory ? source.substr(0, source.find('\0')) : content.View());
    if (bParseScript(text)) return true;
    // The parsers of curves set keys in curves that must exist already, while a script needs none.
    if (!bCreateCurves()) return fail(kOutOfMemory);
    return bParseCurveForms(text) || fail(kUnknownFormat);
}

bool CGxColorTransformation::bAdoptLUT(std::unique_ptr<CGx3DLUT> lut) {
    if (lut->bIs3D()) {
        mLUT = std::move(lut);
        return true;
    }
    if (!bCreateCurves()) return false;
    for (size_t c = 0; c < kColors; ++c) {
        // Spreads the entries evenly over the domain of the channel: three entries from 0 to 1
        // become keys at 0, 0.5 and 1.
        const double first = lut->GetDomainMin()[c], range = lut->GetDomainMax()[c] - first;
        for (uint32_t i = 0; i < lut->nGetSize(); ++i)
            mCurves[c].nSetKey(lut->pfGetTable()[4 * i + c], first + i * range / (lut->nGetSize() - 1));
    }
    SetIdentityKeys(kAlpha);
    return true;
}

// Writes kColors floats for each of `count` inputs from 0 to 1, without alpha. A count of 1
// samples the input 0. A 3D LUT is not consulted, as it has no curve for a single channel.
bool CGxColorTransformation::Sample(float* out, uint32_t count) {
    // One counter goes to all the runs, rather than a new one to each.
    uint32_t steps = CGxScriptParser::kMaxSteps;
    char error[CGxScriptParser::kErrorSize];
    for (uint32_t i = 0; i < count; ++i) {
        const double input = double(i) / std::max(count - 1, 1u);
        if (mScript) {
            mScript->SetVariable(kInputName, input);
            // Another error does not end the sampling: the outputs are read all the same.
            if (!mScript->bRun(error, &steps) && std::string_view(error) == CGxScriptParser::kRunsTooLong) return false;
        }
        for (size_t c = 0; c < kColors; ++c) *out++ = float(fGetOutput(c, input));
    }
    return true;
}

// A LUT takes whole pixels. A script runs once a channel, with that channel as its input, and just
// the output of the same channel is read. When a run fails, the values from there on stay as they
// were.
void CGxColorTransformation::Apply(float* pixels, size_t count) {
    if (mLUT) return mLUT->Apply(pixels, count);
    for (float* pixel = pixels; pixel < pixels + kChannels * count; pixel += kChannels) {
        for (size_t c = 0; c < kChannels; ++c) {
            if (mScript) {
                mScript->SetVariable(kInputName, pixel[c]);
                if (!mScript->bRun()) return;
            }
            pixel[c] = float(fGetOutput(c, pixel[c]));
        }
    }
}

double CGxColorTransformation::fGetOutput(size_t channel, double input) const {
    if (mScript) return mScript->fGetVariable(kOutputNames[channel], input);
    return mCurves.empty() ? input : mCurves[channel].fEvaluate(input);
}

// Replaces the curves with empty ones, one a channel. Lack of memory becomes false, so that bLoad
// can report it.
bool CGxColorTransformation::bCreateCurves() try {
    mCurves.assign(kChannels, CGxAnimation(CGxAnimation::kFiniteDiff, CGxAnimation::kSlope));
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

// The curves themselves stay, as the next parser indexes them.
void CGxColorTransformation::ClearCurveKeys() {
    for (CGxAnimation& curve : mCurves) curve.RemoveAllKeys();
}

void CGxColorTransformation::SetIdentityKeys(size_t channel) {
    mCurves[channel].nSetKey(0, 0);
    mCurves[channel].nSetKey(1, 1);
}

bool CGxColorTransformation::SetIdentity() {
    Clear();
    if (!bCreateCurves()) return false;
    for (size_t c = 0; c < kChannels; ++c) SetIdentityKeys(c);
    return true;
}

void CGxColorTransformation::SetCineonCurves(const SCineon& cineon) { BuildCineonCurves({cineon, cineon, cineon}); }

void CGxColorTransformation::BuildCineonCurves(const std::array<SCineon, 3>& channels) {
    Clear();
    if (!bCreateCurves()) return;
    for (size_t c = 0; c < kColors; ++c) SetCineonKeys(mCurves[c], channels[c]);
    SetIdentityKeys(kAlpha);
}

// Divides the values of all curves by one common white, which keeps the balance between channels.
// Must run before alpha gets its identity keys, as those would be divided too. With `scaleTimes`,
// the last time becomes 1: keys at 0 to 255 move to 0 to 1.
void CGxColorTransformation::NormaliseCurves(bool scaleTimes) {
    double largestValue = 0, largestTime = 0;
    for (const CGxAnimation& curve : mCurves) {
        for (const CGxAnimation::SKey& key : curve.GetKeys()) {
            largestValue = std::max(largestValue, key.fValue);
            largestTime = std::max(largestTime, key.fTime);
        }
    }
    // The tolerance keeps a value a hair above a whole number from being rounded up to the next
    // one.
    const auto white = double(GxLUTForms::nWhiteThatHolds(uint64_t(std::ceil(largestValue - kGxKeyTolerance))));
    for (CGxAnimation& curve : mCurves) {
        if (scaleTimes && largestTime > 0) curve.ScaleTimes(0, 1 / largestTime);
        for (uint32_t i = 0; i < curve.nGetKeyCount(); ++i) curve.SetKeyValue(i, curve.GetKeys()[i].fValue / white);
    }
}
