/*
 * Holds what is needed to decode the frames of one clip: a software decoder state, to which
 * DecodeFrame passes its work, and a hardware session that is opened on demand. CreateSession
 * opens the session and DestroySession drains and closes it. Pictures on their way through the
 * session are kept in mQPixMap, from SetQPixMap until FrameReadyCallback or EraseFrameFromQPixMap
 * takes them out. The gate ties the two together: the callback opens it once the map is empty, and
 * DestroySession waits at it before closing. The session lock guards the session, while
 * mQPixMapMutex guards the map.
 */
#include "Decoding/DecoderStateMXF.h"

#include "Brastel/MainConceptDecoder.h"
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Codecs/H264BitstreamParser.h"
#include "Codecs/NalUnits.h"
#include "Decoding/DecodeStatistics.h"
#include "FileModel/MediaFileDescriptor.h"
#include "FourCCToText.h"
#include "HostFrames.h"
#include "Quorbit/Quorbit.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <optional>

namespace Zarquin {

using zelcore::geom::ExtentT;
using zelcore::threads::ScopedLock;

namespace {

constexpr std::chrono::minutes kLongestDrain(1);

/** Cameras of two makers say full range in the stream and mean legal range. `sets` are parameter sets with start codes;
 *  one that begins in the last bytes is too short to say anything of the range. */
void ClearFullRangeFlags(std::vector<uint8_t>& sets) {
    constexpr size_t kShortestTail = 36, kStartCode = 3;
    constexpr uint8_t kTypeMask = 0x1F;
    // Positions from here on are not searched as starts. A buffer of 100 bytes is searched from 0
    // to 63, and one of 36 bytes or fewer not at all, which also keeps the reads beyond i inside
    // the buffer.
    const size_t end = sets.size() > kShortestTail ? sets.size() - kShortestTail : 0;
    for (size_t i = 0; i < end; ++i) {
        const uint8_t* unit = &sets[i];
        // Four-byte start codes are found as well, since their first zero is simply passed over.
        if (unit[0] != 0 || unit[1] != 0 || unit[2] != 1) continue;
        // Now i stands on the unit's header byte, whose low five bits are the type. The loop's own
        // step then moves past that byte.
        i += kStartCode;
        if ((sets[i] & kTypeMask) != kAvcSps) continue;
        BitstreamUtils::H264Parser::Impl parser;
        if (!parser.Parse(&sets[i + 1], static_cast<uint32_t>(end + kStartCode - i))) continue;
        const BitstreamUtils::H264ParseState& state = *parser.GetParseState();
        const bool saysRange = state.vui_parameters_present_flag && state.vui.video_signal_type_present_flag;
        if (!saysRange || state.vui.video_full_range_flag == 0) continue;
        ZEL_TRACE("DecoderStateMXF", 6, "Panasonic/XAVC SPS data found with incorrect video_full_range_flag");
        parser.SetVideoFullRangeFlag(false);
    }
}

zelcore::proplist::PropList MakeSessionProperties(const EssenceDescriptor& essence, uint32_t width, uint32_t height) {
    // GetColorDescription fills all three, but the session is told only the matrix.
    uint32_t primaries = 0, transfer = 0, matrix = 0;
    essence.GetColorDescription(primaries, transfer, matrix);
    zelcore::proplist::PropList properties;
    properties.SetValue("DecodeWidth", static_cast<int32_t>(width));
    properties.SetValue("DecodeHeight", static_cast<int32_t>(height));
    properties.SetValue("DecodeResolution", 0);
    properties.SetValue("DecodeEnableResolution", true);
    properties.SetValue("DecodeSingleFramePerRequest", false);
    properties.SetValue("DecodeEnableNV12", true);
    properties.SetValue("DecodeRequireHighImageCount", false);
    properties.SetValue("DecodeRequireHardware", true);
    properties.SetValue("DecodeYUVToRGBTransferMatrix", static_cast<int32_t>(matrix));
    return properties;
}

} // namespace

// ---- The stream

DecoderStateMXF::DecoderStateMXF(std::shared_ptr<Pakrill::DecoderState> decoderState)
    : mDecoderState(std::move(decoderState)) {}

DecoderStateMXF::~DecoderStateMXF() {
    // The pool is keyed by importer ID and outlives this object, so decoders left under the ID are
    // purged here.
    MainConceptDecoder::PurgePoolByID(GetImporterID());
    MainConceptDecoder::sDecoderPool.Wake(static_cast<int32_t>(GetImporterID())); // the next clip may have this name
}

std::shared_ptr<DecoderStateMXF> DecoderStateMXF::Create(const Pakrill::DecoderStateParameters& parameters,
                                                         int64_t ticksPerFrame, int64_t durationInFrames,
                                                         std::shared_ptr<ParentMediaContainer> container,
                                                         uint32_t importerID) {
    // A failure here returns null before there is a DecoderStateMXF, so callers never get one
    // without a software decoder state.
    auto decoderState = Pakrill::DecoderState::Create(parameters, importerID);
    if (!decoderState) return nullptr;
    std::shared_ptr<DecoderStateMXF> state(new DecoderStateMXF(std::move(decoderState)));
    state->UpdateStreamInfo(ticksPerFrame, durationInFrames, std::move(container));
    state->Wake();
    return state;
}

void DecoderStateMXF::UpdateStreamInfo(int64_t ticksPerFrame, int64_t durationInFrames,
                                       std::shared_ptr<ParentMediaContainer> container) {
    mTicksPerFrame = ticksPerFrame;
    mDurationInFrames = durationInFrames;
    mParentMediaContainer.Set(std::move(container));
}

// The open session and the decompressor not yet opened were both made for the old stream, so both
// go before the new decoder state is put in. The session lock is held throughout, so that no
// session can be created from a mixture of the two.
void DecoderStateMXF::TakeStreamOf(const DecoderStateMXF& other) {
    const ScopedLock session = LockSession("TakeStreamOf");
    if (mDecompressor) DestroySession();
    mUnopenedDecompressor.reset();
    mDecoderState.Set(other.mDecoderState.Get());
}

void DecoderStateMXF::Quiet() {
    mDecoderState->Quiet();
    MainConceptDecoder::sDecoderPool.Quiet(static_cast<int32_t>(GetImporterID()));
    // Does not wait, neither for the lock nor for frames. A session in use is left open, and so is
    // one whose gate is still shut.
    if (!mSessionMutex.TryLock("Quiet")) return; // it is at work
    // A deadline of now merely asks whether the gate is open. If it is, the longer wait in
    // DestroySession has nothing left to wait for.
    if (mGate.PassThroughUntil(std::chrono::steady_clock::now())) DestroySession();
    mSessionMutex.Unlock();
}

void DecoderStateMXF::Wake() {
    mDecoderState->Wake();
    MainConceptDecoder::sDecoderPool.Wake(static_cast<int32_t>(GetImporterID()));
}

bool DecoderStateMXF::IsAVCOrHEVC() const {
    constexpr uint32_t kCodecs[] = {"avc "_codec, "avci"_codec, "hevc"_codec, "hvci"_codec};
    return std::ranges::find(kCodecs, GetCodecFourCC()) != std::end(kCodecs);
}

std::shared_ptr<EssenceDescriptor> DecoderStateMXF::GetEssenceDescriptor() const {
    const auto container = GetParentMediaContainer();
    return container ? container->mEssenceDescriptor.Get() : nullptr;
}

// Gives either a segment together with its file or an empty place. A segment without a video file
// is dropped too, so checking mFile is enough. The file is opened here on first use.
DecoderStateMXF::FramePlace DecoderStateMXF::FindFrame(int64_t frame) const {
    const auto container = GetParentMediaContainer();
    FramePlace place;
    if (container) place.mSegment = container->GetSegmentForFrame(frame);
    if (place.mSegment) place.mFile = place.mSegment->GetVideoFileDescriptor();
    if (!place.mFile) return {};
    if (!place.mFile->IsOpen()) place.mFile->OpenFile(false);
    return place;
}

// ---- Software

bool DecoderStateMXF::DecodeFrame(QPixHandle& out, const Pakrill::FrameToDecode& frame) {
    return mDecoderState->DecodeFrame(out, frame, IsPassedThrough());
}

bool DecoderStateMXF::DecodeFrameAndDispose(Pakrill::FrameToDecode frame) {
    // The frame was passed by value, so this does not reach the caller's copy.
    frame.mKeepHDR = false;
    return mDecoderState->DecodeFrameAndDispose(frame, IsPassedThrough());
}

bool DecoderStateMXF::IsPassedThrough() const {
    const auto essence = GetEssenceDescriptor();
    return essence && essence->mStreamFlags & EssenceDescriptor::kPassedThrough;
}

// ---- Hardware session

bool DecoderStateMXF::IsHardwareDecodeEnabled() const {
    const auto essence = GetEssenceDescriptor();
    // The flag lives in the essence descriptor, not here, so a decoder error seen by
    // FrameReadyCallback turns hardware off for everything that shares the descriptor. Without a
    // descriptor the answer is no.
    return essence && essence->mUseHardwareDecode;
}

void DecoderStateMXF::DisableHardwareDecode() {
    if (const auto essence = GetEssenceDescriptor()) essence->mUseHardwareDecode = false;
}

int32_t DecoderStateMXF::CreateSession(uint32_t decodeWidth, uint32_t decodeHeight) {
    // An open session counts as success whatever its size. Callers that need another size must
    // compare with IsSessionSizeDifferent and destroy the session first.
    if (mDecompressor) return host::kNoError;

    const auto essence = GetEssenceDescriptor();
    uint32_t vendor = EssenceDescriptor::kVendorNotChosen;
    if (essence) {
        // The choice is stored in the descriptor and so made only while none is there.
        // kNoHardwareDecoder is remembered in the same way and fails each later attempt early.
        if (essence->mHardwareVendor == EssenceDescriptor::kVendorNotChosen) essence->SelectHardwareDecoderVendor();
        vendor = essence->mHardwareVendor;
        if (vendor == EssenceDescriptor::kNoHardwareDecoder) return host::kOperationFailed;
    }
    // A decompressor left over from an attempt that failed further down is used again instead of
    // making another.
    if (!mUnopenedDecompressor)
        Pakrill::CodecFactory::MakeDecompressor(GetCodecFourCC(), mUnopenedDecompressor, vendor);
    if (!mUnopenedDecompressor) return host::kOperationFailed;
    mSessionWidth = decodeWidth;
    mSessionHeight = decodeHeight;

    const std::vector<uint8_t> parameterSets = essence ? TakeParameterSets(*essence) : std::vector<uint8_t>();
    // Also covers a missing essence, which yields an empty vector, so the dereference of essence
    // below is never reached with null.
    if (parameterSets.empty()) return host::kOperationFailed;
    const auto decoderState = mDecoderState.Get();
    const Pakrill::DecoderStateParameters& stream = decoderState->GetParameters();
    ZEL_TRACE("DecoderStateMXF", 6,
              "Creating Session - Compressed Res: " << stream.mWidth << "x" << stream.mHeight
                                                    << ", Decompressed Res: " << decodeWidth << "x" << decodeHeight
                                                    << ", Format: " << FourCCToText(stream.mOutputPixelFormat));
    if (mUnopenedDecompressor->Open(stream.mWidth, stream.mHeight, QB::SDKToBEPixelFormat(stream.mOutputPixelFormat),
                                    parameterSets, MakeSessionProperties(*essence, decodeWidth, decodeHeight)) != 0)
        return host::kOperationFailed;
    // Only a decompressor that opened moves into mDecompressor, so a value there means a running
    // session.
    mDecompressor.Set(std::exchange(mUnopenedDecompressor, nullptr));
    return host::kNoError;
}

// Returns a copy of the stored parameter sets, empty if there are none. When the essence is to be
// read as legal range, the copy is corrected and also stored in place of the old sets, so
// CreateRawQPix is given the same bytes as the session.
std::vector<uint8_t> DecoderStateMXF::TakeParameterSets(EssenceDescriptor& essence) {
    const auto stored = essence.mDecoderSetupData.Get();
    if (!stored) return {};
    std::vector<uint8_t> sets(stored->GetData(), stored->GetData() + stored->GetSize());
    if (!essence.GetInterpretAsLegalRange()) return sets;

    ClearFullRangeFlags(sets);
    // Others may be reading the stored ones.
    auto corrected = zelcore::allocator::RecycledMemory::Create(sets.size());
    std::ranges::copy(sets, corrected->GetData());
    essence.mDecoderSetupData.Set(std::move(corrected));
    return sets;
}

void DecoderStateMXF::DestroySession() {
    mLastDecodedFrame = -1;
    // Frames still being decoded get up to a minute to arrive, because their callbacks use this
    // object and the decompressor that is closed below.
    if (!mGate.PassThroughUntil(std::chrono::steady_clock::now() + kLongestDrain))
        ZEL_TRACE("DecoderStateMXF", 1, "Closing the decoder session although frames are missing");
    // After a timeout the gate would still be shut, and the next to wait at it would be held up by
    // frames that may never come.
    mGate.Open();
    if (const auto decompressor = mDecompressor.Get()) decompressor->Close();
    mDecompressor.Reset();
}

bool DecoderStateMXF::IsSessionSizeDifferent(uint32_t width, uint32_t height) const {
    return width != mSessionWidth || height != mSessionHeight;
}

// ---- Frames in progress

void DecoderStateMXF::SetQPixMap(int64_t frame, QPixHandle picture) {
    if (!picture) return;
    ScopedLock lock(mQPixMapMutex, "Zarquin::DecoderStateMXF::SetQPixMap");
    // Keyed by picture, since that is what the callback gets back. The map takes over one
    // reference to the picture, which is released when the entry is taken out.
    mQPixMap[picture] = {frame};
}

// The caller must hold mQPixMapMutex for as long as it uses the iterator. The size is compared
// too, because one frame can be in progress at several sizes.
DecoderStateMXF::QPixMap::const_iterator DecoderStateMXF::FindInProgress(int64_t frame, ExtentT<int32_t> size) const {
    return std::ranges::find_if(mQPixMap, [&](const auto& entry) {
        if (entry.second.mFrame != frame) return false;
        const zelmediatypes::Rect& bounds = host::GetPicture(entry.first).bounds;
        return ExtentT<int32_t>{bounds.GetWidth(), bounds.GetHeight()} == size;
    });
}

bool DecoderStateMXF::IsFrameAlreadyInProgress(int64_t frame, ExtentT<int32_t> size) const {
    ScopedLock lock(mQPixMapMutex, "Zarquin::DecoderStateMXF::IsFrameAlreadyInProgress");
    return FindInProgress(frame, size) != mQPixMap.end();
}

void DecoderStateMXF::ReportFailureOf(int64_t frame, ExtentT<int32_t> size) {
    ScopedLock lock(mQPixMapMutex, "Zarquin::DecoderStateMXF::ReportFailureOf");
    const auto found = FindInProgress(frame, size);
    // Goes through the key because FindInProgress returns a const iterator. The mark makes
    // FrameReadyCallback report an error for this frame to the host; without it a failed frame is
    // dropped silently.
    if (found != mQPixMap.end()) mQPixMap[found->first].mIsReported = true;
}

void DecoderStateMXF::EraseFrameFromQPixMap(int64_t frame, ExtentT<int32_t> size) {
    // Declared before the lock so that it is destroyed after it, which releases the picture once
    // the mutex is free again.
    host::QPixReference erased;
    ScopedLock lock(mQPixMapMutex, "Zarquin::DecoderStateMXF::EraseFrameFromQPixMap");
    const auto found = FindInProgress(frame, size);
    if (found == mQPixMap.end()) return;
    // The session has a reference of its own and may go on writing.
    erased.reset(found->first);
    // The gate is not touched here, even if the map is now empty. The callback for this picture
    // still comes, finds no entry, and opens the gate if nothing else is left.
    mQPixMap.erase(found);
}

bool DecoderStateMXF::IsQPixMapEmpty() const {
    ScopedLock lock(mQPixMapMutex, "Zarquin::DecoderStateMXF::IsQPixMapEmpty");
    return mQPixMap.empty();
}

void DecoderStateMXF::FrameReadyCallback(Pakrill::CodecErrorType error, QPixHandle picture,
                                         const std::shared_ptr<zelcore::allocator::RecycledMemory>& settings,
                                         uint32_t cacheValue, const VmSDKGuid& colorSpace) {
    ZEL_PROFILE("DecoderStateMXF::FrameReadyCallback", 6);
    mDecodeTimer.Stop();
    const double milliseconds = mDecodeTimer.GetElapsedMilliseconds();
    RecordDecodeTime(DecodedBy::hardware, milliseconds);
    ZEL_TRACE("DecoderStateMXF", 7, "Ellapsed time in Decoding : " << milliseconds);

    host::QPixReference finished; // null when nobody wants the frame any more
    std::optional<int64_t> lost;
    const Importer::HostFrames frames(GetImporterID(), settings, colorSpace, cacheValue);
    ScopedLock lock(mQPixMapMutex, "Zarquin::DecoderStateMXF::FrameReadyCallback");
    const auto entry = mQPixMap.find(picture);
    // Takes over the map's reference, so the picture is released when this function ends,
    // whichever branch runs.
    if (entry != mQPixMap.end()) finished.reset(picture);
    ZEL_TRACE("DecoderStateMXF", 9,
              "Frame Ready Callback" << (error == Pakrill::kCodecNoError ? "" : " - Decoder Error"));
    if (error != Pakrill::kCodecNoError) {
        // Happens even for a picture nobody wants any more, since the error concerns the decoder
        // and not just one frame.
        DisableHardwareDecode();
        if (finished && entry->second.mIsReported) lost = entry->second.mFrame;
    } else if (finished) {
        const auto essence = GetEssenceDescriptor();
        // Has to come before the picture is added to the host's frames, which would otherwise
        // receive it unconverted.
        if (!essence || !essence->IsColorManaged())
            Pakrill::ConvertFrameToRec709(picture, mDecoderState->GetParameters().mHDRConversion);
        ZEL_TRACE("DecoderStateMXF", 9, "FrameReadyCallback() : Caching Frame Number " << entry->second.mFrame);
        frames.Add(picture, entry->second.mFrame);
    }
    if (finished) mQPixMap.erase(entry);
    // Under the lock, or it could open for the pictures of the next request.
    if (mQPixMap.empty()) {
        ZEL_TRACE("DecoderStateMXF", 9, "Opened Gate -- SYNC");
        mGate.Open();
    }
    lock.Unlock();
    // Reported after unlocking, so the host is not called with the mutex held. The number was
    // copied into lost because the entry is gone by now.
    if (lost)
        frames.ReportError(mTicksPerFrame * *lost,
                           {mSessionWidth, mSessionHeight, mDecoderState->GetParameters().mOutputPixelFormat});
}

} // namespace Zarquin
