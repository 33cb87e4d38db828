#include "Codecs/EssenceDescriptor.h"
#include "Decoding/GOPDecoder.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Index/IndexTable.h"
#include "mxf/Exceptions.h"

#include <algorithm>
#include <limits>

namespace Zarquin {

using MSDK::Pro::IndexTables::IndexEntry;

namespace {

/// Most groups have fewer edit units.
constexpr size_t kUsualUnits = 64;
/// Enough for a stream in which every picture is a key frame.
constexpr size_t kMostKeyFrames = 12;
/// What a buffer for compressed data holds.
constexpr uint64_t kMostBytes = std::numeric_limits<int32_t>::max();

} // namespace

bool GOPDecoder::FindGOP(int64_t frame) {
    const auto index = mMediaFileDescriptor->GetIndexTable();
    if (!index) return false;
    try {
        ScanIndex(*index, frame, frame);
        // Not every index tells that a frame needs the group before.
        const GOPEntry* entry = FindEntry(frame);
        if (entry && entry->mSkip) ScanIndex(*index, frame, mGOPFirstFrame - 1);
    } catch (const MSDK::Pro::Exceptions::BaseException&) {
        return false;
    }
    for (const GOPEntry& entry : mGOPEntries) {
        if (entry.mSkip || entry.mFrame < 0) continue;
        mFirstDeliverable = mFirstDeliverable < 0 ? entry.mFrame : std::min(mFirstDeliverable, entry.mFrame);
        mLastDeliverable = std::max(mLastDeliverable, entry.mFrame);
    }
    return !mGOPEntries.empty();
}

/** Collects edit units up to the first one that needs the next key frame and is not needed by this group. Pictures that
 *  are stored behind the next key frame, yet shown before it, refer to both groups and count as this one's. */
void GOPDecoder::ScanIndex(IndexTable& index, int64_t frame, int64_t frameOfKey) {
    const int64_t origin = mMediaFileDescriptor->GetPictureOrigin(*mEssenceDescriptor);
    const bool isOldMatroxFile = mEssenceDescriptor->mIsOldMatroxFile;
    mStartPosition = index.GetKeyFrameForPosition(origin + frameOfKey, false, isOldMatroxFile);
    mHasLeadIn = mStartPosition <= 0 && LeadIn::IsNeeded(*mMediaFileDescriptor, *mEssenceDescriptor);
    if (mHasLeadIn) mStartPosition = 0;
    const int64_t end = index.GetStoredDuration(), wanted = index.GetStoredPosition(origin + frame);
    mGOPFirstFrame = 0;
    mGOPLastFrame = -1;
    mGOPEntries.clear();
    mGOPEntries.reserve(kUsualUnits);

    int keyFrames = 0;
    size_t latestKey = 0, secondKey = 0;
    int64_t groupBase = 0;
    uint64_t firstOffset = 0;
    for (int64_t position = mStartPosition; position < end; ++position) {
        const IndexEntry unit = index.GetIndexEntryForPosition(position);
        const size_t i = mGOPEntries.size();
        if (i == 0) firstOffset = unit.streamOffset();
        if (unit.streamOffset() - firstOffset > kMostBytes) break;

        const int64_t display = index.GetDisplayPosition(position), shown = display - origin;
        if (display >= 0) WidenBounds(shown);
        uint8_t type = unit.flags() & kPrediction;
        // Its pictures before a key frame need the group before, whatever the index says.
        if (type == kBackward && isOldMatroxFile) type = kBidirectional;
        const bool isKey = unit.keyFrameOffset() == 0;
        if (isKey) {
            latestKey = i;
            groupBase = shown;
            if (++keyFrames == 2) secondKey = i;
        } else if (shown < groupBase) {
            groupBase = shown;
            for (size_t earlier = latestKey; earlier < i; ++earlier) mGOPEntries[earlier].mGroupBase = groupBase;
        }

        const bool isOfThisGroup = keyFrames < 2 || (keyFrames == 2 && (isKey || type == kBidirectional));
        const bool areKeyFramesOnly = secondKey == 1 && isKey && mGOPEntries.back().mFrameType == kIntra;
        const bool isEnough = areKeyFramesOnly ? i >= kMostKeyFrames : position > wanted;
        if (!isOfThisGroup && isEnough) {
            DropStartOfNextGroup();
            break;
        }
        // Writers that note no order of display still say which pictures need the group before.
        const bool needsGroupBefore = !mHasLeadIn && position + unit.keyFrameOffset() < mStartPosition;
        mGOPEntries.push_back({shown, type, needsGroupBefore, groupBase, isKey});
    }
    SkipFramesOfGroupBefore();
}

void GOPDecoder::WidenBounds(int64_t frame) {
    const bool isFirst = mGOPLastFrame < mGOPFirstFrame;
    mGOPFirstFrame = isFirst ? frame : std::min(mGOPFirstFrame, frame);
    mGOPLastFrame = isFirst ? frame : std::max(mGOPLastFrame, frame);
}

void GOPDecoder::DropStartOfNextGroup() {
    while (!mGOPEntries.empty() && mGOPEntries.back().mFrameType == kBackward) mGOPEntries.pop_back();
    if (!mGOPEntries.empty() && mGOPEntries.back().mIsKeyFrame) mGOPEntries.pop_back();
}

/// Bidirectional pictures shown before the key frame need the references of the group before, which delivers them.
void GOPDecoder::SkipFramesOfGroupBefore() {
    if (mStartPosition == 0) return; // there is none
    for (int64_t frame = mGOPFirstFrame;; ++frame) {
        const auto entry = std::ranges::find(mGOPEntries, frame, &GOPEntry::mFrame);
        if (entry == mGOPEntries.end() || entry->mFrameType != kBidirectional) return;
        entry->mSkip = true;
    }
}

} // namespace Zarquin
