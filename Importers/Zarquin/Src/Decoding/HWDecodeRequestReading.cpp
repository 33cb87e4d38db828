/*
 * Finds and reads the compressed units that a request has to decode. Pictures are stored in
 * another order than they are shown, so the index table translates between both, and the picture
 * origin is added to a frame number to get its display position. ReadFrame starts at the group's
 * start, or further on where the session already has the earlier units, and stops at the requested
 * frame, whose buffer is therefore the last. Intra codecs need a single unit. The caller holds the
 * session lock; the file's mutex is taken here because seeking and reading move a shared reader.
 */
#include "Codecs/EssenceDescriptor.h"
#include "Codecs/NalUnits.h"
#include "Decoding/DecoderStateMXF.h"
#include "Decoding/GOPFrameTransfer.h"
#include "Decoding/HWDecodeRequest.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Index/IndexTable.h"
#include "mxf/EssenceReaders.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <new>

namespace Zarquin {

using ElementEditUnit = MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit;
using MSDK::Pro::Exceptions::BaseException;
using zelcore::allocator::RecycledMemory;

namespace {

constexpr const char* kTraceCategory = "HWDecodeRequest";

} // namespace

// Returns kNoError with mBuffers still empty when there is nothing to decode, which
// DoCPUProcessing takes as its sign to stop.
int32_t HWDecodeRequest::ReadCompressedBuffer() {
    ZEL_PROFILE("HWDecodeRequest::ReadCompressedBuffer", 6);
    const zelcore::threads::ScopedLock lock(*mFile->mMutex, "Zarquin::HWDecodeRequest::ReadCompressedBuffer");
    // First, since the frame may fail at any moment.
    if (!mSynchronous) mDecoderState->ReportFailureOf(mFrame, GetSize());
    // A synchronous request skips this test, because it has to come back with a result of its own
    // and cannot leave the frame to another request.
    if (!mSynchronous && mDecoderState->IsFrameAlreadyInProgress(mFrame, GetSize())) {
        ZEL_TRACE(kTraceCategory, 7, "Frame " << mFrame << " already in flight");
        return host::kNoError;
    }
    if (IsFrameInCache()) {
        ZEL_TRACE(kTraceCategory, 7, "Cache hit during DoAsyncRead(): " << mFrame << ", aborting decode request");
        return host::kNoError;
    }
    // A growing clip with a duration of one frame gets its black picture at frame 0, whichever
    // frame was asked for, and the request fails.
    if (mFile->IsGrowing() && mFile->mVideoFormat->mDuration == 1) {
        CacheErrorFrame(0, ErrorFrame::notWritten);
        return host::kOperationFailed;
    }
    try {
        mFile->OpenFile(false); // requests that run on when the clip is quieted come to their end
        const int32_t result = IsIntraCodec() ? ReadIntraFrame() : ReadFrame();
        if (result == host::kOperationFailed) ReportReadError();
        return result;
    } catch (const BaseException& exception) {
        // Exceptions of the MXF library end here and become a result code.
        ZEL_TRACE(kTraceCategory, 5,
                  "Zarquin caught the following exception during ReadCompressedBuffer(): " << exception.what());
        return host::kLibraryException;
    }
}

int32_t HWDecodeRequest::ReadFrame() {
    ZEL_PROFILE("HWDecodeRequest::ReadFrame", 6);
    ZEL_TRACE(kTraceCategory, 9, "ReadFrame request for frame " << mFrame);
    const auto index = mFile->GetIndexTable();
    auto* reader = mFile->GetVideoElementReader();
    if (!index || !reader) return host::kOperationFailed;
    // The start may lie before this key frame, where leading pictures refer to the group before.
    // Both are stored positions.
    const int64_t keyFrame = GetKeyFramePosition(mFrame);
    int64_t position = GetGOPStartPosition(mFrame);
    if (const auto next = FindContinuation(position)) {
        position = std::max(position, *next);
    } else {
        // Without a continuation the old references must go. The note of the last frame goes with
        // them, so that a read that fails below does not let the next request go on from an
        // emptied session.
        if (const auto decompressor = mDecoderState->GetDecompressor()) decompressor->Reset();
        mDecoderState->SetLastDecodedFrame(-1);
    }
    if (!SeekReader(*reader, position)) return host::kOperationFailed;

    ElementEditUnit unit;
    // The position counts along with every unit, also with those skipped by continue, because the
    // index is asked by position. Running out of units before the requested frame is a failure.
    for (reader->nextEditUnit(0, unit); unit.packet; reader->nextEditUnit(0, unit), ++position) {
        ZEL_TRACE(kTraceCategory, 9, DescribeEditUnit(unit));
        // Of earlier groups only the references are wanted.
        if (position < keyFrame && !IsReferredTo(*mEssence, unit.flags, *unit.packet)) continue;
        // Display position 14 with a picture origin of 2 is frame 12.
        const int64_t frame = index->GetDisplayPosition(position) - mFile->GetPictureOrigin(*mEssence);
        const int32_t result = ReadBuffer(*unit.packet, frame);
        // Units behind the requested frame are not read, so it stays the last entry of both lists.
        if (result != host::kNoError || frame == mFrame) return result;
    }
    return host::kOperationFailed;
}

/// Where the session goes on that begins at `start`; none when it must begin anew.
std::optional<int64_t> HWDecodeRequest::FindContinuation(int64_t start) const {
    // The last frame may belong to another piece of the clip, or be -1 after a reset. Both fall
    // outside this file's range and mean a new beginning.
    const int64_t last = mDecoderState->GetLastDecodedFrame(),
                  fileStart = mFile->mStartPosition - mFile->GetPictureOrigin(*mEssence);
    if (last < std::max<int64_t>(fileStart, 0) || last >= fileStart + mFile->GetIndexTable()->GetDuration())
        return std::nullopt;
    // With frames stored as 0, 3, 1, 2 and frame 3 decoded last, the next position is 2. A request
    // for frame 1, stored at 2, goes on there. Had frame 1 itself been the last, the next position
    // 3 would lie behind it and the group would be read anew.
    const int64_t next = GetStoredPosition(last) + 1;
    // The first test rules out a gap between the last unit and the start, the second a step back,
    // and the third a session that began too late to hold the references.
    const bool continues = start <= next && next <= GetStoredPosition(mFrame) && GetGOPStartPosition(last) <= start;
    return continues ? std::optional(next) : std::nullopt;
}

int32_t HWDecodeRequest::ReadIntraFrame() {
    auto* reader = mFile->GetVideoElementReader();
    if (!reader || !SeekReader(*reader, mFile->GetEditUnitForFrame(*mEssence, mFrame))) return host::kOperationFailed;
    ElementEditUnit unit;
    reader->nextEditUnit(0, unit);
    return unit.packet ? ReadBuffer(*unit.packet, mFrame) : host::kOperationFailed;
}

int32_t HWDecodeRequest::ReadBuffer(MSDK::Pro::KLV::Packet& packet, int64_t frame) {
    // Tested before memory is asked for, so a damaged length cannot demand a huge buffer.
    if (packet.length() > GetLargestFrameSize(mEssence->mVideoInfo.width, mEssence->mVideoInfo.height))
        return host::kOperationFailed;
    std::shared_ptr<RecycledMemory> buffer;
    try {
        // Caught here because the handler in ReadCompressedBuffer takes only the library's own
        // exceptions.
        buffer = RecycledMemory::Create(packet.length());
    } catch (const std::bad_alloc&) {
        return host::kNoBuffer;
    }
    // Filled before either list grows, so a read that throws leaves mFrames and mBuffers the same
    // length.
    packet.value().readValue(buffer->GetData(), buffer->GetSize());
    const std::lock_guard lock(mFramesMutex);
    mFrames.push_back(frame);
    mBuffers.push_back(std::move(buffer));
    return host::kNoError;
}

bool HWDecodeRequest::SeekReader(MSDK::Pro::MXFIO::ElementReader& reader, int64_t position) {
    ZEL_PROFILE("HWDecodeRequest::ReadFrame::Seek", 8);
    return position >= 0 && reader.seekEditUnit(position);
}

// Each buffer is replaced in its place, so mBuffers still matches mFrames.
void HWDecodeRequest::ConvertAnnexBToAVCC(bool isHEVC) {
    ZEL_PROFILE("HWDecodeRequest::ConvertAnnexBToAVCC", 6);
    for (auto& buffer : mBuffers) buffer = ConvertAnnexBToLengthPrefixedNALs(std::move(buffer), isHEVC);
}

// ---- Places in the file

int64_t HWDecodeRequest::GetStoredPosition(int64_t frame) const {
    return mFile->GetIndexTable()->GetStoredPosition(frame + mFile->GetPictureOrigin(*mEssence));
}

int64_t HWDecodeRequest::GetKeyFramePosition(int64_t frame) const {
    return FindStartPosition(*mFile->GetIndexTable(), frame + mFile->GetPictureOrigin(*mEssence),
                             mEssence->mIsOldMatroxFile);
}

// Goes back beyond the key frame when leading pictures stand between it and the frame. Take a key
// frame stored at 4 and shown at 6, pictures stored at 5 and 6 but shown at 4 and 5, and the
// wanted frame stored at 7. If the key frame for display position 4 is stored at 0, reading starts
// at 0 instead of 4.
int64_t HWDecodeRequest::GetGOPStartPosition(int64_t frame) const {
    const auto index = mFile->GetIndexTable();
    const int64_t keyFrame = GetKeyFramePosition(frame), end = GetStoredPosition(frame);
    const int64_t shownKeyFrame = index->GetDisplayPosition(keyFrame);
    int64_t start = keyFrame;
    for (int64_t position = keyFrame + 1; position < end; ++position) {
        const int64_t shown = index->GetDisplayPosition(position);
        // A negative display position means that the index has no place for the unit, so it says
        // nothing about leading.
        const bool isLeading = shown >= 0 && shown < shownKeyFrame;
        if (isLeading) start = std::min(start, GetKeyFramePosition(shown - mFile->GetPictureOrigin(*mEssence)));
    }
    ZEL_TRACE(kTraceCategory, 7, " Gop start frame " << start);
    return start;
}

// Playing forward, frames before the requested one serve only as references. In reverse they are
// wanted next, but only from groups that start no earlier than this one: of earlier groups
// ReadFrame leaves units out.
bool HWDecodeRequest::IsFrameNeeded(int64_t frame) const {
    if (!mDecoderState->IsReversePlayback()) return frame >= mFrame;
    return frame == mFrame || (frame >= 0 && frame < mFrame &&
                               (IsIntraCodec() || GetGOPStartPosition(frame) >= GetGOPStartPosition(mFrame)));
}

bool HWDecodeRequest::IsIntraCodec() const {
    return mEssence->mCodec == "avci"_codec || mEssence->mCodec == "hvci"_codec;
}

} // namespace Zarquin
