/*
 * Reads animation curves, floating windows and shading masks, and then evaluates, edits and writes
 * them again. Curves are parsed from plain text. Windows and masks come from the first XML element
 * of the input, which ReadElement opens and passes on. The mask samples are made by the mask code
 * itself, so they follow the format that it writes.
 */
#include "FuzzTarget.h"

#include "masks/GxFloatingWindow.h"
#include "masks/GxMaskContour.h"
#include "services/GxError.h"
#include "services/GxXMLFile.h"

namespace {

using Samples = std::vector<std::string>;
using Mask = Tinctora::CGxShadingMask;

// Only a parse error is caught. Any other exception leaves the function and counts as a finding.
template <class Read>
void ReadElement(std::string_view bytes, Read read) {
    try {
        CGxXMLFile reader;
        if (reader.bOpen(CGxString(bytes), false) && reader.bReadChild()) read(reader);
    } catch (const CGxXMLParseError&) {
    }
}

void ReadCurve(std::string_view bytes) {
    CGxAnimation curve;
    curve.bParse(bytes);
    // The curve is evaluated even if parsing failed. For sample keys from 0 to 5 the times lie
    // before, between and after the keys.
    for (const double time : {-1e12, 0.5, 7.0}) curve.fEvaluate(time);
    std::vector<double> errors;
    curve.ComputeKeyReductionErrors(errors, 0.1, true);
    CGxString text;
    curve.Format(text);
}

void ReadWindow(CGxXMLFile& reader) {
    const auto window = CGxFloatingWindow::bReadXML(reader, false);
    if (!window) return;
    // The key is deleted at 3 because the line before has just moved it there.
    window->MoveKey(0, 3);
    window->DeleteKey(3);
    CGxString text;
    window->WriteXML(text, 0);
}

/// A mask that was read is rendered too: its numbers are outside input as well.
void ReadMask(CGxXMLFile& reader) {
    std::unique_ptr<CGxError> error;
    const auto mask = Mask::poReadXML(reader, error);
    if (!mask) return;
    constexpr int kSize = 40;
    float row[kSize] = {};
    // The time and the frame are set before the edges are built, as these depend on the mask's
    // state at that time.
    mask->SetTime(2.5);
    mask->SetFrameRect({0, 0, kSize, kSize}, false);
    mask->BuildRasterEdges(kSize / 2, 0, kSize, kSize, 0, row, false);
    Mask::CContour& first = *mask->GetData().poGetAt(0);
    // The bins are built only for a contour that says it suits triangles.
    if (first.bSuitsTriangles()) first.BuildTriangleBins(kSize, kSize, {1, 1}, {});
    first.poInsertPoint(0, 0.3);
    mask->MoveKey(0, 3);
    mask->DeleteKey(3);
    CGxString text;
    mask->WriteXML(text, 0);
}

Samples MaskSamples() {
    Samples samples;
    for (const uint32_t kind : {Mask::kSquare, Mask::kFeatheredEllipse, Mask::kVignette}) {
        Mask mask(kind);
        mask.UpdateShape(40, 40);
        // The time is set before each edit, so the shift belongs to 5 and the change to a free
        // shape to 9, which gives the sample an animated mask.
        mask.SetTime(5);
        mask.GetData().poActiveContour->Translate({3, 4}, false, true);
        mask.SetTime(9);
        mask.GetData().poActiveContour->SetShape(Mask::kFree, {});
        CGxString text;
        mask.WriteXML(text, 0);
        samples.push_back(text.pcGetText());
    }
    return samples;
}

const fuzz::Reader kCurves('k', ReadCurve, [] {
    return Samples{"hermite,mirror:1/0|2@0;3/1|1!@4", "cubic,offset:0@0;1@1;5@3"};
});
// Reader takes plain function pointers. A lambda without captures converts to one and supplies the
// second argument of ReadElement.
const fuzz::Reader kWindows(
    'w', [](std::string_view bytes) { ReadElement(bytes, ReadWindow); },
    [] { return Samples{"<w><lefteye><left>1@0;2@5</left><bottomright>3</bottomright></lefteye></w>"}; });
const fuzz::Reader kMasks(
    'm', [](std::string_view bytes) { ReadElement(bytes, ReadMask); }, MaskSamples);

} // namespace
