/*
 * Answers both Sony RAW entry points without decoding: the request comes back as a null pointer,
 * and the CPU call returns kNoNewPicture with the frame untouched, so a caller must expect both.
 */
#include "CameraRaw/RawDecodeRequests.h"

#include "zelcore/ResultCodes.h"

namespace Zarquin {

std::shared_ptr<QB::IdentifiedDecodeRequest>
MakeSonyRawDecodeRequest(std::shared_ptr<zelcore::threads::AsyncExecutor>, const zelcore::utility::Guid&, int64_t,
                         uint32_t, uint32_t, uint32_t, std::shared_ptr<DecoderStateMXF>,
                         std::shared_ptr<CustomPacketReader>, std::span<const uint8_t>, const VmSDKGuid&, uint32_t) {
    return {};
}

int32_t DecodeSonyRawFrameOnCPU(QPixHandle&, const std::shared_ptr<MediaFileDescriptor>&, uint32_t, uint32_t, uint32_t,
                                std::span<const uint8_t>) {
    return host::kNoNewPicture;
}

} // namespace Zarquin
