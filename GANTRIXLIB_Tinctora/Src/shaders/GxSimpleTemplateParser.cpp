#include "shaders/GxSimpleTemplateParser.h"

#include "shaders/GxShaderCipher.h"
#include "shaders/GxShaderLookupTable.h"
#include "zelcore/Trace.h"

#include <cmath>

namespace {

constexpr unsigned kDecimalsOfDefault = 15;

/// With a base style of its own, the parser needs neither the style manager nor a font.
std::unique_ptr<CGxTextStyle> poBaseStyle() {
    return std::make_unique<CGxTextStyle>("p", CGxTextStyle::kFont | CGxTextStyle::kSize | CGxTextStyle::kColor |
                                                   CGxTextStyle::kBlock);
}

/// The ":" that answers a "?" before `text`; every further "?" takes one of them first.
size_t nFindElse(std::string_view text) {
    size_t question = text.find('?'), colon = text.find(':');
    while (question < colon && colon != text.npos) {
        question = text.find('?', question + 1);
        colon = text.find(':', colon + 1);
    }
    return colon;
}

} // namespace

CGxSimpleTemplateParser::SCachedTemplate::SCachedTemplate() = default;
CGxSimpleTemplateParser::SCachedTemplate::~SCachedTemplate() = default;

CGxSimpleTemplateParser::CGxSimpleTemplateParser() : CGxTextRenderer(poBaseStyle()) {}
CGxSimpleTemplateParser::~CGxSimpleTemplateParser() = default;

void CGxSimpleTemplateParser::ProcessTemplate(const CGxString& text, Tinctora::CGxMetaDataStorage* storage,
                                              CGxIndex<STexture, 0>* textures,
                                              CGxIndex<CGxShaderLookupTable, 0>* lookupTables, CGxScriptParser* script,
                                              CGxString* passes, double* minPixelSize) {
    mStorage = storage;
    mTextures = textures;
    mLookupTables = lookupTables;
    mPasses = passes;
    mMinPixelSize = minPixelSize;
    mScriptText = script ? "" : "Ignore"; // only the first script counts
    *minPixelSize = 0;

    Clear();
    Parse(text);
    if (script) PrepareScript(*script);
    mDeclaredDefaults.poSetUndoData(mDeclaredDefaults.poCreateData().poGet());
}

void CGxSimpleTemplateParser::PrepareScript(CGxScriptParser& script) const {
    for (uint32_t i = 0; i < mStorage->nGetValueCount(); ++i) {
        const CGxValue& value = *mStorage->poGetValueAt(i);
        if (!mTextures->poFind(value.sGetName()) && script.bDeclareVariable(value.sGetName()))
            script.SetVariable(value.sGetName(), value.dGetDouble(0));
    }

    unsigned offset = 0;
    char acError[CGxScriptParser::kErrorSize] = "";
    if (!mScriptText.bIsEmpty() && !script.bCompile(mScriptText, &offset, acError))
        ZEL_TRACE("GANTRIX", 5, "The script of " << mPasses->View() << " fails at " << offset << ": " << acError);
}

bool CGxSimpleTemplateParser::bHandleScript(CTag&, CGxString& script) {
    if (!mScriptText.bIsEmpty()) return true;
    std::string bytes(script.nGetBinarySize(), '\0');
    if (!script.bGetBinary(bytes.data(), unsigned(bytes.size()))) {
        mScriptText = script;
        return true;
    }
    const std::optional<CGxString> plain = GxDecipherShaderText(bytes);
    if (plain) mScriptText = *plain;
    return plain.has_value();
}

void CGxSimpleTemplateParser::DeclareParameter(const CGxString& name, double value, bool bNoop) {
    CGxString text(value, kDecimalsOfDefault, /*bNoLeadingZero=*/false, /*bTrimZeros=*/true);
    mDeclaredDefaults.GetString(name, text, text);
    const CGxString defaultText = bNoop ? "N" + text : text;
    if (CGxValue* const present = mStorage->poGetWritableValue(name, nullptr))
        present->SetDefault(defaultText);
    else
        mStorage->SetString(name, text, defaultText);
}

CGxString GxResolveConditionalText(const CGxString& text, CGxScriptParser* script) {
    constexpr double kLeastTrue = 1e-9;
    CGxString rest = text;
    int question = rest.nFindChar('?');
    if (question < 0) return {};
    for (unsigned depth = 0; question >= 0; question = rest.nFindChar('?'), ++depth) {
        CGxString condition = rest.sMid(0, question);
        condition.Trim();
        rest.CutLeft(question + 1);
        rest.Trim();

        const size_t colon = nFindElse(rest);
        double value = 0;
        if (colon == 0 || colon == std::string_view::npos || condition.bIsEmpty() ||
            depth == CGxTextRenderer::kMaxNesting || !script->bEvaluate(condition, value))
            return {};
        if (std::abs(value) > kLeastTrue)
            rest.CutRight(rest.nGetLength() - colon);
        else
            rest.CutLeft(colon + 1);
        rest.Trim();
    }
    return rest;
}
