/*
 * Changes the number of entries in a table by laying a smooth curve through the old ones and
 * reading it at new, evenly spaced places. A cube is treated as lines along red, then green, then
 * blue. The same code lengthens short rows after loading, and a row can also be drawn from a cube.
 */
#include "grading/Gx3DLUT.h"

#include "masks/GxAnimation.h"

#include <algorithm>

namespace Tinctora {

namespace {

constexpr uint32_t kShortestSmoothRow = 128;

double fPosition(size_t index, size_t count) { return count > 1 ? double(index) / double(count - 1) : 0; }

/// The entries along one axis of a table.
struct SAxis {
    size_t count;
    size_t stride; ///< in floats
};

/// `destination` may be `source`.
void ResampleLine(float* destination, SAxis to, const float* source, SAxis from, CGxAnimation& curve) {
    // All keys of a channel are set before its first result is written, which is what lets source
    // and destination be the same line.
    for (size_t channel = 0; channel < 3; ++channel) {
        curve.RemoveAllKeys();
        for (size_t i = 0; i < from.count; ++i)
            if (curve.nSetKey(source[i * from.stride + channel], fPosition(i, from.count)) < 0) throw std::bad_alloc();
        for (size_t i = 0; i < to.count; ++i)
            destination[i * to.stride + channel] = float(curve.fEvaluate(fPosition(i, to.count)));
    }
    for (size_t i = 0; i < to.count; ++i) destination[i * to.stride + 3] = 1;
}

/// Along red, green and blue in turn. `destination` has planes enough for the larger size.
void ResampleCube(float* destination, size_t to, const float* source, size_t from, CGxAnimation& curve) {
    const size_t row = 4 * to, plane = row * to;
    // Room for one blue plane after the red pass: `from` rows that already have `to` entries each.
    std::vector<float> rows(from * row);
    for (size_t b = 0; b < from; ++b) {
        for (size_t g = 0; g < from; ++g)
            ResampleLine(&rows[g * row], {to, 4}, source + 4 * (b * from + g) * from, {from, 4}, curve);
        for (size_t r = 0; r < to; ++r)
            ResampleLine(destination + b * plane + 4 * r, {to, row}, &rows[4 * r], {from, row}, curve);
    }
    // After the loop above `from` planes are filled. The blue pass turns them into `to` planes in
    // place, so the destination must hold the larger of the two numbers.
    for (float* line = destination; line < destination + plane; line += 4)
        ResampleLine(line, {to, plane}, line, {from, plane}, curve);
}

} // namespace

// The row never has fewer entries than the cube has along an edge. Null means that this is no
// cube, that the size is not allowed or that memory ran out.
std::unique_ptr<CGx3DLUT> CGx3DLUT::poExtract1DLUT(uint32_t size) const {
    if (!mIs3D) return nullptr;
    size = std::max(size, mSize);
    std::unique_ptr<CGx3DLUT> row(new (std::nothrow) CGx3DLUT);
    if (!row || !row->bSetSize(size, /*is3D=*/false)) return nullptr;

    float* entry = row->pfGetWritableTable();
    for (uint32_t i = 0; i < size; ++i, entry += 4) {
        for (size_t c = 0; c < 3; ++c) {
            // One channel climbs through its domain while the other two rest at their minimum, and
            // only the result of the climbing channel is kept.
            Float4 point = mDomain.minimum;
            point[c] = float(point[c] + fPosition(i, size) * (mDomain.maximum[c] - point[c]));
            Apply(point.data());
            entry[c] = point[c];
        }
        entry[3] = 1;
    }
    row->SetDomain(mDomain.minimum, mDomain.maximum);
    return row;
}

// The new table is built aside, so a failure leaves the LUT as it was.
bool CGx3DLUT::bResample(uint32_t size) try {
    if (size == mSize) return true;
    if (size == 0 || !mTable || !bIsAllowedSize(size, mIs3D)) return false;
    // Going from 33 to 17 takes 33 * 17 * 17 entries, though only the first 17 planes count in the
    // end.
    std::shared_ptr<float[]> table = poAllocate(mIs3D ? size_t{std::max(size, mSize)} * size * size : size);
    if (!table) return false;

    CGxAnimation curve(CGxAnimation::kFiniteDiff, CGxAnimation::kValue);
    if (mIs3D)
        ResampleCube(table.get(), size, mTable.get(), mSize, curve);
    else
        ResampleLine(table.get(), {size, 4}, mTable.get(), {mSize, 4}, curve);
    ReplaceTable(std::move(table));
    mSize = size;
    // The minimum and maximum stay, but the factors derived from them depend on the size that has
    // just changed.
    SetDomain(mDomain.minimum, mDomain.maximum);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

bool CGx3DLUT::bUpsample1D() {
    if (mIs3D || mSize >= kShortestSmoothRow) return true;
    // Rounds up to a multiple of the present size: 17 entries become 8 * 17 = 136, and 100 become
    // 200.
    return mSize > 0 && bResample((kShortestSmoothRow + mSize - 1) / mSize * mSize);
}

} // namespace Tinctora
