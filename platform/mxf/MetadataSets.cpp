/*
 * Reads the local sets of a partition's header metadata into elements looked up by label, and
 * writes them back behind a primer pack. Loading needs the partition's dictionary and primer: the
 * tag of an item leads to a label, the label to a definition, and the definition to the type that
 * parses the bytes. References between sets are kept as identifiers and resolved through the
 * owning partition metadata when asked for. Writing runs the other way: one primer is built over
 * all sets first, then sizes and bytes are produced from the same elements. The size functions
 * must therefore stay in step with their writing counterparts.
 */
#include "mxf/MetadataSets.h"

#include <algorithm>
#include <set>

#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"

namespace MSDK::Pro::Metadata {

// An element without a value counts as 0 bytes and writes nothing. Its set still writes tag and
// length for it, as an item of length 0.
uint64_t SimpleElement::serializedSize() const { return mValue ? mValue->serializedSize() : 0; }

void SimpleElement::serialize(DataIO::DataSink& sink) const {
    if (mValue) mValue->serialize(sink);
}

// Unlike in a simple element, the value is used without a test, so a collection element must have
// one.
uint64_t CollectionElement::serializedSize() const { return mValue->serializedSize(); }
void CollectionElement::serialize(DataIO::DataSink& sink) const { mValue->serialize(sink); }

uint64_t ReferenceElement::serializedSize() const { return Types::UUID::kSize; }
void ReferenceElement::serialize(DataIO::DataSink& sink) const { mReference.serialize(sink); }

// Size and bytes both come from wrapping the list in a `Types::Array`, so the two agree, also for
// an empty list.
uint64_t ReferencesElement::serializedSize() const { return Types::Array(mReferences).serializedSize(); }
void ReferencesElement::serialize(DataIO::DataSink& sink) const { Types::Array(mReferences).serialize(sink); }

PartitionDictionary::PartitionDictionary(std::shared_ptr<const MetaMetadata::Dictionary> shared,
                                         std::unique_ptr<Packs::PrimerPack> primer)
    : mDictionary(std::make_shared<MetaMetadata::Dictionary>(std::move(shared))), mPrimer(std::move(primer)) {}

// Sets from items

namespace {

/** Null when the references have another size than theirs. A set has one owner, which names it once: again it counts
 *  for nothing, so that lists within lists stay as short as the file is. */
std::unique_ptr<Element> makeReferences(const Types::Collection& collection, int type) {
    // Only strong references go through `seen`: A, B, A becomes A, B with the order of first
    // mention kept. Weak ones do not own their target, so a repeated one stays in the list. A
    // collection of any other item type returns null, which tells `makeElement` to keep it as
    // plain values.
    std::vector<Types::UUID> references;
    std::set<Types::UUID> seen;
    if (const auto* strong = collection.items<Types::StrongReference>())
        for (const auto& reference : *strong) {
            const Types::UUID owned(reference.bytes());
            if (seen.insert(owned).second) references.push_back(owned);
        }
    else if (const auto* weak = collection.items<Types::WeakReference>())
        for (const auto& reference : *weak) references.emplace_back(reference.bytes());
    else
        return nullptr;
    if (type == Types::Batch::kType) return std::make_unique<BatchReferenceElement>(std::move(references));
    return std::make_unique<ArrayReferenceElement>(std::move(references));
}

std::unique_ptr<Element> makeElement(const MetaMetadata::MetaElement& definition, KLV::Value& value) {
    const auto& factory = Types::Factories::BaseTypeFactory::instance();
    const int type = definition.dataType();
    // The kind of definition decides how the bytes are parsed, as a collection also needs the type
    // of its items. The parsed value is then looked at once more, so that references end up in
    // elements that hold plain UUIDs, which `referencedSet` can look up without knowing strong
    // from weak. Exceptions of the factory pass through to `makeElementOrUnknown`.
    if (const auto* collectionDefinition = dynamic_cast<const MetaMetadata::MetaCollectionElement*>(&definition)) {
        auto collection = factory.create(value, type, collectionDefinition->dataSubType());
        if (auto references = makeReferences(*collection, type)) return references;
        if (type == Types::Batch::kType) return std::make_unique<BatchElement>(std::move(collection));
        return std::make_unique<ArrayElement>(std::move(collection));
    }
    auto simple = factory.create(value, type);
    if (const auto* strong = dynamic_cast<const Types::StrongReference*>(simple.get()))
        return std::make_unique<ReferenceElement>(Types::UUID(strong->bytes()));
    if (const auto* weak = dynamic_cast<const Types::WeakReference*>(simple.get()))
        return std::make_unique<ReferenceElement>(Types::UUID(weak->bytes()));
    return std::make_unique<SimpleElement>(std::move(simple));
}

/// One item of the wrong size must not cost the file: its bytes are kept.
std::unique_ptr<Element> makeElementOrUnknown(const MetaMetadata::MetaElement& definition, KLV::Value& value) {
    try {
        return makeElement(definition, value);
    } catch (const Exceptions::BaseException&) {
        // The failed attempt may have consumed part of the value, and the fallback has to keep the
        // bytes from the first one on. Exceptions that do not derive from `BaseException` are not
        // caught here.
        value.rewind();
        return std::make_unique<SimpleElement>(std::make_unique<Types::Unknown>(value));
    }
}

std::shared_ptr<MetaMetadata::MetaElement> findDefinition(const Types::LocalTag& tag,
                                                          const PartitionDictionary& dictionary,
                                                          const MetaMetadata::MetaMetadataSet* set) {
    // The file's own primer has the first word. If it lists the tag, its label is final: when the
    // dictionary does not know that label the result is null, and the set's definition is not
    // asked. Only a tag missing from the primer is looked up among the attributes of the set, if
    // the set has a definition.
    const auto& labels = dictionary.primer().entries();
    if (const auto found = labels.find(tag); found != labels.end())
        return dictionary.dictionary()->findElement(found->second);
    const MetaMetadata::MetaAttribute* attribute = set ? set->findMetaAttribute(tag) : nullptr;
    return attribute ? dictionary.dictionary()->findElement(attribute->element().label()) : nullptr;
}

} // namespace

MetadataSet::MetadataSet(const KLV::Key& key, std::shared_ptr<const MetaMetadata::MetaMetadataSet> definition,
                         std::weak_ptr<const PartitionMetadata> owner)
    : mKey(key), mDefinition(std::move(definition)), mOwner(std::move(owner)) {}

MetadataSet::~MetadataSet() = default;

void MetadataSet::load(KLV::Packet& packet, const PartitionDictionary& dictionary) {
    KLV::Value& value = packet.value();
    value.rewind();
    // A tag stands once in a set. Only the first counts, so that millions of empty items cost nothing.
    std::set<uint16_t> seen;
    while (!value.endOfStream()) {
        // Constructing the item copies its bytes and moves the packet's value past it, so the
        // `continue` below cannot loop on the same item. An item that claims more than the rest of
        // the set throws `InvalidLength`, which ends the load.
        KLV::LocalElement item(value);
        if (!seen.insert(item.tag().value()).second) continue;
        // An item without a definition is kept with its tag and raw bytes, so that it can be
        // written again. Two different tags can also lead to the same label; the `find` below lets
        // the first one win, where `put` would replace it.
        const auto definition = findDefinition(item.tag(), dictionary, mDefinition.get());
        if (!definition)
            mUnknownItems.emplace_back(item.tag(), Types::Unknown(item.value()));
        else if (!find(definition->label()))
            put(definition->label(), makeElementOrUnknown(*definition, item.value()));
    }
}

// Elements by label

const Element* MetadataSet::find(const Types::UniversalLabel& label) const {
    // A linear search with `sameLabel`, not with `==`. `put` uses the same comparison, so a label
    // has at most one element.
    for (const auto& [elementLabel, element] : mElements)
        if (sameLabel(elementLabel, label)) return element;
    return nullptr;
}

Element* MetadataSet::find(const Types::UniversalLabel& label) {
    return const_cast<Element*>(std::as_const(*this).find(label));
}

// Sets, replaces or, with a null `element`, removes the element of a label. `mElements` holds
// label and raw pointer, `mOwnedElements` the owner at the same index, so each change must be made
// to both at the same place. Removing a label that is absent does nothing. Replacing or removing
// destroys the old element, and pointers obtained from `find` before then dangle.
void MetadataSet::put(const Types::UniversalLabel& label, std::unique_ptr<Element> element) {
    const auto same = [&](const auto& entry) { return sameLabel(entry.first, label); };
    const auto place = std::ranges::find_if(mElements, same) - mElements.begin();
    const bool isNew = place == std::ssize(mElements);
    if (!element) {
        if (isNew) return;
        mElements.erase(mElements.begin() + place);
        mOwnedElements.erase(mOwnedElements.begin() + place);
    } else if (isNew) {
        // The raw pointer has to be taken before the move, which leaves `element` null. The same
        // holds for the replacement below.
        mElements.emplace_back(label, element.get());
        mOwnedElements.push_back(std::move(element));
    } else {
        mElements[place].second = element.get();
        mOwnedElements[place] = std::move(element);
    }
}

// Null if the label is absent, if its element is of another kind, or if the element holds no
// value.
const Types::SimpleDataType* MetadataSet::simpleValue(const Types::UniversalLabel& label) const {
    const auto* element = dynamic_cast<const SimpleElement*>(find(label));
    return element ? element->value() : nullptr;
}

const Types::SimpleDataType* MetadataSet::collectionItem(const Types::UniversalLabel& label, uint32_t i) const {
    const auto* element = dynamic_cast<const CollectionElement*>(find(label));
    return element && i < element->value()->size() ? &element->value()->at(i) : nullptr;
}

// A single reference counts as 0 here, although `referencedSet` resolves it at index 0. Lists of
// references and collections give their number of items.
uint32_t MetadataSet::itemCount(const Types::UniversalLabel& label) const {
    const Element* element = find(label);
    if (const auto* collection = dynamic_cast<const CollectionElement*>(element)) return collection->value()->size();
    if (const auto* references = dynamic_cast<const ReferencesElement*>(element))
        return static_cast<uint32_t>(references->references().size());
    return 0;
}

// Null when the label holds no reference, `i` is out of range, the owner is gone, or no loaded set
// has that instance UID. The result belongs to the partition metadata, not to the caller, and is
// valid no longer than they are.
MetadataSet* MetadataSet::referencedSet(const Types::UniversalLabel& label, uint32_t i) const {
    const Element* element = find(label);
    const Types::UUID* reference = nullptr;
    if (const auto* single = dynamic_cast<const ReferenceElement*>(element)) {
        if (i == 0) reference = single->reference();
    } else if (const auto* many = dynamic_cast<const ReferencesElement*>(element)) {
        if (i < many->references().size()) reference = &many->references()[i];
    }
    const auto metadata = reference ? owner() : nullptr;
    return metadata ? metadata->find(*reference) : nullptr;
}

const Types::UUID* MetadataSet::instanceUID() const {
    return valueOf<Types::UUID>(Structural::StructuralMetadataULs::instanceUID);
}

const Types::UUID* MetadataSet::generation() const {
    return valueOf<Types::UUID>(Structural::StructuralMetadataULs::generationUID);
}

const Types::AUID* MetadataSet::objectClass() const {
    return valueOf<Types::AUID>(Structural::StructuralMetadataULs::objectClass);
}

void MetadataSet::objectClass(const Types::AUID* objectClass) {
    setValue(Structural::StructuralMetadataULs::objectClass, objectClass);
}

uint32_t MetadataSet::applicationPlugInObjectCount() const { return static_cast<uint32_t>(mPlugInObjects.size()); }

MetadataSet* MetadataSet::applicationPlugInObject(uint32_t i) const {
    return i < mPlugInObjects.size() ? mPlugInObjects[i].get() : nullptr;
}

void MetadataSet::appendApplicationPlugInObject(std::shared_ptr<MetadataSet> object) {
    mPlugInObjects.push_back(std::move(object));
}

// Later objects move down by one index. An index past the end is ignored.
void MetadataSet::removeApplicationPlugInObject(uint32_t i) {
    if (i < mPlugInObjects.size()) mPlugInObjects.erase(mPlugInObjects.begin() + i);
}

// Writing

namespace {

constexpr uint8_t kLengthFieldSize = 4;
constexpr KLV::Key kPrimerPackKey{"06.0e.2b.34.02.05.01.01.0d.01.02.01.01.05.01.00"};
constexpr KLV::Key kFillKey{"06.0e.2b.34.01.01.01.02.03.01.02.10.01.00.00.00"};
constexpr uint16_t kFirstDynamicTag = 0x8000;
// A tag of 2 bytes and a label of 16.
constexpr uint32_t kPrimerEntrySize = 18;

// Must match what `writePrimerPack` writes: key, length field, 8 bytes for entry count and entry
// size, then the entries. With 10 entries that is 16 + 4 + 8 + 180 = 208 bytes.
uint64_t primerPackSize(const Packs::PrimerPack& primer) {
    return KLV::Key::kSize + kLengthFieldSize + 8 + kPrimerEntrySize * primer.entries().size();
}

void writePrimerPack(DataIO::DataSink& sink, const Packs::PrimerPack& primer) {
    KLV::writeHeader(sink, {kPrimerPackKey, kLengthFieldSize, 8 + kPrimerEntrySize * primer.entries().size()});
    DataIO::writeNumber(sink, primer.entries().size(), 4);
    DataIO::writeNumber(sink, kPrimerEntrySize, 4);
    for (const auto& [tag, label] : primer.entries()) {
        tag.serialize(sink);
        label.serialize(sink);
    }
}

/// Bytes of the length in front of an item's value. A `fieldSize` of 0 means that the field tells its own size.
uint32_t lengthSize(uint64_t length, uint8_t fieldSize) {
    // With a `fieldSize` of 0, a length of 127 takes 1 byte and one of 128 takes 4: a marker byte
    // and three for the number.
    if (fieldSize) return fieldSize;
    return length < 0x80 ? 1 : kLengthFieldSize;
}

void writeItemHeader(DataIO::DataSink& sink, const Types::LocalTag& tag, uint64_t length, uint8_t fieldSize) {
    const uint32_t size = lengthSize(length, fieldSize);
    // In a field of 2 bytes a length of 65535 passes and 65536 throws, before anything of the item
    // is written. The test for `size < 8` comes first because shifting a 64-bit number by 64 bits
    // is undefined.
    if (size < 8 && length >> (8 * size)) throw Exceptions::InvalidLength("item too long for its set");
    tag.serialize(sink);
    // The long form starts with 0x80 plus the count of bytes that follow. A length of 200 is
    // written as 0x83 and then 200 in three bytes. Lengths below 0x80 need no marker and stand in
    // a single byte.
    if (fieldSize == 0 && size > 1) {
        DataIO::writeNumber(sink, 0x80 | (size - 1), 1);
        DataIO::writeNumber(sink, length, size - 1);
    } else {
        DataIO::writeNumber(sink, length, size);
    }
}

} // namespace

// This number goes into the set's header before the items are written, so it has to count exactly
// what `serialize` puts out. With length fields of 2 bytes, a UUID item adds 2 + 2 + 16 = 20. A
// mismatch would make a reader look for the next packet at the wrong place.
uint64_t MetadataSet::valueSize() const {
    const uint8_t fieldSize = mKey.lengthFieldLength();
    uint64_t size = 0;
    const auto add = [&](uint64_t length) { size += Types::LocalTag::kSize + lengthSize(length, fieldSize) + length; };
    for (const auto& [label, element] : mElements) add(element->serializedSize());
    for (const UnknownItem& item : mUnknownItems) add(item.value()->size());
    return size;
}

uint64_t MetadataSet::serializedSize() const { return KLV::Key::kSize + kLengthFieldSize + valueSize(); }

// Writes this set alone, without the primer pack, using the tags that the whole partition would
// use. The primer is built anew on each call, which walks over all sets; to write many sets, build
// it once and use the overload below.
void MetadataSet::serialize(DataIO::DataSink& sink) const {
    const auto metadata = owner();
    if (!metadata) throw Exceptions::NotFound("a set without metadata has no local tags");
    serialize(sink, metadata->primerForWriting());
}

void MetadataSet::serialize(DataIO::DataSink& sink, const Packs::PrimerPack& primer) const {
    const uint8_t fieldSize = mKey.lengthFieldLength();
    KLV::writeHeader(sink, {mKey, kLengthFieldSize, valueSize()});
    for (const auto& [label, element] : mElements) {
        // Elements store labels and not tags, so the tag comes from the primer given here, which
        // must be the one written in front of the sets. By the time a label proves to be missing,
        // the set's header is already in the sink.
        const std::optional<Types::LocalTag> tag = primer.find(label);
        if (!tag) throw Exceptions::NotFoundInPrimer(label.toString());
        writeItemHeader(sink, *tag, element->serializedSize(), fieldSize);
        element->serialize(sink);
    }
    // These have no label to look up, so they go out under the tag they were read with, behind the
    // known elements.
    for (const UnknownItem& item : mUnknownItems) {
        writeItemHeader(sink, item.tag(), item.value()->size(), fieldSize);
        item.value()->serialize(sink);
    }
}

// All sets of a partition

void PartitionMetadata::load(KLV::Packet& packet) {
    // The set gets a weak pointer to this object, which must therefore be held by a `shared_ptr`;
    // otherwise the set has no owner and its references resolve to nothing.
    auto set =
        Structural::makeMetadataSet(packet.key(), mDictionary->dictionary()->findSet(packet.key()), weak_from_this());
    // Loading comes before the indexes are touched, so a set that throws here leaves no pointer
    // behind in them.
    set->load(packet, *mDictionary);
    // The first set with an instance UID wins; a later one with the same UID is dropped entirely.
    // A set without a UID is kept and written again, but no reference can reach it.
    if (const Types::UUID* uid = set->instanceUID())
        if (!mByInstance.emplace(*uid, set.get()).second) return;
    if (const auto* package = dynamic_cast<const Structural::GenericPackage*>(set.get());
        package && package->packageUID())
        mPackages.emplace(*package->packageUID(), set.get());
    // The indexes above hold raw pointers into the set. Moving its smart pointer does not move the
    // set itself, so they remain valid.
    mSets.push_back(std::move(set));
}

std::vector<MetadataSet*> PartitionMetadata::find(const KLV::Key& key) const {
    std::vector<MetadataSet*> found;
    for (const auto& set : mSets)
        if (set->key() == key) found.push_back(set.get());
    return found;
}

MetadataSet* PartitionMetadata::find(const Types::UUID& instanceUID) const {
    const auto found = mByInstance.find(instanceUID);
    return found == mByInstance.end() ? nullptr : found->second;
}

MetadataSet* PartitionMetadata::findPackage(const Types::UMID32& packageUID) const {
    const auto found = mPackages.find(packageUID);
    return found == mPackages.end() ? nullptr : found->second;
}

// Starts from a copy of the primer that was read, so labels listed there keep their tags. Other
// labels get the fixed tag of their attribute if it is free, or else the next free one from 0x8000
// up. Unchanged sets give the same result on each call, so `serializedSize` and `serialize` agree
// although each builds its own.
Packs::PrimerPack PartitionMetadata::primerForWriting() const {
    Packs::PrimerPack primer = mDictionary->primer();
    uint16_t nextDynamicTag = kFirstDynamicTag;
    const auto isFree = [&](const Types::LocalTag& tag) { return !primer.entries().contains(tag); };
    for (const auto& set : mSets)
        for (const auto& [label, element] : *set) {
            if (primer.find(label)) continue;
            std::optional<Types::LocalTag> tag;
            if (const auto* definition = set->metaMetadataSet())
                for (const auto& attribute : definition->metaAttributes())
                    if (sameLabel(attribute->element().label(), label)) tag = attribute->localTag();
            // The counter is not advanced after use: `add` below makes the tag taken, and the next
            // search steps over it. With 0x8000 and 0x8001 in use, the next label gets 0x8002.
            if (!tag || !isFree(*tag)) {
                while (!isFree(nextDynamicTag)) ++nextDynamicTag;
                tag = nextDynamicTag;
            }
            primer.add(*tag, label);
        }
    return primer;
}

uint64_t PartitionMetadata::serializedSize() const {
    uint64_t size = primerPackSize(primerForWriting());
    for (const auto& set : mSets) size += set->serializedSize();
    return size;
}

void PartitionMetadata::serialize(DataIO::DataSink& sink) const {
    const Packs::PrimerPack primer = primerForWriting();
    writePrimerPack(sink, primer);
    const auto isPreface = [](const auto& set) { return set->key() == Structural::StructuralMetadataKeys::preface; };
    // Two passes put the preface first and leave the other sets in load order: A, preface, B is
    // written as preface, A, B.
    for (const bool prefaces : {true, false})
        for (const auto& set : mSets)
            if (isPreface(set) == prefaces) set->serialize(sink, primer);
}

void PartitionMetadata::serialize(DataIO::DataSink& sink, uint64_t space) const {
    constexpr uint64_t kSmallestFill = KLV::Key::kSize + kLengthFieldSize;
    const uint64_t size = serializedSize();
    // A gap can only be filled by a whole fill packet, which takes at least 16 + 4 = 20 bytes. For
    // metadata of 1000 bytes, a space of 1000 fits exactly, 1001 to 1019 throw, 1020 gets a fill
    // with an empty value, and 1100 one with 80 zeros. The test precedes all writing, so when it
    // throws the sink is untouched.
    if (size != space && size + kSmallestFill > space) throw Exceptions::InvalidLength("the metadata need more space");
    serialize(sink);
    if (size == space) return;
    const uint64_t fill = space - size - kSmallestFill;
    KLV::writeHeader(sink, {kFillKey, kLengthFieldSize, fill});
    const std::vector<uint8_t> zeros(fill);
    sink.write(zeros.data(), zeros.size());
}

} // namespace MSDK::Pro::Metadata
