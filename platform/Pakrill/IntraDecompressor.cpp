/*
 * Decodes single frames into host pictures, at once or on an executor. Open turns the codec's
 * traits, the parameter bytes and the properties into decoder settings; Decode then gets the
 * destination, decodes, trims the rows and writes the picture. DecodeAsync and DecodeList pack
 * their work into jobs, which Post hands to the executor and Run puts through the same Decode
 * before calling back. One mutex guards decoder, writer and color rules, so the frames of one
 * object are decoded one after another. SetPrivateData takes no lock and belongs before Open,
 * which reads the data.
 */
#include "Pakrill/IntraDecompressor.h"

#include "Pakrill/AVCIntraParameterSets.h"
#include "Pakrill/CodecParams.h"
#include "Pakrill/StartCodes.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <cstring>

namespace Pakrill {

struct IntraDecompressor::Job {
    std::shared_ptr<zelcore::allocator::RecycledMemory> mData;
    uint32_t mWidth, mHeight;
    zelmediatypes::PixelFormat mFormat;
    std::shared_ptr<QPix*> mGivenPicture; ///< a reference of our own: the caller may drop his
    bool mIsWanted;                       ///< also without a given picture
};

void IntraDecompressor::SetPrivateData(std::shared_ptr<zelcore::allocator::RecycledMemory> data) {
    mPrivateData = std::move(data);
}

CodecErrorType IntraDecompressor::Open(uint32_t width, uint32_t height, zelmediatypes::PixelFormat,
                                       const std::vector<uint8_t>& params,
                                       const zelcore::proplist::PropList& properties) {
    const std::lock_guard lock(mMutex);
    mColorRules = ReadColorRules(properties);
    mHeight = static_cast<int>(height);

    FrameDecoder::Settings settings;
    settings.mCodec = mCodec.mDecoder;
    settings.mMostPixels = GetMostPixels(width, height);
    settings.mThreads = mCodec.mDecoder == AV_CODEC_ID_DNXHD ? GetDNxHDThreads(params) : mCodec.mThreads;
    // The type has its first character in the highest byte, the tag in the lowest: 0x61626364
    // becomes 0x64636261.
    if (mCodec.mTagsFlavour) settings.mTag = __builtin_bswap32(mCodec.mType);
    if (mCodec.mHasParameterSets) settings.mParameterSets = ChooseParameterSets(properties);
    // Comes last, so that a derived class can change what was set above.
    ReadProperties(properties, settings);
    return mDecoder.Open(settings) ? kCodecNoError : kCodecFailed;
}

std::vector<uint8_t> IntraDecompressor::ChooseParameterSets(const zelcore::proplist::PropList& properties) const {
    if (mPrivateData && mPrivateData->GetData()) {
        const uint8_t* bytes = mPrivateData->GetData();
        std::vector<uint8_t> sets(bytes, bytes + mPrivateData->GetSize());
        // H.264 data count only with a sequence parameter set in them; otherwise the known sets
        // are chosen by index. Other codecs take the data as they are.
        if (mCodec.mDecoder != AV_CODEC_ID_H264 ||
            FindUnit(sets, kH264UnitMask, kH264SequenceParameterSet) < sets.size())
            return sets;
    }
    int32_t index = 0;
    properties.GetValue("DecoderParameter_MainConceptSPSTableIndex", index);
    const std::string_view known = FindAVCIntraParameterSets(index);
    return {known.begin(), known.end()};
}

CodecErrorType IntraDecompressor::Decode(const void* data, uint64_t size, uint32_t width, uint32_t height,
                                         zelmediatypes::PixelFormat format, QPixHandle* holder,
                                         const DecoderFrameBlock*) {
    const std::lock_guard lock(mMutex);
    if (!mDecoder.IsOpen()) return kCodecNotOpen;
    if (!holder) return kCodecBadDestination;
    // A picture that is already there is written in place. For a new one the sides are capped at
    // 65536, so the conversion to int32_t can't turn them negative.
    host::Picture picture = *holder ? host::GetPicture(*holder)
                                    : host::AllocatePicture(format, static_cast<int32_t>(std::min(width, 1u << 16)),
                                                            static_cast<int32_t>(std::min(height, 1u << 16)));
    if (!picture.pixels || picture.bounds.bottom <= picture.bounds.top) return kCodecBadDestination;
    AVFrame* frame = DecodeFrame(data, size);
    if (!frame) return kCodecFailed;
    // mHeight comes from Open and describes the stream; the height given to this call only sizes a
    // new picture.
    if (mCodec.mHidesTopLines) HideTopLines(*frame, mHeight);
    CutOffSurplusRows(*frame, mHeight);
    if (!WritePicture(*frame, picture)) return kCodecBadDestination;
    // Set only after the picture is written, so a failure leaves the caller's handle null.
    if (!*holder) *holder = host::NewQPix(std::move(picture));
    return kCodecNoError;
}

bool IntraDecompressor::WritePicture(const AVFrame& frame, const host::Picture& picture) {
    return mWriter.Write(frame, GetPictureTarget(picture), mColorRules);
}

CodecErrorType IntraDecompressor::DecodeAsync(Callback callback, const void* data, uint64_t size, uint32_t width,
                                              uint32_t height, zelmediatypes::PixelFormat format, QPixHandle* holder,
                                              const DecoderFrameBlock* block) {
    if (!data) return kCodecFailed;
    // The caller may reuse his memory as soon as this returns.
    auto copy = zelcore::allocator::RecycledMemory::Create(size);
    if (size > 0) std::memcpy(copy->GetData(), data, size);
    // The holder is only read here: a new picture reaches the caller through the callback.
    const QPixHandle given = holder ? *holder : nullptr;
    return Post(std::move(callback),
                {{std::move(copy), width, height, format, {host::RetainQPix(given), host::DisposeQPix}, true}});
}

CodecErrorType
IntraDecompressor::DecodeList(Callback callback,
                              const std::vector<std::shared_ptr<zelcore::allocator::RecycledMemory>>& buffers,
                              uint32_t width, uint32_t height, zelmediatypes::PixelFormat format,
                              const std::vector<QPixHandle>& pictures, const DecoderFrameBlock*) {
    std::vector<Job> jobs;
    for (size_t i = 0; i < buffers.size(); ++i) {
        // With three buffers and two pictures the third job has no picture, and Run reports
        // kCodecNoError for it without decoding.
        const QPixHandle given = i < pictures.size() ? pictures[i] : nullptr;
        jobs.push_back({buffers[i], width, height, format, {host::RetainQPix(given), host::DisposeQPix}, false});
    }
    return Post(std::move(callback), std::move(jobs));
}

CodecErrorType IntraDecompressor::Post(Callback callback, std::vector<Job> jobs) {
    const std::lock_guard lock(mMutex);
    if (!mDecoder.IsOpen() || !callback) return kCodecNotOpen;
    if (!mExecutor) mExecutor = CreateSubExecutor(zelcore::threads::CreateCPUBoundExecutor(), 1);
    // The captured self keeps the object alive until the jobs are done, which requires that a
    // shared_ptr owns it.
    const bool isPosted =
        mExecutor->AsyncCall([self = shared_from_this(), callback = std::move(callback), jobs = std::move(jobs)] {
            for (const Job& job : jobs) self->Run(job, callback);
        });
    return isPosted ? kCodecNoError : kCodecFailed;
}

/// Nobody stands behind this thread: the callback comes whatever happens.
void IntraDecompressor::Run(const Job& job, const Callback& callback) {
    QPixHandle picture = job.mGivenPicture.get();
    CodecErrorType result = kCodecException;
    try {
        const uint8_t* data = job.mData ? job.mData->GetData() : nullptr;
        const uint64_t size = data ? job.mData->GetSize() : 0;
        const bool isWanted = job.mIsWanted || picture;
        result = isWanted ? Decode(data, size, job.mWidth, job.mHeight, job.mFormat, &picture, nullptr) : kCodecNoError;
    } catch (const std::exception& exception) {
        zelcore::logging::LogException(exception, "IntraDecompressor::Decode");
    }
    try {
        // Decode has released the mutex by now, so the callback may call this object again. A
        // newly allocated picture isn't disposed of here: it passes to the callback.
        callback(result, picture);
    } catch (const std::exception& exception) {
        zelcore::logging::LogException(exception, "IntraDecompressor::Callback");
    }
}

void IntraDecompressor::Close() {
    // Waits for a frame in progress. Jobs still queued then find the decoder closed and, if their
    // picture is wanted, report kCodecNotOpen, unless Open comes first.
    const std::lock_guard lock(mMutex);
    mDecoder.Close();
    mWriter = {};
}

} // namespace Pakrill
