/*
 * Writes curves as text and reads them back. The form is
 * "interpolation,extrapolation:values@time;values@time", where a key holds one value per curve,
 * separated by commas, as in "linear,value:1,2@0;3,4@10" for two curves of two keys. bParseText
 * reads the header first, lets ReadKey append the keys in the order of the text, and has SortKeys
 * restore the order by time that searching needs. Curves written together share the times of the
 * first.
 */
#include "masks/GxAnimation.h"

#include "foundation/GxAscii.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace {

// The index of a name is the mode's number, for reading and writing alike, so the order has to
// follow the enumerators.
constexpr std::string_view kInterpolationNames[] = {"linear",      "step",          "cubic",      "hermite",
                                                    "finite-diff", "non-overshoot", "keep-const", "non-over-const"};
constexpr std::string_view kExtrapolationNames[] = {"value", "slope", "repeat", "mirror", "offset"};
constexpr std::string_view kOtherNameOfFiniteDiff = "catmull-rom";
constexpr double kLargestTime = 1e9;
constexpr unsigned kDecimals = 15;

CGxString sNumber(double value) { return CGxString(value, kDecimals, false, true); }

CGxString sTrimmed(std::string_view text) {
    CGxString trimmed(text);
    trimmed.Trim();
    return trimmed;
}

/// What stands before the first `separator`; `text` keeps what follows it.
std::string_view CutAt(std::string_view& text, char separator) {
    const std::string_view front = text.substr(0, text.find(separator));
    // Without a separator the front is the whole text, and the minimum keeps the cut from passing
    // the end.
    text.remove_prefix(std::min(front.size() + 1, text.size()));
    return front;
}

uint32_t nFindName(std::span<const std::string_view> names, const CGxString& name, uint32_t fallback) {
    for (uint32_t i = 0; i < names.size(); ++i)
        if (bGxEqualNoCase(names[i], name)) return i;
    return fallback;
}

/// One curve's share of a key: "value/in|out!".
std::optional<CGxAnimation::SKey> ReadComponent(std::string_view component, double time, bool hasTangents) {
    CGxString text = sTrimmed(component);
    const bool isHeld = text.bEndsWith("!");
    // The mark has to go first, or it would stick to the last number: "1.5/0|2!" gives the value
    // 1.5, the tangents 0 and 2 and the flag 0.
    if (isHeld) text.CutRight(1);

    std::string_view rest = text;
    CGxAnimation::SKey key = {.fTime = time, .nFlag = !isHeld};
    if (!sTrimmed(CutAt(rest, '/')).bGetDouble(key.fValue)) return std::nullopt;
    double inTangent, outTangent;
    if (hasTangents && sTrimmed(CutAt(rest, '|')).bGetDouble(inTangent) && sTrimmed(rest).bGetDouble(outTangent)) {
        key.fInTangent = inTangent;
        key.fOutTangent = outTangent;
    }
    return key;
}

void WriteValues(CGxString& text, std::span<const CGxAnimation> curves, size_t index, bool withFlags) {
    for (const CGxAnimation& curve : curves) {
        // Stopping, rather than passing over this curve, keeps later values from moving to the
        // place of another curve.
        if (index >= curve.nGetKeyCount()) return;
        const CGxAnimation::SKey& key = curve.GetKeys()[index];
        if (&curve != curves.data()) text += ',';
        text += sNumber(key.fValue);
        if (curves[0].nGetInterpolation() == CGxAnimation::kHermite)
            text += "/" + sNumber(key.fInTangent) + "|" + sNumber(key.fOutTangent);
        if (withFlags && !key.nFlag) text += '!';
    }
}

} // namespace

void CGxAnimation::Format(CGxString& text) const { Format(text, {this, 1}); }

void CGxAnimation::Format(CGxString& text, std::span<const CGxAnimation> curves) {
    text.Clear();
    if (curves.empty()) return;
    const CGxAnimation& first = curves[0];
    // This short form is the bare value, such as "5", which ReadKey puts at time 0. The flag is
    // left out, as it concerns the segment before a key and a lone key has none.
    if (first.mKeys.size() == 1 && first.mInterpolation == kFiniteDiff && first.mExtrapolation == kValue &&
        first.pGetKeyAt(0))
        return WriteValues(text, curves, 0, false);

    text += kInterpolationNames[std::min<uint32_t>(first.mInterpolation, kNonOverConst)];
    text += ',';
    text += kExtrapolationNames[first.mExtrapolation <= kOffset ? first.mExtrapolation : uint32_t(kValue)];
    text += ':';
    for (size_t i = 0; i < first.mKeys.size(); ++i) {
        if (i > 0) text += ';';
        WriteValues(text, curves, i, true);
        text += "@" + sNumber(first.mKeys[i].fTime);
    }
}

void CGxAnimation::ReadKey(std::span<CGxAnimation> curves, std::string_view text, bool hasComponents) {
    std::string_view values = CutAt(text, '@');
    const CGxString timeText = sTrimmed(text);
    double time = 0;
    // A key without a time gets 0 when it is the first and is dropped later on: "5;7@2;9" gives
    // two keys.
    if (timeText.bIsEmpty() ? !curves[0].mKeys.empty() : !timeText.bGetDouble(time, -kLargestTime, kLargestTime))
        return;
    for (CGxAnimation& curve : curves) {
        const auto key =
            ReadComponent(hasComponents ? CutAt(values, ',') : values, time, curve.mInterpolation == kHermite);
        if (!key) return;
        curve.mKeys.push_back(*key);
    }
}

void CGxAnimation::SortKeys() {
    std::stable_sort(mKeys.begin(), mKeys.end(), [](const SKey& a, const SKey& b) { return a.fTime < b.fTime; });
    // Of several at one time the last holds.
    size_t count = 0;
    for (const SKey& key : mKeys) {
        const bool isNew = count == 0 || key.fTime - mKeys[count - 1].fTime > kGxKeyTolerance;
        // A group keeps the time of its first key, so it cannot drift: of keys at 0, 0.6 and 1.2
        // tolerances, the third is a key of its own.
        const double time = isNew ? key.fTime : mKeys[count - 1].fTime;
        count += isNew;
        mKeys[count - 1] = key;
        mKeys[count - 1].fTime = time;
    }
    mKeys.resize(count);
    UpdateKeys(0, int64_t(count));
}

bool CGxAnimation::bParseText(std::string_view text, std::span<CGxAnimation> curves, bool hasComponents) {
    // Cleared before the check, so a text with two colons leaves the curves empty; bParseKeyed
    // relies on that.
    for (CGxAnimation& curve : curves) curve.RemoveAllKeys();
    const auto colons = std::count(text.begin(), text.end(), ':');
    if (colons > 1) return false;

    if (colons == 1) {
        std::string_view header = CutAt(text, ':');
        const CGxString interpolation = sTrimmed(CutAt(header, ',')), extrapolation = sTrimmed(header);
        for (CGxAnimation& curve : curves) {
            if (bGxEqualNoCase(interpolation, kOtherNameOfFiniteDiff)) curve.mInterpolation = kFiniteDiff;
            // An unknown name keeps the current mode, which is how the mode set just above for the
            // other name of finite-diff survives.
            curve.mInterpolation = nFindName(kInterpolationNames, interpolation, curve.mInterpolation);
            curve.mExtrapolation = nFindName(kExtrapolationNames, extrapolation, curve.mExtrapolation);
        }
    }
    // In the order of the text first: to put each into its place would take minutes for a long text that runs
    // backwards.
    while (!text.empty() && !curves.empty()) ReadKey(curves, CutAt(text, ';'), hasComponents);
    for (CGxAnimation& curve : curves) curve.SortKeys();
    return true;
}

bool CGxAnimation::bParse(std::string_view text) { return bParseText(text, {this, 1}, false); }

bool CGxAnimation::bParse(std::string_view text, std::span<CGxAnimation> curves) {
    return bParseText(text, curves, true);
}

bool CGxAnimation::bParseKeyed(std::string_view text, std::span<CGxAnimation> curves) {
    // Reading into copies leaves the curves as they were when one of them gets no key. The copies
    // also carry over the modes for a text without a header.
    std::vector<CGxAnimation> parsed(curves.begin(), curves.end());
    bParseText(text, parsed, curves.size() > 1);
    if (std::any_of(parsed.begin(), parsed.end(), [](const CGxAnimation& curve) { return curve.mKeys.empty(); }))
        return false;
    std::move(parsed.begin(), parsed.end(), curves.begin());
    return true;
}
