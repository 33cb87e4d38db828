/*
 * Serves a request for one frame by reading and decoding its whole group of pictures with a
 * GOPDecoderDeprecated. InitiateIO posts the read, DoAsyncGOPRead carries it out and completes the
 * IO, and DoCPUProcessing decodes. Without a file or an essence the constructor creates no
 * decoder, and the steps that start work then fail.
 */
#include "Decoding/GOPDecodeRequest.h"

#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecodeStatistics.h"
#include "Decoding/DecoderStateMXF.h"
#include "Decoding/GOPDecoderDeprecated.h"
#include "FileModel/MediaFileDescriptor.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

namespace Zarquin {

GOPDecodeRequest::GOPDecodeRequest(std::shared_ptr<zelcore::threads::AsyncExecutor> executor,
                                   const zelcore::utility::Guid& identifier, int64_t frame, uint32_t decodeWidth,
                                   uint32_t decodeHeight, std::shared_ptr<DecoderStateMXF> decoderState,
                                   std::shared_ptr<CustomPacketReader> packetReader, std::span<const uint8_t> settings,
                                   const VmSDKGuid& colorSpace, uint32_t cacheValue)
    : FrameDecodeRequest(std::move(executor), identifier, frame, decodeWidth, decodeHeight, kInvalidPixelFormat,
                         std::move(decoderState), std::move(packetReader), settings, colorSpace, cacheValue) {
    const auto file = mDecoderState->FindFrame(mFrame).mFile;
    const auto essence = mDecoderState->GetEssenceDescriptor();
    if (!file || !essence) return;
    // The base class was given an invalid format because the real one is known only from the
    // essence. IsCached needs it to look up the frame.
    mPixelFormat = essence->mPixelFormat;
    const Importer::HostFrames frames(mDecoderState->GetImporterID(), mSampleData, mColorSpace);
    mGOPDecoder = std::make_unique<GOPDecoderDeprecated>(
        essence, file, GOPDecoderDeprecated::FrameSize{mDecodeWidth, mDecodeHeight}, frames, false);
}

GOPDecodeRequest::~GOPDecodeRequest() = default;

int GOPDecodeRequest::InitiateIO(const std::function<void(int)>& completion) {
    if (!mGOPDecoder) return host::kOperationFailed;
    // Stored before posting, since the read may finish on another thread before this function
    // returns.
    mCompletion = completion;
    return PostRead(&GOPDecodeRequest::DoAsyncGOPRead) ? host::kNoError : RefuseIO(host::kOperationFailed);
}

void GOPDecodeRequest::DoAsyncGOPRead() {
    // Needs no check for a decoder, because InitiateIO posts this read only when there is one.
    const MediaFileDescriptor& file = *mGOPDecoder->GetMediaFileDescriptor();
    int32_t result = host::kNoError;
    // With a single frame in a growing file nothing is read: an error frame is cached at 0 and the
    // IO ends without an error.
    if (file.IsGrowing() && file.mVideoFormat->mDuration == 1) {
        mGOPDecoder->CacheErrorFrame(0);
    } else {
        result = mGOPDecoder->ReadGOP(mFrame, true);
        // The other decoder brings the frame.
        if (result == host::kFrameInFlight) result = host::kNothingToDo;
        // kNothingToDo is told apart from real failures and is not reported, though it is still
        // passed on to the completion.
        if (result < 0 && result != host::kNothingToDo) ReportDecodeError();
    }
    CompleteIO(result);
}

int GOPDecodeRequest::DoCPUProcessing() {
    if (!mGOPDecoder) return host::kOperationFailed;
    mDecoderState->GetDecodeTimer().Restart();
    const int32_t result = mGOPDecoder->DecodeGOP();
    // Decoding a group can fail at another picture after the wanted one was delivered, so a frame
    // that is in the cache is not reported. The result is returned unchanged either way.
    if (result < 0 && result != host::kNothingToDo && !IsCached()) ReportDecodeError();
    mDecoderState->GetDecodeTimer().Stop();
    RecordDecodeTime(DecodedBy::software, mDecoderState->GetDecodeTimer().GetElapsedMilliseconds());
    return result;
}

bool GOPDecodeRequest::IsCached() const {
    return GetHostFrames().Find(mFrame, {mDecodeWidth, mDecodeHeight, mPixelFormat}) != nullptr;
}

// Withdraws this frame only, by its number. Without a decoder there is nothing to cancel, which is
// traced but not treated as an error.
int GOPDecodeRequest::Cancel() {
    if (mGOPDecoder) {
        mGOPDecoder->CancelFrameInGOP(mFrame);
    } else {
        ZEL_TRACE("Zarquin", 5, "Cancel Request for frame " << mFrame << " failed, missing decoder instance..?");
    }
    return host::kNoError;
}

int GOPDecodeRequest::CancelDuringCPUProcessing() {
    ZEL_TRACE("Zarquin", 8, "CancelDuringCPUProcessing() called for frame " << mFrame);
    Cancel();
    return host::kCancelTaken;
}

int GOPDecodeRequest::CancelIO() {
    ZEL_TRACE("Zarquin", 8, "CancelIO() called for frame " << mFrame);
    Cancel();
    return host::kCancelTaken;
}

} // namespace Zarquin
