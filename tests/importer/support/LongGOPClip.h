#pragma once

#include "importer/support/IntraClip.h"

#include "Decoding/GOPDecodeRequest.h"
#include "Decoding/GOPDecoderManager.h"
#include "Decoding/GroupsInFlight.h"
#include "host/FrameCache.h"

#include <chrono>

namespace test_support {

/// The same for a file whose pictures need their neighbours, and which has a frame index.
class LongGOPClip : public IntraClip {
public:
    LongGOPClip(const std::string& path, const Description& description, int64_t frames)
        : IntraClip(path, description) {
        Zarquin::VideoFormatInfo format = *file->mVideoFormat.Get();
        format.mDuration = frames;
        file->SetVideoFormatInfo(format);
        file->InitializeIndexTable(1, false, description.codec);
    }

    std::shared_ptr<Zarquin::GOPDecodeRequest> MakeGOPRequest(int64_t frame) const {
        return std::make_shared<Zarquin::GOPDecodeRequest>(
            mExecutor, zelcore::utility::Guid::CreateUnique(), frame, mDescription.width, mDescription.height, state,
            nullptr, std::span<const uint8_t>(), VmSDKGuid(), Importer::HostFrames::kAnyColorCode);
    }
    /// The same for H.264 and HEVC, which need no request object. False when no group delivers the frame.
    bool RequestFrame(int64_t frame, bool singleFrame = false) const {
        return file->GetGOPDecoderManager().DecodeRequest(frame, GetSize(), state->GetImporterID(), file, essence, {},
                                                          {}, singleFrame);
    }
    /// As somebody who waits for the frame gets it; null when it does not come.
    host::QPixReference FetchFrame(int64_t frame, bool singleFrame = false) const {
        return host::QPixReference(file->DecodeGOPFrame(frame, mDescription.width, mDescription.height,
                                                        state->GetImporterID(), file, essence, {}, {}, singleFrame));
    }
    using IntraClip::FindFrame;
    host::QPixReference FindFrame(int64_t frame) const { return FindFrame(frame, mDescription.pixelFormat); }
    /// Null when the frame does not arrive in the host's cache in time.
    host::QPixReference WaitForFrame(int64_t frame) const {
        const host::FrameKey key{state->GetImporterID(), 0, static_cast<uint32_t>(frame), {}, {}};
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        return host::QPixReference(host::FrameCache::Instance().WaitForFrame(
            key, {GetSize().mWidth, GetSize().mHeight, mDescription.pixelFormat}, deadline));
    }
    Zarquin::GOPDecoder::FrameSize GetSize() const {
        return {static_cast<uint32_t>(mDescription.width), static_cast<uint32_t>(mDescription.height)};
    }
    Importer::HostFrames GetHostFrames() const { return {mImporterID, nullptr, {}}; }

    /// No frame is in flight, and nobody would wait for one.
    bool IsIdle() const {
        return file->GetGroupsInFlight().GetFrames().empty() && file->GetGroupsInFlight().CountGates() == 0;
    }
};

} // namespace test_support
