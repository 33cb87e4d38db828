#pragma once

#include "host/QPix.h"

#include <cstdint>
#include <string>
#include <vector>

struct AVFrame;

namespace test_support {

/// The codes of a Y'CbCr picture: the rows of luma, then those of Cb, then of Cr, nothing between them.
struct PictureCodes {
    int width = 0;
    int height = 0;
    std::vector<uint16_t> codes;

    bool operator==(const PictureCodes&) const = default;
};

/// Of a picture of the host's in 8 or 10 bits: packed, in groups or in planes.
PictureCodes GetCodes(const host::Picture& picture);
/// Of a picture of ffmpeg's in planes.
PictureCodes GetCodes(const AVFrame& frame);

struct DecodedUnit {
    std::vector<uint8_t> bytes; ///< as the file holds them
    PictureCodes picture;       ///< as ffmpeg decodes it
};

struct DecodedClip {
    std::vector<DecodedUnit> units; ///< in stored order, each with the picture that it brings
    std::vector<int> shown;         ///< for each unit, the place of its picture among those that are shown
};

/** The first units of a file's video, at most `maximum`, decoded by ffmpeg. A width other than 0 has ffmpeg scale the
 *  pictures. Throws when there is none. */
DecodedClip DecodeWithFfmpeg(const std::string& path, size_t maximum, int width = 0, int height = 0);

} // namespace test_support
