#include "Index/IndexTable.h"

#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "Index/SegmentEntries.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/Threads.h"

#include <algorithm>
#include <cstdlib>

namespace Zarquin {

using MSDK::Pro::Exceptions::InvalidFormat;
using MSDK::Pro::Exceptions::InvalidIndexSegment;
using MSDK::Pro::KLV::Key;
using MSDK::Pro::KLV::Packet;
using zelcore::debug::ReportFailedCondition;
using zelcore::threads::ScopedLock;

namespace {

/// Keys and lengths that an edit unit has beside its picture.
constexpr uint64_t kOverheadOfEditUnit = 40;
/// Some cameras put their system item into a sector of its own.
constexpr uint32_t kSectorSize = 512;

bool HasSystemItemInSector(const IndexTable::Segment& segment) {
    return segment.deltaEntryCount() > 2 && segment.deltaEntry(1).elementDelta() == kSectorSize;
}

/// Of edit units that all have one size.
uint64_t GetLargestElement(const IndexTable::Segment& segment, uint32_t editUnitByteCount) {
    const uint64_t count = segment.deltaEntryCount();
    uint32_t largest = 0;
    for (uint64_t i = 1; i < count; ++i)
        largest = std::max(largest, segment.deltaEntry(i).elementDelta() - segment.deltaEntry(i - 1).elementDelta());
    const uint32_t last = editUnitByteCount - segment.deltaEntry(count - 1).elementDelta();
    return static_cast<int32_t>(largest) < static_cast<int32_t>(last) ? last : largest;
}

/// From the start of an edit unit to the end of its picture. Damaged files give any number.
uint64_t GetPictureSpan(const IndexTable::Segment& segment, uint64_t i) {
    const auto& entry = segment.indexEntry(i);
    // Nothing lies behind the picture where this is 0.
    if (!entry.sliceOffsets().empty() && entry.sliceOffsets().front() != 0) return entry.sliceOffsets().front();
    if (i + 1 == segment.indexEntryCount()) return 0;
    return segment.indexEntry(i + 1).streamOffset() - entry.streamOffset();
}

} // namespace

int64_t IndexTable::GetMaxEditUnitSize(bool* variable, uint64_t* largest) {
    const auto table = mSDKIndexTable.Get();
    const Segment* const first = table ? table->first() : nullptr;
    const uint32_t byteCount = first && first->editUnitByteCount() ? first->editUnitByteCount()->value() : 0;
    const bool isConstant = byteCount != 0 && first->deltaEntryCount() != 0;

    uint64_t total = 0;
    int64_t largestPicture = 0;
    if (first) {
        const uint64_t overhead = kOverheadOfEditUnit + (HasSystemItemInSector(*first) ? kSectorSize : 0);
        for (const Segment* segment : table->segments())
            for (uint64_t i = 0; i < segment->indexEntryCount(); ++i) {
                const uint64_t size = GetPictureSpan(*segment, i) - overhead;
                largestPicture = std::max(largestPicture, static_cast<int64_t>(size));
                total += size;
            }
    }
    if (variable) *variable = first && !isConstant;
    if (largest) {
        *largest = static_cast<uint64_t>(largestPicture);
        if (largestPicture == 0 && isConstant) *largest = GetLargestElement(*first, byteCount);
    }
    return std::max<int64_t>(static_cast<int64_t>(total), 0); // segments of one entry each tell no sizes
}

int64_t IndexTable::GetStoredDuration() {
    GetDuration();
    return mIndexTableTotalEntryCount;
}

uint64_t IndexTable::GetElementStreamOffset(const Segment& segment, int64_t storedPosition) const {
    SegmentEntries entries(segment);
    const Entry* entry = entries.Find(storedPosition);
    if (!entry) throw InvalidIndexSegment("no entry for edit unit " + std::to_string(storedPosition));
    const bool isComputed = segment.indexEntryCount() == 0;
    const uint64_t uncounted = isComputed && storedPosition > 0 ? std::max<int64_t>(mUncountedBytes, 0) : 0;
    if (segment.deltaEntryCount() == 0) return entry->streamOffset() + uncounted;
    const auto& first = segment.deltaEntry(0);
    const auto slices = entry->sliceOffsets();
    const uint32_t slice = first.slice() != 0 && first.slice() <= slices.size() ? slices[first.slice() - 1] : 0;
    return entry->streamOffset() + uncounted + first.elementDelta() + slice;
}

void IndexTable::FindUncountedBytes(CustomReader& reader) {
    const ScopedLock lock(mMutex, "IndexTable::FindUncountedBytes");
    const auto first = FindSegment(0), second = FindSegment(1);
    if (mUncountedBytes >= 0 || !first || !second) return;
    // None where nothing is written yet, an empty key where no packet begins.
    const auto findKey = [&](const Segment& segment, uint64_t streamOffset) -> std::optional<Key> {
        Partition* partition = LocatePartition(reader, segment, streamOffset);
        if (!partition) return std::nullopt;
        partition->gotoBodyRelativePosition(streamOffset);
        try {
            auto packet = partition->nextBodyKLV();
            while (packet && isFill(packet->key())) packet = partition->nextBodyKLV();
            return packet ? std::optional(packet->key()) : std::nullopt;
        } catch (const InvalidFormat&) {
            return Key();
        }
    };
    const auto opening = findKey(*first, GetElementStreamOffset(*first, 0));
    const uint64_t expected = GetElementStreamOffset(*second, 1);
    const auto found = findKey(*second, expected);
    if (!opening) return;
    if (found != opening && findKey(*second, expected + MSDK::Pro::IndexTables::kParameterSetBytes) == opening)
        mUncountedBytes = MSDK::Pro::IndexTables::kParameterSetBytes;
    else if (found)
        mUncountedBytes = 0;
}

std::unique_ptr<Packet> IndexTable::GetVideoPacket(const std::shared_ptr<CustomReader>& reader, int64_t storedPosition,
                                                   uint8_t& flags, uint32_t& keyFrameDistance) {
    ZEL_PROFILE("Zarquin::IndexTable::GetVideoPacket", kProfilingVolume);
    const auto segment = FindSegment(storedPosition);
    if (!segment) return nullptr;
    SegmentEntries entries(*segment);
    const Entry* entry = entries.Find(storedPosition);
    if (!entry) return nullptr;
    flags = entry->flags();
    keyFrameDistance = std::abs(entry->keyFrameOffset());
    return ReadElement(*reader, storedPosition, *segment, IsPictureElementKey);
}

std::unique_ptr<Packet> IndexTable::GetAudioPacket(const std::shared_ptr<CustomReader>& reader, int64_t storedPosition,
                                                   uint32_t soundElement) {
    ZEL_PROFILE("Zarquin::IndexTable::GetAudioPacket", kProfilingVolume);
    const auto segment = FindSegment(storedPosition);
    if (!segment || soundElement > UINT8_MAX) return nullptr;
    return ReadElement(*reader, storedPosition, *segment, [&](const Packet* packet) {
        return IsGCSoundElement(packet, static_cast<uint8_t>(soundElement));
    });
}

std::unique_ptr<Packet> IndexTable::ReadElement(CustomReader& reader, int64_t storedPosition, const Segment& segment,
                                                const std::function<bool(const Packet*)>& isWanted) {
    SegmentEntries entries(segment);
    if (!entries.Find(storedPosition)) return nullptr;
    if (segment.indexEntryCount() == 0 && mUncountedBytes < 0) FindUncountedBytes(reader);
    const uint64_t offset = GetElementStreamOffset(segment, storedPosition);
    uint64_t start = offset;
    Partition* partition = LocatePartition(reader, segment, start);
    if (!partition) {
        ReportFailedCondition("IndexTable", __LINE__, "Zarquin::IndexTable::ReadElement", "found",
                              "no partition holds edit unit " + std::to_string(storedPosition));
        return nullptr;
    }

    // Where an edit unit lacks the element, the next one's would be another picture or other sound.
    const uint64_t end = entries.Find(storedPosition + 1) ? GetElementStreamOffset(segment, storedPosition + 1) : 0;
    const uint64_t size = end > offset ? end - offset : UINT64_MAX;

    partition->gotoBodyRelativePosition(start);
    auto packet = partition->nextBodyKLV();
    const uint64_t first = packet ? packet->keyAbsoluteOffset() : 0;
    while (packet && packet->keyAbsoluteOffset() - first < size) {
        if (isWanted(packet.get())) return packet;
        packet = partition->nextBodyKLV();
    }
    return nullptr;
}

} // namespace Zarquin
