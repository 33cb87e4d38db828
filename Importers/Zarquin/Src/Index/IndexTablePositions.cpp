#include "Index/IndexTable.h"

#include "Index/NearbyEntries.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"
#include "zelcore/Threads.h"

#include <algorithm>
#include <array>

namespace Zarquin {

using MSDK::Pro::Exceptions::BaseException;
using MSDK::Pro::Exceptions::InvalidIndexSegment;

namespace {

// How far a picture may be shown from the place where it is stored.
constexpr int64_t kShownEarlier = 6;
constexpr int64_t kDisplayWindow = 60;
/// Edit units among which the first picture of a GOP is looked for.
constexpr int64_t kEarliestWindow = 6;
/// How far the next I frame is looked for behind a segment.
constexpr int64_t kIFrameWindow = 30;

constexpr uint32_t kShortestGOP = 15;
constexpr int kMeasuredGOPs = 5;

constexpr uint8_t kPrediction =
    MSDK::Pro::IndexTables::IndexEntry::kForwardPrediction | MSDK::Pro::IndexTables::IndexEntry::kBackwardPrediction;
constexpr uint8_t kFirstIFrameFlags = 0xC0;
/// Some writers note no key frame for pictures with these flags.
constexpr uint8_t kFlagsWithoutKeyFrame = 0x3B;

zelcore::threads::RecursiveMutex& TakePoolMutex() {
    static std::array<zelcore::threads::RecursiveMutex, 64> pool;
    static std::atomic<uint32_t> count = 0;
    return pool[++count % pool.size()];
}

} // namespace

IndexTable::IndexTable(const std::u16string& filePath, std::shared_ptr<PartitionScanner> scanner, uint32_t bodySID,
                       int64_t offsetInShot, bool isICR, bool speculative)
    : mBodySID(bodySID),
      mFilePath(filePath),
      mPartitionScanner(std::move(scanner)),
      mOffsetInShot(offsetInShot),
      mSpeculative(speculative),
      mFixLastEntryTemporalOffset(isICR),
      mMutex(TakePoolMutex()) {}

IndexTable::~IndexTable() = default;

std::shared_ptr<const IndexTable::Segment> IndexTable::FindSegment(int64_t storedPosition) {
    if (storedPosition >= mIndexTableTotalEntryCount) return nullptr;
    const auto table = mSDKIndexTable.Get();
    if (!table) return nullptr;
    if (const Segment* segment = table->find(storedPosition)) return {table, segment};
    // Tables that are not speculative have read all of the file.
    return mSpeculative && storedPosition >= 0 ? SearchPartitionsForSegment(storedPosition) : nullptr;
}

/// No key frame, but the 256th picture behind one: the distance has 8 bits and starts anew at 0.
bool IndexTable::IsFarFromKeyFrame(const Entry& entry, int64_t storedPosition, NearbyEntries& entries) {
    if (entry.keyFrameOffset() != 0 || !entry.forwardPrediction()) return false;
    // In an open group the picture before may be the next key frame, which counts for itself.
    for (const int distance : {1, 2}) {
        const Entry* before = storedPosition >= distance ? entries.Find(storedPosition - distance) : nullptr;
        if (before && before->keyFrameOffset() == distance) return true;
    }
    return false;
}

bool IndexTable::IsKeyFrame(const Entry& entry, int64_t storedPosition, NearbyEntries& entries) {
    return entry.keyFrameOffset() == 0 && !IsFarFromKeyFrame(entry, storedPosition, entries) &&
           !IsPlainIFrame(entry, storedPosition);
}

IndexTable::Entry IndexTable::GetIndexEntryForPosition(int64_t storedPosition) {
    constexpr const char* kNoEntry = "what happened here..?";
    if (!mSDKIndexTable) throw InvalidIndexSegment(kNoEntry, "IndexTable", __LINE__);
    NearbyEntries entries(*this);
    if (const Entry* found = entries.Find(storedPosition)) {
        Entry entry = *found;
        if (entry.keyFrameOffset() == 0 && !IsKeyFrame(entry, storedPosition, entries)) entry.keyFrameOffset(1);
        return entry;
    }
    zelcore::debug::ReportFailedCondition("IndexTable", __LINE__, "Zarquin::IndexTable::GetIndexEntryForPosition",
                                          "false",
                                          "Unable to locate segment for frame index " + std::to_string(storedPosition) +
                                              ", file: " + zelcore::string::UTF16ToUTF8String(mFilePath));
    throw InvalidIndexSegment(kNoEntry, "IndexTable", __LINE__);
}

int64_t IndexTable::GetStoredPosition(int64_t displayPosition) {
    const int64_t place = displayPosition - mOffsetInShot;
    return place + GetTemporalOffset(place, GetIndexEntryForPosition(place));
}

int64_t IndexTable::GetDisplayPosition(int64_t storedPosition) {
    NearbyEntries entries(*this);
    return FindDisplayPosition(storedPosition, entries);
}

int64_t IndexTable::FindDisplayPosition(int64_t storedPosition, NearbyEntries& entries) const {
    const int64_t last = mIndexTableTotalEntryCount;
    const int64_t first = std::clamp<int64_t>(storedPosition, kShownEarlier, last + kShownEarlier) - kShownEarlier;
    for (int64_t place = first; place < first + kDisplayWindow; ++place)
        if (entries.FindStoredPosition(place) == storedPosition) return mOffsetInShot + place;
    return -1;
}

int64_t IndexTable::GetEarliestPresentationFrame(int64_t storedPosition) {
    NearbyEntries entries(*this);
    int64_t earliest = INT64_MAX;
    for (int64_t stored = storedPosition; stored < storedPosition + kEarliestWindow; ++stored) {
        const int64_t display = FindDisplayPosition(stored, entries);
        if (display >= 0) earliest = std::min(earliest, display);
    }
    return earliest != INT64_MAX ? earliest : mOffsetInShot + storedPosition;
}

/** The distance to the key frame has 8 bits and starts anew in longer groups. It is above 0 only there, because no key
 *  frame lies behind its pictures; the key frame is then a multiple of 256 pictures before the one that it names. */
int64_t IndexTable::FollowKeyFrameOffset(int64_t stored) {
    constexpr int64_t kOffsets = 256;
    NearbyEntries entries(*this);
    for (;;) {
        const Entry* entry = entries.Find(stored);
        const int64_t offset = entry ? entry->keyFrameOffset() : 0;
        int64_t keyFrame = stored + offset;
        if (offset > 0 && keyFrame >= kOffsets) keyFrame -= kOffsets; // else the index is odd, the group not long
        while (keyFrame >= kOffsets && (entry = entries.Find(keyFrame)) && IsFarFromKeyFrame(*entry, keyFrame, entries))
            keyFrame -= kOffsets;
        entry = entries.Find(keyFrame);
        if (keyFrame > stored || !entry || !IsPlainIFrame(*entry, keyFrame)) return keyFrame;
        // What is shown before that frame may name the key frame of a group before.
        stored = keyFrame - 1;
        while (stored > 0 && (entry = entries.Find(stored)) && entry->backwardPrediction()) --stored;
    }
}

int64_t IndexTable::GetKeyFrameForPosition(int64_t displayPosition, bool alreadyStepped, bool stepBack) {
    // Every turn of the loop that goes on looks at an earlier picture.
    for (int64_t place = displayPosition - mOffsetInShot;; --place) {
        place = std::min(place, GetDuration() - 1);
        const int64_t stored = place + GetTemporalOffset(place, GetIndexEntryForPosition(place));
        const Entry entry = GetIndexEntryForPosition(stored);
        const int64_t keyFrame = FollowKeyFrameOffset(stored);

        if (mHasIndexThatMOGCannotRead && stored == place && place > 0 && entry.flags() == kFirstIFrameFlags) {
            if (alreadyStepped) return stored;
            alreadyStepped = true;
            stepBack = false;
            continue;
        }
        if (entry.flags() == kFlagsWithoutKeyFrame) {
            if (place <= 0) return 0;
            alreadyStepped = stepBack = false;
            continue;
        }
        if (entry.keyFrameOffset() != -1 && entry.keyFrameOffset() != -2) return keyFrame;

        // Close behind the key frame, yet predicted from both sides: one of the pictures shown before it. They need
        // the GOP before, unless they are the first ones of the file.
        if (entry.forwardPrediction() && entry.backwardPrediction()) {
            if (entry.keyFrameOffset() == -2 && !GetIndexEntryForPosition(stored - 1).backwardPrediction())
                return keyFrame;
            ZEL_TRACE("Zarquin", 7,
                      "Bidirectional B0/B1 frame found in a closed GOP?  Backtracking from "
                          << place + mOffsetInShot << " to " << place + mOffsetInShot - 1 << "...");
            if (place > 0) {
                alreadyStepped = stepBack = false;
                continue;
            }
        }
        if (!stepBack || place <= 0) return keyFrame;
        alreadyStepped = false;
    }
}

bool IndexTable::GetNextIFrame(int64_t displayPosition, int64_t& iFramePosition) {
    const int64_t stored = GetStoredPosition(displayPosition);
    NearbyEntries entries(*this), aroundIFrame(*this);
    int64_t last = -1;
    if (entries.Find(stored)) {
        const int64_t end = std::min(entries.GetSegmentEnd(), INT64_MAX - kIFrameWindow) + kIFrameWindow;
        // A frame stored before this one may be shown behind it.
        int64_t next = std::max<int64_t>(stored - kShownEarlier, 0);
        for (const Entry* entry; last < displayPosition && next < end && (entry = entries.Find(next)); ++next)
            if (IsKeyFrame(*entry, next, aroundIFrame)) last = FindDisplayPosition(next, aroundIFrame);
    }
    ZEL_TRACE(kTraceCategory, 7, "GetNextIFrame() for " << displayPosition << " returned I frame " << last);
    const bool isFound = last >= displayPosition;
    if (isFound) iFramePosition = last;
    return isFound;
}

uint32_t IndexTable::GetGOPLength() {
    if (const uint32_t known = mGOPLength) return known;
    const auto segment = FindSegment(0);
    if (!segment) return kShortestGOP;
    uint64_t longest = kShortestGOP, last = 0;
    int iFrames = 0;
    for (uint64_t i = 0; i < segment->indexEntryCount() && iFrames <= kMeasuredGOPs; ++i) {
        if (segment->indexEntry(i).flags() & kPrediction) continue;
        longest = std::max(longest, i - last);
        last = i;
        ++iFrames;
    }
    return mGOPLength = static_cast<uint32_t>(longest);
}

bool IndexTable::HasLeadingBFrames() {
    if (mDuration < 2) return false;
    NearbyEntries entries(*this);
    const auto needsEarlierFrame = [&](int64_t place) {
        const auto stored = entries.FindStoredPosition(place);
        const Entry* entry = stored ? entries.Find(*stored) : nullptr;
        return entry && entry->forwardPrediction();
    };
    return needsEarlierFrame(0) && needsEarlierFrame(1);
}

} // namespace Zarquin
