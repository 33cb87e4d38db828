/*
 * Turns a picture request of the host into a frame number, a cache identifier and a decision about
 * hardware decoding. GetFrameForTime limits the time to the clip, and GetWantedFrame lets
 * compressed frames of long groups reach further, up to the last stored frame. MakeFrameIdentifier
 * hashes that frame together with the decoder state and the request. The pixel format tests decide
 * which of these paths a request takes.
 */
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecoderStateMXF.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Index/IndexTable.h"
#include "Module/Zarquin.h"
#include "Quorbit/Quorbit.h"
#include "host/HostRecords.h"
#include "zelcore/Debug.h"
#include "zelcore/Guid.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <string_view>

namespace Zarquin {

namespace {

// While GPU acceleration is available, IsHandedThrough answers false for these formats, which also
// opens the way to PrepareHardwareDecode for them.
constexpr VmPixelFormat kGPUFrameFormats[] = {
    "@v26"_format, "@y46"_format, "@y47"_format, "@y48"_format, "@y49"_format, "@y40"_format, "@y42"_format,
    "@y41"_format, "@y50"_format, "@y52"_format, "@y51"_format, "@y61"_format, "@y63"_format, "@y62"_format,
    "@y71"_format, "@y73"_format, "@y72"_format, "@v42"_format, "@v52"_format, "@v62"_format, "@v72"_format,
    "sv44"_format, "sv46"_format, "s4as"_format, "s4a6"_format, "s4ps"_format, "s4p6"_format, "s4xs"_format,
    "s4x6"_format, "sv22"_format, "sv20"_format};

} // namespace

// Requests with equal hashed parts get the same identifier. The frame goes in after limiting, so
// two times past the end share one picture. Changing the order or the set of hashed parts changes
// the identifiers.
zelcore::utility::Guid Zarquin::MakeFrameIdentifier(const host::SourceVideoRecord& record,
                                                    const DecoderStateMXF& state) {
    zelcore::utility::Murmur3MixerState hash;
    const auto add = [&hash](const auto& value) { UpdateHashState(hash, &value, sizeof(value)); };
    constexpr std::string_view kKind = "MXF Frame Identifier Hash";
    UpdateHashState(hash, kKind.data(), kKind.size());
    uint8_t stateID[16];
    state.GetDecoderStateID().GuidToBytes(stateID);
    add(stateID);
    add(GetWantedFrame(record, state));
    // Reads the first format without a check, so the request must carry at least one.
    add(*record.formats);
    add(record.colorSpace);
    const auto settings = GetSettings(record);
    UpdateHashState(hash, settings.data(), settings.size());
    return GetHashResult(hash);
}

int64_t Zarquin::GetFrameForTime(int64_t ticks, const DecoderStateMXF& state) {
    const auto essence = state.GetEssenceDescriptor();
    // Compressed frames of groups are asked for by their stored position.
    const int64_t last =
        state.GetDurationInFrames() - 1 + (essence && essence->IsLongGop() ? essence->mTrackOrigin : 0);
    return std::min(ticks / std::max<int64_t>(state.GetTicksPerFrame(), 1), last);
}

// Ancillary data packets and decoded formats keep the frame limited by the duration. Example for a
// compressed long group: with 10 frames, origin 2 and 15 stored frames, a request for 13 is first
// cut to 11, then raised to 13 because 14 is the last stored one.
int64_t Zarquin::GetWantedFrame(const host::SourceVideoRecord& record, const DecoderStateMXF& state) {
    const int64_t frame = GetFrameForTime(record.time, state);
    const bool isCompressed = record.formats && record.formatCount > 0 &&
                              IsHandedThrough(record.formats->pixelFormat) &&
                              !IsDataPacket(record.formats->pixelFormat);
    const auto container = isCompressed ? state.GetParentMediaContainer() : nullptr;
    const auto essence = container ? container->mEssenceDescriptor.Get() : nullptr;
    if (!essence || !essence->IsLongGop()) return frame;
    const int64_t wanted = record.time / std::max<int64_t>(state.GetTicksPerFrame(), 1);
    return std::max(frame, std::min(wanted, GetLastStoredFrame(*container)));
}

// The answer is -1 for several segments or a missing index; the maximum in GetWantedFrame then
// falls back to the limited frame.
int64_t Zarquin::GetLastStoredFrame(const ParentMediaContainer& container) {
    // The pieces of a split recording are as long as their card says.
    const auto file = container.mSegments.size() == 1 ? container.mSegments.front()->GetVideoFileDescriptor() : nullptr;
    const auto index = file ? file->GetIndexTable() : nullptr;
    return index ? index->GetStoredDuration() - 1 : -1;
}

std::span<const uint8_t> Zarquin::GetSettings(const host::SourceVideoRecord& record) {
    if (!record.settings) return {};
    return {static_cast<const uint8_t*>(record.settings), record.settingsSize};
}

bool Zarquin::IsGPUFrameFormat(uint32_t pixelFormat) {
    return std::ranges::find(kGPUFrameFormats, pixelFormat) != std::end(kGPUFrameFormats);
}

// The format code holds its first character in the lowest byte. Without GPU acceleration the
// marker character alone decides.
bool Zarquin::IsHandedThrough(uint32_t pixelFormat) {
    const char first = static_cast<char>(pixelFormat);
    if (first != '@' && first != '_') return false;
    return !QB::IsGPUAccelerationAvailable() || !IsGPUFrameFormat(pixelFormat);
}

bool Zarquin::IsDataPacket(uint32_t pixelFormat) {
    return pixelFormat == "@ANC"_format || pixelFormat == "@VBI"_format || pixelFormat == "@DVM"_format;
}

// True means that a session exists and its direction is set; on false the caller has to decode in
// another way.
bool Zarquin::PrepareHardwareDecode(const host::SourceVideoRecord& record, DecoderStateMXF& state, const char* caller,
                                    const char* category) {
    const bool isWanted = record.mode != host::kWithoutHardware && !IsHandedThrough(record.formats->pixelFormat);
    if (!isWanted || !state.IsHardwareDecodeEnabled() || !state.IsAVCOrHEVC()) return false;

    if (!state.GetDecompressor()) {
        const auto lock = state.LockSession(caller);
        if (state.CreateSession(record.formats->width, record.formats->height) != host::kNoError) {
            ZEL_TRACE(category, 5, "Failed to Initialize Decoder Session! ");
            // A session that failed once is not tried again for each later picture of this state.
            state.DisableHardwareDecode();
            return false;
        }
    }
    const bool isPlaying = record.mode == host::kPlayback || record.mode == host::kOtherPlayback;
    // Set on every request, also to false, so a forward or still request ends an earlier reverse
    // playback.
    state.SetReversePlayback(isPlaying && record.rate < 0);
    return true;
}

} // namespace Zarquin
