/*
 * Turns metadata values from stored bytes into typed objects and back. A table built at compile
 * time, `kTypes`, ties each type number to a size and to functions that read one value or many.
 * The factory finds a number there and checks the size before it reads a single value; a
 * `Collection` looks up its item type in the same table, then reads its header and its items.
 * Numbers are written in the order in which the constructors read them, so values survive a round
 * trip. The UTF-8 and UTF-16 conversions replace malformed input instead of throwing, and a mutex
 * guards the remembered locale name.
 */
#include "mxf/Types.h"

#include "mxf/Exceptions.h"
#include "mxf/Klv.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <random>
#include <unistd.h>

namespace MSDK::Pro {
namespace Types {

std::u16string numberText(int64_t number) { return Utils::stringToWstring(std::to_string(number)); }
std::u16string numberText(uint64_t number) { return Utils::stringToWstring(std::to_string(number)); }

std::u16string bytesText(std::span<const uint8_t> bytes) {
    constexpr char16_t kDigits[] = u"0123456789abcdef";
    std::u16string text;
    text.reserve(bytes.size() * 3);
    for (uint8_t byte : bytes) {
        if (!text.empty()) text += u'.';
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

// Not constexpr, so a malformed label in a constant expression stops the build, while one made at
// run time throws.
void throwNoLabel(std::string_view text) {
    throw Exceptions::InvalidFormat("this is no universal label: " + std::string(text));
}

void throwNoItem(uint64_t i) { throw Exceptions::NotFound("the collection has no item " + std::to_string(i)); }

// UTF-16 is written high byte first. The single-byte encoding has no room for units above 0xFF and
// writes '?' for each, so a surrogate pair becomes two.
std::vector<uint8_t> encodeText(TextEncoding encoding, std::u16string_view text) {
    std::vector<uint8_t> bytes;
    if (encoding == TextEncoding::utf8) {
        const std::string utf8 = Utils::wstringToString(text);
        bytes.assign(utf8.begin(), utf8.end());
        return bytes;
    }
    for (char16_t unit : text) {
        if (encoding == TextEncoding::utf16) {
            bytes.push_back(static_cast<uint8_t>(unit >> 8));
            bytes.push_back(static_cast<uint8_t>(unit));
        } else {
            bytes.push_back(unit < 0x100 ? static_cast<uint8_t>(unit) : '?');
        }
    }
    return bytes;
}

std::u16string decodeText(TextEncoding encoding, std::span<const uint8_t> bytes) {
    std::u16string text;
    if (encoding == TextEncoding::utf8) {
        text = Utils::stringToWstring({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    } else if (encoding == TextEncoding::utf16) {
        // A last odd byte makes no unit and is dropped from the text.
        for (size_t i = 0; i + 1 < bytes.size(); i += 2) text += static_cast<char16_t>(bytes[i] << 8 | bytes[i + 1]);
    } else {
        text.assign(bytes.begin(), bytes.end());
    }
    // Without a NUL, `find` returns `npos` and the whole text stays.
    return text.substr(0, text.find(u'\0'));
}

namespace {

// Asks the system first; if that fails, takes the low byte of one `random_device` number for each
// byte.
std::array<uint8_t, 16> randomBytes() {
    std::array<uint8_t, 16> bytes;
    if (getentropy(bytes.data(), bytes.size()) == 0) return bytes;
    std::random_device device;
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(device());
    return bytes;
}

} // namespace

UUID UUID::generate() {
    std::array<uint8_t, 16> bytes = randomBytes();
    bytes[6] = (bytes[6] & 0x0F) | 0x40; // version: random
    // The top two bits become 10, the variant of standard UUIDs: 0xFF turns into 0xBF.
    bytes[8] = (bytes[8] & 0x3F) | 0x80;
    return UUID(bytes);
}

// The list fills 13 bytes and the other 19 start as zero. Bytes 13 to 15 stay so as the instance
// number; the UUID goes into 16 to 31.
UMID32 UMID32::generate() {
    // Material of no single kind, its number a UUID, 19 bytes to follow, instance 0.
    std::array<uint8_t, 32> bytes = {0x06, 0x0A, 0x2B, 0x34, 0x01, 0x01, 0x01, 0x05, 0x01, 0x01, 0x0F, 0x20, 0x13};
    std::ranges::copy(UUID::generate().bytes(), bytes.begin() + 16);
    return UMID32(bytes);
}

std::u16string Timestamp::toString(StringRepresentationEncodingType) const {
    const auto& f = fields();
    char text[40];
    // The year is stored high byte first: 7 and 232 give 2024. The last field counts steps of 4
    // ms, so 10 prints as 040.
    std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d.%03d", f[0] << 8 | f[1], f[2], f[3], f[4], f[5],
                  f[6], f[7] * 4);
    return Utils::stringToWstring(text);
}

// Members are initialised in the order of their declaration, so the numerator must stay declared
// first to take the first four bytes.
Rational::Rational(DataIO::BoundedDataSource& source)
    : mNumerator(static_cast<int32_t>(DataIO::readNumber(source, 4))),
      mDenominator(static_cast<int32_t>(DataIO::readNumber(source, 4))) {}

// The template's constructor does the work: 50/-2 becomes -25/1. A zero denominator stays zero, so
// 5/0 becomes 1/0.
void Rational::normalise() {
    const Templates::Rational<int32_t> reduced(*this);
    *this = Rational(reduced.numerator(), reduced.denominator());
}

std::u16string Rational::toString(StringRepresentationEncodingType) const {
    return numberText(int64_t{mNumerator}) + u"/" + numberText(int64_t{mDenominator});
}

void Rational::serialize(DataIO::DataSink& sink) const {
    DataIO::writeNumber(sink, static_cast<uint32_t>(mNumerator), 4);
    DataIO::writeNumber(sink, static_cast<uint32_t>(mDenominator), 4);
}

// Only the first 16 of the 32 bytes are filled. The rest must stay zero, because comparisons run
// over the whole array.
UniversalLabel::UniversalLabel(DataIO::BoundedDataSource& source) : mSize(kSize) {
    DataIO::readExactly(source, mBytes.data(), kSize);
}

namespace {

// No real file comes near it; small items take many times their size in memory.
constexpr uint64_t kLargestCollection = 16 << 20;

// Classes without `kSize`, such as strings and byte values, yield 0, which turns off the size
// checks below.
template <class T>
constexpr uint64_t fixedSize() {
    if constexpr (requires { T::kSize; }) return T::kSize;
    return 0;
}

// `itemSize` must not be 0 and must divide the byte count. Each item gets a source of its own that
// ends with the item, so a type that reads all that remains cannot run into its neighbour.
template <class T>
std::shared_ptr<const Collection::Items> readItems(const std::vector<uint8_t>& bytes, uint64_t itemSize) {
    std::vector<T> items;
    items.reserve(bytes.size() / itemSize);
    for (uint64_t at = 0; at < bytes.size(); at += itemSize) {
        DataIO::Memory::MemoryDataSource source(bytes.data() + at, itemSize);
        items.emplace_back(source);
    }
    return std::make_shared<Collection::ItemsOf<T>>(std::move(items));
}

struct TypeRow {
    int type;
    uint64_t size; // 0: any
    std::unique_ptr<SimpleDataType> (*read)(DataIO::BoundedDataSource&);
    std::shared_ptr<const Collection::Items> (*readItems)(const std::vector<uint8_t>& bytes, uint64_t itemSize);
};

// Makes one row for each class. The lambda captures nothing, so it converts to the plain function
// pointer that a row holds.
template <class... T>
constexpr auto rowsOf() {
    return std::array{TypeRow{T::kType, fixedSize<T>(),
                              [](DataIO::BoundedDataSource& source) -> std::unique_ptr<SimpleDataType> {
                                  return std::make_unique<T>(source);
                              },
                              readItems<T>}...};
}

// A new value class must be added here, or `rowOf` throws `NoFactory` for its number. The order is
// free as long as the numbers differ, for the search takes the first match.
constexpr auto kTypes = rowsOf<VersionType, Timestamp, ThreeColorPrimaries, Stream, StrongReference, WeakReference,
                               Unknown, DataValue, UUID, UTF8String, UTF16String, UTF16, UniversalLabel, UMID64, UMID32,
                               UInt8, UInt64, UInt32, UInt16, J2KComponentSizing, SignalStandard, RGBALayout, Rational,
                               ProductVersion, Position, Orientation, LocalTag, Length, ISO8String, ISO7String, Int8,
                               Int64, Int32, Int16, Indirect, Boolean, ColorPrimary, AUID, CodedContentType>();

const TypeRow& rowOf(int type) {
    const auto row = std::ranges::find(kTypes, type, &TypeRow::type);
    if (row == kTypes.end()) throw Exceptions::NoFactory("there is no value type " + std::to_string(type));
    return *row;
}

} // namespace

Collection::Collection(DataIO::BoundedDataSource& source, int itemType) {
    const TypeRow& type = rowOf(itemType);
    const uint64_t count = DataIO::readNumber(source, 4);
    mItemSize = DataIO::readNumber(source, 4);
    // Both factors come from four bytes, so the 64-bit product cannot wrap around and slip past
    // the check below.
    const uint64_t size = count * mItemSize;
    // Items of size 0 need their own test: any count of them makes 0 bytes, which would fit and
    // read as an empty collection.
    if (size > std::min(source.remaining(), kLargestCollection) || (count != 0 && mItemSize == 0))
        throw Exceptions::InvalidLength("a collection does not fit into its item");
    const std::vector<uint8_t> bytes = DataIO::readBytes(source, size);
    // With 20-byte items where the type has 16, each item becomes a `DataValue` of 20 bytes. An
    // empty collection keeps the requested type whatever size it states, so `items<T>()` still
    // finds its vector.
    const bool foreign = type.size != 0 && type.size != mItemSize && count != 0;
    // An empty collection may state item size 0; the 1 keeps `readItems` from dividing by it.
    // `mItemSize` itself stays as read and is written back.
    mItems = (foreign ? readItems<DataValue> : type.readItems)(bytes, std::max<uint64_t>(mItemSize, 1));
}

void Collection::accept(Visitors::Visitor& visitor) const {
    for (uint32_t i = 0; i < size(); ++i) at(i).accept(visitor);
}

std::u16string Collection::toString(StringRepresentationEncodingType encoding) const {
    std::u16string text;
    for (uint32_t i = 0; i < size(); ++i) text += (i ? u", " : u"") + at(i).toString(encoding);
    return text;
}

void Collection::serialize(DataIO::DataSink& sink) const {
    DataIO::writeNumber(sink, size(), 4);
    DataIO::writeNumber(sink, mItemSize, 4);
    for (uint32_t i = 0; i < size(); ++i) at(i).serialize(sink);
}

std::unique_ptr<BaseType> Array::clone() const { return std::make_unique<Array>(*this); }
std::unique_ptr<BaseType> Batch::clone() const { return std::make_unique<Batch>(*this); }

namespace Factories {

// Built on the first call; the language makes this initialisation safe between threads.
const BaseTypeFactory& BaseTypeFactory::instance() {
    static const BaseTypeFactory factory;
    return factory;
}

std::unique_ptr<SimpleDataType> BaseTypeFactory::create(KLV::Value& value, int type) const {
    const TypeRow& row = rowOf(type);
    // A UUID, for example, needs exactly 16 remaining bytes; rows with size 0 accept any number.
    if (row.size != 0 && row.size != value.remaining())
        throw Exceptions::InvalidLength("a value of type " + std::to_string(type) + " has " +
                                        std::to_string(value.remaining()) + " bytes");
    return row.read(value);
}

// Here `type` selects only the container. An unknown `itemType` is refused by the `Collection`
// constructor, before it reads anything.
std::unique_ptr<Collection> BaseTypeFactory::create(KLV::Value& value, int type, int itemType) const {
    if (type == Array::kType) return std::make_unique<Array>(value, itemType);
    if (type == Batch::kType) return std::make_unique<Batch>(value, itemType);
    throw Exceptions::NoFactory("there is no collection type " + std::to_string(type));
}

} // namespace Factories
} // namespace Types

namespace Utils {

std::string wstringToString(std::u16string_view text) {
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        char32_t code = text[i];
        if (code >= 0xD800 && code < 0xE000) {
            // Only a high surrogate directly followed by a low one makes a pair: D83D DE00 gives
            // U+1F600. Otherwise `i` stays put, and the next unit is decoded on its own.
            const bool pair = code < 0xDC00 && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000;
            code = pair ? 0x10000 + ((code - 0xD800) << 10) + (text[++i] - 0xDC00) : 0xFFFD;
        }
        // Appends a continuation byte with the six bits at `shift`. U+20AC becomes E2 82 AC: the
        // lead byte holds the top four bits, then come shifts 6 and 0.
        const auto tail = [&](int shift) { out += static_cast<char>(0x80 | ((code >> shift) & 0x3F)); };
        if (code < 0x80) {
            out += static_cast<char>(code);
        } else if (code < 0x800) {
            out += static_cast<char>(0xC0 | (code >> 6));
            tail(0);
        } else if (code < 0x10000) {
            out += static_cast<char>(0xE0 | (code >> 12));
            tail(6), tail(0);
        } else {
            out += static_cast<char>(0xF0 | (code >> 18));
            tail(12), tail(6), tail(0);
        }
    }
    return out;
}

std::u16string stringToWstring(std::string_view text) {
    std::u16string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size();) {
        const uint8_t first = static_cast<uint8_t>(text[i++]);
        // The number of continuation bytes to follow, or -1 for a byte that cannot begin a
        // character. C0 and C1 could only begin overlong forms, and F5 upwards would exceed
        // U+10FFFF.
        const int more = first < 0x80   ? 0
                         : first < 0xC2 ? -1
                         : first < 0xE0 ? 1
                         : first < 0xF0 ? 2
                         : first < 0xF5 ? 3
                                        : -1;
        // Keeps the payload of the lead byte: five bits when one byte follows, four for two, three
        // for three.
        char32_t code = more <= 0 ? first : first & (0x3F >> more);
        int read = 0;
        // Stops in front of a byte that does not continue the character, so that byte is decoded
        // afresh: E2 82 41 gives U+FFFD and then "A".
        for (; read < more && i < text.size() && (text[i] & 0xC0) == 0x80; ++read)
            code = code << 6 | (text[i++] & 0x3F);
        constexpr char32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
        // `more < 0` must be tested first, since `more` then indexes the table. The table rejects
        // overlong forms: E0 80 80 decodes to 0, below the 0x800 that three bytes require.
        if (more < 0 || read < more || code < kSmallest[more] || (code >= 0xD800 && code < 0xE000) || code > 0x10FFFF)
            code = 0xFFFD;
        if (code < 0x10000) {
            out += static_cast<char16_t>(code);
        } else {
            // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 offset in the same step:
            // U+1F600 gives D7C0 + 7D = D83D, then DE00.
            out += static_cast<char16_t>(0xD7C0 + (code >> 10));
            out += static_cast<char16_t>(0xDC00 + (code & 0x3FF));
        }
    }
    return out;
}

} // namespace Utils

namespace Platform {

namespace {
std::mutex gLocaleMutex;
std::string gLocale;
} // namespace

void setLocale(const char* name) {
    std::lock_guard lock(gLocaleMutex);
    // A null name is stored as an empty one, because a `std::string` cannot be assigned from a
    // null pointer.
    gLocale = name ? name : "";
}

// Returns a copy made under the lock, so a later `setLocale` does not change what the caller
// holds.
std::string locale() {
    std::lock_guard lock(gLocaleMutex);
    return gLocale;
}

} // namespace Platform
} // namespace MSDK::Pro
