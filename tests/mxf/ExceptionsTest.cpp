/*
 * Checks that one handler for BaseException catches three kinds of the library's exceptions, and
 * that what() gives back the text each was thrown with.
 */
#include "mxf/Exceptions.h"

#include <gtest/gtest.h>

namespace ExceptionsTest {
using namespace MSDK::Pro::Exceptions;

TEST(MxfExceptions, OneHandlerTakesThemAllWithTheirText) {
    const auto textOf = [](auto thrower) -> std::string {
        try {
            thrower();
        } catch (const BaseException& exception) {
            return exception.what();
        } catch (const std::exception&) {
        }
        return "another handler";
    };
    EXPECT_EQ(textOf([] { throw IOError("no file"); }), "no file");
    // UTF-16 text comes out as narrow text, the surrogate pair of the last character included.
    EXPECT_EQ(textOf([] { throw InvalidIndexSegment(u"Größe \U0001F3A5", "Index", 7); }), "Größe \U0001F3A5");
    EXPECT_EQ(textOf([] { throw Assertion("no package", "Reader.cpp", 12); }), "no package");
}
} // namespace ExceptionsTest
