/*
 * Splits a byte source into packets of key, length and value, and splits the values of sets into
 * tagged items. Reader finds the next header with readHeader, skips filler and hands out a Packet,
 * whose Value is a window onto the same source rather than a copy. Reading a Value therefore moves
 * the source the Reader uses, so both check positions before they go on. Items go the other way:
 * LocalElement holds their bytes in memory. Damaged or truncated input is reported by exceptions.
 */
#include "mxf/Klv.h"

#include "mxf/Exceptions.h"

#include <algorithm>

namespace MSDK::Pro::KLV {

namespace {

constexpr Types::UniversalLabel kAnyKey("06.0e.2b.34");
constexpr Types::UniversalLabel kFill("06.0e.2b.34.01.01.01.01.03.01.02.10");
constexpr Types::UniversalLabel kPartitionStructure("06.0e.2b.34.02.53.01.01.0d.01.02.01.01");
constexpr Types::UniversalLabel kSystemItem("06.0e.2b.34.02.53.01.01.0d.01.03.01");

// Two numbers below this limit add up without wrapping in 64 bits, so offset plus length needs no
// further check.
constexpr uint64_t kLengthLimit = uint64_t{1} << 63;

/// Item types: picture, sound and data, each in the older and the newer container, and compound.
constexpr bool isElementType(uint8_t type) { return (type >= 0x05 && type <= 0x07) || (type >= 0x15 && type <= 0x18); }

/// The group's second byte tells its field sizes; some makers write 7f for the usual two and two.
constexpr uint8_t groupType(const Key& key) { return key[5] == 0x7F ? 0x53 : key[5]; }

/// A length of one byte, or the count of bytes that hold it. `first` is its first byte.
uint64_t readLength(DataIO::BoundedDataSource& source, uint8_t first, uint8_t& fieldSize) {
    fieldSize = 1;
    // Below 0x80 the byte is itself the length. Otherwise its low seven bits count the bytes that
    // follow: 0x83 means three more, a field of four bytes in all. 0x80 alone, a length left open,
    // is refused.
    if (first < 0x80) return first;
    const uint8_t more = first & 0x7F;
    if (more == 0 || more > 8) throw Exceptions::InvalidFormat("a length field has " + std::to_string(more) + " bytes");
    fieldSize = static_cast<uint8_t>(1 + more);
    const uint64_t length = DataIO::readNumber(source, more);
    if (length >= kLengthLimit) throw Exceptions::InvalidFormat("a length is larger than any file");
    return length;
}

uint64_t readLength(DataIO::BoundedDataSource& source) {
    uint8_t fieldSize;
    return readLength(source, static_cast<uint8_t>(DataIO::readNumber(source, 1)), fieldSize);
}

/// Seven bits a byte; the last one has its top bit clear.
uint64_t readLongTag(DataIO::BoundedDataSource& source) {
    // The bytes 81 05 give 1 << 7 | 5 = 133.
    uint64_t tag = 0, byte;
    do {
        byte = DataIO::readNumber(source, 1);
        tag = tag << 7 | (byte & 0x7F);
    } while (byte & 0x80);
    return tag;
}

} // namespace

uint8_t Key::localTagFieldLength() const {
    // Bits 3 and 4 of the group type choose the size: 0x53 gives index 2, so two bytes. 0 stands
    // for a tag of variable length, which readItemHeader reads with readLongTag.
    constexpr uint8_t kSizes[] = {1, 0, 2, 4};
    return kSizes[groupType(*this) >> 3 & 3];
}

uint8_t Key::lengthFieldLength() const {
    // Bits 5 and 6 choose here. 0 means that each length tells its own size: type 0x13 has
    // two-byte tags but such lengths.
    constexpr uint8_t kSizes[] = {0, 1, 2, 4};
    return kSizes[groupType(*this) >> 5 & 3];
}

bool isLocalSet(const Key& key) { return key.isGroup() && (groupType(key) & 7) == 3; }

bool isMetadataSet(const Key& key) {
    // Compares from byte 8 on, so a partition or system item is recognised whatever field sizes
    // byte 5 announces.
    const auto sameItem = [&](const Types::UniversalLabel& prefix) {
        return std::equal(prefix.data() + 8, prefix.data() + prefix.size(), key.data() + 8);
    };
    return isLocalSet(key) && !sameItem(kPartitionStructure) && !sameItem(kSystemItem);
}

bool isEssence(const Key& key) {
    constexpr Types::UniversalLabel kContainers[] = {Types::UniversalLabel("06.0e.2b.34.01.02.01.01.0d.01.03.01"),
                                                     Types::UniversalLabel("06.0e.2b.34.01.02.01.01.0e.04.03.01")};
    // Bytes 6 and 7 are left out of the comparison, so keys that differ only there count as
    // essence too.
    return isElementType(key[12]) && std::ranges::any_of(kContainers, [&](const Types::UniversalLabel& container) {
               return key[4] == container[4] && key[5] == container[5] &&
                      std::equal(container.data() + 8, container.data() + 12, key.data() + 8);
           });
}

bool isRegistered(const Key& key) { return beginsWith(key, kAnyKey); }
bool isFill(const Key& key) { return beginsWith(key, kFill); }
bool isClass13(const Key& key) { return key[8] == 0x0D; }
bool isClass14(const Key& key) { return key[8] == 0x0E; }

Value::Value(DataIO::BoundedDataSource& source, uint64_t length, std::shared_ptr<DataIO::BoundedDataSource> owner)
    : mOwner(std::move(owner)),
      mSource(&source),
      mSeekable(dynamic_cast<DataIO::RandomAccessible*>(&source)),
      mStart(source.absoluteOffset()),
      mLength(length) {
    // The first test keeps the subtraction in the second from wrapping. The source must already
    // stand at the first byte of the value, since mStart is taken from it.
    if (mStart >= kLengthLimit || length >= kLengthLimit - mStart)
        throw Exceptions::InvalidLength("a value is larger than any file");
}

void Value::moveTo(uint64_t position) {
    mPosition = position;
    // Others may have moved the shared source since the last read. One that cannot seek is left
    // where it is, and only mPosition changes.
    if (mSeekable && mSource->absoluteOffset() != absoluteOffset()) mSeekable->seek(absoluteOffset());
}

uint64_t Value::readValue(void* buffer, uint64_t capacity) {
    if (mLength > capacity)
        throw Exceptions::InvalidLength("a value of " + std::to_string(mLength) + " bytes does not fit into " +
                                        std::to_string(capacity));
    // Has no effect on a source that cannot seek, so there nothing of the value may have been read
    // before.
    rewind();
    DataIO::readExactly(*this, buffer, mLength);
    return mLength;
}

void Value::rewind() { seek(mStart); }

uint64_t Value::read(void* buffer, uint64_t size) {
    moveTo(mPosition);
    const uint64_t count = mSource->read(buffer, std::min(size, remaining()));
    mPosition += count;
    return count;
}

uint64_t Value::skip(uint64_t size) {
    size = std::min(size, remaining());
    // A source that cannot seek has to consume the bytes and may deliver fewer; the position
    // advances by what it really skipped.
    if (!mSeekable) size = mSource->skip(size);
    moveTo(mPosition + size);
    return size;
}

void Value::discard() { skip(remaining()); }

uint64_t Value::seek(uint64_t offset) {
    // Clamped to the value: with a start of 100 and a length of 20, seeking 90 ends at 100 and
    // seeking 500 at 120.
    if (mSeekable) moveTo(offset < mStart ? 0 : std::min(offset - mStart, mLength));
    return absoluteOffset();
}

Packet::Packet(const Key& key, uint8_t lengthFieldSize, uint64_t valueLength, DataIO::BoundedDataSource& source)
    : Packet(key, lengthFieldSize, valueLength, source, nullptr) {}

Packet::Packet(const Key& key, uint8_t lengthFieldSize, uint64_t valueLength,
               std::shared_ptr<DataIO::BoundedDataSource> source)
    : Packet(key, lengthFieldSize, valueLength, *source, source) {}

Packet::Packet(const Key& key, uint8_t lengthFieldSize, uint64_t valueLength, DataIO::BoundedDataSource& source,
               std::shared_ptr<DataIO::BoundedDataSource> owner)
    : mKey(key), mLengthFieldSize(lengthFieldSize), mValue(source, valueLength, std::move(owner)) {
    const uint64_t header = Key::kSize + lengthFieldSize;
    // A value at 1020 behind a four-byte length field has its key at 1000. The minimum yields 0
    // instead of wrapping when the source counts from a later point than the key.
    mKeyOffset = mValue.absoluteOffset() - std::min(header, mValue.absoluteOffset());
    if (key.isGroup()) mValue.itemFields({key.localTagFieldLength(), key.lengthFieldLength()});
}

ItemHeader readItemHeader(Value& set) {
    const auto [tagSize, lengthSize] = set.itemFields();
    const uint64_t tag = tagSize ? DataIO::readNumber(set, tagSize) : readLongTag(set);
    return {static_cast<uint32_t>(tag), lengthSize ? DataIO::readNumber(set, lengthSize) : readLength(set)};
}

LocalElement::Item LocalElement::readItem(Value& set) {
    const auto [tag, length] = readItemHeader(set);
    if (length > set.remaining()) {
        // Leaves the source behind the damaged set, so that a caller who catches the exception can
        // go on with the next packet.
        set.discard();
        throw Exceptions::InvalidLength("an item of " + std::to_string(length) + " bytes is longer than its set");
    }
    // Taken before the bytes are read, so that the element can report positions of the original
    // source although it reads from memory.
    const uint64_t offset = set.absoluteOffset();
    return {static_cast<uint16_t>(tag), offset, DataIO::readBytes(set, length)};
}

LocalElement::LocalElement(Item item)
    : mTag(item.tag),
      mBytes(std::move(item.bytes)),
      mSource(mBytes.data(), mBytes.size(), item.offset),
      mValue(mSource, mBytes.size()) {}

Header readHeader(DataIO::BoundedDataSource& source, uint64_t foreignKeysUpTo) {
    uint8_t bytes[Key::kSize + 1];
    if (source.read(bytes, sizeof bytes) != sizeof bytes) {
        source.discard();
        throw Exceptions::NotEnoughData("the data end within the header of a packet");
    }
    Header header{Key(std::span(bytes, Key::kSize))};
    const auto checkKey = [&] {
        // Zeros stand where nothing is written yet.
        const bool mayBeForeign = source.absoluteOffset() + header.valueLength <= foreignKeysUpTo &&
                                  std::any_of(bytes, bytes + Key::kSize, [](uint8_t byte) { return byte != 0; });
        if (!isRegistered(header.key) && !mayBeForeign)
            throw Exceptions::InvalidFormat("this is no key: " + Utils::wstringToString(header.key.toString()));
    };
    // Rejects garbage before its bytes are taken for a length.
    checkKey();
    try {
        header.valueLength = readLength(source, bytes[Key::kSize], header.lengthFieldSize);
    } catch (const Exceptions::NotEnoughData&) {
        source.discard();
        throw;
    }
    // A foreign key must also end in time: with a limit of 1000, a value of 200 bytes at 900
    // passes the first check and fails here.
    checkKey(); // now that its end is known
    return header;
}

void writeHeader(DataIO::DataSink& sink, const Header& header) {
    // A field of four bytes writes 1000 as 83 00 03 e8. A field of one byte holds the bare number,
    // which must stay below 0x80 to be read back as a length.
    const uint32_t numberSize = header.lengthFieldSize > 1 ? header.lengthFieldSize - 1 : 1;
    sink.write(header.key.data(), Key::kSize);
    if (header.lengthFieldSize > 1) DataIO::writeNumber(sink, 0x80 | numberSize, 1);
    DataIO::writeNumber(sink, header.valueLength, numberSize);
}

uint64_t Reader::nextOffset() const {
    const uint64_t position = mSource->absoluteOffset();
    // Anywhere inside the last value, the next packet starts at that value's end. A position
    // outside it means that someone moved the source on purpose, and reading continues there.
    return position >= mLastValue && position < mLastEnd ? mLastEnd : position;
}

std::unique_ptr<Packet> Reader::nextKLV(uint64_t, uint64_t) {
    mSource->seek(nextOffset());
    for (;;) {
        const Header header = readHeader(*mSource);
        mLastValue = mSource->absoluteOffset();
        mLastEnd = mLastValue + header.valueLength;
        if (isFill(header.key)) {
            mSource->seek(mLastEnd);
            if (!mSource->endOfStream()) continue;
            // Filler at the very end is handed out like other packets, because no header follows
            // it. The source goes back first, as the Value takes its start from there.
            mSource->seek(mLastValue);
        }
        if (mOwner) return std::make_unique<Packet>(header.key, header.lengthFieldSize, header.valueLength, mOwner);
        // Without an owner the packet only refers to the source, which must outlive it.
        return std::make_unique<Packet>(header.key, header.lengthFieldSize, header.valueLength, *mSource);
    }
}

} // namespace MSDK::Pro::KLV
