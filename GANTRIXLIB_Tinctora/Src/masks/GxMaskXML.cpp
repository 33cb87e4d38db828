/*
 * Writes masks as XML text and reads them back. Writing descends from the mask through contours
 * and their point sets to the points, either with the keys or with the current values alone.
 * Reading mirrors this: a poReadXML walks the children of its element until bReadChild fails, so
 * after a nested reader has run, the caller goes on without skipping the element. Broken points
 * are left out and reported through the error argument, while the rest of the mask is still read.
 */
#include "masks/GxMaskContour.h"
#include "services/GxError.h"
#include "services/GxLocalizationDictionary.h"
#include "services/GxQuotedText.h"
#include "services/GxXMLFile.h"

#include <algorithm>

namespace Tinctora {
namespace {

using CContour = CGxShadingMask::CContour;
using CPointPair = CGxShadingMask::CPointPair;

constexpr uint32_t kIndentStep = 2;
constexpr unsigned kDecimals = 15;
/// For a preset that has met no frame yet.
constexpr uint32_t kUsualWidth = 1920, kUsualHeight = 1080;

/// The children of a point, in the order in which they are written.
constexpr struct SPointElement {
    const char* name;
    CPointPair::ECurve curve;
    // How many neighbouring curves the element holds, counted from `curve`; a position or tangent
    // takes two, x and then y.
    size_t channels;
} kPointElements[] = {
    {"inner", CPointPair::kInnerPosition, 2},
    {"innerprevtangent", CPointPair::kInnerPrevious, 2},
    {"innernexttangent", CPointPair::kInnerNext, 2},
    {"falloffexponent", CPointPair::kFalloffExponent, 1},
    {"falloffweight", CPointPair::kFalloffWeight, 1},
    {"detached", CPointPair::kDetached, 1},
    {"outer", CPointPair::kOuterPosition, 2},
    {"outerprevtangent", CPointPair::kOuterPrevious, 2},
    {"outernexttangent", CPointPair::kOuterNext, 2},
    {"spline", CPointPair::kSpline, 1},
    {"smooth", CPointPair::kSmooth, 1},
};

constexpr struct {
    const char* name;
    double CGxShadingMask::SVignette::*value;
} kVignetteElements[] = {
    {"midpoint", &CGxShadingMask::SVignette::fMidpoint},
    {"roundness", &CGxShadingMask::SVignette::fRoundness},
    {"feather", &CGxShadingMask::SVignette::fFeather},
};

CGxString sTagLine(uint32_t indent, const char* tag) { return CGxString(' ', indent) + tag + "\n"; }

CGxString sRealElement(const char* name, uint32_t indent, double value) {
    return CGxString::sXMLElementDouble(name, indent, value, kDecimals, false);
}

CGxString sStaticElement(const SPointElement& element, uint32_t indent, const double* numbers) {
    CGxString text;
    // Curves from kValueCurveCount on hold whole numbers and are written as linear, so that 1
    // becomes "linear,value:1@0". The others are written as catmull-rom, and a position may read
    // "catmull-rom,value:0.25,0.75@0".
    if (element.curve >= CPointPair::kValueCurveCount)
        text.Format("linear,value:%d@0", int(numbers[0]));
    else if (element.channels == 1)
        text.Format("catmull-rom,value:%g@0", numbers[0]);
    else
        text.Format("catmull-rom,value:%g,%g@0", numbers[0], numbers[1]);

    CGxString line = CGxString::sXMLElement(element.name, indent, text);
    if (element.curve == CPointPair::kDetached) line.RemoveChars("\""); // as stored documents have it
    return line;
}

void Report(std::unique_ptr<CGxError>& first, std::unique_ptr<CGxError> error) {
    // The first error becomes the parent of those that follow, so the caller gets one object.
    if (first)
        first->AddNested(std::move(error));
    else
        first = std::move(error);
}

/// Older documents have one curve for the falloff: its size is the exponent, its sign the weight.
void ReadSignedFalloff(CPointPair& point, std::string_view text) {
    CGxAnimation& exponent = point.curves[CPointPair::kFalloffExponent];
    if (!CGxAnimation::bParseKeyed(text, {&exponent, 1})) return;
    for (uint32_t i = 0; i < exponent.nGetKeyCount(); ++i) {
        // A copy, because the sign is still needed after SetKeyValue has overwritten the value. A
        // key of -2.5 becomes exponent 2.5 and weight 1, a key of 2.5 becomes exponent 2.5 and
        // weight 0, with time and flag unchanged.
        const CGxAnimation::SKey key = exponent.GetKeys()[i];
        exponent.SetKeyValue(i, std::abs(key.fValue));
        point.curves[CPointPair::kFalloffWeight].nSetKey(key.fValue < 0 ? 1 : 0, key.fTime, key.nFlag);
    }
}

} // namespace

void CPointPair::WriteXML(CGxString& out, uint32_t indent, bool animated) const {
    out += sTagLine(indent, "<point>");
    const auto numbers = GetNumbers();
    CGxString text;
    for (const SPointElement& element : kPointElements) {
        // A point without keys has no curve to write, so even an animated document gets its
        // current values, as a single key at time 0.
        if (animated && !GetKeys().empty()) {
            CGxAnimation::Format(text, {&curves[element.curve], element.channels});
            out += CGxString::sXMLElement(element.name, indent + kIndentStep, text);
        } else {
            out += sStaticElement(element, indent + kIndentStep, &numbers[element.curve]);
        }
    }
    out += sTagLine(indent, "</point>");
}

std::unique_ptr<CPointPair> CPointPair::poReadXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error) {
    if (!reader.bReadChild()) return nullptr;
    auto point = std::make_unique<CPointPair>(CGx2Vector(), 0);
    // Remembers which curves were parsed, since an element that is present but unreadable must
    // count as missing in the checks below.
    std::array<bool, kCurveCount> parsed{};
    do {
        if (reader.bIsTag("falloff")) ReadSignedFalloff(*point, reader.ValueView());
        for (const SPointElement& element : kPointElements)
            if (reader.bIsTag(element.name))
                parsed[element.curve] =
                    CGxAnimation::bParseKeyed(reader.ValueView(), {&point->curves[element.curve], element.channels});
        reader.bSkipElement();
    } while (reader.bReadChild());

    // The inner position is the one thing a point can't do without. The children have been read by
    // now, so the caller can go on with the next point.
    if (!parsed[kInnerPosition]) {
        const CGxString text = sGxLocalize("$$$/Errors/IncompleteMaskPointDefinition=Incomplete mask point definition");
        Report(error, std::make_unique<CGxError>(text, CGxError::kError));
        return nullptr;
    }
    // Without an outer position both its curves are copied from the inner one, keys included, so
    // the two lines coincide at this point.
    if (!parsed[kOuterPosition]) std::copy_n(&point->curves[kInnerPosition], 2, &point->curves[kOuterPosition]);
    // Brings the current values in line with the curves just read.
    point->Evaluate(0);
    return point;
}

void CContour::WriteXML(CGxString& out, uint32_t indent, bool animated) const {
    const uint32_t inside = indent + kIndentStep;
    out += sTagLine(indent, "<contour>");
    out += CGxString::sXMLElementBool("positive", inside, mPositive);
    // Without animation, the set being edited is written as if it were the sole one.
    for (const SPointSet& set : animated ? std::span(mSets) : std::span(&GetEditSet(), 1)) {
        // The first set gets no start time in the text; the reader has to work it out from the
        // keys.
        if (animated && &set != mSets.data()) out += sRealElement("nextset", inside, set.fStart);
        for (const CPointPair& point : set.points) point.WriteXML(out, inside, animated);
    }
    out += sTagLine(indent, "</contour>");
}

void CContour::StartSetFromText(double start) {
    SPointSet& last = mSets.back();
    // Keeps the starts rising. If the last of several sets starts at 10 and the text says 7, the
    // new one starts at 11. If there is one set so far, starting at 5, and the text says 3, the
    // text wins and the first set moves to 2.
    if (start <= last.fStart && mSets.size() > 1) start = last.fStart + 1;
    if (start <= last.fStart) last.fStart = start - 1; // documents don't tell when the first set starts
    // Must come before emplace_back, which may move the sets and leave `last` dangling.
    for (CPointPair& point : last.points) point.TruncateAfter(start);
    mSets.emplace_back().fStart = start;
}

std::unique_ptr<CContour> CContour::poReadXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error) {
    if (!reader.bReadChild()) return nullptr;
    auto contour = std::make_unique<CContour>();
    do {
        if (reader.bIsTag("point")) {
            if (auto point = CPointPair::poReadXML(reader, error)) {
                SPointSet& set = contour->mSets.back();
                // Makes the first set start no later than the earliest key of its points. Later
                // sets have their start from "nextset".
                if (contour->mSets.size() == 1)
                    set.fStart = std::min(set.fStart, point->fGetNextTimeOfAnyCurve(-DBL_MAX));
                set.points.push_back(std::move(*point));
            }
            // Jumps to the loop condition and so past bSkipElement, because the point's reader has
            // already consumed the element.
            continue;
        }
        double start;
        if (reader.bIsTag("positive")) reader.sGetValue().bGetBool(contour->mPositive);
        // Points that follow go into the new set, so the order of the elements matters.
        if (reader.bIsTag("nextset") && reader.sGetValue().bGetDouble(start)) contour->StartSetFromText(start);
        reader.bSkipElement();
    } while (reader.bReadChild());
    contour->Reevaluate();
    return contour;
}

void CGxShadingMask::WriteXML(CGxString& out, uint32_t indent) const {
    // An empty mask leaves no trace in the document, not even its name.
    if (bIsEmpty()) return;
    out += sTagLine(indent, "<Mask>");
    WriteXML(out, indent, true);
    out += sTagLine(indent, "</Mask>");
}

void CGxShadingMask::WriteXML(CGxString& out, uint32_t indent, bool animated) const {
    if (mKind != kFree && mKind != kVignette) {
        // Documents have no element for a preset, only for its contour.
        CGxShadingMask built(*this);
        // Draws the preset on a deep copy, as this method is const. UpdateShape turns the copy
        // into a kFree mask, so the nested call writes its contours. The usual size counts only if
        // the mask has no reference size yet.
        built.UpdateShape(kUsualWidth, kUsualHeight);
        return built.WriteXML(out, indent, animated);
    }
    indent += kIndentStep;
    out += CGxString::sXMLElement("name", indent, sGxEscapeQuotes(mData->sName));
    // A vignette is fully described by its three numbers, since UpdateVignette redraws the contour
    // from them.
    if (mKind == kVignette) {
        for (const auto& element : kVignetteElements)
            out += sRealElement(element.name, indent, mVignette.*element.value);
        return;
    }
    out += CGxString::sXMLElementUInt("activecontour", indent, unsigned(mData->nFind(mData->poActiveContour)));
    out += sRealElement("width", indent, mReferenceSize.x);
    out += sRealElement("height", indent, mReferenceSize.y);
    for (const CContour* contour : *mData) contour->WriteXML(out, indent, animated);
}

CGxRef<CGxShadingMask> CGxShadingMask::poReadXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error) {
    auto drawn = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask);
    CData& data = drawn->GetData();
    // A new data block comes with one contour, which would otherwise stand before those of the
    // document. The active pointer is cleared first, so that it doesn't outlive its contour.
    data.poActiveContour = nullptr;
    data.DeleteAll();
    CGxRef<CGxShadingMask> vignette;
    unsigned active = 0;

    while (reader.bReadChild()) {
        if (reader.bIsTag("contour")) {
            std::unique_ptr<CGxError> contourError;
            if (auto contour = CContour::poReadXML(reader, contourError)) {
                // The block takes over the contour. Releasing it after Add keeps it owned if Add
                // throws.
                data.Add(contour.get());
                contour.release();
            }
            Report(error, std::move(contourError));
            continue;
        }
        if (reader.bIsTag("name")) data.sName = sGxUnescapeQuotes(reader.sGetValue());
        if (reader.bIsTag("width")) reader.sGetValue().bGetDouble(drawn->mReferenceSize.x);
        if (reader.bIsTag("height")) reader.sGetValue().bGetDouble(drawn->mReferenceSize.y);
        if (reader.bIsTag("activecontour")) reader.sGetValue().bGetUInt(active);
        for (const auto& element : kVignetteElements) {
            if (!reader.bIsTag(element.name)) continue;
            // Created by the first vignette element met, whichever of the three it is.
            if (!vignette) vignette = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(kVignette));
            reader.sGetValue().bGetDouble(vignette->mVignette.*element.value);
        }
        reader.bSkipElement();
    }

    // Contours win over vignette values. With neither, the result is null.
    if (data.bIsEmpty()) return vignette;
    // Applied last, because the index stands before the contours in the text. An index past the
    // end picks the last contour: 7 with three contours gives index 2.
    data.poActiveContour = data.poGetAt(std::min(active, data.nGetCount() - 1));
    return drawn;
}

IGxXMLObject* CGxShadingMask::poReadXML(CGxXMLFile& reader) {
    std::unique_ptr<CGxError> ignored;
    // The caller receives the reference and must release it.
    return poReadXML(reader, ignored).poDetach();
}

} // namespace Tinctora
