/*
 * Ends a group: frames that are still requested get a cached neighbour in their place, the losses
 * are reported, and then the waiting threads are let go. Complete runs these steps in that order,
 * so waiters find the substitutes in the cache. It holds mMutex for the first and last step but
 * not while reporting. The manager's queue is serviced at the very end.
 */
#include "Decoding/GOPDecoder.h"
#include "Decoding/GOPDecoderManager.h"
#include "Decoding/GOPFrameTransfer.h"
#include "FileModel/MediaFileDescriptor.h"

#include <optional>
#include <utility>

namespace Zarquin {

using zelcore::threads::ScopedLock;

namespace {

constexpr const char* kSubstitutionText =
    "$$$/Halvorn/Zarquin/GOPDecoder/FrameSubstitutionError=Error retrieving frame @0 at time @1 from the file: @2, "
    "substituting frame @3";
constexpr const char* kErrorText =
    "$$$/Halvorn/Zarquin/GOPDecoder/FrameDecodeError=Error retrieving frame @0 at time @1 from the file: @2";

/// Neighbours that are looked at, in turn before and behind the missing frame.
constexpr int64_t kMostNeighbours = 199;

} // namespace

void GOPDecoder::Complete() {
    std::vector<MissingFrame> missing;
    {
        const ScopedLock lock(mMutex, "GOPDecoder complete");
        // Set under the same lock that takes the requests away, so DeliverPicture, which tests it
        // first, leaves this group alone from here on.
        mIsClosed = true;
        missing = SubstituteMissingFrames();
    }
    // The host may take its time to tell its user, and the metadata may have to be read.
    for (const auto& [frame, substitute, lostSizes] : missing) {
        ReportMissingFrame(*mMediaFileDescriptor, frame, substitute, substitute < 0 ? kErrorText : kSubstitutionText);
        for (const auto [width, height] : lostSizes)
            ReportLostFrame(*mEssenceDescriptor, mHostFrames, frame, width, height);
    }
    {
        const ScopedLock lock(mMutex, "GOPDecoder complete");
        OpenGates();
    }
    mComplete = true;
    if (const auto file = GetFile()) file->GetGOPDecoderManager().ServiceQueue();
}

std::vector<GOPDecoder::MissingFrame> GOPDecoder::SubstituteMissingFrames() {
    std::vector<MissingFrame> missing;
    // The first one that is found serves all.
    std::optional<Neighbour> substitute;
    for (const auto& [frame, sizes] : std::exchange(mOfficialFrameRequests, {})) {
        bool isMissing = false;
        std::vector<FrameSize> lostSizes;
        for (const FrameSize size : sizes) {
            if (IsFrameCached(frame, size)) continue;
            isMissing = true;
            // A failed search is remembered too, as a neighbour without a picture, so up to 199
            // lookups are not repeated for each missing frame.
            if (!substitute) substitute = FindNeighbour(frame, size);
            if (substitute->mPicture) mHostFrames.AddForAnyColor(substitute->mPicture.get(), frame);
            // Asked again because the substitute was found for the first missing size and may not
            // serve this one.
            if (!IsFrameCached(frame, size)) lostSizes.push_back(size);
        }
        if (isMissing) missing.push_back({frame, substitute->mFrame, std::move(lostSizes)});
    }
    return missing;
}

// Starting at 2 leaves out the frame itself. For frame 10 the order is 9, 11, 8, 12 and so on,
// down to 100 before and up to 99 behind; negative frames are passed over.
GOPDecoder::Neighbour GOPDecoder::FindNeighbour(int64_t frame, FrameSize size) const {
    for (int64_t i = 2; i < 2 + kMostNeighbours; ++i) {
        const int64_t neighbour = i % 2 == 0 ? frame - i / 2 : frame + i / 2;
        if (neighbour < 0) continue;
        if (auto picture = LookUpCachedFrame(neighbour, size)) return {neighbour, std::move(picture)};
    }
    return {-1, nullptr};
}

// The caller holds mMutex. Each gate is opened before it is removed, and the removal is what ends
// the loop.
void GOPDecoder::OpenGates() {
    while (!mFrameGates.empty()) {
        mFrameGates.begin()->second->Open();
        RemoveGate(mFrameGates.begin());
    }
    mFramesInProcess.clear();
}

} // namespace Zarquin
