#pragma once

#include "zelmediatypes/ColorSpace.h"

#include <cstdint>
#include <memory>
#include <span>

struct QPix;
using QPixHandle = QPix**;

namespace QB {
class IdentifiedDecodeRequest;
}
namespace zelcore::threads {
class AsyncExecutor;
}
namespace zelcore::utility {
class Guid;
}

namespace Zarquin {

class CustomPacketReader;
class DecoderStateMXF;
class MediaFileDescriptor;

// Requests that read and develop one frame of a raw clip into the host's frame cache. They take what every frame
// request takes, and are empty when there is no decoder for the format.

std::shared_ptr<QB::IdentifiedDecodeRequest>
MakeSonyRawDecodeRequest(std::shared_ptr<zelcore::threads::AsyncExecutor> executor,
                         const zelcore::utility::Guid& identifier, int64_t frame, uint32_t width, uint32_t height,
                         uint32_t pixelFormat, std::shared_ptr<DecoderStateMXF> decoderState,
                         std::shared_ptr<CustomPacketReader> packetReader, std::span<const uint8_t> settings,
                         const VmSDKGuid& colorSpace, uint32_t cacheValue);

/** Develops a decoded Sony RAW frame in place, or into a new buffer. 0, or host::kNoNewPicture with the frame as it
 *  was. */
int32_t DecodeSonyRawFrameOnCPU(QPixHandle& frame, const std::shared_ptr<MediaFileDescriptor>& file,
                                uint32_t pixelFormat, uint32_t width, uint32_t height,
                                std::span<const uint8_t> settings);

} // namespace Zarquin
