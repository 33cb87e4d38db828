/*
 * Builds shading masks from snippets of XML and reduces them to plain values that a test can
 * compare. Read parses a mask, and First and AddCorners reach its first contour and extend one.
 * Positions, Controls, TextOf and Scan then turn the result into lists of places, text or a
 * picture of coverage, and AreNear compares two lists of places.
 */
#pragma once

#include "masks/GxMaskContour.h"
#include "services/GxError.h"
#include "services/GxXMLFile.h"

#include <gtest/gtest.h>

namespace test_masks {

using Mask = Tinctora::CGxShadingMask;
using MaskRef = Tinctora::CGxRef<Mask>;
using Contour = Mask::CContour;
using Places = std::vector<CGx2Vector>;

// Without `error` the parse has to succeed, and an error fails the test; with it the caller
// receives the error and judges it.
inline MaskRef Read(const CGxString& children, std::unique_ptr<CGxError>* error = nullptr) {
    CGxXMLFile reader;
    reader.bOpen("<m>" + children + "</m>", false);
    reader.bReadChild();
    std::unique_ptr<CGxError> unexpected;
    MaskRef mask = Mask::poReadXML(reader, error ? *error : unexpected);
    EXPECT_FALSE(unexpected);
    return mask;
}

inline std::string TextOf(const Mask& mask, bool animated = true) {
    CGxString text;
    mask.WriteXML(text, 0, animated);
    return text.pcGetText();
}

// The mask must already hold a contour, since the pointer is dereferenced as it comes.
inline Contour& First(Mask& mask) { return *mask.GetData().poGetAt(0); }

inline void AddCorners(Contour& contour, const Places& corners) {
    for (const CGx2Vector corner : corners) contour.AddPoint(corner, -1, Mask::kInner);
    contour.SelectAll(false);
}

/// The positions of one side of the edit set's points.
inline Places Positions(const Contour& contour, bool inner = true) {
    Places places;
    for (const Mask::CPointPair& point : contour.GetEditSet().points)
        places.push_back((inner ? point.inner : point.outer).position);
    return places;
}

/// All Bézier controls of both sides.
inline Places Controls(const Contour& contour) {
    Places places;
    for (const Mask::CPointPair& point : contour.GetEditSet().points)
        for (const auto& side : {point.inner, point.outer})
            places.insert(places.end(), {side.GetPreviousControl(), side.position, side.GetNextControl()});
    return places;
}

inline testing::AssertionResult AreNear(const Places& got, const Places& wanted, double tolerance = 1e-9) {
    if (got.size() != wanted.size()) return testing::AssertionFailure() << got.size() << " places";
    // The negated comparison also rejects a distance of NaN, which a plain `> tolerance` would let
    // pass.
    for (size_t i = 0; i < got.size(); ++i)
        if (!((got[i] - wanted[i]).fGetLength() <= tolerance))
            return testing::AssertionFailure() << "place " << i << " is " << got[i].x << ", " << got[i].y << ", not "
                                               << wanted[i].x << ", " << wanted[i].y;
    return testing::AssertionSuccess();
}

/// The coverage at `offset` from the upper left corner of each pixel, over a ground of 0.
inline std::vector<float> Scan(Mask& mask, int width, int height, CGx2Vector offset = {}) {
    std::vector<float> picture(size_t(width) * height);
    mask.SetFrameRect({0, 0, width, height}, false);
    // The offset moves the sampled row and both ends of the span, while the target row stays y:
    // with 0.5, 0.5 row 2 is sampled at 2.5, from 0.5 to width + 0.5.
    for (int y = 0; y < height; ++y)
        mask.BuildRasterEdges(y + offset.y, offset.x, width + offset.x, width, y, picture.data(), false);
    return picture;
}

} // namespace test_masks
