/*
 * Turns a contour into triangles and sorts them into square tiles, so that work on a tile can keep
 * to the triangles listed for it. Start lays out an empty tile grid, AddTriangle stores edge
 * functions and vertex values as a record, and AddToRows enters the record's number in the tiles
 * it may touch. Lists lie in pages holding one block per tile; a tile whose block is full goes on
 * in the next page. BuildTriangleBins feeds in the feather band and the tessellated inside, and
 * reuses the bins while the raster stays the same.
 */
#include "masks/GxMaskTriangles.h"

#include "masks/GxMaskContour.h"

#include <algorithm>
#include <new>

namespace Tinctora {
namespace {

constexpr float kThinnestTriangle = 1.0f / 256;
constexpr double kPixelCentre = 0.5;
// A squared distance, so scale and offset may be off by about 0.00003.
constexpr double kSameRaster = 1e-9;
// The last entry of a block is a count while the block fills, and an ordinary triangle once it is
// full.
constexpr uint32_t kCountEntry = CGxMaskTriangles::kBlockSize - 1;

/// The least and the greatest of some numbers.
struct SExtent {
    // Starting the wrong way round lets the first Add set both ends, and an empty extent has no
    // effect when merged by min and max.
    double low = DBL_MAX, high = -DBL_MAX;
    int count = 0;

    void Add(double value) {
        low = std::min(low, value);
        high = std::max(high, value);
        ++count;
    }
};

/// False when the block is full.
bool bAddToBlock(uint32_t* block, uint32_t triangle) {
    constexpr uint32_t kNone = CGxMaskTriangles::kNone;
    uint32_t& last = block[kCountEntry];
    // While the entry before the last is empty, the last one is the count, with kNone for zero. In
    // a block of four, two triangles leave the count 2 in entry 3; the third fills entry 2 and
    // sets entry 3 back to kNone; the fourth takes entry 3 itself, and a fifth is refused.
    if (block[kCountEntry - 1] == kNone) {
        const uint32_t count = last == kNone ? 0 : last;
        block[count] = triangle;
        last = count + 1 == kCountEntry ? kNone : count + 1;
        return true;
    }
    if (last != kNone) return false;
    last = triangle;
    return true;
}

} // namespace

bool CGxMaskTriangles::bIsBuiltFor(uint32_t width, uint32_t height, CGx2Vector scale, CGx2Vector offset) const {
    return mValid && width == mWidth && height == mHeight && fGxSquaredDistance(scale, mScale) < kSameRaster &&
           fGxSquaredDistance(offset, mOffset) < kSameRaster;
}

void CGxMaskTriangles::Start(uint32_t width, uint32_t height, CGx2Vector scale, CGx2Vector offset,
                             size_t expectedTriangles) {
    // Stays false if an allocation below throws, so bIsBuiltFor won't accept half-made bins.
    mValid = false;
    mWidth = width;
    mHeight = height;
    mScale = scale;
    mOffset = offset;
    mTilesAcross = uint32_t((uint64_t(width) + kTileSize - 1) / kTileSize);
    mTilesDown = uint32_t((uint64_t(height) + kTileSize - 1) / kTileSize);
    mPages = uint32_t(std::max<size_t>(nGetPageSize() ? expectedTriangles / nGetPageSize() : 0, 1));
    mRecords.clear();
    mRecords.reserve(expectedTriangles);
    mBins.assign(mPages * nGetPageSize(), kNone);
    mValid = true;
}

void CGxMaskTriangles::AddToTile(uint32_t tile, uint32_t triangle) {
    // Tries the tile's block page by page and appends a page when they are all full. If there is
    // no memory for it, this tile goes without the triangle.
    for (size_t page = 0;; ++page) {
        if (page == mPages) {
            try {
                mBins.resize(mBins.size() + nGetPageSize(), kNone);
            } catch (const std::bad_alloc&) {
                return;
            }
            ++mPages;
        }
        if (bAddToBlock(&mBins[page * nGetPageSize() + size_t(tile) * kBlockSize], triangle)) return;
    }
}

/// Empty when the pixels from `low` to `high` miss the grid.
CGxMaskTriangles::STileRange CGxMaskTriangles::GetTileRange(double low, double high, uint32_t tiles) {
    // Widens by half a pixel on both sides. With tiles of 16 pixels, 16.2 to 31.8 gives floor(15.7
    // / 16) = 0 to floor(32.3 / 16) = 2. The limits reach one step past the grid, so a triangle
    // before it gets 0 to -1, an empty range. Clamping comes before the conversion, which huge
    // values would overflow.
    return {int64_t(std::clamp(std::floor((low - kPixelCentre) / kTileSize), 0.0, double(tiles))),
            int64_t(std::clamp(std::floor((high + kPixelCentre) / kTileSize), -1.0, tiles - 1.0))};
}

void CGxMaskTriangles::AddToRows(const std::array<SCorner, 3>& corners, STileRange columns, STileRange rows,
                                 uint32_t triangle) {
    // Band r reaches from where a device samples the first pixels of tile row r to those of the next. Its extent comes
    // from the corners in it and from where the edges leave it below; where they enter, the band above knows.
    const auto lineOf = [](int64_t band) { return double(band) * kTileSize + kNudge.y; };
    const auto extentOf = [&](int64_t band) {
        const double top = lineOf(band), bottom = lineOf(band + 1);
        SExtent extent;
        for (size_t i = 0; i < corners.size(); ++i) {
            const CGx2Vector p{corners[i].x, corners[i].y}, q{corners[(i + 1) % 3].x, corners[(i + 1) % 3].y};
            // The ends lie on different sides of the line, so the divisor isn't zero. An edge from
            // (40, 0) to (0, 32) crosses y = 16 at 40 - 40 * 16 / 32 = 20.
            if ((p.y < bottom) != (q.y < bottom)) extent.Add(p.x + (q.x - p.x) * (bottom - p.y) / (q.y - p.y));
            if (top <= p.y && p.y < bottom) extent.Add(p.x);
        }
        return extent;
    };

    // Begins one band early, because a triangle cut off by the top of the grid enters the first
    // row through that band's bottom line.
    SExtent above = extentOf(rows.first - 1);
    for (int64_t row = rows.first; row <= rows.last; ++row) {
        const SExtent here = extentOf(row);
        if (rows.first != rows.last) {
            if (here.count == 0) continue;
            columns = GetTileRange(std::min(above.low, here.low), std::max(above.high, here.high), mTilesAcross);
        }
        for (int64_t column = columns.first; column <= columns.last; ++column)
            AddToTile(uint32_t(row * mTilesAcross + column), triangle);
        above = here;
    }
}

void CGxMaskTriangles::AddTriangle(const SVertex& first, const SVertex& second, const SVertex& third) {
    std::array<const SVertex*, 3> vertices = {&first, &second, &third};
    std::array<SCorner, 3> p;
    SExtent across, down;
    for (size_t i = 0; i < p.size(); ++i) {
        const CGx2Vector place = vertices[i]->position * mScale + mOffset + kNudge;
        p[i] = {float(place.x), float(place.y)};
        if (!std::isfinite(p[i].x) || !std::isfinite(p[i].y)) return;
        across.Add(p[i].x);
        down.Add(p[i].y);
    }
    if (across.high - across.low < kThinnestTriangle || down.high - down.low < kThinnestTriangle) return;
    const STileRange columns = GetTileRange(across.low, across.high, mTilesAcross);
    const STileRange rows = GetTileRange(down.low, down.high, mTilesDown);
    if (columns.first > columns.last || rows.first > rows.last) return;

    const auto fromFirst = [&](size_t i) { return CGx2Vector{double(p[i].x) - p[0].x, double(p[i].y) - p[0].y}; };
    // Gives the records one winding, so that edge functions have the same sign inside. The
    // vertices must move along, or coverage and falloff would go to the wrong corner.
    if (fGxCross(fromFirst(1), fromFirst(2)) > 0) {
        std::swap(p[1], p[2]);
        std::swap(vertices[1], vertices[2]);
    }
    SRecord& record = mRecords.emplace_back();
    for (size_t i = 0; i < p.size(); ++i) {
        // Edge i lies opposite corner i. For corners (0, 0), (0, 4) and (4, 0), edge 0 gets a =
        // -4, b = -4, c = 16: zero at both its ends and 16 at corner 0.
        const SCorner from = p[(i + 1) % 3], to = p[(i + 2) % 3];
        // In floats the two products would cancel for an edge that passes near the origin, and leave a crack there.
        const double a = double(to.y) - from.y, b = double(from.x) - to.x;
        record.edges[i] = {float(a), float(b), float(-(b * to.y + a * to.x))};
        record.coverage[i] = float(vertices[i]->fCoverage);
        record.exponent[i] = float(vertices[i]->fExponent);
        record.weight[i] = float(vertices[i]->fWeight);
    }
    AddToRows(p, columns, rows, uint32_t(mRecords.size() - 1));
}

// The tests run while no answer is stored, with the tessellator last. The comma makes sure that
// mCombinedVertices is read after Tessellate.
bool CGxShadingMask::CContour::bSuitsTriangles() {
    UpdateGeometry();
    // The tessellator finds crossings too, but takes minutes for a tangle of thousands.
    if (!mSuitsTriangles)
        mSuitsTriangles = bHasEvenFeather() && !bHasCrossingEdges() && (Tessellate(), mCombinedVertices == 0);
    return *mSuitsTriangles;
}

const CGxMaskTriangles& CGxShadingMask::CContour::BuildTriangleBins(uint32_t width, uint32_t height, CGx2Vector scale,
                                                                    CGx2Vector offset) {
    Tessellate();
    if (mTriangles.bIsBuiltFor(width, height, scale, offset)) return mTriangles;

    size_t expected = 0;
    // A sample with a band gives one triangle with the next sample and one with the previous.
    for (const SVertexPair& sample : mOutline) expected += sample.bHasBand ? 2 : 0;
    for (const SPrimitive& primitive : mPrimitives) primitive.ForEachTriangle([&](auto...) { ++expected; });
    mTriangles.Start(width, height, scale, offset, expected);

    using SVertex = CGxMaskTriangles::SVertex;
    const auto inner = [](const SVertexPair& s) { return SVertex{s.inner, 1, s.fExponent, s.fWeight}; };
    const auto outer = [](const SVertexPair& s) { return SVertex{s.outer, 0, s.fExponent, s.fWeight}; };
    for (size_t i = 0; i < mOutline.size(); ++i) {
        // The modulo joins the last sample to the first. Two samples with bands span a quad, cut
        // from the outer point of c to the inner point of d; where one of them has no band, a
        // single triangle closes the end.
        const SVertexPair &c = mOutline[i], &d = mOutline[(i + 1) % mOutline.size()];
        if (c.bHasBand) mTriangles.AddTriangle(inner(c), outer(c), inner(d));
        if (d.bHasBand) mTriangles.AddTriangle(c.bHasBand ? outer(c) : inner(c), outer(d), inner(d));
    }
    for (const SPrimitive& primitive : mPrimitives)
        primitive.ForEachTriangle([&](CGx2Vector p, CGx2Vector q, CGx2Vector r) {
            mTriangles.AddTriangle({p, 1, 1, 1}, {q, 1, 1, 1}, {r, 1, 1, 1});
        });
    return mTriangles;
}

} // namespace Tinctora
