#pragma once

#include "ArriImageSdk/Metadata.h"
#include "CameraRaw/ArriRawSourceSettings.h"
#include "Decoding/FrameDecodeRequest.h"

namespace ArriRaw::DataIO {
class ArriMxfClipReader;
}
namespace Pakrill {
struct ArriRawDecodeParams;
}

namespace Zarquin {

/** Reads one ARRIRAW frame, develops it and puts it into the host's frame cache.
 *
 *  A host that renders in software gets it from its decompressor, in the pixel format that was asked for; any other
 * gets a 'BGrx' frame that has run the file's processing chain. Without whole ARRIRAW settings the clip's own count. */
class ArriRawDecodeRequest final : public FrameDecodeRequest {
public:
    using FrameDecodeRequest::FrameDecodeRequest;

    /// Ends at once: the clip reader reads while the frame is computed.
    int InitiateIO(const std::function<void(int)>& completion) override;
    /// Negative when the frame does not come, and the host has heard of it. ArriImageSdk::Error passes through.
    int DoCPUProcessing() override;

    /// The frame as 'BGrx' from the host's cache; null when it is not there.
    host::QPixReference FindDevelopedFrame() const;

private:
    int Develop();
    /// Both get the frame's place in the file.
    int DecodeWithHostDecoder(int64_t editUnit);
    int DecodeToVideoFrame(int64_t editUnit, MediaFileDescriptor& file, const zelcore::utility::Guid& deviceType);
    int FillDecodeParams(Pakrill::ArriRawDecodeParams& params, int64_t editUnit, MediaFileDescriptor& file,
                         const zelcore::utility::Guid& deviceType);
    /// False when the clip has no importer identifier to cache it under.
    bool AddToCache(QPixHandle picture) const;
    /// Tells the user why.
    int Refuse(const std::string& reason) const;

    ArriRawSourceSettings mSourceSettings{};
    ArriImageSdk::Metadata::MetaElementPtr mClipMetadata;
    std::shared_ptr<ArriRaw::DataIO::ArriMxfClipReader> mClipReader;
    bool mNoColorFilterArray = false;
};

} // namespace Zarquin
