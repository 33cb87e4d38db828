#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "mxf/DataSources.h"
#include "mxf/Dictionary.h"
#include "mxf/Klv.h"
#include "mxf/Packs.h"
#include "mxf/Types.h"

/** The header metadata of one partition: its sets and what they hold. `StructuralMetadata.h` gives the sets their
 *  meaning. */
namespace MSDK::Pro::Metadata {

class SimpleElement;
class ArrayElement;
class BatchElement;
class ReferenceElement;
class ArrayReferenceElement;
class BatchReferenceElement;
class MetadataSet;

namespace Visitors {

class ElementVisitor {
public:
    virtual ~ElementVisitor() = default;
    virtual void visit(const BatchReferenceElement&) {}
    virtual void visit(const ArrayReferenceElement&) {}
    virtual void visit(const ReferenceElement&) {}
    virtual void visit(const BatchElement&) {}
    virtual void visit(const ArrayElement&) {}
    virtual void visit(const SimpleElement&) {}
};

class MetadataSetVisitor {
public:
    virtual ~MetadataSetVisitor() = default;
    virtual void visit(MetadataSet&) {}
    virtual void visit(const MetadataSet&) {}
};

} // namespace Visitors

/** One item of a set, by the kind of its value. */
class Element {
public:
    virtual ~Element() = default;
    virtual void accept(Visitors::ElementVisitor&) const = 0;
    /// Of the value alone, without tag and length.
    virtual uint64_t serializedSize() const = 0;
    virtual void serialize(DataIO::DataSink&) const = 0;
};

/** One value. An item whose bytes do not fit its type holds them as `Types::Unknown`. */
class SimpleElement : public Element {
public:
    explicit SimpleElement(std::unique_ptr<Types::SimpleDataType> value) : mValue(std::move(value)) {}
    /// Null for an element without value.
    const Types::SimpleDataType* value() const { return mValue.get(); }

    void accept(Visitors::ElementVisitor& visitor) const override { visitor.visit(*this); }
    uint64_t serializedSize() const override;
    void serialize(DataIO::DataSink&) const override;

private:
    std::unique_ptr<Types::SimpleDataType> mValue;
};

/** Several values of one type; `ArrayElement` keeps an order, `BatchElement` has none. */
class CollectionElement : public Element {
public:
    explicit CollectionElement(std::unique_ptr<Types::Collection> value) : mValue(std::move(value)) {}
    const Types::Collection* value() const { return mValue.get(); }

    uint64_t serializedSize() const override;
    void serialize(DataIO::DataSink&) const override;

private:
    std::unique_ptr<Types::Collection> mValue;
};

class ArrayElement : public CollectionElement {
public:
    using CollectionElement::CollectionElement;
    void accept(Visitors::ElementVisitor& visitor) const override { visitor.visit(*this); }
};

class BatchElement : public CollectionElement {
public:
    using CollectionElement::CollectionElement;
    void accept(Visitors::ElementVisitor& visitor) const override { visitor.visit(*this); }
};

/** The InstanceUID of another set, strong or weak. */
class ReferenceElement : public Element {
public:
    explicit ReferenceElement(const Types::UUID& reference) : mReference(reference) {}
    const Types::UUID* reference() const { return &mReference; }

    void accept(Visitors::ElementVisitor& visitor) const override { visitor.visit(*this); }
    uint64_t serializedSize() const override;
    void serialize(DataIO::DataSink&) const override;

private:
    Types::UUID mReference;
};

/** The InstanceUIDs of other sets; `ArrayReferenceElement` keeps an order, `BatchReferenceElement` has none. */
class ReferencesElement : public Element {
public:
    explicit ReferencesElement(std::vector<Types::UUID> references) : mReferences(std::move(references)) {}
    const std::vector<Types::UUID>& references() const { return mReferences; }

    uint64_t serializedSize() const override;
    void serialize(DataIO::DataSink&) const override;

private:
    std::vector<Types::UUID> mReferences;
};

class ArrayReferenceElement : public ReferencesElement {
public:
    using ReferencesElement::ReferencesElement;
    void accept(Visitors::ElementVisitor& visitor) const override { visitor.visit(*this); }
};

class BatchReferenceElement : public ReferencesElement {
public:
    using ReferencesElement::ReferencesElement;
    void accept(Visitors::ElementVisitor& visitor) const override { visitor.visit(*this); }
};

/** An item whose label no definition knows, or that has no label at all. It is kept and written back. */
class UnknownItem {
public:
    UnknownItem(const Types::LocalTag& tag, Types::Unknown value) : mTag(tag), mValue(std::move(value)) {}
    const Types::LocalTag& tag() const { return mTag; }
    const Types::Unknown* value() const { return &mValue; }

private:
    Types::LocalTag mTag;
    Types::Unknown mValue;
};

/** What one partition's metadata is read with: definitions, and the primer that turns its local tags into labels. */
class PartitionDictionary {
public:
    /// Definitions that are added later stay in this partition and leave `shared` alone.
    PartitionDictionary(std::shared_ptr<const MetaMetadata::Dictionary> shared, std::unique_ptr<Packs::PrimerPack>);

    std::shared_ptr<MetaMetadata::Dictionary> dictionary() const { return mDictionary; }
    const Packs::PrimerPack& primer() const { return *mPrimer; }

private:
    std::shared_ptr<MetaMetadata::Dictionary> mDictionary;
    std::unique_ptr<Packs::PrimerPack> mPrimer;
};

/** The sets of one partition. Lives in a `shared_ptr`, because its sets find each other through it.
 *  After the last `load` any number of threads may read it. */
class PartitionMetadata : public std::enable_shared_from_this<PartitionMetadata> {
public:
    explicit PartitionMetadata(std::shared_ptr<PartitionDictionary> dictionary) : mDictionary(std::move(dictionary)) {}

    std::shared_ptr<PartitionDictionary> partitionDictionary() const { return mDictionary; }

    /** Adds the set in the packet, whose value is read from its first byte. Of two sets with one InstanceUID the first
     *  counts. Throws NotEnoughData for a value that is cut off and InvalidLength for an item that is longer than its
     *  set; nothing is added then. */
    void load(KLV::Packet&);

    /// In load order.
    std::vector<MetadataSet*> find(const KLV::Key&) const;
    /// Null when no set has this InstanceUID.
    MetadataSet* find(const Types::UUID& instanceUID) const;
    /// The package with this UID, as it was loaded; null when there is none.
    MetadataSet* findPackage(const Types::UMID32& packageUID) const;
    /// In load order.
    const std::vector<std::unique_ptr<MetadataSet>>& sets() const { return mSets; }

    /// Primer pack, Preface, the other sets: what a header partition holds between its pack and its index tables.
    uint64_t serializedSize() const;
    void serialize(DataIO::DataSink&) const;
    /** The same with fill behind it, `space` bytes in all, to write the metadata over those that a file has: the
     *  HeaderByteCount of its partition. Throws InvalidLength, before anything is written, when they do not fit. */
    void serialize(DataIO::DataSink&, uint64_t space) const;

private:
    friend class MetadataSet;
    /// The partition's own, and a tag for every element that was added since.
    Packs::PrimerPack primerForWriting() const;

    std::shared_ptr<PartitionDictionary> mDictionary;
    std::vector<std::unique_ptr<MetadataSet>> mSets;
    std::map<Types::UUID, MetadataSet*> mByInstance;
    std::map<Types::UMID32, MetadataSet*> mPackages;
};

/** A set: labelled elements in file order, and the items that nobody defined. */
class MetadataSet {
public:
    using ElementList = std::vector<std::pair<Types::UniversalLabel, Element*>>;
    using const_iterator = ElementList::const_iterator;

    /// An empty set. The definition may be null.
    MetadataSet(const KLV::Key& key, std::shared_ptr<const MetaMetadata::MetaMetadataSet> definition,
                std::weak_ptr<const PartitionMetadata> owner);
    MetadataSet(const MetadataSet&) = delete;
    MetadataSet& operator=(const MetadataSet&) = delete;
    virtual ~MetadataSet();

    /// Adds what the packet holds; throws as `PartitionMetadata::load` does.
    virtual void load(KLV::Packet&, const PartitionDictionary&);
    virtual const MetaMetadata::MetaMetadataSet* metaMetadataSet() const { return mDefinition.get(); }
    virtual const KLV::Key& key() const { return mKey; }
    /// Null when the file gives none.
    virtual const Types::UUID* instanceUID() const;
    virtual void objectClass(const Types::AUID*);
    virtual const Types::AUID* objectClass() const;

    /// Objects that the application attaches to the set. They are never read from a file nor written to one.
    virtual uint32_t applicationPlugInObjectCount() const;
    virtual MetadataSet* applicationPlugInObject(uint32_t i) const;
    virtual void appendApplicationPlugInObject(std::shared_ptr<MetadataSet>);
    virtual void removeApplicationPlugInObject(uint32_t i);

    /// Null when the set has no such element. The register version in the label does not count.
    virtual const Element* find(const Types::UniversalLabel&) const;
    virtual Element* find(const Types::UniversalLabel&);
    /// Number of elements, unknown items not counted.
    virtual uint32_t size() const { return static_cast<uint32_t>(mElements.size()); }
    /// With key and length.
    virtual void serialize(DataIO::DataSink&) const;
    virtual uint64_t serializedSize() const;
    virtual void accept(Visitors::MetadataSetVisitor& visitor) { visitor.visit(*this); }
    virtual void accept(Visitors::MetadataSetVisitor& visitor) const { visitor.visit(*this); }
    /// The GenerationUID, which names the Identification of who changed the set last; null when the file gives none.
    virtual const Types::UUID* generation() const;

    const_iterator begin() const { return mElements.begin(); }
    const_iterator end() const { return mElements.end(); }

    uint32_t unknownItemCount() const { return static_cast<uint32_t>(mUnknownItems.size()); }
    const UnknownItem& unknownItem(uint32_t i) const { return mUnknownItems.at(i); }

    /// The value of a simple element; null when it is missing or of another type.
    template <class T>
    const T* valueOf(const Types::UniversalLabel& label) const {
        return dynamic_cast<const T*>(simpleValue(label));
    }
    /// Stores a copy; null removes the element.
    template <class T>
    void setValue(const Types::UniversalLabel& label, const T* value) {
        put(label, value ? std::make_unique<SimpleElement>(std::make_unique<T>(*value)) : nullptr);
    }
    /// Item `i` of an array or batch; null when it is missing or of another type.
    template <class T>
    const T* itemOf(const Types::UniversalLabel& label, uint32_t i) const {
        return dynamic_cast<const T*>(collectionItem(label, i));
    }
    /// Number of items of an array or batch, references included; 0 when it is missing.
    uint32_t itemCount(const Types::UniversalLabel&) const;
    /// The set that a reference names; null when the reference is missing, or its set was not loaded or is no `T`.
    template <class T>
    T* referenced(const Types::UniversalLabel& label) const {
        return dynamic_cast<T*>(referencedSet(label, 0));
    }
    template <class T>
    T* referenced(const Types::UniversalLabel& label, uint32_t i) const {
        return dynamic_cast<T*>(referencedSet(label, i));
    }
    /// Null once the metadata is gone.
    std::shared_ptr<const PartitionMetadata> owner() const { return mOwner.lock(); }

private:
    const Types::SimpleDataType* simpleValue(const Types::UniversalLabel&) const;
    const Types::SimpleDataType* collectionItem(const Types::UniversalLabel&, uint32_t i) const;
    MetadataSet* referencedSet(const Types::UniversalLabel&, uint32_t i) const;
    /// Replaces the element of this label in its place, adds it, or removes it for null.
    void put(const Types::UniversalLabel&, std::unique_ptr<Element>);
    friend class PartitionMetadata;
    void serialize(DataIO::DataSink&, const Packs::PrimerPack&) const;
    uint64_t valueSize() const;

    KLV::Key mKey;
    std::shared_ptr<const MetaMetadata::MetaMetadataSet> mDefinition;
    std::weak_ptr<const PartitionMetadata> mOwner;
    ElementList mElements;
    std::vector<std::unique_ptr<Element>> mOwnedElements; ///< what `mElements` points to, in its order
    std::vector<UnknownItem> mUnknownItems;
    std::vector<std::shared_ptr<MetadataSet>> mPlugInObjects;
};

} // namespace MSDK::Pro::Metadata
