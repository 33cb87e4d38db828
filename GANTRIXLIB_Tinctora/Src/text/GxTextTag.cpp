/*
 * Splits the text of one tag into an upper-case name, its hash and a list of attributes, which can
 * then be looked up by name in any case.
 */
#include "text/GxTextRenderer.h"

CGxTextRenderer::CTag::CTag(CGxString text, bool& bHasName) {
    bClosing = text.bCutPrefix("/");
    bHasName = text.bExtractToken(CGxString::kBlanks, sName);
    sName.MakeUpper();
    nHash = sName.nGetHash(true);
    // A closing tag has its name and hash by now, but gets no attributes.
    if (bClosing) return;

    for (CGxString name; text.bExtractToken("=", name);) {
        name.Trim();
        if (name.bIsEmpty()) continue;
        CGxString value;
        text.Trim();
        text.bExtractToken(CGxString::kBlanks, value, /*bQuotes=*/true);
        value.Trim("\"");
        oAttributes.push_back({std::move(name), std::move(value)});
    }
}

CGxString CGxTextRenderer::CTag::sGetAttribute(std::string_view name, const CGxString& sDefault) const {
    for (const SAttribute& attribute : oAttributes)
        if (bGxEqualNoCase(attribute.sName, name)) return attribute.sValue;
    return sDefault;
}
