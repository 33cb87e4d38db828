// Pixels from the caller's memory.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "frame_buffers/FastRows.h"
#include "frame_buffers/WholeMultiples.h"
#include "pixel_kernels/LayoutKernels.h"

#include <algorithm>
#include <optional>

using Fast = CGxFastFrameBuffer;
using Record = Fast::SImportRecord;
using namespace GxPrecision;

namespace {

/// The buffers that a layout can fill.
enum Target { kPixels, kRGBA, kYCbCrA, k422, kPlane, kChroma422, kChroma420, kMosaic };

/// Where the fourth component of a pixel comes from.
enum Fourth {
    kRead,       ///< the source, or this is a plane
    kOpaque,     ///< a kernel makes it, opaque in the layout's own precision
    kLargestWord ///< a kernel makes it, opaque only in 8 bits, 16 bits and floats
};

struct Layout {
    uint32_t last;  ///< the row serves the layouts behind the row before it, up to this one
    uint32_t bytes; ///< of so many pixels; where there is no precision, these are components
    uint32_t pixels;
    uint32_t group;     ///< a row is a multiple of so many bytes
    uint32_t together;  ///< of so many pixels, the first may need a sample that lies behind those of the others
    uint32_t precision; ///< 0: any
    uint32_t swapUnit;  ///< 0: a component
    Target target;
    Fourth fourth = kRead;
};

// clang-format off
constexpr Layout kLayouts[] = {
    { 0,  4, 1,  1, 1, 0,      0, kPixels},               // as the buffer has them
    { 1,  1, 1,  1, 1, 0,      0, kPlane},
    { 2,  3, 1,  1, 1, 0,      0, kPixels, kLargestWord},
    { 3,  4, 1,  1, 1, 0,      0, kPixels},
    { 4,  2, 1,  1, 2, 0,      0, k422, kOpaque},         // Y, Cb, Y, Cr
    { 5,  4, 1,  1, 1, k8Bit,  1, kPixels, kOpaque},      // YCCK
    { 6,  1, 2,  1, 1, k8Bit,  1, kChroma422},
    { 7,  1, 2,  1, 1, k8Bit,  1, kChroma420},
    { 8,  2, 1,  1, 1, k16Bit, 2, kMosaic},               // less a black level
    { 9, 16, 9, 16, 1, k12Bit, 4, kMosaic},               // spread over 10-bit places
    {11,  3, 2,  3, 1, k12Bit, 1, kMosaic},               // no gaps: little-endian, big-endian
    {12,  7, 4,  7, 1, k14Bit, 1, kMosaic},
    {14,  5, 4,  5, 1, k10Bit, 1, kMosaic},
    {16,  5, 2,  5, 1, k10Bit, 1, kMosaic},               // the first four of eight samples
    {18,  5, 2,  5, 4, k10Bit, 1, kMosaic},               // the last four
    {19,  5, 1,  1, 2, k10Bit, 1, kRGBA},                 // two pixels in eight samples
    {20,  5, 1,  1, 1, k10Bit, 1, kRGBA, kLargestWord},
    {21,  5, 1,  1, 2, k10Bit, 1, kYCbCrA},
    {22,  5, 1,  1, 1, k10Bit, 1, kYCbCrA, kLargestWord},
    {24,  5, 1,  1, 1, k10Bit, 1, k422, kOpaque},         // Y, Cb, Y, Cr in the first four of eight samples
    {25,  5, 1,  1, 2, k10Bit, 1, k422, kOpaque},         // in the last four
    {26,  5, 2,  5, 1, k10Bit, 1, k422, kOpaque},
    {28, 16, 6,  8, 2, k10Bit, 4, k422, kOpaque},         // from here on, three samples in a word
    {29,  4, 1,  1, 2, k10Bit, 4, k422},                  // chroma, luma and alpha
    {30,  4, 1,  1, 1, k10Bit, 4, kYCbCrA, kOpaque},
    {31,  4, 1,  1, 1, k10Bit, 4, kRGBA, kOpaque},
    {33, 16, 3,  4, 1, k10Bit, 4, kRGBA},                 // only the words that hold a pixel are read
    {36,  4, 3,  4, 1, k10Bit, 4, kMosaic},
    {37,  3, 2,  3, 1, k16Bit, 1, kMosaic},               // companded, packed as 11
    {38, 16, 9, 16, 1, k16Bit, 4, kMosaic},               // companded, packed as 9
};
// clang-format on

constexpr uint32_t kLayoutOfBuffer = 0, kLayoutPairs = 4, kLayoutYCCK = 5, kLayoutChroma420 = 7, kLayoutSlots = 9;
constexpr uint32_t kLayoutCompanded = 37, kLayoutCompandedSlots = 38;

constexpr uint32_t kRangesByRow = 2;
constexpr uint32_t kAlphaOnly = 8;

bool RefusesRowTableWithRange(uint32_t code) { return code == 16 || code == 17 || code == 24; }

const Layout* FindLayout(uint32_t code) {
    for (const Layout& layout : kLayouts)
        if (code <= layout.last) return &layout;
    return nullptr;
}

bool Fits(Target target, const Fast::SFormat& format, uint32_t channel) {
    const uint32_t family = Fast::nGetColorFamily(format.nColorModel);
    const bool chroma = channel == GxChannel::kCb || channel == GxChannel::kCr;
    if (format.bPlanar != (target >= kPlane)) return false;
    switch (target) {
    case kRGBA:
        return format.nColorModel == GxColorModel::kRGBA;
    case kYCbCrA:
        return format.nColorModel == GxColorModel::kYCbCrA;
    case k422:
        return format.nColorModel == GxColorModel::kYCbCrA422;
    case kChroma422:
        return chroma && family == GxColorModel::kFamily422;
    case kChroma420:
        return chroma && family == GxColorModel::kFamily420;
    case kMosaic:
        return format.nColorModel >= GxColorModel::kRawAlpha;
    default:
        return true;
    }
}

std::optional<uint32_t> FindTargetPlane(const Fast::SFormat& format, uint32_t channel) {
    if (channel == 0 && format.nGetPlaneCount() == 1) return 0;
    for (uint32_t plane = 0; format.bPlanar && plane < format.nGetPlaneCount(); ++plane)
        if (format.nGetChannelMask(plane) & channel) return plane;
    return std::nullopt;
}

/** Turns a record into the steps from one of its rows to one of the buffer's. */
class Planner {
public:
    Planner(const Record& record, const Layout& layout, const Fast::SFormat& format)
        : mRecord(record), mLayout(layout), mFormat(format) {
        const uint32_t given = record.nLayout == kLayoutOfBuffer ? 0 : record.nPrecision;
        mPrecision = given ? given : layout.precision ? layout.precision : format.nPrecision;
    }

    bool Accepts() const {
        const Record& r = mRecord;
        if (!Fits(mLayout.target, mFormat, r.nTargetChannel) || !bIsValid(mPrecision)) return false;
        if (mLayout.precision && mPrecision != mLayout.precision &&
            !(bIsWord(mPrecision) && bIsWord(mLayout.precision)))
            return false;
        if (r.pvTable && !(HasTwoBytes(mPrecision) && HasTwoBytes(r.nTablePrecision))) return false;
        if (r.bHalfWidth && (r.ppvRows || mFormat.nWidth % 2)) return false;
        if (SourceWidth() % mLayout.together != 0 && r.nStride < SourceRowBytes()) return false;
        return (r.pvData || r.ppvRows) && (r.nRangeMode == 0 || AcceptsRange());
    }

    /// `range` is a pair of factors, or null. Nothing when a step does not exist.
    std::optional<CGxRowChain> Plan(const float* range) const {
        const uint32_t swapUnit = !mRecord.bByteSwapped ? 1
                                  : mRecord.nSwapUnit   ? mRecord.nSwapUnit
                                  : mLayout.swapUnit    ? mLayout.swapUnit
                                                        : Fast::nGetBytesPerComponent(mPrecision);
        CGxRowChain chain(nGxRoundUp(SourceRowBytes(), swapUnit));
        if (swapUnit != 1) chain.Append(ptGxMakeSwapRecipe(swapUnit));
        uint32_t precision = Unpack(chain);
        const bool opaque = !range && IsOpaqueAfterUnpacking(precision);

        uint32_t order = SourceOrder();
        if (range) {
            if (!mFormat.bPlanar) chain.AppendOrder(order, GxChannelOrder::kRGBA, precision);
            if (!mFormat.bPlanar) order = GxChannelOrder::kRGBA;
            AppendRange(chain, std::exchange(precision, kFloat), range[0], range[1]);
        }
        chain.AppendPrecision(precision, mFormat.nPrecision);
        chain.AppendOrder(order, mFormat.nChannelOrder, mFormat.nPrecision);
        if (mLayout.fourth != kRead && !opaque)
            chain.Append(ptGxMakeFillRecipe(mFormat.nPrecision, mFormat.nChannelOrder, kAlphaOnly, {0, 0, 0, 1}));
        if (!chain.bPrepare(mFormat.nGetRowBytes())) return std::nullopt;
        return chain;
    }

private:
    static bool HasTwoBytes(uint32_t precision) { return precision == kHalf || bIsWord(precision); }

    bool AcceptsRange() const {
        const uint32_t code = mRecord.nLayout;
        return mRecord.nRangeMode <= kRangesByRow && mPrecision != kFloat && code != kLayoutYCCK &&
               code != kLayoutChroma420 && !(mRecord.ppvRows && RefusesRowTableWithRange(code));
    }

    /// The layouts of chroma are of half the width by themselves.
    bool NeedsSpreading() const {
        return mRecord.bHalfWidth && mLayout.target != kChroma422 && mLayout.target != kChroma420;
    }

    size_t SourceWidth() const { return NeedsSpreading() ? mFormat.nWidth / 2 : mFormat.nWidth; }

    size_t SourceRowBytes() const {
        const size_t width = nGxRoundUp(SourceWidth(), mLayout.together);
        const size_t bytes = mLayout.bytes * (mLayout.precision ? 1 : Fast::nGetBytesPerComponent(mPrecision));
        return nGxRoundUp(nGxRoundUp(width * bytes, mLayout.pixels) / mLayout.pixels, mLayout.group);
    }

    /// Of the four slots that unpacking makes.
    uint32_t SourceOrder() const {
        if (mFormat.bPlanar) return mFormat.nChannelOrder;
        const bool canonical = mLayout.target == k422 || mRecord.nLayout == kLayoutYCCK;
        const uint32_t order = mRecord.nChannelOrder ? mRecord.nChannelOrder
                               : canonical           ? GxChannelOrder::kRGBA
                                                     : mFormat.nChannelOrder;
        // Alpha that the source does not have is made in the last slot.
        return Fast::nAdaptChannelOrder(mLayout.fourth == kRead ? order : Fast::nAdaptChannelOrder(order, 3), 4);
    }

    /// Up to whole samples or pixels. Returns their precision.
    uint32_t Unpack(CGxRowChain& chain) const {
        const uint32_t code = mRecord.nLayout;
        const auto appendAny = [&](const Fast::RecipePtr& recipe) {
            if (recipe) chain.Append(recipe);
        };
        const bool companded = code >= kLayoutCompanded;
        uint32_t precision = mRecord.pvTable ? mRecord.nTablePrecision : mPrecision;

        appendAny(
            Fast::ptMakeLayoutRecipe16(code == kLayoutCompandedSlots ? kLayoutSlots : code, mRecord.nUnpackOption));
        if (mRecord.pvTable) chain.Append(Fast::ptMakeStepRecipe(mRecord.pvTable, sizeof(uint16_t)));
        appendAny(
            Fast::ptMakeLayoutRecipe32(companded ? kLayoutCompanded : code, Fast::nGetBytesPerComponent(precision)));
        if (code == kLayoutPairs) {
            chain.Append(Fast::ptMakeLayoutRecipeDepth(code, precision));
        } else if (code == kLayoutYCCK) {
            chain.Append(Fast::ptMakeModeRecipe(GxColorModel::kRGBA));
            precision = kFloat;
        } else {
            appendAny(Fast::ptMakeLayoutRecipeDepth(code, precision));
        }

        if (NeedsSpreading()) {
            const Fast::RecipePtr spread = Fast::COpRecipe::ptCreate(SpreadToEvenPixels.pfnChoose(), 2, 4);
            spread->SetConstU32(0, Fast::nGetBytesPerComponent(precision) * (mFormat.bPlanar ? 1 : 4));
            chain.Append(spread);
        }
        return companded ? k16Bit : precision;
    }

    bool IsOpaqueAfterUnpacking(uint32_t precision) const {
        if (mRecord.pvTable || NeedsSpreading() || precision == kHalf) return false;
        if (mLayout.fourth == kLargestWord) return precision <= k16Bit;
        return mLayout.precision == 0 || mLayout.precision == mPrecision;
    }

    /// To floats, with a factor for the even and one for the odd components.
    static void AppendRange(CGxRowChain& chain, uint32_t precision, float even, float odd) {
        const float factors[] = {even, odd, even, odd};
        chain.Append(Fast::ptMakeDepthConvertRecipe(precision, kFloat, factors));
        if (precision == kHalf) // that step scales only integers
            chain.Append(Fast::ptMakeChannelRangeRecipeLayout(GxChannelOrder::kRGBA, even, 0, odd, 0, even, 0, odd, 0));
    }

    const Record& mRecord;
    const Layout& mLayout;
    const Fast::SFormat& mFormat;
    uint32_t mPrecision; ///< of the source's samples
};

const void* SourceRow(const Record& record, uint32_t row) {
    return record.ppvRows ? record.ppvRows[row]
                          : static_cast<const uint8_t*>(record.pvData) + size_t{row} * record.nStride;
}

} // namespace

bool CGxFastFrameBuffer::bImport(const SImportRecord& record) {
    const Layout* pLayout = FindLayout(record.nLayout);
    const std::optional<uint32_t> nPlane = FindTargetPlane(mFormat, record.nTargetChannel);
    const uint32_t nBottom = mFormat.nHeight - 1, nFirst = record.nFirstRow, nLast = std::min(record.nLastRow, nBottom);
    if (!bHoldsPixels() || !pLayout || !nPlane || nFirst > nLast) return false;
    const Planner planner(record, *pLayout, mFormat);
    if (!planner.Accepts()) return false;

    const bool bAlternates = record.nRangeMode == kRangesByRow;
    const std::optional<CGxRowChain> usual = planner.Plan(record.nRangeMode ? record.afRanges : nullptr);
    const std::optional<CGxRowChain> odd = bAlternates ? planner.Plan(record.afRanges + 2) : std::nullopt;
    if (!usual || (bAlternates && !odd)) return false;

    // Chroma of 4:2:0 lies in the even rows of the plane, whichever way it is filled.
    const uint32_t nStep = record.nLayout == kLayoutChroma420 ? 2 : 1;
    if (nStep == 2)
        ClearOddRows(*nPlane, record.bBottomUp ? nBottom - (nLast - nFirst) : nFirst,
                     record.bBottomUp ? nBottom : nLast);
    const uint32_t nStart = nFirst + nFirst % nStep;
    for (uint32_t nRow = nStart; nRow <= nLast; nRow += nStep) {
        const uint32_t nTarget = record.bBottomUp ? nBottom - nBottom % nStep - (nRow - nStart) : nRow;
        (bAlternates && nRow % 2 ? odd : usual)->Run(pGetRow(*nPlane, nTarget), SourceRow(record, nRow / nStep));
    }
    return true;
}
