#pragma once

#include "Decoding/FrameDecodeRequest.h"

namespace Zarquin {

/** A frame request for a file that has `mSonyRawColor`. The frame is decoded and developed by the host's graphics
 *  processor, as 'Bgrx', while SonyRawInstanceManager has a decoder for the clip; else on the CPU, in the format that
 * is asked for. Requests of one clip may run together, each with settings of its own. */
class SonyRawDecodeRequest final : public FrameDecodeRequest {
public:
    using FrameDecodeRequest::FrameDecodeRequest;

    int DoCPUProcessing() override;

private:
    // Null when there is no developed picture.
    host::QPixReference DecodeOnGPU(MediaFileDescriptor& file, const EssenceDescriptor& essence) const;
    host::QPixReference DecodeOnCPU(const std::shared_ptr<MediaFileDescriptor>& file) const;
};

} // namespace Zarquin
