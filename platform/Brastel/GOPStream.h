#pragma once

#include "Brastel/SegmentedMemoryBuffer.h"
#include "host/FfmpegObjects.h"

#include <array>
#include <cstdint>
#include <map>
#include <span>
#include <vector>

/// Whether a unit brings the parameters of its stream.
bool HoldsSequenceHeader(std::span<const uint8_t> unit, AVCodecID codec);

/** Where the bytes of each picture lie in a compressed buffer, in stored order. */
std::vector<std::span<const uint8_t>> FindPictures(const SegmentedMemoryBuffer& buffer, AVCodecID codec);

/** Decodes the pictures of one GOP after the other, in the order in which they are stored.
 *
 *  Decoders give pictures in the order in which they are shown. Every picture therefore carries its number, and those
 *  that come early wait until they are asked for. */
class bufstream {
public:
    /// Opens the decoder, unless it is open for the same already. What it learnt of the stream stays.
    bool Open(AVCodecID codec, int64_t mostPixels);

    /// From now on the pictures of this buffer count, which must outlive their decoding.
    void SetPictures(std::vector<std::span<const uint8_t>> pictures) { mPictures = std::move(pictures); }
    const std::vector<std::span<const uint8_t>>& GetPictures() const { return mPictures; }
    /// Parameters for groups without their own: the start of their stream, or of another one of the same kind.
    void SetSequenceHeader(std::span<const uint8_t> streamStart, AVCodecID codec);

    /// True when the first picture brings the stream's parameters, or an earlier one did.
    bool HasSequenceHeader(AVCodecID codec) const;

    /// Back to the first picture, with no pictures to refer to.
    void Rewind();

    /// The picture with this number, or null. Numbers only grow between two calls of Rewind.
    ffmpeg::Owned<AVFrame> Decode(size_t number);

private:
    bool Feed();
    bool Receive();
    bool ArePicturesWhole(const AVFrame& frame, size_t number);

    ffmpeg::Owned<AVCodecContext> mContext;
    ffmpeg::Owned<AVPacket> mPacket;
    std::vector<std::span<const uint8_t>> mPictures;
    std::vector<uint8_t> mHeader;
    bool mKnowsParameters = false; ///< the decoder does, from a picture that it was fed
    bool mHasBegun = false;        ///< the decoder got a picture since it last began anew
    size_t mNext = 0;              ///< first picture that the decoder hasn't got
    bool mIsDrained = false;
    bool mArePicturesWhole = false; ///< from the latest one on, in the order in which they are shown
    std::map<size_t, ffmpeg::Owned<AVFrame>> mEarly;
};
