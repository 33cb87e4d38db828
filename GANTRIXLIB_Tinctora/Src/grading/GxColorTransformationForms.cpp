// The texts that hold a script or curves.

#include "grading/GxColorTransformation.h"

#include "foundation/GxAscii.h"
#include "grading/GxTextScanner.h"
#include "services/GxScriptParser.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using namespace Tinctora;

namespace {

// Bounds the entries of a "LUT:" text too, at 1024 a channel.
constexpr uint32_t kLastLogCode = 1023;
constexpr uint32_t kLargestValue = 65535;

/// Takes what stands before the first `separator`, trimmed, and the separator. False when there is none.
bool bTakeUpTo(std::string_view& text, char separator, CGxString& field) {
    // Without a separator, neither `text` nor `field` is changed.
    const size_t end = text.find(separator);
    if (end == text.npos) return false;
    field.Set(GxTrimmed(text.substr(0, end)));
    text.remove_prefix(end + 1);
    return true;
}

// Fails on a missing token, one that is no number, or one out of range. `value` may be used after
// true alone.
bool bTakeValue(CGxString& line, std::string_view separators, uint32_t& value, uint32_t least, uint32_t most) {
    CGxString token;
    return line.bExtractToken(separators, token) && token.bGetUInt(value, least, most);
}

bool bTakeLineOfData(std::string_view& text, CGxString& data) {
    for (std::string_view line; bGxTakeLine(text, line);) {
        if (line.starts_with('#')) continue;
        data.Set(line);
        return true;
    }
    return false;
}

struct SCurveKind {
    std::string_view name;
    CGxAnimation::EInterpolation interpolation;
    bool hasVariant; ///< with a "V" behind its name and one more argument in front
};
constexpr SCurveKind kCurveKinds[] = {
    {"CSpline", CGxAnimation::kFiniteDiff, true},   {"NSpline", CGxAnimation::kFiniteDiff, true},
    {"JSpline", CGxAnimation::kNonOvershoot, true}, {"Hermite", CGxAnimation::kHermite, true},
    {"Linear", CGxAnimation::kLinear, true},        {"Step", CGxAnimation::kStep, false},
};

// "JSplineV" is looked up as "JSpline" with isVariant set, and "StepV" finds nothing, as Step has
// no variant. Case does not matter.
const SCurveKind* pFindCurveKind(const CGxString& name, bool& isVariant) {
    isVariant = name.bEndsWith("V", /*bCaseSensitive=*/false);
    const std::string_view base = name.View().substr(0, name.nGetLength() - isVariant);
    for (const SCurveKind& kind : kCurveKinds)
        if (bGxEqualNoCase(base, kind.name) && (kind.hasVariant || !isVariant)) return &kind;
    return nullptr;
}

/// 100 is vertical.
double fSlopeOf(double angle) { return std::tan(std::clamp(angle, -100.0, 100.0) * 0.005 * std::numbers::pi); }

/// "value@time", or in a Hermite curve "(value,in,out)@time". It leaves the comma or bracket behind it.
bool bTakeKey(std::string_view& text, CGxAnimation& curve) {
    // The curve must have its interpolation before its first key is read, as that decides the form
    // of the key.
    const bool hasSlopes = curve.nGetInterpolation() == CGxAnimation::kHermite;
    CGxString field;
    if (!bTakeUpTo(text, '@', field)) return false;
    // Searched behind the "@", so the commas and brackets of a Hermite group cannot end the time.
    const size_t end = text.find_first_of(",)");
    double values[3], time;
    if (end == text.npos || !CGxString(GxTrimmed(text.substr(0, end))).bGetDouble(time)) return false;
    text.remove_prefix(end);
    if (!hasSlopes) return field.bGetDouble(values[0]) && curve.nSetKey(values[0], time) >= 0;

    if (!field.bCutPrefix("(") || !field.bEndsWith(")")) return false;
    // "(0.5,10,-10)" becomes "0.5,10,-10,": with a comma behind each value, the loop takes all
    // three alike.
    field.CutRight(1);
    field += ',';
    std::string_view group = field;
    for (double& value : values)
        if (CGxString number; !bTakeUpTo(group, ',', number) || !number.bGetDouble(value)) return false;
    // Something left in the group means a fourth value, which rejects the key.
    const int index = group.empty() ? curve.nSetKey(values[0], time) : -1;
    if (index >= 0) curve.SetKeyTangents(index, fSlopeOf(values[1]), fSlopeOf(values[2]));
    return index >= 0;
}

} // namespace

// Expects the curves to exist without keys. A parser may fail after it has set some keys, so they
// are removed before the next one tries. Columns come last, being the one form without a keyword.
// After false, the curves are left empty.
bool CGxColorTransformation::bParseCurveForms(std::string_view text) {
    for (const auto parse : {&CGxColorTransformation::bParseCineon, &CGxColorTransformation::bParseLUTText,
                             &CGxColorTransformation::bParseLookup, &CGxColorTransformation::bParseColumns}) {
        if ((this->*parse)(text)) return true;
        ClearCurveKeys();
    }
    return false;
}

// <GANTRIXScript> red = in * 2; </GANTRIXScript>
bool CGxColorTransformation::bParseScript(std::string_view text) {
    // What stands up to the first ">" is dropped unread, so the name of the opening tag does not
    // matter.
    const size_t start = text.find('>');
    if (start == text.npos) return false;
    text.remove_prefix(start + 1);
    // The last "<" may also be a comparison in a script without a closing tag, so the text is cut
    // there just when one of the two spellings follows. After a cut the text ends at `last`, and
    // the second spelling is not looked for.
    const size_t last = text.rfind('<');
    for (const std::string_view endTag : {"</GANTRIXcript", "</GANTRIXScript"})
        if (last < text.size() && bGxEqualNoCase(text.substr(last, endTag.size()), endTag)) text = text.substr(0, last);
    text = GxTrimmed(text);
    if (text.empty()) return false;

    // Kept apart until it has compiled and sets a colour, so a rejected text leaves no script
    // behind. The variables are declared before the text that uses them is compiled.
    auto script = std::make_unique<CGxScriptParser>();
    script->bDeclareVariable(kInputName);
    for (const std::string_view name : kOutputNames) script->bDeclareVariable(name);
    const auto sets = [&](std::string_view name) { return script->bIsVariableAssigned(name); };
    // Many a text with a ">" compiles, but says nothing of colours.
    if (!script->bCompile(text) || std::none_of(kOutputNames, kOutputNames + kColors, sets)) return false;
    mScript = std::move(script);
    return true;
}

// ReferenceWhite = 685
bool CGxColorTransformation::bParseCineon(std::string_view text) {
    // Keys that the text leaves out keep the defaults of SCineon.
    SCineon cineon;
    bool isBypassed = false, hasKey = false;
    // False for an unknown key as well as for a bad value. Either one rejects the whole text,
    // which then goes on to the next form.
    const auto readValue = [&](std::string_view key, const CGxString& value) {
        if (bGxEqualNoCase(key, "GammaDisplay")) return value.bGetDouble(cineon.fGammaDisplay, 0);
        if (bGxEqualNoCase(key, "GammaLog")) return value.bGetDouble(cineon.fGammaLog, 0);
        if (bGxEqualNoCase(key, "ReferenceBlack")) return value.bGetUInt(cineon.nReferenceBlack, 0, kLastLogCode);
        if (bGxEqualNoCase(key, "ReferenceWhite")) return value.bGetUInt(cineon.nReferenceWhite, 0, kLastLogCode);
        if (bGxEqualNoCase(key, "SoftClip")) return value.bGetUInt(cineon.nSoftClip, 0, kLastLogCode);
        return bGxEqualNoCase(key, "BypassLUT") && value.bGetBool(isBypassed);
    };
    for (std::string_view line; bGxTakeLine(text, line);) {
        CGxString key, value(line);
        value.bExtractToken(" \t=", key);
        // A line without a value is passed over, and does not count as a key.
        if (value.bIsEmpty()) continue;
        if (!readValue(key, value)) return false;
        hasKey = true;
    }
    // Comes before the checks, so a bypass holds whatever the other values are.
    if (isBypassed) return SetIdentity();
    // Without a key, an empty text would pass as the default curve. A zero gamma, or black equal
    // to white, would lead to a division by zero when the curve is built.
    if (!hasKey || cineon.fGammaDisplay == 0 || cineon.fGammaLog == 0 ||
        cineon.nReferenceBlack == cineon.nReferenceWhite)
        return false;
    SetCineonCurves(cineon);
    return true;
}

// "LUT: 3 256", then one value a line, channel after channel, for inputs from 0 to 1.
bool CGxColorTransformation::bParseLUTText(std::string_view text) {
    constexpr std::string_view kSeparators = " \t:";
    CGxString line, word;
    uint32_t channels, entries, value;
    if (!bTakeLineOfData(text, line) || !line.bExtractToken(kSeparators, word) || !bGxEqualNoCase(word, "LUT") ||
        !bTakeValue(line, kSeparators, channels, 1, kColors) ||
        !bTakeValue(line, kSeparators, entries, 1, kLastLogCode + 1))
        return false;

    for (size_t c = 0; c < channels; ++c) {
        for (uint32_t i = 0; i < entries; ++i) {
            if (!bTakeLineOfData(text, line) || !bTakeValue(line, "# \t", value, 0, kLargestValue)) return false;
            // Of 256 entries, number 51 goes to 51 / 255 = 0.2. The lower bound of 1 puts a single
            // entry at 0 instead of dividing by zero.
            mCurves[c].nSetKey(value, i / std::max(entries - 1.0, 1.0));
        }
    }
    // Colours that the text lacks repeat its last channel: one channel serves all three, and of
    // two the second serves blue too.
    for (size_t c = channels; c < kColors; ++c) mCurves[c] = mCurves[channels - 1];
    NormaliseCurves(/*scaleTimes=*/false);
    SetIdentityKeys(kAlpha);
    return true;
}

// Lookup(input, Linear(0, 0@0, 1@1), and three more curves)
bool CGxColorTransformation::bParseLookup(std::string_view text) {
    constexpr std::string_view kKeyword = "Lookup";
    // Found anywhere in the text, in this very case; what stands before it is ignored.
    const size_t start = text.find(kKeyword);
    if (start == text.npos) return false;
    text = GxTrimmed(text.substr(start + kKeyword.size()));
    if (!text.starts_with('(')) return false;

    // Filled apart and moved in when all four have been read, so a failure halfway does not touch
    // mCurves.
    std::vector<CGxAnimation> curves(kChannels);
    CGxString skipped;
    // The first comma skipped is the one behind the input, the others are those between curves.
    // Text behind the fourth curve is not looked at.
    for (CGxAnimation& curve : curves)
        if (!bTakeUpTo(text, ',', skipped) || !bParseCurve(text, curve)) return false;
    mCurves = std::move(curves);
    return true;
}

// Reads "Linear(0, 0@0, 1@1)" as the kind, the cycle 0 and two keys, and leaves `text` behind the
// closing bracket. A variant has one more argument before the cycle, which is skipped.
bool CGxColorTransformation::bParseCurve(std::string_view& text, CGxAnimation& curve) {
    CGxString field;
    bool isVariant;
    uint32_t cycle;
    // isVariant is not set when there is no bracket, so `kind` must be tested before it.
    const SCurveKind* const kind = bTakeUpTo(text, '(', field) ? pFindCurveKind(field, isVariant) : nullptr;
    if (!kind || (isVariant && !bTakeUpTo(text, ',', field)) || !bTakeUpTo(text, ',', field) ||
        !field.bGetUInt(cycle, CGxAnimation::kValue, CGxAnimation::kOffset))
        return false;

    curve = CGxAnimation(kind->interpolation, cycle);
    // After each key the text starts with a comma or a bracket, so there is a character to remove.
    // The bracket ends the curve, which thus has at least one key.
    for (bool isLast = false; !isLast; text.remove_prefix(1)) {
        if (!bTakeKey(text, curve)) return false;
        isLast = text.starts_with(')');
    }
    return true;
}

// Red, green and blue on each line.
bool CGxColorTransformation::bParseColumns(std::string_view text) {
    uint32_t lines = 0;
    for (std::string_view line; bGxTakeLine(text, line); ++lines) {
        CGxString values(line);
        for (size_t c = 0; c < kColors; ++c) {
            uint32_t value;
            // The number of the line serves as the time; NormaliseCurves brings it to the range 0
            // to 1 at the end.
            if (!bTakeValue(values, " \t", value, 0, kLargestValue) || mCurves[c].nSetKey(value, lines) < 0)
                return false;
        }
        // A fourth column, or any other text behind blue, rejects the form.
        if (!values.bIsEmpty()) return false;
    }
    // A single line would give a largest time of 0, which cannot be scaled to 1.
    if (lines < 2) return false;
    NormaliseCurves(/*scaleTimes=*/true);
    SetIdentityKeys(kAlpha);
    return true;
}
