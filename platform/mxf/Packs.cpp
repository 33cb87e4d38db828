/*
 * Decodes partition, primer and random index packs from KLV packets and answers lookups in the
 * latter two. A constructor rewinds the value and reads its fields front to back, so the order of
 * the reads is the layout in the file. The two packs with lists then feed `add`, which fills one
 * map for each direction of lookup, and `find` reads those maps.
 */
#include "mxf/Packs.h"

#include "mxf/Exceptions.h"

#include <algorithm>

namespace MSDK::Pro::Packs {

namespace {

constexpr Types::UniversalLabel kPartitionStructure("06.0e.2b.34.02.05.01.01.0d.01.02.01.01");
// Both positions count from 0 in the 16-byte key. The prefix above has 13 bytes, so byte 13 is the
// first behind it.
constexpr size_t kKindByte = 13;
constexpr size_t kStatusByte = 14;
constexpr uint8_t kPrimerPack = 0x05;
constexpr uint8_t kRandomIndexPack = 0x11;

bool isStructure(const KLV::Key& key, uint8_t first, uint8_t last) {
    return KLV::beginsWith(key, kPartitionStructure) && key[kKindByte] >= first && key[kKindByte] <= last;
}

uint32_t read32(DataIO::BoundedDataSource& source) { return static_cast<uint32_t>(DataIO::readNumber(source, 4)); }
uint64_t read64(DataIO::BoundedDataSource& source) { return DataIO::readNumber(source, 8); }

} // namespace

bool isPartitionPack(const KLV::Key& key) { return isStructure(key, PartitionPack::header, PartitionPack::footer); }
bool isPrimerPack(const KLV::Key& key) { return isStructure(key, kPrimerPack, kPrimerPack); }
bool isRandomIndexPack(const KLV::Key& key) { return isStructure(key, kRandomIndexPack, kRandomIndexPack); }

// The key is not tested here, so callers ask `isPartitionPack` first. Kind and status come from
// the key, the rest from the value.
PartitionPack::PartitionPack(KLV::Packet& packet) : mKind(packet.key()[kKindByte]), mStatus(packet.key()[kStatusByte]) {
    constexpr uint64_t kVersions = 4;
    KLV::Value& value = packet.value();
    value.rewind();
    value.skip(kVersions);
    mKagSize = read32(value);
    mThisPartition = read64(value);
    mPreviousPartition = read64(value);
    mFooterPartition = read64(value);
    mHeaderByteCount = read64(value);
    mIndexByteCount = read64(value);
    mIndexSID = read32(value);
    mBodyOffset = read64(value);
    mBodySID = read32(value);
    mOperationalPattern = Types::UniversalLabel(value);
}

PrimerPack::PrimerPack(KLV::Packet& packet) {
    constexpr uint32_t kEntrySize = 18, kMostTags = 1 << 16;
    KLV::Value& value = packet.value();
    value.rewind();
    // Two-byte tags allow 65,536 different ones, so a larger count in a damaged pack is cut to
    // that.
    const uint32_t count = std::min(read32(value), kMostTags);
    const uint32_t entrySize = read32(value);
    if (count != 0 && entrySize < kEntrySize) throw Exceptions::InvalidLength("the entries of a primer are too short");
    for (uint32_t i = 0; i < count; ++i) {
        const Types::LocalTag tag(value);
        add(tag, Types::UniversalLabel(value));
        // An entry needs 2 bytes of tag and 16 of label; with an entry size of 20 this passes over
        // 2 more.
        value.skip(entrySize - kEntrySize);
    }
}

void PrimerPack::add(Types::LocalTag tag, const Types::UniversalLabel& label) {
    mLabels.emplace(tag, label);
    mTags.emplace(label, tag);
}

std::optional<Types::LocalTag> PrimerPack::find(const Types::UniversalLabel& label) const {
    const auto found = mTags.find(label);
    return found == mTags.end() ? std::nullopt : std::optional(found->second);
}

const Types::UniversalLabel& PrimerPack::find(Types::LocalTag tag) const {
    const auto found = mLabels.find(tag);
    if (found == mLabels.end())
        throw Exceptions::NotFoundInPrimer("the primer has no tag " + Utils::wstringToString(tag.toString()));
    return found->second;
}

RandomIndexPack::RandomIndexPack(KLV::Packet& packet) {
    constexpr uint64_t kEntrySize = 12;
    constexpr uint64_t kPackLength = 4;
    KLV::Value& value = packet.value();
    value.rewind();
    // The last 4 bytes are the pack's length, not an entry: 40 bytes give three entries and leave
    // 4.
    while (value.remaining() >= kEntrySize + kPackLength) {
        // Read into a variable first, because C++ does not fix the order in which arguments are
        // evaluated.
        const uint32_t bodySID = read32(value);
        add(bodySID, read64(value));
    }
}

void RandomIndexPack::add(uint32_t bodySID, uint64_t offset) {
    // A repeated offset enters neither map, which keeps both at the same partitions.
    if (mByOffset.emplace(offset, bodySID).second) mBySID.emplace(bodySID, offset);
}

std::vector<uint64_t> RandomIndexPack::find(uint32_t bodySID) const {
    std::vector<uint64_t> offsets;
    const auto [first, last] = mBySID.equal_range(bodySID);
    for (auto entry = first; entry != last; ++entry) offsets.push_back(entry->second);
    return offsets;
}

} // namespace MSDK::Pro::Packs
