/*
 * Opens a clip for the host and quiets it again when the host wants its files and decoders
 * released. Opening fills mContainer from the path and makes two decode queues; quieting drops the
 * queues and the decoder state, then closes the files but keeps the container. WakePlayback brings
 * the decoder state and the queues back for the next request. mMutex guards these members, and
 * references that may be the last are let go outside it.
 */
#include "Audio/AudioHandler.h"
#include "Brastel/MainConceptDecoder.h"
#include "Clips/ParentMediaContainer.h"
#include "Decoding/DecoderStateMXF.h"
#include "HSX/ReadWatch.h"
#include "HostSuiteCache.h"
#include "Module/EssenceDescriptorSupport.h"
#include "Module/Zarquin.h"
#include "Quorbit/DecodeRequest.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <utility>

namespace Zarquin {
namespace {

bool IsImporterEnabled() { return zelcore::debug::DebugDatabase::Instance().GetFlag("ZarquinEnable", true); }

// One job per executor thread with twice that many as the second limit: 8 threads give 8 and 16.
// Without an executor the values are -1 and -2.
std::shared_ptr<QB::IdentifiedDecodeQueue> CreateFrameDecodeQueue() {
    const auto executor = Zarquin::GetDecodeExecutor();
    const int32_t width = executor ? static_cast<int32_t>(executor->GetConcurrency()) : -1;
    return QB::CreateIdentifiedDecodeQueue(executor, width, 2 * width, false);
}

std::shared_ptr<QB::IdentifiedDecodeQueue> CreateSerialDecodeQueue() {
    return QB::CreateIdentifiedDecodeQueue(Zarquin::GetDecodeExecutor(), 1, -2, false);
}

// Compares the paths exactly, so another spelling of the same file counts as a different clip.
bool HoldsFile(const ParentMediaContainer& container, const std::u16string& path) {
    return std::ranges::any_of(container.mSegments, [&](const auto& segment) { return segment->mPath == path; });
}

} // namespace

int32_t Zarquin::OnOpenFile(uint64_t* fileHandle, host::OpenFileRecord& record) {
    const std::u16string path = record.path;
    if (!IsImporterEnabled() || !zelcore::utility::FileUtils::FileOrDirExists(path)) return host::kCannotOpenFile;
    ZEL_TRACE("Zarquin", 6,
              "OnOpenFile " << zelcore::string::UTF16ToUTF8String(path)
                            << "  ioFileOpenRec->inStreamIdx:" << record.streamIndex);

    std::shared_ptr<DecoderStateMXF> oldState; // it may wait for a decoder when it dies, and then not under the lock
    zelcore::threads::ScopedLock lock(mMutex, "OnOpenFile");
    mImportID = record.importId;
    // Its pictures go into the host's cache under the old name.
    if (mImporterID != record.importerId) oldState.swap(mDecoderState);
    mImporterID = record.importerId;
    try {
        // An instance may be opened again. A path that is already one of the segments keeps the
        // container and its decoder state, while a foreign path starts over with an empty
        // container.
        if (!mContainer->mSegments.empty() && !HoldsFile(*mContainer, path)) {
            TakeClip(std::make_shared<ParentMediaContainer>());
            mDecoderStatesInUse.clear();
        }
        const HSX::ReadWatch reads;
        bool isOpen = mContainer->Initialize(path);
        if (!isOpen && reads.HasSeenFailure()) isOpen = mContainer->Initialize(path); // it may have failed only once
        if (!isOpen) {
            ZEL_TRACE("Zarquin", 5, "OnOpenFile() cannot open " << zelcore::string::UTF16ToUTF8String(path));
            return host::kNoSegments;
        }
        ReportFileCount();
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during OnOpenFile8(): " << exception.what());
        return host::kCannotOpenFile;
    }
    *fileHandle = host::kOwnFileAccess;
    // Made last, so a failed open leaves the queues as they were.
    mFrameDecodeQueue = CreateFrameDecodeQueue();
    mSerialDecodeQueue = CreateSerialDecodeQueue();
    return host::kNoError;
}

// Drops what was derived from the old container before replacing it. The support object has to
// come last because it is built from the new mContainer. OnOpenFile calls this with mMutex held.
void Zarquin::TakeClip(std::shared_ptr<ParentMediaContainer> container) {
    mDecoderState.reset();
    mEssenceDescriptor.reset();
    mWrapperDescription.clear();
    mContainer = std::move(container);
    mSupport = std::make_shared<EssenceDescriptorSupport>(mContainer);
}

void Zarquin::ReportFileCount() const {
    if (const auto* suite = GetFileManagerSuite()) suite->SetFileCount(mImportID, mContainer->GetFileCount());
}

int32_t Zarquin::OnQuietFile() {
    ZEL_TRACE("Zarquin", 7, "OnQuietFile() called");
    // The last reference may wait for a decoder, and then not under the lock.
    const auto release = [this](auto& member) {
        // The lock ends with the lambda, while the returned reference lives until the end of the
        // calling statement, so the queue dies unlocked.
        zelcore::threads::ScopedLock lock(mMutex, "OnQuietFile");
        return std::exchange(member, nullptr);
    };
    release(mFrameDecodeQueue);
    release(mSerialDecodeQueue);
    std::vector<std::weak_ptr<DecoderStateMXF>> quieted;
    {
        // Declared before the lock and so destroyed after it. If this was the last reference, the
        // weak pointer in quieted is expired by the time of the loop below, and just the states
        // that others still hold are quieted.
        std::shared_ptr<DecoderStateMXF> own;
        zelcore::threads::ScopedLock lock(mMutex, "OnQuietFile");
        quieted = mDecoderStatesInUse;
        own.swap(mDecoderState);
    }
    for (const auto& each : quieted)
        if (const auto state = each.lock()) state->Quiet();
    // Only tried, so quieting does not wait for a running audio request.
    if (mAudioMutex.TryLock("OnQuietFile")) { // who hears the clip just now needs its block
        mAudioHandler->ReleaseBlock();
        mAudioMutex.Unlock();
    }
    zelcore::threads::ScopedLock lock(mMutex, "OnQuietFile"); // not while the clip is described
    mContainer->EndWorkForLater();
    MainConceptDecoder::PurgePoolByID(mImporterID);
    if (mDecoderState) mDecoderState->Wake(); // made meanwhile, for a new request
    mContainer->CloseFiles();
    return host::kNoError;
}

// Fills in just the missing queues, so it can be called before any request and does not disturb
// work in a queue that exists.
void Zarquin::EnsureDecodeQueues() {
    zelcore::threads::ScopedLock lock(mMutex, "EnsureDecodeQueues");
    if (!mFrameDecodeQueue) mFrameDecodeQueue = CreateFrameDecodeQueue();
    if (!mSerialDecodeQueue) mSerialDecodeQueue = CreateSerialDecodeQueue();
}

Zarquin::PlaybackState Zarquin::WakePlayback() {
    // EnsureDecodeQueues locks mMutex again while it is held here, so the mutex has to stay
    // re-entrant.
    zelcore::threads::ScopedLock lock(mMutex, "WakePlayback"); // no quiet may come between
    EnsureDecoderState();
    EnsureDecodeQueues();
    return GetPlaybackState();
}

} // namespace Zarquin
