#include "Codecs/FourCharacterCodes.h"
#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "Index/NearbyEntries.h"
#include "Pakrill/EntryPoint.h"
#include "mxf/Exceptions.h"
#include "zelcore/Threads.h"

#include <algorithm>

namespace Zarquin {

using MSDK::Pro::KLV::Packet;
using zelcore::threads::ScopedLock;

namespace {

/// Random access, sequence header.
constexpr uint8_t kKeyFrameMarks = 0xC0;
constexpr uint8_t kPrediction = 0x30;
/// Before the first slice of a picture stand its delimiter, parameter sets and messages, of which few have more.
constexpr size_t kUsualHeaders = 4096;

bool IsAVC(uint32_t codec) { return codec == "avc "_codec; }
bool IsHEVC(uint32_t codec) { return codec == "hevc"_codec; }

/// Some writers give the one element of a whole clip a key of their own.
bool IsNoFill(const Packet* packet) { return !MSDK::Pro::KLV::isFill(packet->key()); }

} // namespace

void IndexTable::NoteWhatIsLeftOut(const Segment& segment) {
    bool hasBFrames = false, isOrderKnown = false;
    for (uint64_t i = 0; i < segment.indexEntryCount(); ++i) {
        hasBFrames |= segment.indexEntry(i).backwardPrediction();
        isOrderKnown |= segment.indexEntry(i).temporalOffset() != 0;
    }
    if (hasBFrames && !isOrderKnown) mLeavesOutOrder = true;
    if (segment.start() == 0 && segment.indexEntryCount() > 0 && segment.indexEntry(0).flags() & kKeyFrameMarks)
        mMarksKeyFrames = true;
}

bool IndexTable::IsPlainIFrame(const Entry& entry, int64_t storedPosition) {
    const bool isUnmarked = entry.keyFrameOffset() == 0 && !(entry.flags() & (kKeyFrameMarks | kPrediction));
    const bool isDoubtful = isUnmarked && storedPosition > 0 && (mMarksKeyFrames || mLeavesOutOrder);
    if (!isDoubtful || !(IsAVC(mCodec) || IsHEVC(mCodec))) return false;
    const ScopedLock lock(mMutex, "IndexTable::IsPlainIFrame");
    const auto known = mIFrames.find(storedPosition);
    if (known != mIFrames.end()) return known->second;
    // Not every writer marks all key frames.
    const auto bytes = ReadStartOfPicture(storedPosition, kUsualHeaders);
    return mIFrames[storedPosition] = !Pakrill::IsEntryPoint(bytes, IsHEVC(mCodec));
}

int64_t IndexTable::GetTemporalOffset(int64_t place, const Entry& entry) {
    const bool isLeftOut = entry.temporalOffset() == 0 && mLeavesOutOrder && (IsAVC(mCodec) || IsHEVC(mCodec));
    if (!isLeftOut) return entry.temporalOffset();
    const ScopedLock lock(mMutex, "IndexTable::GetTemporalOffset");
    GroupOrder& group = FindGroup(place);
    const int64_t offset = group.GetTemporalOffset(
        place, [&](int64_t storedPosition, size_t most) { return ReadStartOfPicture(storedPosition, most); });
    if (group.IsBeingRead() && mGroupBeingRead != &group) {
        if (mGroupBeingRead) mGroupBeingRead->StopReading();
        mGroupBeingRead = &group;
    }
    return offset;
}

/// Of a position that the index has.
GroupOrder& IndexTable::FindGroup(int64_t storedPosition) {
    NearbyEntries entries(*this);
    const auto isKeyFrame = [&](int64_t position) {
        return IsKeyFrame(Entry(*entries.Find(position)), position, entries);
    };
    auto group = mGroups.upper_bound(storedPosition);
    const bool isKnown = group != mGroups.begin() && storedPosition < (--group)->second.GetEnd();
    if (!isKnown) {
        int64_t start = storedPosition;
        while (start > 0 && !isKeyFrame(start) && entries.Find(start - 1)) --start;
        group = mGroups.try_emplace(start, start, IsHEVC(mCodec)).first;
    }
    // A file that is still being written may have more of it since.
    GroupOrder& order = group->second;
    while (entries.Find(order.GetEnd()) && (order.GetEnd() == group->first || !isKeyFrame(order.GetEnd())))
        order.Append(*entries.Find(order.GetEnd()));
    return order;
}

std::vector<uint8_t> IndexTable::ReadStartOfPicture(int64_t storedPosition, size_t most) {
    const bool isInClip = IsClipWrapped();
    const auto packet = isInClip ? FindElement(0, IsNoFill) : FindElement(storedPosition, IsPictureElementKey);
    if (!packet) return {};
    if (isInClip) packet->value().skip(NearbyEntries(*this).Find(storedPosition)->streamOffset());
    std::vector<uint8_t> bytes(std::min<uint64_t>(packet->value().remaining(), most));
    bytes.resize(packet->value().read(bytes.data(), bytes.size()));
    return bytes;
}

bool IndexTable::IsClipWrapped() {
    const ScopedLock lock(mMutex, "IndexTable::IsClipWrapped");
    if (!mIsClipWrapped) {
        NearbyEntries entries(*this);
        const Entry* second = entries.Find(1);
        if (!second) return false;
        const auto first = FindElement(0, IsNoFill);
        mIsClipWrapped = first && first->length() > second->streamOffset();
    }
    return *mIsClipWrapped;
}

std::unique_ptr<Packet> IndexTable::FindElement(int64_t storedPosition,
                                                const std::function<bool(const Packet*)>& isWanted) {
    try {
        const auto segment = FindSegment(storedPosition);
        return segment ? ReadElement(*mReader, storedPosition, *segment, isWanted) : nullptr;
    } catch (const MSDK::Pro::Exceptions::IOError&) {
        throw;
    } catch (const MSDK::Pro::Exceptions::BaseException&) {
        return nullptr; // damaged
    }
}

} // namespace Zarquin
