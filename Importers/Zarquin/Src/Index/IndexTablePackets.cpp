#include "Index/IndexTable.h"

#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "Index/SegmentEntries.h"
#include "mxf/Exceptions.h"
#include "zelcore/Profiler.h"

#include <algorithm>
#include <cstdlib>

namespace Zarquin {

using MSDK::Pro::Exceptions::InvalidIndexSegment;
using MSDK::Pro::KLV::Packet;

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
    if (!entry.sliceOffsets().empty()) return entry.sliceOffsets().front();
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
    return static_cast<int64_t>(total);
}

int64_t IndexTable::GetStoredDuration() {
    GetDuration();
    return mIndexTableTotalEntryCount;
}

uint64_t IndexTable::GetElementStreamOffset(const Segment& segment, int64_t storedPosition) {
    SegmentEntries entries(segment);
    const Entry* entry = entries.Find(storedPosition);
    if (!entry) throw InvalidIndexSegment("no entry for edit unit " + std::to_string(storedPosition));
    if (segment.deltaEntryCount() == 0) return entry->streamOffset();
    const auto& first = segment.deltaEntry(0);
    const auto slices = entry->sliceOffsets();
    const uint32_t slice = first.slice() != 0 && first.slice() <= slices.size() ? slices[first.slice() - 1] : 0;
    return entry->streamOffset() + first.elementDelta() + slice;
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
    uint64_t start = 0;
    Partition* partition = LocatePartition(reader, storedPosition, segment, start);
    if (!partition) return nullptr;

    // Where an edit unit lacks the element, the next one's would be another picture or other sound.
    const uint64_t offset = GetElementStreamOffset(segment, storedPosition);
    const Entry* next = entries.Find(storedPosition + 1);
    const uint64_t size = next && next->streamOffset() > offset ? next->streamOffset() - offset : UINT64_MAX;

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
