/*
 * Checks the string class against answers known from elsewhere: a std::string taken through the
 * same steps, Python's codecs and hashes, and tables of inputs with their results. The two random
 * tests start from fixed seeds, so a failure comes back at the same step or round. The table tests
 * build a new string for each case, so no case depends on the one before it. Together they also
 * pin down the edges: null pointers, zero bytes, positions behind the end, malformed encodings and
 * sources that lie inside the string being changed.
 */
#include "foundation/GxList.h"
#include "foundation/GxString.h"
#include "support/Python.h"

#include <gtest/gtest.h>

#include <random>

namespace StringTest {
namespace {

using Texts = std::vector<std::string>;

// Puts the string and its model through the same random edit and compares them after each step.
// One string lives through the whole run, so an edit meets whatever capacity, offset or moved-from
// state the earlier ones left behind.
TEST(String, RandomEditsEqualAStandardString) {
    std::mt19937 random(1);
    CGxString text;
    std::string model;
    for (int step = 0; step < 20000; ++step) {
        // The position may equal the length, and the count may reach past the end. The model clips
        // both, so the string has to do the same without being told its own length.
        const unsigned n = random() % 60, at = random() % (model.size() + 1);
        std::string fresh(n, 0);
        for (char& c : fresh) c = 'a' + random() % 26;
        switch (random() % 11) {
        case 0:
            // With fewer than 40 characters the zero byte must end the copy, with more the limit
            // must: 59 characters leave 40.
            text.Set(fresh.c_str(), 40), model = fresh.substr(0, 40);
            break;
        case 1:
            text.Append(fresh.c_str()), model += fresh;
            break;
        case 2:
            // The source lies in the buffer that is being overwritten, so the characters must
            // survive an overlapping move.
            text.Set(text.pcGetText() + at, n), model = model.substr(at, n);
            break;
        case 3:
            // Appending may need a larger buffer while the source still points into the old one,
            // so the old one has to last until the copy is done.
            text.Append(text.pcGetText() + at, n), model += model.substr(at, n);
            break;
        case 4:
            text.CutLeft(n), model.erase(0, n);
            break;
        case 5:
            text.CutRight(n), model.resize(model.size() - std::min<size_t>(n, model.size()));
            break;
        case 6:
            // Reserving may move the text but must not change it, hence no step for the model. The
            // capacity test keeps the second argument true once the buffer has passed 1000.
            text.Reserve(n, step % 16 != 0 || text.nGetCapacity() > 1000);
            break;
        case 7:
            // std::string::copy writes no terminator, so UpdateLength finds the right length only
            // if the string itself has put a zero behind the n characters.
            fresh.copy(text.pcGetBuffer(n), n), text.UpdateLength(), model = fresh;
            break;
        case 8:
            text = text.sMid(at) + "|" + text.sRight(n),
            model = model.substr(at) + "|" + model.substr(model.size() - std::min<size_t>(n, model.size()));
            break;
        case 9:
            text += 'x', model += 'x';
            break;
        case 10: {
            // The move must leave an empty string that can still be read and assigned to. Copying
            // the text back restores the state the model kept all along.
            CGxString taken(std::move(text));
            ASSERT_STREQ(text.pcGetText(), "");
            text = taken;
        }
        }
        // The first check compares length and contents, the second that a zero byte stands right
        // behind them for C callers.
        ASSERT_EQ(text.View(), model) << step;
        ASSERT_STREQ(text.pcGetText(), model.c_str()) << step;
    }
}

TEST(String, NullTextsAreEmptyAndAZeroByteEndsAText) {
    const char* const none = nullptr;
    // The given length of 5 is an upper limit: the zero byte after "ab" ends the text at 2. In the
    // same way only "c" arrives from the three bytes appended below.
    CGxString text("ab\0cd", 5);
    text.Append(none);
    text += std::string_view("c\0d", 3);
    EXPECT_EQ((none + text + none).View(), "abc");
    // The text has 3 characters, so position 5 lies behind its end and gives an empty string, not
    // an error.
    EXPECT_EQ(text.sMid(5, 3).View(), "");
    text.Set(none);
    EXPECT_EQ(text, CGxString::sEmpty());
    EXPECT_EQ(CGxString('\0', 4).nGetLength(), 0u);
}

TEST(String, AnEmptyOneLivesInItselfAndCuttingMovesNothing) {
    const CGxString empty;
    // The subtraction is unsigned, so one comparison checks both ends: an address before the
    // object wraps to a huge number. It shows that an empty string needs no buffer elsewhere.
    EXPECT_LT(reinterpret_cast<uintptr_t>(empty.pcGetText()) - reinterpret_cast<uintptr_t>(&empty), sizeof empty);

    CGxString text('x', 100);
    const char* const start = text.pcGetText();
    // Cutting at the left only advances the start, which leaves 30 free characters in front.
    // Reserve(90) then finds room for the remaining 70 and more by moving them back to the
    // beginning of the same buffer.
    text.CutLeft(30);
    EXPECT_EQ(text.pcGetText(), start + 30);
    text.Reserve(90);
    EXPECT_EQ(text.pcGetText(), start);
}

TEST(String, OneBeyond32BitsThrowsAndChangesNothing) {
    CGxString text("kept");
    EXPECT_THROW(text.pcGetBuffer(CGxString::kAll), std::length_error);
    // Hex takes two characters a byte, so 0x80000000 bytes need 2^32 characters, which would wrap
    // to 0 in 32 bits. The source holds a single byte, so the throw has to come before anything is
    // read.
    EXPECT_THROW(text.SetBinary("", 0x80000000, true), std::length_error);
    EXPECT_THROW(text.Indent(CGxString::kAll), std::length_error);
    EXPECT_EQ(text.View(), "kept");
}

TEST(String, FormatTakesWideNumbersAnyLengthAndItsOwnText) {
    CGxString text("%I64d %022I64u %%I64d I64 %s");
    // The format is the string's own text, so the result must be complete before the old buffer is
    // overwritten. A width of 22 puts two zeros before the 20 digits of the largest number, while
    // an I64 behind a doubled percent sign or without one stays as it is.
    text.Format(text.pcGetText(), INT64_MIN, UINT64_MAX, "end");
    EXPECT_EQ(text.View(), "-9223372036854775808 0018446744073709551615 %I64d I64 end");
    // The results have 1023, 1025 and 3001 characters, so they fall on both sides of 1024, and
    // both arguments again point into the destination.
    for (const unsigned n : {511, 512, 1500}) {
        text = CGxString('a', n);
        text.Format("%s-%s", text.pcGetText(), text.pcGetText());
        EXPECT_EQ(text.View(), std::string(n, 'a') + "-" + std::string(n, 'a'));
    }
}

// Covers each code point below 0x10400, then each 37th down from the highest one. Zero is left out
// because it would end the text, and the surrogates because Python refuses to encode them.
TEST(StringUnicode, CodePointsOfEveryLengthEqualPythonsCodecs) {
    const auto encoded = [](const std::string& codec) {
        return test_support::Python(
            "import sys\n"
            "text = ''.join(chr(c) for c in [*range(1, 0x10400), *range(0x10FFFF, 0x10400, -37)]"
            " if not 0xD800 <= c < 0xE000)\n"
            "sys.stdout.buffer.write((text + '\\0').encode('" +
            codec + "'))");
    };
    const std::string utf8 = encoded("utf-8"), utf16 = encoded("utf-16-le"), utf32 = encoded("utf-32-le");
    const CGxString text(utf8);
    const auto units = text.pwcCreateUTF16();
    const auto codePoints = text.puCreateUTF32();
    // The Python text ends with a zero character, so comparing its full size also checks the
    // terminator of the converted arrays.
    ASSERT_EQ(memcmp(units.get(), utf16.data(), utf16.size()), 0);
    ASSERT_EQ(memcmp(codePoints.get(), utf32.data(), utf32.size()), 0);

    EXPECT_TRUE(CGxString(units.get()) == text);
    CGxString back;
    back.SetUTF32(codePoints.get());
    EXPECT_TRUE(back == text);
}

TEST(StringUnicode, AConversionEndsAtWhatIsMalformed) {
    // A high surrogate without its partner ends the text, whether a letter follows or the count
    // stops before the partner. With it, D83D and DE00 make U+1F600 in four bytes. A lone low
    // surrogate is taken as a code point of its own and gets three bytes.
    const char16_t broken[] = {'A', 0xD83D, 'B', 0}, pair[] = {'A', 0xD83D, 0xDE00}, low[] = {0xDC00, 0};
    EXPECT_EQ(CGxString(broken).View(), "A");
    EXPECT_EQ(CGxString(pair, 2).View(), "A");
    EXPECT_EQ(CGxString(pair, 3).View(), "A\xF0\x9F\x98\x80");
    EXPECT_EQ(CGxString(low).View(), "\xED\xB0\x80");
    // The letter is followed by a stray continuation byte, a sequence cut short, an overlong zero
    // and a five-byte form. Each must end the result right after the "a".
    for (const char* bad : {"a\x9Fz", "a\xE2\x82", "a\xC0\x80z", "a\xF8\x88\x80\x80\x80z"})
        EXPECT_EQ(std::u16string(CGxString(bad).pwcCreateUTF16().get()), u"a");

    // Writing goes further than reading: 0x200000 gets the five-byte form refused above and
    // 0x4000000 one of six bytes. 0x80000000 needs more than 31 bits and becomes the single byte
    // BD.
    const uint32_t beyond[] = {0x200000, 0x4000000, 0x80000000};
    CGxString text;
    text.SetUTF32(beyond, 3);
    EXPECT_EQ(text.View(), "\xF8\x88\x80\x80\x80\xFC\x84\x80\x80\x80\x80\xBD");
}

TEST(StringSearch, SearchesAndReplacementsEqualThoseOfAStandardString) {
    std::mt19937 random(2);
    const auto word = [&](unsigned longest) {
        std::string text(random() % (longest + 1), 0);
        // The brackets and the last two bytes differ by 0x20, just as upper and lower case do.
        // Folding that touches more than the letters therefore shows up as a false match.
        for (char& c : text) c = "aAbB[{\xC4\xE4"[random() % 8];
        return text;
    };
    for (int round = 0; round < 20000; ++round) {
        const std::string whole = word(12), part = word(2), with = word(2);
        const bool exact = round % 2;
        const auto folded = [&](std::string text) {
            for (char& c : text) c = exact ? c : c == 'A' ? 'a' : c == 'B' ? 'b' : c;
            return text;
        };
        const std::string hay = folded(whole), needle = folded(part);
        // Each fifth round passes kAll. The other starts go up to 13, which is behind the end of
        // even the longest text of 12.
        const unsigned start = round % 5 ? random() % 14 : CGxString::kAll;
        SCOPED_TRACE(whole + " / " + part + " / " + std::to_string(start));
        CGxString text(whole);
        // An empty part is found nowhere, whereas std::string finds it at once, so the model
        // treats it apart. Its npos turns into -1 as an int.
        ASSERT_EQ(text.nFind(part, start, exact), part.empty() ? -1 : int(hay.find(needle, start)));
        ASSERT_EQ(text.nReverseFind(part, start, exact), part.empty() ? -1 : int(hay.rfind(needle, start)));
        ASSERT_EQ(text.nFindOneOf(part, start), int(whole.find_first_of(part, start)));
        // An empty part begins and ends an empty text and no other, again unlike std::string.
        ASSERT_EQ(text.bStartsWith(part, exact), part.empty() ? whole.empty() : hay.starts_with(needle));
        ASSERT_EQ(text.bEndsWith(part, exact), part.empty() ? whole.empty() : hay.ends_with(needle));

        // Replacement runs from left to right without overlaps, and what was put in is not
        // searched again. Matches are sought in the folded text, but the characters between them
        // keep their case.
        std::string replaced;
        for (size_t at = 0; at < whole.size();) {
            const bool found = !part.empty() && hay.compare(at, needle.size(), needle) == 0;
            replaced += found ? with : whole.substr(at, 1);
            at += found ? part.size() : 1;
        }
        ASSERT_EQ(text.bReplace(part, with, exact), !part.empty() && hay.find(needle) != hay.npos);
        ASSERT_EQ(text.View(), replaced);
    }
}

TEST(StringSearch, Comparing) {
    struct Case {
        const char *a, *b;
        unsigned mode;
        bool numeric;
        int sign;
    };
    // Bytes compare unsigned. Mode 1 folds to lower case, which puts "_" before "A"; mode 2
    // compares paths with either slash, resolving ".." and ignoring a slash at the end. Numeric
    // comparison lets digit runs decide only if the rest agrees, so "a10x" still comes before
    // "a9y". The difference between 4000000000 and 1 does not fit an int and must not flip the
    // sign.
    constexpr Case kCases[] = {
        {"a", "\xC3", 0, false, -1},
        {"B", "a", 0, false, -1},
        {"B", "a", 1, false, 1},
        {"_", "A", 1, false, -1},
        {"ab", "AB", 7, false, 0},
        {"file10", "file9", 0, false, -1},
        {"file10", "file9", 0, true, 1},
        {"a2b10", "A2B9", 1, true, 1},
        {"a007", "a7", 0, true, 0},
        {"a10x", "a9y", 0, true, -1},
        {"a10b1", "a9b", 0, true, -1},
        {"n4000000000", "n1", 0, true, 1},
        {"/a/x/../b/", "\\a\\b", 2, false, 0},
        {"/A", "/a", 2, false, -1},
        {"/", "", 2, false, 1},
        {"", "", 2, false, 0},
        {"/v10/", "\\v9", 2, true, 1},
    };
    const auto sign = [](int n) { return (n > 0) - (n < 0); };
    for (const Case& c : kCases) {
        EXPECT_EQ(sign(CGxString(c.a).nCompare(c.b, c.mode, c.numeric)), c.sign) << c.a << " " << c.b;
        // Swapping the sides must flip the sign, and equal texts must stay equal.
        EXPECT_EQ(sign(CGxString(c.b).nCompare(c.a, c.mode, c.numeric)), -c.sign) << c.a << " " << c.b;
    }
}

TEST(StringSearch, Wildcards) {
    struct Case {
        const char *text, *patterns;
        bool matches;
    };
    // Patterns are split at commas and semicolons, case is ignored, and an empty pattern matches
    // nothing. A star stops at the first character that fits what follows: in "aba", "*a" takes
    // the first "a" and leaves "ba" over, while in "*?a" the question mark uses up that "a" and
    // the last one fits.
    constexpr Case kCases[] = {
        {"LUT.CUBE", "*.txt;*.cube", true},
        {"lut.3dl", ",*.txt,,*.cube", false},
        {"abc", "A?C", true},
        {"ac", "a?c", false},
        {"no dot", "*.*", true},
        {"", "*", true},
        {"", "", false},
        {"aba", "*a", false},
        {"aba", "*?a", true},
        {"ab", "ab**", true},
        {"ab", "ab*?", false},
        {"abc", "ab*??", true},
        {"abc", "ab", false},
        {"a-b-c", "a*b*c", true},
        {"ab", "*???b", false},
    };
    for (const Case& c : kCases)
        EXPECT_EQ(CGxString(c.text).bMatchWildcards(c.patterns), c.matches) << c.text << " " << c.patterns;
}

TEST(StringTokens, SeparatorsQuotesAndEscapes) {
    struct Case {
        const char *text, *separators;
        bool quotes;
        char escape;
        Texts tokens;
    };
    // Runs of separators yield no empty tokens, and no separators at all yield the whole text.
    // Quotes and escape characters stay in the token; they only keep a separator from splitting
    // it. A quote left open reaches to the end.
    const Case kCases[] = {
        {",;a,,b;", ",;", false, 0, {"a", "b"}},
        {",,", ",", false, 0, {}},
        {"a b", "", false, 0, {"a b"}},
        {"x \"a b\" c", " ", false, 0, {"x", "\"a", "b\"", "c"}},
        {"x \"a b\" c", " ", true, 0, {"x", "\"a b\"", "c"}},
        {"k=\"a b\"z \"c\"", " ", true, 0, {"k=\"a b\"z", "\"c\""}},
        {"\"a\"\"b c\"", " ", true, 0, {"\"a\"\"b", "c\""}},
        {"x \"open end", " ", true, 0, {"x", "\"open end"}},
        {"a\\,b,c\\,", ",", false, '\\', {"a\\,b", "c\\,"}},
    };
    for (const Case& c : kCases) {
        CGxString text(c.text);
        Texts tokens;
        for (CGxString token; text.bExtractToken(c.separators, token, c.quotes, c.escape);) tokens.emplace_back(token);
        EXPECT_EQ(tokens, c.tokens) << c.text;
        EXPECT_TRUE(text.bIsEmpty());
    }

    // Extraction also takes the separators on both sides of the token, so just "b" is left. An
    // empty text leaves the token alone, but one made up of separators clears it, though both
    // return false.
    CGxString text(",,a,,b"), token;
    text.bExtractToken(",", token);
    EXPECT_EQ(text.View(), "b");
    EXPECT_FALSE(CGxString().bExtractToken(",", token));
    EXPECT_EQ(token.View(), "a");
    EXPECT_FALSE(CGxString(",").bExtractToken(",", token));
    EXPECT_EQ(token.View(), "");
}

// Case does not count, and the first spelling stays: "A" over "a", "b" over "B". The inverted
// checksum sorts the upper-case forms by falling CRC-32, and the whole separator string follows
// each token, including the last.
TEST(StringTokens, DuplicatesGoAndTheRestFollowsItsHashes) {
    CGxString text("b,A;a,c,B,gain");
    text.RemoveDuplicateTokens(",;");
    EXPECT_EQ(text.View(), test_support::Python(R"(
import zlib
for t in sorted(['b', 'A', 'c', 'gain'], key=lambda t: ~zlib.crc32(t.upper().encode())): print(t, end=',;'))"));
}

TEST(StringTokens, DigitRunsBecomeNumbers) {
    CGxString text("0a012b4294967297");
    // The list's pointers carry the numbers themselves and must not be followed. Values wrap at 32
    // bits, so 4294967297 arrives as 1.
    CGxList<void> numbers;
    text.StripDigitRuns(numbers);
    EXPECT_EQ(text.View(), "ab");
    std::vector<uintptr_t> values;
    for (void* number : numbers) values.push_back(reinterpret_cast<uintptr_t>(number));
    EXPECT_EQ(values, (std::vector<uintptr_t>{0, 12, 1}));
}

// Yields two initialisers, the call as text for the failure message and a lambda that makes it.
// The parameter's name s is part of the interface: a case can pass the edited string to its own
// edit.
#define EDIT(call) #call, [](CGxString & s) { s.call; }

TEST(StringEdit, EachEditGivesItsText) {
    struct Case {
        const char* name;
        void (*edit)(CGxString&);
        const char *before, *after;
    };
    // Replacing "b" in "abb" by the string itself must use the text from before the edit. CopyCase
    // carries the last case on over a digit and past the end of its pattern: "A1b" turns "wxYZ"
    // into "WXyz". Safe names lose malformed bytes and get a mark for forbidden characters; a
    // colon survives in a path only behind a single drive letter, which a digit is not.
    const Case kCases[] = {
        {EDIT(Trim()), "\t a b \r\n", "a b"},
        {EDIT(Trim(" ")), "   ", ""},
        {EDIT(Trim("")), " a ", " a "},
        {EDIT(bCutPrefix("AB", false)), "abc", "c"},
        {EDIT(bReplace("b", s)), "abb", "aabbabb"},
        {EDIT(bReplaceFirst("A", "<>", false)), "bab a", "b<>b a"},
        {EDIT(bReplaceLast("A", "<>", false)), "bab a.", "bab <>."},
        {EDIT(RemoveChars("a-")), "a-A-b", "Ab"},
        {EDIT(RemoveCharsNoCase("aB-")), "a-A-bc", "c"},
        {EDIT(RemoveDigits()), "1a23b0", "ab"},
        {EDIT(ReplaceCharsNotIn("", '*')), "ab", "**"},
        {EDIT(ReplaceNonNameChars('_')), "a-b.c d/\xC3\xA4", "a-b.c_d___"},
        {EDIT(MakeUpper()), "az`{\xC3\xA4", "AZ`{\xC3\xA4"},
        {EDIT(MakeLower()), "AZ@[\xC3\x84", "az@[\xC3\x84"},
        {EDIT(CopyCase("A1b")), "wxYZ", "WXyz"},
        {EDIT(CopyCase("")), "wX", "wX"},
        {EDIT(Indent(2)), "a\nb\n", "  a\n  b\n  "},
        {EDIT(ExpandTabs(4)), "a\tb\t\tc\n\n\tc", "a   b       c\n    c\n"},
        {EDIT(ExpandTabs(0)), "a\tb", "a\tb"},
        {EDIT(ConvertLineEndings(2)), "a\nb\rc\r\nd\n\r\ne\n\n", "a\r\nb\r\nc\r\nd\r\n\r\ne\r\n\r\n"},
        {EDIT(ConvertLineEndings(1)), "a\r\r\rb\n", "a\r\rb\n"},
        {EDIT(ConvertToCommaSeparated()), "a b     1,5 \t\t\tc\r\n", "a b, 1 5,c\n"},
        {EDIT(ConvertNumberFormatsToHashes()), "s_%04D_%015d_%016d_%d", "s_#_#_%016d_%d"},
        {EDIT(RemoveNumberSuffix('_')), "a_1_22", "a_1"},
        {EDIT(RemoveNumberSuffix('_')), "a_1x", "a_1x"},
        {EDIT(RemoveNumberSuffix('_')), "12", "12"},
        {EDIT(MakeFileNameSafe('_')), "a/b\\c:\xC3\xA4\x9F (1)\xE2\x82", "a_b_c_\xC3\xA4 (1)"},
        {EDIT(MakeFileNameSafe('_')), "\xE2/./x", "_._x"},
        {EDIT(MakePathSafe('_')),
         "\x80"
         "C:\\a:b?.txt",
         "C:\\a_b_.txt"},
        {EDIT(MakePathSafe('_')), "1:x", "1_x"},
    };
    for (const Case& c : kCases) {
        CGxString text(c.before);
        c.edit(text);
        EXPECT_EQ(text.View(), c.after) << c.name;
    }
    EXPECT_TRUE(CGxString("a\tb").ExpandTabs(4));
    EXPECT_FALSE(CGxString("a b").ExpandTabs(4));
}

TEST(StringEdit, TheLastNumberOfANameBecomesAFormat) {
    struct Case {
        const char *name, *format;
        unsigned number;
    };
    // Only the last number counts, so the 2 of "v2" stays. Leading zeros become a width, as "0012"
    // gives %04i and 12. Without a number the output must still change from 99 to 0.
    constexpr Case kCases[] = {{"v2_frame0012.dpx", "v2_frame%04i.dpx", 12}, {"12", "%i", 12}, {"none", "none", 0}};
    for (const Case& c : kCases) {
        unsigned number = 99;
        EXPECT_EQ(CGxString(c.name).sGetNumberFormat(&number).View(), c.format);
        EXPECT_EQ(number, c.number);
    }
}

TEST(StringEdit, SafeNames) {
    struct Case {
        const char* text;
        bool name, fileName, path;
    };
    // Plain names are limited to ASCII; file names also take UTF-8, blanks and brackets. A path
    // may add a drive and backslashes, but a forward slash or malformed UTF-8 fails all three.
    constexpr Case kCases[] = {
        {"", true, true, true},        {"a_B-1.x", true, true, true},  {"\xC3\xA4 (1)", false, true, true},
        {"C:\\a", false, false, true}, {"ab:c", false, false, false},  {"a/b", false, false, false},
        {"\x9F", false, false, false}, {"\xC3/", false, false, false},
    };
    for (const Case& c : kCases) {
        const CGxString text(c.text);
        EXPECT_EQ(text.bIsNameSafe(), c.name) << c.text;
        EXPECT_EQ(text.bIsFileNameSafe(), c.fileName) << c.text;
        EXPECT_EQ(text.bIsPathSafe(), c.path) << c.text;
    }
}

} // namespace
} // namespace StringTest
