/*
 * Keeps the definitions of sets and elements in maps and fills them from a binary file that ends
 * in a checksum. A search looks in the dictionary's own maps first and then down the chain of
 * bases, so a definition here hides one of the same key or label below. Loading checks the mark
 * and the checksum, reads the elements and then the sets, whose attributes point to those
 * elements. This goes into a copy, which takes the place of the caller's dictionary at the end.
 */
#include "mxf/Dictionary.h"

#include <algorithm>
#include <limits>

#include "mxf/Crc32.h"
#include "mxf/DataSources.h"
#include "mxf/Exceptions.h"

namespace MSDK::Pro::MetaMetadata {

const char16_t* PropertyMap::property(const char* name) const {
    const auto found = mTexts.find(std::string_view(name));
    if (found == mTexts.end()) throw Exceptions::NotFound(std::string("no property ") + name);
    return found->second.c_str();
}

void PropertyMap::setProperty(const char* name, std::u16string text) { mTexts[name] = std::move(text); }

void MetaMetadataSet::addMetaAttribute(std::shared_ptr<MetaAttribute> attribute) {
    const Types::UniversalLabel& label = attribute->element().label();
    // The test comes before the change, so a collision leaves the set as it was.
    if (find(label)) throw Exceptions::UniversalLabelCollision(label.toString());
    mAttributes.push_back(std::move(attribute));
}

std::shared_ptr<MetaAttribute> MetaMetadataSet::findMetaAttribute(const Types::UniversalLabel& label) const {
    if (auto attribute = find(label)) return attribute;
    throw Exceptions::NotFound(label.toString());
}

const MetaAttribute* MetaMetadataSet::findMetaAttribute(const Types::LocalTag& tag) const {
    // An attribute without a fixed tag holds an empty optional, which equals no tag, so it is
    // passed over.
    const auto found = std::ranges::find(mAttributes, tag, [](const auto& attribute) { return attribute->localTag(); });
    return found == mAttributes.end() ? nullptr : found->get();
}

std::shared_ptr<MetaAttribute> MetaMetadataSet::find(const Types::UniversalLabel& label) const {
    for (const auto& attribute : mAttributes)
        if (sameLabel(attribute->element().label(), label)) return attribute;
    return nullptr;
}

namespace {

/// Keys of one set differ in byte 5, which tells how its items are stored.
Types::UniversalLabel setIdentity(const KLV::Key& key) {
    std::array<uint8_t, KLV::Key::kSize> bytes;
    // Storing and searching both go through this, so a set added with 0x53 in byte 5 is also found
    // by a key that has 0x06 there and agrees in the rest.
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = i == 5 ? 0 : key[i];
    return Types::UniversalLabel(bytes);
}

} // namespace

std::shared_ptr<MetaMetadataSet> Dictionary::findSet(const KLV::Key& key) const {
    const auto found = mSets.find(setIdentity(key));
    if (found != mSets.end()) return found->second;
    return mBase ? mBase->findSet(key) : nullptr;
}

std::shared_ptr<MetaElement> Dictionary::findElement(const Types::UniversalLabel& label) const {
    const auto found = mElements.find(label);
    if (found != mElements.end()) return found->second;
    return mBase ? mBase->findElement(label) : nullptr;
}

std::shared_ptr<MetaMetadataSet> Dictionary::findSet(std::u16string_view name) const {
    // `property` throws NotFound for a set without a "name", so a set needs one before anybody
    // searches by name.
    for (const auto& [identity, set] : mSets)
        if (set->property("name") == name) return set;
    return mBase ? mBase->findSet(name) : nullptr;
}

// `std::move` empties nothing until the assignment, and by then the key has been read.
void Dictionary::addSet(std::shared_ptr<MetaMetadataSet> set) { mSets[setIdentity(set->key())] = std::move(set); }

void Dictionary::addElement(std::shared_ptr<MetaElement> element) { mElements[element->label()] = std::move(element); }

namespace Loading {
namespace {

constexpr std::string_view kMark = "MXFDICT1";
constexpr uint64_t kCrcSize = 4;

/** Reads the fields of a dictionary file; `tools/MakeDictionary.cpp` tells their order. */
class FieldReader {
public:
    explicit FieldReader(std::string_view bytes) : mSource(bytes.data(), bytes.size()) {}

    uint32_t number(uint32_t size) { return static_cast<uint32_t>(DataIO::readNumber(mSource, size)); }
    Types::UniversalLabel label() { return Types::UniversalLabel(mSource); }
    std::u16string text() {
        const std::vector<uint8_t> bytes = DataIO::readBytes(mSource, number(2));
        return Utils::stringToWstring({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    }
    bool atEnd() const { return mSource.endOfStream(); }

private:
    DataIO::Memory::MemoryDataSource mSource;
};

std::shared_ptr<MetaElement> readElement(FieldReader& file) {
    // One statement per field keeps the order of the file; as arguments of one call they could be
    // read in another order.
    const Types::UniversalLabel label = file.label();
    const int type = static_cast<int>(file.number(1));
    const int itemType = static_cast<int>(file.number(1));
    std::shared_ptr<MetaElement> element;
    if (itemType)
        element = std::make_shared<MetaCollectionElement>(label, type, itemType);
    else
        element = std::make_shared<MetaSimpleElement>(label, type);
    element->setProperty("name", file.text());
    return element;
}

std::shared_ptr<MetaMetadataSet> readSet(FieldReader& file, const Dictionary& elements) {
    auto set = std::make_shared<MetaMetadataSet>(KLV::Key(file.label()));
    set->setProperty("name", file.text());
    for (uint32_t count = file.number(2); count > 0; --count) {
        const Types::UniversalLabel label = file.label();
        const auto tag = static_cast<uint16_t>(file.number(2));
        const int required = static_cast<int>(file.number(1));
        std::shared_ptr<const MetaElement> element = elements.findElement(label);
        if (!element) throw Exceptions::InvalidFormat("dictionary file: a set with an undefined element");
        // Tag 0 in the file means that the set fixes no tag. The element is shared with the
        // dictionary, so replacing it there later does not change this attribute.
        set->addMetaAttribute(std::make_shared<MetaAttribute>(
            std::move(element), required, nullptr, tag ? std::optional<Types::LocalTag>(tag) : std::nullopt));
    }
    return set;
}

/// What the file holds, without its checksum.
std::string readChecked(const std::u16string& path) {
    DataIO::File::FileDataSource file(Utils::wstringToString(path));
    const std::vector<uint8_t> bytes = DataIO::readBytes(file, file.remaining());
    std::string content(bytes.begin(), bytes.end());
    // The length is tested first: 8 bytes of mark and 4 of checksum make 12 the least, so the
    // subtraction below cannot wrap.
    if (content.size() < kMark.size() + kCrcSize || !content.starts_with(kMark))
        throw Exceptions::InvalidFormat(u"no dictionary file: " + path);

    const size_t size = content.size() - kCrcSize;
    // Must be read before `resize` cuts it off. In a file of 100 bytes it takes up bytes 96 to 99,
    // and the sum covers 0 to 95, the mark included.
    const uint32_t checksum = FieldReader(std::string_view(content).substr(size)).number(kCrcSize);
    content.resize(size);
    if (Utils::crc32(content) != checksum) throw Exceptions::InvalidFormat(u"damaged dictionary file: " + path);
    return content;
}

} // namespace

void BinaryLoader::load(const std::u16string& path, Dictionary& dictionary) {
    const std::string content = readChecked(path);
    FieldReader file(std::string_view(content).substr(kMark.size()));
    // Copies the maps but shares the definitions. An exception below drops the copy; on success,
    // earlier definitions that the file does not replace stay.
    Dictionary loaded = dictionary;
    for (uint32_t count = file.number(4); count > 0; --count) loaded.addElement(readElement(file));
    // Has to follow the elements, since `readSet` looks them up in `loaded` and throws when one is
    // not there.
    for (uint32_t count = file.number(4); count > 0; --count) loaded.addSet(readSet(file, loaded));
    if (!file.atEnd()) throw Exceptions::InvalidFormat(u"dictionary file with more than its definitions: " + path);
    dictionary = std::move(loaded);
}

} // namespace Loading

} // namespace MSDK::Pro::MetaMetadata
