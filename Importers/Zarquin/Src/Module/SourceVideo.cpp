/*
 * Answers the host's request for one picture of a clip at a given time. OnGetSourceVideo takes a
 * playback state and a permit; GetPicture turns the time into a frame, finds the segment and file
 * that hold it, and takes the first route that fits: placeholder, hardware, group decoding, clip
 * record, ARRI raw, compressed bytes or a plain decode. The order of those tests matters, since
 * later routes count on earlier ones having turned the request away. Every picture leaves through
 * Deliver, which hands it to the host.
 */
#include "CameraRaw/ArriRawDecodeRequest.h"
#include "CameraRaw/SonyRawDevelopment.h"
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecoderStateMXF.h"
#include "Decoding/FrameDecodeRequest.h"
#include "Decoding/HWDecodeRequest.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HostFrames.h"
#include "HostSuiteCache.h"
#include "Module/Zarquin.h"
#include "Sorvane/Sorvane.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>

namespace Zarquin {

using zelcore::allocator::RecycledMemory;

namespace {

/// The last frame stands for all behind the end.
int64_t ClampToClip(int64_t frame, const ParentMediaContainer& container) {
    // With 100 frames described and 90 in the file, frame 95 becomes 89. A duration of 0 or less
    // leaves the frame as it is, and negative frames are not raised to 0 here.
    int64_t duration = Zarquin::GetClipDurationInFrames(container);
    // The file's own length counts just for a clip of one segment. With several, one file covers
    // only a part of the clip.
    const auto file = container.mSegments.size() == 1 ? container.mSegments.front()->GetVideoFileDescriptor() : nullptr;
    // The metadata may promise more frames than the file shows. One that grows may have more than were described.
    if (file && !file->IsGrowing()) duration = std::min(duration, file->mVideoFormat->mDuration);
    return duration > 0 ? std::min(frame, duration - 1) : frame;
}

/// Stands for pictures that nobody can decode: red at the start of the clip, blue at its end.
host::QPixReference MakePlaceholder(int64_t frame, const host::FrameFormat& size, const VideoFormatInfo& clip) {
    const auto* creator = GetQPixCreator2Suite();
    QPixHandle made = nullptr;
    if (!creator || creator->NewFrame(&made, host::kReadWrite, "bgra"_format, size.width, size.height, false, 0,
                                      clip.mPixelAspectNum, clip.mPixelAspectDen) != host::kNoError)
        return nullptr;
    constexpr int64_t kWhite = 255;
    // The floor of 1 keeps the single frame of a one-frame clip red, since frame 0 is then not
    // taken for the last.
    const bool isLast = frame >= std::max<int64_t>(clip.mDuration - 1, 1);
    // In a clip of 101 frames, frame 50 gets 50 * 255 / 101 = 126 for blue and 255 - 126 = 129 for
    // red, so the color is 0xFF81007E. The duration is a divisor, so callers must rule out 0
    // first, as GetPicture does.
    const auto blue = static_cast<uint32_t>(isLast ? kWhite : std::max<int64_t>(frame, 0) * kWhite / clip.mDuration);
    const uint32_t color = 0xFF000000 | (kWhite - blue) << 16 | blue;
    const host::Picture& picture = host::GetPicture(made);
    SV_FillWithColor(picture.pixels.get(), picture.rowBytes, picture.bounds.GetWidth(), picture.bounds.GetHeight(),
                     SV_ZELPixelFormatToSVPixelFormat(picture.pixelFormat), &color, 12);
    return host::QPixReference(made);
}

/// A record about the clip that the host asks for in place of a picture.
host::QPixReference MakeClipRecord(VmPixelFormat pixelFormat, const ParentMediaContainer& container) {
    QPixHandle made = nullptr;
    uint64_t size = 0;
    const int32_t result = pixelFormat == "@NFO"_format ? container.MakeFileInfoFrame(made, size)
                                                        : container.MakeStreamInfoFrame(made, size);
    // Takes hold of the handle before the result is looked at, so that the early return below lets
    // go of it too.
    const host::QPixReference record(made);
    const auto* creator = GetQPixCreator2Suite();
    QPixHandle frame = nullptr;
    if (result != host::kNoError || !creator ||
        creator->NewCustomFrame(&frame, host::kReadWrite, pixelFormat, 1, 1, 1, 1, size) != host::kNoError)
        return nullptr;
    std::copy_n(host::GetPicture(made).pixels.get(), size, host::GetPicture(frame).pixels.get());
    return host::QPixReference(frame);
}

/// A whole compressed frame. Empty when it cannot be had, and then `result` says why.
std::shared_ptr<RecycledMemory> ReadFrame(MediaFileDescriptor& file, const std::shared_ptr<EssenceDescriptor>& essence,
                                          int64_t frame, int32_t& result) {
    uint64_t size = 0, offset = 0;
    result = file.GetFrameInfoAtPosition(essence, frame, size, offset);
    if (result != host::kNoError) return nullptr;
    // Checked before memory is taken, because a damaged file can name any size.
    if (size > GetLargestFrameSize(essence->mVideoInfo.width, essence->mVideoInfo.height)) {
        result = host::kNoFramePosition;
        return nullptr;
    }
    auto bytes = RecycledMemory::Create(size);
    if (file.RawMediaRead(bytes->GetData(), size, static_cast<int64_t>(offset)) == host::kNoError) return bytes;
    // A failed read gives this one code, whatever the read returned. Codes from
    // GetFrameInfoAtPosition reach the caller unchanged.
    result = host::kFailed;
    return nullptr;
}

// Gathers size, format, settings and color space into one description of the wanted frame. Files
// with Sony raw color go to a function that also develops them, the others to the decoder state,
// whose failure becomes a null picture.
host::QPixReference DecodeFrame(DecoderStateMXF& state, const host::SourceVideoRecord& record, int64_t frame,
                                std::span<const uint8_t> bytes, const std::shared_ptr<MediaFileDescriptor>& file) {
    const auto [width, height, pixelFormat] = *record.formats;
    const auto settings = Zarquin::GetSettings(record);
    Pakrill::FrameToDecode wanted;
    wanted.mBytes = bytes;
    wanted.mFrame = frame;
    wanted.mSize = {static_cast<int32_t>(width), static_cast<int32_t>(height)};
    wanted.mPixelFormat = pixelFormat;
    wanted.mSettings.mData = Importer::CopySettings(settings);
    wanted.mColorSpace = record.colorSpace;
    wanted.mKeepHDR = state.GetEssenceDescriptor()->IsColorManaged();
    if (file->mSonyRawColor) return DecodeAndDevelopSonyRawFrame(state, file, std::move(wanted));
    QPixHandle decoded = nullptr;
    return state.DecodeFrame(decoded, wanted) ? host::QPixReference(decoded) : nullptr;
}

/// Runs a request here and takes its picture from the host's cache, where it is in the clip's own pixel format.
host::QPixReference RunRequest(QB::DecodeRequest& request, const host::SourceVideoRecord& record, int64_t frame,
                               const DecoderStateMXF& state) {
    if (request.DoCPUProcessing() < 0) return nullptr;
    // The lookup has to name the same settings, colors, frame and size that the request was built
    // with, or it misses the picture just decoded. A change to the arguments in DoHWDecode
    // therefore needs the same change here.
    const Importer::HostFrames frames(state.GetImporterID(), Importer::CopySettings(Zarquin::GetSettings(record)),
                                      record.colorSpace, record.colorCode);
    return frames.Find(frame,
                       {record.formats->width, record.formats->height, state.GetEssenceDescriptor()->mPixelFormat});
}

// Each call makes a new executor of width 1 on top of the one for I/O, so a request does not share
// its queue with others.
std::shared_ptr<zelcore::threads::AsyncExecutor> MakeReadExecutor() {
    return zelcore::threads::CreateSubExecutor(zelcore::threads::CreateIOBoundExecutor(), 1);
}

// Turns a null picture into a failure and leaves the host's frame untouched then. Otherwise
// release() passes ownership to the host, so nothing here may let go of the picture afterwards.
int32_t Deliver(host::QPixReference picture, const host::SourceVideoRecord& record) {
    if (!picture) return host::kFailed;
    *record.frame = picture.release();
    return host::kNoError;
}

} // namespace

int32_t Zarquin::OnGetSourceVideo(host::SourceVideoRecord& record) {
    // GetPicture and its helpers dereference both pointers without asking again.
    if (!record.formats || !record.frame) return host::kFailed;
    // Goes round again only when a request failed and the container was exchanged meanwhile. A
    // failure with the same container is final, so a broken clip does not loop.
    for (;;) {
        const PlaybackState state = WakePlayback();
        // No permit counts as a failure. It is returned if the container is still the current one,
        // and leads to another try if not.
        auto permit = state.mContainer->mPictureWork.Begin();
        const int32_t result = permit ? GetPicture(record, state) : host::kFailed;
        permit.reset();
        // Otherwise another file has taken the place of the clip's, and serves the request.
        if (result == host::kNoError || state.mContainer == GetPlaybackState().mContainer) return result;
    }
}

int32_t Zarquin::GetPicture(host::SourceVideoRecord& record, const PlaybackState& state) {
    // The division drops the rest, so any time within a frame gives that frame: at 10 ticks per
    // frame, time 25 is frame 2.
    const int64_t wantedFrame = record.time / state.mTicksPerFrame;
    const auto& essence = state.mEssenceDescriptor;
    if (!essence) return host::kFailed;
    const auto [width, height, pixelFormat] = *record.formats;
    const bool isHandedThrough = IsHandedThrough(pixelFormat);
    // Compressed frames of groups are asked for by their stored position.
    const bool isStored = isHandedThrough && essence->IsLongGop();
    const int64_t hidden = isStored ? essence->mTrackOrigin : 0;
    // Stored positions count from the track's origin, so the clamp works without it and adds it
    // back. With an origin of 2 and 100 frames, position 105 becomes min(103, 99) + 2 = 101.
    int64_t frame = ClampToClip(wantedFrame - hidden, *state.mContainer) + hidden;
    // Frames may be stored behind the clip's end, and these can be asked for as well. If the last
    // stored one is 103 in that example, the result rises from 101 to 103, but never beyond the
    // wanted position.
    if (isStored) frame = std::max(frame, std::min(wantedFrame, GetLastStoredFrame(*state.mContainer)));
    const auto segment =
        isStored ? state.mContainer->GetSegmentForPosition(frame) : state.mContainer->GetSegmentForFrame(frame);
    const auto file = segment ? segment->GetVideoFileDescriptor() : nullptr;
    if (!file || !file->OpenFile(false)) return host::kFailed;
    const auto clip = file->mVideoFormat.Get();
    // Also protects MakePlaceholder, which divides by this duration.
    if (clip->mDuration <= 0) return host::kFailed;

    if (clip->mCodec == "????"_codec && !(essence->mStreamFlags & EssenceDescriptor::kPassedThrough))
        return Deliver(MakePlaceholder(wantedFrame, *record.formats, *clip), record);

    // Once the hardware route is chosen its result stands: a failure in DoHWDecode is returned and
    // no software route follows.
    if (state.mDecoderState &&
        PrepareHardwareDecode(record, *state.mDecoderState, "Zarquin::Zarquin::OnGetSourceVideo", "Zarquin"))
        return DoHWDecode(record, state, frame);
    // Pictures of a group depend on one another, so the file decodes them, not a single read as
    // below. Compressed frames that are handed through need no decoding and go on to ReadFrame.
    if (clip->mLongGOP && !isHandedThrough)
        return Deliver(host::QPixReference(file->DecodeGOPFrame(frame, width, height, state.mImporterID, file, essence,
                                                                GetSettings(record), record.colorSpace,
                                                                record.mode == host::kWithoutHardware)),
                       record);
    if (pixelFormat == "@NFO"_format || pixelFormat == "@MIX"_format)
        return Deliver(MakeClipRecord(pixelFormat, *state.mContainer), record);
    if (IsDataPacket(pixelFormat)) return host::kFailed; // they come with playback
    if (state.mDecoderState && file->GetArriMxfFile()) return DecodeFrameArriRawMXF(record, state, frame);

    int32_t result = host::kNoError;
    // Has to live until the picture is made, since `bytes` only points into it.
    const auto memory = ReadFrame(*file, essence, frame, result);
    if (!memory) return result;
    const std::span<const uint8_t> bytes(memory->GetData(), memory->GetSize());
    if (isHandedThrough)
        return Deliver(host::QPixReference(FrameDecodeRequest::CreateRawQPix(bytes, pixelFormat, *file, frame,
                                                                             essence->mDecoderSetupData.Get())),
                       record);
    // Tested this late because handing compressed bytes through works without a decoder state.
    if (!state.mDecoderState) return host::kFailed;
    return Deliver(DecodeFrame(*state.mDecoderState, record, frame, bytes, file), record);
}

int32_t Zarquin::DoHWDecode(const host::SourceVideoRecord& record, const PlaybackState& state, int64_t frame) {
    HWDecodeRequest request(MakeReadExecutor(), MakeFrameIdentifier(record, *state.mDecoderState), frame,
                            record.formats->width, record.formats->height, state.mEssenceDescriptor->mPixelFormat,
                            state.mDecoderState, GetSettings(record), record.colorSpace, record.colorCode);
    // RunRequest looks for the picture as soon as processing returns, so the work must be finished
    // by then.
    request.SetSynchronous(true);
    return Deliver(RunRequest(request, record, frame, *state.mDecoderState), record);
}

int32_t Zarquin::DecodeFrameArriRawMXF(const host::SourceVideoRecord& record, const PlaybackState& state,
                                       int64_t frame) {
    const bool isPlaying = record.mode == host::kPlayback || record.mode == host::kOtherPlayback;
    // Only playback at a negative rate sets this. A single picture asked for at such a rate leaves
    // the shared decoder state alone.
    if (isPlaying && record.rate < 0) state.mDecoderState->SetReversePlayback(true);
    ArriRawDecodeRequest request(MakeReadExecutor(), MakeFrameIdentifier(record, *state.mDecoderState), frame,
                                 record.formats->width, record.formats->height, state.mEssenceDescriptor->mPixelFormat,
                                 state.mDecoderState, nullptr, GetSettings(record), record.colorSpace,
                                 record.colorCode);
    if (request.DoCPUProcessing() < 0) return host::kFailed;
    // Noted only after processing succeeded, so a failed frame does not count as the last one
    // decoded.
    state.mDecoderState->SetLastDecodedFrame(frame);
    // The request itself finds its developed picture here, unlike in RunRequest, which searches
    // the host's cache.
    return Deliver(request.FindDevelopedFrame(), record);
}

} // namespace Zarquin
