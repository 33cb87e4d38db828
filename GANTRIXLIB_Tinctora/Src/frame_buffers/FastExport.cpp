// Pixels into the caller's memory.

#include "frame_buffers/GxFastFrameBuffer.h"

#include "frame_buffers/FastRows.h"

#include <algorithm>

namespace {

// The order matters: bExport takes everything from kWordPerPixel up as words and everything past
// the last value as invalid.
enum Packing : uint32_t { kAsTheyAre, kThreeSlots, kFourSlots, kWordPerPixel, kWordsOfAllSlots };

constexpr uint64_t kWordBytes = 4, kSamplesInWord = 3;

// The bytes that one row fills in the caller's memory, without padding. With kWordsOfAllSlots
// samples run on across pixels: 5 pixels are 20 samples, which take 7 words or 28 bytes.
uint64_t RowBytes(uint32_t packing, const CGxFastFrameBuffer::SFormat& format, uint64_t componentBytes) {
    const uint64_t width = format.nWidth;
    switch (packing) {
    case kThreeSlots:
        return width * 3 * componentBytes;
    case kWordPerPixel:
        return width * kWordBytes;
    case kWordsOfAllSlots:
        return (width * 4 + kSamplesInWord - 1) / kSamplesInWord * kWordBytes;
    default:
        return width * (format.bPlanar ? 1 : 4) * componentBytes;
    }
}

} // namespace

bool CGxFastFrameBuffer::bExport(const SExportRecord& record) const {
    // The last row is inclusive and cut to the picture, hence the nLast + 1 handed to the batch as
    // its end.
    const uint32_t nPacking = record.nPacking, nLast = std::min(record.nLastRow, mFormat.nHeight - 1);
    const bool bPacks = nPacking != kAsTheyAre && nPacking != kFourSlots, bWords = nPacking >= kWordPerPixel;
    if (!bHoldsPixels() || mFormat.nGetPlaneCount() != 1 || nPacking > kWordsOfAllSlots || (mFormat.bPlanar && bPacks))
        return false;

    // Words force 10 bits. Otherwise the caller's precision counts only if a packing is asked for,
    // and 0 keeps the picture's own.
    const uint32_t nPrecision = bWords                                        ? GxPrecision::k10Bit
                                : nPacking != kAsTheyAre && record.nPrecision ? record.nPrecision
                                                                              : mFormat.nPrecision;
    const uint32_t nOrder =
        bIsValidModelOrder(GxColorModel::kRGBA, record.nChannelOrder) ? record.nChannelOrder : GxChannelOrder::kRGBA;
    const uint32_t nSwapUnit = !record.bByteSwapped ? 1
                               : record.nSwapUnit   ? record.nSwapUnit
                               : bWords             ? kWordBytes
                                                    : nGetBytesPerComponent(nPrecision);
    // A word that is swapped is written whole.
    const uint64_t nRowBytes =
        (RowBytes(nPacking, mFormat, nGetBytesPerComponent(nPrecision)) + nSwapUnit - 1) / nSwapUnit * nSwapUnit;
    // Three 8-bit slots at a width of 5 make 15 bytes; swapped in units of 4 they need a stride of
    // at least 16.
    if (record.nStride < nRowBytes) return false;

    CBatch batch(record.pvData, *this, record.nStride);
    batch.SetCallerRowBytes(nRowBytes);
    bool bPossible = true;
    // A step that is not needed is still added, with a null recipe, so the links from source to
    // destination stay complete. A needed recipe that could not be made stops the export before
    // any row is processed.
    const auto add = [&](CBatch::EKind eOutput, CBatch::EKind eInput, bool bNeeded, const RecipePtr& recipe) {
        bPossible &= !bNeeded || recipe;
        batch.bAddStep(eOutput, eInput, bNeeded ? recipe.get() : nullptr);
    };
    // Precision comes first, as the later recipes are made for the new one. Reordering must
    // precede packing, which drops or merges slots, and bytes are swapped once the packed row is
    // finished.
    add(CBatch::kTemporaryA, CBatch::kSource, nPrecision != mFormat.nPrecision,
        ptMakeDepthConvertRecipe(mFormat.nPrecision, nPrecision));
    add(CBatch::kTemporaryA, CBatch::kTemporaryA, !mFormat.bPlanar && nOrder != mFormat.nChannelOrder,
        ptMakeSwizzleRecipe2(nGetChannelSwizzle(mFormat.nChannelOrder, nOrder), nPrecision));
    add(CBatch::kTemporaryB, CBatch::kTemporaryA, bPacks, ptMakeLayoutConvertRecipe(nPacking, nPrecision));
    add(CBatch::kDestination, CBatch::kTemporaryB, nSwapUnit != 1, ptGxMakeSwapRecipe(nSwapUnit));
    return bPossible && batch.bComplete() && batch.bProcess(record.bBottomUp, 1, record.nFirstRow, nLast + 1);
}
