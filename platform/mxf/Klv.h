#pragma once

#include "mxf/DataSources.h"
#include "mxf/Types.h"

/** An MXF file is a row of packets, each a key, a length and a value. */
namespace MSDK::Pro::KLV {

/** The 16 bytes that tell what a packet holds.
 *
 *  `==` compares all of them, except in keys of groups (byte 4 is 02): makers write other field sizes (byte 5) and
 *  register versions (byte 7) there for the same set. */
class Key {
public:
    static constexpr uint32_t kSize = 16;

    constexpr Key() = default;
    constexpr Key(const Types::UniversalLabel& label) : mLabel(label) {}
    /// From "06.0e.2b.34...". Throws `InvalidFormat` for text that is no label.
    constexpr explicit Key(std::string_view dotted) : mLabel(dotted) {}
    constexpr explicit Key(std::span<const uint8_t> bytes) : mLabel(bytes) {}

    constexpr uint32_t size() const { return mLabel.size(); }
    constexpr uint8_t operator[](size_t i) const { return mLabel[i]; }
    constexpr const uint8_t* data() const { return mLabel.data(); }
    constexpr const Types::UniversalLabel& label() const { return mLabel; }
    std::u16string toString(Types::StringRepresentationEncodingType encoding = {}) const {
        return mLabel.toString(encoding);
    }

    /// Bytes of each tag and each length inside a local set: 1, 2, 4, or 0 for a field that tells its own size.
    uint8_t localTagFieldLength() const;
    uint8_t lengthFieldLength() const;

    constexpr bool isGroup() const { return mLabel[4] == 0x02; }
    friend constexpr bool operator==(const Key& a, const Key& b) {
        if (!a.isGroup() || !b.isGroup()) return a.mLabel == b.mLabel;
        for (size_t i = 0; i < Types::UniversalLabel::kCapacity; ++i)
            if (i != 5 && i != Types::kRegisterVersion && a[i] != b[i]) return false;
        return a.size() == b.size();
    }

private:
    Types::UniversalLabel mLabel;
};

/// Whether the key begins with these bytes, the register version left out.
constexpr bool beginsWith(const Key& key, const Types::UniversalLabel& prefix) {
    for (size_t i = 0; i < prefix.size(); ++i)
        if (i != Types::kRegisterVersion && key[i] != prefix[i]) return false;
    return key.size() >= prefix.size();
}

bool isLocalSet(const Key& key);
/// A local set of the header metadata: no part of a partition's own structure, no system item.
bool isMetadataSet(const Key& key);
/// A picture, sound, data or compound element of any generation of the generic container.
bool isEssence(const Key& key);
bool isFill(const Key& key);
/// A label of SMPTE, and no identifier that a writer made up.
bool isRegistered(const Key& key);
/// Registered for public use by organisations.
bool isClass13(const Key& key);
/// Registered for private use.
bool isClass14(const Key& key);

/** The value of a packet, as a source that begins and ends with it.
 *
 *  It keeps its own place: when something else moved the source below, it goes back there before it reads. So several
 *  packets of a file live side by side. After every operation but `remaining` the source below stands where the value
 *  stands. A source that cannot seek is read in sequence.
 *
 *  The length is what the file claims. A value longer than its file reads short at the end of the data. */
class Value : public DataIO::RandomAccessDataSource {
public:
    /// The value begins at the source's position. `owner`, when given, is kept.
    Value(DataIO::BoundedDataSource& source, uint64_t length,
          std::shared_ptr<DataIO::BoundedDataSource> owner = nullptr);

    uint64_t totalLength() const { return mLength; }
    /** Reads the whole value from its first byte and returns its length. Throws `InvalidLength` when it does not fit
     *  into `capacity`, `NotEnoughData` when the data end first. */
    uint64_t readValue(void* buffer, uint64_t capacity);
    /// Back to the first byte.
    void rewind();

    /// Bytes of each tag and each length when this is the value of a local set.
    struct ItemFields {
        uint8_t tag = 2, length = 2;
    };
    const ItemFields& itemFields() const { return mItemFields; }
    void itemFields(const ItemFields& sizes) { mItemFields = sizes; }

    uint64_t absoluteOffset() const override { return mStart + mPosition; }
    bool endOfStream() const override { return mPosition == mLength; }
    uint64_t read(void* buffer, uint64_t size) override;
    uint64_t skip(uint64_t size) override;
    uint64_t remaining() const override { return mLength - mPosition; }
    /// Goes to the value's end, where the next packet begins, also when nothing was read.
    void discard() override;
    uint64_t seek(uint64_t offset) override;

private:
    void moveTo(uint64_t position);

    std::shared_ptr<DataIO::BoundedDataSource> mOwner;
    DataIO::BoundedDataSource* mSource;
    DataIO::RandomAccessible* mSeekable; // null when the source cannot seek
    uint64_t mStart;
    uint64_t mLength;
    uint64_t mPosition = 0;
    ItemFields mItemFields;
};

/** One packet. It can be made over any source that stands at the value's first byte, also over another packet's value:
 *  it then holds a part of that one. */
class Packet {
public:
    /// The source must outlive the packet.
    Packet(const Key& key, uint8_t lengthFieldSize, uint64_t valueLength, DataIO::BoundedDataSource& source);
    /// The packet keeps the source alive.
    Packet(const Key& key, uint8_t lengthFieldSize, uint64_t valueLength,
           std::shared_ptr<DataIO::BoundedDataSource> source);

    const Key& key() const { return mKey; }
    Value& value() { return mValue; }
    /// Of the value alone.
    uint64_t length() const { return mValue.totalLength(); }
    /// Of key, length field and value.
    uint64_t klvLength() const { return Key::kSize + mLengthFieldSize + length(); }
    /// Bytes of the length field.
    uint8_t berLength() const { return mLengthFieldSize; }
    /// Where the key stands in the file.
    uint64_t keyAbsoluteOffset() const { return mKeyOffset; }

private:
    Packet(const Key& key, uint8_t lengthFieldSize, uint64_t valueLength, DataIO::BoundedDataSource& source,
           std::shared_ptr<DataIO::BoundedDataSource> owner);

    Key mKey;
    uint8_t mLengthFieldSize;
    uint64_t mKeyOffset;
    Value mValue;
};

/** What stands before the value of an item in a local set. */
struct ItemHeader {
    uint32_t tag = 0;
    uint64_t length = 0;
};

/// Reads the header at the set's position. Throws `NotEnoughData`.
ItemHeader readItemHeader(Value& set);

/** One item of a local set, with a copy of its bytes. */
class LocalElement {
public:
    /** Reads the item at the set's position. An item longer than the rest of the set consumes the set and throws
     *  `InvalidLength`. */
    explicit LocalElement(Value& set) : LocalElement(readItem(set)) {}
    LocalElement(const LocalElement&) = delete;
    LocalElement& operator=(const LocalElement&) = delete;

    Types::LocalTag tag() const { return mTag; }
    uint16_t length() const { return static_cast<uint16_t>(mBytes.size()); }
    Value& value() { return mValue; }

private:
    struct Item {
        Types::LocalTag tag;
        uint64_t offset;
        std::vector<uint8_t> bytes;
    };
    static Item readItem(Value& set);
    explicit LocalElement(Item item);

    Types::LocalTag mTag;
    std::vector<uint8_t> mBytes;
    DataIO::Memory::MemoryDataSource mSource;
    Value mValue;
};

/** What stands before a value. */
struct Header {
    Key key;
    uint8_t lengthFieldSize = 0;
    uint64_t valueLength = 0;
};

/** Reads key and length and leaves the source at the value. When the data end inside of them the source stands at its
 *  end and `NotEnoughData` is thrown. An impossible length is `InvalidFormat`, and so is a key that no register knows,
 *  unless its packet ends at or before the offset `foreignKeysUpTo`. */
Header readHeader(DataIO::BoundedDataSource& source, uint64_t foreignKeysUpTo = 0);

/// Writes key and length. The length must fit its field of 1 to 9 bytes.
void writeHeader(DataIO::DataSink& sink, const Header& header);

/** Reads one packet after the other from a source. */
class Reader {
public:
    /// The source must outlive the reader and its packets.
    explicit Reader(DataIO::RandomAccessDataSource& source) : mSource(&source) {}
    /// The reader and its packets keep the source alive.
    explicit Reader(std::shared_ptr<DataIO::RandomAccessDataSource> source)
        : mOwner(std::move(source)), mSource(mOwner.get()) {}

    /** The packet at the source's position, or the one behind the last packet when the source still stands inside
     *  that one's value. The source then stands at the new value's first byte.
     *
     *  Fill is passed over, unless it is the last thing in the data. Never null: without a whole key and length the
     *  source is left at its end and `NotEnoughData` thrown, so test `endOfStream` first where the end is normal.
     *  Values are never read ahead; the arguments, a size limit and a hint, have no effect. */
    std::unique_ptr<Packet> nextKLV(uint64_t sizeLimit = 0, uint64_t hint = 0);
    /// Where `nextKLV` will read.
    uint64_t nextOffset() const;

private:
    std::shared_ptr<DataIO::RandomAccessDataSource> mOwner;
    DataIO::RandomAccessDataSource* mSource;
    uint64_t mLastValue = 0;
    uint64_t mLastEnd = 0;
};

} // namespace MSDK::Pro::KLV
