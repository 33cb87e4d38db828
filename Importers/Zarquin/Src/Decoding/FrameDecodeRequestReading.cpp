/*
 * Brings the compressed data of one frame into mRawQPix, through the file's own
 * ReadCompressedFrame, a queued read of whole sectors, or a blocking one. QueueAsyncIO locates the
 * frame, tries the raw cache and then picks between the two sector reads, which put what they read
 * into that cache. Sector buffers hold mRawLeadIn bytes in front of the frame, so lengths are
 * checked against lead-in plus frame size. Each path ends in CompleteIO or RefuseIO, cancelled
 * requests included.
 */
#include "Decoding/FrameDecodeRequest.h"

#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecoderStateMXF.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/AsyncFileReader.h"
#include "HostSuiteCache.h"
#include "zelappsupport/Feature.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>

namespace Zarquin {
namespace {

constexpr uint32_t kSectorSize = 4096;
/// Frames above are read at once, without the asynchronous reader.
constexpr uint64_t kLargestAsyncFrame = 1048576;

zelcore::debug::TraceRecorderProvider gTraceRecorder("import.zarquin.FrameDecodeRequest");

} // namespace

// Rounds the start down and the end up to whole sectors. With 4096-byte sectors, offset 5000 and
// size 4000 give start 4096, length 8192 and a lead-in of 904, which is where the frame begins in
// the buffer.
SectorAlignedRead ComputeSectorAlignedRead(uint64_t offset, uint64_t size, uint32_t sectorSize) {
    const uint64_t start = offset / sectorSize * sectorSize;
    const uint64_t end = (offset + size + sectorSize - 1) / sectorSize * sectorSize;
    return {start, end - start, static_cast<uint32_t>(offset - start)};
}

// Replaces the previous buffer even on failure, so mRawQPix is null whenever this returns false.
// The length is narrowed to 32 bits, so callers have to bound it first.
bool FrameDecodeRequest::MakeRawBuffer(uint64_t length, uint32_t alignment) {
    const auto* creator = GetQPixCreator2Suite();
    QPixHandle buffer = nullptr;
    if (creator) creator->NewRawBuffer(&buffer, host::kReadWrite, static_cast<uint32_t>(length), alignment);
    mRawQPix.reset(buffer);
    return buffer != nullptr;
}

void FrameDecodeRequest::DoAsyncMOGRead() {
    if (mCancelled) {
        ZEL_TRACE("FrameDecodeRequest", 8, "DoAsyncMOGRead(): skipping read request for cancelled frame " << mFrame);
        return CompleteIO(host::kNoError);
    }
    // Stays a failure unless both the file and the essence are there to attempt the read.
    int32_t status = host::kNoFramePosition;
    {
        ZEL_PROFILE("AsyncZarquin::FrameDecodeRequest::IO", 6);
        zelcore::debug::TraceRecorderBlock block(gTraceRecorder, "DoMOGIO", mFrame);
        const auto file = FindFile();
        QPixHandle buffer = nullptr;
        const auto essence = mDecoderState->GetEssenceDescriptor();
        if (file && essence)
            status = file->ReadCompressedFrame(file->GetEditUnitForFrame(*essence, mFrame), buffer, mRawSize);
        // Done whatever the status, so that a buffer handed out by a failed read has an owner too.
        mRawQPix.reset(buffer);
    }
    if (status != host::kNoError)
        ZEL_TRACE("Zarquin", 1, "DoAsyncMOGRead() : error reading compressed data at frame " << mFrame << "!");
    CompleteIO(status == host::kNoError ? host::kNoError : host::kOperationFailed);
}

int FrameDecodeRequest::QueueAsyncIO(MediaFileDescriptor& file, const std::shared_ptr<EssenceDescriptor>& essence) {
    // A cancelled request still completes, without data and without an error, so that whoever
    // waits for the completion hears of it.
    if (mCancelled) {
        ZEL_TRACE("FrameDecodeRequest", 8, "QueueAsyncIO(): skipping read request for cancelled frame " << mFrame);
        CompleteIO(host::kNoError);
        return host::kNoError;
    }
    uint64_t offset = 0, fileSize = 0;
    zelcore::utility::FileUtils::GetFileSize(file.mFilePath, fileSize);
    // The offset is compared first because the subtraction is unsigned and would wrap. In a file
    // of 10000 bytes, a frame of 1500 at offset 9000 is refused, since only 1000 remain.
    if (file.GetFrameInfoAtPosition(essence, mFrame, mRawSize, offset) != host::kNoError ||
        mRawSize > GetLargestFrameSize(file.mVideoFormat->mWidth, file.mVideoFormat->mHeight) || offset > fileSize ||
        mRawSize > fileSize - offset) {
        ZEL_TRACE("Zarquin", 1, "QueueAsyncIO(): Error locating frame " << mFrame << "!");
        return RefuseIO(host::kOperationFailed);
    }
    const SectorAlignedRead read = ComputeSectorAlignedRead(offset, mRawSize, kSectorSize);
    // Has to be set before FindRawFrame, which counts the lead-in when it judges whether a cached
    // buffer is long enough.
    mRawLeadIn = read.leadIn;
    if (FindRawFrame()) return RefuseIO(host::kDataComplete);
    if (!MakeRawBuffer(read.length, kSectorSize)) return RefuseIO(host::kNoBuffer);

    const bool isAsynchronous =
        mRawSize <= kLargestAsyncFrame || zelappsupport::feature::IsFeatureEnabled("EnableMXF.ProRes.DNx.AsyncIO");
    // This read asks for whole sectors even where they reach past the end of the file;
    // OnAsyncReadComplete accepts a shorter count if it covers the frame.
    if (isAsynchronous) return QueueSectorRead(file, read);
    // The last sector of a file is seldom whole.
    return ReadSectorsNow(file, {read.start, std::min(read.length, fileSize - read.start), read.leadIn});
}

/// Frames that were read before, for another size or pixel format.
bool FrameDecodeRequest::FindRawFrame() {
    if (mDecoderState->GetParentMediaContainer()->mIsReplacement) return false;
    const auto* cache = GetQPixCacheSuite();
    QPixHandle found = nullptr;
    if (!cache || cache->FindRaw(mDecoderState->GetImporterID(), static_cast<uint32_t>(mFrame), &found) != 0)
        return false;
    // The reference takes the handle before the checks, so a buffer that is too short is let go on
    // return and counts as a miss.
    host::QPixReference frame(found);
    if (!frame || host::GetPicture(found).byteSize < mRawLeadIn + mRawSize) return false;
    ZEL_TRACE("AsyncZarquinDecodeRequest", 9, "request=" << this << " raw frame=" << mFrame << " found in cache! ");
    mRawQPix = std::move(frame);
    return true;
}

void FrameDecodeRequest::KeepRawFrame() const {
    if (const auto* cache = GetQPixCacheSuite())
        cache->AddRaw(mDecoderState->GetImporterID(), mRawQPix.get(), static_cast<uint32_t>(mFrame));
}

// Blocks the calling thread, and CompleteIO runs before this returns. The length may be smaller
// than the buffer, as the caller cuts it at the end of the file.
int FrameDecodeRequest::ReadSectorsNow(MediaFileDescriptor& file, const SectorAlignedRead& read) {
    {
        zelcore::debug::TraceRecorderBlock block(gTraceRecorder, "DoRawRead", mFrame);
        if (file.RawMediaRead(host::GetPicture(mRawQPix.get()).pixels.get(), read.length,
                              static_cast<int64_t>(read.start)) != host::kNoError)
            return FailSectorRead(host::kOperationFailed);
    }
    KeepRawFrame();
    CompleteIO(host::kNoError);
    return host::kNoError;
}

int FrameDecodeRequest::QueueSectorRead(MediaFileDescriptor& file, const SectorAlignedRead& read) {
    ZEL_TRACE("AsyncZarquinDecodeRequest", 9,
              "request=" << this << " frame=" << mFrame << " read raw qpix =" << mRawQPix.get());
    const auto reader = file.GetAsyncFileReader();
    if (!reader) return FailSectorRead(host::kOperationFailed);
    constexpr int32_t kParallelReads = 2;
    const int32_t limit = zelcore::debug::DebugDatabase::Instance().GetInteger(
        "FrameDecodeRequest.QueueAsyncIO.MaxParallelReadRequests", kParallelReads);
    // The completion does not lower this counter, so it tells how many reads were queued since the
    // last wait, not how many are running. With the default limit of 2, the third request waits
    // for the pending ones and starts the count again at 1.
    if (static_cast<int64_t>(file.mQueuedAsyncReads) >= limit) {
        reader->WaitForPendingReads();
        file.mQueuedAsyncReads = 0;
    }
    ++file.mQueuedAsyncReads;

    mTraceBlockID = gTraceRecorder.BeginBlock("DoAsyncIO", mFrame);
    using Request = std::shared_ptr<FrameDecodeRequest>;
    // A shared pointer on the heap travels through the reader's untyped context and keeps this
    // request alive until the completion has run.
    auto pending = std::make_unique<Request>(std::static_pointer_cast<FrameDecodeRequest>(shared_from_this()));
    const auto completion = [](HSX::AsyncFileReader*, uint64_t, uint32_t, uint32_t count, void*, void* context, void*,
                               void*, int32_t status) {
        // Takes the pointer back, so the extra reference ends after OnAsyncReadComplete returns.
        const std::unique_ptr<Request> request(static_cast<Request*>(context));
        (*request)->OnAsyncReadComplete(count, status);
    };
    const int32_t result = reader->QueueReadRequest(read.start, static_cast<uint32_t>(read.length),
                                                    host::GetPicture(mRawQPix.get()).pixels.get(), completion,
                                                    pending.get(), nullptr, nullptr);
    if (result < 0) return FailSectorRead(result);
    // Only forgets the pointer without touching what it points to, so it does not matter if the
    // completion has already run and deleted it.
    pending.release(); // the completion has it
    return host::kNoError;
}

void FrameDecodeRequest::OnAsyncReadComplete(uint32_t count, int32_t status) {
    gTraceRecorder.EndBlock(mTraceBlockID);
    // A short read is fine near the end of the file. With a lead-in of 904 and a frame of 4000,
    // 4904 of the 8192 bytes asked for are enough; fewer turn success into a failure, and the
    // buffer is dropped instead of cached.
    if (status >= 0 && count < mRawLeadIn + mRawSize) status = host::kOperationFailed;
    if (status >= 0)
        KeepRawFrame();
    else
        mRawQPix.reset();
    CompleteIO(status);
}

// Drops the buffer before refusing, so that no partly filled data stays with the request.
int FrameDecodeRequest::FailSectorRead(int result) {
    ZEL_TRACE("AsyncZarquinDecodeRequest", 9, "IO FAIL");
    mRawQPix.reset();
    ReportDecodeError();
    return RefuseIO(result);
}

} // namespace Zarquin
