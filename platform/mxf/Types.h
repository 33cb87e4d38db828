#pragma once

#include "mxf/DataSources.h"

#include <array>
#include <compare>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace MSDK::Pro {

namespace KLV {
class Value;
}

/** The values that metadata sets and index tables hold.
 *
 *  Every class is copyable, has a plain constructor and one that reads from a source and consumes exactly its own
 *  bytes there (strings and byte values: all that remain). Reading throws `NotEnoughData` when the source ends
 *  first. Each class has the constant `kType`, the number by which the dictionary and the factory know it. */
namespace Types {

namespace Visitors {

class Visitor;

class Visitable {
public:
    virtual constexpr ~Visitable() = default;
    virtual void accept(Visitor& visitor) const = 0;
};

} // namespace Visitors

enum class StringRepresentationEncodingType { dotted = 0 };

class BaseType : public Visitors::Visitable {
public:
    /** Numbers in decimal, strings as they are, everything that names something as two-digit lower-case hexadecimal
     *  bytes joined by dots. Label tables and companion files compare this text exactly. */
    virtual std::u16string toString(StringRepresentationEncodingType = {}) const = 0;
    virtual uint64_t serializedSize() const = 0;
    virtual void serialize(DataIO::DataSink& sink) const = 0;
    virtual std::unique_ptr<BaseType> clone() const = 0;
};

class SimpleDataType : public BaseType {};

// What the value classes below have in common. `Self` is the class itself, `Id` its number.

template <class Self, int Id>
class SimpleValue : public SimpleDataType {
public:
    static constexpr int kType = Id;
    void accept(Visitors::Visitor& visitor) const override;
    std::unique_ptr<BaseType> clone() const override { return std::make_unique<Self>(static_cast<const Self&>(*this)); }
};

std::u16string numberText(int64_t number);
std::u16string numberText(uint64_t number);
/// Two-digit hexadecimal numbers joined by dots.
std::u16string bytesText(std::span<const uint8_t> bytes);

/** A number. It converts to its C++ type, by which it also compares. */
template <class Self, class T, int Id>
class Number : public SimpleValue<Self, Id> {
public:
    static constexpr uint64_t kSize = sizeof(T);
    constexpr Number(T value = {}) : mValue(value) {}
    explicit Number(DataIO::BoundedDataSource& source) : mValue(static_cast<T>(DataIO::readNumber(source, kSize))) {}

    constexpr operator T() const { return mValue; }
    constexpr T value() const { return mValue; }

    std::u16string toString(StringRepresentationEncodingType = {}) const override {
        if constexpr (std::is_same_v<T, bool>) return mValue ? u"true" : u"false";
        return numberText(std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>(mValue));
    }
    uint64_t serializedSize() const override { return kSize; }
    void serialize(DataIO::DataSink& sink) const override {
        DataIO::writeNumber(sink, static_cast<uint64_t>(mValue), kSize);
    }

private:
    T mValue;
};

/** Bytes of a fixed count that name something. */
template <class Self, size_t N, int Id>
class Identifier : public SimpleValue<Self, Id> {
public:
    static constexpr uint64_t kSize = N;
    constexpr Identifier() = default;
    constexpr explicit Identifier(std::span<const uint8_t, N> bytes) {
        for (size_t i = 0; i < N; ++i) mBytes[i] = bytes[i];
    }
    explicit Identifier(DataIO::BoundedDataSource& source) { DataIO::readExactly(source, mBytes.data(), N); }

    constexpr const std::array<uint8_t, N>& bytes() const { return mBytes; }
    constexpr const uint8_t* data() const { return mBytes.data(); }
    constexpr uint32_t size() const { return N; }
    constexpr uint8_t operator[](size_t i) const { return mBytes[i]; }

    std::u16string toString(StringRepresentationEncodingType = {}) const override { return bytesText(mBytes); }
    uint64_t serializedSize() const override { return kSize; }
    void serialize(DataIO::DataSink& sink) const override { sink.write(mBytes.data(), N); }

    friend constexpr bool operator==(const Self& a, const Self& b) { return a.bytes() == b.bytes(); }
    friend constexpr std::strong_ordering operator<=>(const Self& a, const Self& b) { return a.bytes() <=> b.bytes(); }

protected:
    std::array<uint8_t, N> mBytes{};
};

/** Some numbers of one size, in the order in which they are stored. Their text is in decimal, joined by dots. */
template <class Self, class T, size_t N, int Id>
class Fields : public SimpleValue<Self, Id> {
public:
    static constexpr uint64_t kSize = N * sizeof(T);
    constexpr Fields() = default;
    constexpr explicit Fields(const std::array<T, N>& fields) : mFields(fields) {}
    explicit Fields(DataIO::BoundedDataSource& source) {
        for (T& field : mFields) field = static_cast<T>(DataIO::readNumber(source, sizeof(T)));
    }

    constexpr const std::array<T, N>& fields() const { return mFields; }
    constexpr T operator[](size_t i) const { return mFields[i]; }

    std::u16string toString(StringRepresentationEncodingType = {}) const override {
        std::u16string text;
        for (T field : mFields) text += (text.empty() ? u"" : u".") + numberText(uint64_t{field});
        return text;
    }
    uint64_t serializedSize() const override { return kSize; }
    void serialize(DataIO::DataSink& sink) const override {
        for (T field : mFields) DataIO::writeNumber(sink, field, sizeof(T));
    }

    friend constexpr bool operator==(const Self& a, const Self& b) { return a.fields() == b.fields(); }

private:
    std::array<T, N> mFields{};
};

/** Bytes that nobody here interprets: all that the source has left. */
template <class Self, int Id>
class ByteValue : public SimpleValue<Self, Id> {
public:
    ByteValue() = default;
    explicit ByteValue(std::vector<uint8_t> bytes) : mBytes(std::move(bytes)) {}
    explicit ByteValue(DataIO::BoundedDataSource& source) : mBytes(DataIO::readBytes(source, source.remaining())) {}

    const std::vector<uint8_t>& bytes() const { return mBytes; }
    const uint8_t* data() const { return mBytes.data(); }
    uint64_t size() const { return mBytes.size(); }

    std::u16string toString(StringRepresentationEncodingType = {}) const override { return bytesText(mBytes); }
    uint64_t serializedSize() const override { return mBytes.size(); }
    void serialize(DataIO::DataSink& sink) const override { sink.write(mBytes.data(), mBytes.size()); }

    friend bool operator==(const Self& a, const Self& b) { return a.bytes() == b.bytes(); }

private:
    std::vector<uint8_t> mBytes;
};

enum class TextEncoding { iso, utf8, utf16 };
std::vector<uint8_t> encodeText(TextEncoding encoding, std::u16string_view text);
std::u16string decodeText(TextEncoding encoding, std::span<const uint8_t> bytes);

/** A text, which ends at its first NUL. The bytes behind it are kept and written back. */
template <class Self, TextEncoding Encoding, int Id>
class Text : public SimpleValue<Self, Id> {
public:
    Text() = default;
    Text(std::u16string_view text) : mText(text), mStored(encodeText(Encoding, text)) {}
    explicit Text(DataIO::BoundedDataSource& source) : mStored(DataIO::readBytes(source, source.remaining())) {
        mText = decodeText(Encoding, mStored);
    }

    const std::u16string& value() const { return mText; }

    std::u16string toString(StringRepresentationEncodingType = {}) const override { return mText; }
    uint64_t serializedSize() const override { return mStored.size(); }
    void serialize(DataIO::DataSink& sink) const override { sink.write(mStored.data(), mStored.size()); }

    friend bool operator==(const Self& a, const Self& b) { return a.value() == b.value(); }

private:
    std::u16string mText;
    std::vector<uint8_t> mStored;
};

// clang-format off
struct UInt8 final : Number<UInt8, uint8_t, 16> { using Number::Number; };
struct UInt16 final : Number<UInt16, uint16_t, 19> { using Number::Number; };
struct UInt32 final : Number<UInt32, uint32_t, 18> { using Number::Number; };
struct UInt64 final : Number<UInt64, uint64_t, 17> { using Number::Number; };
struct Int8 final : Number<Int8, int8_t, 31> { using Number::Number; };
struct Int16 final : Number<Int16, int16_t, 34> { using Number::Number; };
struct Int32 final : Number<Int32, int32_t, 33> { using Number::Number; };
struct Int64 final : Number<Int64, int64_t, 32> { using Number::Number; };
struct UTF16 final : Number<UTF16, uint16_t, 12> { using Number::Number; };
struct SignalStandard final : Number<SignalStandard, uint8_t, 21> { using Number::Number; };
struct Orientation final : Number<Orientation, uint8_t, 26> { using Number::Number; };
struct CodedContentType final : Number<CodedContentType, uint8_t, 39> { using Number::Number; };
/// Its text is "true" or "false"; every byte but 0 is true and is written back as 1.
struct Boolean final : Number<Boolean, bool, 36> { using Number::Number; };
/// In edit units.
struct Position final : Number<Position, int64_t, 25> { using Number::Number; };
/// In edit units; -1 when the writer did not know it yet.
struct Length final : Number<Length, int64_t, 28> { using Number::Number; };

struct StrongReference final : Identifier<StrongReference, 16, 5> { using Identifier::Identifier; };
struct WeakReference final : Identifier<WeakReference, 16, 6> { using Identifier::Identifier; };
struct AUID final : Identifier<AUID, 16, 38> { using Identifier::Identifier; };
struct UMID64 final : Identifier<UMID64, 64, 14> { using Identifier::Identifier; };

struct UUID final : Identifier<UUID, 16, 9> {
    using Identifier::Identifier;
    /// A new random one.
    static UUID generate();
};

struct UMID32 final : Identifier<UMID32, 32, 15> {
    using Identifier::Identifier;
    /// A new basic UMID.
    static UMID32 generate();
};

struct LocalTag final : Identifier<LocalTag, 2, 27> {
    using Identifier::Identifier;
    constexpr LocalTag(uint16_t tag) { mBytes = {static_cast<uint8_t>(tag >> 8), static_cast<uint8_t>(tag)}; }
    constexpr uint16_t value() const { return static_cast<uint16_t>(mBytes[0] << 8 | mBytes[1]); }
};

/// Major and minor number.
struct VersionType final : Fields<VersionType, uint8_t, 2, 1> { using Fields::Fields; };
/// Major, minor, patch, build, release kind.
struct ProductVersion final : Fields<ProductVersion, uint16_t, 5, 24> { using Fields::Fields; };
/// X and Y in units of 0.00002.
struct ColorPrimary final : Fields<ColorPrimary, uint16_t, 2, 37> { using Fields::Fields; };
/// Three pairs of X and Y.
struct ThreeColorPrimaries final : Fields<ThreeColorPrimaries, uint16_t, 6, 3> { using Fields::Fields; };
/// Ssiz, XRsiz and YRsiz of one component.
struct J2KComponentSizing final : Fields<J2KComponentSizing, uint8_t, 3, 20> { using Fields::Fields; };

/** Year (two bytes), month, day, hour, minute, second, quarter milliseconds. Its text is "2024-03-01 12:30:15.040". */
struct Timestamp final : Fields<Timestamp, uint8_t, 8, 2> {
    using Fields::Fields;
    std::u16string toString(StringRepresentationEncodingType = {}) const override;
};

/** The components of a pixel in stored order; a code of 0 ends them. */
struct RGBALayout final : Fields<RGBALayout, uint8_t, 16, 22> {
    using Fields::Fields;
    static constexpr uint32_t kComponents = 8;
    constexpr uint8_t code(uint32_t component) const { return (*this)[2 * component]; }
    constexpr uint8_t depth(uint32_t component) const { return (*this)[2 * component + 1]; }
};

struct Stream final : ByteValue<Stream, 4> { using ByteValue::ByteValue; };
struct Unknown final : ByteValue<Unknown, 7> { using ByteValue::ByteValue; };
struct DataValue final : ByteValue<DataValue, 8> { using ByteValue::ByteValue; };
struct Indirect final : ByteValue<Indirect, 35> { using ByteValue::ByteValue; };

struct UTF8String final : Text<UTF8String, TextEncoding::utf8, 10> { using Text::Text; };
struct UTF16String final : Text<UTF16String, TextEncoding::utf16, 11> { using Text::Text; };
struct ISO8String final : Text<ISO8String, TextEncoding::iso, 29> { using Text::Text; };
struct ISO7String final : Text<ISO7String, TextEncoding::iso, 30> { using Text::Text; };
// clang-format on

/** Two numbers, kept as they are stored: 50/2 and 25/1 differ until `normalise`. */
class Rational final : public SimpleValue<Rational, 23> {
public:
    static constexpr uint64_t kSize = 8;
    constexpr Rational(int32_t numerator = 0, int32_t denominator = 1)
        : mNumerator(numerator), mDenominator(denominator) {}
    explicit Rational(DataIO::BoundedDataSource& source);

    constexpr int32_t numerator() const { return mNumerator; }
    constexpr int32_t denominator() const { return mDenominator; }
    /// Reduces the fraction and brings the sign into the numerator.
    void normalise();

    std::u16string toString(StringRepresentationEncodingType = {}) const override;
    uint64_t serializedSize() const override { return kSize; }
    void serialize(DataIO::DataSink& sink) const override;

    friend constexpr bool operator==(const Rational& a, const Rational& b) {
        return a.mNumerator == b.mNumerator && a.mDenominator == b.mDenominator;
    }

private:
    int32_t mNumerator;
    int32_t mDenominator;
};

[[noreturn]] void throwNoLabel(std::string_view text);
[[noreturn]] void throwNoItem(uint64_t i);

/** A SMPTE universal label: 16 bytes in files, other sizes only when made from text or bytes.
 *
 *  `==` compares all bytes. Byte 7 is the version of the register in which the label was entered, so look-ups use
 *  `sameLabel` or a container ordered by `LabelOrder`, which leave it out. */
class UniversalLabel final : public SimpleValue<UniversalLabel, 13> {
public:
    static constexpr uint64_t kSize = 16;
    static constexpr uint32_t kCapacity = 32;

    constexpr UniversalLabel() = default;
    constexpr ~UniversalLabel() override {} // written out, because GCC 12 misses the implicit one in constants
    /// From "06.0e.2b.34..." in any letter case. Throws `InvalidFormat` for any other text.
    constexpr explicit UniversalLabel(std::string_view dotted) {
        for (size_t i = 0; i < dotted.size() || mSize == 0; i += 3) {
            const int high = i + 1 < dotted.size() ? hexDigit(dotted[i]) : -1;
            const int low = i + 1 < dotted.size() ? hexDigit(dotted[i + 1]) : -1;
            const bool ends = i + 2 == dotted.size() || (i + 3 < dotted.size() && dotted[i + 2] == '.');
            if (high < 0 || low < 0 || !ends || mSize == kCapacity) throwNoLabel(dotted);
            mBytes[mSize++] = static_cast<uint8_t>(high << 4 | low);
        }
    }
    /// At most `kCapacity` bytes are taken.
    constexpr explicit UniversalLabel(std::span<const uint8_t> bytes) {
        while (mSize < bytes.size() && mSize < kCapacity) mBytes[mSize] = bytes[mSize], ++mSize;
    }
    explicit UniversalLabel(DataIO::BoundedDataSource& source);

    constexpr uint32_t size() const { return mSize; }
    constexpr const uint8_t* data() const { return mBytes.data(); }
    constexpr uint8_t operator[](size_t i) const { return mBytes[i]; }

    std::u16string toString(StringRepresentationEncodingType = {}) const override { return bytesText({data(), mSize}); }
    uint64_t serializedSize() const override { return mSize; }
    void serialize(DataIO::DataSink& sink) const override { sink.write(data(), mSize); }

    friend constexpr bool operator==(const UniversalLabel& a, const UniversalLabel& b) {
        return a.mSize == b.mSize && a.mBytes == b.mBytes;
    }
    friend constexpr std::strong_ordering operator<=>(const UniversalLabel& a, const UniversalLabel& b) {
        return a.mBytes <=> b.mBytes;
    }

private:
    static constexpr int hexDigit(char c) {
        if (c >= '0' && c <= '9') return c - '0';
        const char lower = static_cast<char>(c | 0x20);
        return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
    }

    std::array<uint8_t, kCapacity> mBytes{};
    uint32_t mSize = 0;
};

/// Byte 7 of a label or key.
constexpr size_t kRegisterVersion = 7;

/** Orders labels without regard to the register version. */
struct LabelOrder {
    constexpr bool operator()(const UniversalLabel& a, const UniversalLabel& b) const {
        for (size_t i = 0; i < UniversalLabel::kCapacity; ++i)
            if (i != kRegisterVersion && a[i] != b[i]) return a[i] < b[i];
        return a.size() < b.size();
    }
};

/// Whether both name the same thing: equal but for the register version.
constexpr bool sameLabel(const UniversalLabel& a, const UniversalLabel& b) {
    return !LabelOrder{}(a, b) && !LabelOrder{}(b, a);
}

/** Many values of one type. In a file: their count, the size of one, the values. */
class Collection : public BaseType {
public:
    static constexpr uint64_t kHeaderSize = 8;
    uint32_t size() const { return static_cast<uint32_t>(mItems->size()); }
    /// Throws `NotFound` beyond the end.
    const SimpleDataType& at(uint32_t i) const { return mItems->at(i); }
    /// All items, when they are of type T; otherwise null.
    template <class T>
    const std::vector<T>* items() const {
        const auto* items = dynamic_cast<const ItemsOf<T>*>(mItems.get());
        return items ? &items->values : nullptr;
    }

    /// Every item accepts the visitor, in order.
    void accept(Visitors::Visitor& visitor) const override;
    std::u16string toString(StringRepresentationEncodingType = {}) const override;
    uint64_t serializedSize() const override { return kHeaderSize + size() * mItemSize; }
    void serialize(DataIO::DataSink& sink) const override;

    /// The values side by side, in place of an object for each.
    class Items {
    public:
        virtual ~Items() = default;
        virtual size_t size() const = 0;
        virtual const SimpleDataType& at(size_t i) const = 0;
    };
    template <class T>
    class ItemsOf final : public Items {
    public:
        explicit ItemsOf(std::vector<T> items) : values(std::move(items)) {}
        size_t size() const override { return values.size(); }
        const SimpleDataType& at(size_t i) const override {
            if (i >= values.size()) throwNoItem(i);
            return values[i];
        }
        const std::vector<T> values;
    };

protected:
    /// All items must have the same size.
    template <class T>
    explicit Collection(std::vector<T> items) {
        if constexpr (requires { T::kSize; })
            mItemSize = T::kSize;
        else if (!items.empty())
            mItemSize = items[0].serializedSize();
        mItems = std::make_shared<ItemsOf<T>>(std::move(items));
    }
    /** Reads a whole collection of the item type `itemType`. Items of another size than the type's become
     *  `DataValue`s. Throws `NoFactory` for an unknown type, `InvalidLength` for a count beyond the source's bytes. */
    Collection(DataIO::BoundedDataSource& source, int itemType);

private:
    uint64_t mItemSize = 0;
    std::shared_ptr<const Items> mItems; // never changes, so copies share it
};

/// Ordered.
class Array final : public Collection {
public:
    static constexpr int kType = 40;
    template <class T>
    explicit Array(std::vector<T> items) : Collection(std::move(items)) {}
    Array(DataIO::BoundedDataSource& source, int itemType) : Collection(source, itemType) {}
    std::unique_ptr<BaseType> clone() const override;
};

/// Unordered.
class Batch final : public Collection {
public:
    static constexpr int kType = 41;
    template <class T>
    explicit Batch(std::vector<T> items) : Collection(std::move(items)) {}
    Batch(DataIO::BoundedDataSource& source, int itemType) : Collection(source, itemType) {}
    std::unique_ptr<BaseType> clone() const override;
};

namespace Visitors {

/** Told the type of a value by the value itself. Override what is of interest. */
class Visitor {
public:
    virtual ~Visitor() = default;
    virtual void visit(const VersionType&) {}
    virtual void visit(const Timestamp&) {}
    virtual void visit(const ThreeColorPrimaries&) {}
    virtual void visit(const Stream&) {}
    virtual void visit(const StrongReference&) {}
    virtual void visit(const WeakReference&) {}
    virtual void visit(const Unknown&) {}
    virtual void visit(const DataValue&) {}
    virtual void visit(const UUID&) {}
    virtual void visit(const UTF8String&) {}
    virtual void visit(const UTF16String&) {}
    virtual void visit(const UTF16&) {}
    virtual void visit(const UniversalLabel&) {}
    virtual void visit(const UMID64&) {}
    virtual void visit(const UMID32&) {}
    virtual void visit(const UInt8&) {}
    virtual void visit(const UInt64&) {}
    virtual void visit(const UInt32&) {}
    virtual void visit(const UInt16&) {}
    virtual void visit(const J2KComponentSizing&) {}
    virtual void visit(const SignalStandard&) {}
    virtual void visit(const RGBALayout&) {}
    virtual void visit(const Rational&) {}
    virtual void visit(const ProductVersion&) {}
    virtual void visit(const Position&) {}
    virtual void visit(const Orientation&) {}
    virtual void visit(const LocalTag&) {}
    virtual void visit(const Length&) {}
    virtual void visit(const ISO8String&) {}
    virtual void visit(const ISO7String&) {}
    virtual void visit(const Int8&) {}
    virtual void visit(const Int64&) {}
    virtual void visit(const Int32&) {}
    virtual void visit(const Int16&) {}
    virtual void visit(const Indirect&) {}
    virtual void visit(const Boolean&) {}
    virtual void visit(const ColorPrimary&) {}
    virtual void visit(const AUID&) {}
    virtual void visit(const CodedContentType&) {}
};

} // namespace Visitors

template <class Self, int Id>
void SimpleValue<Self, Id>::accept(Visitors::Visitor& visitor) const {
    visitor.visit(static_cast<const Self&>(*this));
}

namespace Factories {

/** Makes values whose type is known only by its number. */
class BaseTypeFactory {
public:
    static const BaseTypeFactory& instance();

    /** Reads one value of a simple type from all that remains of `value`. Throws `NoFactory` for an unknown number and
     *  `InvalidLength`, before any byte is read, when the type has another size. */
    std::unique_ptr<SimpleDataType> create(KLV::Value& value, int type) const;
    /// The same for an `Array` or `Batch` of items of type `itemType`.
    std::unique_ptr<Collection> create(KLV::Value& value, int type, int itemType) const;
};

} // namespace Factories
} // namespace Types

namespace Templates {

/** A fraction, always reduced and with the sign in its numerator. A denominator of 0 stays 0; nothing here throws. */
template <class T>
class Rational {
public:
    constexpr Rational(T numerator = 0, T denominator = 1);
    constexpr explicit Rational(const Types::Rational& rational)
        : Rational(rational.numerator(), rational.denominator()) {}

    constexpr T numerator() const { return mNumerator; }
    constexpr T denominator() const { return mDenominator; }

    friend constexpr bool operator==(const Rational&, const Rational&) = default;

private:
    T mNumerator;
    T mDenominator;
};

template <class T>
constexpr Rational<T>::Rational(T numerator, T denominator) : mNumerator(numerator), mDenominator(denominator) {
    // Unsigned, because the smallest number has no positive counterpart.
    using U = std::make_unsigned_t<T>;
    const auto magnitude = [](T value) { return value < 0 ? U{0} - static_cast<U>(value) : static_cast<U>(value); };
    U a = magnitude(numerator), b = magnitude(denominator);
    while (b != 0) {
        const U rest = a % b;
        a = b;
        b = rest;
    }
    if (a == 0) return;
    const U top = magnitude(numerator) / a, bottom = magnitude(denominator) / a;
    mNumerator = static_cast<T>((numerator < 0) != (denominator < 0) ? U{0} - top : top);
    mDenominator = static_cast<T>(bottom);
}

} // namespace Templates

namespace Utils {

/// UTF-8 of a wide text; unpaired surrogates become U+FFFD.
std::string wstringToString(std::u16string_view text);

/// UTF-16 of a UTF-8 text; bytes that are no UTF-8 become U+FFFD.
std::u16string stringToWstring(std::string_view text);

} // namespace Utils

namespace Platform {

/** Remembers the name and nothing else: number texts all over the process need the C locale. */
void setLocale(const char* name);
std::string locale();

} // namespace Platform
} // namespace MSDK::Pro
