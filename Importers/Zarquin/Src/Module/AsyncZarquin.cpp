#include "Module/AsyncZarquin.h"

#include "CameraRaw/ArriRawDecodeRequest.h"
#include "CameraRaw/SonyRawDecodeRequest.h"
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecoderStateMXF.h"
#include "Decoding/GOPDecodeRequest.h"
#include "Decoding/GOPDecoderManager.h"
#include "Decoding/GroupsInFlight.h"
#include "Decoding/HWDecodeRequest.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Index/IndexTable.h"
#include "Module/Zarquin.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

namespace Zarquin {

using MSDK::Pro::Exceptions::BaseException;

namespace {

constexpr const char* kCategory = "AsyncZarquin";
constexpr const char* kRequestCategory = "AsyncZarquinDecodeRequest";

/// Runs a request as long as the clip's files are the ones that it was made for.
class ClipRequest final : public QB::IdentifiedDecodeRequest {
public:
    ClipRequest(std::shared_ptr<ParentMediaContainer> clip, std::shared_ptr<QB::IdentifiedDecodeRequest> request)
        : mClip(std::move(clip)), mRequest(std::move(request)) {}

    int InitiateIO(const std::function<void(int)>& completion) override {
        const auto permit = std::make_shared<PictureWork::Permit>(mClip->mPictureWork.Begin());
        if (!*permit) return host::kCancelTaken;
        const int answer = mRequest->InitiateIO([clip = mClip, permit, completion](int result) {
            permit->reset();
            completion(Translate(result, *clip));
        });
        if (answer < 0 || answer == host::kDataComplete) permit->reset(); // there is no completion
        return Translate(answer, *mClip);
    }
    int DoCPUProcessing() override {
        const auto permit = mClip->mPictureWork.Begin();
        return permit ? Translate(mRequest->DoCPUProcessing(), *mClip) : host::kCancelTaken;
    }
    int IOWeight() override { return mRequest->IOWeight(); }
    int CPUWeight() override { return mRequest->CPUWeight(); }
    int Cancel() override { return mRequest->Cancel(); }
    int CancelDuringCPUProcessing() override { return mRequest->CancelDuringCPUProcessing(); }
    int CancelIO() override { return mRequest->CancelIO(); }
    void GetIdentifier(uint8_t (&out)[16]) override { mRequest->GetIdentifier(out); }

private:
    /// With nothing to do, a request leaves its picture to another one. Of a replaced file it doesn't come.
    static int Translate(int result, const ParentMediaContainer& clip) {
        return result == host::kNothingToDo && !clip.mPictureWork.Begin() ? host::kCancelTaken : result;
    }

    const std::shared_ptr<ParentMediaContainer> mClip;
    const std::shared_ptr<QB::IdentifiedDecodeRequest> mRequest;
};

} // namespace

struct AsyncZarquin::Wanted {
    const host::SourceVideoRecord& record;
    std::shared_ptr<ParentMediaContainer> clip;
    int64_t frame; ///< of the clip
    DecoderStateMXF::FramePlace place;
    std::shared_ptr<EssenceDescriptor> essence;
};

AsyncZarquin::AsyncZarquin(std::shared_ptr<DecoderStateMXF> decoderState,
                           std::shared_ptr<QB::IdentifiedDecodeQueue> frameDecodeQueue,
                           std::shared_ptr<QB::IdentifiedDecodeQueue> serialDecodeQueue)
    : mDecoderState(std::move(decoderState)),
      mHardwareDecodeQueue(std::move(serialDecodeQueue)),
      mSubExecutor(zelcore::threads::CreateSubExecutor(zelcore::threads::CreateIOBoundExecutor(), 2)),
      mDecodeQueue(std::move(frameDecodeQueue)) {}

AsyncZarquin::~AsyncZarquin() { AsyncZarquin::OnFlush(); }

std::shared_ptr<QB::IdentifiedDecodeQueue> AsyncZarquin::GetDecodeQueue() const {
    std::scoped_lock lock(mMutex);
    return mDecodeQueue;
}

// ---- Starting pictures

int32_t AsyncZarquin::OnInitiateAsyncIO(host::SourceVideoRecord& record) {
    mDecoderState->Wake();
    try {
        for (;;) {
            const auto clip = mDecoderState->GetParentMediaContainer();
            const int32_t result = Initiate(record);
            // Otherwise another file has taken the place of the clip's, and serves the request.
            if (result == host::kNoError || clip == mDecoderState->GetParentMediaContainer()) return result;
        }
    } catch (const BaseException& exception) {
        ZEL_TRACE(kRequestCategory, 5,
                  "Zarquin caught the following exception during InitiateAsyncIO(): " << exception.what());
    } catch (const std::exception&) {
        ZEL_TRACE(kRequestCategory, 5, "Zarquin caught an unknown exception during InitiateAsyncIO()");
    }
    return kRefused;
}

int32_t AsyncZarquin::Initiate(const host::SourceVideoRecord& record) {
    if (!record.formats || record.formatCount < 1) return kRefused;
    const int64_t frame = Zarquin::GetWantedFrame(record, *mDecoderState);
    ZEL_TRACE(kCategory, 8, "OnInitiateAsyncIO(), frame: " << frame);
    const Wanted wanted{record, mDecoderState->GetParentMediaContainer(), frame, mDecoderState->FindFrame(frame),
                        mDecoderState->GetEssenceDescriptor()};
    const auto& file = wanted.place.mFile;
    if (!file || !wanted.essence) return kRefused;

    const auto [width, height, pixelFormat] = *record.formats;
    std::shared_ptr<CustomPacketReader> packetReader;
    if (Zarquin::IsDataPacket(pixelFormat)) {
        packetReader = wanted.clip->mPacketReaders.Get(file, pixelFormat);
        if (!packetReader) return kRefused;
    }
    if (Zarquin::PrepareHardwareDecode(record, *mDecoderState, "Zarquin::AsyncZarquin::OnInitiateAsyncIO", kCategory)) {
        {
            std::scoped_lock lock(mMutex);
            mDecodeQueue = mHardwareDecodeQueue;
        }
        return Queue(wanted, Make<HWDecodeRequest>(wanted, frame, wanted.essence->mPixelFormat, mDecoderState));
    }
    if (file->mSonyRawColor)
        return Queue(wanted, Make<SonyRawDecodeRequest>(wanted, frame, pixelFormat, mDecoderState, packetReader));
    if (!Zarquin::IsHandedThrough(pixelFormat)) {
        if (file->GetArriMxfFile())
            return Queue(wanted, Make<ArriRawDecodeRequest>(wanted, frame, pixelFormat, mDecoderState, packetReader));
        if (file->mVideoFormat->mLongGOP) return InitiateLongGOP(wanted);
    }
    return Queue(wanted, Make<FrameDecodeRequest>(wanted, frame, pixelFormat, mDecoderState, packetReader));
}

template <class Request, class... Format>
std::shared_ptr<Request> AsyncZarquin::Make(const Wanted& wanted, int64_t frame, const Format&... format) const {
    const host::SourceVideoRecord& record = wanted.record;
    return std::make_shared<Request>(mSubExecutor, Zarquin::MakeFrameIdentifier(record, *mDecoderState), frame,
                                     record.formats->width, record.formats->height, format...,
                                     Zarquin::GetSettings(record), record.colorSpace, record.colorCode);
}

int32_t AsyncZarquin::Queue(const Wanted& wanted, std::shared_ptr<QB::IdentifiedDecodeRequest> request) const {
    const auto queue = GetDecodeQueue();
    if (!queue) return kRefused;
    return queue->Queue(std::make_shared<ClipRequest>(wanted.clip, std::move(request))) >= 0 ? host::kNoError
                                                                                             : kRefused;
}

int32_t AsyncZarquin::InitiateLongGOP(const Wanted& wanted) {
    const auto& [record, clip, frame, place, essence] = wanted;
    const int64_t position = frame + place.mFile->GetPictureOrigin(*essence);
    int64_t keyFrame = 0;
    if (IsFastScrubClip() && place.mFile->LocateNearestIFrame(position, keyFrame, record.rate > 0) &&
        keyFrame == position) {
        const int64_t stored = place.mFile->GetIndexTable()->GetStoredPosition(position) + place.mSegment->mStart;
        // The request finds its file by that position. Like the other pictures of its group, it comes in the clip's
        // format.
        if (mDecoderState->GetParentMediaContainer()->GetSegmentForPosition(stored) == place.mSegment) {
            ZEL_TRACE(kRequestCategory, 6, "--FastScrub-- Frame requested: " << frame);
            return Queue(wanted,
                         Make<FrameDecodeRequest>(wanted, stored, essence->mPixelFormat, mDecoderState, nullptr));
        }
    }
    if (essence->HasIndexedGroups()) {
        const bool isTaken = place.mFile->GetGOPDecoderManager().DecodeRequest(
            frame, {record.formats->width, record.formats->height}, mDecoderState->GetImporterID(), place.mFile,
            essence, Zarquin::GetSettings(record), record.colorSpace, record.mode == host::kWithoutHardware);
        if (isTaken) mUseHostQueue = false;
        return isTaken ? host::kNoError : kRefused;
    }
    mUseHostQueue = true;
    ZEL_TRACE(kRequestCategory, 6, "GOP decode.  Frame requested: " << frame);
    return Queue(wanted, Make<GOPDecodeRequest>(wanted, frame, mDecoderState, nullptr));
}

bool AsyncZarquin::IsFastScrubClip() const {
    const auto container = mDecoderState->GetParentMediaContainer();
    const auto file = container->mSegments.empty() ? nullptr : container->mSegments.front()->GetVideoFileDescriptor();
    const auto essence = container->mEssenceDescriptor.Get();
    if (!file || !essence) return false;
    return essence->mCodec == "mpg2"_codec || (essence->mCodec == "avc "_codec && file->mVideoFormat->mFieldOrder == 0);
}

// ---- Giving them up

int32_t AsyncZarquin::OnCancelAsyncIO(host::SourceVideoRecord& record) {
    const int64_t frame = Zarquin::GetWantedFrame(record, *mDecoderState);
    ZEL_TRACE(kCategory, 8, "OnCancelAsyncIO(), frame: " << frame);
    const bool isInHostQueue = mUseHostQueue;
    if (!record.formats || record.formatCount < 1) return isInHostQueue ? host::kNoError : kRefused;
    const auto segment = mDecoderState->GetParentMediaContainer()->GetSegmentForFrame(frame);
    const auto file = segment ? segment->GetVideoFileDescriptor() : nullptr;
    const auto [width, height, pixelFormat] = *record.formats;
    // Data packets and compressed frames come through the queue alone. The picture beside them may still be wanted.
    const bool isOfGroup = file && !Zarquin::IsHandedThrough(pixelFormat);
    const Importer::HostFrames frames(mDecoderState->GetImporterID(),
                                      Importer::CopySettings(Zarquin::GetSettings(record)), record.colorSpace);
    if (isOfGroup && isInHostQueue) file->GetGroupsInFlight().Cancel({frame, width, height, frames.GetIdentifier()});

    // Key frames of a clip go there also when its other frames do not.
    if (const auto queue = GetDecodeQueue()) {
        uint8_t identifier[16];
        Zarquin::MakeFrameIdentifier(record, *mDecoderState).GuidToBytes(identifier);
        queue->Cancel(identifier);
    }
    if (isInHostQueue) return host::kNoError;
    if (isOfGroup) file->GetGOPDecoderManager().CancelFrame(frame, {width, height}, frames.GetIdentifier());
    return host::kNoError;
}

int32_t AsyncZarquin::OnFlush() {
    ZEL_TRACE(kCategory, 8, "OnFlush()");
    for (const auto& segment : mDecoderState->GetParentMediaContainer()->mSegments)
        if (const auto file = segment->GetVideoFileDescriptor()) file->CancelGroups();
    if (const auto queue = GetDecodeQueue()) {
        queue->CancelAll();
        queue->WaitUntilIdle();
    }
    mSubExecutor->Flush();
    return host::kNoError;
}

// ---- Scrubbing

int32_t AsyncZarquin::OnAliasRequest(host::AliasRecord& record) {
    if (record.rate < 0 || !IsFastScrubClip()) return kNotHandled;
    const auto container = mDecoderState->GetParentMediaContainer();
    const auto essence = container->mEssenceDescriptor.Get();
    const int64_t frame = Zarquin::GetFrameForTime(record.time, *mDecoderState);

    const auto replaceTime = [&](const std::shared_ptr<MediaSegment>& segment, int64_t from) {
        const auto file = segment ? segment->GetVideoFileDescriptor() : nullptr;
        if (!file) return false;
        const int64_t origin = file->GetPictureOrigin(*essence);
        int64_t keyFrame = 0;
        if (!file->LocateNearestIFrame(from + origin, keyFrame, record.rate > 0)) return false;
        // What lies before the origin or behind the end is never shown.
        const int64_t shown = keyFrame - origin;
        if (shown < 0 || shown >= file->mStartPosition + file->mVideoFormat->mDuration) return false;
        record.time = shown * mDecoderState->GetTicksPerFrame();
        ZEL_TRACE(kRequestCategory, 6, "Alias request for frame: " << frame << ", nearest I frame: " << keyFrame);
        return true;
    };
    const auto segment = container->GetSegmentForFrame(frame);
    if (replaceTime(segment, frame)) return host::kNoError;
    if (!segment || container->mSegments.size() < 2) return kNotHandled;

    const int64_t next = segment->mStart + segment->mDuration + 1 - essence->mLeadingFrames;
    if (next > Zarquin::GetClipDurationInFrames(*container)) return kNotHandled;
    return replaceTime(container->GetSegmentForFrame(next), next) ? host::kNoError : kNotHandled;
}

// ---- The selector that makes one

int32_t Zarquin::OnCreateAsyncImporter(host::AsyncImporterRecord& record) {
    const PlaybackState state = WakePlayback();
    if (!state.mEssenceDescriptor) return host::kNotReady;
    if (!state.mDecoderState) return host::kFailed;
    record.importer = static_cast<Importer::AsyncImporter*>(
        new AsyncZarquin(state.mDecoderState, state.mFrameDecodeQueue, state.mSerialDecodeQueue));
    record.entry = Importer::AsyncImporter::AsyncEntry;
    return host::kNoError;
}

} // namespace Zarquin
