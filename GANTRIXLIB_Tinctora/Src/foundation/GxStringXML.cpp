#include "foundation/GxString.h"
#include "services/GxTimeCode.h"

#include <algorithm>

namespace {

struct Entity {
    char character;
    std::string_view text;
};
constexpr Entity kEntities[] = {{'&', "&amp;"}, {'"', "&quot;"}, {'<', "&lt;"}, {'>', "&gt;"}};

template <class Test>
const Entity* poFindEntity(Test test) {
    const Entity* entity = std::find_if(std::begin(kEntities), std::end(kEntities), test);
    return entity == std::end(kEntities) ? nullptr : entity;
}

template <class Number>
CGxString sListText(void (CGxString::*Set)(const Number*), const Number* pValues) {
    CGxString text;
    (text.*Set)(pValues);
    return text;
}

CGxString sOpeningTag(std::string_view name) { return "<" + CGxString(name) + ">"; }
CGxString sClosingTag(std::string_view name) { return "</" + CGxString(name) + ">"; }

bool bIsIndentation(char c) { return c == ' ' || c == '\t'; }

} // namespace

CGxString CGxString::sEscapeXML(std::string_view text) {
    CGxString result;
    result.MakeRoom(text.size());
    for (const char c : text) {
        const Entity* entity = poFindEntity([&](const Entity& e) { return e.character == c; });
        entity ? result += entity->text : result += c;
    }
    return result;
}

CGxString CGxString::sUnescapeXML(std::string_view text) {
    CGxString result;
    result.MakeRoom(text.size());
    for (size_t at; (at = text.find('&')) != text.npos;) {
        result += text.substr(0, at);
        text.remove_prefix(at);
        const Entity* entity = poFindEntity([&](const Entity& e) { return text.starts_with(e.text); });
        result += entity ? entity->character : '&';
        text.remove_prefix(entity ? entity->text.size() : 1);
    }
    result += text;
    return result;
}

void CGxString::RemoveXMLElement(std::string_view name, CGxString* pRemoved) {
    const CGxString opening = sOpeningTag(name), closing = sClosingTag(name);
    const int nOpening = nFind(opening, 0, false);
    const int nClosing = nOpening < 0 ? -1 : nFind(closing, nOpening + opening.mLength, false);
    if (nClosing < 0) return;

    unsigned nStart = nOpening, nEnd = nClosing + closing.mLength;
    while (nStart > 0 && bIsIndentation((*this)[nStart - 1])) --nStart;
    while (bIsIndentation((*this)[nEnd])) ++nEnd;
    if ((*this)[nEnd] == '\r') ++nEnd;
    if ((*this)[nEnd] == '\n') ++nEnd;
    CGxString removed = sMid(nStart, nEnd - nStart);
    Splice(nStart, nEnd - nStart, {});
    if (pRemoved) pRemoved->Swap(removed);
}

CGxString CGxString::sXMLElement(std::string_view name, unsigned nIndent, std::string_view value) {
    return CGxString(' ', nIndent) + sOpeningTag(name) + "\"" + CGxString(value) + "\"" + sClosingTag(name) + "\n";
}

CGxString CGxString::sXMLElementText(std::string_view name, unsigned nIndent, const char* pcValue) {
    return sXMLElement(name, nIndent, CGxString(pcValue));
}

CGxString CGxString::sXMLElementUInt(std::string_view name, unsigned nIndent, unsigned nValue) {
    return sXMLElement(name, nIndent, CGxString(nValue));
}

CGxString CGxString::sXMLElementUInt8(std::string_view name, unsigned nIndent, uint8_t nValue) {
    return sXMLElement(name, nIndent, CGxString(nValue));
}

CGxString CGxString::sXMLElementInt(std::string_view name, unsigned nIndent, int nValue) {
    return sXMLElement(name, nIndent, CGxString(nValue));
}

CGxString CGxString::sXMLElementBool(std::string_view name, unsigned nIndent, bool bValue) {
    return sXMLElement(name, nIndent, CGxString(bValue));
}

CGxString CGxString::sXMLElementDouble(std::string_view name, unsigned nIndent, double fValue, unsigned nDecimals,
                                       bool bNoLeadingZero) {
    return sXMLElement(name, nIndent, CGxString(fValue, nDecimals, bNoLeadingZero, true));
}

CGxString CGxString::sXMLElementDoublePair(std::string_view name, unsigned nIndent, const double pair[2]) {
    return sXMLElement(name, nIndent, sListText(&CGxString::SetDoublePair, pair));
}

CGxString CGxString::sXMLElementDoubleTriple(std::string_view name, unsigned nIndent, const double triple[3]) {
    return sXMLElement(name, nIndent, sListText(&CGxString::SetDoubleTriple, triple));
}

CGxString CGxString::sXMLElementIntPair(std::string_view name, unsigned nIndent, const int pair[2]) {
    return sXMLElement(name, nIndent, sListText(&CGxString::SetIntPair, pair));
}

CGxString CGxString::sXMLElementIntQuad(std::string_view name, unsigned nIndent, const int quad[4]) {
    return sXMLElement(name, nIndent, sListText(&CGxString::SetIntQuad, quad));
}

CGxString CGxString::sXMLElementFloat4(std::string_view name, unsigned nIndent, const float values[4]) {
    return sXMLElement(name, nIndent, sListText(&CGxString::SetFloat4, values));
}

CGxString CGxString::sXMLElementColor(std::string_view name, unsigned nIndent, CGxColor color) {
    return sXMLElement(name, nIndent, CGxString(color));
}

CGxString CGxString::sXMLElementTime(std::string_view name, unsigned nIndent, const CGxTime& time) {
    return sXMLElement(name, nIndent, CGxString(time, false));
}

CGxString CGxString::sXMLElementTimeCode(std::string_view name, unsigned nIndent, const CGxTimeCode& timeCode) {
    return sXMLElement(name, nIndent, timeCode.sFormat(CGxTimeCode::kPlain));
}
