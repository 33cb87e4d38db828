#pragma once

#include "host/FfmpegObjects.h"
#include "host/QPix.h"
#include "zelcore/PropList.h"

#include <cstdint>
#include <optional>

namespace Pakrill {

/** What the codes of a Y'CbCr picture mean when it becomes R'G'B' or floats: the stream's own range flag counts unless
 *  one of the first two is set. Codes that stay Y'CbCr codes never change but in depth. */
struct ColorRules {
    bool mDecodeToFullRange = false;
    bool mInterpretAsLegalRange = false;
    /// Range and matrix, as attributes of a pixel format, of a stream that does not tell them. None: video range, and
    /// the height tells the matrix.
    std::optional<uint32_t> mCodeAttributes{};
};

/// From the decoder settings of a stream.
ColorRules ReadColorRules(const zelcore::proplist::PropList& properties);

/// The memory that a picture is written into.
struct PictureTarget {
    static constexpr int kMaximumPlanes = 3;

    uint32_t mAttributes = 0; ///< the attribute word of its pixel format
    int32_t mWidth = 0;
    int32_t mHeight = 0;
    uint8_t* mPlanes[kMaximumPlanes] = {};
    int32_t mStrides[kMaximumPlanes] = {};
};

PictureTarget GetPictureTarget(const host::Picture& picture);

/** Brings decoded pictures into the host's formats, at any size.
 *
 *  An object keeps what it needs from one picture to the next; it serves one thread at a time. */
class PictureWriter {
public:
    /// False, with the target's content undefined, for a target that is no picture.
    bool Write(const AVFrame& frame, const PictureTarget& target, const ColorRules& rules);

private:
    const AVFrame* Scale(const AVFrame& frame, AVPixelFormat format, int width, int height);

    ffmpeg::Owned<SwsContext> mScaler;
    ffmpeg::Owned<AVFrame> mScaled;
};

} // namespace Pakrill
