#pragma once

#include "masks/Gx2Vector.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Tinctora {

/** A contour as a device rasterises it: triangles in pixels, and for each tile of the raster those that may touch it.
 *
 *  The bins are pages of one block for each tile, row by row. A block has room for 256 indices of triangles. While
 *  entry 254 is `kNone`, entry 255 counts them (`kNone` for 0); after that it is the last index, or `kNone`. */
class CGxMaskTriangles {
public:
    static constexpr uint32_t kTileSize = 32;
    static constexpr uint32_t kBlockSize = 256;
    static constexpr uint32_t kNone = 0xFFFFFFFF;
    /// Added to every vertex, so that edges at whole and half pixels miss the pixels' centres.
    static constexpr CGx2Vector kNudge{0.11, 0.17};

    struct SVertex {
        CGx2Vector position;
        double fCoverage;
        double fExponent;
        double fWeight;
    };
    /// Edge i lies opposite vertex i. Its function `a * x + b * y + c` is positive inside, and in proportion to the
    /// weight of that vertex.
    struct SRecord {
        struct {
            float a, b, c;
        } edges[3];
        float coverage[3];
        float exponent[3];
        float weight[3];
    };
    static_assert(sizeof(SRecord) == 72);

    /// Empties the tables for a raster whose pixels are `position * scale + offset`.
    void Start(uint32_t width, uint32_t height, CGx2Vector scale, CGx2Vector offset, size_t expectedTriangles);
    bool bIsBuiltFor(uint32_t width, uint32_t height, CGx2Vector scale, CGx2Vector offset) const;
    void Invalidate() { mValid = false; }

    /// Leaves out a triangle that is off the raster, or thinner than 1/256 pixel.
    void AddTriangle(const SVertex& first, const SVertex& second, const SVertex& third);
    /// When the tile's blocks are full, every tile gets one more.
    void AddToTile(uint32_t tile, uint32_t triangle);

    const std::vector<SRecord>& GetRecords() const { return mRecords; }
    const std::vector<uint32_t>& GetBins() const { return mBins; }
    uint32_t nGetTilesAcross() const { return mTilesAcross; }
    uint32_t nGetTilesDown() const { return mTilesDown; }
    uint32_t nGetPagesPerTile() const { return mPages; }

private:
    struct SCorner {
        float x, y;
    };
    /// Both ends belong to it.
    struct STileRange {
        int64_t first, last;
    };

    size_t nGetPageSize() const { return size_t(mTilesAcross) * mTilesDown * kBlockSize; }
    static STileRange GetTileRange(double low, double high, uint32_t tiles);
    void AddToRows(const std::array<SCorner, 3>& corners, STileRange columns, STileRange rows, uint32_t triangle);

    bool mValid = false;
    CGx2Vector mScale;
    CGx2Vector mOffset;
    uint32_t mWidth = 0;
    uint32_t mHeight = 0;
    uint32_t mTilesAcross = 0;
    uint32_t mTilesDown = 0;
    uint32_t mPages = 1;
    std::vector<SRecord> mRecords;
    std::vector<uint32_t> mBins;
};

} // namespace Tinctora
