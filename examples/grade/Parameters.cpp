/*
 * Gives the engine's numbered parameters names such as basic.Exposure and sets them from
 * NAME=VALUE text. A name is looked up by building the name of one index after another, and the
 * parameter's kind then picks the parser for the value. The parsers answer false for text that
 * they cannot use, which SetParameter turns into an error that says what the value must look like.
 * Files go through SetFile, which throws by itself.
 */
#include "Parameters.h"

#include "Failure.h"
#include "masks/GxAnimation.h"
#include "services/GxGlobalSettings.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

using Tinctora::CGrading;
using namespace Tinctora::GxParameter;

namespace {

constexpr char kHDR[] = "HDR";

// Rows must stay in rising order of first: a section runs from its first index up to that of the
// next row.
constexpr struct {
    const char* name;
    uint32_t first;
} kSections[] = {{"basic", kBasicVisible},         {"look", kLookVisible},         {"curves", kCurvesVisible},
                 {"tone", kToneCurvesVisible},     {"hsl", kHueSatEnabled},        {"wheels", kWheelsVisible},
                 {"secondary", kSecondaryVisible}, {"vignette", kVignetteVisible}, {"output", kDesaturation}};
// Exclusive: indices from this one on get no name here, and FindParameter answers it for "not
// found".
constexpr uint32_t kSettable = kHasExtraLayers;

CGxString NameOf(uint32_t index) {
    // Searching from the back finds the last section that starts at or before the index. If two
    // sections began at 10 and 20, index 15 would belong to the first. No index may lie below the
    // first row, since the search counts on a match.
    const auto section =
        std::find_if(std::rbegin(kSections), std::rend(kSections), [&](const auto& row) { return row.first <= index; });
    CGxString name = CGrading::sGetParameterName(index);
    name.Trim("_");
    return CGxString(section->name) + "." + name;
}

struct Limits {
    explicit Limits(uint32_t index) { CGrading::GetParameterLimits(index, &least, &low, &initial, &high, &most); }
    // Equal bounds mean that the parameter has no limits.
    bool Exist() const { return least < most; }

    double least, low, initial, high, most;
};

/// What a value must look like.
CGxString Describe(uint32_t index) {
    // Serves both the list of parameters and the error messages, so a new kind needs a case here
    // and in SetValue. The default covers the remaining curves, as it does there.
    switch (CGrading::nGetParameterKind(index)) {
    case kSwitch:
        return "a switch: 0 or 1";
    case kWheel:
        return "a wheel: r,g,b around 0";
    case kTintGains:
        return "a tint: r,g,b around 1";
    case kHLS:
        return "a colour: hue,lightness,saturation from 0 to 1";
    case kToneCurve:
        return "a curve of two points or more: out@in;out@in;...";
    case kHueSat:
    case kHueHue:
    case kHueLum:
        return "a curve of three points or more: change@hue;change@hue;change@hue;...";
    case kText:
        return "a file";
    case kNumber:
        break;
    default:
        return "a curve: change@in;change@in;...";
    }
    CGxString text = "a number";
    if (const Limits limits(index); limits.Exist())
        text.Format("a number from %g to %g (usually %g to %g, default %g)", limits.least, limits.most, limits.low,
                    limits.high, limits.initial);
    return text;
}

bool SetSwitch(CGrading& document, uint32_t index, const CGxString& text) {
    bool on = false;
    if (!text.bGetBool(on)) return false;
    document.SetBoolParameter(index, on);
    return true;
}

bool SetNumber(CGrading& document, uint32_t index, const CGxString& text) {
    const Limits limits(index);
    double number = 0;
    // Limits go to the parser only where they exist; otherwise the number alone has to be
    // readable.
    if (!(limits.Exist() ? text.bGetDouble(number, limits.least, limits.most) : text.bGetDouble(number))) return false;
    document.SetParameter(index, number);
    return true;
}

bool SetVector(CGrading& document, uint32_t index, const CGxString& text) {
    double numbers[3];
    if (!text.bGetDoubleTriple(numbers)) return false;
    document.SetVectorParameter(index, numbers[0], numbers[1], numbers[2]);
    return true;
}

bool IsHueCurve(EKind kind) { return kind == kHueSat || kind == kHueHue || kind == kHueLum; }

/// Of fewer points the engine makes a curve that changes nothing.
uint32_t LeastPoints(EKind kind) { return IsHueCurve(kind) ? 3 : kind == kToneCurve ? 2 : 1; }

/// Hue 1 is hue 0, and the engine knows of a curve only what its points say.
void ContinueRoundTheCircle(CGxAnimation& curve) {
    // A copy, because the loop below adds keys to the curve while it walks through these. SetCurve
    // has made sure that there are at least three, so front and back exist.
    const std::vector<CGxAnimation::SKey> turn(curve.GetKeys().begin(), curve.GetKeys().end());
    if (turn.front().fTime < 0 || turn.back().fTime > 1) return; // the user has done it
    // Repeats the points one turn to the left and to the right. Points at 0.1, 0.5 and 0.9 gain
    // copies at -0.9, -0.5, -0.1, 1.1, 1.5 and 1.9. With points at both 0 and 1, each falls on the
    // other when shifted, and the user's own value is kept.
    for (const double next : {-1, 1})
        for (const CGxAnimation::SKey& key : turn)
            if (!curve.pGetKeyAt(key.fTime + next)) curve.nSetKey(key.fValue, key.fTime + next);
}

bool SetCurve(CGrading& document, uint32_t index, CGxString text) {
    const EKind kind = CGrading::nGetParameterKind(index);
    CGxAnimation curve;
    document.nGetCurveParameter(index, curve); // for its kind of interpolation
    // Separators at the ends must go, as the count of keys is checked against that of separators.
    // "0@0;1@1;" becomes "0@0;1@1", with one separator and two keys. "0@0;x;1@1" has two
    // separators but only two readable keys, so it is refused.
    text.Trim(";");
    // The parser passes over keys that it cannot read.
    if (!curve.bParse(text) || curve.nGetKeyCount() != text.nCount(';') + 1) return false;
    // Counts the user's own points, so it has to come before the copies round the circle are
    // added.
    if (curve.nGetKeyCount() < LeastPoints(kind)) return false;
    if (IsHueCurve(kind)) ContinueRoundTheCircle(curve);
    document.SetCurveParameter(index, curve);
    return true;
}

bool SetValue(CGrading& document, uint32_t index, const CGxString& text) {
    switch (CGrading::nGetParameterKind(index)) {
    case kSwitch:
        return SetSwitch(document, index, text);
    case kNumber:
        return SetNumber(document, index, text);
    case kWheel:
    case kTintGains:
    case kHLS:
        return SetVector(document, index, text);
    case kText:
        // Throws on failure, so its own message reaches the user instead of the general one about
        // the value's form.
        SetFile(document, index, text.pcGetText());
        return true;
    default:
        return SetCurve(document, index, text);
    }
}

bool IsCalled(const std::string& name, const CGxString& other) {
    return other.nCompare(name, CGxString::kCompareNoCase) == 0;
}

/// `kSettable` where no parameter has that name.
uint32_t FindParameter(const std::string& name) {
    // HDR is never found here, because NameOf puts a section and a dot before each name.
    // SetParameter has to test for it first.
    uint32_t index = 0;
    while (index < kSettable && !IsCalled(name, NameOf(index))) ++index;
    return index;
}

} // namespace

CGxString ToEnginePath(const std::string& path) {
    // An empty path means "no file" and must stay empty rather than become the current folder.
    // weakly_canonical also accepts a path whose last parts do not exist.
    return FromSystemPath(path.empty() ? path
                                       : std::filesystem::weakly_canonical(std::filesystem::absolute(path)).string());
}

void PrintParameters() {
    const auto print = [](const CGxString& name, uint32_t index) {
        std::printf("%-24s %s\n", name.pcGetText(), Describe(index).pcGetText());
    };
    // HDR has no index of its own, so it borrows the description of a switch.
    print(kHDR, kBasicVisible);
    for (uint32_t index = 0; index < kSettable; ++index) print(NameOf(index), index);
}

void SetFile(CGrading& document, uint32_t parameter, const std::string& path) {
    // A file that exists is stored by its full path, so the document does not depend on the
    // current folder. Anything else stays as typed, to be looked up as a name.
    const CGxString file = std::filesystem::exists(path) ? ToEnginePath(path) : FromSystemPath(path);
    // What is no path may be the name of a file in a LUT folder.
    const CGxString found = Tinctora::CGxGlobalSettings::poGetInstance()->sFindLUT(file, "");
    // Of a file that is gone, the document would keep what it holds.
    const bool isGone = !path.empty() && !std::filesystem::exists(ToSystemPath(found));
    // Read before the parameter is set, since it asks whether the document already held this very
    // file. A missing file is refused at once if so, or if its path starts with a slash. Other
    // names are left to bSetStringParameter to accept or refuse.
    const bool isPresent = file == document.sGetStringParameter(parameter);
    Require(!(isGone && (isPresent || path.starts_with('/'))) &&
                document.bSetStringParameter(parameter, file, /*exactPaths=*/true),
            "cannot read " + path);
    // One that came from a look has no path that could be emptied.
    if (parameter == kPreset && path.empty()) document.SetPreset(nullptr, "");
}

void SetParameter(CGrading& document, const std::string& assignment) {
    // Only the first equals sign divides, so a value may contain more: NAME=a=b.cube gives the
    // file a=b.cube.
    const size_t equals = assignment.find('=');
    Require(equals != std::string::npos, "--set takes NAME=VALUE, not " + assignment);
    const std::string name = assignment.substr(0, equals);
    const CGxString value(assignment.substr(equals + 1));

    if (IsCalled(name, kHDR)) {
        bool hdr = false;
        Require(value.bGetBool(hdr), name + " takes " + Describe(kBasicVisible).pcGetText());
        return document.SetHDR(hdr);
    }
    const uint32_t index = FindParameter(name);
    Require(index < kSettable, "there is no parameter " + name + "; --parameters lists them");
    Require(SetValue(document, index, value), name + " takes " + Describe(index).pcGetText());
}

std::string FindFileOf(const std::string& assignment) {
    // A missing equals sign is not refused here. As npos + 1 is 0, the whole text comes back for a
    // parameter that takes a file, and SetParameter throws later.
    const size_t equals = assignment.find('=');
    const uint32_t index = FindParameter(assignment.substr(0, equals));
    const bool takesFile = index < kSettable && CGrading::nGetParameterKind(index) == kText;
    return takesFile ? assignment.substr(equals + 1) : std::string();
}
