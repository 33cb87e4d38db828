/*
 * Turns the points of a closed contour into a chain of samples, each holding a place on the inner
 * line and one on the outer, and answers questions of place, area and crossing from it.
 * UpdateGeometry builds the chain on demand, and the non-const queries reach it directly or
 * through GetOutline. The const ones read the chain as it stands, so it must be up to date before
 * they are called. The last sample lies on the first point, which is why walks around the contour
 * begin with the last sample as the predecessor of the first.
 */
#include "masks/GxMaskContour.h"
#include "masks/GxTessellator.h"

#include <algorithm>
#include <random>

namespace Tinctora {
namespace {

using CContour = CGxShadingMask::CContour;
using CPointPair = CGxShadingMask::CPointPair;
using SVertexPair = CContour::SVertexPair;

/// Each level cuts a piece into four, so a segment has at most 1,024 samples. Its pieces are flat by then, unless it
/// reaches over hundreds of thousands of pixels.
constexpr uint32_t kDeepestLevel = 5;
// Both are squares and get multiplied by the squared fineness. At a fineness of 1, a piece up to 1
// long stays whole, and samples may stray 0.5 from the chord.
constexpr double kShortestSquaredPiece = 1, kSquaredFlatness = 0.25;
/// What is longer leads nowhere near a picture, and no number of samples would make it smooth.
constexpr double kLongestSquaredPiece = 0x1p48;
constexpr int kTriesForInteriorPoint = 1000;

CGx2Vector OnBezier(const CPointPair::SSide& from, const CPointPair::SSide& to, double t) {
    const double u = 1 - t;
    return from.position * (u * u * u) + from.GetNextControl() * (3 * u * u * t) +
           to.GetPreviousControl() * (3 * u * t * t) + to.position * (t * t * t);
}

// A point without a detached outer side gets its inner place twice, so the band has no width
// there. The 0 before the last member leaves the band class undecided until a scan needs it.
SVertexPair SampleOf(const CPointPair& point, double t) {
    const CGx2Vector outer = point.bDetached ? point.outer.position : point.inner.position;
    return {point.inner.position, outer, t, point.fFalloffExponent, point.fFalloffWeight, 0, point.bDetached};
}

// Linear in the curve parameter, not in length along the curve. Weights of 0.2 and 0.6 give 0.3 at
// t = 0.25.
void SetFalloff(SVertexPair& sample, const CPointPair& from, const CPointPair& to) {
    sample.fExponent = from.fFalloffExponent + (to.fFalloffExponent - from.fFalloffExponent) * sample.t;
    sample.fWeight = from.fFalloffWeight + (to.fFalloffWeight - from.fFalloffWeight) * sample.t;
}

// One detached end is enough for a band, which then narrows towards the other end.
SVertexPair SampleBetween(const CPointPair& from, const CPointPair& to, double t) {
    const bool hasBand = from.bDetached || to.bDetached;
    const CGx2Vector inner = OnBezier(from.inner, to.inner, t);
    SVertexPair sample{inner, hasBand ? OnBezier(from.outer, to.outer, t) : inner, t, 0, 0, 0, hasBand};
    SetFalloff(sample, from, to);
    return sample;
}

/// Appends the samples between `a` and `b`, on the segment from one point to the next.
void Subdivide(std::vector<SVertexPair>& outline, const CPointPair& from, const CPointPair& to, const SVertexPair& a,
               const SVertexPair& b, double squaredFineness, uint32_t level) {
    if (level >= kDeepestLevel) return;
    // The longer of the two chords decides, so a short inner line does not keep a long outer one
    // coarse.
    const double squaredLength = std::max(fGxSquaredDistance(a.inner, b.inner), fGxSquaredDistance(a.outer, b.outer));
    // The second test is negated so that a length that is not a number stops the cutting too.
    if (squaredLength <= kShortestSquaredPiece * squaredFineness || !(squaredLength <= kLongestSquaredPiece)) return;

    const auto at = [&](double share) { return SampleBetween(from, to, a.t + (b.t - a.t) * share); };
    // Three probes, because the middle of an S-shaped curve can lie on the chord while its
    // quarters are far off it.
    const SVertexPair quarters[] = {at(0.25), at(0.5), at(0.75)};
    const auto isOnChord = [&](const SVertexPair& sample) {
        return fGxSquaredLineDistance(sample.inner, a.inner, b.inner) <= kSquaredFlatness * squaredFineness &&
               fGxSquaredLineDistance(sample.outer, a.outer, b.outer) <= kSquaredFlatness * squaredFineness;
    };
    if (std::all_of(std::begin(quarters), std::end(quarters), isOnChord)) return;

    // Samples go in by rising t, each after those of the piece before it. Neither `a` nor `b` is
    // appended here: the caller adds `b`, and `a` ended the piece before. The pointers go to
    // locals, never into `outline`, whose growth would leave them dangling.
    const SVertexPair* start = &a;
    for (const SVertexPair& sample : quarters) {
        Subdivide(outline, from, to, *start, sample, squaredFineness, level + 1);
        outline.push_back(sample);
        start = &sample;
    }
    Subdivide(outline, from, to, *start, b, squaredFineness, level + 1);
}

/// By Heron's formula, whose radicand rounding takes below 0 for points on a line.
double fTriangleArea(CGx2Vector p, CGx2Vector q, CGx2Vector r) {
    const double a = (q - p).fGetLength(), b = (r - q).fGetLength(), c = (p - r).fGetLength(), s = (a + b + c) / 2;
    return std::sqrt(std::max(s * (s - a) * (s - b) * (s - c), 0.0));
}

// Counts the edges that a ray towards greater x crosses; an odd count means inside. The outline
// must not be empty.
bool bEncloses(const std::vector<SVertexPair>& outline, CGx2Vector point) {
    bool isInside = false;
    CGx2Vector a = outline.back().inner;
    for (const SVertexPair& sample : outline) {
        const CGx2Vector b = sample.inner;
        // Since both ends are compared with the same `<=`, a corner on the ray counts once and a
        // level edge not at all, so the division never has a zero divisor. For the point (1, 1),
        // the edge from (0, 0) to (4, 2) is met at x = 2, which flips the answer.
        if ((point.y <= a.y) != (point.y <= b.y) && a.x + (b.x - a.x) * (point.y - a.y) / (b.y - a.y) > point.x)
            isInside = !isInside;
        a = b;
    }
    return isInside;
}

} // namespace

// Everything derived from the outline is dropped along with it. Fewer than two points leave the
// outline empty.
void CContour::UpdateGeometry() {
    if (mGeometryValid) return;
    mOutline.clear();
    mTessellated = false;
    mTriangles.Invalidate();
    mSuitsTriangles.reset();
    for (size_t i = 0; i < Points().size() && Points().size() > 1; ++i) {
        CPointPair &from = Points()[i], &to = PointAfter(i);
        // A segment owns the samples after its start up to and including its end. If the first of
        // four segments gets three extra samples and the others are straight, the links are 0, 4,
        // 5 and 6, and the outline has 7 samples.
        from.nOutlineLink = uint32_t(mOutline.size());
        if (from.bSpline || to.bSpline)
            Subdivide(mOutline, from, to, SampleOf(from, 0), SampleOf(to, 1), mFineness * mFineness, 0);
        mOutline.push_back(SampleOf(to, 1));
    }

    // Turned inside out, so that the first sample sets both corners. An empty outline keeps them
    // that way, with least above greatest.
    mLeast = {DBL_MAX, DBL_MAX};
    mGreatest = -mLeast;
    for (const SVertexPair& sample : mOutline) {
        mLeast = {std::min(mLeast.x, sample.inner.x), std::min(mLeast.y, sample.inner.y)};
        mGreatest = {std::max(mGreatest.x, sample.inner.x), std::max(mGreatest.y, sample.inner.y)};
    }
    mGeometryValid = true;
}

// Fineness only ever falls. From 1, a pixel of 0.5 changes nothing, while one of 0.25 sets it to
// 0.5 and makes the next query rebuild the outline.
void CContour::RefineFor(double pixel) {
    constexpr double kMostError = 2; // at twice the size, half a pixel becomes a whole one, and that will do
    if (!(kMostError * pixel < mFineness)) return;
    mFineness = kMostError * pixel;
    mGeometryValid = false;
}

const std::vector<SVertexPair>& CContour::GetOutline() {
    UpdateGeometry();
    return mOutline;
}

// These bounds hold the inner line alone; the outer one may reach beyond them.
void CContour::GetBounds(CGx2Vector& least, CGx2Vector& greatest) {
    UpdateGeometry();
    least = mLeast;
    greatest = mGreatest;
}

size_t CContour::nGetSegmentEnd(size_t index) const {
    return index + 1 < Points().size() ? Points()[index + 1].nOutlineLink : mOutline.size();
}

// Places stay as they are, so the samples, their band classes and the interior tessellation remain
// valid. With outdated geometry there is nothing to do, as the rebuild reads the new falloff
// itself.
void CContour::UpdateOutlineFalloff() {
    if (!mGeometryValid || mOutline.empty()) return;
    for (size_t i = 0; i < Points().size(); ++i)
        for (size_t sample = Points()[i].nOutlineLink; sample < nGetSegmentEnd(i); ++sample)
            SetFalloff(mOutline[sample], Points()[i], PointAfter(i));
    mTriangles.Invalidate();
    mSuitsTriangles.reset();
}

// With fewer than three samples, `index` and `parameter` are left untouched, so callers must set
// them beforehand. If nothing lies within `maxDistance`, the result is the query, with index -1
// and parameter 0.
void CContour::NearestOutlinePoint(CGx2Vector& result, CGx2Vector query, double maxDistance, bool innerLine, int* index,
                                   double* parameter) {
    result = query;
    if (GetOutline().size() < 3) return;
    struct SHit {
        CGx2Vector place;
        int index;
        double parameter;
    };
    const auto line = innerLine ? &SVertexPair::inner : &SVertexPair::outer;
    const SVertexPair* previous = &mOutline.back();
    SHit best{previous->*line, int(Points().size()) - 1, previous->t};
    const auto consider = [&](const SHit& hit) {
        if (fGxSquaredDistance(query, hit.place) < fGxSquaredDistance(query, best.place)) best = hit;
    };

    for (size_t i = 0; i < Points().size(); ++i) {
        // The sample before belongs to the previous segment and carries its t of 1. On this
        // segment the same place has t = 0, hence a separate variable.
        double startT = 0;
        for (size_t s = Points()[i].nOutlineLink; s < nGetSegmentEnd(i); ++s) {
            const SVertexPair& sample = mOutline[s];
            consider({sample.*line, int(i), sample.t});
            const CGx2Vector back = previous->*line - sample.*line;
            // Measured from the sample backwards: on a straight segment, a share of 0.25 gives t =
            // 0.75. A piece without length yields 0 / 0, which fails both comparisons below.
            const double share = fGxDot(query - sample.*line, back) / back.fGetSquaredLength();
            if (share > 0 && share <= 1)
                consider({sample.*line + back * share, int(i), sample.t + (startT - sample.t) * share});
            previous = &sample;
            startT = sample.t;
        }
    }

    if (!((query - best.place).fGetLength() <= maxDistance)) best = {query, -1, 0};
    result = best.place;
    if (index) *index = best.index;
    if (parameter) *parameter = best.parameter;
}

// Any side but kInner and kOuter tries both lines. The nearer one wins, and the outer one on a
// tie.
bool CContour::bSnap(CGx2Vector& result, CGx2Vector query, double maxDistance, uint32_t side, int& index,
                     double& parameter) {
    result = query;
    index = -1;
    if (side != kOuter) NearestOutlinePoint(result, query, maxDistance, true, &index, &parameter);
    if (side == kInner) return index >= 0;

    CGx2Vector outer;
    int outerIndex = -1;
    double outerParameter = 0;
    NearestOutlinePoint(outer, query, maxDistance, false, &outerIndex, &outerParameter);
    if (outerIndex >= 0 && (index < 0 || fGxSquaredDistance(query, outer) <= fGxSquaredDistance(query, result))) {
        result = outer;
        index = outerIndex;
        parameter = outerParameter;
    }
    return index >= 0;
}

// Six vertices make triangles 012 and 345 as a list. Four make 012 and 123 as a strip, or 012 and
// 023 as a fan.
void CContour::SPrimitive::ForEachTriangle(const std::function<void(CGx2Vector, CGx2Vector, CGx2Vector)>& visit) const {
    const bool isFan = nType != kTriangles && nType != kStrip;
    for (size_t i = 2; i < vertices.size(); i += nType == kTriangles ? 3 : 1)
        visit(vertices[isFan ? 0 : i - 2], vertices[i - 1], vertices[i]);
}

const std::vector<CContour::SPrimitive>& CContour::Tessellate() {
    // Has to come before the test, because a rebuild clears mTessellated.
    UpdateGeometry();
    if (mTessellated) return mPrimitives;
    std::vector<CGx2Vector> polygon;
    for (const SVertexPair& sample : mOutline) polygon.push_back(sample.inner);
    SGxTessellation interior = polygon.empty() ? SGxTessellation() : GxTessellate(polygon);
    mPrimitives = std::move(interior.primitives);
    mCombinedVertices = interior.nCombinedVertices;
    mTessellated = true;
    return mPrimitives;
}

// Sweeps the edges by rising y and tests each against those that still reach its top.
bool CContour::bHasCrossingEdges() const {
    struct SEdge {
        CGx2Vector from, to;
        double top, bottom;

        /// Whether the other's ends lie on different sides of its line.
        bool bParts(const SEdge& other) const {
            // Strict signs leave out edges that merely touch, such as neighbours with a common
            // end.
            const double a = fGxCross(to - from, other.from - from), b = fGxCross(to - from, other.to - from);
            return (a < 0 && b > 0) || (a > 0 && b < 0);
        }
    };
    std::vector<SEdge> edges;
    CGx2Vector from = mOutline.empty() ? CGx2Vector() : mOutline.back().inner;
    for (const SVertexPair& sample : mOutline) {
        const CGx2Vector to = sample.inner;
        // A NaN would also break the ordering that the sort relies on.
        if (!std::isfinite(to.x) || !std::isfinite(to.y)) return true;
        edges.push_back({from, to, std::min(from.y, to.y), std::max(from.y, to.y)});
        from = to;
    }
    std::sort(edges.begin(), edges.end(), [](const SEdge& a, const SEdge& b) { return a.top < b.top; });

    std::vector<const SEdge*> open;
    for (const SEdge& edge : edges) {
        std::erase_if(open, [&](const SEdge* other) { return other->bottom < edge.top; });
        // One test alone only shows that the ends lie on both sides of an endless line, so each
        // edge must part the other.
        if (std::any_of(open.begin(), open.end(),
                        [&](const SEdge* other) { return edge.bParts(*other) && other->bParts(edge); }))
            return true;
        open.push_back(&edge);
    }
    return false;
}

// Triangle areas have no sign, so winding cannot cancel them. The feather adds nothing.
double CContour::fGetArea() {
    double area = 0;
    for (const SPrimitive& primitive : Tessellate())
        primitive.ForEachTriangle([&](CGx2Vector p, CGx2Vector q, CGx2Vector r) { area += fTriangleArea(p, q, r); });
    return area;
}

// Can fail for a thin contour: one that fills 1% of its bounds is missed about 4 times in 100,000.
// `point` then holds the last try.
bool CContour::bFindInteriorPoint(CGx2Vector& point) {
    if (GetOutline().size() < 3) return false;
    thread_local std::minstd_rand random;
    std::uniform_real_distribution<double> share;
    for (int i = 0; i < kTriesForInteriorPoint; ++i) {
        point = mLeast + (mGreatest - mLeast) * CGx2Vector{share(random), share(random)};
        if (bEncloses(mOutline, point)) return true;
    }
    return false;
}

} // namespace Tinctora
