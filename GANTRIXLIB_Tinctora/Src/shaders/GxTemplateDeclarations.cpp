/*
 * Turns the tags of a template into textures, lookup tables, script parameters and a pass list.
 * The parser hands each opening tag to a short-lived CDeclaration, which picks an operation by the
 * tag's kind and writes the results through the parser's pointers. Attributes that are missing or
 * unreadable mostly fall back to defaults, while a bad unit or a malformed vector name makes the
 * operation answer false. Order matters between tags: a LOOKUP needs the table that an earlier LUT
 * tag has made.
 */
#include "shaders/GxReplaceInIndex.h"
#include "shaders/GxShaderLookupTable.h"
#include "shaders/GxSimpleTemplateParser.h"

#include <array>
#include <charconv>
#include <cmath>

namespace {

using STexture = CGxSimpleTemplateParser::STexture;
using Triple = std::array<double, 3>;

// Relies on bGetDouble leaving its argument alone when the text holds no number.
double fNumberOr(const CGxString& text, double fallback) {
    text.bGetDouble(fallback);
    return fallback;
}

bool bFlagOr(const CGxString& text, bool fallback) {
    text.bGetBool(fallback);
    return fallback;
}

// A text that reads as true gives 1. Others are tried as a number, and give 0 if that fails too.
double fFlagOrNumber(const CGxString& text) { return bFlagOr(text, false) ? 1 : fNumberOr(text, 0); }

/// Up to the next comma, trimmed. Unlike a token, a field may be empty.
CGxString sCutField(CGxString& list) {
    // "a, b" gives "a" and leaves " b" in the list. Without a comma the whole list is the field
    // and nothing is left, which ends the loops that cut it down.
    const unsigned length = list.nFindChar(',') >= 0 ? list.nFindChar(',') : list.nGetLength();
    CGxString field = list.sMid(0, length);
    list.CutLeft(length + 1);
    field.Trim();
    return field;
}

/// Floats parted by commas, as far as they can be read; the others are `missing`.
Triple ReadTriple(CGxString text, double missing) {
    // Reading stops at the first trouble, so later components stay `missing` even if they are
    // readable. With `missing` 1, "0.5, +2x, 3" gives 0.5, 2, 1: the 2 is kept, but the "x" behind
    // it ends the loop.
    Triple triple{missing, missing, missing};
    for (double& component : triple) {
        CGxString field = sCutField(text);
        // std::from_chars accepts a minus sign but no plus sign.
        field.bCutPrefix("+");
        const char* const end = field.pcGetText() + field.nGetLength();
        float number = 0;
        const std::from_chars_result read = std::from_chars(field.pcGetText(), end, number);
        // std::from_chars also reads "inf" and "nan", which must not get into a parameter.
        if (read.ec != std::errc() || !std::isfinite(number)) break;
        component = number;
        if (read.ptr != end) break;
    }
    return triple;
}

bool bHasComponent(const CGxString& name) { return name.nGetLength() >= 2 && name[name.nGetLength() - 2] == '.'; }

/// Takes a component such as ".r" off the name of a whole vector. False when a dot is left.
bool bNormalize(CGxString& name) {
    // "Tint.r" becomes "Tint" and passes. "Tint.rgb" has no dot before its last letter, so it
    // keeps the dot and fails.
    if (bHasComponent(name)) name.CutRight(2);
    return name.nFindChar('.') < 0;
}

// A type that is not in the table counts as 1D. A TEXTURE tag without a type does not end there,
// since its operation asks for "3d" by default.
uint32_t nReadTarget(const CGxString& type) {
    constexpr std::pair<std::string_view, STexture::ETarget> kTargets[] = {
        {"3d", STexture::k3D}, {"2d", STexture::k2D}, {"rect", STexture::kRectangle}};
    for (const auto& [name, target] : kTargets)
        if (bGxEqualNoCase(type, name)) return target;
    return STexture::k1D;
}

} // namespace

/** One tag of a template. Each kind has an operation, which answers false for a tag that breaks its rules. */
class CGxSimpleTemplateParser::CDeclaration {
public:
    // The name and the flag are read through mTag, so mTag must stay declared ahead of them. The
    // object holds references and must not outlive the parser or the tag.
    CDeclaration(CGxSimpleTemplateParser& parser, const CTag& tag)
        : mParser(parser), mTag(tag), mName(sGet("name")), mNoop(bFlagOr(sGet("noop"), false)) {}

    bool bDeclare() {
        // A new kind needs a row here and an operation. BUTTON and GANG have rows although they
        // declare nothing, because a kind without a row is answered with false.
        static constexpr std::pair<std::string_view, bool (CDeclaration::*)()> kKinds[] = {
            {"SHADER", &CDeclaration::bShader},
            {"TEXTURE", &CDeclaration::bTexture},
            {"TEXTURELIST", &CDeclaration::bTextureList},
            {"LUT", &CDeclaration::bTable},
            {"LOOKUP", &CDeclaration::bLookup},
            {"EXTERN", &CDeclaration::bExtern},
            {"SLIDER", &CDeclaration::bNumber},
            {"HWVALUE", &CDeclaration::bNumber},
            {"HWSLIDER", &CDeclaration::bNumber},
            {"EDITBOX", &CDeclaration::bNumber},
            {"DROPDOWN", &CDeclaration::bDropDown},
            {"CHECKBOX", &CDeclaration::bCheckBox},
            {"COLORWHEEL", &CDeclaration::bColor},
            {"COLORPICKER", &CDeclaration::bColor},
            {"HWCOLOR", &CDeclaration::bColor},
            {"COLORSELECTOR", &CDeclaration::bColor},
            {"PRINTERLIGHTS", &CDeclaration::bPrinterLights},
            {"HWVECTOR", &CDeclaration::bThreeNumbers},
            {"CURVEEDITOR", &CDeclaration::bCurveEditor},
            {"RANGEWHEEL", &CDeclaration::bRangeWheel},
            {"RANGECONTROL", &CDeclaration::bRangeControl},
            {"TABBAR", &CDeclaration::bTabBar},
            {"BUTTON", &CDeclaration::bNothing},
            {"GANG", &CDeclaration::bNothing},
        };
        for (const auto& [name, declare] : kKinds)
            if (mTag.bIs(name)) return (this->*declare)();
        return false;
    }

private:
    CGxString sGet(std::string_view attribute, const char* fallback = "") const {
        return mTag.sGetAttribute(attribute, fallback);
    }

    void Declare(const CGxString& name, double value) { mParser.DeclareParameter(name, value, mNoop); }

    void DeclareVector(const CGxString& name, const Triple& values) {
        Declare(name + ".X", values[0]);
        Declare(name + ".Y", values[1]);
        Declare(name + ".Z", values[2]);
    }

    bool bNothing() { return true; }

    // What the shader runs and samples

    bool bShader() {
        // A reference into the parser's result, so the assignment below changes the result as
        // well. An explicit "passes" wins; otherwise the name "A" with the second pass "B" gives
        // "A;B", and "A" alone without one.
        CGxString& passes = *mParser.mPasses = sGet("passes");
        if (const CGxString second = sGet("secondpass"); passes.bIsEmpty())
            passes = second.bIsEmpty() ? mName : mName + ";" + second;
        *mParser.mMinPixelSize = fNumberOr(sGet("MinPixelSize"), 0);
        return true;
    }

    /// Unit 0 carries the picture itself.
    bool bGetUnit(uint32_t& unit) const { return sGet("unit").bGetUInt(unit, 1, kMaxUnit); }

    // Shared end of both texture kinds. The unit is tested first, so a bad one leaves the index as
    // it was.
    bool bAddTexture(STexture texture) {
        if (!bGetUnit(texture.nUnit)) return false;
        texture.sFile = sGet("default");
        // The tag's default is put in first, so that a file stored under the tag's name can take
        // its place.
        mParser.mStorage->GetString(mName, texture.sFile, CGxString());
        GxReplaceInIndex(*mParser.mTextures, mName, std::make_unique<STexture>(std::move(texture)));
        return true;
    }

    bool bTextureList() { return bAddTexture({}); }

    bool bTexture() {
        const CGxString wrap = sGet("wrap", "clamp");
        // Each axis falls back to the common "wrap" attribute. With wrap="repeat" and
        // wrapx="clamp", X clamps while Y and Z do not. A value other than "clamp" means no
        // clamping.
        const auto bClamps = [&](const char* axis) { return bGxEqualNoCase(mTag.sGetAttribute(axis, wrap), "clamp"); };
        STexture texture;
        texture.nTarget = nReadTarget(sGet("type", "3d"));
        texture.bClampX = bClamps("wrapx");
        texture.bClampY = bClamps("wrapy");
        texture.bClampZ = bClamps("wrapz");
        // Rectangle textures are not interpolated, whatever the tag says.
        texture.bInterpolate = texture.nTarget != STexture::kRectangle && bFlagOr(sGet("interpolate"), true);
        return bAddTexture(std::move(texture));
    }

    bool bTable() {
        uint32_t unit = 0;
        if (!bGetUnit(unit)) return false;
        GxReplaceInIndex(*mParser.mLookupTables, mName, std::make_unique<CGxShaderLookupTable>(unit));
        return true;
    }

    bool bLookup() {
        // Fails unless the table is already in the index. A later LUT tag of the same name puts in
        // a new table, without the functions added before.
        CGxShaderLookupTable* const table = mParser.mLookupTables->poFind(sGet("lut"));
        const unsigned kind = CGxShaderLookupTable::nFindKind(sGet("function"));
        return table && table->AddFunction(kind, sGet("swizzle"), sGet("variables"));
    }

    // Parameters

    bool bNumber() {
        Declare(mName, fNumberOr(sGet("default"), 1));
        return true;
    }

    /// These two menus choose a layer's masks, which are no parameters.
    bool bDropDown() {
        // For the two mask names this answers true without declaring anything. Other menus are
        // plain numbers.
        return bGxEqualNoCase(mName, "__alphamask") || bGxEqualNoCase(mName, "__vectormask") || bNumber();
    }

    bool bCheckBox() {
        // Unlike the sliders, which start at 1, a box without a default starts at 0.
        Declare(mName, fFlagOrNumber(sGet("default")));
        return true;
    }

    // A list of numbers makes a color, unless the name already points at one component. "0.2, 0.4"
    // declares .r as 0.2, .g as 0.4 and .b as 1, and no .a.
    bool bExtern() {
        CGxString values = sGet("default");
        if (values.nFindChar(',') < 0 || mName.nFindChar('.') >= 0) return bNumber();
        for (const char* const component : {".r", ".g", ".b"})
            Declare(mName + component, fNumberOr(sCutField(values), 1));
        values.Trim();
        // What is left after three fields is the alpha. It has no default, so .a exists just when
        // a fourth number was given.
        if (double alpha = 0; values.bGetDouble(alpha)) Declare(mName + ".a", alpha);
        return true;
    }

    bool bVector(const Triple& values) {
        // A tag may name one component, as in "Tint.r", and still declares the whole vector
        // "Tint".
        if (!bNormalize(mName)) return false;
        DeclareVector(mName, values);
        return true;
    }

    bool bColor() { return bVector(ReadTriple(sGet("default"), 1)); }
    // Takes no default from the tag: the empty triple is 0, 0, 0.
    bool bPrinterLights() { return bVector({}); }

    // The name attribute holds three names here, so exactly two commas are required. The name "A,
    // B.y, C" with the default "1, 2, 3" declares A.X as 1, B.y as 2 and C.X as 3.
    bool bThreeNumbers() {
        if (mName.nCount(',') != 2) return false;
        for (const double value : ReadTriple(sGet("default"), 1)) {
            const CGxString name = sCutField(mName);
            Declare(bHasComponent(name) ? name : name + ".X", value);
        }
        return true;
    }

    bool bCurveEditor() {
        if (!bNormalize(mName)) return false;
        // The limits are declared with false in place of the tag's own noop flag.
        // CCurvesFunction::BakeHSLCurve asks the storage for names built in the same way, so the
        // endings "Min" and "Max" must agree with it.
        mParser.DeclareParameter(mName + "Min", fNumberOr(sGet("min"), 0), false);
        mParser.DeclareParameter(mName + "Max", fNumberOr(sGet("max"), 1), false);
        return true;
    }

    /// The name of a further vector that the control needs; empty when it is missing or malformed.
    CGxString sGetVectorName(std::string_view attribute) const {
        CGxString name = sGet(attribute);
        return bNormalize(name) ? name : CGxString();
    }

    /// With `enable`, that vector is declared too.
    bool bRange(const char* defaultMiddle, const CGxString& enable) {
        const CGxString range = sGetVectorName("range"), tolerance = sGetVectorName("tolerance");
        // All names are tested before the first declaration, so a malformed tag leaves no
        // half-declared control behind.
        if (!bNormalize(mName) || range.bIsEmpty() || tolerance.bIsEmpty()) return false;
        if (!enable.bIsEmpty()) DeclareVector(enable, ReadTriple(sGet("defaultenable", "1, 1, 1"), 0));
        DeclareVector(mName, ReadTriple(sGet("default", defaultMiddle), 0));
        DeclareVector(range, ReadTriple(sGet("defaultrange"), 0));
        DeclareVector(tolerance, ReadTriple(sGet("defaulttolerance"), 0));
        return true;
    }

    // Without a default, the middle is 0 in all three components, and no enabling vector is
    // declared.
    bool bRangeWheel() { return bRange("", {}); }

    bool bRangeControl() {
        const CGxString enable = sGetVectorName("enable"), invert = sGet("invert");
        // Here the enabling vector is required, while a range wheel does without. The inversion
        // below is optional and is declared after the rest has succeeded.
        if (enable.bIsEmpty() || !bRange("180, 0.5, 0.5", enable)) return false;
        if (!invert.bIsEmpty()) Declare(invert, fFlagOrNumber(sGet("defaultinvert")));
        return true;
    }

    /// Leaves exactly one of the tabs' variables other than 0.
    bool bTabBar() {
        constexpr double kLeastSelected = 1e-9;
        Tinctora::CGxMetaDataStorage& storage = *mParser.mStorage;
        const CGxString defaultTab = sGet("default");
        CGxString tabs = sGet("tabs"), variables = sGet("variables"), firstVariable, defaultVariable;
        bool bSelected = false;
        // The tabs decide how often this runs, and the variables may be fewer: once that list is
        // used up its fields are empty, and the third tab, say, gets "Tab3".
        for (unsigned position = 1; !tabs.bIsEmpty(); ++position) {
            CGxString variable = sCutField(variables);
            if (variable.bIsEmpty()) variable = "Tab" + CGxString(position);
            if (position == 1) firstVariable = variable;
            // The cut must stay the first operand. It also shortens `tabs`, so skipping it once a
            // default is found would keep the loop from ending.
            if (bGxEqualNoCase(sCutField(tabs), defaultTab) && defaultVariable.bIsEmpty()) defaultVariable = variable;

            // Makes sure that there is a value to write to in the next line.
            if (!storage.poGetValue(variable)) storage.SetString(variable, "0", CGxString());
            CGxValue& value = *storage.poGetWritableValue(variable, nullptr);
            // The first variable other than 0 keeps its value, and those after it are cleared.
            // Stored values of 0, 1, 1 become 0, 1, 0.
            if (bSelected)
                value.SetInt(0);
            else
                bSelected = std::abs(value.dGetDouble(0)) > kLeastSelected;
        }
        // With nothing selected, the tab named by "default" is switched on, or the first one if no
        // tab has that name. Without tabs there is nothing to switch.
        if (!bSelected && !firstVariable.bIsEmpty())
            storage.poGetWritableValue(defaultVariable.bIsEmpty() ? firstVariable : defaultVariable, nullptr)
                ->SetInt(1);
        return true;
    }

    CGxSimpleTemplateParser& mParser;
    const CTag& mTag;
    // Not const, because operations take components off it or cut it into fields.
    CGxString mName;
    const bool mNoop;
};

bool CGxSimpleTemplateParser::bHandleTag(CTag& tag, CGxTextObject*&) {
    // The storage is tested once here, since operations such as bAddTexture and bTabBar use it
    // without a test of their own.
    return mStorage && !tag.bClosing && CDeclaration(*this, tag).bDeclare();
}
