/*
 * Tests how MXF value types are read, written, printed and compared. Most values are made as the
 * library makes them, by the type factory from a type number and a KLV value; WithValue supplies
 * that value from plain bytes and Serialized turns the result back into bytes. The rest covers
 * labels parsed from text, fractions, counted collections, visitors and generated identifiers.
 */
#include "mxf/Types.h"

#include "mxf/Exceptions.h"
#include "mxf/Klv.h"

#include <gtest/gtest.h>

#include <numeric>

namespace TypesTest {
using namespace MSDK::Pro;

namespace {

// The sink gets exactly the announced size, and the length check catches a type that writes less
// than it announces. The bytes are copied out before the sink goes away.
std::vector<uint8_t> Serialized(const Types::BaseType& value) {
    DataIO::Memory::MemoryDataSink sink(value.serializedSize());
    value.serialize(sink);
    EXPECT_EQ(sink.length(), value.serializedSize());
    return {sink.bytes(), sink.bytes() + sink.length()};
}

/// Runs `body` on a KLV value over the bytes.
template <class Body>
auto WithValue(const std::vector<uint8_t>& bytes, Body body) {
    // Source and value live only during this call, so what the body returns must not refer to
    // them.
    DataIO::Memory::MemoryDataSource source(bytes.data(), bytes.size());
    KLV::Value value(source, bytes.size());
    return body(value);
}

std::u16string TextOf(int type, const std::vector<uint8_t>& bytes) {
    return WithValue(bytes, [&](KLV::Value& value) {
        return Types::Factories::BaseTypeFactory::instance().create(value, type)->toString();
    });
}

/// Remembers by which name the visitor was called.
struct NameVisitor : Types::Visitors::Visitor {
    void visit(const Types::UInt32&) override { name = "UInt32"; }
    void visit(const Types::Unknown&) override { name = "Unknown"; }
    void visit(const Types::CodedContentType&) override { name = "CodedContentType"; }
    std::string name;
};

} // namespace

// Takes each type number through reading, writing and cloning, then offers one byte too many to
// those of fixed size.
TEST(MxfTypes, EveryTypeIsWrittenBackAsItWasRead) {
    // Sizes by type number, from 1 on; 0 takes any.
    constexpr int kSizes[] = {2, 8,  12, 0,  16, 16, 0, 0, 16, 0, 0, 2, 16, 64, 32, 1, 8, 4,  2, 3,
                              1, 16, 8,  10, 8,  1,  2, 8, 0,  0, 1, 8, 4,  2,  0,  1, 4, 16, 1};
    int type = 0;
    for (int size : kSizes) {
        // Types that take any length get 21 bytes. The bytes count up from 1, so one that is lost
        // or swapped shows.
        std::vector<uint8_t> bytes(size ? size : 21);
        std::iota(bytes.begin(), bytes.end(), 1);
        // The capture raises the outer counter and keeps a copy, so the first pass runs with type
        // 1 and the second lambda below sees the same number.
        WithValue(bytes, [&, type = ++type](KLV::Value& value) {
            const auto read = Types::Factories::BaseTypeFactory::instance().create(value, type);
            EXPECT_EQ(Serialized(*read), bytes) << type;
            EXPECT_EQ(Serialized(*read->clone()), bytes) << type;
            EXPECT_TRUE(value.endOfStream()) << type;
        });
        if (size == 0) continue;
        bytes.push_back(0);
        WithValue(bytes, [&](KLV::Value& value) {
            EXPECT_THROW(Types::Factories::BaseTypeFactory::instance().create(value, type), Exceptions::InvalidLength);
            // A refused value must not have been partly consumed.
            EXPECT_EQ(value.remaining(), bytes.size()) << "the value is left for a type that fits";
        });
    }
    EXPECT_THROW(TextOf(0, {}), Exceptions::NoFactory);
    // The table above has 39 sizes, so 40 is the first number past it.
    EXPECT_THROW(TextOf(40, {}), Exceptions::NoFactory);
}

TEST(MxfTypes, TextForms) {
    const std::vector<uint8_t> label = {0x06, 0x0E, 0x2B, 0x34, 0x04, 0x01, 0x01, 0x0A,
                                        0x0D, 0x01, 0x03, 0x01, 0x02, 0x01, 0xFF, 0x00};
    const struct {
        int type;
        std::vector<uint8_t> bytes;
        std::u16string text;
    } kCases[] = {
        {Types::UniversalLabel::kType, label, u"06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.01.ff.00"},
        {Types::LocalTag::kType, {0x3C, 0x0A}, u"3c.0a"},
        {Types::Rational::kType, {0, 0, 0x75, 0x30, 0, 0, 0x03, 0xE9}, u"30000/1001"},
        {Types::Int8::kType, {0xFF}, u"-1"},
        {Types::UInt8::kType, {65}, u"65"},
        {Types::Length::kType, {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, u"-1"},
        {Types::UInt64::kType, {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, u"18446744073709551615"},
        {Types::Boolean::kType, {1}, u"true"},
        {Types::UTF16String::kType, {0, 'Z', 0, 'e', 0, 0, 0, 'x'}, u"Ze"},
        {Types::UTF16String::kType, {0, 'Z', 0}, u"Z"},
        {Types::UTF8String::kType, {0xF0, 0x9F, 0x8E, 0xA5, 0xC3, 0xA9, 0xC3}, u"\U0001F3A5\u00E9\uFFFD"},
        {Types::ISO7String::kType, {'a', 'b', 0}, u"ab"},
        {Types::Timestamp::kType, {0x07, 0xE8, 3, 1, 12, 30, 15, 10}, u"2024-03-01 12:30:15.040"},
    };
    // Some cases worth knowing: 0x7530 and 0x03E9 are 30000 and 1001. UTF-16 text ends at the
    // first zero character, which drops the "x", and a lone last byte is ignored. A UTF-8 sequence
    // cut short becomes U+FFFD. The last byte of a timestamp counts units of 4 ms, so 10 prints as
    // .040.
    for (const auto& testCase : kCases) EXPECT_EQ(TextOf(testCase.type, testCase.bytes), testCase.text);
}

TEST(MxfTypes, LabelsFromText) {
    // Being constexpr, the text is parsed at compile time. Either case of hex digit is accepted,
    // and printing uses lower case.
    constexpr Types::UniversalLabel label("06.0E.2b.34");
    EXPECT_EQ(label.size(), 4u);
    EXPECT_EQ(label.toString(), u"06.0e.2b.34");
    // Needs two hex digits per byte and one dot between bytes, with nothing missing at either end.
    for (const char* text : {"", "06.", "6.0e", "060e", "06.0g", ".06", "06 0e", "06.0e.2", "06.0e."})
        EXPECT_THROW(Types::UniversalLabel{std::string_view(text)}, Exceptions::InvalidFormat) << text;

    // These differ only in the eighth byte, 01 against 0a, which sameLabel disregards and
    // operator!= does not. A label of another length is not the same.
    constexpr Types::UniversalLabel old("06.0e.2b.34.04.01.01.01.0d"), renewed("06.0e.2b.34.04.01.01.0a.0d");
    EXPECT_NE(old, renewed);
    EXPECT_TRUE(Types::sameLabel(old, renewed));
    EXPECT_FALSE(Types::sameLabel(old, label));
}

// Fractions are reduced on construction and the sign moves to the numerator: 3/-6 becomes -1/2.
// Zero denominators are kept, 25/0 as 1/0 and 0/0 unchanged. INT32_MIN is included because its
// absolute value does not fit into int32_t.
TEST(MxfTypes, Fractions) {
    using Fraction = Templates::Rational<int32_t>;
    const struct {
        int32_t numerator, denominator, reducedNumerator, reducedDenominator;
    } kCases[] = {
        {50, 2, 25, 1},
        {0, 25, 0, 1},
        {25, 0, 1, 0},
        {0, 0, 0, 0},
        {3, -6, -1, 2},
        {-30000, -1001, 30000, 1001},
        {INT32_MIN, 2, INT32_MIN / 2, 1},
    };
    for (const auto& c : kCases) {
        const Fraction fraction(c.numerator, c.denominator);
        EXPECT_EQ(fraction.numerator(), c.reducedNumerator) << c.numerator << "/" << c.denominator;
        EXPECT_EQ(fraction.denominator(), c.reducedDenominator) << c.numerator << "/" << c.denominator;
    }
    // Unlike the template above, this type keeps the numbers as given, so 50/2 and 25/1 are
    // unequal until normalise() reduces them.
    Types::Rational rational(50, 2);
    EXPECT_NE(rational, Types::Rational(25, 1));
    rational.normalise();
    EXPECT_EQ(rational, Types::Rational(25, 1));
}

// A batch starts with a 4-byte item count and a 4-byte item size, and their product must match the
// bytes that follow.
TEST(MxfTypes, CollectionsCheckTheirCountAgainstTheirBytes) {
    const auto read = [](const std::vector<uint8_t>& bytes, int itemType) {
        return WithValue(bytes, [&](KLV::Value& value) {
            return Types::Factories::BaseTypeFactory::instance().create(value, Types::Batch::kType, itemType);
        });
    };
    const std::vector<uint8_t> two = {0, 0, 0, 2, 0, 0, 0, 2, 0x01, 0x02, 0x03, 0x04};
    const auto numbers = read(two, Types::UInt16::kType);
    ASSERT_NE(numbers->items<Types::UInt16>(), nullptr);
    // Items are big-endian: 03 04 is 0x0304, printed as 772 below.
    EXPECT_EQ(numbers->items<Types::UInt16>()->at(1).value(), 0x0304);
    EXPECT_EQ(numbers->toString(), u"258, 772");
    EXPECT_EQ(Serialized(*numbers), two);
    EXPECT_THROW(numbers->at(2), Exceptions::NotFound);

    // Items of 2 bytes cannot be UInt32, so they are kept as raw data values and still written
    // back unchanged.
    const auto foreign = read(two, Types::UInt32::kType);
    EXPECT_NE(foreign->items<Types::DataValue>(), nullptr);
    EXPECT_EQ(Serialized(*foreign), two);

    // The item size of 16 has to survive although there are no items.
    const std::vector<uint8_t> empty = {0, 0, 0, 0, 0, 0, 0, 16};
    EXPECT_EQ(Serialized(*read(empty, Types::UUID::kType)), empty);

    // The first claims 6 bytes and has 4. In the second the product wraps to 1 in 32 bits, just
    // the one byte that is there, so it must be computed wider. The third multiplies to 0 and
    // would fit, yet claims over four billion items.
    for (const std::vector<uint8_t>& lie : std::vector<std::vector<uint8_t>>{
             {0, 0, 0, 3, 0, 0, 0, 2, 0x01, 0x02, 0x03, 0x04},
             {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0},
             {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0},
         })
        EXPECT_THROW(read(lie, Types::UInt16::kType), Exceptions::InvalidLength);
    // Too short even for count and item size, which is a different error from a wrong count.
    EXPECT_THROW(read({0, 0}, Types::UInt16::kType), Exceptions::NotEnoughData);
}

// Each value must reach the visit overload of its own class.
TEST(MxfTypes, ValuesTellTheirTypeToVisitors) {
    NameVisitor visitor;
    Types::UInt32(1).accept(visitor);
    EXPECT_EQ(visitor.name, "UInt32");
    Types::CodedContentType(1).accept(visitor);
    EXPECT_EQ(visitor.name, "CodedContentType");
}

TEST(MxfTypes, NewIdentifiersDiffer) {
    EXPECT_NE(Types::UUID::generate(), Types::UUID::generate());
    const Types::UMID32 umid = Types::UMID32::generate();
    EXPECT_NE(umid, Types::UMID32::generate());
    // Six bytes as text take 6 × 2 digits and 5 dots, hence 17 characters.
    EXPECT_EQ(umid.toString().substr(0, 17), u"06.0a.2b.34.01.01");
}
} // namespace TypesTest
