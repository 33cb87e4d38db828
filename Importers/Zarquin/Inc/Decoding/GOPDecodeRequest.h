#pragma once

#include "Decoding/FrameDecodeRequest.h"

#include <memory>

namespace Zarquin {

class GOPDecoderDeprecated;

/** Brings one frame of a file whose pictures need their neighbours, other than H.264 and HEVC. All frames of its group
 *  go into the host's cache; when another request has the group already, this one leaves it to that. */
class GOPDecodeRequest final : public FrameDecodeRequest {
public:
    /// As for FrameDecodeRequest; the pixel format is the clip's own.
    GOPDecodeRequest(std::shared_ptr<zelcore::threads::AsyncExecutor> executor,
                     const zelcore::utility::Guid& identifier, int64_t frame, uint32_t decodeWidth,
                     uint32_t decodeHeight, std::shared_ptr<DecoderStateMXF> decoderState,
                     std::shared_ptr<CustomPacketReader> packetReader, std::span<const uint8_t> settings,
                     const VmSDKGuid& colorSpace, uint32_t cacheValue);
    ~GOPDecodeRequest() override;

    int InitiateIO(const std::function<void(int)>& completion) override;
    int DoCPUProcessing() override;
    int Cancel() override;
    int CancelDuringCPUProcessing() override;
    int CancelIO() override;

private:
    void DoAsyncGOPRead();
    /// Also when the frame failed and its neighbour stands in its place, of which the user has been told.
    bool IsCached() const;

    std::unique_ptr<GOPDecoderDeprecated> mGOPDecoder; ///< empty when the clip has no file for the frame
};

} // namespace Zarquin
