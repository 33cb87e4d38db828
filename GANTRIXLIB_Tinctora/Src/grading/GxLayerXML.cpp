/*
 * Writes a layer as a shader element and builds a layer from such an element again. WriteLayerXML
 * puts out the settings, then a mask if there is one, then the parameters. poReadLayerXML walks
 * over the children in whatever order they come and hands each to the code for masks, parameters
 * or settings. All of these move or query the same reader, so each branch has to leave it where
 * the next child can be read. Escaping and the default letters are agreed between the two
 * directions, so a change to one side needs the same change on the other.
 */
#include "grading/GxShaderParamStorage.h"

#include "grading/GxGradingRules.h"
#include "masks/GxShadingMask.h"
#include "services/GxError.h"
#include "services/GxQuotedText.h"
#include "services/GxXMLFile.h"
#include "zelcore/Trace.h"

#include <algorithm>

namespace Tinctora {

using Layer = CGxShaderParamStorage;

namespace {

// In front of a number, a letter stands for its default.
constexpr char kNeverChanged[] = "N";
// D0.5 is read as 0.5 with the default 0.5, and N0.5 as 0.5 with the bare default N, which matches
// any value. A plain 0.5 comes back with no default and so counts as changed.
constexpr char kAtDefault[] = "D";

/// Any other name would make the whole document unreadable.
bool bCanBeTag(const CGxString& name) {
    // The slash, exclamation mark and question mark matter only as the first character: "a/b"
    // passes, "/a" does not.
    return name.nFindOneOf(" \t\r\n>") < 0 && name.View().find_first_of("/!?") != 0;
}

const char* pcGetPrefix(const CGxValue& value) {
    // Only numbers get a letter, because ReadParameter looks for a number behind it.
    if (double number; !value.sGetString().bGetDouble(number) || !Layer::bIsAtDefault(value)) return "";
    return value.sGetDefault().bStartsWith(kNeverChanged) ? kNeverChanged : kAtDefault;
}

void WriteParameters(const Layer::CShaderData& data, CGxString& out, uint32_t indent) {
    // Other shaders get no letters, so their numbers come back without a default and are not taken
    // for unchanged.
    const bool hasDefaults = Layer::bIsKnownShader(data.sShaderName);
    out += CGxString(' ', indent) + "<parameters>\n";
    for (const Layer::CData::SEntry& entry : data) {
        const CGxValue& value = *entry.poElement;
        // One bad name costs only its own parameter; the others are still written. The kGxGrayOut
        // parameter is left out too, without a trace.
        if (!bCanBeTag(value.sGetName())) {
            ZEL_TRACE("Tinctora", 1, "A grading cannot store the parameter '" << value.sGetName().View() << "'");
        } else if (!bGxEqualNoCase(value.sGetName(), kGxGrayOut)) {
            const CGxString text = (hasDefaults ? pcGetPrefix(value) : "") + sGxEscapeQuotes(value.sGetString());
            out += CGxString::sXMLElement(value.sGetName(), indent + 2, text);
        }
    }
    out += CGxString(' ', indent) + "</parameters>\n";
}

void ReadParameter(Layer& layer, const CGxString& name, const CGxString& text) {
    CGxString digits = text, defaultText;
    if (digits.bCutPrefix(kNeverChanged))
        defaultText = kNeverChanged;
    else if (digits.bCutPrefix(kAtDefault))
        defaultText = digits;
    // Text that merely begins with one of the letters ends in the other branch: None becomes
    // "one", which is no number, so the whole original text is stored.
    if (double number; digits.bGetDouble(number))
        layer.SetDouble(name, number, defaultText);
    else
        layer.SetString(name, sGxUnescapeQuotes(text), "");
}

void ReadSetting(Layer& layer, CGxXMLFile& reader) {
    // Refers to the reader's value, so the reader must not move on before the last use below. An
    // unknown tag, or text that does not parse, leaves the layer's setting as it was.
    const CGxString& text = reader.sGetValue();
    bool flag;
    double number;
    uint32_t mode;
    if (reader.bIsTag("name")) layer.SetShaderName(sGxUnescapeQuotes(text));
    if (reader.bIsTag("customname")) layer.SetCustomName(CGxString::sUnescapeXML(text));
    if (reader.bIsTag("visible") && text.bGetBool(flag)) layer.SetVisible(flag);
    if (reader.bIsTag("lockedvisible") && text.bGetBool(flag)) layer.SetLockedVisible(flag);
    if (reader.bIsTag("linked") && text.bGetBool(flag)) layer.SetLinked(flag);
    // The clamp works on the double, because converting one beyond the range of float is
    // undefined. 1e300 becomes FLT_MAX.
    if (reader.bIsTag("opacity") && text.bGetDouble(number))
        layer.SetOpacity(float(std::clamp<double>(number, -FLT_MAX, FLT_MAX)));
    if (reader.bIsTag("mask") && text.bGetUInt(mode, 0, Layer::kLastMaskMode)) layer.SetMaskMode(mode);
    if (reader.bIsTag("vectormask") && text.bGetUInt(mode, 0, Layer::kLastMaskMode)) layer.SetVectorMaskMode(mode);
}

} // namespace

CGxRef<CGxShadingMask> poGxReadUsableMask(CGxXMLFile& reader) {
    // A mask that was read with an error or has nothing in it becomes null, so the layer ends up
    // without one.
    std::unique_ptr<CGxError> error;
    CGxRef<CGxShadingMask> mask = CGxShadingMask::poReadXML(reader, error);
    return mask && !error && !mask->bIsEmpty() ? mask : nullptr;
}

void Layer::WriteLayerXML(CGxString& out, uint32_t indent, bool maskFlag) const {
    // Nothing at all is written for these two, so such layers are missing from the document.
    if (bIsShader("") || bIsShader("__VmColorPlaceholder")) return;
    const CShaderData& data = GetData();
    const uint32_t inner = indent + 2;
    // Without a custom name the shader name is written in its place, and the layer has it as its
    // custom name after reading.
    const CGxString& shownName = data.sCustomName.bIsEmpty() ? data.sShaderName : data.sCustomName;
    out += CGxString(' ', indent) + "<shader>\n";
    out += CGxString::sXMLElement("name", inner, sGxEscapeQuotes(data.sShaderName));
    out += CGxString::sXMLElement("customname", inner, CGxString::sEscapeXML(shownName));
    out += CGxString::sXMLElementBool("visible", inner, data.bVisible);
    out += CGxString::sXMLElementBool("lockedvisible", inner, data.bLockedVisible);
    out += sGxDoubleElement("opacity", inner, data.fOpacity);
    out += CGxString::sXMLElementUInt("mask", inner, data.nMaskMode);
    out += CGxString::sXMLElementUInt("vectormask", inner, data.nVectorMaskMode);
    out += CGxString::sXMLElementBool("linked", inner, data.bLinked);
    if (const CGxShadingMask* mask = poFindShadingMask(); mask && !mask->bIsEmpty()) {
        out += CGxString(' ', inner) + "<shadermask>\n";
        mask->WriteXML(out, inner, maskFlag);
        out += CGxString(' ', inner) + "</shadermask>\n";
    }
    WriteParameters(data, out, inner);
    out += CGxString(' ', indent) + "</shader>\n";
}

std::unique_ptr<Layer> Layer::poReadLayerXML(CGxXMLFile& reader) {
    if (!reader.bReadChild()) return nullptr;
    auto layer = std::make_unique<Layer>();
    // The first child has already been read by the test above, so the loop asks for the next one
    // only at its end.
    do {
        if (reader.bIsTag("shadermask")) {
            layer->SetShadingMask(poGxReadUsableMask(reader).poGet());
        } else if (reader.bIsTag("parameters")) {
            for (; reader.bReadChild(); reader.bSkipElement())
                ReadParameter(*layer, reader.sGetTag(), reader.sGetValue());
        } else {
            // Only this branch skips the element. The mask reader and the parameter loop work
            // through theirs, and a further skip there would lose what follows.
            ReadSetting(*layer, reader);
            reader.bSkipElement();
        }
    } while (reader.bReadChild());
    return layer;
}

} // namespace Tinctora
