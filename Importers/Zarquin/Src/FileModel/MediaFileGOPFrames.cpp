/*
 * Decodes one requested picture of a clip coded in groups of pictures, and passes cancelling and
 * closing on to the objects that hold such work. Essence with indexed groups goes to the decoder
 * manager. For other essence a decoder made for the call reads the group; if another one already
 * has the frame in flight, the call waits at its gate and then looks for the picture among the
 * host's frames.
 */
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/GOPDecoderDeprecated.h"
#include "Decoding/GOPDecoderManager.h"
#include "Decoding/GroupsInFlight.h"
#include "FileModel/MediaFileDescriptor.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <chrono>

namespace Zarquin {

namespace {

using Clock = std::chrono::steady_clock;

/// Wide pictures take longer.
std::chrono::milliseconds GetLongestWait(uint32_t width) {
    // Up to 4096 columns the wait is 2000 ms, and beyond that it grows in proportion: 6144 columns
    // would give 3000 ms. kMaximumPictureSide caps it, so a damaged width cannot stretch it
    // without end.
    constexpr int64_t kMilliseconds = 2000, kWidth = 4096;
    const int64_t columns = std::clamp<int64_t>(width, kWidth, host::kMaximumPictureSide);
    return std::chrono::milliseconds(columns * kMilliseconds / kWidth);
}

/// Waits until nobody has the frame in flight; false when that takes too long.
bool WaitForFrameInFlight(const GroupsInFlight& groups, const FrameInFlight& frame, Clock::time_point deadline) {
    // No gate means that nobody has the frame in work, so there is nothing to wait for.
    const auto gate = groups.FindGate(frame);
    return !gate || gate->PassThroughUntil(deadline);
}

} // namespace

// Work on groups is held in two places, so both have to be told.
void MediaFileDescriptor::CancelGroups() {
    mGOPDecoderManager->CancelAllFrames();
    mGroupsInFlight->CancelAll();
}

void MediaFileDescriptor::EndWorkForLater() {
    mGOPDecoderManager->EndWorkForLater();
    mGroupsInFlight->EndWorkForLater();
}

void MediaFileDescriptor::CloseGroups() {
    mGroupsInFlight->Close();
    mGOPDecoderManager->Close();
}

QPixHandle MediaFileDescriptor::DecodeGOPFrame(int64_t frame, uint32_t width, uint32_t height, uint32_t importerID,
                                               const std::shared_ptr<MediaFileDescriptor>& self,
                                               const std::shared_ptr<EssenceDescriptor>& essence,
                                               std::span<const uint8_t> settings, const VmSDKGuid& colorSpace,
                                               bool singleFrame) {
    if (essence->HasIndexedGroups()) {
        QPixHandle picture = nullptr;
        GetGOPDecoderManager().DecodeRequest(frame, {width, height}, importerID, self, essence, settings, colorSpace,
                                             singleFrame, &picture);
        return picture;
    }

    // Set once, outside the loop, so that all rounds share one limit.
    const Clock::time_point deadline = Clock::now() + GetLongestWait(width);
    const Importer::HostFrames frames(importerID, Importer::CopySettings(settings), colorSpace);
    for (;;) {
        // Each round takes a new decoder, as the last one stopped at a frame in flight.
        GOPDecoderDeprecated decoder(essence, self, {width, height}, frames, true);
        const int32_t result = decoder.ReadGOP(frame, true);
        if (result == host::kNoError) decoder.DecodeGOP();
        const bool wasInFlight = result == host::kFrameInFlight &&
                                 WaitForFrameInFlight(GetGroupsInFlight(), decoder.InFlight(frame), deadline);
        host::QPixReference picture = decoder.TakeRequestedPicture();
        // After a wait the picture is not in this decoder; whoever had the frame may have left it
        // with the host.
        if (!picture) picture = frames.Find(frame, {width, height, essence->mPixelFormat});
        // The other decoder may have been given up.
        if (picture || !wasInFlight || Clock::now() >= deadline) return picture.release();
    }
}

} // namespace Zarquin
