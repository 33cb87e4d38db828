/*
 * Converts pictures between channel formats row by row, on several threads if they are large.
 * Convert either shifts whole samples straight into the target, when FindShift has found that
 * enough, or takes a row through floats: Unpack fills mFull and mHalf, ChangeColors changes model
 * and chroma width, Pack writes the result. Where the target shares chroma between rows, mFirst
 * may hold the first row's chroma until the last one comes. Such rows must therefore go through
 * one converter from top to bottom, which ConvertPicture sees to.
 */
#include "Sorvane/RowConverter.h"

#include "zelcore/SharedWork.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <utility>

namespace SV {
namespace {

using Storage = ChannelFormat::Storage;

constexpr int kGroupPixels = 6, kGroupBytes = 16;

struct Matrix {
    double m[3][3];

    Matrix operator*(const Matrix& other) const {
        Matrix product{};
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j) {
                for (int k = 0; k < 3; ++k) product.m[i][j] += m[i][k] * other.m[k][j];
            }
        }
        return product;
    }
};

struct LumaWeights {
    double red;
    double blue;
};

LumaWeights GetLumaWeights(ColorModel model) {
    switch (model) {
    case ColorModel::YCbCr601:
        return {0.299, 0.114};
    case ColorModel::YCbCr2020:
        return {0.2627, 0.0593};
    default:
        return {0.2126, 0.0722};
    }
}

// Chroma runs from -0.5 to 0.5, and the factors 2 * (1 - weight) widen it again: BT.709 red is
// luma + 1.5748 * Cr. Green is what red and blue leave of the luma.
Matrix GetMatrixToRGB(ColorModel model) {
    if (model == ColorModel::RGB) return {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    const auto [red, blue] = GetLumaWeights(model);
    const double green = 1 - red - blue;
    return {{{1, 0, 2 * (1 - red)},
             {1, -2 * (1 - blue) * blue / green, -2 * (1 - red) * red / green},
             {1, 2 * (1 - blue), 0}}};
}

// The inverse of GetMatrixToRGB. Both chroma rows sum to 0, so greys come out without chroma.
Matrix GetMatrixFromRGB(ColorModel model) {
    if (model == ColorModel::RGB) return GetMatrixToRGB(model);
    const auto [red, blue] = GetLumaWeights(model);
    const double green = 1 - red - blue, cb = 2 * (1 - blue), cr = 2 * (1 - red);
    return {{{red, green, blue}, {-red / cb, -green / cb, 0.5}, {0.5, -green / cr, -blue / cr}}};
}

/** How a luma row stands to the chroma rows of a picture that shares them between two rows. */
struct ChromaPlace {
    int row;
    int neighbour;         // the other chroma row beside the luma row
    float neighbourWeight; // its share in the luma row's colour
    bool isFirst;          // of the luma rows that share the chroma row
    // Also true of a first row that has no partner below it in the picture.
    bool isLast;
    float lastWeight; // the last one's share in the chroma row
    int field;
};

/** Chroma lies in the middle between its two rows. In a field it lies nearer to where the whole frame's would be: by a
 *  quarter of a row up in the top field, down in the bottom one. */
struct ChromaWeights {
    float neighbour[2]; // of the first and of the last luma row
    float last;
};
// In a frame, chroma row 0 lies at luma row 0.5 and chroma row 1 at 2.5. Luma row 1 is a quarter
// of the way between them, hence a neighbour's share of 0.25.
constexpr ChromaWeights kFrameWeights{{0.25f, 0.25f}, 0.5f};
// Counted in rows of the top field, chroma row 0 lies at 0.25. The first luma row is 0.25 / 2 =
// 0.125 of the way to its neighbour, the second 0.75 / 2 = 0.375, and the last row's share in the
// chroma is 0.25. The bottom field mirrors this.
constexpr ChromaWeights kFieldWeights[] = {{{0.125f, 0.375f}, 0.25f}, {{0.375f, 0.125f}, 0.75f}};

// For FieldPairs, row 6 is the fourth of the top field and so the second of its pair: chroma row 3
// / 2 * 2 + 0 = 2, neighbour 4. Neither is held to the picture: row 0 has a neighbour of -2, and a
// field's last chroma row may not exist. Callers have to check.
ChromaPlace Locate(ChromaRows rows, int row, int height) {
    const int step = rows == ChromaRows::FieldPairs ? 2 : 1;
    const int field = row % step, rowOfField = row / step;
    const bool isSecond = rowOfField % 2 == 1;
    const ChromaWeights& weights = rows == ChromaRows::FieldPairs ? kFieldWeights[field] : kFrameWeights;
    const int chromaRow = rowOfField / 2 * step + field;
    return {chromaRow, chromaRow + (isSecond ? step : -step), weights.neighbour[isSecond],
            !isSecond, isSecond || row + step >= height,      weights.last,
            field};
}

} // namespace

// Members are initialised in their order of declaration, so mSource, mTarget and mKeepsChromaRows,
// which FindShift reads, have to be declared before mCopies.
RowConverter::RowConverter(const ChannelFormat& source, const ChannelFormat& target, int width, int height,
                           const RowKernels& kernels)
    : mSource(source),
      mTarget(target),
      mKernels(kernels),
      mWidth(width),
      mChromaWidth((width + 1) / 2),
      mHeight(height),
      mTransforms(source.model != target.model),
      mKeepsChromaRows(!mTransforms && source.chromaRows == target.chromaRows),
      mCopies(FindShift()) {
    if (mCopies) return;
    // The right-hand matrix acts first: from the source to RGB, then from RGB to the target.
    const Matrix matrix = GetMatrixFromRGB(target.model) * GetMatrixToRGB(source.model);
    std::copy_n(&matrix.m[0][0], std::size(mMatrix), mMatrix);

    constexpr size_t kSpare = 16; // kernels work on whole groups
    // At least 17 floats lie beyond the width, among them the one that RepeatLastPixel writes: a
    // width of 1920 gets 1952, one of 15 gets 32.
    const size_t length = static_cast<size_t>(width) / kSpare * kSpare + 2 * kSpare;
    constexpr size_t kBuffers = kMaximumChannels + 4 * 2 + 2;
    mMemory = std::make_unique<float[]>(kBuffers * length);
    float* next = mMemory.get();
    const auto take = [&] { return std::exchange(next, next + length); };
    for (float*& row : mFull) row = take();
    // Luma is common to all of these, and only Cb and Cr are their own. Unpacking luma through
    // mHalf therefore fills mFull[0], and swapping mHalf with a row of mFirst exchanges chroma
    // alone.
    for (Rows* rows : {&mHalf, &mNeighbour, &mFirst[0], &mFirst[1]}) {
        (*rows)[0] = mFull[0];
        for (const int chroma : {1, 2}) (*rows)[chroma] = take();
    }
    mOpaque = take();
    // Takes the fourth sample of interleaved sources without alpha, so that it does not spoil the
    // ones in mFull[3].
    mUnused = take();
    std::fill_n(mOpaque, length, 1.0f);
    std::fill_n(mFull[3], length, 1.0f); // stays so for sources without alpha
}

/** Only for decoded pictures, whose rows these kernels read, and where all channels agree. */
bool RowConverter::FindShift() {
    const bool isDecoded = mSource.storage == Storage::Channels || mSource.storage == Storage::Planes;
    const bool isPacked = mTarget.storage == Storage::Pairs || mTarget.storage == Storage::Groups;
    // A source with chroma for every row needs a packed target, one that shares chroma rows a
    // planar target. mKeepsChromaRows adds that colour model and sharing agree.
    const bool isAlike = mSource.chromaRows == ChromaRows::Single ? isPacked : mTarget.storage == Storage::Planes;
    if (!isDecoded || !isAlike || !mKeepsChromaRows || mSource.planes != 3 || !mSource.hasHalfWidthChroma) return false;
    if (mSource.sampleType != mTarget.sampleType || mSource.sampleType == kFloatSample) return false;
    for (int c = 0; c < mSource.planes; ++c) {
        const Dequantiser& from = mSource.dequantisers[c];
        const Quantiser& to = mTarget.quantisers[c];
        // Dequantising and quantising in one go: code * factor + offset. A factor of 4 gives a
        // shift of 2; a factor of 3 is rounded to 2 as well, but 3 / 4 - 1 = -0.25 is far beyond
        // the tolerance.
        const float factor = from.scale * to.scale, offset = from.offset * to.scale + to.offset;
        const int shift = static_cast<int>(std::lround(std::log2(factor)));
        constexpr float kTolerance = 1e-4f;
        // A negative shift has to be ruled out before 1 << shift is evaluated. The channels must
        // agree because one mShift serves them all.
        if (shift < 0 || std::abs(factor / static_cast<float>(1 << shift) - 1) > kTolerance ||
            std::abs(offset) > kTolerance * to.scale || (c > 0 && shift + to.shift != mShift)) {
            return false;
        }
        mShift = shift + to.shift;
    }
    return true;
}

void RowConverter::Copy(int row, const Planes<const uint8_t>& source, const Planes<uint8_t>& target) {
    const SampleType type = mSource.sampleType;
    const void* planes[] = {source.GetRow(0, row), source.GetRow(1, row), source.GetRow(2, row)};
    if (mTarget.storage == Storage::Groups) {
        return CopyChannels(mKernels.copyGroups, kGroupPixels, kGroupBytes, target.GetRow(0, row), planes);
    }
    if (mTarget.storage == Storage::Pairs) {
        return CopyChannels(mKernels.copyPairs[type][mTarget.lumaFirst], 2, type == kWord ? 8 : 4,
                            target.GetRow(0, row), planes);
    }

    mKernels.copy[type][1](target.GetRow(0, row), mWidth, planes, mShift);
    const ChromaPlace place = Locate(mTarget.chromaRows, row, mHeight);
    // The first luma row of a pair copies the chroma for both. In a picture of 6 rows with
    // FieldPairs, row 5 asks for chroma row 3, but there are only rows 0 to 2.
    if (!place.isFirst || place.row >= (mHeight + 1) / 2) return;
    const void* chroma[] = {source.GetRow(1, place.row), source.GetRow(2, place.row)};
    if (mTarget.planes == 2) return mKernels.copy[type][2](target.GetRow(1, place.row), mChromaWidth, chroma, mShift);
    for (const int c : {1, 2})
        mKernels.copy[type][1](target.GetRow(c, place.row), mChromaWidth, chroma + c - 1, mShift);
}

/** The last pixels go through a row of their own, because kernels read whole vectors and groups. */
void RowConverter::CopyChannels(CopySamples copy, int groupPixels, int groupBytes, uint8_t* samples,
                                const void* const* planes) {
    constexpr int kReadAhead = 2, kTail = 2 * kGroupPixels + kReadAhead;
    // The main run ends at least two pixels early, so that reading ahead stays inside the source.
    // Of 1920 pixels in groups of 6 it takes 319 groups, or 1914 pixels, and the tail one more. A
    // width of 1921 leaves 7 pixels and so two groups, the most that tail has to hold.
    const int groups = std::max(mWidth - kReadAhead, 0) / groupPixels, done = groups * groupPixels;
    copy(samples, groups, planes, mShift);

    const size_t sampleBytes = mSource.sampleType == kWord ? 2 : 1;
    uint16_t tail[3][kTail] = {};
    const void* tails[] = {tail[0], tail[1], tail[2]};
    for (int c = 0; c < 3; ++c) {
        const int first = c == 0 ? done : done / 2, end = c == 0 ? mWidth : mChromaWidth;
        std::memcpy(tail[c], static_cast<const uint8_t*>(planes[c]) + first * sampleBytes, (end - first) * sampleBytes);
    }
    const int left = (mWidth - done + groupPixels - 1) / groupPixels;
    // Whole groups are written, so a target row needs room for the width rounded up to a group;
    // the surplus pixels come from the zeros in tail.
    copy(samples + static_cast<ptrdiff_t>(groups) * groupBytes, left, tails, mShift);
}

void RowConverter::Convert(int row, const Planes<const uint8_t>& source, const Planes<uint8_t>& target) {
    if (mCopies) return Copy(row, source, target);
    Unpack(row, source);
    ChangeColors();
    Pack(row, target);
}

void RowConverter::Unpack(int row, const Planes<const uint8_t>& source) {
    const uint8_t* samples = source.GetRow(0, row);
    const Dequantiser* channels = mSource.dequantisers;
    switch (mSource.storage) {
    case Storage::Interleaved: {
        Dequantiser inOrder[kMaximumChannels];
        Rows rows;
        for (int i = 0; i < kMaximumChannels; ++i) {
            // The kernel goes by the order in memory, so rows and dequantisers are brought into
            // it: with an order of 2, 1, 0, 3 the first sample lands in mFull[2].
            const int channel = mSource.order[i];
            inOrder[i] = channels[channel];
            rows[i] = channel == 3 && !mSource.hasAlpha ? mUnused : mFull[channel];
        }
        return mKernels.unpack[mSource.sampleType][kMaximumChannels](samples, mWidth, inOrder, rows);
    }
    case Storage::Rgb10:
        return mKernels.unpackRgb10(samples, mWidth, channels, mFull);
    case Storage::Pairs:
        return mKernels.unpackPairs[mSource.sampleType][mSource.lumaFirst](samples, mChromaWidth, channels, mHalf);
    case Storage::Groups:
        return mKernels.unpackGroups(samples, (mWidth + kGroupPixels - 1) / kGroupPixels, channels, mHalf);
    case Storage::Planes:
        mKernels.unpack[mSource.sampleType][1](samples, mWidth, channels, mFull);
        return UnpackSharedChroma(row, source);
    case Storage::Channels:
        return UnpackChannels(row, source);
    }
}

void RowConverter::UnpackChannels(int row, const Planes<const uint8_t>& source) {
    const auto unpack = mKernels.unpack[mSource.sampleType][1];
    for (int c = 0; c < mSource.planes; ++c) {
        const bool isHalf = mSource.hasHalfWidthChroma && (c == 1 || c == 2);
        unpack(source.GetRow(c, row), isHalf ? mChromaWidth : mWidth, mSource.dequantisers + c,
               (isHalf ? mHalf : mFull) + c);
    }
}

/** 4:2:0: the luma row's chroma lies between two rows, unless the target takes the rows as they are. */
void RowConverter::UnpackSharedChroma(int row, const Planes<const uint8_t>& source) {
    const ChromaPlace place = Locate(mSource.chromaRows, row, mHeight);
    // The target shares its rows in the same way, so PackSharedChroma wants the chroma unblended,
    // and only on the first row.
    if (mKeepsChromaRows) {
        if (place.isFirst) UnpackChromaRow(place.row, source, mHalf);
        return;
    }
    const int chromaHeight = (mHeight + 1) / 2;
    // In the picture of 6 rows, row 5 belongs to chroma row 3, which is missing, and takes row 1,
    // the one before it in the same field.
    const int own = place.row < chromaHeight ? place.row : std::max(place.row - 2, 0); // a field may lack its last one
    UnpackChromaRow(own, source, mHalf);
    // At the top and bottom edges a row's own chroma stands alone.
    if (place.neighbour < 0 || place.neighbour >= chromaHeight) return;
    UnpackChromaRow(place.neighbour, source, mNeighbour);
    for (const int c : {1, 2}) {
        mKernels.blend(mHalf[c], mNeighbour[c], place.neighbourWeight, mChromaWidth, mHalf[c]);
    }
}

void RowConverter::UnpackChromaRow(int chromaRow, const Planes<const uint8_t>& source, const Rows& rows) {
    const auto& unpack = mKernels.unpack[mSource.sampleType];
    if (mSource.planes == 2) {
        return unpack[2](source.GetRow(1, chromaRow), mChromaWidth, mSource.dequantisers + 1, rows + 1);
    }
    for (const int c : {1, 2}) {
        unpack[1](source.GetRow(c, chromaRow), mChromaWidth, mSource.dequantisers + c, rows + c);
    }
}

void RowConverter::ChangeColors() {
    if (!mTransforms && mSource.hasHalfWidthChroma == mTarget.hasHalfWidthChroma) return;
    // The matrix needs all three channels at every pixel, so chroma is widened before it and
    // narrowed after it, even between two formats of half width.
    if (mSource.hasHalfWidthChroma) {
        for (const int c : {1, 2}) mKernels.doubleWidth(mHalf[c], mChromaWidth, mFull[c]);
    }
    if (mTransforms) mKernels.transform(mFull, mWidth, mMatrix);
    if (mTarget.hasHalfWidthChroma) {
        for (const int c : {1, 2}) {
            // With a width of 5 mChromaWidth is 3, and the last pair needs a pixel 5, which
            // repeats pixel 4.
            RepeatLastPixel(mFull[c]);
            mKernels.halveWidth(mFull[c], mChromaWidth, mHalf[c]);
        }
    }
}

/** For formats that hold pixels in pairs. */
void RowConverter::RepeatLastPixel(float* row) const { row[mWidth] = row[mWidth - 1]; }

void RowConverter::Pack(int row, const Planes<uint8_t>& target) {
    uint8_t* samples = target.GetRow(0, row);
    const Quantiser* channels = mTarget.quantisers;
    switch (mTarget.storage) {
    case Storage::Interleaved: {
        Quantiser inOrder[kMaximumChannels];
        Rows rows;
        for (int i = 0; i < kMaximumChannels; ++i) {
            const int channel = mTarget.order[i];
            inOrder[i] = channels[channel];
            // A target without alpha still has a fourth sample, which is packed from a row of
            // ones.
            rows[i] = channel == 3 && !mTarget.hasAlpha ? mOpaque : mFull[channel];
        }
        return mKernels.pack[mTarget.sampleType][kMaximumChannels](samples, mWidth, inOrder, rows);
    }
    case Storage::Rgb10:
        return mKernels.packRgb10(samples, mWidth, channels, mFull);
    case Storage::Pairs:
        RepeatLastPixel(mFull[0]);
        return mKernels.packPairs[mTarget.sampleType][mTarget.lumaFirst](samples, mChromaWidth, channels, mHalf);
    case Storage::Groups:
        return mKernels.packGroups(samples, (mWidth + kGroupPixels - 1) / kGroupPixels, channels, mHalf);
    case Storage::Planes:
        mKernels.pack[mTarget.sampleType][1](samples, mWidth, channels, mFull);
        return PackSharedChroma(row, target);
    case Storage::Channels: // no picture of the host's
        return;
    }
}

void RowConverter::PackSharedChroma(int row, const Planes<uint8_t>& target) {
    const ChromaPlace place = Locate(mTarget.chromaRows, row, mHeight);
    if (place.row >= (mHeight + 1) / 2) return; // a field may lack its last one
    if (mKeepsChromaRows) {
        if (place.isFirst) PackChromaRow(place.row, target);
        return;
    }
    // One store for each field: with FieldPairs, row 1 comes between rows 0 and 2 and must not
    // displace the chroma that row 0 left for row 2.
    Rows& first = mFirst[place.field];
    // A swap saves the copy; mHalf gets the older buffers, which the next row fills anew.
    if (place.isFirst && !place.isLast) return std::swap(first, mHalf);
    // A row that is both first and last, such as row 4 of 5 in Pairs, has no partner and is packed
    // as it is.
    if (!place.isFirst) {
        for (const int c : {1, 2}) mKernels.blend(first[c], mHalf[c], place.lastWeight, mChromaWidth, mHalf[c]);
    }
    PackChromaRow(place.row, target);
}

void RowConverter::PackChromaRow(int chromaRow, const Planes<uint8_t>& target) {
    const auto& pack = mKernels.pack[mTarget.sampleType];
    if (mTarget.planes == 2) {
        return pack[2](target.GetRow(1, chromaRow), mChromaWidth, mTarget.quantisers + 1, mHalf + 1);
    }
    for (const int c : {1, 2}) {
        pack[1](target.GetRow(c, chromaRow), mChromaWidth, mTarget.quantisers + c, mHalf + c);
    }
}

void ConvertPicture(const ChannelFormat& sourceFormat, const Planes<const uint8_t>& source,
                    const ChannelFormat& targetFormat, const Planes<uint8_t>& target, int width, int height) {
    constexpr int64_t kPixelsPerThread = 256 * 1024; // below, another thread costs more than it saves
    // A multiple of 4 rows, so that rows sharing chroma, with FieldPairs 0 and 2 or 1 and 3, never
    // fall into different pieces. Otherwise a converter would miss the first row's chroma in
    // mFirst.
    constexpr int kRows = 8 * RowConverter::kRowStep;
    // 1920 x 1080 gives 7. The product is taken in 64 bits, as large pictures could overflow an
    // int.
    const auto threads = static_cast<int>(int64_t{width} * height / kPixelsPerThread);
    zelcore::threads::ShareWork((height + kRows - 1) / kRows, threads, [&](int first, int end, int) {
        RowConverter converter(sourceFormat, targetFormat, width, height, GetRowKernels());
        // first and end count pieces of kRows rows; the last piece is cut off at the height.
        for (int row = first * kRows; row < std::min(end * kRows, height); ++row)
            converter.Convert(row, source, target);
    });
}

} // namespace SV
