/*
 * Sends values of the library's types through the visitor and compares the trace lines that it
 * writes. The sink appends each line to `text`, which `print` empties before each value, so a
 * result holds the trace of one value only. Nothing arrives until the level of the category is
 * raised.
 */
#include "TextPrintVisitor.h"

#include "zelcore/Debug.h"

#include <gtest/gtest.h>

namespace TextPrintVisitorTest {
using namespace MSDK::Pro::Types;

TEST(TextPrintVisitor, TracesTypeAndValue) {
    std::string text;
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view line) { text += line; });
    MXFUtils::TextPrintVisitor visitor;
    const auto print = [&](const BaseType& value) {
        text.clear();
        value.accept(visitor);
        return text;
    };
    EXPECT_EQ(print(Int8(65)), "") << "the category is silent";

    zelcore::debug::SetTraceLevel("MXFUtils", 5);
    EXPECT_EQ(print(Int8(65)), "\t\t<Int8 65/>\r\n");
    EXPECT_EQ(print(UTF16(65)), "\t\t<UTF16 65/>\r\n");
    EXPECT_EQ(print(Rational(30000, 1001)), "\t\t<Rational 30000/1001/>\r\n");
    EXPECT_EQ(print(Boolean(false)), "\t\t<Boolean false/>\r\n");
    EXPECT_EQ(print(LocalTag(0x3C0A)), "\t\t<LocalTag 3c.0a/>\r\n");
    EXPECT_EQ(print(UTF16String(u"caf\u00e9")), "\t\t<UTF16String caf\xC3\xA9/>\r\n");
    EXPECT_EQ(print(Unknown({1, 2})), "\t\t<Unknown />\r\n");
    EXPECT_EQ(print(Timestamp()), "") << "some types are not shown";
    zelcore::debug::SetTraceLevel("MXFUtils", 0);
    // The sink refers to the local `text`, so it must go before the test ends.
    zelcore::debug::SetTraceSink({});
}
} // namespace TextPrintVisitorTest
