/*
 * Checks how texts reach a user: translated by the dictionary, rendered from an error, or filled
 * in where braces name a variable. Dictionary tests load a file and localize texts of the form
 * $$$/key=default; what was loaded or asked before decides the next answer, so the order of calls
 * in a test counts. Error tests compare HTML and plain renderings, nested reports included.
 * Variable tests expand texts from a fixed list of values while an overridden hook records the
 * keys it is shown.
 */
#include "services/GxError.h"
#include "services/GxLocalizationDictionary.h"
#include "services/GxPropertyList.h"
#include "services/GxValue.h"
#include "services/GxVariableExpander.h"
#include "support/Python.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <ctime>
#include <fstream>
#include <thread>

namespace UserTextsTest {
namespace {

using Pair = std::pair<const char*, const char*>;

class Dictionary : public testing::Test {
protected:
    bool Load(const std::string& content) {
        // The unnamed stream is destroyed at the semicolon, so the file is flushed and closed
        // before the dictionary opens it.
        std::ofstream(mFolder / "texts") << content;
        return mDictionary.bLoad((mFolder / "texts").c_str());
    }
    std::string Localized(const CGxString& text) { return mDictionary.sLocalize(text).pcGetText(); }
    std::string WithKeysLocalized(CGxString text) {
        mDictionary.LocalizeQuotedKeys(text);
        return text.pcGetText();
    }

    const test_support::TemporaryFolder mFolder;
    CGxLocalizationDictionary mDictionary;
};

TEST_F(Dictionary, LoadsAlikeFromEveryEncoding) {
    // The length of the mark, 0 or 1, is part of the name, so the UTF-8 files with and without it
    // do not overwrite each other.
    const std::vector<std::string> files = test_support::PythonLines(R"(
folder = input()
text = '$$$/First=größer € 🎬\r\n\r\n# no entry\n\t"$$$/Last=ende" '
for encoding, mark in [('utf-8', '')] + [(e, '\ufeff') for e in ('utf-8', 'utf-16-le', 'utf-16-be', 'utf-32-le', 'utf-32-be')]:
    path = f'{folder}/{encoding}-{len(mark)}'
    open(path, 'wb').write((mark + text).encode(encoding))
    print(path)
)",
                                                                     {mFolder.Path()});
    // Without this a failed script would leave an empty list, and the loop would pass with nothing
    // tested.
    ASSERT_EQ(files.size(), 6u);
    for (const std::string& file : files) {
        // A failed load keeps the entries of the file before, which would answer the lookups just
        // as well; hence the ASSERT.
        ASSERT_TRUE(mDictionary.bLoad(file.c_str())) << file;
        EXPECT_EQ(Localized("$$$/FIRST=x"), "größer € 🎬") << file;
        EXPECT_EQ(Localized("$$$/Last=x"), "ende") << file;
    }
}

TEST_F(Dictionary, TakesATranslationWhosePlaceholdersAgree) {
    // Capital and small s agree, d and s do not, and a width as in %5s counts as a difference. A
    // translation may have a further placeholder. Of two entries for one key the later wins. In
    // escapes, \x4a gives J and \q gives q, an incomplete \x4 vanishes, and a lone backslash at
    // the end stays.
    constexpr std::tuple<const char*, const char*, const char*> kCases[] = {
        // in the file, the default, shown
        {"Bonjour %S", "Hello %s", "Bonjour %S"},
        {"Bonjour %d", "Hello %s", "Hello %s"},
        {"%d sur %s", "%d of %s", "%d sur %s"},
        {"%d sur %5s", "%d of %s", "%d of %s"},
        {"5%: %d", "5% of %d", "5%: %d"},
        {"%d %s", "%d", "%d %s"},
        {"a=b\n$$$/k=later", "x", "later"},
        {R"(\"\\\n\r\t\x4a\x4B\xZ1\x1Z\q\)", "x", "\"\\\n\r\tJKq\\"},
        {R"(a\x4)", "x", "a"},
    };
    for (const auto& [translation, original, shown] : kCases) {
        ASSERT_TRUE(Load(std::string("$$$/K=") + translation));
        EXPECT_EQ(Localized("$$$/K=" + CGxString(original)), shown);
    }
}

TEST_F(Dictionary, TheFirstDefaultStandsAndResultsOutliveAReplacement) {
    // Without $$$/ at its start or without an equals sign, a text comes back as the very object
    // passed in, so the result lives only as long as the argument.
    for (const CGxString text : {"Hello=1", "$$$/NoSign", "$$$=x", ""}) EXPECT_EQ(&mDictionary.sLocalize(text), &text);
    // The key ends at the first equals sign. The default is remembered, so a later one for the
    // same key is ignored until a load succeeds.
    EXPECT_EQ(Localized("$$$/D=First=1"), "First=1");
    EXPECT_EQ(Localized("$$$/d=Second"), "First=1");

    ASSERT_TRUE(Load("$$$/B=Bonjour %d"));
    EXPECT_EQ(Localized("$$$/d=Second"), "Second");
    const CGxString& earlier = mDictionary.sLocalize("$$$/B=Hello %d");
    // The loaded translation has %d, which does not agree with %s, so the default is shown
    // instead.
    EXPECT_EQ(Localized("$$$/B=Hello %s"), "Hello %s");
    EXPECT_EQ(Localized("$$$/B=Hi"), "Hello %s");

    EXPECT_FALSE(Load("\n\n\n"));
    std::filesystem::resize_file(mFolder / "texts", (200 << 20) + 1);
    EXPECT_FALSE(mDictionary.bLoad((mFolder / "texts").c_str()));
    EXPECT_FALSE(mDictionary.bLoad((mFolder / "missing").c_str()));
    // The failed loads have not disturbed the entries: the default with %d gets the same object as
    // before, and the earlier reference is still valid.
    EXPECT_EQ(&mDictionary.sLocalize("$$$/B=Hello %d"), &earlier);
    EXPECT_EQ(earlier.View(), "Bonjour %d");
}

TEST_F(Dictionary, LocalizesQuotedKeysInsideAText) {
    // A key loses its surrounding quotes; other quoted words keep theirs. An escaped quote does
    // not end a key, but a quote after two backslashes does. Inserted text is not searched again,
    // so $$$/D stays. An unclosed key is left alone.
    constexpr Pair kCases[] = {
        {R"(a "b" "$$$/A=one""$$$/B=two" c)", R"(a "b" onetwo c)"},
        {R"("$$$/C=see \"$$$/D=d\"" "$$$/E=e")", R"(see "$$$/D=d" e)"},
        {R"("$$$/F=f\\" ")", R"(f\\ ")"},
        {R"("$$$/G" "$$$/H=open\")", R"($$$/G "$$$/H=open\")"},
    };
    for (const auto& [text, shown] : kCases) EXPECT_EQ(WithKeysLocalized(text), shown);
}

TEST_F(Dictionary, ShowsNamesOfFilesAndFoldersTranslatedOrUnchanged) {
    ASSERT_TRUE(Load("$$$/LocalizedFileNames/Warm.look=Chaud\n$$$/LocalizedFolderNames/Looks=Styles"));
    // The key functions give quoted keys with the name as default, so a name must survive
    // LocalizeQuotedKeys even with quotes and an equals sign in it.
    constexpr Pair kFiles[] = {{"/a/Warm.look", "Chaud"}, {"/a/\"x\" y=2.look", "\"x\" y=2.look"}, {"/a/", ""}};
    constexpr Pair kFolders[] = {{"C:\\a\\Looks", "Styles"}, {"/a/Looks/", "Styles"}, {"a\\ba\\", "ba"}, {"", ""}};
    for (const auto& [path, shown] : kFiles)
        EXPECT_EQ(WithKeysLocalized(mDictionary.sGetLocalizedFileNameKey(path)), shown);
    for (const auto& [path, shown] : kFolders)
        EXPECT_EQ(WithKeysLocalized(mDictionary.sGetLocalizedFolderNameKey(path)), shown);
    constexpr Pair kLanguages[] = {{"FR_ca", "fr_FR"}, {"es_MX", "es_ES"}, {"fr_FR", "en_US"}};
    for (const auto& [locale, language] : kLanguages)
        EXPECT_EQ(mDictionary.sGetFallbackLanguage(locale).View(), language);
}

TEST(DictionaryThreads, AllGetTheSameResults) {
    CGxLocalizationDictionary dictionary;
    // Both threads ask for the same keys with different defaults. Whichever comes first must stand
    // for both, so the addresses are compared and not just the texts.
    std::vector<const CGxString*> ours, theirs;
    const auto localize = [&dictionary](const char* text, std::vector<const CGxString*>* results) {
        for (int i = 0; i < 1000; ++i) results->push_back(&dictionary.sLocalize("$$$/" + CGxString(i) + text));
    };
    std::thread other(localize, "=theirs", &theirs);
    localize("=ours", &ours);
    other.join();
    EXPECT_EQ(ours, theirs);
}

TEST(ErrorReport, RendersAsHTMLAndAsPlainText) {
    // A line of 0 is left out together with its column. The severities 7 and -1 are reported as
    // internal. Quotes are escaped in a file name, which also stands in the href attribute, but
    // not in the message.
    const struct {
        CGxError error;
        const char* html;
        const char* plain;
    } kCases[] = {
        {{"Done", CGxError::kInformation}, "<h4>Information Done</h4>", "Information\nDone\n\n\n"},
        {{"Bad <tag> & \"more\"", "a.xml", 3, 0, CGxError::kError},
         "<h4>Error Bad &lt;tag&gt; &amp; \"more\"</h4><p>File: <a href=\"a.xml\">a.xml</a><br>Line: <b>3</b></p>",
         "Error\nBad <tag> & \"more\"\nFile: a.xml\nLine: 3\n\n\n"},
        {{"a<\nb", "f", 3, 4, CGxError::kWarning},
         "<h4>Warning</h4><p>a&lt;</p><p>b</p><p>File: <a href=\"f\">f</a><br>Line: <b>3</b> Column: <b>4</b></p>",
         "Warning\na<\nb\nFile: f\nLine: 3 Column: 4\n\n\n"},
        {{"", "\"><b>", 0, 4, 7},
         "<h4>Internal Unexpected Error was reported.</h4><p>File: <a "
         "href=\"&quot;&gt;&lt;b&gt;\">&quot;&gt;&lt;b&gt;</a></p>",
         "Internal Unexpected Error was reported.\nFile: \"><b>\n\n\n"},
        {{"x", -1}, "<h4>Internal Unexpected Error x</h4>", "Internal Unexpected Error\nx\n\n\n"},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(c.error.sGetHTMLText().View(), c.html);
        EXPECT_EQ(c.error.sGetPlainText().View(), c.plain);
    }
}

TEST(ErrorReport, CarriesItsNestedErrorsIntoACopy) {
    auto inner = std::make_unique<CGxError>(nullptr, "c", CGxError::kError, "C");
    auto outer = std::make_unique<CGxError>(std::make_unique<CGxError>(std::move(inner), "b", CGxError::kWarning), "",
                                            CGxError::kInformation, "A");
    outer->AddNested(std::make_unique<CGxError>("", CGxError::kWarning, "D"));
    const auto copy = outer->poClone();
    outer.reset();
    // Built as information, the outer error takes the gravest severity nested in it, that of c.
    // The chain runs depth first and skips b, which has no details.
    EXPECT_EQ(copy->nGetSeverity(), CGxError::kError);
    EXPECT_EQ(copy->sGetDetailsChain().View(), "_A_C_D");
    EXPECT_EQ(copy->sGetHTMLText().View(),
              "<h4>Errors were reported.</h4><h4>See details below:</h4><blockquote><h4>Error b</h4>"
              "<blockquote><h4>Error c</h4></blockquote><h4>Warning was reported.</h4></blockquote>");
    const CGxString plain = copy->sGetPlainText();
    EXPECT_TRUE(plain.bStartsWith("Errors were reported.\nSee details below:\n  Error\n  b\n      Error\n      c\n"))
        << plain.View();
    EXPECT_GE(plain.nFind("  Warning was reported.\n"), 0);
}

class Variables : public testing::Test, public CGxVariableExpander {
protected:
    Variables() {
        for (const auto& [name, text] : {Pair{"Src.FrameNumber", "42"},
                                         {"src.frameindex", "25"},
                                         {"a", "A"},
                                         {"TimeLine.Position", "48"},
                                         {"Src.TimeCode", "00:01:00:02"},
                                         {"General.EditNumber", "7b"},
                                         {"INTERNAL.x", "{a}"}})
            mValues.AddValue(std::make_unique<CGxValue>(name, text));
    }
    void AdjustVariable(const CGxString& key, CGxString& value) override {
        // Keys are collected in the order of expansion. A value set here is used even for a name
        // that mValues does not hold.
        mKeys += "[" + key + "]";
        if (key == "Hooked") value = "by hook";
    }
    std::string Expanded(CGxString text) {
        mKeys.Clear();
        ExpandVariables(text, mValues, 23.976024);
        return text.pcGetText();
    }

    CGxPropertyList mValues;
    CGxString mKeys;
};

TEST_F(Variables, AreReplacedAndShownToTheOwner) {
    // Time codes count 24 frames to a second: position 48 is 00:00:02:00, 42 + 10 is 2 * 24 + 4,
    // and 00:01:00:02 is 1442 frames. A plain value with an offset that is no number yields
    // nothing and does not reach the hook; an unknown name is still shown to it. Padding to 1
    // leaves 25 whole, and the value {a} is not expanded again.
    constexpr std::tuple<const char*, const char*, const char*> kCases[] = {
        {"{src.framenumberpadded.6}", "000042", "[Src.FrameNumberPadded.]"},
        {"{Src.FrameIndexPadded.1} {TimeLine.PositionPadded.13}", "25 048",
         "[Src.FrameIndexPadded.][TimeLine.PositionPadded.]"},
        {"{General.EditNumberPadded.x}", "7b", "[General.EditNumberPadded.]"},
        {"{Src.FrameNumber-2} { Src.FrameIndex + 3\t}", "40 28", "[Src.FrameNumber][Src.FrameIndex]"},
        {"{TimeLine.Position+2147483647}", "2147483695", "[TimeLine.Position]"},
        {"<{Src.FrameNumber+x}{Src.FrameNumber-}>", "<>", ""},
        {"{TimeLine.TimeCode}", "00:00:02:00", "[TimeLine.TimeCode]"},
        {"{Src.TimeCodeFromFrameNo+10}", "00:00:02:04", "[Src.TimeCodeFromFrameNo]"},
        {"{Src.TimeCodeFromFrameIndex}", "00:00:01:01", "[Src.TimeCodeFromFrameIndex]"},
        {"{Src.TimeCodeFrames-2} {Src.TimeCode}", "1440 00:01:00:02", "[Src.TimeCodeFrames][Src.TimeCode]"},
        {"{timeline.framerate}", "23.976023999999999", "[timeline.framerate]"},
        {"{Internal.x}{none}{Hooked}", "{a}by hook", "[Internal.x][none][Hooked]"},
        {"no braces}", "no braces}", ""},
        {"x{{a}}y{", "xAy", "[a]"},
        {"{{a}", "", "[{a]"},
        {"x{a", "xA", "[a]"},
        {"x{}", "x!! Missing } !!", ""},
        {"{a}{", "A!! Missing } !!", "[a]"},
    };
    for (const auto& [text, expanded, keys] : kCases) {
        EXPECT_EQ(Expanded(text), expanded);
        EXPECT_EQ(mKeys.View(), keys);
    }
    CGxString text = "Frame {Src.FrameNumber} of {x}";
    RemoveVariables(text);
    EXPECT_EQ(text.View(), "Frame  of ");
}

TEST_F(Variables, AreListedByName) {
    // The list is sorted regardless of case and includes derived entries such as
    // Src.TimeCodeFrames, but not Internal.x.
    EXPECT_EQ(Expanded("{__all}"),
              "a: A\nGeneral.EditNumber: 7b\nsrc.frameindex: 25\nSrc.FrameNumber: 42\n"
              "Src.TimeCode: 00:01:00:02\nSrc.TimeCodeFrames: 1442\n"
              "Src.TimeCodeFromFrameIndex: 00:00:01:01\nSrc.TimeCodeFromFrameNo: 00:00:01:18\n"
              "TimeLine.FrameRate: 23.97602\nTimeLine.Position: 48\nTimeLine.TimeCode: 00:00:02:00\n");
    // Without the time code there is no frame count to derive. Its key still reaches the hook,
    // although the offset is bad.
    mValues.RemoveValue("Src.TimeCode");
    EXPECT_EQ(Expanded("{__All}").find("TimeCodeFrames"), std::string::npos);
    EXPECT_EQ(Expanded("{Src.TimeCodeFrames+x}"), "");
    EXPECT_EQ(mKeys.View(), "[Src.TimeCodeFrames]");
}

TEST_F(Variables, TellTheLocalTime) {
    constexpr Pair kCases[] = {
        {"DateYear", "%Y"}, {"DateMonth", "%m"}, {"DateDay", "%d"}, {"Time12hrs", "%I:%M:%S:%p"}, {"Time24hrs", "%T"}};
    for (const auto& [name, format] : kCases) {
        time_t before;
        std::string expanded;
        do { // again when the clock has ticked meanwhile
            before = std::time(nullptr);
            expanded = Expanded("{General.RenderStart" + CGxString(name) + "}");
        } while (before != std::time(nullptr));
        char expected[32];
        std::strftime(expected, sizeof expected, format, std::localtime(&before));
        EXPECT_EQ(expanded, expected);
    }
    EXPECT_NE(Expanded("{General.RenderStartDate}"), "");
    // The last expansion called the hook once, with an empty key.
    EXPECT_EQ(mKeys.View(), "[]");
}

} // namespace
} // namespace UserTextsTest
