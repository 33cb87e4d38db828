/*
 * Keeps the variables of a look-up function and gives its curves their way into the buffer and the
 * hash. The names come from a comma-separated list, and their order fixes the positions by which
 * fGet reads them. SetChannels and bUpdateVariables have to run before a bake: until then all
 * channel codes are 0 and the numbers are DBL_MAX. A bake then starts with bBeginBake and writes
 * through Store.
 */
#include "shaders/lookups/LookupFunction.h"

#include "foundation/GxAscii.h"
#include "grading/GxMetaDataStorage.h"
#include "shaders/GxGradingCurves.h"
#include "shaders/GxWorkingColorSpace.h"
#include "shaders/ScriptVectors.h"

#include <algorithm>
#include <cmath>

using CFunction = CGxShaderLookupTable::CFunction;

CFunction::CFunction(const CGxString& sVariables) {
    CGxString rest = sVariables;
    for (CGxString name; rest.bExtractToken(",", name);) mVariables.push_back({.sName = name});
}

// The numbers are kept, but fToLinear of a copy uses gamma 2.4 until SetColorSpace gives it
// parameters.
CFunction::CFunction(const CFunction& other)
    : mHighestLine(other.mHighestLine), mVariables(other.mVariables), mCodes(other.mCodes) {
    for (SVariable& variable : mVariables) variable.sText.Clear();
}

void CFunction::SetChannels(const CGxString& sSwizzle, unsigned nChannels) {
    ParseSwizzle(sSwizzle, nChannels, mCodes.data(), mHighestLine);
}

bool CFunction::bUpdateVariables(const Tinctora::CGxMetaDataStorage& storage, const CGxScriptParser& parser) {
    bool changed = false;
    for (SVariable& variable : mVariables) {
        for (int component = 0; component < 4; ++component) {
            const double value = fGxGetComponent(parser, variable.sName, component);
            // The old number stays when the difference is within the tolerance, so a slow drift
            // adds up until it counts as a change.
            if (std::abs(value - variable.afValue[component]) <= kTolerance) continue;
            variable.afValue[component] = value;
            changed = true;
        }
        const CGxValue* stored = storage.poGetValue(variable.sName);
        // A name that the storage lacks keeps its last text and reports no change.
        if (!stored || bGxEqualNoCase(stored->sGetString(), variable.sText)) continue;
        variable.sText = stored->sGetString();
        changed = true;
    }
    return changed;
}

void CFunction::SetColorSpace(const std::shared_ptr<ZV::ColorConvertParams>& params,
                              const zelmediatypes::color::ColorManagementSettings& settings) {
    mParams = params;
    mSettings = settings;
}

bool CFunction::bIsLinearMode() const { return !mVariables.empty() && std::abs(fGet(0)) > 1e-6; }

double CFunction::fToLinear(double signal) const {
    return mParams ? fGxSignalToLinear(mParams, signal) : fGxGamma24ToLinear(signal);
}

double CFunction::fGetGain(double light, double changed) const {
    constexpr double kLeastDivisor = 1.0 / 256; // five and a half stops below mid grey
    const bool passesZero = mParams && mParams->mWorkingColorSpace == ZV::ColorConvertParams::kACEScct;
    // Both formulas agree at light = 1/256, so the curve has no jump there. For light 0.001
    // changed to 0.002 this gives 1 + 0.001 * 256 = 1.256, where the quotient would be 2.
    if (passesZero && light < kLeastDivisor) return 1 + (changed - light) / kLeastDivisor;
    return light > 0 ? changed / light : 1;
}

void CFunction::Store(float* pBuffer, int channel, uint32_t entry, double value) const {
    // The clamp comes before the conversion, because a double beyond the range of float has no
    // defined result; it would let not-a-number through, hence the test.
    pBuffer[mCodes[channel] + 4 * entry] = std::isnan(value) ? 0 : float(std::clamp<double>(value, -FLT_MAX, FLT_MAX));
}

void CFunction::FillAlphaBeside(float* pBuffer, int channel, float value) const {
    // The integer division drops the position within the line, which leaves the line's start; its
    // fourth float is the first alpha.
    float* const alpha = pBuffer + mCodes[channel] / kFloatsPerLine * kFloatsPerLine + 3;
    for (uint32_t entry = 0; entry < kWidth; ++entry) alpha[4 * entry] = value;
}

void CFunction::FeedName(Hash* pHash, std::string_view name) {
    if (pHash) UpdateHashState(*pHash, name.data(), name.size());
    FeedNumber(pHash, '\0');
}

bool CFunction::bBeginBake(Hash* pHash, std::string_view name, size_t nVariables) const {
    // Comes before any fGet, which does not check its index.
    if (mVariables.size() < nVariables) return false;
    FeedName(pHash, name);
    for (size_t variable = 0; variable < nVariables; ++variable) FeedNumber(pHash, fGet(variable));
    return true;
}
