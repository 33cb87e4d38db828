#include "masks/GxMaskContour.h"

#include <algorithm>
#include <new>
#include <utility>

namespace Tinctora {
namespace {

using CContour = CGxShadingMask::CContour;
using SCrossing = CGxShadingMask::SCrossing;
using SEdgeRecord = CGxShadingMask::SEdgeRecord;
using SVertexPair = CContour::SVertexPair;

/// The band between two samples a and b is a quadrilateral.
enum ECorner : uint8_t { kInnerA, kInnerB, kOuterA, kOuterB };
struct SEdge {
    ECorner from, to;
};
constexpr SEdge kInnerEdge{kInnerA, kInnerB}, kOuterEdge{kOuterA, kOuterB};
constexpr SEdge kSpokeA{kOuterA, kInnerA}, kSpokeB{kOuterB, kInnerB};
constexpr SEdge kDiagonalToB{kOuterA, kInnerB}, kDiagonalToA{kOuterB, kInnerA};
constexpr SEdge kNoEdge{kInnerA, kInnerA}; // no row crosses it

/// A band is scanned in pieces that a row enters and leaves once. A piece's inner edge comes first.
using Piece = std::array<SEdge, 4>;
enum EBandClass : uint32_t { kUnclassified, kConvex, kSplitToB, kSplitToA, kTwisted };
constexpr struct {
    size_t count;
    Piece pieces[2];
} kPiecesOfClass[] = {
    {0, {}},
    {1, {{kInnerEdge, kOuterEdge, kSpokeA, kSpokeB}}},
    {2, {{kInnerEdge, kSpokeA, kDiagonalToB, kNoEdge}, {kDiagonalToB, kOuterEdge, kSpokeB, kNoEdge}}},
    {2, {{kInnerEdge, kSpokeB, kDiagonalToA, kNoEdge}, {kDiagonalToA, kOuterEdge, kSpokeA, kNoEdge}}},
    {1, {{kInnerEdge, kOuterEdge, kDiagonalToA, kDiagonalToB}}},
};

/// Shorter spans have one value.
constexpr float kShortestRamp = 0.001f;

/// Whether `p` and `q` lie on one side of the line from `origin` through `through`.
bool bOnSameSide(CGx2Vector p, CGx2Vector q, CGx2Vector origin, CGx2Vector through) {
    return (fGxCross(p - origin, through - origin) >= 0) == (fGxCross(q - origin, through - origin) >= 0);
}

EBandClass Classify(const SVertexPair& a, const SVertexPair& b) {
    if (!a.bHasBand || !b.bHasBand) return kConvex;
    const bool toALiesOutside = bOnSameSide(a.outer, b.inner, a.inner, b.outer);
    const bool toBLiesOutside = bOnSameSide(b.outer, a.inner, b.inner, a.outer);
    if (!toALiesOutside) return toBLiesOutside ? kSplitToA : kConvex;
    return toBLiesOutside && bOnSameSide(b.outer, a.outer, b.inner, a.inner) ? kTwisted : kSplitToB;
}

bool bMeetsRow(const SVertexPair& a, const SVertexPair& b, double y) {
    const int cornersBelow = (y <= a.inner.y) + (y <= b.inner.y) + (y <= a.outer.y) + (y <= b.outer.y);
    return cornersBelow % 4 != 0;
}

/// The first two crossings of the row with the edges of a piece; answers how many there are.
size_t nCross(const Piece& piece, const SVertexPair& a, const SVertexPair& b, double y, SCrossing (&crossings)[2]) {
    const struct {
        CGx2Vector place;
        double t;
        const SVertexPair& sample;
    } corners[] = {{a.inner, 1, a}, {b.inner, 1, b}, {a.outer, 0, a}, {b.outer, 0, b}};

    size_t count = 0;
    for (const SEdge& edge : piece) {
        const auto &p = corners[edge.from], &q = corners[edge.to];
        if (count == 2 || (y <= p.place.y) == (y <= q.place.y)) continue;
        const double s = (y - p.place.y) / (q.place.y - p.place.y);
        const auto mix = [s](double from, double to) { return float(from + (to - from) * s); };
        crossings[count++] = {mix(p.place.x, q.place.x), mix(p.t, q.t), mix(p.sample.fExponent, q.sample.fExponent),
                              mix(p.sample.fWeight, q.sample.fWeight), edge.from == kInnerA};
    }
    return count;
}

/// Of two that end at one place, the later comes first. Sorting each in as it is found would be quadratic, and a
/// damaged file can put a million into one row.
void SortByRightEnds(std::vector<SEdgeRecord>& records) {
    std::reverse(records.begin(), records.end());
    std::stable_sort(records.begin(), records.end(),
                     [](const SEdgeRecord& a, const SEdgeRecord& b) { return a.right.x < b.right.x; });
}

/// The profile of the feather: from 0 at its outer edge to 1 at its inner. `power` raises to 2 * exponent + 1.
template <class Power>
float fFalloff(float t, float weight, Power power) {
    const float high = std::min(std::max(2 * weight, 0.0f), 1.0f), low = std::min(std::max(2 * weight - 1, 0.0f), 1.0f);
    const float rising = power(t);
    return rising + ((high - low) * t + low) * (1 - rising - power(1 - t));
}

/// Raises `coverage` to the falloff of a span, at `count` places inside it.
void CoverSpan(const SEdgeRecord& span, const float* places, float* coverage, size_t count) {
    const SCrossing left = span.left, right = span.right;
    const bool isRamp = right.x - left.x > kShortestRamp;
    const float perPixel = isRamp ? 1 / (right.x - left.x) : 0, start = isRamp ? 0 : 0.5f;
    const auto cover = [&](auto power) {
        for (size_t i = 0; i < count; ++i) {
            const float share = start + (places[i] - left.x) * perPixel;
            const auto mix = [share](float from, float to) { return from + (to - from) * share; };
            const float exponent = 2 * mix(left.fExponent, right.fExponent) + 1;
            const float value = fFalloff(mix(left.t, right.t), mix(left.fWeight, right.fWeight),
                                         [&](float base) { return power(base, exponent); });
            coverage[i] = std::max(coverage[i], value);
        }
    };
    // Every vignette and most drawn masks have the default exponent, which needs no call of pow.
    if (left.fExponent == 1 && right.fExponent == 1)
        cover([](float base, float) { return base * base * base; });
    else
        cover([](float base, float exponent) { return std::pow(std::max(base, 0.0f), exponent); });
}

/// Whether the two triangles of a band, which part along the diagonal to b, get the weights of the scan.
bool bIsEven(const SVertexPair& a, const SVertexPair& b) {
    constexpr double kNothing = 1.0 / 65536; // the square of 1/256 pixel
    constexpr float kMostDifference = 0.015f;
    constexpr int kSteps = 8;
    const auto meet = [](CGx2Vector p, CGx2Vector q) { return fGxSquaredDistance(p, q) <= kNothing; };
    // Between fewer than four corners there is one triangle, or nothing.
    if (meet(a.inner, b.inner) || meet(a.outer, b.outer) || (meet(a.inner, a.outer) && meet(b.inner, b.outer)))
        return true;
    if (a.bHasBand != b.bHasBand) return false;
    if (const EBandClass bandClass = Classify(a, b); bandClass != kConvex) return bandClass == kSplitToB;

    // Along the edges both ways agree. They differ most on the diagonal, where the triangles have a crease.
    const auto weigh = [](const SCrossing& left, const SCrossing& right, float x) {
        float weight = 0;
        CoverSpan({left, right}, &x, &weight, 1);
        return weight;
    };
    for (int i = 1; i < kSteps; ++i) {
        const double s = double(i) / kSteps;
        const CGx2Vector place = a.outer + (b.inner - a.outer) * s;
        const SCrossing crease = {float(place.x), float(s), float(std::lerp(a.fExponent, b.fExponent, s)),
                                  float(std::lerp(a.fWeight, b.fWeight, s)), 0};
        SCrossing ends[2];
        if (nCross(kPiecesOfClass[kConvex].pieces[0], a, b, place.y, ends) < 2) continue;
        if (ends[1].x < ends[0].x) std::swap(ends[0], ends[1]);
        if (!(std::abs(weigh(ends[0], ends[1], crease.x) - weigh(crease, crease, crease.x)) <= kMostDifference))
            return false;
    }
    return true;
}

/// Lays a contour over what is in `output`. Where it fades it lets through what is there: an adding contour never
/// lowers a weight, and a cutting one never raises it.
void Paint(const float* coverage, float* output, size_t count, bool isPositive) {
    const auto painted = [=](auto covered, auto before) {
        const auto full = decltype(covered){} + 1, adding = covered < full ? covered : full, leaving = full - adding;
        return isPositive ? (before < adding ? adding : before) : (leaving < before ? leaving : before);
    };
    // The compiler keeps the branches of the plain loop.
    using Four [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = float;
    size_t i = 0;
    for (; i + 4 <= count; i += 4) {
        Four& pixels = *reinterpret_cast<Four*>(output + i);
        pixels = painted(*reinterpret_cast<const Four*>(coverage + i), pixels);
    }
    for (; i < count; ++i) output[i] = painted(coverage[i], output[i]);
}

} // namespace

uint32_t CContour::nAppendEdges(std::vector<SEdgeRecord>& records) const {
    try {
        records.insert(records.end(), mEdges.begin(), mEdges.end());
        return uint32_t(mEdges.size());
    } catch (const std::bad_alloc&) {
        return 0;
    }
}

void CContour::ScanRow(double y, double x0, double x1, uint32_t width, uint32_t row, float* output, bool collect) {
    mEdges.clear();
    if (GetOutline().size() < 3) return;

    const auto scanPiece = [&](const Piece& piece, const SVertexPair& a, const SVertexPair& b) {
        SCrossing crossings[2];
        const size_t count = nCross(piece, a, b, y, crossings);
        if (count == 0) return;
        const SCrossing &first = crossings[0], &last = crossings[count - 1];
        const SCrossing &left = last.x < first.x ? last : first, &right = last.x < first.x ? first : last;
        // An inner edge counts wherever it lies: it tells inside from outside.
        if (first.nInner || (left.x != right.x && float(x0) <= right.x && left.x <= float(x1)))
            mEdges.push_back({left, right});
    };
    const SVertexPair* a = &mOutline.back();
    for (SVertexPair& b : mOutline) {
        if (bMeetsRow(*a, b, y)) {
            if (b.nBandClass == kUnclassified) b.nBandClass = Classify(*a, b);
            const auto& band = kPiecesOfClass[b.nBandClass];
            for (size_t i = 0; i < band.count; ++i) scanPiece(band.pieces[i], *a, b);
        }
        a = &b;
    }
    SortByRightEnds(mEdges);
    if (!mEdges.empty() && !collect) ComputeRowCoverage(x0, x1, width, output + size_t(row) * width);
}

bool CContour::bHasEvenFeather() const {
    if (mOutline.empty()) return true;
    const SVertexPair* a = &mOutline.back();
    return std::all_of(mOutline.begin(), mOutline.end(), [&](const SVertexPair& b) {
        const SVertexPair& before = *std::exchange(a, &b);
        return !(before.bHasBand || b.bHasBand) || bIsEven(before, b);
    });
}

void CContour::ComputeRowCoverage(double x0, double x1, uint32_t width, float* output) {
    const float step = float((x1 - x0) / width);
    const auto placeOf = [&](uint32_t i) { return float(x0) + step * float(i); };
    if (width == 0) return;
    // All rows of a frame have the same places.
    if (mRowPlaces.size() != width || mRowPlaces.front() != placeOf(0) || mRowPlaces.back() != placeOf(width - 1)) {
        mRowPlaces.resize(width);
        for (uint32_t i = 0; i < width; ++i) mRowPlaces[i] = placeOf(i);
    }
    const auto countPlaces = [&](auto isBefore) {
        return size_t(std::partition_point(mRowPlaces.begin(), mRowPlaces.end(), isBefore) - mRowPlaces.begin());
    };

    mRowCoverage.assign(width, 0);
    mRowBorders.clear();
    float* const coverage = mRowCoverage.data();
    for (const SEdgeRecord& span : mEdges) {
        const size_t first = countPlaces([&](float x) { return x < span.left.x; });
        const size_t end = countPlaces([&](float x) { return x <= span.right.x; });
        if (first < end) CoverSpan(span, &mRowPlaces[first], coverage + first, end - first);
        if (span.left.nInner || span.right.nInner) mRowBorders.push_back(span.left.nInner ? first : end);
    }
    std::sort(mRowBorders.begin(), mRowBorders.end());
    for (size_t i = 1; i < mRowBorders.size(); i += 2)
        std::fill(coverage + mRowBorders[i - 1], coverage + mRowBorders[i], 1.0f);

    Paint(coverage, output, width, mPositive);
}

} // namespace Tinctora
