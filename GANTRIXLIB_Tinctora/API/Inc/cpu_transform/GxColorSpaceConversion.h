#pragma once

// Frames and rows from one of the host's colour spaces to another, on the calling thread.

#include "zelmediatypes/ColorSpace.h"

#include <cstdint>

namespace Tinctora {

class CGxComplexFrameBuffer;

inline constexpr int kGxUnsupportedFrameFormat = int(0xA00F000C);

/// Whether a frame would have to be converted between them. An all-zero identifier is Rec. 709.
bool bGxColorSpacesDiffer(const VmSDKGuid& a, const VmSDKGuid& b);

/** Converts the frame in place and gives it the identifier `to`.
 *
 *  A negative result is a failure, after which pixels and identifier are as before: `kGxUnsupportedFrameFormat` unless
 *  the frame has four channels of 8 bits, 16 bits or floats; another for an unknown space or a frame without pixels. */
int GxConvertFrameColorSpace(CGxComplexFrameBuffer& frame, const VmSDKGuid& from, const VmSDKGuid& to,
                             const zelmediatypes::color::ColorManagementSettings& settings);

struct SGxColorSpaceHolder {
    const zelmediatypes::color::ColorSpace* poColorSpace = nullptr;
};

/// `count` float pixels B, G, R, A from `first` to `second`, which may be the same, as linear light with graphics white
/// at 1. Writes nothing without a holder or a known colour space.
void GxConvertRowToLinear(const void* first, void* second, unsigned count, const SGxColorSpaceHolder* holder);

} // namespace Tinctora
