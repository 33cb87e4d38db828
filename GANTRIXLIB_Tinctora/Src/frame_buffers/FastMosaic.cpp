/*
 * Makes a planar RGB picture of half the size from a raw mosaic, and a mosaic from a planar RGB
 * picture. Both directions take the place of each colour from kCells, whose entries also serve as
 * plane numbers. bDeBayerDraft builds its result in a separate picture and swaps it in last, so a
 * failure leaves this buffer as it was. bMosaic makes its checks before it writes, and then puts
 * one raw plane in the place of the three.
 */
#include "frame_buffers/GxFastFrameBuffer.h"

#include "services/GxSharedBuffer.h"

#include <algorithm>

namespace {

using Buffer = CGxFastFrameBuffer;

// The values are used as indices of planes, so they must keep the order of a planar RGB picture.
enum EPlane : uint32_t { kRed, kGreen, kBlue };

/// By pattern, the colours of a cell's two rows.
constexpr EPlane kCells[][2][2] = {
    {},
    {{kGreen, kBlue}, {kRed, kGreen}},
    {{kBlue, kGreen}, {kGreen, kRed}},
    {{kRed, kGreen}, {kGreen, kBlue}},
    {{kGreen, kRed}, {kBlue, kGreen}},
};

// kCells is indexed by the pattern and its entry 0 is empty, so this test has to come before the
// table is read.
bool IsPattern(uint32_t nPattern) { return nPattern >= GxBayerPattern::kGBRG && nPattern <= GxBayerPattern::kGRBG; }

void MakePixelsOfCells(const Buffer& mosaic, Buffer& picture) {
    const Buffer::SFormat& format = mosaic.GetFormat();
    // Mirroring exchanges the columns of a cell only when the width is even. With an odd width the
    // first and the last column have the same place in their cells, and the pattern stays.
    uint32_t nPattern = mosaic.nGetBayerPattern();
    // The pattern is that of the picture as it is seen.
    if (format.bMirrored && format.nWidth % 2 == 0) nPattern = GxBayerPattern::nExchangeColumns(nPattern);
    if (format.bBottomUp) nPattern = GxBayerPattern::nExchangeRows(nPattern);
    // Cells count from the top of the picture, so the row that is left over is the bottom one.
    const uint32_t nSkipped = format.bBottomUp ? format.nHeight % 2 : 0;

    // The kernel wants first the row that does not start with green.
    const auto& cell = kCells[nPattern];
    // For {{green, blue}, {red, green}} nFirst is 1: the row of red and green goes first, and the
    // planes are red, green, blue. The row that starts with green has its other colour in the
    // second column, hence cell[nSecond][1].
    const uint32_t nFirst = cell[0][0] == kGreen, nSecond = 1 - nFirst;
    const Buffer::RecipePtr split = Buffer::ptMakeDeBayerRecipe(format.nPrecision);
    // Two units of the mosaic make one of the picture, so the second bound keeps the kernel within
    // the picture's rows.
    const size_t nUnits = std::min(format.nGetLineUnits(), 2 * picture.GetFormat().nGetLineUnits());
    for (uint32_t y = 0; y < picture.GetFormat().nHeight; ++y) {
        // Of 5 rows stored bottom up, row 0 is skipped and the cells are rows 1 and 2, then 3 and
        // 4.
        const uint32_t nRow = nSkipped + 2 * y;
        const void* const rows[] = {mosaic.pGetRow(0, nRow + nFirst), mosaic.pGetRow(0, nRow + nSecond)};
        void* planes[] = {picture.pGetRow(cell[nFirst][0], y), picture.pGetRow(kGreen, y),
                          picture.pGetRow(cell[nSecond][1], y)};
        split->Run(planes, rows, nUnits);
    }
}

} // namespace

bool CGxFastFrameBuffer::bDeBayerDraft(bool bPlanarOutput, bool bHalfSize) {
    if (!bHoldsPixels() || !IsPattern(mBayerPattern)) return false;
    const Ptr mosaic = poClone(kCloneShare);
    mosaic->SetDeferred(false);
    // A precision without a kernel of its own is brought to 8 bits on the clone, and the picture
    // then has 8 bits too.
    if (!ptMakeDeBayerRecipe(mFormat.nPrecision) && !mosaic->bConvertPrecision(GxPrecision::k8Bit)) return false;

    // A mosaic without a whole cell gives no valid format.
    CGxFastFrameBuffer picture(mFormat.nWidth / 2, mFormat.nHeight / 2, true, mosaic->mFormat.nPrecision,
                               GxColorModel::kRGB, GxChannelOrder::kRGB, mFormat.bBottomUp, mFormat.bMirrored);
    if (!picture.bAllocate()) return false;
    MakePixelsOfCells(*mosaic, picture);
    if (!bPlanarOutput && !picture.bSetPlanar(false)) return false;
    // Boxes reach the full size only by doubling both sides, so a mosaic with an odd side can be
    // had only at half size.
    if (!bHalfSize && !picture.bResize(mFormat.nWidth, mFormat.nHeight, kFilterBox, kFilterBox)) return false;
    Swap(picture);
    return true;
}

bool CGxFastFrameBuffer::bMosaic(uint32_t nPattern, bool bReuseGreenPlane, bool bAllowAlpha) {
    const uint32_t nModel = mFormat.nColorModel;
    // A raw buffer keeps its pixels and only gets the pattern. One that already has another
    // pattern is refused.
    if (nModel == GxColorModel::kRaw || (nModel == GxColorModel::kRawAlpha && !bAllowAlpha))
        return (mBayerPattern == GxBayerPattern::kNone || mBayerPattern == nPattern) && bSetBayerPattern(nPattern);

    const bool bIsRGB = nModel == GxColorModel::kRGB || (nModel == GxColorModel::kRGBA && bAllowAlpha);
    if (!bIsRGB || !bHoldsPixels() || !mFormat.bPlanar || mFormat.bBottomUp || mFormat.bMirrored ||
        !IsPattern(nPattern))
        return false;
    // Writing over the green plane loses no row that is still needed, because row y is made only
    // from rows y of the other planes and of green itself.
    const PlaneRef raw = bReuseGreenPlane ? mPlanes[kGreen] : NewPlane(mFormat);
    if (!raw) return false;

    const RecipePtr merge = ptMakeDepthRecipe2(mFormat.nPrecision);
    for (uint32_t y = 0; y < mFormat.nHeight; ++y) {
        // The colours at the even and the odd columns of this row. For {{red, green}, {green,
        // blue}} row 0 merges red with green, and row 1 green with blue.
        const auto& sites = kCells[nPattern][y % 2];
        const void* const rows[] = {pGetRow(sites[0], y), pGetRow(sites[1], y)};
        merge->Run(raw->pGetData() + uint64_t{y} * mFormat.nGetLineStride(), rows, mFormat.nGetLineUnits());
    }
    mPlanes = {raw};
    AdoptFormat(
        {mFormat.nWidth, mFormat.nHeight, true, mFormat.nPrecision, GxColorModel::kRaw, GxChannelOrder::kOneChannel});
    return bSetBayerPattern(nPattern);
}
