/*
 * Puts the settings store through its layers: single values, typed access by key, branches,
 * listeners, the saved XML text, and objects that write their own XML. The SettingsStore fixture
 * joins a validated store, a view of its Look branch and a listener, so a change made through the
 * view reaches the store under a longer key and is then heard. Contents() and Fill() move whole
 * sets of values as maps of text. Saved text goes to a string or to a file, and a load either
 * replaces the values or leaves them alone.
 */
#include "services/GxPropertyList.h"
#include "services/GxStorageSubLevel.h"
#include "services/GxStorageValidated.h"
#include "services/GxXMLFile.h"
#include "services/GxXMLObject.h"

#include "support/FullDisk.h"
#include "support/Python.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <map>
#include <thread>

namespace SettingsStoreTest {
namespace {

using Texts = std::map<std::string, std::string>;
using Lines = std::vector<std::string>;

const std::string kDeclaration = "<?xml version=\"1.0\" ?>\n\n";

std::string Std(const CGxString& text) { return text.pcGetText(); }

// Needs the store itself, because a view reports a count of 0. XML objects aren't among the
// counted values and don't appear.
Texts Contents(const CGxStorage& store) {
    Texts texts;
    for (uint32_t i = 0; i < store.nGetCount(); ++i)
        texts[Std(*store.psGetKeyAt(i))] = Std(store.poGetValueAt(i)->sGetString());
    return texts;
}

void Fill(CGxStorage& store, const Texts& texts) {
    for (const auto& [key, text] : texts) store.SetString(key.c_str(), text.c_str());
}

std::string Repeat(const std::string& text, int count) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Values

TEST(SettingValue, ConstructorsWriteTheStoredForms) {
    const uint8_t bytes[] = {0x01, 0xAB};
    // A double is written with at most five decimals, and with none when it is whole: 0.234567
    // becomes 0.23457 and 2.0 becomes 2. A uint8_t is a number here, so 65 isn't the letter A.
    const std::pair<CGxValue, const char*> kCases[] = {
        {CGxValue("n"), ""},
        {CGxValue("n", "text"), "text"},
        {CGxValue("n", -5), "-5"},
        {CGxValue("n", UINT32_MAX), "4294967295"},
        {CGxValue("n", uint8_t{65}), "65"},
        {CGxValue("n", UINT64_MAX), "18446744073709551615"},
        {CGxValue("n", true), "1"},
        {CGxValue("n", 2.0), "2"},
        {CGxValue("n", 0.234567), "0.23457"},
        {CGxValue("n", GxIntPair{1, -2}), "1,-2"},
        {CGxValue("n", GxIntQuad{1, 2, 3, 4}), "1,2,3,4"},
        {CGxValue("n", CGxTimeCode(1, 2, 3, 4, 25)), "01:02:03:04 (25 fps)"},
        {CGxValue("n", bytes, sizeof bytes), "01AB"},
    };
    for (const auto& [value, text] : kCases) EXPECT_EQ(Std(value.sGetString()), text);
}

TEST(SettingValue, ANumberStaysExactAndGetsItsTextLate) {
    CGxValue third("Gain", 1.0 / 3);
    third.SetDefault("0.5");
    third.SetWeak(true);
    // The empty Value shows that the number has no text yet; copying it below writes 0.33333 but
    // keeps the exact number beside it.
    EXPECT_EQ(Std(third.sGetDebugText()),
              R"(Name="Gain" Value="" IsDouble=1 dValue=0.333333 | Default="0.5" IsDefaultDouble=1 dDefault=0.5)");

    const CGxValue copy("Copy", third);
    EXPECT_EQ(
        Std(copy.sGetDebugText()),
        R"(Name="Copy" Value="0.33333" IsDouble=1 dValue=0.333333 | Default="0.5" IsDefaultDouble=1 dDefault=0.5)");
    EXPECT_TRUE(copy.bIsWeak());
    EXPECT_EQ(copy.dGetDouble(0), 1.0 / 3);
    EXPECT_EQ(copy.nGetInt(7), 7);

    CGxValue other("Other", "text");
    other.SetValue(third);
    EXPECT_EQ(other.dGetDouble(0), 1.0 / 3);
    EXPECT_TRUE(other.sGetName() == "Other" && other.sGetDefault().bIsEmpty() && !other.bIsWeak());
    other.SetDouble(4);
    EXPECT_EQ(other.nGetInt(0), 4);
    other.SetDouble(5);
    // Setting an integer must also drop the double kept from before, or dGetDouble would still
    // give 5.
    other.SetInt(6);
    EXPECT_EQ(other.dGetDouble(0), 6);
}

TEST(SettingValueThreads, ManyReadAndCopyOneNumber) {
    std::vector<CGxValue> values(500, CGxValue("Gain", 123456789012345.25));
    // Declared after the values, so the threads are joined before the values go.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&values, i] {
            for (const CGxValue& value : values)
                EXPECT_TRUE((i % 2 ? CGxValue(value).sGetString() : value.sGetString()) == "123456789012345.25");
        });
}

// Typed reading and writing

/// Every call goes through a view to a store with a listener, so that all three classes take part.
class SettingsStore : public testing::Test, public CGxStorageValidated::INotify {
protected:
    SettingsStore() { store.AddNotify(this); }

    // The list has no lock of its own, so the thread test below relies on the store calling its
    // listeners one at a time.
    void OnValueChanged(const CGxString& key, CGxStorage&, CGxValue& value, bool, CGxString&) override {
        heard.push_back(Std(key + "=" + value.sGetString()));
    }

    // Runs the setter and both getters of one type through the view. other is the default that
    // must come back when there is nothing readable, and value is stored and must appear as text.
    // With a null unreadable the part about bad text is skipped.
    template <class T, class Argument>
    void CheckType(void (CGxStorage::*set)(const CGxString&, Argument),
                   T (CGxStorage::*get)(const CGxString&, Argument) const,
                   T (CGxStorage::*getOrAdd)(const CGxString&, Argument), T value, T other, const std::string& text,
                   const char* unreadable) {
        SCOPED_TRACE(text);
        view.RemoveAll();
        heard.clear();
        EXPECT_EQ((view.*get)("Set", other), other);
        (view.*set)("Set", other);
        (view.*set)("SET", value);
        EXPECT_EQ((view.*get)("set", other), value);
        EXPECT_EQ((view.*getOrAdd)("set", other), value);
        EXPECT_EQ((view.*getOrAdd)("Added", value), value);
        // The store keeps the spelling of the first call, Set, while the listener hears the one
        // used in the later call, SET.
        EXPECT_EQ(Contents(store), (Texts{{"Look.Set", text}, {"Look.Added", text}}));
        EXPECT_EQ(Lines(heard.begin() + 1, heard.end()), (Lines{"Look.SET=" + text, "Look.Added=" + text}));
        if (!unreadable) return;

        view.SetString("Set", unreadable);
        EXPECT_EQ((view.*get)("Set", other), other);
        // Unlike the plain getter, getOrAdd overwrites a text it can't read with its default and
        // reports the change.
        EXPECT_EQ((view.*getOrAdd)("Set", value), value);
        EXPECT_EQ(heard.back(), "Look.Set=" + text);
    }

    // The store holds the address of this text and the view that of the store, so these members
    // must be declared in this order to outlive their users.
    CGxString saved;
    CGxStorageValidated store{&saved, "values", true};
    CGxStorageSubLevel view{&store, "Look"};
    Lines heard;
};

TEST_F(SettingsStore, EveryTypeIsSetReadAddedAndRepaired) {
    using S = CGxStorage;
    CheckType<uint32_t>(&S::SetUInt, &S::nGetUInt, &S::nGetOrAddUInt, 4000000000, 1, "4000000000", "1x");
    CheckType<int32_t>(&S::SetInt, &S::nGetInt, &S::nGetOrAddInt, -5, 9, "-5", "abc");
    CheckType<uint8_t>(&S::SetByte, &S::nGetByte, &S::nGetOrAddByte, 255, 9, "255", "256");
    CheckType<double>(&S::SetDouble, &S::dGetDouble, &S::dGetOrAddDouble, 0.1, 2, "0.1", "nan");
    CheckType<bool>(&S::SetBool, &S::bGetBool, &S::bGetOrAddBool, false, true, "0", "maybe");
    CheckType<uint64_t>(&S::SetUInt64, &S::nGetUInt64, &S::nGetOrAddUInt64, UINT64_MAX, 1, "18446744073709551615",
                        nullptr);
    // The lowest byte comes first in the text: 0x30, 0x20, 0x10 and 0x80 are 48,32,16,128.
    CheckType<uint32_t>(&S::SetColor, &S::nGetColor, &S::nGetOrAddColor, 0x80102030, 1, "48,32,16,128", "0102030405");
    CheckType<CGxString, const CGxString&>(&S::SetString, &S::sGetString, &S::sGetOrAddString, "", "x", "", nullptr);
    CheckType<GxIntPair>(&S::SetIntPair, &S::GetIntPair, &S::GetOrAddIntPair, {1, -2}, {5, 6}, "1,-2", "1");
    CheckType<GxIntQuad>(&S::SetIntQuad, &S::GetIntQuad, &S::GetOrAddIntQuad, {1, 2, 3, 4}, {}, "1,2,3,4", "x,2,3,4");
    CheckType<CGxTimeCode>(&S::SetTimeCode, &S::GetTimeCode, &S::GetOrAddTimeCode, {1, 2, 3, 4, 25},
                           {0, 0, 0, 0, 30, true}, "01:02:03:04 (25 fps)", "24:00:00:00");
}

TEST_F(SettingsStore, GetOrAddDiffersFromGetForNumbersPairsAndTimecodes) {
    view.SetDouble("Third", 1.0 / 3);
    EXPECT_EQ(view.dGetDouble("Third", 0), 1.0 / 3);
    // GetOrAdd gives the number as its text has it, with five decimals, where the plain getter
    // gives the exact one.
    EXPECT_EQ(view.dGetOrAddDouble("Third", 0), 0.33333);

    Fill(view, {{"Pair", "1,x"}, {"Start", "00:00:01:00"}});
    // The readable 1 is kept and only the x is filled from the default; GetOrAdd also writes the
    // repaired pair back.
    EXPECT_EQ(view.GetIntPair("Pair", {5, 6}), (GxIntPair{1, 6}));
    EXPECT_EQ(view.GetOrAddIntPair("Pair", {5, 6}), (GxIntPair{1, 6}));
    EXPECT_EQ(heard.back(), "Look.Pair=1,6");

    // The text names no rate, so that of the default counts and one second is 50 frames. If the
    // default has none either, the plain getter returns a timecode without a rate and GetOrAdd
    // falls back to 24.
    EXPECT_EQ(view.GetTimeCode("Start", {0, 0, 0, 0, 50}).nGetFrames(), 50);
    EXPECT_FALSE(view.GetTimeCode("Start", {}).bHasRate());
    EXPECT_EQ(view.GetOrAddTimeCode("Start", {}).nGetFrames(), 24);
}

TEST_F(SettingsStore, BytesComeBackInAFilledBuffer) {
    using Buffer = std::array<uint8_t, 4>;
    Buffer buffer{0x01, 0xAB};
    view.SetBinary("Bytes", buffer.data(), 2);
    EXPECT_EQ(heard, Lines{"Look.Bytes=01AB"});
    EXPECT_EQ(view.nGetBinarySize("Bytes"), 2u);
    EXPECT_EQ(view.nGetBinarySize("Absent"), 0u);

    EXPECT_TRUE(view.bGetBinary("Bytes", buffer.data(), 4, 0xFF));
    EXPECT_EQ(buffer, (Buffer{0x01, 0xAB, 0xFF, 0xFF}));
    // Two bytes don't fit in one, so nothing is copied. The filler goes only as far as the size
    // given, and the rest of the buffer stays.
    EXPECT_FALSE(view.bGetBinary("Bytes", buffer.data(), 1, 7));
    EXPECT_EQ(buffer, (Buffer{7, 0xAB, 0xFF, 0xFF}));
    EXPECT_TRUE(view.bGetBinary("Absent", buffer.data(), 4, 9));
    EXPECT_EQ(buffer, (Buffer{9, 9, 9, 9}));
}

// Branches

TEST_F(SettingsStore, AViewReachesItsBranchAlone) {
    Fill(store, {{"Look.x", "1"}, {"LOOK.y", "2"}, {"Lookup.x", "3"}, {"look2", "4"}});
    CGxStorageSubLevel inner(&view, "Grade");
    inner.SetInt("Gain", 5);
    EXPECT_EQ(inner.poFindValue("gain"), store.poFindValue("Look.Grade.Gain"));
    // Access by index belongs to the store; a view answers 0 or null even while its branch has
    // values.
    EXPECT_TRUE(view.nGetCount() == 0 && !view.psGetKeyAt(0) && !view.poGetValueAt(0) && !view.poDetachValueAt(0));
    EXPECT_TRUE(view.bIsA<CGxStorage>() && !view.bIsA<CGxStorageXMLFile>() && store.bIsA<CGxStorageXMLFile>());

    inner.RemoveAll();
    EXPECT_EQ(store.nGetCount(), 5u);
    EXPECT_TRUE(!store.poDetachValueAt(5) && !store.poGetValueAt(5) && !store.psGetKeyAt(5));
    view.RemoveAll();
    EXPECT_EQ(Contents(store), (Texts{{"Lookup.x", "3"}, {"look2", "4"}}));
    // RemoveBranch compares just the beginning of the key, whatever its case and without asking
    // for a dot, so Lookup.x and look2 both go.
    store.RemoveBranch("LOOK");
    EXPECT_EQ(store.nGetCount(), 0u);
}

TEST_F(SettingsStore, ABranchCanBeCopiedIntoItself) {
    Fill(store, {{"Look.Gain", "1"}, {"Look.Copy.Gain", "2"}, {"Looks", "3"}});
    EXPECT_FALSE(store.bCopyBranch(store, "Absent", "Saved"));
    // The old values must be read before they are overwritten: Look.Gain lands on Look.Copy.Gain,
    // whose 2 has to move on to Look.Copy.Copy.Gain. Here a branch ends at a dot, so Looks isn't
    // part of it.
    EXPECT_TRUE(store.bCopyBranch(store, "look", "Look.Copy"));
    EXPECT_EQ(Contents(store),
              (Texts{{"Look.Gain", "1"}, {"Look.Copy.Gain", "1"}, {"Look.Copy.Copy.Gain", "2"}, {"Looks", "3"}}));
}

TEST_F(SettingsStore, ABranchTravelsThroughAPropertyList) {
    CGxValue gain("Own name", 1.0 / 3);
    gain.SetWeak(true);
    store.SetValue("Look.Grade.Gain", gain);
    EXPECT_TRUE(store.poFindValue("Look.Grade.Gain")->sGetName().bIsEmpty());

    CGxPropertyList list;
    list.AddValue(std::make_unique<CGxValue>("Other", 1));
    EXPECT_FALSE(store.bCopyBranchToPropertyList(list, "Loo", "Saved"));
    EXPECT_TRUE(store.bCopyBranchToPropertyList(list, "Look.", "Saved"));
    ASSERT_TRUE(list.poFind("SavedGrade.Gain"));

    store.RemoveAll();
    store.ImportPropertyList(list, "Back.", "saved");
    ASSERT_EQ(Contents(store), (Texts{{"Back.Grade.Gain", "0.33333"}}));
    EXPECT_EQ(store.dGetDouble("Back.Grade.Gain", 0), 1.0 / 3);
    EXPECT_TRUE(store.poGetValueAt(0)->bIsWeak());
}

// Listeners

struct Listener final : CGxStorageValidated::INotify {
    Listener(const char* name, Lines& log) : name(name), log(log) {}

    // Logs what the store holds during the call and the message left by earlier listeners, then
    // adds its own name for later ones. The log thus shows the order of the calls.
    void OnValueChanged(const CGxString& key, CGxStorage& storage, CGxValue&, bool accepted,
                        CGxString& message) override {
        log.push_back(Std(name + " " + storage.sGetString(key, "absent") + (accepted ? " yes " : " no ") + message));
        message += name;
        // once is emptied before it runs, so a change it makes to the store can't start it again
        // through this listener.
        if (once) std::exchange(once, nullptr)();
    }

    CGxString name;
    Lines& log;
    std::function<void()> once;
};

struct RefuseNegative final : CGxStorageValidated::IValidator {
    bool bValidate(const CGxString&, CGxStorage&, CGxValue& value, CGxString& message) override {
        message = "checked";
        return value.nGetInt(0) >= 0;
    }
};

TEST_F(SettingsStore, ListenersHearTheVerdictAndARefusedValueStays) {
    Lines log;
    Listener a("A", log), b("B", log);
    RefuseNegative validator;
    for (Listener* listener : {&a, &b, &a}) store.AddNotify(listener);
    store.SetValidator(&validator);

    store.SetInt("x", -1);
    // The -1 is already stored when the listeners hear that it was refused. A was added twice and
    // is called twice, and the message grows from checked to checkedAB on the way.
    EXPECT_EQ(std::exchange(log, {}), (Lines{"A -1 no checked", "B -1 no checkedA", "A -1 no checkedAB"}));
    store.RemoveNotify(&a);
    store.nGetOrAddInt("y", -2);
    // RemoveNotify took out only the first A. nGetOrAddInt doesn't ask the validator, so -2 is
    // accepted with an empty message.
    EXPECT_EQ(std::exchange(log, {}), (Lines{"B -2 yes ", "A -2 yes B"}));

    EXPECT_TRUE(store.bSave(false) && store.bLoad());
    EXPECT_EQ(store.nGetInt("x", 0), -1);
    store.RemoveAll();
    // Saving, loading and removing have called no listener.
    EXPECT_EQ(log, Lines{});
}

TEST_F(SettingsStore, AListenerMayChangeTheStoreAndTheListeners) {
    Lines log;
    Listener a("A", log), b("B", log), c("C", log), d("D", log);
    for (Listener* listener : {&a, &b, &c}) store.AddNotify(listener);
    a.once = [&] {
        store.RemoveNotify(&a);
        store.RemoveNotify(&b);
        store.AddNotify(&d);
        store.SetInt("inner", 2);
    };
    store.SetInt("outer", 1);
    // The inner change reaches the new list, C and D. The outer round then goes on without the
    // removed B and without D, which came too late, and still carries the message from A.
    EXPECT_EQ(log, (Lines{"A 1 yes ", "C 2 yes ", "D 2 yes C", "C 1 yes A"}));
}

using SettingsStoreThreads = SettingsStore;

TEST_F(SettingsStoreThreads, OfManyWhoAddAKeyOneDoes) {
    constexpr int kKeys = 100;
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([this, thread] {
            for (int i = 0; i < kKeys; ++i) {
                const CGxString key = "k" + CGxString(i);
                // The threads ask with different defaults, 0 to 3, and must agree on the number of
                // whichever came first.
                const double first = view.dGetOrAddDouble(key, thread);
                EXPECT_EQ(view.nGetInt(key, -1), first);
                if (i % 20 == 0) view.bSave(false);
            }
        });
    // Clearing joins the threads; only then may heard be read without a lock.
    threads.clear();
    EXPECT_EQ(heard.size(), size_t{kKeys});
}

// The stored text

const Texts kSettings = {{"ColorTransforms.LUTPath1", "\\media\\day 1, \xC3\xA4"},
                         {"ColorTransforms.YUV.Coefficients", "2"},
                         {"Note", " say \"cut\"\n twice "},
                         {"_Empty-1", ""}};

TEST(SettingsFile, PythonReadsTheSameTreeInTheOrderOfTheHashes) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "my settings.xml";
    CGxStorageXMLFile store(path.c_str(), "values", true), loaded(path.c_str(), "values", true);
    Texts settings = kSettings;
    for (int i = 0; i < 20; ++i) settings["Many.k" + std::to_string(i)] = std::to_string(i);
    Fill(store, settings);
    ASSERT_TRUE(store.bSave(false));

    std::string expected;
    for (const auto& [key, text] : settings) expected += "values." + key + "=\"" + text + "\";";
    // Siblings must come in ascending order of the inverted CRC-32 of their upper-case names. The
    // program asserts that and returns the leaves sorted by key; their text still has the quotes
    // that the file puts round values.
    EXPECT_EQ(test_support::Python(R"(
import sys, zlib, xml.etree.ElementTree as ET
def walk(element, path):
    hashes = [zlib.crc32(child.tag.upper().encode()) ^ 0xFFFFFFFF for child in element]
    assert hashes == sorted(hashes)
    if not hashes: yield path, element.text
    for child in element: yield from walk(child, path + '.' + child.tag)
root = ET.parse(sys.stdin.read()).getroot()
sys.stdout.buffer.write(''.join(f'{key}={text};' for key, text in sorted(walk(root, root.tag))).encode())
)",
                                   path),
              expected);

    loaded.SetInt("Earlier", 1);
    ASSERT_TRUE(loaded.bLoad());
    EXPECT_EQ(Contents(loaded), settings);
}

TEST_F(SettingsStore, AViewSavesAndLoadsItsParentsText) {
    Fill(view, kSettings);
    store.SetDouble("Beside", 1.0 / 3);
    const Texts before = Contents(store);
    ASSERT_TRUE(view.bSave(true));
    store.RemoveAll();
    const CGxString text = saved;
    ASSERT_TRUE(view.bLoad());
    EXPECT_EQ(Contents(store), before);
    // Only the text was saved, so the digits after the fifth decimal are lost.
    EXPECT_EQ(store.dGetDouble("Beside", 0), 0.33333);
    EXPECT_TRUE(store.bSave(false) && saved == text);
}

TEST(SettingsFile, WhatIsSavedAlwaysLoads) {
    // Keys that can't become tags are left out: a part that begins with a digit or a dash or holds
    // a blank or a slash, a name of 4097 characters, or 256 levels. Empty parts vanish, so .a..b.
    // is stored as a.b. The value of a is lost because a is a branch as well, and with false as
    // the third constructor argument empty values aren't written.
    const struct {
        Texts values;
        std::string text;
    } kCases[] = {
        {{}, ""},
        {{{"g.x10", "1"}, {"g.x9", "2"}, {"g.X1", "\""}},
         "<v>\n  <g>\n    <X1>\"&quot;\"</X1>\n    <x9>\"2\"</x9>\n    <x10>\"1\"</x10>\n  </g>\n</v>\n"},
        {{{".a..b.", "<&>"}, {"a", "lost"}, {"empty", ""}}, "<v>\n  <a>\n    <b>\"<&>\"</b>\n  </a>\n</v>\n"},
        {{{"LUT.1", "1"}, {"a b.c", "2"}, {"a/b", "3"}, {"-a", "4"}, {"..", "5"}}, "<v>\n  <LUT>\n  </LUT>\n</v>\n"},
        {{{Repeat("a.", 255) + "a", "deep"}, {Repeat("b", 4097), "long"}}, ""},
    };
    for (const auto& [values, expected] : kCases) {
        CGxString text = "old";
        CGxStorageXMLFile store(&text, "v", false);
        Fill(store, values);
        EXPECT_TRUE(store.bSave(true));
        EXPECT_EQ(Std(text), kDeclaration + expected);
        EXPECT_TRUE(store.bLoad()) << expected;
    }

    CGxString text;
    CGxStorageXMLFile store(&text, "v", false);
    // The limits themselves still pass: 255 levels below the root and a name of 4096 characters.
    const Texts largest = {{Repeat("a.", 254) + "a", "deep"}, {Repeat("b", 4096), "long"}};
    Fill(store, largest);
    EXPECT_TRUE(store.bSave(true) && store.bLoad());
    EXPECT_EQ(Contents(store), largest);
}

TEST(SettingsFile, TextsLoadOrLeaveTheValuesAlone) {
    const std::optional<Texts> kFails;
    // Tags match regardless of case, attributes are skipped, and a repeated tag overrides the
    // earlier one. Text outside quotes loses its leading blanks only, while quoted text is kept
    // whole. A comment ends at its first closing bracket, so what follows it up to the end tag
    // becomes the value.
    const std::pair<std::string, std::optional<Texts>> kCases[] = {
        {"", Texts{}},
        {"<?xml version='1.0'?>\n<v>\n</v>", Texts{}},
        {"\xEF\xBB\xBF<v><a>1</a></v>", Texts{{"a", "1"}}},
        {"<other><a>1</a></other>", kFails},
        {"<v><a>1</a></v><other></other>", kFails},
        {"<v>text</v>", kFails},
        {"<V><a>  1 </A\n><b>\" 2\r\n\" </b></v>", Texts{{"a", "1 "}, {"b", " 2\r\n"}}},
        {"<!-- x --><v>< a kind='1'><?pi?>1</a><!x><A>2</A><e></e></v><v><b>3</b></v>", Texts{{"a", "2"}, {"b", "3"}}},
        {"<v><a>1</a></vv>", kFails},
        {"<v><a>1</b></v>", kFails},
        {"<v><a>\"1\"2\"</a></v>", kFails},
        {"<v><a>\"1</a></v>", kFails},
        {"<v><1>1</1></v>", kFails},
        {"<v><a.b>1</a.b></v>", kFails},
        {"<v><a/></v>", kFails},
        {"<v><a><!-- ends > early --></a></v>", Texts{{"a", "early -->"}}},
        {"text", kFails},
        {"<v></v></v>", kFails},
        {"<v><a", kFails},
        {"<v></v><!-- ", kFails},
        {"<v>" + Repeat("<a>", 256) + "1" + Repeat("</a>", 256) + "</v>", kFails},
        {Repeat("<a>", 1000000), kFails},
        {"<v><" + Repeat("b", 4097) + ">1</" + Repeat("b", 4097) + "></v>", kFails},
    };
    const Texts before = {{"Before", "1"}};
    for (const auto& [source, expected] : kCases) {
        SCOPED_TRACE(source.substr(0, 80));
        CGxString text(source);
        CGxStorageXMLFile store(&text, "v", true);
        Fill(store, before);
        EXPECT_EQ(store.bLoad(), expected.has_value());
        EXPECT_EQ(Contents(store), expected.value_or(before));
    }
}

TEST(SettingsFile, AFileThatCannotBeWrittenOrReadChangesNothing) {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "settings.xml";
    CGxStorageXMLFile store(path.c_str(), "values", true);
    Fill(store, kSettings);
    EXPECT_FALSE(store.bLoad());
    std::ofstream(path).close();
    // An empty file is refused, unlike the empty string in the test above.
    EXPECT_FALSE(store.bLoad());
    EXPECT_EQ(Contents(store), kSettings);

    ASSERT_TRUE(store.bSave(true));
    const std::string old = ReadFile(path);
    store.SetInt("More", 1);
    {
        const test_support::FullDisk full(old.size());
        EXPECT_FALSE(store.bSave(true));
    }
    EXPECT_EQ(ReadFile(path), old);

    CGxStorageXMLFile nowhere(CGxString(), "values", true);
    EXPECT_FALSE(nowhere.bLoad() || nowhere.bSave(false));
}

// Objects

struct Lamp final : IGxXMLObject {
    // The increment acts on the parameter, and the reference member is bound to the same counter,
    // so lamps and their clones are counted together.
    Lamp(int watts, int& alive) : watts(watts), alive(++alive) {}
    ~Lamp() override { --alive; }

    void WriteXML(CGxString& out, uint32_t indent) const override {
        const CGxString blanks(' ', indent);
        out += blanks + "<Lamp>\n" + CGxString::sXMLElementInt("Watts", indent + 2, watts) + blanks + "</Lamp>\n";
    }
    IGxXMLObject* Clone() const override { return new Lamp(watts, alive); }
    void Release() override { delete this; }

    int watts;
    int& alive;
};

// Keeps a lamp of 650 watts in the Set branch and is itself the factory that turns a Lamp element
// back into an object. alive counts the lamps, so a test can tell whether replaced or rejected
// ones were released.
class StoredObjects : public testing::Test, public IGxXMLObjectFactory {
protected:
    StoredObjects() {
        store->RegisterFactory("lamp", this);
        EXPECT_TRUE(view.RegisterXMLObject("Lamp", new Lamp(650, alive)));
    }

    IGxXMLObject* poReadXML(CGxXMLFile& reader) override {
        if (!reader.bReadChild() || !reader.bIsTag("Watts")) return nullptr;
        return new Lamp(reader.sGetValue().nGetInt(), alive);
    }

    bool Load(const std::string& lamp, const char* end = "</Set></v>") {
        text = CGxString("<v><Set><Lamp>" + lamp + "</Lamp>" + end);
        return store->bLoad();
    }

    int GetWatts() const {
        const auto* lamp = static_cast<const Lamp*>(view.poFindXMLObject("LAMP"));
        return lamp ? lamp->watts : 0;
    }

    // Lamps count down in here when the store goes, so the counter has to be declared before the
    // store.
    int alive = 0;
    CGxString text;
    std::optional<CGxStorageXMLFile> store{std::in_place, &text, "v", true};
    CGxStorageSubLevel view{&*store, "Set"};
};

TEST_F(StoredObjects, ComeBackThroughTheirFactory) {
    view.SetInt("Stage", 4);
    ASSERT_TRUE(store->bSave(true));
    EXPECT_EQ(Std(text), kDeclaration + "<v>\n  <Set>\n    <Lamp>\n      <Watts>\"650\"</Watts>\n    </Lamp>\n"
                                        "    <Stage>\"4\"</Stage>\n  </Set>\n</v>\n");
    // Unregistering hands the object over to the caller, who has to release it.
    view.poUnregisterXMLObject("lamp")->Release();
    EXPECT_EQ(view.poUnregisterXMLObject("lamp"), nullptr);

    // No lamp is registered now, so this load makes one through the factory. It isn't one of the
    // counted values, and RemoveAll leaves it in place.
    ASSERT_TRUE(store->bLoad());
    EXPECT_EQ(Contents(*store), (Texts{{"Set.Stage", "4"}}));
    store->RemoveAll();
    EXPECT_EQ(GetWatts(), 650);
    store.reset();
    EXPECT_EQ(alive, 0);
}

TEST_F(StoredObjects, AreReplacedOnlyByALoadThatSucceeds) {
    // The end of v is missing, which shows only after the lamp has been read; the new lamp must be
    // released and the old one kept.
    EXPECT_FALSE(Load("<Watts>1</Watts>", "</Set>"));
    EXPECT_FALSE(Load("<Watts unit='W'>1</Watts>")); // the tag reader knows no attributes
    EXPECT_TRUE(GetWatts() == 650 && alive == 1);

    EXPECT_TRUE(Load("<Watts>2</Watts><Gel.Color>red</Gel.Color>"));
    EXPECT_TRUE(GetWatts() == 2 && alive == 1);
    // The factory returns null here, yet the load succeeds and the old lamp is gone.
    EXPECT_TRUE(Load("<Unknown>3</Unknown>"));
    EXPECT_TRUE(GetWatts() == 0 && alive == 0);
}

} // namespace
} // namespace SettingsStoreTest
