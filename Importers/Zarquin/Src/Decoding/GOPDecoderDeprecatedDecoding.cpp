/*
 * Decodes the pictures that ReadGOP has gathered, puts them into the host's cache and settles what
 * becomes of the frames in flight. DecodeGOP needs mPictures and mCompressedData filled; it runs
 * DecodePictures and then CompleteFrames, whatever the result. DecodePictures records each success
 * in mDecodedFrames and tells mGroup. CompleteFrames uses the same set to find the frames that are
 * missing and, unless the group was given up, to replace them with a neighbour.
 */
#include "Codecs/DebugDatabaseFlag.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/GOPDecoderDeprecated.h"
#include "Decoding/GOPFrameTransfer.h"
#include "Decoding/PictureReferences.h"
#include "FileModel/MediaFileDescriptor.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace Zarquin {

namespace {

constexpr uint32_t kBlack = 0xFF000000;
/// Decoded at once.
constexpr int64_t kFewPictures = 24;
constexpr const char* kSubstitutionText =
    "$$$/Halvorn/Zarquin/FrameSubstitutionError=Error retrieving frame @0 at time @1 from the file: @2, substituting "
    "frame @3";

zelcore::debug::TraceRecorderProvider gTraceRecorder("import.zarquin.GOPDecoderDeprecated");

} // namespace

int32_t GOPDecoderDeprecated::DecodeGOP() {
    ZEL_TRACE("Zarquin", 8,
              "DecodeGOP request for frame " << mRequestedFrame << ", mFramesToProcess: " << mPictures.size());
    if (mPictures.empty()) return host::kOperationFailed;
    ZEL_PROFILE("Zarquin::DecodeGOP", 6);
    const zelcore::debug::TraceRecorderBlock block(gTraceRecorder, "Decoding", mRequestedFrame);
    const int32_t result = DecodePictures();
    // Placed behind the call so that the early returns in DecodePictures also end the frames in
    // flight.
    CompleteFrames();
    return result;
}

// The result speaks for the requested frame alone: other pictures may fail and it still returns
// kNoError.
int32_t GOPDecoderDeprecated::DecodePictures() {
    bool toFullRange = false;
    mEssenceDescriptor->mDecoderParameters.GetValue("DecoderParameter_DecodeToFullRange", toFullRange);
    const auto decoder =
        BorrowMainConceptDecoder(*mEssenceDescriptor, *mMediaFileDescriptor, mHostFrames.GetImporterID(), toFullRange);
    if (!decoder) return host::kNoDecoder;
    if (!StartMainConceptDecoder(*decoder, mCompressedData, *mEssenceDescriptor, *mMediaFileDescriptor))
        return host::kOperationFailed;

    std::vector<PictureReferences::Picture> stored;
    for (const Picture& picture : mPictures) stored.push_back({picture.frame, picture.prediction});
    PictureReferences references(mEssenceDescriptor->mCodec, std::move(stored), mLeadIn.GetOwnUnits(mCompressedData));
    mLeadIn.Decode(*decoder, references);
    std::optional<int64_t> groupStart;
    int64_t frame = 0, needed = 0, forLater = 0;
    const int64_t room = GetRoomInCache();
    for (const Picture& picture : mPictures) {
        // Taken before this picture is decoded, so the one that yields the requested frame still
        // counts as needed.
        const bool hasCome = mDecodedFrames.contains(mRequestedFrame);
        // The limit for pictures behind the requested one grows with the effort already made. In a
        // synchronous request, 5 needed pictures allow 24 more and 15 allow 30, but no more than
        // the room in the cache.
        ++(hasCome ? forLater : needed);
        // Who waits does so until this ends. Yet few steps should begin anew.
        const int64_t most = mSynchronousOrigin ? std::min(room, std::max(2 * needed, kFewPictures)) : room;
        // Stopping early is a success once the requested frame is there.
        const int32_t resultWhenUnwanted = hasCome ? host::kNoError : host::kNothingToDo;
        if (mGroup.LetGoOfRest(mRequestedFrame, forLater <= most)) return resultWhenUnwanted;
        if (mGroup.IsGivenUp()) {
            ZEL_TRACE("Zarquin", 8,
                      "DecodeGOP (frame " << mRequestedFrame
                                          << ") : Canceled an entire gop decode during the decode phase.");
            return resultWhenUnwanted;
        }
        int32_t temporalReference = 0, startsGroup = 0;
        // Each stored picture is queued, even if its frame is then let go, because later ones may
        // refer to it and the decoder takes them in sequence.
        bool isDecoded = references.IsNextWhole(decoder->QueueNextPicture(temporalReference, startsGroup));
        // Those behind a lost picture count from it all the same.
        if (startsGroup == 1) groupStart = picture.position;
        if (isDecoded) {
            frame = MapOutputFrame(picture, groupStart, temporalReference);
            // Others would be driven out.
            if (std::abs(frame - mRequestedFrame) > room && mGroup.LetGo(frame)) continue;
            // Also true for frames outside the clip, which are then recorded as decoded and not
            // reported as missing.
            isDecoded = CachePicture(*decoder, frame);
        }
        if (isDecoded) {
            mDecodedFrames.insert(frame);
            mGroup.Finish(frame);
        } else {
            ZEL_TRACE("Zarquin", 1, "Requested frame " << frame << "  wasn't decoded!");
        }
    }
    return mDecodedFrames.contains(mRequestedFrame) ? host::kNoError : host::kOperationFailed;
}

// One group may fill a quarter of the pictures of this size and format that the cache can hold: a
// capacity of 100 gives 25. Below a capacity of 4 the room is 0.
int64_t GOPDecoderDeprecated::GetRoomInCache() const {
    constexpr uint64_t kPartOfCache = 4;
    return static_cast<int64_t>(
        Importer::HostFrames::GetCapacity({mFrameSize.mWidth, mFrameSize.mHeight, mEssenceDescriptor->mPixelFormat}) /
        kPartOfCache);
}

int64_t GOPDecoderDeprecated::MapOutputFrame(const Picture& picture, std::optional<int64_t> groupStart,
                                             int32_t temporalReference) const {
    // Other codecs rely on the frame from the index, and so does MPEG-2 until a picture has
    // started a group.
    if (mEssenceDescriptor->mCodec != "mpg2"_codec || !groupStart) return picture.frame;
    // Some writers' index does not know that pictures are reordered; the pictures themselves do. They count with 10
    // bits, and are shown near the place where they are stored.
    constexpr int64_t kCounts = 1024;
    // Finds how often the 10-bit count has wrapped, rounding to the nearest. For group start 0,
    // position 1030 and reference 4, (1030 - 4 + 512) / 1024 is 1, so the place is 1028. For group
    // start 100, position 103 and reference 1 it is 0, and the place is 101.
    const int64_t rounds = (picture.position - *groupStart - temporalReference + kCounts / 2) / kCounts;
    const int64_t place = *groupStart + rounds * kCounts + temporalReference;
    return place - mMediaFileDescriptor->GetPictureOrigin(*mEssenceDescriptor) + mMediaFileDescriptor->mStartPosition;
}

bool GOPDecoderDeprecated::CachePicture(MainConceptDecoder& decoder, int64_t frame) {
    const int64_t duration = mMediaFileDescriptor->mVideoFormat->mDuration;
    // A negative duration sets no upper limit. Otherwise the first frame discarded is the start
    // position plus the duration.
    if (frame < 0 || (duration >= 0 && frame >= mMediaFileDescriptor->mStartPosition + duration)) {
        ZEL_TRACE("Zarquin", 7, "Discarding frame " << frame << " as it's outside the reported duration of the clip.");
        return true;
    }
    host::QPixReference picture = TransferPicture(
        *mEssenceDescriptor, decoder, static_cast<int32_t>(mFrameSize.mWidth), static_cast<int32_t>(mFrameSize.mHeight),
        decoder.GetDecodeBufferHeight(), [&] { return decoder.TransferCurrentPicture(); });
    // The only case that counts as a failure of this picture.
    if (!picture) return false;
    ZEL_TRACE("Zarquin", 7,
              zelcore::string::UTF16ToUTF8String(mMediaFileDescriptor->mFilePath)
                  << " : Stashing frame " << frame << " in cache");
    mHostFrames.Add(picture.get(), frame);
    // Must follow Add, as the move empties the local reference. Holding the picture here keeps it
    // available to the synchronous request even if the cache drops it.
    if (mSynchronousOrigin && frame == mRequestedFrame) mRequestedPicture = std::move(picture);
    return true;
}

void GOPDecoderDeprecated::CompleteFrames() {
    std::vector<MissingFrame> missing;
    // A group that was given up gets no substitutes, since its frames are missing on purpose.
    const bool isReplaced = !mGroup.IsGivenUp();
    // The callback only collects what is to be told; the reports follow when End has returned.
    mGroup.End([&](int64_t frame, bool isInFlight, bool isLeft) {
        if (const auto toTell = CompleteFrame(frame, isInFlight, isLeft, isReplaced)) missing.push_back(*toTell);
    });
    // A report may read the file, whose lock is taken before the other one.
    for (const auto& [frame, substitute] : missing) {
        if (substitute >= 0)
            ReportMissingFrame(*mMediaFileDescriptor, frame, substitute, kSubstitutionText);
        else
            ReportLostFrame(*mEssenceDescriptor, mHostFrames, frame, mFrameSize.mWidth, mFrameSize.mHeight);
    }
}

auto GOPDecoderDeprecated::CompleteFrame(int64_t frame, bool isInFlight, bool isLeft, bool isReplaced)
    -> std::optional<MissingFrame> {
    // A frame that this decoder did not produce may still have reached the cache by another way
    // and is then not missing.
    const bool isMissing = isInFlight && !mDecodedFrames.contains(frame) && !IsFrameCached(frame);
    const int64_t substitute = isMissing && isReplaced ? FindSubstituteFrame(frame) : -1;
    // The substitute can be absent from the cache, for example because it lies outside the clip
    // and was discarded. The frame is then treated as if there were none.
    const host::QPixReference picture = substitute >= 0 ? LookUpCachedFrame(substitute) : nullptr;
    // The neighbour's picture is stored under the number of the missing frame, so later lookups
    // find it there.
    if (picture) mHostFrames.AddForAnyColor(picture.get(), frame);
    if (picture) return MissingFrame{frame, substitute};
    // Requests that left their frame to this decoder have ended; its own one is still there to speak for itself.
    const bool isOfOwnRequest = !mSynchronousOrigin && frame == mRequestedFrame;
    // A substitute of -1 makes CompleteFrames report the frame as lost.
    if (isMissing && isLeft && !isOfOwnRequest) return MissingFrame{frame, -1};
    return std::nullopt;
}

// Prefers the nearest decoded frame before the missing one, else takes the first behind it. With
// 10, 11 and 14 decoded, 13 gets 11 and 9 gets 10.
int64_t GOPDecoderDeprecated::FindSubstituteFrame(int64_t frame) const {
    const bool isWanted =
        GetDebugDatabaseFlag(zelcore::debug::DebugDatabase::Instance(), "DecodeErrors.MXF.PatchGOP", true);
    // The check for an empty set also protects the next lines: with at least one element, either
    // begin() or the predecessor of `behind` can be dereferenced.
    if (!isWanted || mDecodedFrames.empty()) return -1;
    const auto behind = mDecodedFrames.upper_bound(frame);
    return behind == mDecodedFrames.begin() ? *behind : *std::prev(behind);
}

host::QPixReference GOPDecoderDeprecated::LookUpCachedFrame(int64_t frame) const {
    return mHostFrames.Find(frame, {mFrameSize.mWidth, mFrameSize.mHeight, mEssenceDescriptor->mPixelFormat});
}

void GOPDecoderDeprecated::CacheErrorFrame(int64_t frame) {
    const host::QPixReference picture = MakeFilledPicture(*mEssenceDescriptor, static_cast<int32_t>(mFrameSize.mWidth),
                                                          static_cast<int32_t>(mFrameSize.mHeight), kBlack);
    // Without a picture the cache stays as it is, and the frame remains absent from it.
    if (!picture) return;
    ZEL_TRACE("Zarquin", 8, "Stashing frame " << frame << " in cache (ERROR!)");
    mHostFrames.AddForAnyColor(picture.get(), frame);
}

} // namespace Zarquin
