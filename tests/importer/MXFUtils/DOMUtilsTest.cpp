/*
 * Feeds small documents, made in memory or in a temporary folder, to the XML helpers and compares
 * what comes back. A refused document shows as a null pointer, which the helpers here turn into
 * texts such as "no document", so that refusal and an empty value stay apart. The first two tests
 * concern what a document may reach and how large it may grow, the others reading, changing and
 * saving values, and the registry of numbered objects.
 */
#include "DOMUtils.h"

#include "HSX/File.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>
#include <xercesc/dom/DOM.hpp>

#include <fstream>

namespace DOMUtilsTest {
using namespace DOMUtils;

namespace {

std::shared_ptr<DOMDocument> Parse(const std::string& text) { return ParseMemory(text.data(), text.size()); }

/// The text of the root's child `value`.
std::u16string GetValue(const std::string& text) {
    // This text survives only when parsing gives null: GetChildText empties it if the child is
    // missing, as TextsBecomeValues checks.
    std::u16string value = u"no document";
    if (const auto document = Parse(text)) GetChildText(document->getDocumentElement(), u"value", value);
    return value;
}

std::string Repeat(const std::string& text, size_t times) {
    std::string result;
    for (size_t i = 0; i < times; ++i) result += text;
    return result;
}

std::string ReadText(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

} // namespace

TEST(DOMUtils, DocumentsReachNothingBesideThem) {
    const test_support::TemporaryFolder folder;
    std::ofstream(folder / "private") << "treasure";
    std::ofstream(folder / "other.dtd") << "<!ENTITY e 'treasure'>";
    const std::string file = "SYSTEM 'file://" + (folder / "private") + "'";
    const std::string dtd = "SYSTEM 'file://" + (folder / "other.dtd") + "'";
    // Gives the content of `value` and `other` together, hence "a" and "treasure" make "atreasure"
    // when the entity is expanded.
    const auto readAll = [&](const std::string& type) -> std::u16string {
        const auto document = Parse("<!DOCTYPE " + type + "><r><value>a</value><other>&e;</other></r>");
        return document ? document->getDocumentElement()->getTextContent() : u"refused";
    };
    EXPECT_EQ(readAll("r [<!ENTITY e 'treasure'>]"), u"atreasure");
    // Three ways to a file outside: an external DTD, an external entity and an external parameter
    // entity. Either a refusal or a text without the content passes.
    for (const std::string& type : {"r " + dtd, "r [<!ENTITY e " + file + ">]", "r [<!ENTITY % p " + dtd + "> %p;]"})
        EXPECT_EQ(readAll(type).find(u"treasure"), std::u16string::npos) << type;
    EXPECT_EQ(GetValue("<!DOCTYPE r " + dtd + "><r><value>a</value></r>"), u"a") << "an unread DTD does no harm";
}

TEST(DOMUtils, DocumentsDoNotGrowBeyondMeasure) {
    std::string bomb = "<!DOCTYPE r [<!ENTITY e0 'ha'>";
    // Each entity names the one before ten times: e1 has 10 times "ha", e2 has it 100 times, and
    // e29 would have it 10^29 times.
    for (int i = 1; i < 30; ++i)
        bomb += "<!ENTITY e" + std::to_string(i) + " '" + Repeat("&e" + std::to_string(i - 1) + ";", 10) + "'>";
    EXPECT_EQ(GetValue(bomb + "]><r><value>&e29;</value></r>"), u"no document");
    EXPECT_EQ(GetValue(Repeat("<r>", 200000) + Repeat("</r>", 200000)), u"no document");
    // The content names no entity here; the declarations alone must lead to refusal, even the
    // plain attribute default for another element. &#37; is a percent sign, so that p1 holds two
    // references to p0 that are resolved only when %p1; is used.
    for (const char* declaration : {"<!ATTLIST r a CDATA '&e29;'>", "<!ATTLIST other a CDATA 'a'>",
                                    "<!ENTITY % p0 '<!ELEMENT r ANY>'><!ENTITY % p1 '&#37;p0;&#37;p0;'>%p1;"})
        EXPECT_EQ(GetValue(bomb + declaration + "]><r><value>a</value></r>"), u"no document") << declaration;

    // Predefined entities do not count as growth, even 1000 of them.
    EXPECT_EQ(GetValue("<r><value>" + Repeat("&amp;", 1000) + "</value></r>"), std::u16string(1000, u'&'));
    for (const char* damaged : {"", "no XML", "<r><value>", "<r/><r/>", "<r>\xff</r>"})
        EXPECT_EQ(GetValue(damaged), u"no document") << damaged;
    EXPECT_FALSE(ParseFile(u"/nowhere/missing.xml"));
}

TEST(DOMUtils, TextsBecomeValues) {
    const auto document =
        Parse("<r xmlns:p='urn:p' n='-7' b='true' u='x'><empty/><p:text>a</p:text><text>b&amp;c</text>"
              "<number> 42 </number><big>-9000000000</big><float>0.25</float><yes>true</yes><no>True</no></r>");
    ASSERT_TRUE(document);
    const DOMElement* root = document->getDocumentElement();

    std::u16string text;
    // `text` must not find `p:text`, which comes first: the prefix belongs to the name.
    for (const auto& [name, value] : {std::pair(u"text", u"b&c"), std::pair(u"p:text", u"a"), std::pair(u"empty", u""),
                                      std::pair(u"missing", u"")}) {
        text = u"before";
        GetChildText(root, name, text);
        EXPECT_EQ(text, value);
    }
    // Room for two characters and the terminating null, so "b&c" loses its last.
    char16_t buffer[] = u"12";
    CopyChildText(root, u"text", buffer, std::size(buffer));
    EXPECT_EQ(std::u16string(buffer), u"b&") << "cut";

    // Hands back what the getter leaves in the variable, which shows whether `before` was
    // overwritten. Missing children and an empty number leave it, a text that is no number makes
    // it 0, and IsChildTrue turns a missing child into false where GetChildBool does not.
    const auto get = [&](auto getter, const char16_t* name, auto before) {
        getter(root, name, before);
        return before;
    };
    EXPECT_EQ(get(GetChildSignedInt, u"number", 1), 42);
    EXPECT_EQ(get(GetChildInt, u"text", 1u), 0u) << "no number";
    EXPECT_EQ(get(GetChildLong, u"empty", int32_t{1}), 1);
    EXPECT_EQ(get(GetChildInt64, u"big", int64_t{1}), -9000000000);
    EXPECT_EQ(get(GetChildInt64, u"missing", int64_t{1}), 1);
    EXPECT_EQ(get(GetChildFloat, u"float", 1.0f), 0.25f);
    EXPECT_TRUE(get(GetChildBool, u"yes", false));
    EXPECT_FALSE(get(GetChildBool, u"no", true));
    EXPECT_TRUE(get(GetChildBool, u"missing", true));
    EXPECT_FALSE(get(IsChildTrue, u"missing", true));
    EXPECT_EQ(get(GetAttributeInt, u"n", 1), -7);
    EXPECT_EQ(get(GetAttributeUInt, u"u", 1u), 0u);
    EXPECT_EQ(get(GetAttributeUInt, u"missing", 1u), 1u);
    EXPECT_TRUE(get(GetAttributeBool, u"b", false));
    EXPECT_EQ(get(GetAttributeText, u"u", std::u16string()), u"x");
}

TEST(DOMUtils, AChangedDocumentReplacesItsFile) {
    const test_support::TemporaryFolder folder;
    // The literal is split because a hex escape takes in every hex digit behind it, and the c of
    // "cher" is one.
    const std::string path = folder / "b\xC3\xBC"
                                      "cher.xml";
    std::ofstream(path) << "<r><a>old</a><empty/><b>1</b></r>";
    const std::u16string name = HSX::FromSystemPath(path);
    const auto document = ParseFile(name);
    ASSERT_TRUE(document);
    DOMElement* root = document->getDocumentElement();

    SetChildText(root, u"a", u"new <\u00FC>");
    SetChildText(root, u"c", u"made");
    // An existing element without text stays empty, as the written file shows.
    SetChildText(root, u"empty", u"stays");
    InsertChildElementBefore(*root, FindChildElement(root, u"b"), u"before", {});
    AppendChildElement(*root, u"versioned", u"v", u"3");
    EXPECT_EQ(AppendChildElement(*root, u"no name", {}), nullptr);
    EXPECT_EQ(SetChildText(nullptr, u"a", u"x"), nullptr);
    // Only siblings behind b are searched, and a stands before it.
    EXPECT_EQ(FindNextSiblingElement(FindChildElement(root, u"b"), u"a"), nullptr);
    EXPECT_EQ(CountChildElements(root), 6u);
    ASSERT_TRUE(WriteToFile(*document, &name));
    std::string text = ReadText(path);
    // Line breaks go, but the indents of two blanks stay and are compared.
    std::erase(text, '\n');
    EXPECT_EQ(text,
              "<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"no\" ?><r>  <a>new &lt;\xC3\xBC&gt;</a>  <empty/>"
              "  <before/>  <b>1</b>  <c>made</c>  <versioned Version=\"3\">v</versioned></r>");

    const std::u16string nowhere = HSX::FromSystemPath(folder / "missing/file.xml");
    EXPECT_FALSE(WriteToFile(*document, &nowhere));
}

TEST(DOMUtils, ObjectsAreCountedAndFoundByReference) {
    const auto document = Parse("<r><list/></r>");
    DOMNode* const list = document->getDocumentElement()->getFirstChild();
    ObjectRegistry registry;
    SetObjectRegistry(&registry);
    SetObjectRegistryRoot(list);
    DOMElement* const first = AppendIndexedObjectElement(*list, u"object", u"12");
    for (const char16_t* reference : {u"12", u""}) AppendIndexedObjectElement(*list, u"object", reference);
    // The registry is held by pointer and lives on this stack, so it is unset before the test
    // ends.
    SetObjectRegistry(nullptr);
    SetObjectRegistryRoot(nullptr);
    static_cast<DOMElement*>(list->getLastChild())->setAttribute(u"ObjectURef", u"urn");

    // Of two objects with the reference 12 the first stays registered.
    EXPECT_EQ(registry, (ObjectRegistry{{u"12", first}, {u"", static_cast<DOMElement*>(list->getLastChild())}}));
    int32_t index = -1;
    GetAttributeInt(static_cast<DOMElement*>(list->getLastChild()), u"Index", index);
    EXPECT_EQ(index, 2);
    std::vector<int32_t> numbers;
    // The third object has an empty reference: as a number it counts 0, as a text its ObjectURef
    // takes the place.
    CollectObjectRefs(list, numbers);
    EXPECT_EQ(numbers, (std::vector<int32_t>{12, 12, 0}));
    std::vector<std::u16string> texts;
    CollectObjectRefStrings(list, texts);
    EXPECT_EQ(texts, (std::vector<std::u16string>{u"12", u"12", u"urn"}));
}
} // namespace DOMUtilsTest
