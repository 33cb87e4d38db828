#pragma once

#include "host/QPix.h"

#include <cstdint>
#include <memory>
#include <span>

class RDControlColor;

namespace Pakrill {
struct FrameToDecode;
}

// From the sensor codes that the host's decoder gives to a picture. All of it runs on the caller's thread, which shares
// rows out to the CPU-bound executor. Any thread may call.

namespace Zarquin {

class DecoderStateMXF;
class MediaFileDescriptor;

/** A copy of the file's `mSonyRawColor`, which it must have, ready to develop with. It has the colour space that the
 *  host's source settings name, or else the camera's, whatever others choose meanwhile. */
RDControlColor ChooseSonyRawColor(MediaFileDescriptor& file, std::span<const uint8_t> settings);

/** Decodes a frame of a file that has `mSonyRawColor`, and develops it into the pixel format and with the settings that
 *  `wanted` names. Null when either fails: a picture never comes undeveloped. */
host::QPixReference DecodeAndDevelopSonyRawFrame(DecoderStateMXF& state,
                                                 const std::shared_ptr<MediaFileDescriptor>& file,
                                                 Pakrill::FrameToDecode wanted);

/** Develops a decoded frame of a file that has `mSonyRawColor`: in place for 'Bgrx' in rows without padding, else into
 *  a new picture that takes its place. 0; host::kNoNewPicture when the host makes none; host::kOperationFailed when the
 *  development fails. After a failure the caller still owns the frame that it gave. */
int32_t DecodeSonyRawFrameOnCPU(QPixHandle& frame, const std::shared_ptr<MediaFileDescriptor>& file,
                                uint32_t pixelFormat, uint32_t width, uint32_t height,
                                std::span<const uint8_t> settings);

/// One picture to develop. Source and destination are the same memory only when both have the same rows of 16 bits.
struct SonyRawPixels {
    uint16_t* source; ///< R, G, B, X
    int32_t sourceRowBytes;
    void* destination;
    int32_t destinationRowBytes;
    VmPixelFormat destinationFormat;
    int32_t width, height;
};

enum class Development : int32_t { done = 0, engineFailed = 1, failed = 2 };

/// Through the colour engine, else through the host's renderer: done or failed. `color` has its level scale.
Development DevelopSonyRawPixels(const SonyRawPixels& pixels, float gainValue, float gainBase,
                                 const RDControlColor& color);

/// Its first way. After `engineFailed` the source is as it was.
Development DevelopSonyRawPixelsInEngine(const SonyRawPixels& pixels, float gainValue, float gainBase,
                                         const RDControlColor& color);

/// The last step of both ways: from 'BGrx' to the destination.
Development ConvertDevelopedPixels(const void* floats, int32_t rowBytes, const SonyRawPixels& pixels);

} // namespace Zarquin
