/*
 * Checks how strings and times turn into numbers, colours, bytes and dates and back. Python
 * computes the expected lines for the wide ranges of input, one line for each input and with the
 * fields in the order the test joins them; tables cover what is accepted, clamped or refused. Two
 * tests run under a locale with a decimal comma. The time tests share a fixture that fixes the
 * time zone before each one, since local fields depend on it.
 */
#include "../support/CommaLocale.h"
#include "foundation/GxString.h"
#include "foundation/GxTime.h"
#include "support/Python.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <optional>
#include <random>

namespace StringValuesTest {
namespace {

using test_support::PythonLines;
constexpr auto kRefused = std::nullopt;

/// What a parser reads. Fails the test when a refusal touches the output.
template <class T, class Parser, class... Limits>
std::optional<T> Parsed(const char* text, Parser parser, Limits... limits) {
    // A mark that shows whether a refusing parser wrote anything. For bool it becomes true.
    T value = 77;
    // A call through a member pointer cannot use default arguments, so callers have to pass the
    // limits a parser takes.
    if ((CGxString(text).*parser)(value, limits...)) return value;
    EXPECT_EQ(value, T(77)) << text;
    return kRefused;
}

TEST(StringValues, NumbersEqualPythonsAndReadBackWhereTheLocaleWritesAComma) {
    std::mt19937_64 random(3);
    // Starts with the extreme values. The others are random and shifted right by 0 to 63 bits,
    // which keeps the sign and spreads them over all magnitudes instead of leaving nearly all with
    // 19 digits.
    std::vector<int64_t> integers = {0, INT64_MIN, INT64_MAX, -1};
    while (integers.size() < 500) integers.push_back(int64_t(random()) >> random() % 64);
    std::vector<std::string> input;
    for (const int64_t n : integers) input.push_back(std::to_string(n));
    // The scale runs from 2^-80 to 2^19 as i goes through its hundreds. The printed fields must
    // stay in the order of the strings joined below.
    const auto expected = PythonLines(R"(
import sys
for i, line in enumerate(sys.stdin):
    n = int(line)
    x = float(n) * 2.0 ** (i % 100 - 80)
    print(n, n % 2**64, (n + 2**31) % 2**32 - 2**31, n % 2**32, n % 256, '%.*f' % (i % 18, x),
          ('%.6f' % x).rstrip('0').rstrip('.'), '%g,%g,%g' % (x, -x, x / 3), '%.17g' % x))",
                                      input);

    const test_support::CommaLocale comma;
    // Proves that the comma is in force. Without it the checks that follow would pass even if the
    // conversions obeyed the locale.
    ASSERT_EQ(std::to_string(0.5), "0,500000");
    for (size_t i = 0; i < integers.size(); ++i) {
        const int64_t n = integers[i];
        const double x = std::ldexp(double(n), int(i % 100) - 80), triple[3] = {x, -x, x / 3};
        CGxString exact, line;
        exact.Format("%.17g", x);
        for (const CGxString& text :
             {CGxString(n), CGxString(uint64_t(n)), CGxString(int(n)), CGxString(unsigned(n)), CGxString(uint8_t(n)),
              CGxString(x, i % 18, false, false), CGxString(x, 6, false, true), CGxString(triple)})
            line += text + " ";
        ASSERT_EQ((line + exact).View(), expected.at(i));

        // 17 significant digits identify a double, so reading back must give exactly the same
        // value.
        EXPECT_EQ(exact.fGetDouble(), x);
        if (x > 0) {
            EXPECT_EQ(("+" + exact).fGetDouble(), x);
        }
        EXPECT_EQ(CGxString(n).nGetInt64(), n);
        EXPECT_EQ(CGxString(int(n)).nGetInt(), int(n));
        EXPECT_EQ(CGxString(unsigned(n)).nGetUInt(), unsigned(n));
        EXPECT_EQ(CGxString(uint8_t(n)).nGetUInt8(), uint8_t(n));
        uint64_t wide = 0;
        EXPECT_TRUE(CGxString(uint64_t(n)).bGetUInt64(wide) && wide == uint64_t(n));
        double back[3];
        ASSERT_TRUE(CGxString(triple).bGetDoubleTriple(back));
        // The triple is written with six significant digits, which can be off by 5 parts in a
        // million, so the tolerance is relative to x.
        for (int k = 0; k < 3; ++k) EXPECT_NEAR(back[k], triple[k], std::abs(x) * 1e-5);
    }
    EXPECT_EQ(std::to_string(0.5), "0,500000") << "the thread keeps its locale";
}

TEST(StringValues, ZerosAreTrimmed) {
    // Two flags govern the zeros: 0.25 with three digits is "0.250" and loses one at each end.
    // Zero itself keeps its digit, and "-0.50" keeps both zeros with the last flag off.
    EXPECT_EQ(CGxString(0.25, 3, true, true).View(), ".25");
    EXPECT_EQ(CGxString(0.0, 4, true, true).View(), "0");
    EXPECT_EQ(CGxString(-0.5, 2, true, false).View(), "-0.50");
    // Zeros at the end go only behind a point, so "100" stays as it is while "00.0" shrinks to a
    // single zero.
    for (const auto& [before, after] : {std::pair{"007.10", "7.1"}, {"000", "0"}, {"100", "100"}, {"00.0", "0"}}) {
        CGxString text(before);
        text.TrimNumberZeros();
        EXPECT_EQ(text.View(), after);
    }
}

TEST(StringValues, WhatEachNumberParserTakes) {
    struct Case {
        const char* text;
        std::optional<int> asInt;
        std::optional<unsigned> asUnsigned;
        // Not optional, because this parser refuses none of these texts: it reads the number at
        // the start, ignores the rest and gives 0 where there is none.
        int64_t asInt64;
        std::optional<double> asDouble;
    };
    // The int parsers want the whole text to be a number and clamp what is too large for their
    // type. Minus signs wrap for unsigned, so -4294967295 becomes 1, until the number itself is
    // too large. Doubles also take hexadecimal and underflow to 0, but overflow is refused.
    const Case kCases[] = {
        {" \t+7", 7, 7, 7, 7},
        {"7 ", kRefused, kRefused, 7, kRefused},
        {"", kRefused, kRefused, 0, kRefused},
        {" ", kRefused, kRefused, 0, kRefused},
        {"-", kRefused, kRefused, 0, kRefused},
        {"+-1", kRefused, kRefused, 0, kRefused},
        {"abc", kRefused, kRefused, 0, kRefused},
        {"12abc", kRefused, kRefused, 12, kRefused},
        {"-1", -1, UINT_MAX, -1, -1},
        {"-4294967295", INT_MIN, 1, -4294967295, -4294967295.},
        {"4294967296", INT_MAX, UINT_MAX, 4294967296, 4294967296.},
        {"-100000000000000000000", INT_MIN, UINT_MAX, INT64_MIN, -1e20},
        {".5e1", kRefused, kRefused, 0, 5},
        {"0x10", kRefused, kRefused, 0, 16},
        {"1e-999", kRefused, kRefused, 1, 0},
        {"1e999", kRefused, kRefused, 1, kRefused},
        {"1,5", kRefused, kRefused, 1, kRefused},
        {"inf", kRefused, kRefused, 0, kRefused},
        {"nan", kRefused, kRefused, 0, kRefused},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.text);
        EXPECT_EQ(Parsed<int>(c.text, &CGxString::bGetInt, INT_MIN, INT_MAX), c.asInt);
        EXPECT_EQ(Parsed<unsigned>(c.text, &CGxString::bGetUInt, 0u, UINT_MAX), c.asUnsigned);
        EXPECT_EQ(Parsed<int64_t>(c.text, &CGxString::bGetInt64, INT64_MIN, INT64_MAX), c.asInt64);
        EXPECT_EQ(Parsed<double>(c.text, &CGxString::bGetDouble, -DBL_MAX, DBL_MAX), c.asDouble);
    }
    // Both limits belong to the range. A value outside the limits is refused, unlike one outside
    // the type, which is clamped first.
    EXPECT_EQ(Parsed<int>("10", &CGxString::bGetInt, 10, 10), 10);
    EXPECT_EQ(Parsed<int>("9", &CGxString::bGetInt, 10, 20), kRefused);
    EXPECT_EQ(Parsed<uint8_t>("256", &CGxString::bGetUInt8, 0, 255), kRefused);
    // The minus sign wraps here too: 2^64 - 2.
    EXPECT_EQ(Parsed<uint64_t>("-2", &CGxString::bGetUInt64, 0u, UINT64_MAX), UINT64_MAX - 1);
    // NaN is refused even between infinite limits, though it is neither below the one nor above
    // the other.
    EXPECT_EQ(Parsed<double>("nan", &CGxString::bGetDouble, -INFINITY, INFINITY), kRefused);
}

TEST(StringValues, Booleans) {
    for (const char* text : {"1", "True", "ON", "yes"}) EXPECT_TRUE(CGxString(text).bIsTrue()) << text;
    for (const char* text : {"0", "FALSE", "Off", "no"}) EXPECT_EQ(Parsed<bool>(text, &CGxString::bGetBool), false);
    // Unlike the number parsers, this one does not skip a leading blank.
    for (const char* text : {"2", " 1", ""}) EXPECT_EQ(Parsed<bool>(text, &CGxString::bGetBool), kRefused);
}

TEST(StringValues, ListsOfNumbers) {
    std::array<int, 4> ints{};
    EXPECT_TRUE(CGxString("1, -2,3,4").bGetIntQuad(ints.data()));
    EXPECT_FALSE(CGxString("5,6,7").bGetIntPair(ints.data()));
    // A list that is too short may already have stored its first number: the 8 arrives although
    // the call fails. The -2 behind it shows that the three numbers before this did not reach the
    // second place.
    EXPECT_FALSE(CGxString("8,").bGetIntPair(ints.data()));
    EXPECT_EQ(ints, (std::array{8, -2, 3, 4}));
    double pair[2];
    // A blank before the comma is refused here, while the four floats below accept it.
    for (const char* text : {"1,nan", "1 ,2", ",2", "1"}) EXPECT_FALSE(CGxString(text).bGetDoublePair(pair)) << text;

    using Floats = std::array<float, 4>;
    constexpr Floats kUntouched = {9, 9, 9, 9};
    // One number fills the three colours and two add an alpha; alpha is 1 where none is given. A
    // failing list must leave the output alone, so the nines also stand for a refusal.
    const std::pair<const char*, Floats> kCases[] = {
        {" 0.5 ", {.5, .5, .5, 1}},   {"0.5, 0.25", {.5, .5, .5, .25}},
        {"1 ,2,3", {1, 2, 3, 1}},     {"1,2,3, ", {1, 2, 3, 1}},
        {"1, 2, 3, 4", {1, 2, 3, 4}}, {"1,2,3,4,5", kUntouched},
        {"1,", kUntouched},           {"1,,3", kUntouched},
        {"1,2,3,nan", kUntouched},
    };
    for (const auto& [text, expected] : kCases) {
        Floats values = kUntouched;
        EXPECT_EQ(CGxString(text).bGetFloat4(values.data()), expected != kUntouched) << text;
        EXPECT_EQ(values, expected) << text;
    }
}

TEST(StringValues, Colours) {
    // Red is the lowest byte and alpha the highest. Numbers with a point count from 0 to 1, so 0.5
    // gives 127 or 0x7F; empty parts are skipped and anything after the fourth number is ignored.
    // Of several shades the last one wins: "light darkCyan" is dark, and "dark medium yellow" is
    // full yellow.
    const std::pair<const char*, std::optional<uint32_t>> kCases[] = {
        {"255,128,0", 0xFF0080FF},
        {"1.0, 0.5, 0", 0xFF007FFF},
        {"300,-0.5,1e300", 0xFFFFFFFF},
        {"0X1f,,2,3,4,x", 0x0403021F},
        {"0x123,0", kRefused},
        {"1,nan", kRefused},
        {"1, ,3", kRefused},
        {" ff0000 ", 0xFF0000FF},
        {"123", 123},
        {"12", 0xFF000012},
        {"Dark Red", 0xFF000080},
        {"transparent light blue", 0x80FF8080},
        {"light darkCyan", 0xFF808000},
        {"dark medium yellow", 0xFF00FFFF},
        {"purple", kRefused},
        {"dark", kRefused},
        {" ", kRefused},
    };
    for (const auto& [text, expected] : kCases)
        EXPECT_EQ(Parsed<uint32_t>(text, &CGxString::bGetColor), expected) << text;
    // Without an output to leave untouched, an unreadable colour becomes opaque black.
    EXPECT_EQ(CGxString("0102030405").nGetColor(), 0xFF000000);

    // Alpha is written only when it is not 255: 0x10203040 gives 64, 48, 32 and then 16.
    for (const auto& [rgba, text] : {std::pair{0xFF0080FFu, "255,128,0"}, {0x10203040u, "64,48,32,16"}}) {
        EXPECT_EQ(CGxString(CGxColor{rgba}).View(), text);
        EXPECT_EQ(CGxString(text).nGetColor(), rgba);
    }
}

TEST(StringValues, BinaryFormsEqualAModelAndReadBack) {
    // The second form starts with X and reads the bytes as one little-endian number, six bits a
    // digit with the lowest first. One byte thus takes two digits and three bytes take four.
    const auto expected = PythonLines(R"(
import string
digits = '+-' + string.digits + string.ascii_uppercase + string.ascii_lowercase
for n in range(1, 100):
    data = bytes((i * 73 + n * 31) % 256 for i in range(n))
    number = int.from_bytes(data, 'little')
    print(data.hex().upper())
    print('X' + ''.join(digits[number >> bit & 63] for bit in range(0, 8 * n, 6))))");
    size_t line = 0;
    for (unsigned n = 1; n < 100; ++n) {
        std::vector<uint8_t> bytes(n);
        for (unsigned i = 0; i < n; ++i) bytes[i] = i * 73 + n * 31;
        // The hex line comes first for each size, just as Python prints them, because the counter
        // walks through the lines in order.
        for (const bool hex : {true, false}) {
            CGxString text;
            text.SetBinary(bytes.data(), n, hex);
            ASSERT_EQ(text.View(), expected.at(line++));
            std::vector<uint8_t> back(n);
            // A buffer one byte too small must be refused.
            EXPECT_FALSE(text.bGetBinary(back.data(), n - 1));
            EXPECT_TRUE(text.bGetBinary(back.data(), n));
            EXPECT_EQ(back, bytes);
        }
    }
    // One digit behind the X holds just 6 bits, less than a byte. Five digits match no size
    // either, since three bytes need four and four bytes need six. Hex needs an even number of
    // valid digits.
    for (const char* text : {"", "X", "XA", "XAAAAA", "0g", "abc"})
        EXPECT_EQ(CGxString(text).nGetBinarySize(), 0u) << text;
}

TEST(StringValues, Versions) {
    // Leading zeros and blanks go, and so does what follows the fourth part.
    CGxString version("01. 2 .003.255.x");
    version.NormalizeVersion();
    EXPECT_EQ(version.View(), "1.2.3.255");
    // Refused are a missing fourth part, a part above 255 and one of four digits, even if most of
    // them are zeros.
    for (const char* text : {"1.2.3", "1.256.0.0", "0001.2.3.4"})
        EXPECT_FALSE(CGxString(text).bGetVersion(nullptr)) << text;
}

TEST(StringValues, TimeCodes) {
    // 90061 frames are 3602 seconds of 25 frames and 11 more. Hours are not cut to two digits, as
    // the largest frame number shows, and a rate that cannot divide gives zeros.
    EXPECT_EQ(CGxString::sTimeCode(25, 90061).View(), "01:00:02:11");
    EXPECT_EQ(CGxString::sTimeCode(29.97, 100).View(), "00:00:03:11");
    EXPECT_EQ(CGxString::sTimeCode(25, UINT_MAX).View(), "47721:51:31:20");
    for (const double rate : {0., double(NAN)}) EXPECT_EQ(CGxString::sTimeCode(rate, 5).View(), "00:00:00:00");
}

/// Central European time, by a rule that needs no zone files.
class Time : public testing::Test {
    void SetUp() override {
        // One hour east of Greenwich, with summer time from the last Sunday of March to the last
        // Sunday of October. The C library takes up the new value at tzset, and the Python process
        // inherits it, so both sides agree on local time.
        setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", true);
        tzset();
    }
    void TearDown() override {
        unsetenv("TZ");
        tzset();
    }
};

TEST_F(Time, TextsAndFieldsEqualPythonsAndReadBack) {
    std::mt19937_64 random(4);
    // The start of 1970, a leap day in a year divisible by 400, and the first second beyond 31
    // bits. The random ones reach into the year 8307, so years keep four digits.
    std::vector<std::string> seconds = {"0", "951782400", "2147483648"};
    while (seconds.size() < 300) seconds.push_back(std::to_string(random() % 200'000'000'000));
    // The first column is UTC, the others are local time. Days of the week count from Sunday as 0
    // and days of the year from 0, hence the corrections to Python's own numbers.
    const auto expected = PythonLines(R"(
import sys
from datetime import datetime, timedelta
for line in sys.stdin:
    t = datetime.fromtimestamp(int(line))
    print(datetime(1970, 1, 1) + timedelta(seconds=int(line)), t, t.strftime('%I:%M:%S:%p'), t.year, t.month,
          (t.month + 2) // 3, t.day, t.isoweekday() % 7, t.timetuple().tm_yday - 1, t.hour, t.minute, t.second))",
                                      seconds);
    for (size_t i = 0; i < seconds.size(); ++i) {
        const CGxTime time(std::stol(seconds[i]));
        CGxString line = time.sGetDateTimeUTC() + " " + time.sGetDate(true) + " " + time.sGetTime(true, true) + " " +
                         time.sGetTime(false, true);
        for (const int field :
             {time.nGetYear(), time.nGetMonth(), time.nGetQuarter(), time.nGetDay(), time.nGetDayOfWeek(),
              time.nGetDayOfYear(), time.nGetHour(), time.nGetMinute(), time.nGetSecond()})
            line += " " + CGxString(field);
        ASSERT_EQ(line.View(), expected.at(i));
        CGxTime back;
        // Reading must accept the other separators and skip the white space around the text.
        EXPECT_TRUE((" " + time.sGetDate(false) + " " + time.sGetTime(true, false) + "\n").bGetTime(back));
        EXPECT_EQ(back, time);
    }
}

TEST_F(Time, LocalFieldsRollOver) {
    // The 30th of February 2024 rolls over to 1 March, whose local midnight is 23:00 UTC the day
    // before.
    EXPECT_EQ(CGxTime::tFromDate("2024-02-30 ").sGetDateTimeUTC().View(), "2024-02-29 23:00:00");
    CGxTime time(2024, 4, 45, 12, 0, 0);
    EXPECT_EQ(time.sGetDateTimeUTC().View(), "2024-05-15 10:00:00");
    time.SetMonth(14);
    EXPECT_EQ(time.sGetDateTimeUTC().View(), "2025-02-15 10:00:00") << "read as summer time still";
    // Each setter rolls over at once, so the order matters: day 0 gives 31 January, hour 25 gives
    // 1 February at 01:00, minute -1 gives 00:59, and second 61 ends at 01:00:01.
    time.SetYear(2030), time.SetDay(0), time.SetHour(25), time.SetMinute(-1);
    EXPECT_EQ(time.SetSecond(61), CGxTime(2030, 2, 1, 1, 0, 1).nGetValue());
    // A file time counts steps of 100 nanoseconds from 1601. This one is a single step short of
    // second 10 and must be cut, not rounded.
    EXPECT_EQ(CGxTime(CGxFileTime{133604065899999999}).sGetDateTimeUTC().View(), "2024-05-17 08:03:09");
}

TEST_F(Time, WhatCannotBeConverted) {
    // Unlike local fields, these do not roll over: hour 24 and second 60 are refused, as are a
    // missing time, a surplus part and dates before 1970.
    for (const char* text : {"", "2024-13-01 00:00:00", "2024-05-17 24:00:00", "2024-05-17 08:03:60", "2024-05-17",
                             "2024-05-17 08:03:09:1", "1969-12-31 00:00:00", "4294967295-01-01 00:00:00"})
        EXPECT_FALSE(CGxTime::tFromDateTimeUTC(text).bIsValid()) << text;
    // Day 30 of February still rolled over above, but no month has a day 32.
    for (const CGxTime time : {CGxTime::tFromDate("2024-05-32"), CGxTime(CGxFileTime{5}), CGxTime(CGxFileTime{~0ul}),
                               CGxTime(INT_MIN, INT_MIN, 1, 0, 0, 0)})
        EXPECT_FALSE(time.bIsValid());
    // Times that cannot be shown give empty texts and fallback fields, and a setter returns them
    // unchanged instead of starting from those fields.
    for (const int64_t seconds : {CGxTime::kInvalid, int64_t{-86400}, INT64_MAX}) {
        CGxTime time(seconds);
        EXPECT_EQ((time.sGetDateTimeUTC() + time.sGetLocaleDate()).View(), "");
        EXPECT_EQ((std::array{time.nGetYear(), time.nGetMonth(), time.nGetQuarter(), time.nGetDay(), time.nGetHour()}),
                  (std::array{0, 1, 1, 1, 0}));
        EXPECT_EQ(time.SetYear(2000), seconds);
    }
    // A year of five digits does not fit the form of the date.
    EXPECT_EQ(CGxTime(10000, 6, 1, 0, 0, 0).sGetDate(false).View(), "");
}

TEST_F(Time, LocaleFormsFollowTheEnvironmentAndAreUTF8) {
    const test_support::CommaLocale german;
    const CGxTime time(2024, 3, 5, 15, 4, 5);
    EXPECT_EQ((time.sGetLocaleDate() + " " + time.sGetLocaleTime()).View(), "05.03.2024 15:04:05");
    EXPECT_EQ(CGxString(time, true).View(), "Di 05 M\xC3\xA4r 2024 15:04:05 CET");
    // The digits depend on the clock, so only the fixed characters between them are compared.
    CGxString stamp = CGxString::sGetTimeStamp();
    stamp.RemoveDigits();
    EXPECT_EQ(stamp.View(), "_d.._t--");
}

TEST_F(Time, MonthNames) {
    // Months count from 1; the numbers on either side of the range get a text of their own.
    for (const auto& [month, name] :
         {std::pair{1, "January"}, {12, "December"}, {0, "Invalid Month"}, {13, "Invalid Month"}})
        EXPECT_EQ(CGxTime::sGetMonthName(month).View(), name);
}

} // namespace
} // namespace StringValuesTest
