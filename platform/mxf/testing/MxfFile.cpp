/*
 * Builds the bytes of MXF files for tests, from big-endian numbers and KLV packets up to metadata
 * sets, index segments and whole partitions. A set looks its properties up in the dictionary to
 * learn their label, tag and width, and `Metadata::Serialize` joins the sets into one run of
 * packets with a primer pack drawn from the same items. `MxfFile` tracks the write position, the
 * partitions and a stream offset for each body, so a partition must be started before anything
 * goes into it. Partition packs are written early and overwritten in place as counts and offsets
 * become known, hence their size must not change.
 */
#include "mxf/testing/MxfFile.h"

#include <algorithm>
#include <stdexcept>

#include "mxf/DataSources.h"
#include "mxf/StructuralMetadata.h"

namespace mxf_testing {

using MSDK::Pro::DataIO::Memory::MemoryDataSink;
namespace DataIO = MSDK::Pro::DataIO;
namespace MetaMetadata = MSDK::Pro::MetaMetadata;
namespace ULs = MSDK::Pro::Metadata::Structural::StructuralMetadataULs;

namespace {

constexpr KLV::Key kFillKey{"06.0e.2b.34.01.01.01.02.03.01.02.10.01.00.00.00"};
constexpr KLV::Key kPrimerPackKey{"06.0e.2b.34.02.05.01.01.0d.01.02.01.01.05.01.00"};
constexpr KLV::Key kIndexSegmentKey{"06.0e.2b.34.02.53.01.01.0d.01.02.01.01.10.01.00"};
constexpr KLV::Key kRandomIndexPackKey{"06.0e.2b.34.02.05.01.01.0d.01.02.01.01.11.01.00"};
// A 16-byte key and the 4-byte length field that `Packet` writes by default, with an empty value.
// `Finish` counts the head of the random index pack with it too.
constexpr uint64_t kSmallestFill = 20;
constexpr uint8_t kClosedAndComplete = 4;

/// Count, size of one, the values.
template <class Items, class Serialize>
Bytes Collection(const Items& items, uint32_t itemSize, Serialize serialize) {
    // `itemSize` is written as given and not compared with what `serialize` returns, so the caller
    // must keep the two equal. Two labels give 00000002, 00000010 and 32 bytes; no items give just
    // these eight bytes.
    Bytes bytes = Number(items.size(), 4) + Number(itemSize, 4);
    for (const auto& item : items) {
        const Bytes value = serialize(item);
        bytes.insert(bytes.end(), value.begin(), value.end());
    }
    return bytes;
}

/// The table's "StoredWidth" is called "Stored Width" in the dictionary.
bool SameName(std::u16string_view dictionaryName, const std::string& name) {
    // Spaces go from the dictionary's name alone, so `name` must come without them. Case matters.
    std::u16string plain(dictionaryName);
    std::erase(plain, u' ');
    return std::ranges::equal(plain, name);
}

// Width in bytes for `Set::Put` with a number. A type outside the table throws, so a property that
// holds text or a reference cannot take a number.
int NumberSize(int type) {
    struct NumberType {
        int type, size;
    };
    static constexpr NumberType kTypes[] = {
        {Types::UInt8::kType, 1},  {Types::UInt16::kType, 2},         {Types::UInt32::kType, 4},
        {Types::UInt64::kType, 8}, {Types::Int8::kType, 1},           {Types::Int16::kType, 2},
        {Types::Int32::kType, 4},  {Types::Int64::kType, 8},          {Types::Position::kType, 8},
        {Types::Length::kType, 8}, {Types::Boolean::kType, 1},        {Types::Orientation::kType, 1},
        {Types::UTF16::kType, 2},  {Types::SignalStandard::kType, 1}, {Types::CodedContentType::kType, 1},
    };
    const auto found = std::ranges::find(kTypes, type, &NumberType::type);
    if (found == std::end(kTypes)) throw std::invalid_argument("not a number");
    return found->size;
}

} // namespace

// Bytes

Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Fills from the last byte backwards and drops what does not fit: 0x1234 in two bytes is 12 34,
// 300 in one byte is 2c. A negative number that was cast keeps its two's complement, so -1 in
// eight bytes is eight times ff.
Bytes Number(uint64_t value, int size) {
    Bytes bytes(size);
    for (int i = size; i-- > 0; value >>= 8) bytes[i] = static_cast<uint8_t>(value);
    return bytes;
}

Bytes ToBytes(const Types::BaseType& value) {
    MemoryDataSink sink(value.serializedSize());
    value.serialize(sink);
    return Bytes(sink.bytes(), sink.bytes() + sink.length());
}

Bytes Packet(const KLV::Key& key, const Bytes& value, int lengthFieldSize) {
    // A one-byte field holds 7 bits; a longer one spends its first byte on its own size, so 4
    // bytes hold lengths up to 16,777,215. Nine bytes hold any length and must skip the test, as a
    // shift by 64 bits is undefined.
    if (lengthFieldSize < 9 && value.size() >> (lengthFieldSize == 1 ? 7 : 8 * (lengthFieldSize - 1)))
        throw std::invalid_argument("the length does not fit its field");
    MemoryDataSink header(KLV::Key::kSize + lengthFieldSize);
    KLV::writeHeader(header, {key, static_cast<uint8_t>(lengthFieldSize), value.size()});
    return Bytes(header.bytes(), header.bytes() + header.length()) + value;
}

// The subtraction is unsigned, so `size` must be 20 or more. `Append` can rely on `SizeInFile` for
// that, which leaves either no gap or one of at least 20 bytes.
Bytes Fill(uint64_t size) { return Packet(kFillKey, Bytes(size - kSmallestFill)); }

Bytes Item(uint16_t tag, const Bytes& value) { return Number(tag, 2) + Number(value.size(), 2) + value; }

// Metadata

const std::shared_ptr<MetaMetadata::Dictionary>& Definitions() {
    // A static local is initialized once, even with several threads; if loading throws, the next
    // call tries again. The empty u"" turns the literal behind it into UTF-16 as well.
    static const auto definitions = [] {
        auto dictionary = std::make_shared<MetaMetadata::Dictionary>();
        MetaMetadata::Loading::BinaryLoader().load(u"" MXF_DICTIONARY, *dictionary);
        return dictionary;
    }();
    return definitions;
}

namespace {

std::shared_ptr<const MetaMetadata::MetaMetadataSet> DefinitionOf(const std::string& name) {
    if (auto definition = Definitions()->findSet(std::u16string(name.begin(), name.end()))) return definition;
    throw std::invalid_argument("no set " + name);
}

} // namespace

// The InstanceUID is stored by label, not looked up by name, so it also works with a null
// definition. As the first item it heads the serialized set, and `UID()` returns the same value
// for references.
Set::Set(const KLV::Key& key, std::shared_ptr<const MetaMetadata::MetaMetadataSet> definition)
    : mKey(key), mDefinition(std::move(definition)), mUID(Types::UUID::generate()) {
    Store({ULs::instanceUID, 0x3c0a, ToBytes(mUID)});
}

const MetaMetadata::MetaAttribute* Set::Find(const std::string& property) const {
    if (mDefinition)
        for (const auto& attribute : mDefinition->metaAttributes())
            if (SameName(attribute->element().property("name"), property)) return attribute.get();
    return nullptr;
}

const MetaMetadata::MetaAttribute& Set::Get(const std::string& property) const {
    if (const MetaMetadata::MetaAttribute* attribute = Find(property)) return *attribute;
    throw std::invalid_argument("the set has no property " + property);
}

// An item that is there already is replaced where it stands, which keeps the order of the items
// and lets metadata be rewritten at the same size. Labelled items match by label and the others by
// tag, but never one with the other: `PutItem(0x3c0a, ...)` adds an item beside the InstanceUID.
Set& Set::Store(StoredItem item) {
    const auto same = std::ranges::find_if(mItems, [&](const StoredItem& other) {
        return other.label.size() == item.label.size() &&
               (item.label.size() ? other.label == item.label : other.tag == item.tag);
    });
    if (same == mItems.end())
        mItems.push_back(std::move(item));
    else
        *same = std::move(item);
    return *this;
}

// A property without a local tag in the dictionary is stored with 0, for which
// `Metadata::Serialize` later picks a dynamic tag.
Set& Set::PutBytes(const std::string& property, const Bytes& value) {
    const MetaMetadata::MetaAttribute& attribute = Get(property);
    return Store(
        {attribute.element().label(), attribute.localTag() ? attribute.localTag()->value() : uint16_t{0}, value});
}

Set& Set::Put(const std::string& property, int64_t number) {
    return PutBytes(property, Number(static_cast<uint64_t>(number), NumberSize(Get(property).element().dataType())));
}

// ISO 7-bit strings keep the low byte of each character; other types get UTF-16. The type is not
// checked further, so a property that is no string takes the text as well.
Set& Set::Put(const std::string& property, std::u16string_view text) {
    if (Get(property).element().dataType() != Types::ISO7String::kType) return Put(property, Types::UTF16String(text));
    return PutBytes(property, Bytes(text.begin(), text.end()));
}

Set& Set::Put(const std::string& property, const Types::BaseType& value) { return PutBytes(property, ToBytes(value)); }

Set& Set::Put(const std::string& property, const std::vector<UniversalLabel>& labels) {
    return PutBytes(property, Collection(labels, 16, [](const UniversalLabel& label) { return ToBytes(label); }));
}

// Stores just the InstanceUID. Nothing checks that the referenced set is part of the same
// metadata.
Set& Set::Put(const std::string& property, const Set& reference) { return Put(property, reference.UID()); }

Set& Set::Put(const std::string& property, const std::vector<const Set*>& references) {
    return PutBytes(property, Collection(references, 16, [](const Set* set) { return ToBytes(set->UID()); }));
}

Set& Set::Append(const std::string& property, const Set& reference) {
    constexpr size_t kCountSize = 4;
    const UniversalLabel& label = Get(property).element().label();
    const auto item = std::ranges::find(mItems, label, &StoredItem::label);
    if (item == mItems.end()) return Put(property, {&reference});
    // The value must be a list as `Put` writes it: count, item size, then UUIDs. With two
    // references it has 40 bytes, (40 - 8) / 16 = 2, so the count becomes 3, the item size is kept
    // and the new UUID goes to the end.
    const Bytes& list = item->value;
    const size_t count = (list.size() - 2 * kCountSize) / Types::UUID::kSize;
    return PutBytes(property, Number(count + 1, kCountSize) + Bytes(list.begin() + kCountSize, list.end()) +
                                  ToBytes(reference.UID()));
}

Set& Set::Remove(const std::string& property) {
    const UniversalLabel& label = Get(property).element().label();
    std::erase_if(mItems, [&](const StoredItem& item) { return item.label == label; });
    return *this;
}

Set& Set::PutItem(const UniversalLabel& label, const Bytes& value) { return Store({label, 0, value}); }
Set& Set::PutItem(uint16_t tag, const Bytes& value) { return Store({{}, tag, value}); }

Set& Metadata::Add(const std::string& name) { return Add(DefinitionOf(name)->key(), name); }

// Without `properties` a key that the dictionary lacks gives a null definition, and the set then
// takes items through `PutItem` only. An unknown name in `properties` throws.
Set& Metadata::Add(const KLV::Key& key, const std::string& properties) {
    const auto definition = properties.empty() ? Definitions()->findSet(key) : DefinitionOf(properties);
    mParts.push_back({std::make_unique<Set>(key, definition), {}});
    return *mParts.back().set;
}

// A part with neither set nor packets stands for the primer pack, so `AddPackets` needs at least
// one byte to mean something else.
void Metadata::AddPrimer() { mParts.push_back({}); }
void Metadata::AddPackets(const Bytes& packets) { mParts.push_back({nullptr, packets}); }

// Sets are told apart by key and counted from 0 in the order of the calls. `number` goes down only
// at a matching key, since the tests before it cut the condition short: 1 finds the second such
// set.
Set& Metadata::Get(const std::string& name, uint32_t number) {
    const KLV::Key key = DefinitionOf(name)->key();
    for (const Part& part : mParts)
        if (part.set && part.set->Key() == key && number-- == 0) return *part.set;
    throw std::invalid_argument("the metadata have no set " + name);
}

// Compares addresses, so `set` must be the very object that `Add` returned. It is destroyed here,
// and references to its UID in other sets stay as they are.
void Metadata::Remove(const Set& set) {
    std::erase_if(mParts, [&](const Part& part) { return part.set.get() == &set; });
}

void Metadata::PutEverywhere(const std::string& property, int64_t number) {
    for (const Part& part : mParts) {
        if (!part.set || !part.set->Knows(property)) continue;
        const UniversalLabel& label = part.set->Get(property).element().label();
        // `Put` would add the property to sets that left it out, and the metadata would grow
        // beyond the size that `RewriteMetadata` accepts.
        if (std::ranges::find(part.set->mItems, label, &Set::StoredItem::label) != part.set->mItems.end())
            part.set->Put(property, number);
    }
}

Bytes Metadata::Serialize() const {
    // One tag for each label over all sets, as they share the primer pack. The first item with a
    // label decides: its own tag if it has one, else the next from 0x8000 upwards. Items without a
    // label stay out.
    std::map<UniversalLabel, uint16_t> tags;
    uint16_t dynamicTag = 0x8000;
    for (const Part& part : mParts)
        if (part.set)
            for (const Set::StoredItem& item : part.set->mItems)
                if (item.label.size() && !tags.contains(item.label))
                    tags[item.label] = item.tag ? item.tag : dynamicTag++;
    // An entry is a two-byte tag and a 16-byte label. The map sorts the entries by label, whatever
    // order the sets use them in.
    const Bytes primer =
        Packet(kPrimerPackKey,
               Collection(tags, 18, [](const auto& entry) { return Number(entry.second, 2) + ToBytes(entry.first); }));

    const auto isPrimer = [](const Part& part) { return !part.set && part.packets.empty(); };
    Bytes all = std::ranges::any_of(mParts, isPrimer) ? Bytes() : primer;
    for (const Part& part : mParts) {
        if (!part.set) {
            all = all + (isPrimer(part) ? primer : part.packets);
            continue;
        }
        Bytes items;
        for (const Set::StoredItem& item : part.set->mItems) {
            const uint16_t tag = item.label.size() ? tags[item.label] : item.tag;
            // A length that tells its own size has its long form here.
            const bool isBer = part.set->Key().lengthFieldLength() == 0;
            // 0x83 announces three bytes of length, so a value of 16 bytes gets 83 00 00 10.
            items = items + (isBer ? Number(tag, 2) + Number(0x83, 1) + Number(item.value.size(), 3) + item.value
                                   : Item(tag, item.value));
        }
        all = all + Packet(part.set->Key(), items);
    }
    return all;
}

// Index tables

Bytes IndexSegment::Serialize() const {
    // The segment states these counts once, and the size of an entry follows from them: two slices
    // and no positions make 11 + 8 = 19 bytes. The other entries must therefore have as many of
    // each as the first.
    const size_t slices = entries.empty() ? 0 : entries.front().sliceOffsets.size();
    const size_t positions = entries.empty() ? 0 : entries.front().positions.size();
    Bytes value = Item(0x3c0a, ToBytes(Types::UUID::generate())) + Item(0x3f0b, ToBytes(editRate)) +
                  Item(0x3f0c, Number(start, 8)) + Item(0x3f0d, Number(duration, 8)) +
                  Item(0x3f05, Number(editUnitByteCount, 4)) + Item(0x3f06, Number(indexSID, 4)) +
                  Item(0x3f07, Number(bodySID, 4)) + Item(0x3f08, Number(slices, 1)) +
                  Item(0x3f0e, Number(positions, 1)) + items;
    if (!deltas.empty())
        value = value + Item(0x3f09, Collection(deltas, 6, [](const DeltaEntry& delta) {
                                 return Number(delta.posTableIndex, 1) + Number(delta.slice, 1) +
                                        Number(delta.elementDelta, 4);
                             }));
    // `Item` has a 16-bit length, so entries of 11 bytes fit up to 5,957: 8 + 5,957 * 11 = 65,535.
    if (!entries.empty())
        value = value + Item(0x3f0a, Collection(entries, 11 + 4 * slices + 8 * positions, [](const IndexEntry& entry) {
                                 Bytes bytes = Number(entry.temporalOffset, 1) + Number(entry.keyFrameOffset, 1) +
                                               Number(entry.flags, 1) + Number(entry.streamOffset, 8);
                                 for (const uint32_t offset : entry.sliceOffsets) bytes = bytes + Number(offset, 4);
                                 for (const Types::Rational& position : entry.positions)
                                     bytes = bytes + ToBytes(position);
                                 return bytes;
                             }));
    return Packet(kIndexSegmentKey, value, value.size() < 1 << 24 ? 4 : 9);
}

// Files

MxfFile::MxfFile(const std::filesystem::path& path, FileOptions options) : mOptions(std::move(options)) {
    if (mOptions.operationalPattern.size() == 0) mOptions.operationalPattern = kOP1a;
    // Must come before `open`, so that a file that cannot be opened throws as well.
    mFile.exceptions(std::ios::failbit | std::ios::badbit);
    mFile.open(path, std::ios::binary | std::ios::in | std::ios::out | std::ios::trunc);
    Overwrite(0, mOptions.runIn);
    mPosition = mOptions.runIn.size();
}

void MxfFile::StartPartition(const PartitionOptions& options) {
    // `previous` and `bodyOffset` are known now: the partition before, and how much of this body
    // was written in earlier partitions. Offsets leave out the run-in, which `mPosition` counts.
    Partition partition{.options = options,
                        .offset = mPosition - mOptions.runIn.size(),
                        .previous = mPartitions.empty() ? 0 : mPartitions.back().offset,
                        .bodyOffset = options.bodySID ? mStreamOffsets[options.bodySID] : 0};
    if (options.status) partition.status = *options.status;
    if (options.kind == PartitionKind::footer) partition.footer = partition.offset;
    mPartitions.push_back(partition);
    Append(MakePack(partition));
}

Bytes MxfFile::MakePack(const Partition& partition) const {
    // A generic stream partition has the body's kind byte and 0x11 where others have their status,
    // so its status does not show in the key.
    const bool isStream = partition.options.kind == PartitionKind::genericStream;
    const auto kind = static_cast<uint8_t>(isStream ? PartitionKind::body : partition.options.kind);
    const auto status = static_cast<uint8_t>(isStream ? PartitionKind::genericStream : PartitionKind{partition.status});
    const uint8_t key[] = {0x06, 0x0e, 0x2b, 0x34, 0x02, 0x05, 0x01,   0x01,
                           0x0d, 0x01, 0x02, 0x01, 0x01, kind, status, 0x00};
    // Only the number of essence containers changes the size: with key and length it is 108 bytes
    // and 16 for each label. `UpdatePack` relies on this to overwrite a pack in place.
    return Packet(KLV::Key(key), Number(1, 2) + Number(3, 2) + Number(mOptions.kagSize, 4) +
                                     Number(partition.offset, 8) + Number(partition.previous, 8) +
                                     Number(partition.footer, 8) + Number(partition.headerByteCount, 8) +
                                     Number(partition.indexByteCount, 8) + Number(partition.options.indexSID, 4) +
                                     Number(partition.bodyOffset, 8) + Number(partition.options.bodySID, 4) +
                                     ToBytes(mOptions.operationalPattern) +
                                     Collection(mOptions.essenceContainers, 16,
                                                [](const UniversalLabel& label) { return ToBytes(label); }));
}

uint64_t MxfFile::SizeInFile(uint64_t packetSize) const {
    // `kagSize` must not be 0. With 512, a packet of 100 bytes gets 412 of fill. One of 500 leaves
    // a gap of 12, too small for a fill packet, so the fill is 524 and both take 1,024.
    const uint64_t beyond = packetSize % mOptions.kagSize;
    uint64_t fill = beyond ? mOptions.kagSize - beyond : 0;
    while (fill && fill < kSmallestFill) fill += mOptions.kagSize;
    return packetSize + fill;
}

uint64_t MxfFile::Append(const Bytes& packets) {
    const uint64_t size = SizeInFile(packets.size());
    Overwrite(mPosition, size == packets.size() ? packets : packets + Fill(size - packets.size()));
    mPosition += size;
    return size;
}

// `fileOffset` counts the run-in. Each write seeks first, so rewriting an earlier place does not
// disturb the next `Append`, and the flush lets a reader see the bytes at once.
void MxfFile::Overwrite(uint64_t fileOffset, const Bytes& bytes) {
    mFile.seekp(static_cast<std::streamoff>(fileOffset));
    mFile.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    mFile.flush();
}

void MxfFile::UpdatePack(const Partition& partition) {
    Overwrite(partition.offset + mOptions.runIn.size(), MakePack(partition));
}

void MxfFile::WriteMetadata(const Metadata& metadata) {
    const Bytes packets = metadata.Serialize();
    // 0 means that no metadata were written yet; a partition pack lies before them, so the real
    // offset is never 0. The place is noted before `Append` moves on, and later copies do not
    // replace it.
    if (!mMetadataOffset) {
        mMetadataOffset = mPosition;
        mMetadataSize = packets.size();
    }
    mPartitions.back().headerByteCount += Append(packets);
    UpdatePack(mPartitions.back());
}

void MxfFile::RewriteMetadata(const Metadata& metadata) {
    const Bytes packets = metadata.Serialize();
    // Longer metadata would run into what follows, shorter ones would leave old bytes behind.
    if (packets.size() != mMetadataSize) throw std::invalid_argument("the metadata have another size now");
    Overwrite(mMetadataOffset, packets);
}

void MxfFile::WriteIndex(const IndexSegment& segment) {
    mPartitions.back().indexByteCount += Append(segment.Serialize());
    UpdatePack(mPartitions.back());
}

// The fill counts too, since stream offsets run over all that lies in the body.
void MxfFile::Write(const Bytes& packets) { mStreamOffsets[mPartitions.back().options.bodySID] += Append(packets); }

uint64_t MxfFile::StreamOffset() const {
    const auto found = mStreamOffsets.find(mPartitions.back().options.bodySID);
    return found == mStreamOffsets.end() ? 0 : found->second;
}

void MxfFile::Finish(bool randomIndexPack) {
    const bool hasFooter = mPartitions.back().options.kind == PartitionKind::footer;
    for (Partition& partition : mPartitions) {
        // Only a footer that comes last counts, and its offset was not known when the earlier
        // packs were written.
        if (hasFooter) partition.footer = mPartitions.back().offset;
        if (!partition.options.status) partition.status = kClosedAndComplete;
        UpdatePack(partition);
    }
    if (randomIndexPack) {
        Bytes entries;
        for (const Partition& partition : mPartitions)
            entries = entries + Number(partition.options.bodySID, 4) + Number(partition.offset, 8);
        // The pack ends with its own size, so that a reader can find its start from the end of the
        // file: three partitions give 20 + 3 * 12 + 4 = 60. It is written without `Append`, as
        // fill behind it would take that last place.
        const uint64_t size = kSmallestFill + entries.size() + 4;
        Overwrite(mPosition, Packet(kRandomIndexPackKey, entries + Number(size, 4)));
        mPosition += size;
    }
}

} // namespace mxf_testing
