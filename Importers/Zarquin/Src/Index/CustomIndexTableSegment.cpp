/*
 * Parses the packet of an index table segment into the properties and entry arrays of the
 * library's segment class. The constructor reads item after item, looks up each local tag in
 * kItems, checks the item's length against the row and lets the row's function read the value;
 * unknown tags are skipped. Scalars go through Store into a setter, arrays through ReadEntries.
 * The slice and position counts must come before the index entries in the packet, because they
 * determine how long an entry is.
 */
#include "Index/CustomIndexTableSegment.h"

#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>

namespace Zarquin {

using namespace MSDK::Pro;
using Exceptions::InvalidIndexSegment;
using IndexTables::IndexTableSegment;
using KLV::Value;

namespace {

constexpr const char* kCategory = "Zarquin.CustomIndexTableSegment";

constexpr uint64_t kItemHeaderSize = 4;
constexpr uint32_t kDeltaEntrySize = 6;
constexpr uint32_t kIndexEntrySize = 11;

/// Long clips have thousands of segments, and the system takes a microsecond to draw a random number.
Types::UUID MakeInstanceUID() {
    // Drawn once per run; the last four bytes are then replaced by a counter, so the UIDs differ
    // until it wraps after 4,294,967,296 segments. As the counter is atomic, threads that parse at
    // the same time get different numbers.
    static const Types::UUID first = Types::UUID::generate();
    static std::atomic<uint32_t> count = 0;
    const uint32_t number = count++;
    auto bytes = first.bytes();
    std::memcpy(bytes.data() + bytes.size() - sizeof(number), &number, sizeof(number));
    return Types::UUID(bytes);
}

uint32_t ReadUInt32(Value& value) { return static_cast<uint32_t>(DataIO::readNumber(value, 4)); }

std::string ToHex(uint32_t number) {
    std::ostringstream text;
    text << std::hex << number;
    return text.str();
}

// The overloads below are preferred for UInt8 and Rational. A UInt8 is shown in hex, so a slice
// count of 16 reads 10 in the trace.
template <class T>
std::string ToText(const T& number) {
    return std::to_string(number.value());
}
std::string ToText(const Types::UInt8& number) { return ToHex(number.value()); }
std::string ToText(const Types::Rational& rate) {
    return std::to_string(rate.numerator()) + " / " + std::to_string(rate.denominator());
}

// T follows from the setter that is passed, so the table need not name the item's type. The setter
// gets the address of a local and must not keep it.
template <class T>
void Store(IndexTableSegment& segment, Value& value, void (IndexTableSegment::*set)(const T*), const char* label) {
    const T item(value);
    (segment.*set)(&item);
    ZEL_TRACE(kCategory, 6, label << ToText(item));
}

/** Reads an array. Its entries are as long as it says, but not shorter than `entrySize`, and it ends behind the last
 * one, whatever its item's length is: that of long arrays has overflowed. */
template <class Take>
void ReadEntries(Value& value, const char* label, uint32_t entrySize, Take take) {
    // The count stands before the entry length in the data, and the two initializers run in that
    // order. A stated length of 11 where entrySize is 19 becomes 19; one of 24 stays 24.
    const uint32_t count = ReadUInt32(value), distance = std::max(ReadUInt32(value), entrySize);
    ZEL_TRACE(kCategory, 6, label << count);
    IndexTables::readEntries(value, count, distance, entrySize,
                             [&, i = uint64_t{0}](DataIO::BoundedDataSource& entry) mutable { take(i++, entry); });
}

} // namespace

struct CustomIndexTableSegment::Item {
    uint16_t tag;
    uint16_t size;         ///< 0: any
    const char* wrongSize; ///< what is said of another size
    const char* name;      ///< in the trace of a failure
    void (*read)(CustomIndexTableSegment& segment, Value& value);
};

const CustomIndexTableSegment::Item CustomIndexTableSegment::kItems[] = {
    {0x3C0A, 16, "invalid instance UID", "instanceUID",
     [](auto&, Value& value) {
         // Read and traced but not stored: the segment keeps the UID from MakeInstanceUID.
         // IndexTable notes the partition of a segment under its UID, where UIDs that a file
         // repeats would collide.
         const Types::UUID uid(value);
         ZEL_TRACE(kCategory, 6, "Instance UID: " << Utils::wstringToString(uid.toString()));
     }},
    {0x3F0B, 8, "invalid index edit rate", "indexEditRate",
     [](auto& segment, Value& value) {
         Store(segment, value, &IndexTableSegment::indexEditRate, "Index Edit Rate: ");
     }},
    {0x3F0C, 8, "invalid start position", "indexStartPosition",
     [](auto& segment, Value& value) {
         Store(segment, value, &IndexTableSegment::indexStartPosition, "Index Start Position: ");
     }},
    {0x3F0D, 8, "invalid index duration", "indexDuration",
     [](auto& segment, Value& value) { Store(segment, value, &IndexTableSegment::indexDuration, "Index Duration: "); }},
    {0x3F05, 4, "invalid edit unit byte count", "edit unit byte count",
     [](auto& segment, Value& value) {
         Store(segment, value, &IndexTableSegment::editUnitByteCount, "Edit Unit Byte Count: ");
     }},
    {0x3F06, 4, "invalid index SID", "indexSID",
     [](auto& segment, Value& value) { Store(segment, value, &IndexTableSegment::indexSID, "Index SID: "); }},
    {0x3F07, 4, "invalid body SID", "bodySID",
     [](auto& segment, Value& value) { Store(segment, value, &IndexTableSegment::bodySID, "Body SID: "); }},
    {0x3F08, 1, "invalid slice count", "sliceCount",
     [](auto& segment, Value& value) { Store(segment, value, &IndexTableSegment::sliceCount, "Slice Count: "); }},
    {0x3F0E, 1, "invalid posTableCount", "posTableCount",
     [](auto& segment, Value& value) {
         Store(segment, value, &IndexTableSegment::posTableCount, "pos table count: ");
     }},
    {0x3F09, 0, "", "DeltaEntryArray", [](auto& segment, Value& value) { segment.ReadDeltaEntries(value); }},
    {0x3F0A, 0, "", "IndexEntryArray", [](auto& segment, Value& value) { segment.ReadIndexEntries(value); }},
};

CustomIndexTableSegment::CustomIndexTableSegment(KLV::Packet& packet)
    : IndexTableSegment(uint8_t{4}, MakeInstanceUID()) {
    Value& value = packet.value();
    while (const uint64_t remaining = value.remaining()) {
        // The loop ends when the value is used up exactly; 1 to 3 bytes left over can't hold an
        // item's header.
        if (remaining < kItemHeaderSize)
            throw InvalidIndexSegment("error while parsing local tag in index table segment, bytes remaining: " +
                                      std::to_string(remaining));
        const auto [tag, length] = KLV::readItemHeader(value);
        const auto item = std::ranges::find(kItems, tag, &Item::tag);
        if (item == std::end(kItems)) {
            ZEL_TRACE(kCategory, 6, "unknown local tag: " << ToHex(tag) << ", data size: " << length);
            value.skip(length);
            continue;
        }
        // Checked before the value is read, so that a reader does not run into the next item. The
        // two arrays have size 0 in the table and go by their own counts.
        if (item->size != 0 && length != item->size) throw InvalidIndexSegment(item->wrongSize);
        try {
            item->read(*this, value);
        } catch (const Exceptions::BaseException& exception) {
            ZEL_TRACE(kCategory, 5,
                      "CustomIndexTableSegment caught the following exception while parsing " << item->name << ": "
                                                                                              << exception.what());
            throw InvalidIndexSegment(exception.what());
        }
    }
}

void CustomIndexTableSegment::ReadDeltaEntries(Value& value) {
    ReadEntries(value, "Delta Entry Array, delta entry count: ", kDeltaEntrySize,
                [this](uint64_t i, auto& entry) { addDeltaEntry(i, IndexTables::DeltaEntry(entry)); });
}

void CustomIndexTableSegment::ReadIndexEntries(Value& value) {
    const uint32_t slices = sliceCount() ? sliceCount()->value() : 0;
    const uint32_t positions = posTableCount() ? posTableCount()->value() : 0;
    // With 2 slices and no positions this is 11 + 2 * 4 = 19 bytes. A count that has not been read
    // yet is taken as 0.
    const uint32_t entrySize = kIndexEntrySize + slices * 4 + positions * static_cast<uint32_t>(Types::Rational::kSize);
    constexpr uint64_t kMostReserved = 1 << 20; // the segment may be shorter than it says
    // An estimate from the bytes that remain, which include the array's own header and the items
    // behind it: 1900 bytes at 19 each reserve room for 100 entries. The cap is 1,048,576.
    reserveIndexEntries(std::min(value.remaining() / entrySize, kMostReserved));
    ReadEntries(value, "Index Entry Array, index entry count: ", entrySize,
                [&](uint64_t i, auto& entry) { addIndexEntry(i, IndexTables::IndexEntry(entry, slices, positions)); });
}

} // namespace Zarquin
