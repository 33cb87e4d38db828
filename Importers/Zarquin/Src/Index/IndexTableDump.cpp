#include "Index/IndexTable.h"

#include "FileModel/CustomReader.h"
#include "Index/IndexSegmentReader.h"
#include "Index/SegmentEntries.h"
#include "zelcore/Debug.h"

#include <cstdarg>
#include <cstdio>

namespace Zarquin {

using namespace MSDK::Pro;

namespace {

[[gnu::format(printf, 1, 2)]] std::string Format(const char* format, ...) {
    char text[256];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    return text;
}

/// By the two prediction flags.
char GetFrameType(uint8_t flags) { return "IbPB"[flags >> 4 & 3]; }

} // namespace

void IndexTable::DumpFullTable(CustomReader& reader) {
    uint64_t entry = 0; // damaged files give any numbers
    const auto dump = [&](uint64_t keyOffset, const Segment& segment) {
        DumpSegment(static_cast<int32_t>(entry), keyOffset, segment);
        const SegmentEntries entries(segment);
        entry += entries.GetEnd() - entries.GetStart();
    };
    for (Partition* partition = reader.headerPartition(); partition; partition = reader.nextPartition(*partition)) {
        IndexSegmentReader segments(reader, *partition, "DumpFullTable");
        while (const auto segment = segments.Next())
            if (IsOfThisBody(*segment)) dump(segments.GetKeyOffset(), *segment);
    }
    const auto table = mSDKIndexTable.Get();
    if (entry == 0 && table)
        for (const Segment* segment : table->segments()) dump(0, *segment);
}

void IndexTable::DumpSegment(int32_t entryNumber, uint64_t keyOffset, const Segment& segment) {
    const auto write = [](const std::string& line) { ZEL_TRACE(kTraceCategory, 1, line); };
    const SegmentEntries entries(segment);
    const auto start = static_cast<int>(entries.GetStart());
    write(
        Format("Index table segment (entry %d) found at 0x%08llx, with start frame %d containing %d = %d entries, and "
               "%d delta entries",
               entryNumber, static_cast<unsigned long long>(keyOffset), start,
               static_cast<int>(entries.GetEnd() - entries.GetStart()), static_cast<int>(segment.indexEntryCount()),
               static_cast<int>(segment.deltaEntryCount())));
    for (uint64_t i = 0; i < segment.deltaEntryCount(); ++i) {
        const auto& delta = segment.deltaEntry(i);
        write(Format("\tPos:Slice %d:%d Offset %d", delta.posTableIndex(), delta.slice(),
                     static_cast<int>(delta.elementDelta())));
    }
    for (uint64_t i = 0; i < segment.indexEntryCount(); ++i) {
        const Entry& entry = segment.indexEntry(i);
        const int frame = start + static_cast<int>(i);
        write(Format("\tStorageFrame: %d PresentationFrame: %d TemporalOffset: %d KeyFrame: %d(sf) Flags: 0x%x "
                     "Offset: 0x%x (%c)",
                     frame, static_cast<int>(GetDisplayPosition(frame)), entry.temporalOffset(),
                     frame + entry.keyFrameOffset(), entry.flags(), static_cast<unsigned>(entry.streamOffset()),
                     GetFrameType(entry.flags())));
        std::string slices, positions;
        for (const uint32_t offset : entry.sliceOffsets()) slices += Format("0x%08x ", offset);
        for (const Types::Rational& position : entry.posTable())
            positions += Format("0x%08x / 0x%08x  ", static_cast<unsigned>(position.numerator()),
                                static_cast<unsigned>(position.denominator()));
        if (!slices.empty()) write("\t\tSliceOffsets: " + slices);
        if (!positions.empty()) write("\t\tPosTable: " + positions);
    }
}

void IndexTable::DumpRandomIndexPack(const Packs::RandomIndexPack& pack) {
    for (const auto& [offset, bodySID] : pack.offsetIndexedMap())
        ZEL_TRACE(kTraceCategory, 1, "Offset: " << offset << " , bodySID: " << bodySID);
}

} // namespace Zarquin
