#include "services/GxError.h"
#include "services/GxPropertyList.h"
#include "services/GxTimeCode.h"
#include "services/GxValue.h"
#include "services/GxXMLFile.h"
#include "support/Python.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <set>
#include <thread>

namespace TagReaderTest {
namespace {

using namespace std::string_literals;

/// "tag" or "tag=value" for a start tag, "^enclosing tag" for an end tag.
std::string Walk(CGxXMLFile& reader) {
    std::string events;
    for (bool isEndTag; reader.ReadTag(isEndTag), !reader.bIsEndOfText(); events += ' ') {
        events += (isEndTag ? "^"s : ""s) + reader.sGetTag().pcGetText();
        if (!isEndTag && reader.bHasValue()) events += "="s + reader.sGetValue().pcGetText();
    }
    return events;
}

TEST(TagReader, GivesTagsAndValues) {
    constexpr std::pair<const char*, const char*> kCases[] = {
        {"<a> \n two  words\t </A>\r\n ", "a=two  words ^ "},
        {"<a>\"<b>\r\n &amp;\\\" </a>", "a=<b>\r\n &amp;\\ ^ "},
        {"<a><b>1</b><c></c><d>\"\"</d></a>", "a b=1 ^a c ^a d= ^a ^ "},
        {"<?xml version=\"1.0\" ?><a><!-- x\ny --><b><!c>é\"</b></a><!-- open", "a b=é\" ^a ^ "},
        {"<a/><></></a/><b></b>", "a/  ^a/ ^ b ^ "},
        {"", ""},
    };
    CGxXMLFile reader;
    for (const auto& [text, events] : kCases) {
        ASSERT_TRUE(reader.bOpen(text, false));
        EXPECT_EQ(Walk(reader), events);
        EXPECT_FALSE(reader.bSkipElement());
    }
}

TEST(TagReader, EachFaultHasItsMessageLineAndColumn) {
    const std::string kEnd = "Unexpected end of file while looking for";
    const std::tuple<const char*, std::string, int, int> kCases[] = {
        {"<a><b>", kEnd + " </b>", 1, 6},
        {"<a><b>1</b>\n<!-- ", kEnd + " </a>", 2, 5},
        {"<a><b", kEnd + " >", 1, 5},
        {"<a>\"x\ny", kEnd + " '\"'", 2, 1},
        {"<a>xy", kEnd + " '<'", 1, 5},
        {"<a>\"x\" y</a>", "Expected <", 1, 7},
        {"<!-- a > b -->", "Expected <", 1, 9},
        {"\xEF\xBB\xBF<a></a>", "Expected <", 1, 0},
        {"<a b=\"1\">", "Whitespace unexpected in < > brackets.", 1, 2},
        {"\t<ab\r>", "Newline unexpected in < > brackets.", 1, 4},
        {"<a>x \n</a>", "Unexpected newline in value. Use \" \" to enclose values with newlines.", 1, 5},
        {"</a>", "Unexpected end tag at root level: </a>", 1, 4},
        {"<a></b>", "Unexpected end tag at root level: </b>", 1, 7},
        {"<a>\"\r\n\r\n\r\n\"</a>x", "Expected <", 4, 5},
        {"\n\r\r\r<!\n\n\r\n>x", "Expected <", 7, 1},
    };
    CGxXMLFile reader;
    for (const auto& [text, message, line, column] : kCases) {
        reader.bOpen(text, false);
        try {
            Walk(reader);
            ADD_FAILURE() << text;
        } catch (const CGxXMLParseError& error) {
            EXPECT_EQ(error.sGetText().View(),
                      message + "\nLine: " + std::to_string(line) + " Column: " + std::to_string(column));
            EXPECT_EQ(reader.bIsEndOfText(), message.starts_with(kEnd)) << text;
        }
    }
}

TEST(TagReader, HashesTagsInAnyCaseAndSkipsWholeElements) {
    CGxXMLFile reader;
    reader.bOpen("<Properties><other><a><a>1</a></a><b></b></other><property>x</property></properties>", false);
    ASSERT_TRUE(reader.bReadChild() && reader.bReadChild() && reader.bSkipElement());
    EXPECT_EQ(reader.nGetTagCRC(), 0x73A3D307u);
    ASSERT_TRUE(reader.bReadChild());
    EXPECT_EQ(reader.nGetTagCRC(), 0xB23E7F6Du);
    EXPECT_EQ(reader.sGetTag().View(), "PROPERTY");
    EXPECT_TRUE(reader.bSkipElement());
    EXPECT_EQ(reader.sGetValue().View(), "x");
    EXPECT_TRUE(reader.bSkipElement());
    EXPECT_FALSE(reader.bSkipElement());
}

TEST(TagReader, ReadsAFileUpToItsFirstZeroAndIsClosedWhenThereIsNone) {
    const test_support::TemporaryFolder folder;
    std::ofstream(folder / "a, b.xml") << "<a>1</a>\0<"s;
    std::ofstream(folder / "empty.xml");
    CGxXMLFile reader;
    ASSERT_TRUE(reader.bOpen((folder / "a, b.xml").c_str(), true));
    EXPECT_EQ(Walk(reader), "a=1 ^ ");
    for (const char* name : {"empty.xml", "missing.xml", "."}) {
        EXPECT_FALSE(reader.bOpen((folder / name).c_str(), true)) << name;
        EXPECT_EQ(reader.sGetSourceName().View(), folder / "a, b.xml");
        try {
            reader.bReadChild();
            ADD_FAILURE() << name;
        } catch (const CGxXMLParseError& error) {
            EXPECT_EQ(error.sGetText().View(), "XML file is not open.\nLine: 0 Column: 0");
        }
    }
}

/// From and to entries such as "name=text", with a "?" in front of weak ones.
using Entries = std::set<std::string>;

std::unique_ptr<CGxPropertyList> List(const Entries& entries) {
    auto list = std::make_unique<CGxPropertyList>();
    for (const std::string& entry : entries) {
        const size_t start = entry[0] == '?', sign = entry.find('=');
        auto value = std::make_unique<CGxValue>(entry.substr(start, sign - start).c_str(), entry.c_str() + sign + 1);
        value->SetWeak(start != 0);
        list->AddValue(std::move(value));
    }
    return list;
}

Entries EntriesOf(const CGxPropertyList& list) {
    Entries entries;
    list.ForEach([&entries](const CGxValue& value) {
        entries.emplace(((value.bIsWeak() ? "?" : "") + value.sGetName() + "=" + value.sGetString()).View());
    });
    return entries;
}

TEST(PropertyList, MergesByRank) {
    const Entries ours = {"ss=old", "sw=old", "?ws=old", "?ww=old", "ours=old"};
    const Entries common = {"SS=new", "?SW=new", "WS=new", "?WW=new"};
    for (const bool override : {false, true}) {
        Entries expected = {override ? "SS=new" : "ss=old", "sw=old", "WS=new", override ? "?WW=new" : "?ww=old",
                            "ours=old"};
        Entries theirs = common;
        for (const char* extra : {"s=new", "?w=new"}) { // which makes first ours, then theirs the longer list
            auto list = List(ours);
            list->UpdateExisting(*List(theirs), override);
            EXPECT_EQ(EntriesOf(*list), expected);
            theirs.insert(extra);
        }
        auto list = List(ours);
        list->Merge(*List(theirs), override);
        list->Merge(*list, override);
        expected.insert({"s=new", "?w=new"});
        EXPECT_EQ(EntriesOf(*list), expected);
    }
}

TEST(PropertyList, PrefixesChooseEntriesInAnyCase) {
    const auto source = List({"Src.A=1", "SRC.B=", "Srcs=3"});
    CGxPropertyList with, without;
    with.Merge(*source, true, "src.", false);
    without.Merge(*source, true, "src.", true);
    EXPECT_EQ(EntriesOf(with), (Entries{"Src.A=1", "SRC.B="}));
    EXPECT_EQ(EntriesOf(without), Entries{"Srcs=3"});
    source->MarkWeak("src.");
    source->RemoveEmptyValues();
    EXPECT_EQ(EntriesOf(*source), (Entries{"?Src.A=1", "Srcs=3"}));
    source->MarkWeak("");
    source->RemoveValue(source->poFind("src.a")->sGetName());
    EXPECT_EQ(EntriesOf(*source), Entries{"?Srcs=3"});
}

TEST(PropertyList, ReadsValuesAsTypesAndMissingOnesAsZero) {
    const auto list = List({"low=-5", "high=4000000000", "time=01:02:03:04 (25 fps)"});
    EXPECT_EQ(list->nGetInt("LOW"), -5);
    EXPECT_EQ(list->nGetUInt("high"), 4000000000u);
    EXPECT_TRUE(list->nGetInt("time") == 0 && list->nGetUInt("none") == 0 && list->sGetString("none").bIsEmpty());
    CGxTimeCode timeCode;
    list->GetTimeCode(timeCode, "time");
    EXPECT_TRUE(timeCode == CGxTimeCode(1, 2, 3, 4, 25));
    list->GetTimeCode(timeCode, "none");
    EXPECT_TRUE(timeCode.nGetFrames() == 0 && !timeCode.bHasRate());
}

TEST(PropertyList, ChecksumEqualsZlibsAndFollowsEveryChange) {
    const auto list = List({"Src.A=1", "Src.B=two", "Src.Empty=", "Other=3"});
    std::vector<std::string> states, sums;
    const auto record = [&](const char* prefix) {
        states.push_back(prefix);
        for (const std::string& entry : EntriesOf(*list)) states.back() += "|" + entry;
        sums.push_back(std::to_string(list->nGetChecksum(prefix)));
    };
    record("");
    record("src.");
    list->AddValue(std::make_unique<CGxValue>("SRC.a", 0.25));
    record("src.");
    list->RemoveEmptyValues();
    record("src.");
    list->RemoveValue("src.b");
    record("src.");
    EXPECT_EQ(sums, test_support::PythonLines(R"(
import sys, zlib
crc = lambda text: zlib.crc32(text.encode()) ^ 0xFFFFFFFF
for line in sys.stdin:
    prefix, *entries = line.strip().split('|')
    entries.sort(key=lambda entry: crc(entry.split('=')[0].upper()))
    print(crc(''.join(entry.replace('=', '') for entry in entries if entry.lower().startswith(prefix))))
)",
                                              states));
}

std::unique_ptr<CGxPropertyList> ReadList(const CGxString& source, bool isFile, std::unique_ptr<CGxError>& error) {
    CGxXMLFile reader;
    EXPECT_TRUE(reader.bOpen(source, isFile) && reader.bReadChild());
    auto list = CGxPropertyList::poReadXML(reader, error);
    EXPECT_TRUE(!list || (!reader.bReadChild() && reader.bIsEndOfText()));
    return list;
}

TEST(PropertyList, ReadsBackWhatItWrites) {
    CGxString text = "x";
    List({"?a<b=\"&"})->WriteXML(text, 1);
    EXPECT_EQ(text.View(), "x <property>\n   <name>\"a&lt;b\"</name>\n   <value>\"&quot;&amp;\"</value>\n"
                           "   <weak>\"1\"</weak>\n </property>\n");

    const Entries entries = {"?<a> & b=&lt; \"c\"", "lines= one\r\ntwo ", "é=1"};
    text = "<properties>";
    List(entries)->WriteXML(text, 4);
    text +=
        "<property><name>É</name><value>1</value></property><property><name>none</name></property>"
        "<Property><VALUE>2</VALUE><weak>maybe</weak><name>É</name></Property><property><value>3</value></property>";
    std::unique_ptr<CGxError> error;
    const auto list = ReadList(text + "</properties>", false, error);
    ASSERT_TRUE(list && !error);
    EXPECT_EQ(list->sGetString("É").View(), "2");
    list->RemoveValue("É");
    EXPECT_EQ(EntriesOf(*list), entries);
    EXPECT_THROW(ReadList(text, false, error), CGxXMLParseError);
}

TEST(PropertyList, ReportsAnUnknownTagWithItsPlace) {
    constexpr std::tuple<const char*, const char*, int> kCases[] = {
        {"<name>a</name>", "Unknown tag in property list definition", 7},
        {"<property><type></type></property>", "Unknown tag in property definition", 16},
        {"<property><name><b></b></name></property>", "Unknown tag in property definition", 19},
    };
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "list.xml";
    for (const auto& [content, message, column] : kCases) {
        std::ofstream(path) << "<properties>\n" << content << "</properties>";
        std::unique_ptr<CGxError> error;
        ASSERT_TRUE(!ReadList(path.c_str(), true, error) && error) << content;
        EXPECT_EQ(error->sGetPlainText().View(),
                  "Error\n"s + message + "\nFile: " + path + "\nLine: 2 Column: " + std::to_string(column) + "\n\n\n");
    }
}

TEST(PropertyListThreads, IsFilledAndCopiedAtOnce) {
    CGxPropertyList list, copy;
    std::thread writer([&list] {
        for (int i = 0; i < 2000; ++i) list.AddValue(std::make_unique<CGxValue>(CGxString(i % 20), double(i)));
    });
    for (int i = 0; i < 200; ++i) {
        copy.Merge(list, true);
        list.nGetChecksum("");
        list.nGetInt("7");
    }
    writer.join();
    copy.Merge(list, true);
    EXPECT_EQ(copy.nGetInt("7"), 1987);
    EXPECT_EQ(copy.nGetChecksum(""), list.nGetChecksum(""));
}

} // namespace
} // namespace TagReaderTest
