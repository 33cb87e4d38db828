/*
 * Reads the stored units of one picture group into memory, ready for decoding. ReadGOP runs the
 * read and settles its outcome: failure and cancellation complete the decoder, while data makes
 * the manager serve its queue. The loop takes entries and units in step, leaves out what nobody
 * needs and marks as skipped whatever it did not reach. Requests can change on other threads
 * meanwhile, so they are looked at under mMutex, which nested calls lock again and which must
 * therefore be recursive.
 */
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/GOPDecoder.h"
#include "Decoding/GOPDecoderManager.h"
#include "Decoding/GOPFrameTransfer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "mxf/EssenceReaders.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>

namespace Zarquin {

using MSDK::Pro::Exceptions::BaseException;
using MSDK::Pro::KLV::Packet;
using MSDK::Pro::MXFIO::ElementReader;
using ElementEditUnit = MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit;
using zelcore::threads::ScopedLock;

namespace {

constexpr const char* kTraceCategory = "GOPDecoder";
constexpr int32_t kBlockSize = 16 << 20;

std::atomic<int32_t> gSimulatedReads = 0;
zelcore::debug::TraceRecorderProvider gTraceRecorder("import.zarquin.GOPDecoder");

/// The file's reader, at this edit unit. Null when it cannot get there.
ElementReader* OpenAt(MediaFileDescriptor& file, int64_t position) {
    ZEL_PROFILE("Zarquin::ReadGOP::Seek", 8);
    ElementReader* reader = nullptr;
    // May run twice, so the reader is fetched anew after each opening.
    const auto seek = [&] {
        file.OpenFile(false); // requests that run on when the clip is quieted come to their end
        reader = file.GetVideoElementReader();
        return reader && reader->seek(static_cast<uint64_t>(position));
    };
    // The reader can be set although the seek failed, so the outcome decides and not the pointer.
    return ReadTwiceIfRefused(seek) ? reader : nullptr;
}

} // namespace

bool GOPDecoder::ReadGOP() {
    const ReadResult result = ReadGOPIntoBuffer();
    if (result == ReadResult::hasFailed) {
        ReportReadError();
    } else if (result == ReadResult::isCanceled) {
        Complete();
    } else {
        const auto file = mMediaFileDescriptor; // from then on the group may be decoded and come to rest
        mReadDone = true;
        file->GetGOPDecoderManager().ServiceQueue();
    }
    return result == ReadResult::hasData;
}

GOPDecoder::ReadResult GOPDecoder::ReadGOPIntoBuffer() {
    {
        // Given back before the file's mutex is taken. The loop below takes mMutex while it holds
        // the file, and a thread that locked them the other way round could block it for good.
        const ScopedLock lock(mMutex, "ReadGOP start");
        if (CloseWithoutRequests()) {
            if (mCanceledCount > 0)
                ZEL_TRACE(kTraceCategory, 6,
                          "ReadGOP starting at " << mGOPFirstFrame
                                                 << " aborted due to canceled frames: " << mCanceledCount);
            return ReadResult::isCanceled;
        }
    }
    ZEL_PROFILE("Zarquin::ReadGOP", 6);
    const ScopedLock fileLock(*mMediaFileDescriptor->mMutex, "Zarquin::ReadGOP");
    const zelcore::debug::TraceRecorderBlock block(gTraceRecorder, "ReadFromDisk", mGOPEntries.front().mFrame);
    mCompressedData.SetBlockSize(kBlockSize);
    if (mHasLeadIn) mLeadIn.Read(*mMediaFileDescriptor, mCompressedData);
    // Lives outside the try block: after an exception it still names the entry that failed, and
    // skipping begins there.
    size_t next = 0;
    try {
        ElementReader* const reader = OpenAt(*mMediaFileDescriptor, mStartPosition);
        if (!reader) return ReadResult::hasFailed;
        for (EditUnitWalk units(*reader, mStartPosition); next < mGOPEntries.size(); ++next) {
            const ElementEditUnit unit = units.Next();
            ZEL_TRACE(kTraceCategory, 8, DescribeEditUnit(unit));
            if (IsErrorSimulated("GOPDecoderManager.SimulateReadError", gSimulatedReads)) return ReadResult::hasFailed;
            if (IsCanceledWhileReading()) return ReadResult::isCanceled;

            GOPEntry& entry = mGOPEntries[next];
            // Without a packet there is nothing to look into, so the mark that the entry already
            // has decides alone.
            if (unit.packet ? CanLeaveOut(entry, unit.flags, *unit.packet) : entry.mSkip) continue;
            // If the third of five units cannot be read, an empty one takes its place and the walk
            // goes on. If the first cannot, nothing precedes it to decode, and the read ends as
            // failed.
            const bool isRead = unit.packet && AppendEditUnit(*unit.packet, mCompressedData) == host::kNoError;
            // An empty unit holds its place: decoding finds out which pictures are lost with it.
            if (!isRead && (mUnitCount == 0 || !mCompressedData.Allocate(0))) break;
            if (AddFrameInProcess(next)) {
                // The break passes over the loop's own increment. Without this the entry just read
                // would be marked as skipped below.
                ++next;
                break;
            }
        }
    } catch (const BaseException& exception) {
        ZEL_TRACE(kTraceCategory, 5, "ReadGOP caught the following exception: " << exception.what());
    }
    Skip(next, mGOPEntries.size());
    return mUnitCount > 0 ? ReadResult::hasData : ReadResult::hasFailed;
}

bool GOPDecoder::IsCanceledWhileReading() {
    const ScopedLock lock(mMutex, "ReadGOPIntoBuffer checking mOfficialFrameRequests");
    if (!CloseWithoutRequests()) return false;
    ZEL_TRACE(kTraceCategory, 8,
              "ReadGOP (startframe " << mGOPEntries.front().mFrame
                                     << ") : Canceled an entire gop decode during the disk read phase.");
    return true;
}

bool GOPDecoder::CanLeaveOut(GOPEntry& entry, uint8_t flags, Packet& packet) {
    if (entry.mFrameType != (flags & kPrediction))
        ZEL_TRACE(kTraceCategory, 5,
                  "Frame info mismatch between index " << entry.mFrameType << " and bitstream "
                                                       << static_cast<uint8_t>(flags & kPrediction));
    // Held while the unit is looked into, so that nobody asks for its frame meanwhile.
    const ScopedLock lock(mMutex, "ReadGOPIntoBuffer checking mOfficialFrameRequests");
    // The order matters: the packet is read only for a frame that is unwanted. IsUnwanted also
    // drops requests that the cache can serve, even if the unit is then kept because other
    // pictures refer to it.
    entry.mSkip =
        entry.mSkip || (IsUnwanted(entry.mFrame) && !IsReferredTo(*mEssenceDescriptor, entry.mFrameType, packet));
    return entry.mSkip;
}

// A frame without requests is unwanted only in a partial decode, as a full one delivers it anyway.
// A requested frame is unwanted once the cache holds it in each size asked for.
bool GOPDecoder::IsUnwanted(int64_t frame) {
    const auto requests = mOfficialFrameRequests.find(frame);
    if (requests == mOfficialFrameRequests.end()) return mPartialDecode;
    if (!AreAllRequestsCached(frame)) return false;
    // Passes a copy, since RemoveRequests erases from the very vector that it would otherwise be
    // comparing with.
    RemoveRequests(frame, std::vector(requests->second));
    return true;
}

// Returns true when reading can stop. In a partial decode with requests for frames 3 and 5, that
// is after the units of both have been read, in whichever order they are stored.
bool GOPDecoder::AddFrameInProcess(size_t entry) {
    const ScopedLock lock(mMutex, "ReadGOP inserting frames in process");
    mFramesInProcess.insert(mGOPEntries[entry].mFrame);
    ++mUnitCount;
    const auto isRead = [&](const auto& requests) { return mFramesInProcess.contains(requests.first); };
    if (!mPartialDecode || !std::ranges::all_of(mOfficialFrameRequests, isRead)) return false;
    // Under the same lock, or a request for one of the others could still be taken on.
    Skip(entry + 1, mGOPEntries.size());
    return true;
}

void GOPDecoder::Skip(size_t first, size_t end) {
    const ScopedLock lock(mMutex, "ReadGOP skipping entries");
    for (size_t i = first; i < end; ++i) mGOPEntries[i].mSkip = true;
}

void GOPDecoder::ReportReadError() {
    ZEL_TRACE(kTraceCategory, 6, "Read error encountered for GOP starting at " << mGOPFirstFrame);
    Complete();
}

} // namespace Zarquin
