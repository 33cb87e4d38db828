/*
 * Replaces names in braces within a text by their values. One scanner finds the braces and passes
 * each name to a callback, which either looks it up or returns nothing to remove it. The lookup
 * tries padded numbers, frame numbers and timecodes with an offset, date and time, the frame rate
 * and the full listing, before it falls back to the property of that name. AdjustVariable may
 * alter each value before it is inserted.
 */
#include "services/GxVariableExpander.h"

#include "foundation/GxAscii.h"
#include "foundation/GxTime.h"
#include "services/GxPropertyList.h"
#include "services/GxTimeCode.h"
#include "services/GxValue.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace {

constexpr char kMissingBrace[] = "!! Missing } !!";
constexpr char kFrameRate[] = "TimeLine.FrameRate";

struct PaddedVariable {
    const char* prefix;
    const char* property;
};

// The prefix is followed by one digit for the width, as in "Src.FrameIndexPadded.5".
constexpr PaddedVariable kPaddedVariables[] = {
    {"General.EditNumberPadded.", "General.EditNumber"},
    {"Src.FrameIndexPadded.", "Src.FrameIndex"},
    {"Src.FrameNumberPadded.", "Src.FrameNumber"},
    {"TimeLine.PositionPadded.", "TimeLine.Position"},
};

enum class Conversion { kNone, kToTimeCode, kFromTimeCode };

struct FrameVariable {
    const char* prefix;
    const char* property;
    Conversion conversion;
};

// Matched by prefix; whatever follows the prefix must be an offset, as in "TimeLine.Position+10".
constexpr FrameVariable kFrameVariables[] = {
    {"Src.TimeCodeFrames", "Src.TimeCode", Conversion::kFromTimeCode},
    {"Src.TimeCodeFromFrameIndex", "Src.FrameIndex", Conversion::kToTimeCode},
    {"Src.TimeCodeFromFrameNo", "Src.FrameNumber", Conversion::kToTimeCode},
    {"Src.FrameIndex", "Src.FrameIndex", Conversion::kNone},
    {"Src.FrameNumber", "Src.FrameNumber", Conversion::kNone},
    {"TimeLine.TimeCode", "TimeLine.Position", Conversion::kToTimeCode},
    {"TimeLine.Position", "TimeLine.Position", Conversion::kNone},
};

CGxString Padded(const CGxString& text, unsigned width) {
    // The minimum keeps the unsigned difference from wrapping when the text is longer than the
    // width; such text stays uncut. "42" at width 5 becomes "00042".
    return CGxString('0', width - std::min(width, text.nGetLength())) + text;
}

struct TimeVariable {
    const char* name;
    CGxString (*format)(const CGxTime& now);
};

constexpr TimeVariable kTimeVariables[] = {
    {"General.RenderStartDate", [](const CGxTime& now) { return now.sGetLocaleDate(); }},
    {"General.RenderStartDateYear", [](const CGxTime& now) { return CGxString(now.nGetYear()); }},
    {"General.RenderStartDateMonth", [](const CGxTime& now) { return Padded(CGxString(now.nGetMonth()), 2); }},
    {"General.RenderStartDateDay", [](const CGxTime& now) { return Padded(CGxString(now.nGetDay()), 2); }},
    {"General.RenderStartTime12hrs", [](const CGxTime& now) { return now.sGetTime(false, true); }},
    {"General.RenderStartTime24hrs", [](const CGxTime& now) { return now.sGetTime(true, true); }},
};

// The key is the name passed to AdjustVariable, without offset or width, and also the sort key of
// the listing.
struct Expansion {
    CGxString key;
    CGxString value;
};

/// "", "+3", "- 2". Nothing for any other text.
std::optional<int64_t> ParseOffset(CGxString text) {
    text.Trim();
    if (text.bIsEmpty()) return 0;
    const bool isNegative = text.bCutPrefix("-");
    if (!isNegative) text.bCutPrefix("+");
    int number;
    if (!text.bGetInt(number)) return std::nullopt;
    return isNegative ? -int64_t{number} : number;
}

/// What the names of variables stand for.
struct Variables {
    const CGxPropertyList& values;
    double frameRate;

    /// Nothing for a variable whose offset is no number.
    std::optional<Expansion> Expand(const CGxString& name) const {
        // Searched first because "Src.FrameIndexPadded." also begins with "Src.FrameIndex"; the
        // frame table would take "Padded.5" for an offset and reject it.
        for (const PaddedVariable& variable : kPaddedVariables) {
            if (!name.bStartsWith(variable.prefix, false)) continue;
            // The name holds at least the prefix, so there is a last character. If it is no digit,
            // the width is 0 and the number stays unpadded.
            const char width = name.View().back();
            return Expansion{variable.prefix,
                             Padded(values.sGetString(variable.property), bGxIsDigit(width) ? width - '0' : 0)};
        }
        for (const FrameVariable& variable : kFrameVariables)
            if (CGxString offset = name; offset.bCutPrefix(variable.prefix, false))
                return ExpandFrame(variable, offset);
        for (const TimeVariable& variable : kTimeVariables)
            if (bGxEqualNoCase(name, variable.name)) return Expansion{CGxString(), variable.format(CGxTime())};
        if (bGxEqualNoCase(name, kFrameRate)) return Expansion{name, CGxString(frameRate, 15, false, true)};
        return Expansion{name, bGxEqualNoCase(name, "__All") ? Listing() : values.sGetString(name)};
    }

    std::optional<Expansion> ExpandFrame(const FrameVariable& variable, const CGxString& offsetText) const {
        const std::optional<int64_t> frame = Frame(variable);
        // Without a timecode the value is empty but still passes through AdjustVariable, whereas a
        // bad offset skips that step.
        if (!frame) return Expansion{variable.prefix, CGxString()};
        const std::optional<int64_t> offset = ParseOffset(offsetText);
        if (!offset) return std::nullopt;
        // At 25 fps and position 100, "TimeLine.TimeCode+25" gives frame 125 and so 00:00:05:00.
        return Expansion{variable.prefix, FrameText(variable, *frame + *offset)};
    }

    /// A missing number counts as 0, but a missing timecode gives no frame.
    std::optional<int64_t> Frame(const FrameVariable& variable) const {
        if (variable.conversion != Conversion::kFromTimeCode) return values.nGetInt(variable.property);
        const CGxString& timeCode = values.sGetString(variable.property);
        if (timeCode.bIsEmpty()) return std::nullopt;
        // A rate written in the timecode itself takes precedence over frameRate.
        return CGxTimeCode::FromFormattedText(timeCode, frameRate, false).nGetFrames();
    }

    CGxString FrameText(const FrameVariable& variable, int64_t frame) const {
        if (variable.conversion != Conversion::kToTimeCode) return CGxString(frame);
        return CGxTimeCode::FromFrames(frame, frameRate, false).sFormat(CGxTimeCode::kPlain);
    }

    // Collects the frame rate, the properties and the derived frame variables, then sorts them by
    // name regardless of case, one "name: value" per line. Properties whose name starts with
    // "Internal." are left out.
    CGxString Listing() const {
        // Through CGxValue the rate gets at most five decimals, while the variable on its own
        // shows up to 15.
        std::vector<Expansion> lines = {{kFrameRate, CGxValue(kFrameRate, frameRate).sGetString()}};
        values.ForEach([&lines](const CGxValue& value) {
            if (!value.sGetName().bStartsWith("Internal.", false))
                lines.push_back({value.sGetName(), value.sGetString()});
        });
        for (const FrameVariable& variable : kFrameVariables) {
            if (variable.conversion == Conversion::kNone) continue; // a property, so listed already
            // Without a source timecode the variable has no line at all.
            if (const auto frame = Frame(variable)) lines.push_back({variable.prefix, FrameText(variable, *frame)});
        }
        std::sort(lines.begin(), lines.end(),
                  [](const Expansion& a, const Expansion& b) { return nGxCompareNoCase(a.key, b.key) < 0; });
        CGxString listing;
        for (const Expansion& line : lines) listing += line.key + ": " + line.value + "\n";
        return listing;
    }
};

/// `replace` gives the text that takes the place of a variable.
template <class Replace>
CGxString ReplaceVariables(CGxString rest, Replace replace) {
    // Finished text goes here and is not scanned again, so braces inside an inserted value stay as
    // they are.
    CGxString done;
    for (CGxString piece; !rest.bIsEmpty();) {
        // For "a{b}c" the first pass copies "a" and consumes the brace, then "b" is replaced; the
        // next pass copies "c" and finds nothing left.
        if (!rest.bCutPrefix("{")) {
            rest.bExtractToken("{", piece);
            done += piece;
            if (rest.bIsEmpty()) break;
        }
        // An opening brace without a closing one puts the visible marker into the result instead
        // of calling replace.
        done += rest.bExtractToken("}", piece) ? replace(piece) : kMissingBrace;
    }
    return done;
}

} // namespace

void CGxVariableExpander::ExpandVariables(CGxString& text, const CGxPropertyList& values, double frameRate) {
    text = ReplaceVariables(text, [&](CGxString name) {
        // Allows spaces inside the braces, as in "{ Src.FrameIndex }".
        name.Trim();
        std::optional<Expansion> expansion = Variables{values, frameRate}.Expand(name);
        // A malformed offset makes the variable vanish from the text.
        if (!expansion) return CGxString();
        // Date and time variables arrive with an empty key, so an override cannot tell them apart
        // by name.
        AdjustVariable(expansion->key, expansion->value);
        return std::move(expansion->value);
    });
}

// Uses the same scanner, so a missing closing brace leaves the marker here as well.
void CGxVariableExpander::RemoveVariables(CGxString& text) {
    text = ReplaceVariables(text, [](const CGxString&) { return CGxString(); });
}
