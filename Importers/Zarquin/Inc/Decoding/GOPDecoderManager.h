#pragma once

#include "Decoding/GOPDecoder.h"
#include "Decoding/PictureWork.h"
#include "host/QPix.h"
#include "zelcore/Guid.h"
#include "zelcore/Threads.h"

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace Zarquin {

/** Turns requests for frames of one long-GOP file into groups of pictures that are read and decoded, each once.
 *
 *  It reads one group at a time and up to six ahead, and decodes as many at once as the debug database's
 *  "GOPDecoderManager.maximumConcurrentDecodes" says (2). Groups for which somebody waits come first. Frames arrive in
 *  the host's cache. The groups that were used last rest for a while, see GOPDecoder. Any thread may call. */
class GOPDecoderManager {
public:
    using FrameSize = GOPDecoder::FrameSize;

    GOPDecoderManager();
    ~GOPDecoderManager();
    GOPDecoderManager(const GOPDecoderManager&) = delete;
    GOPDecoderManager& operator=(const GOPDecoderManager&) = delete;

    /** False when no group of the file delivers the frame. With `picture` the call waits for it, for a few seconds at
     *  most, and stores it there; the caller disposes of it. Null when it did not come.
     *  `file` is the one that this manager belongs to. `settings` and `colorSpace` name the frame in the host's cache.
     *  `partialDecode`: frames that nobody asks for may be left out. */
    bool DecodeRequest(int64_t frame, FrameSize size, uint32_t importerID,
                       const std::shared_ptr<MediaFileDescriptor>& file,
                       const std::shared_ptr<EssenceDescriptor>& essence, std::span<const uint8_t> settings,
                       const VmSDKGuid& colorSpace, bool partialDecode, QPixHandle* picture = nullptr);
    /// Requests for which somebody waits are not cancelled. `hostFrames` identifies where the frame would have gone.
    void CancelFrame(int64_t frame, FrameSize size, const zelcore::utility::Guid& hostFrames);
    void CancelAllFrames();
    /// From now on only what was asked for is decoded, until somebody asks again.
    void EndWorkForLater();

    /** Drops all requests, also those for which somebody waits, takes on none from now on, and returns when no picture
     * of this file is being decoded any more. */
    void Close();
    /// The same for all files, so that the host may unload the importer. They take on requests again afterwards.
    static void FinishWork();

    /// Starts reads and decodes as far as the limits allow. Groups call it when a phase of theirs ends.
    void ServiceQueue();
    /// Somebody waits for a frame of the file.
    bool HasWaiter();
    /// More than one group of the file was needed: somebody does more than look at one picture of it.
    bool IsPlayed() const { return mGroupCount > 1; }

private:
    using Decoder = std::shared_ptr<GOPDecoder>;
    using Decoders = std::list<Decoder>;

    /// All groups, those that are furthest first.
    std::vector<Decoder> CollectDecoders();

    /// Held while a request looks for its group, so that two for the same one do not both make it.
    std::mutex mRequestMutex;
    zelcore::threads::RecursiveMutex mMutex{"GOPDecoderManager::mMutex"}; ///< guards the lists
    // A group goes from each list to the next, and is dropped when it is complete. From the last one it may go back.
    Decoders mQueued, mReading, mReadyToDecode, mDecoding, mResting;
    std::atomic<int64_t> mGroupCount = 0; ///< since the file was opened
    PictureWork mWork;
};

} // namespace Zarquin
