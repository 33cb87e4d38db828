#pragma once

#include "zelmediatypes/DVFormats.h"

#include <cstdint>
#include <vector>

namespace SV {

/** A picture in one of the renderer's packed 4:2:2 formats. `format` is 0 when there is none. */
struct DVPicture {
    std::vector<uint8_t> pixels;
    int32_t rowBytes = 0;
    int32_t format = 0;
};

/** `frame` holds as many bytes as the format says. No picture comes of damaged ones. */
DVPicture DecodeDVFrame(const void* frame, const zelmediatypes::DVFormat& format);

} // namespace SV
