/*
 * Decodes streams whose pictures refer to one another, in the background, with a callback for each
 * unit. After Open, DecodeList queues a task that passes each unit to Append and, where a picture
 * is wanted, has DecodeLast decode the newest. mUnits keeps the current group and the one before
 * it, mGroupStart the index where the current one begins. mMutex guards this state, while Reset
 * goes through the same executor as the lists to keep its place among them.
 */
#include "Pakrill/SessionDecompressor.h"

#include "Pakrill/EntryPoint.h"
#include "Pakrill/FrameDecoder.h"

#include <utility>

namespace Pakrill {
namespace {

std::span<const uint8_t> GetBytes(const std::shared_ptr<zelcore::allocator::RecycledMemory>& memory) {
    return {memory->GetData(), memory->GetSize()};
}

} // namespace

CodecErrorType SessionDecompressor::Open(uint32_t width, uint32_t height, zelmediatypes::PixelFormat,
                                         const std::vector<uint8_t>& parameterSets,
                                         const zelcore::proplist::PropList& properties) {
    const std::lock_guard lock(mMutex);
    mColorRules = ReadColorRules(properties);
    mStream.SetSequenceHeader(parameterSets, mCodec);
    mIsOpen = mStream.Open(mCodec, GetMostPixels(width, height));
    return mIsOpen ? kCodecNoError : kCodecFailed;
}

CodecErrorType SessionDecompressor::Decode(const void*, uint64_t, uint32_t, uint32_t, zelmediatypes::PixelFormat,
                                           QPixHandle*, const DecoderFrameBlock*) {
    // Single frames are refused; DecodeList is the way in.
    return kCodecFailed;
}

CodecErrorType SessionDecompressor::DecodeList(Callback callback, const std::vector<Unit>& buffers, uint32_t, uint32_t,
                                               zelmediatypes::PixelFormat, const std::vector<QPixHandle>& pictures,
                                               const DecoderFrameBlock*) {
    const std::lock_guard lock(mMutex);
    if (!mIsOpen || !callback) return kCodecNotOpen;
    std::vector<std::pair<Unit, std::shared_ptr<QPix*>>> frames;
    for (size_t i = 0; i < buffers.size(); ++i) {
        const QPixHandle given = i < pictures.size() ? pictures[i] : nullptr;
        // Each picture is retained until the task is done with it, as the caller's list may be
        // gone by then.
        frames.push_back({buffers[i], {host::RetainQPix(given), host::DisposeQPix}});
    }
    if (!mExecutor) mExecutor = CreateSubExecutor(zelcore::threads::CreateCPUBoundExecutor(), 1);
    // The task holds a shared pointer to this object, which therefore outlives the queue.
    const bool isPosted = mExecutor->AsyncCall([self = shared_from_this(), callback = std::move(callback), frames] {
        for (const auto& [unit, picture] : frames) {
            self->Append(unit);
            // A unit without a picture is just stored for later ones to refer to. The mutex is
            // free again when the callback runs.
            callback(picture ? self->DecodeLast(picture.get()) : kCodecNoError, picture.get());
        }
    });
    return isPosted ? kCodecNoError : kCodecFailed;
}

/// Pictures at the start of a group may refer to the group before; nothing refers further back.
void SessionDecompressor::Append(Unit unit) {
    const std::lock_guard lock(mMutex);
    if (IsEntryPoint(GetBytes(unit), mCodec == AV_CODEC_ID_HEVC)) {
        // With groups of 12, 24 units and mGroupStart 12, an entry point drops the first 12; the
        // new group then starts at index 12.
        mUnits.erase(mUnits.begin(), mUnits.begin() + static_cast<ptrdiff_t>(mGroupStart));
        mGroupStart = mUnits.size();
    }
    mUnits.push_back(std::move(unit));
}

CodecErrorType SessionDecompressor::DecodeLast(QPixHandle picture) {
    const std::lock_guard lock(mMutex);
    // Close may have come after the frame was queued.
    if (!mIsOpen) return kCodecNotOpen;
    std::vector<std::span<const uint8_t>> pictures;
    for (const Unit& unit : mUnits) pictures.push_back(GetBytes(unit));
    mStream.Rewind();
    mStream.SetPictures(std::move(pictures));
    // The stream starts over from the oldest unit kept, and the index is that of the unit just
    // appended.
    const ffmpeg::Owned<AVFrame> frame = mStream.Decode(mUnits.size() - 1);
    if (!frame) return kCodecFailed;
    return mWriter.Write(*frame, GetPictureTarget(host::GetPicture(picture)), mColorRules) ? kCodecNoError
                                                                                           : kCodecBadDestination;
}

/// In its turn, behind the frames that were sent before.
void SessionDecompressor::Reset() {
    const std::lock_guard lock(mMutex);
    // Without an executor no unit was ever queued, so there is nothing to clear.
    if (!mExecutor) return;
    mExecutor->AsyncCall([self = shared_from_this()] {
        const std::lock_guard inTurn(self->mMutex);
        self->mUnits.clear();
        self->mGroupStart = 0;
    });
}

void SessionDecompressor::Close() {
    const std::lock_guard lock(mMutex);
    // Tasks already queued still run, and their pictures get kCodecNotOpen.
    mIsOpen = false;
}

} // namespace Pakrill
