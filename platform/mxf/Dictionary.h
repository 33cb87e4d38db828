#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "mxf/Klv.h"
#include "mxf/Types.h"

/** What a metadata set may hold: the definitions of sets and of their elements.
 *
 *  The definitions come from a dictionary file, which is read once and shared by every open file. Files that
 *  bring sets of their own get a `Dictionary` over the shared one and add to that. */
namespace MSDK::Pro::MetaMetadata {

/** Texts that belong to a definition. The dictionary file gives each one its "name". */
class PropertyMap {
public:
    virtual ~PropertyMap() = default;

    /// NUL-terminated, valid until the property is set again. Throws NotFound.
    const char16_t* property(const char* name) const;
    void setProperty(const char* name, std::u16string text);

private:
    std::map<std::string, std::u16string, std::less<>> mTexts;
};

/** An element: its label and the type of its value, a number that `Types::Factories::BaseTypeFactory` knows. */
class MetaElement : public PropertyMap {
public:
    const Types::UniversalLabel& label() const { return mLabel; }
    int dataType() const { return mType; }
    virtual std::shared_ptr<MetaElement> clone() const = 0;

protected:
    MetaElement(const Types::UniversalLabel& label, int type) : mLabel(label), mType(type) {}

private:
    Types::UniversalLabel mLabel;
    int mType;
};

class MetaSimpleElement : public MetaElement {
public:
    MetaSimpleElement(const Types::UniversalLabel& label, int type) : MetaElement(label, type) {}
    std::shared_ptr<MetaElement> clone() const override { return std::make_shared<MetaSimpleElement>(*this); }
};

/** An array or a batch, whose items have a type of their own. */
class MetaCollectionElement : public MetaElement {
public:
    MetaCollectionElement(const Types::UniversalLabel& label, int type, int subType)
        : MetaElement(label, type), mSubType(subType) {}
    int dataSubType() const { return mSubType; }
    std::shared_ptr<MetaElement> clone() const override { return std::make_shared<MetaCollectionElement>(*this); }

private:
    int mSubType;
};

/** An element as part of one set: whether the set must have it and which tag it has when the tag is a fixed one. */
class MetaAttribute {
public:
    /// `requiredStatus` 0: optional. The default value is not owned and may be null.
    MetaAttribute(std::shared_ptr<const MetaElement> element, int requiredStatus, const Types::BaseType* defaultValue,
                  std::optional<Types::LocalTag> tag)
        : mElement(std::move(element)), mRequiredStatus(requiredStatus), mDefault(defaultValue), mTag(tag) {}

    const MetaElement& element() const { return *mElement; }
    int requiredStatus() const { return mRequiredStatus; }
    const Types::BaseType* defaultValue() const { return mDefault; }
    const std::optional<Types::LocalTag>& localTag() const { return mTag; }

private:
    std::shared_ptr<const MetaElement> mElement;
    int mRequiredStatus;
    const Types::BaseType* mDefault;
    std::optional<Types::LocalTag> mTag;
};

/** A set: its key and its attributes, those of the sets it derives from included and first. */
class MetaMetadataSet : public PropertyMap {
public:
    explicit MetaMetadataSet(const KLV::Key& key) : mKey(key) {}

    const KLV::Key& key() const { return mKey; }
    /// Throws UniversalLabelCollision when the set has an attribute of this label.
    void addMetaAttribute(std::shared_ptr<MetaAttribute> attribute);
    /// The register version in the label does not count. Throws NotFound.
    std::shared_ptr<MetaAttribute> findMetaAttribute(const Types::UniversalLabel& label) const;
    /// The attribute with this fixed tag, or null.
    const MetaAttribute* findMetaAttribute(const Types::LocalTag& tag) const;
    const std::vector<std::shared_ptr<MetaAttribute>>& metaAttributes() const { return mAttributes; }

private:
    std::shared_ptr<MetaAttribute> find(const Types::UniversalLabel& label) const;

    KLV::Key mKey;
    std::vector<std::shared_ptr<MetaAttribute>> mAttributes;
};

/** Definitions by key and by label, without regard to the register version. What is not found here is looked up in
 *  the base. Any number of threads may search a dictionary to which nobody adds. */
class Dictionary {
public:
    Dictionary() = default;
    explicit Dictionary(std::shared_ptr<const Dictionary> base) : mBase(std::move(base)) {}

    /// Null when there is none.
    std::shared_ptr<MetaMetadataSet> findSet(const KLV::Key& key) const;
    /// Null when there is none.
    std::shared_ptr<MetaElement> findElement(const Types::UniversalLabel& label) const;
    /// The set whose property "name" is `name`, or null.
    std::shared_ptr<MetaMetadataSet> findSet(std::u16string_view name) const;

    /// A later definition of the same key or label replaces the earlier one.
    void addSet(std::shared_ptr<MetaMetadataSet> set);
    void addElement(std::shared_ptr<MetaElement> element);

private:
    std::shared_ptr<const Dictionary> mBase;
    std::map<Types::UniversalLabel, std::shared_ptr<MetaMetadataSet>, Types::LabelOrder> mSets;
    std::map<Types::UniversalLabel, std::shared_ptr<MetaElement>, Types::LabelOrder> mElements;
};

namespace Loading {

/** Reads the dictionary file "mxf_file.bin" that the build makes from the tables in `platform/mxf/data`. */
class BinaryLoader {
public:
    /// Throws IOError for a file that cannot be read, InvalidFormat for one that is no dictionary or is damaged;
    /// the dictionary is then unchanged.
    void load(const std::u16string& path, Dictionary& dictionary);
};

} // namespace Loading

} // namespace MSDK::Pro::MetaMetadata
