#pragma once

#include "Sorvane/ChannelFormat.h"

#include <algorithm>
#include <memory>

namespace SV {

/** Where the planes of a picture begin, and how far one row lies behind the other. */
template <class Byte>
class Planes {
public:
    Planes(Byte* pixels, ptrdiff_t rowBytes, int planes, int height) {
        for (int plane = 0; plane < planes; ++plane) {
            mStart[plane] = pixels;
            mStride[plane] = plane > 0 && planes == 3 ? rowBytes / 2 : rowBytes;
            pixels += mStride[plane] * (plane == 0 ? height : (height + 1) / 2);
        }
    }
    Planes(Byte* const* starts, const int* strides, int planes) {
        std::copy_n(starts, planes, mStart);
        std::copy_n(strides, planes, mStride);
    }
    Byte* GetRow(int plane, int row) const { return mStart[plane] + mStride[plane] * row; }

private:
    Byte* mStart[kMaximumChannels] = {};
    ptrdiff_t mStride[kMaximumChannels] = {};
};

/** Converts rows of one picture into rows of another of the same size.
 *
 *  Rows come in order, from a multiple of kRowStep on, because some formats share chroma between rows. One object
 * serves one thread; several may work on parts of the same picture. */
class RowConverter {
public:
    static constexpr int kRowStep = 4;

    RowConverter(const ChannelFormat& source, const ChannelFormat& target, int width, int height,
                 const RowKernels& kernels);

    void Convert(int row, const Planes<const uint8_t>& source, const Planes<uint8_t>& target);

private:
    using Rows = float* [kMaximumChannels];

    bool FindShift();
    void Copy(int row, const Planes<const uint8_t>& source, const Planes<uint8_t>& target);
    void CopyChannels(CopySamples copy, int groupPixels, int groupBytes, uint8_t* samples, const void* const* planes);
    void Unpack(int row, const Planes<const uint8_t>& source);
    void UnpackChannels(int row, const Planes<const uint8_t>& source);
    void UnpackSharedChroma(int row, const Planes<const uint8_t>& source);
    void UnpackChromaRow(int chromaRow, const Planes<const uint8_t>& source, const Rows& rows);
    void ChangeColors();
    void Pack(int row, const Planes<uint8_t>& target);
    void PackSharedChroma(int row, const Planes<uint8_t>& target);
    void PackChromaRow(int chromaRow, const Planes<uint8_t>& target);
    void RepeatLastPixel(float* row) const;

    const ChannelFormat mSource;
    const ChannelFormat mTarget;
    const RowKernels& mKernels;
    const int mWidth;
    const int mChromaWidth;
    const int mHeight;
    const bool mTransforms;      // between colour models
    const bool mKeepsChromaRows; // both pictures share chroma between the same rows
    float mMatrix[9];
    int mShift = 0;
    const bool mCopies; // the target takes the source's codes as they are, shifted left by mShift

    std::unique_ptr<float[]> mMemory;
    Rows mFull;      // one value for every pixel
    Rows mHalf;      // chroma, one value for two pixels
    Rows mNeighbour; // the same of another row
    Rows mFirst[2];  // the same of the first row of a pair, by field
    float* mOpaque;  // for targets whose alpha is unused
    float* mUnused;  // what sources hold in its place
};

/** Converts all rows of a picture, on several threads when it is large and they are free. */
void ConvertPicture(const ChannelFormat& sourceFormat, const Planes<const uint8_t>& source,
                    const ChannelFormat& targetFormat, const Planes<uint8_t>& target, int width, int height);

} // namespace SV
