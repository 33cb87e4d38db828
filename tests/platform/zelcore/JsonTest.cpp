/*
 * Checks how Variant objects become JSON text and come back. The first test writes an object,
 * parses the text and compares the values; the others feed JSONParse text that is cut off or
 * followed by more, and ask GetAs for types that a value does not fit.
 */
#include "zelcore/Json.h"

#include <gtest/gtest.h>

#include <cstring>

namespace JsonTest {
using namespace zelcore::serialization;

TEST(Json, WritesInOrderAndReadsBackExactly) {
    Variant object;
    // The names are out of alphabetical order, so an object that sorted them would fail the
    // comparison below. Both limits need 64-bit integers: a double would lose their last digits.
    AddToObject(object, "zulu", UINT64_MAX);
    AddToObject(object, "alpha", INT64_MIN);
    AddToObject(object, "text", u"Käse");
    // 0xFF cannot occur in UTF-8, so the writer has to put U+FFFD in its place.
    AddToObject(object, "bytes", "a\xFF");
    AddToObject(object, "ratio", 0.5);
    const auto text = GetJSONUTF8String(object, false);
    EXPECT_EQ(text, "{\"zulu\":18446744073709551615,\"alpha\":-9223372036854775808,\"text\":\"Käse\","
                    "\"bytes\":\"a\uFFFD\",\"ratio\":0.5}");
    EXPECT_EQ(GetJSONString(object["text"], false), u"\"Käse\"");

    const Variant read = JSONParse(text.data(), text.size());
    EXPECT_EQ(GetAs<uint64_t>(GetVariantInObject(read, "zulu")), UINT64_MAX);
    EXPECT_EQ(GetAs<int64_t>(GetVariantInObject(read, "alpha")), INT64_MIN);
    EXPECT_EQ(GetAs<std::u16string>(GetVariantInObject(read, "text")), u"Käse");
    EXPECT_EQ(GetAs<double>(GetVariantInObject(read, "ratio")), 0.5);
    EXPECT_TRUE(ObjectHasProperty(read, "ratio"));
    EXPECT_FALSE(ObjectHasProperty(read, "missing"));
    EXPECT_TRUE(GetVariantInObject(read, "missing").is_null());
    // A lookup in something that is no object, here the number 5, gives null as a missing name
    // does.
    EXPECT_TRUE(GetVariantInObject(Variant(5), "missing").is_null());
}

TEST(Json, TakesTheFirstValueAndNothingFromBadText) {
    struct Case {
        const char* text;
        Variant value;
    };
    // What follows a complete first value is ignored, so " 12 13" gives 12, while a value that
    // breaks off or is malformed gives null as a whole.
    const Case kCases[] = {
        {"{\"a\":[1,2]} garbage", {{"a", {1, 2}}}},
        {" 12 13", 12},
        {"", nullptr},
        {"{\"a\":", nullptr},
        {"[1,}", nullptr},
    };
    for (const Case& c : kCases) EXPECT_EQ(JSONParse(c.text, std::strlen(c.text)), c.value) << c.text;
}

TEST(Json, RefusesValuesOfAnotherType) {
    EXPECT_THROW(GetAs<int32_t>("12"), std::bad_cast);
    EXPECT_THROW(GetAs<int32_t>(1.5), std::bad_cast);
    // 2^31 is one more than an int32_t holds; the value is refused, not wrapped round to a
    // negative one.
    EXPECT_THROW(GetAs<int32_t>(int64_t{1} << 31), std::bad_cast);
    EXPECT_THROW(GetAs<uint32_t>(-1), std::bad_cast);
    EXPECT_THROW(GetAs<bool>("True"), std::bad_cast);
    EXPECT_THROW(GetAs<std::string>(nullptr), std::bad_cast);
    EXPECT_EQ(GetAs<uint32_t>(7), 7u);
    EXPECT_TRUE(GetAs<bool>(true) && GetAs<bool>(2) && GetAs<bool>("true"));
    EXPECT_FALSE(GetAs<bool>(0) || GetAs<bool>("false"));
    EXPECT_EQ(GetAs<double>(7), 7.0);
}
} // namespace JsonTest
