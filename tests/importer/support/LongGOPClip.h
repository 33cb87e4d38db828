#pragma once

#include "importer/support/IntraClip.h"

#include "Decoding/GOPDecodeRequest.h"

namespace test_support {

/// The same for a file whose pictures need their neighbours, and which has a frame index.
class LongGOPClip : public IntraClip {
public:
    LongGOPClip(const std::string& path, const Description& description, int64_t frames)
        : IntraClip(path, description) {
        Zarquin::VideoFormatInfo format = *file->mVideoFormat.Get();
        format.mDuration = frames;
        file->SetVideoFormatInfo(format);
        file->InitializeIndexTable(1, false);
    }

    std::shared_ptr<Zarquin::GOPDecodeRequest> MakeGOPRequest(int64_t frame) const {
        return std::make_shared<Zarquin::GOPDecodeRequest>(
            mExecutor, zelcore::utility::Guid::CreateUnique(), frame, mDescription.width, mDescription.height, state,
            nullptr, std::span<const uint8_t>(), VmSDKGuid(), Importer::HostFrames::kAnyColorCode);
    }
    /// As somebody who waits for the frame gets it; null when it does not come.
    host::QPixReference FetchFrame(int64_t frame) const {
        return host::QPixReference(file->DecodeGOPFrame(frame, mDescription.width, mDescription.height,
                                                        state->GetImporterID(), file, essence, {}, {}, false));
    }
    using IntraClip::FindFrame;
    host::QPixReference FindFrame(int64_t frame) const { return FindFrame(frame, mDescription.pixelFormat); }

    /// No frame is in flight, and nobody would wait for one.
    bool IsIdle() const {
        const zelcore::threads::ScopedLock lock(file->mGOPRequestMutex);
        return file->mOutstandingFrameRequests.empty() && file->mGOPFrameGates.empty();
    }
};

} // namespace test_support
