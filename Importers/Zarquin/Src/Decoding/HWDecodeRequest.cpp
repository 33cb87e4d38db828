/*
 * Takes one frame request from compressed buffers to a picture in the host's cache, trying the
 * shared decoder session first and software second. DoCPUProcessing holds the session lock
 * throughout, has ReadCompressedBuffer fill mFrames and mBuffers in step, then sends each buffer
 * with its output picture in stored order. The session answers through a callback on the shared
 * decoder state, so an asynchronous request can return before its picture is there, while a
 * synchronous one waits at the state's gate. A refusal by the session leads to DecodeInSoftware.
 * The last decoded frame is noted at the end so that the next request can go on from it.
 */
#include "Decoding/HWDecodeRequest.h"

#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecoderStateMXF.h"
#include "Decoding/GOPFrameTransfer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HostSuiteCache.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <chrono>

namespace Zarquin {

using zelcore::allocator::RecycledMemory;

namespace {

constexpr const char* kTraceCategory = "HWDecodeRequest";
// Bounds the wait of a synchronous request. When it runs out the request fails; software is not
// tried then.
constexpr std::chrono::seconds kLongestWait(5);
constexpr uint32_t kOpaqueBlack = 0xFF000000, kTransparentBlack = 0;

std::span<const uint8_t> GetBytes(const std::shared_ptr<RecycledMemory>& memory) {
    return memory ? std::span<const uint8_t>(memory->GetData(), memory->GetSize()) : std::span<const uint8_t>();
}

/// The host makes pictures by the name of their format, which need not tell the matrix.
QPixHandle Relabel(const host::QPixReference& made, zelmediatypes::PixelFormat format) {
    // The format is replaced only where both are equal once reduced to VmPixelFormat, so the
    // memory layout stays the same and just the finer description changes.
    host::Picture picture = host::GetPicture(made.get());
    if (static_cast<VmPixelFormat>(picture.pixelFormat) == static_cast<VmPixelFormat>(format))
        picture.pixelFormat = format;
    return host::NewQPix(std::move(picture));
}

} // namespace

// The settings arrive as a span that owns nothing, so the request keeps a copy. The decode
// callback shares that copy and may need it after the request is gone.
HWDecodeRequest::HWDecodeRequest(std::shared_ptr<zelcore::threads::AsyncExecutor> executor,
                                 const zelcore::utility::Guid& identifier, int64_t frame, uint32_t width,
                                 uint32_t height, VmPixelFormat pixelFormat,
                                 std::shared_ptr<DecoderStateMXF> decoderState, std::span<const uint8_t> settings,
                                 const VmSDKGuid& colorSpace, uint32_t cacheValue)
    : mExecutor(std::move(executor)),
      mIdentifier(identifier),
      mFrame(frame),
      mWidth(width),
      mHeight(height),
      mPixelFormat(pixelFormat),
      mDecoderState(std::move(decoderState)),
      mSettings(Importer::CopySettings(settings)),
      mColorSpace(colorSpace),
      mCacheValue(cacheValue) {}

HWDecodeRequest::~HWDecodeRequest() = default;

// The lock covers reading, sending and the fallback, because requests share one session and its
// note of the last decoded frame, and the choice of what to read depends on both.
int HWDecodeRequest::DoCPUProcessing() {
    ZEL_PROFILE("HWDecodeRequest::DoCPUProcessing", 6);
    const auto lock = mDecoderState->LockSession("Zarquin::HWDecodeRequest::DoCPUProcessing");
    if (mDecoderState->IsSessionSizeDifferent(mWidth, mHeight)) mDecoderState->DestroySession();
    // A failure is only traced: without a decompressor SendToSession gets kCodecNotOpen for the
    // first buffer, and the software takes over.
    if (!mDecoderState->GetDecompressor() && mDecoderState->CreateSession(mWidth, mHeight) != host::kNoError)
        ZEL_TRACE(kTraceCategory, 5, "Failed to Initialize Decoder Session! ");

    // The file is looked up by frame, and both pointers are tested here because everything after
    // this uses them without asking.
    mFile = mDecoderState->FindFrame(mFrame).mFile;
    mEssence = mDecoderState->GetEssenceDescriptor();
    int32_t result = mFile && mEssence ? ReadCompressedBuffer() : host::kOperationFailed;
    if (result != host::kNoError) {
        ZEL_TRACE(kTraceCategory, 5, "ReadCompressedBuffer() : Error! : " << mFrame);
        return result;
    }
    // Success without buffers means that the frame is cached or already in flight. The session has
    // not moved, so its last decoded frame must stay as it is.
    if (mBuffers.empty()) return host::kNoError;

    ZEL_TRACE(kTraceCategory, 9, "DoCPUProcessing() :Sending Decode request for Sample Number " << mFrame);
    // Software success also goes on to the wait below when the request is synchronous;
    // DecodeInSoftware opens the gate if no picture is pending.
    result = SendToSession() ? host::kNoError : DecodeInSoftware();
    if (result == host::kNoError && mSynchronous) result = WaitForSession();
    // The next request goes on from here only when the session has this frame.
    const bool isInSession = result == host::kNoError && mDecoderState->IsHardwareDecodeEnabled();
    // After frame 12 came through the session, a request for a later frame may go on behind it.
    // With -1 FindContinuation finds nothing to go on from, and the next read starts at a key
    // frame.
    mDecoderState->SetLastDecodedFrame(isInSession ? mFrame : -1);
    if (result != host::kNoError) ReportDecodeError();
    // Not earlier, since the software fallback for intra codecs decodes from the last buffer.
    ReleaseBuffers();
    return result;
}

// ---- The session

bool HWDecodeRequest::SendToSession() {
    // The last buffer holds the requested frame, so the last picture is the one that has to exist.
    const std::vector<host::QPixReference> pictures = MakePictures();
    if (!pictures.back()) return false; // the session would decode the frame for nobody
    // Closed before the first buffer goes out. Closing it after a decode call could shut it behind
    // a picture that finished early, and the waiting request would run into its time limit.
    mDecoderState->GetGate().Close();
    mDecoderState->GetDecodeTimer().Restart();
    const auto decompressor = mDecoderState->GetDecompressor();
    // Captures the shared state and copies of the values instead of the request itself, so it can
    // still run after the request is destroyed.
    const auto callback = [state = mDecoderState, settings = mSettings, value = mCacheValue,
                           colorSpace = mColorSpace](Pakrill::CodecErrorType error, QPixHandle picture) {
        state->FrameReadyCallback(error, picture, settings, value, colorSpace);
    };
    const Pakrill::DecoderFrameBlock block{};
    for (size_t i = 0; i < mBuffers.size(); ++i) {
        const auto result = decompressor
                                ? decompressor->DecodeList(callback, {mBuffers[i]}, mWidth, mHeight,
                                                           mEssence->GetPictureFormat(), {pictures[i].get()}, &block)
                                : Pakrill::kCodecNotOpen;
        // One refusal ends the loop, as later buffers may refer to the refused one. Buffers sent
        // before it can still come back through the callback.
        if (result != Pakrill::kCodecNoError) return false;
    }
    return true;
}

/// One for each buffer, null for frames that are only there for others.
std::vector<host::QPixReference> HWDecodeRequest::MakePictures() {
    constexpr uint32_t kAlignment = 4096;
    const auto* creator = GetQPixCreator2Suite();
    std::vector<host::QPixReference> pictures;
    for (const int64_t frame : mFrames) {
        // Stays null when there is no suite, when the frame is a mere reference, or when the host
        // makes no picture. For the requested frame that ends the hardware attempt.
        QPixHandle picture = nullptr;
        if (creator && IsFrameNeeded(frame))
            creator->NewAlignedFrame(&picture, mPixelFormat, mWidth, mHeight,
                                     mDecoderState->GetPixelAspectRatioNumerator(),
                                     mDecoderState->GetPixelAspectRatioDenominator(), kAlignment, kAlignment, 0);
        if (picture) picture = Relabel(host::QPixReference(picture), mEssence->GetPictureFormat(GetSize().height));
        // A cancel may drop the picture before the session has it.
        pictures.emplace_back(host::RetainQPix(picture));
        // Frames without a picture are entered too. ForgetFrames later erases by the same list.
        mDecoderState->SetQPixMap(frame, picture);
    }
    // Who waits for the frame gets it from the software then.
    if (!mSynchronous) mDecoderState->ReportFailureOf(mFrame, GetSize());
    return pictures;
}

// An open gate does not prove that this frame arrived, so the cache is asked, and a miss is
// decoded in software.
int32_t HWDecodeRequest::WaitForSession() {
    if (!mDecoderState->GetGate().PassThroughUntil(std::chrono::steady_clock::now() + kLongestWait))
        return host::kOperationFailed;
    return IsFrameInCache() ? host::kNoError : DecodeInSoftware();
}

// Intra frames are decoded from the buffer at hand, others are fetched again with their group.
// Since hardware decoding is disabled first, DoCPUProcessing afterwards notes -1 as the last
// decoded frame.
int32_t HWDecodeRequest::DecodeInSoftware() {
    ZEL_TRACE(kTraceCategory, 5, "DoCPUProcessing() : Failed for Sample Number " << mFrame);
    ForgetFrames();
    mDecoderState->DisableHardwareDecode();

    const host::QPixReference picture = IsIntraCodec() ? DecodeLastBuffer() : FetchWithItsGroup();
    if (picture) {
        // The picture is not handed back to the caller; the cache is where it is found, also by
        // the check in WaitForSession.
        GetHostFrames().Add(picture.get(), mFrame);
        ZEL_TRACE(kTraceCategory, 5, "Fallback to SW Decode! : " << mFrame);
    } else {
        ZEL_TRACE(kTraceCategory, 5, "Failed to fallback in SW Decode! : " << mFrame);
    }
    // With no picture pending, nothing else may come to open the gate, and a synchronous request
    // would wait the full five seconds.
    if (mDecoderState->IsQPixMapEmpty()) mDecoderState->GetGate().Open();
    return picture ? host::kNoError : host::kOperationFailed;
}

// Used for intra codecs only, where the one buffer is the whole frame and needs no other.
host::QPixReference HWDecodeRequest::DecodeLastBuffer() {
    Pakrill::FrameToDecode frame;
    frame.mBytes = GetBytes(mBuffers.back());
    frame.mFrame = mFrame;
    frame.mSize = GetSize();
    frame.mPixelFormat = mPixelFormat;
    frame.mColorSpace = mColorSpace;
    frame.mKeepHDR = mEssence->IsColorManaged();
    QPixHandle decoded = nullptr;
    const bool succeeded = mDecoderState->DecodeFrame(decoded, frame);
    // Owns the handle before success is looked at, so a picture that comes with a failure is
    // released as well.
    host::QPixReference picture(decoded);
    return succeeded ? std::move(picture) : nullptr;
}

/// The buffers may lack what the frame refers to, because the session had it.
host::QPixReference HWDecodeRequest::FetchWithItsGroup() {
    return host::QPixReference(mFile->DecodeGOPFrame(mFrame, mWidth, mHeight, mDecoderState->GetImporterID(), mFile,
                                                     mEssence, GetBytes(mSettings), mColorSpace, false));
}

// The mutex is needed because a cancel may walk the list while ReadBuffer appends to it.
void HWDecodeRequest::ForgetFrames() {
    const std::lock_guard lock(mFramesMutex);
    for (const int64_t frame : mFrames) mDecoderState->EraseFrameFromQPixMap(frame, GetSize());
}

// Both lists are emptied under one lock, since index i must mean the same frame in each.
void HWDecodeRequest::ReleaseBuffers() {
    const std::lock_guard lock(mFramesMutex);
    mFrames.clear();
    mBuffers.clear();
}

// ---- Cancels

int HWDecodeRequest::CancelDuringCPUProcessing() {
    ZEL_TRACE("HWeDecodeRequest", 7, "CancelDuringCPUProcessing(): " << mFrame);
    return host::kCancelTaken;
}

// Takes this request's frames off the map but leaves the buffers and a running read alone.
int HWDecodeRequest::CancelIO() {
    ZEL_TRACE(kTraceCategory, 7, "CancelIO(): " << mFrame);
    ForgetFrames();
    return host::kNoError;
}

// ---- The host's cache and reports

Importer::HostFrames HWDecodeRequest::GetHostFrames() const {
    return {mDecoderState->GetImporterID(), mSettings, mColorSpace, mCacheValue};
}

host::QPixReference HWDecodeRequest::GetFrameFromCache() const {
    return GetHostFrames().Find(mFrame, {mWidth, mHeight, mPixelFormat});
}

// A frame that could not be read becomes transparent, one that is not written yet opaque black. If
// no picture can be made, nothing is cached.
void HWDecodeRequest::CacheErrorFrame(int64_t frame, ErrorFrame kind) {
    const bool isReadError = kind == ErrorFrame::notRead;
    if (isReadError) ZEL_TRACE(kTraceCategory, 5, "CacheErrorFrame() : " << frame);
    const auto picture =
        MakeFilledPicture(*mEssence, GetSize().width, GetSize().height, isReadError ? kTransparentBlack : kOpaqueBlack);
    if (!picture) return;
    ZEL_TRACE(kTraceCategory, 5,
              "Stashing frame " << frame << " in cache" << (isReadError ? " (READ ERROR!)" : " (ERROR!)"));
    GetHostFrames().Add(picture.get(), frame);
}

void HWDecodeRequest::ReportReadError() {
    ZEL_TRACE(kTraceCategory, 5, "Read error encountered at frame " << mFrame);
    mDecoderState->EraseFrameFromQPixMap(mFrame, GetSize());
}

// The host wants the place in ticks, not in frames: at 1000 ticks per frame, frame 10 is reported
// at 10000.
void HWDecodeRequest::ReportDecodeError() {
    GetHostFrames().ReportError(mDecoderState->GetTicksPerFrame() * mFrame, {mWidth, mHeight, mPixelFormat});
}

} // namespace Zarquin
