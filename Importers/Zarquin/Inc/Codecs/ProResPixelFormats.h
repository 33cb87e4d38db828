#pragma once

#include "zelmediatypes/PixelFormat.h"

#include <cstdint>
#include <string>
#include <vector>

namespace host {
struct ClipFrameDescriptorRecord;
}

namespace Zarquin {

/// Of those that the host decodes, which leaves out the camera's raw variants.
bool IsProResCodec(uint32_t codec);

/// The pixel formats that the ProRes decoder may be asked for instead of the clip's own; 'badf' where there is none.
struct ProResPixelFormatSet {
    uint32_t mProResCodec = kInvalidPixelFormat; ///< the codec code, once chosen
    VmPixelFormat mReserved[2] = {kInvalidPixelFormat, kInvalidPixelFormat};
    VmPixelFormat mEightBitFormat = kInvalidPixelFormat;
    VmPixelFormat mTenBitFormat = kInvalidPixelFormat; ///< 4:2:2 only
};

/** Whether the decoder can make pictures of 1/2^`level` of the full width and height directly, in a pixel format with
 *  this back-end value (`QB::SDKToBEPixelFormat`). Level 0, the full size, is always possible. */
bool CanDecodeProResDecimated(uint32_t codec, zelmediatypes::PixelFormat format, int32_t width, int32_t height,
                              int32_t level);

namespace ProResPixelFormatHelper {

/// Fills `set` and, best first, `formats` with the pixel formats in which a ProRes stream of this kind can be had.
void ChoosePixelFormats(ProResPixelFormatSet& set, uint32_t codec, bool is422, bool hasAlpha, bool isRec601,
                        std::vector<VmPixelFormat>& formats);

/** The host proposes a size and a pixel format for a clip of the given full size. When the decoder delivers that size
 *  directly in another format of the set, that one replaces the proposal. Always answers 0. */
int32_t SelectClipFrameDescriptor(const ProResPixelFormatSet& set, host::ClipFrameDescriptorRecord& record,
                                  int32_t clipWidth, int32_t clipHeight);

} // namespace ProResPixelFormatHelper

} // namespace Zarquin
