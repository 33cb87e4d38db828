// Layers from other programs and from older versions.

#include "grading/GxShaderParamStorage.h"

#include "grading/GxGradingRules.h"
#include "grading/GxTextScanner.h"
#include "services/GxStorageXMLFile.h"

#include <algorithm>

namespace Tinctora {

namespace {

/// Drops every stretch from `start` up to and with the next `end`.
void DropBetween(CGxString& text, std::string_view start, std::string_view end) {
    CGxString kept;
    std::string_view rest = text.View();
    // If there is no start, first is npos and so is last, which ends the loop. A start without a
    // following end also ends it, and the rest is kept whole.
    for (size_t first, last; (last = rest.find(end, first = rest.find(start))) != rest.npos;) {
        kept += rest.substr(0, first);
        rest.remove_prefix(last + end.size());
    }
    kept += rest;
    // Assigned last, because rest looks into the old text until here.
    text = kept;
}

/// Other programs write what our own reader cannot follow: free text, and elements without an end tag.
void DropRemarks(CGxString& text) {
    // Comments go first, so that a Description tag inside one cannot open a stretch of its own.
    DropBetween(text, "<!--", "-->");
    DropBetween(text, "<Description>", "</Description>");
    CGxString kept;
    for (std::string_view rest = text.View(); !rest.empty();) {
        // A piece runs from one "<" to just before the next; the search starts at 1 to step over
        // the piece's own. A piece such as "<a/>" with blanks behind it is dropped, while "<a>1 1
        // 1" stays.
        const std::string_view tagAndText = rest.substr(0, rest.find('<', 1));
        if (!GxTrimmed(tagAndText).ends_with("/>")) kept += tagAndText;
        rest.remove_prefix(tagAndText.size());
    }
    text = kept;
}

/// False when there is none.
bool bCutToFirstCorrection(CGxString& text) {
    constexpr std::string_view kEndTag = "</ColorCorrection>";
    // The tag may come with or without attributes, and the earlier find wins. A missing one is
    // npos, the largest value, so it loses to any real position. The blank or bracket at the end
    // keeps longer tag names from matching.
    const size_t start = std::min(text.View().find("<ColorCorrection "), text.View().find("<ColorCorrection>"));
    const size_t end = text.View().find(kEndTag, start);
    if (end == std::string_view::npos) return false;
    text.Set(text.View().substr(start, end + kEndTag.size() - start));
    return true;
}

struct SCorrectionValue {
    const char* key;
    const char* name;
    // Used both as the starting number and as the default text, so a value that equals it counts
    // as unchanged.
    int neutral;
    bool isTriple;
};
constexpr SCorrectionValue kCorrectionValues[] = {{"SOPNode.Slope", "slope", 1, true},
                                                  {"SOPNode.Offset", "offset", 0, true},
                                                  {"SOPNode.Power", "power", 1, true},
                                                  {"SatNode.Saturation", "saturation", 1, false}};

struct SQualifierComponent {
    const char* suffix;
    const char* middleDefault;
    // Given to a component whose range is in use but which has no tolerance stored.
    double tolerance;
};
constexpr SQualifierComponent kQualifierComponents[] = {{".X", "N180.0", 15}, {".Y", "N0.5", 1}, {".Z", "N0.5", 1}};
constexpr int kQualifiers = 6;

void UpgradeComponent(CGxShaderParamStorage& layer, int qualifier, const SQualifierComponent& component) {
    constexpr char kToleranceDefault[] = "N0.0";
    const CGxString ending = CGxString(qualifier) + component.suffix;
    // The value is 0, but its default text starts with N, which Layer::bIsAtDefault accepts
    // whatever the value is. The new middle therefore does not make the layer count as changed.
    if (!layer.poGetValue("MiddleHLS" + ending)) layer.SetDouble("MiddleHLS" + ending, 0, component.middleDefault);
    const CGxValue* const range = layer.poGetValue("RangeHLS" + ending);
    const bool isInUse = range && range->dGetDouble(0) >= kGxGradingTolerance;
    // Without a storage of defaults a missing tolerance is not created but comes back as null,
    // which leads to the other branch. An existing tolerance gets the new default text, and is set
    // to 0 if the range is missing or too small to be in use.
    if (CGxValue* tolerance = layer.poGetWritableValue("ToleranceHLS" + ending, nullptr)) {
        tolerance->SetDefault(kToleranceDefault);
        if (!isInUse) tolerance->SetDouble(0);
    } else if (isInUse) {
        layer.SetDouble("ToleranceHLS" + ending, component.tolerance, kToleranceDefault);
    }
}

} // namespace

std::unique_ptr<CGxShaderParamStorage> CGxShaderParamStorage::poImportCDL(const CGxString& pathOrText) {
    CGxString text = pathOrText;
    // The ending alone decides: .cc or .cdl in either case means a file to read, anything else is
    // taken as the document itself.
    const bool isPath =
        text.bEndsWith(".cc", /*bCaseSensitive=*/false) || text.bEndsWith(".cdl", /*bCaseSensitive=*/false);
    if (isPath && !text.bReadFile(pathOrText, /*bBinary=*/false)) return nullptr;
    DropRemarks(text);
    if (!bCutToFirstCorrection(text)) return nullptr;
    // The cut removed whatever stood in front of the correction, the XML declaration included, so
    // a new one is added.
    text = "<?xml version=\"1.0\" ?>\n" + text;
    CGxStorageXMLFile correction(&text, "ColorCorrection", /*writeEmptyValues=*/false);
    if (!correction.bLoad()) return nullptr;

    auto layer = std::make_unique<CGxShaderParamStorage>("ASC-Combined");
    for (const SCorrectionValue& row : kCorrectionValues) {
        const auto store = [&](const char* suffix, const CGxString& token) {
            // The result of bGetDouble is not checked. Starting from the neutral number lets a
            // missing token fall back to it, as long as bGetDouble leaves the number alone when it
            // fails.
            double number = row.neutral;
            token.bGetDouble(number);
            layer->SetDouble(CGxString(row.name) + suffix, number, CGxString(row.neutral));
        };
        CGxString numbers = correction.sGetString(row.key, "");
        numbers.Trim();
        if (!row.isTriple) {
            store("", numbers);
            continue;
        }
        for (const char* suffix : {".x", ".y", ".z"}) {
            // Declared inside the loop, so that a missing third number cannot repeat the second.
            // The text "1.1 1.2" fills .x and .y and leaves .z with an empty token.
            CGxString token;
            numbers.bExtractToken(CGxString::kBlanks, token);
            store(suffix, token);
        }
    }
    return layer;
}

void CGxShaderParamStorage::UpgradeHLSRanges() {
    for (int qualifier = 1; qualifier <= kQualifiers; ++qualifier) {
        const auto hasRange = [&](const SQualifierComponent& component) {
            return poGetValue("RangeHLS" + CGxString(qualifier) + component.suffix) != nullptr;
        };
        // One stored range is enough to upgrade all three components. With only RangeHLS3.Y
        // present, MiddleHLS3.X is still added, but ToleranceHLS3.X is not, since its own range is
        // not in use. A qualifier without any range gains no values.
        if (std::none_of(std::begin(kQualifierComponents), std::end(kQualifierComponents), hasRange)) continue;
        for (const SQualifierComponent& component : kQualifierComponents) UpgradeComponent(*this, qualifier, component);
    }
}

} // namespace Tinctora
