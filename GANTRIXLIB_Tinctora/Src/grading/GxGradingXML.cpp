// The three documents that hold a list of layers: a grading, a keyframe and a look.

#include "grading/GxGradingAnimation.h"
#include "grading/GxGradingRules.h"
#include "grading/GxTextScanner.h"
#include "masks/GxShadingMask.h"
#include "services/GxError.h"
#include "services/GxLocalizationDictionary.h"
#include "services/GxQuotedText.h"
#include "services/GxXMLFile.h"

#include <algorithm>

namespace Tinctora {

using Grading = CGxGradingParamStorage;
using Layer = CGxShaderParamStorage;

namespace {

constexpr char kEmptyKeyframe[] =
    "$$$/Errors/EmptyKeyframeTagInGradingDefinition=Empty <keyframe> tag in grading definition";
constexpr char kOlderFormat[] = "$$$/Errors/BackwardCompatibilityWithOlderGXCPSNotImplemented=Backwards compatibility "
                                "with older GXCPs is currently not implemented.";
/// Only the older format has it.
constexpr char kOlderFormatTag[] = "base";

/// Answers false, for the failures to return.
bool MakeBackwardCompatibilityError(std::unique_ptr<CGxError>& error) {
    error = std::make_unique<CGxError>(sGxLocalize(kOlderFormat), CGxError::kError);
    return false;
}

// Gradings and keyframes are read with false here, so their colour-space layers are dropped; a
// look's caller chooses.
bool bIsKept(const Layer& layer, bool keepColorSpace) {
    return !layer.bIsShader("") && (keepColorSpace || !layer.bIsShader(kGxColorSpaceShader));
}

// Shared by the grading and the keyframe, so that bReadChildren can read both back.
void WriteSelectionAndLayers(const Grading& grading, CGxString& out, uint32_t indent) {
    out += CGxString::sXMLElementUInt("selectedlayer", indent, grading.nGetSelectedLayer());
    for (const Layer* layer : grading.GetLayers()) layer->WriteLayerXML(out, indent, /*maskFlag=*/true);
}

// One call looks at one element. A setting whose element is missing keeps the value it had, such
// as the tween that bReadKeyframeXML turns on beforehand.
void ReadKeyframeSetting(SGxKeyframeSettings& settings, CGxXMLFile& reader) {
    constexpr double kSteepestEase = 3;
    if (reader.bIsTag("time")) reader.sGetValue().bGetDouble(settings.dKeyTime);
    if (reader.bIsTag("tween")) reader.sGetValue().bGetBool(settings.bTween);
    if (reader.bIsTag("easein")) reader.sGetValue().bGetDouble(settings.dEaseIn, 0, kSteepestEase);
    if (reader.bIsTag("easeout")) reader.sGetValue().bGetDouble(settings.dEaseOut, 0, kSteepestEase);
}

/// From the first child, whose start tag has been read, to the end of the element.
bool bReadChildren(Grading& grading, bool isKeyframe, CGxXMLFile& reader, std::unique_ptr<CGxError>& error) {
    // Held back until the layers are in, because the element may stand before the layers it
    // counts, as it does in what WriteSelectionAndLayers writes. Without the element it is 0.
    uint32_t selected = 0;
    // The caller has already entered the first child, hence the test at the end. The `continue`
    // for a shader goes to that test too and so passes by bSkipElement.
    do {
        if (reader.bIsTag(kOlderFormatTag)) return MakeBackwardCompatibilityError(error);
        if (reader.bIsTag("shader")) {
            std::unique_ptr<Layer> layer = Layer::poReadLayerXML(reader);
            // A layer that cannot be read, or that the grading refuses, ends the whole reading,
            // while one that bIsKept turns down is merely left out. These failures leave `error`
            // unset.
            if (!layer || (bIsKept(*layer, false) && grading.nAppendLayer(std::move(layer)) < 0)) return false;
            continue;
        }
        if (reader.bIsTag("selectedlayer")) reader.sGetValue().bGetUInt(selected);
        // Only a keyframe takes these settings. In a plain grading such elements are just skipped
        // below.
        if (isKeyframe) ReadKeyframeSetting(grading, reader);
        reader.bSkipElement();
    } while (reader.bReadChild());
    grading.SetSelectedLayer(selected);
    grading.NormaliseGroups();
    return true;
}

// The bytes go out as they lie in memory, 64 digits to a full line. The cube of a LUT of size 2
// has 3 * 4 * 8 = 96 bytes and fills three lines.
void WriteHexBlock(CGxString& out, const char* name, uint32_t size, const void* data, size_t bytes) {
    constexpr size_t kBytesPerLine = 32;
    out += CGxString("  <") + name + ">\n" + CGxString::sXMLElementUInt("size", 4, size) + "    <data>\"";
    CGxString digits;
    for (size_t done = 0; done < bytes; done += kBytesPerLine) {
        digits.SetBinary(static_cast<const char*>(data) + done, unsigned(std::min(kBytesPerLine, bytes - done)),
                         /*bHex=*/true);
        out += "\n      ";
        out += digits;
    }
    out += CGxString("\"\n    </data>\n  </") + name + ">\n";
}

/// A look as it is read, before the grading takes it.
struct SLook {
    std::vector<std::unique_ptr<Layer>> layers{};
    CGxRef<CGxShadingMask> mask{};
    uint32_t lutSize;
};

// A layer that cannot be read is left out here, whereas bReadChildren gives up on it. The older
// format fails without an error text.
bool bReadLookLayers(SLook& look, CGxXMLFile& reader, bool keepColorSpace) {
    while (reader.bReadChild()) {
        if (reader.bIsTag(kOlderFormatTag)) return false;
        if (!reader.bIsTag("shader"))
            reader.bSkipElement();
        else if (std::unique_ptr<Layer> layer = Layer::poReadLayerXML(reader); layer && bIsKept(*layer, keepColorSpace))
            look.layers.push_back(std::move(layer));
    }
    return true;
}

// Fills only `look`, so a failure halfway does not touch the grading. A parse error that the
// reader throws becomes false as well.
bool bReadLook(SLook& look, const CGxString& text, bool keepColorSpace) try {
    CGxXMLFile reader;
    if (!reader.bOpen(CGxString(GxWithoutByteOrderMark(text)), /*isFile=*/false)) return false;
    // The first step enters the root, the second its first child. A root without children is no
    // look.
    if (!reader.bReadChild() || !reader.bReadChild()) return false;
    bool hadMask = false, hadLayers = false;
    do {
        if (reader.bIsTag("shaders")) {
            if (!bReadLookLayers(look, reader, keepColorSpace)) return false;
            hadLayers = true;
        } else if (reader.bIsTag("mask") && !std::exchange(hadMask, true)) {
            // Only the first mask counts: the exchange makes a later one miss this branch and be
            // skipped. An unusable mask comes back null, and the look is read without it.
            look.mask = poGxReadUsableMask(reader);
        } else if (reader.bIsTag("LUT")) {
            // Only the size is taken and the table's data is passed over. Without a size the
            // caller's value stands.
            for (; reader.bReadChild(); reader.bSkipElement())
                if (reader.bIsTag("size")) reader.sGetValue().bGetUInt(look.lutSize);
        } else {
            reader.bSkipElement();
        }
    } while (reader.bReadChild());
    // The shaders element is required, but it may be empty.
    return hadLayers;
} catch (const CGxXMLParseError&) {
    return false;
}

} // namespace

void Grading::WriteXML(CGxString& out, uint32_t indent) const {
    if (bIsNeutral(/*ignoreGrayOut=*/true)) return;
    out += CGxString(' ', indent) + "<Grading>\n";
    WriteSelectionAndLayers(*this, out, indent + 2);
    out += CGxString(' ', indent) + "</Grading>\n";
}

// Null for an element without children as well as for a failed reading. The error is dropped,
// since the signature has no place for it.
CGxRef<Grading> Grading::poReadGradingXML(CGxXMLFile& reader) {
    if (!reader.bReadChild()) return nullptr;
    auto grading = CGxRef<Grading>::Adopt(new Grading);
    std::unique_ptr<CGxError> ignored;
    return bReadChildren(*grading, /*isKeyframe=*/false, reader, ignored) ? grading : nullptr;
}

IGxXMLObject* Grading::poReadXML(CGxXMLFile& reader) { return poReadGradingXML(reader).poDetach(); }

void CGxGradingAnimation::WriteAnimationXML(CGxString& out, uint32_t indent) const {
    if (mTimeMapping && mData->bDependsOnTime()) {
        // On a copy: the way back need not end at the very same times.
        CGxGradingAnimation mapped(*this);
        mapped.RemapKeyTimes(*mTimeMapping, /*forward=*/true, /*onlyIfAnimated=*/false, /*notify=*/false);
        // Ends the recursion: without a mapping, the inner call goes straight to writing the keys.
        mapped.SetTimeMapping(nullptr);
        return mapped.WriteAnimationXML(out, indent);
    }
    out += CGxString::sXMLElement("name", indent, sGxEscapeQuotes(mData->sName));
    for (const Key& key : mData->GetKeys()) {
        out += CGxString(' ', indent) + "<keyframe>\n";
        out += sGxDoubleElement("time", indent + 2, key->dKeyTime);
        out += CGxString::sXMLElementBool("tween", indent + 2, key->bTween);
        out += sGxDoubleElement("easein", indent + 2, key->dEaseIn);
        out += sGxDoubleElement("easeout", indent + 2, key->dEaseOut);
        WriteSelectionAndLayers(*key, out, indent + 2);
        out += CGxString(' ', indent) + "</keyframe>\n";
    }
}

// `error` is set for an empty keyframe and for the older format, but not for a layer that fails.
bool CGxGradingAnimation::bReadKeyframeXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error) {
    if (!reader.bReadChild()) {
        error = std::make_unique<CGxError>(sGxLocalize(kEmptyKeyframe), reader.sGetSourceName(), reader.nGetLine(),
                                           reader.nGetColumn(), CGxError::kError);
        return false;
    }
    const Key key = Key::Adopt(new Grading);
    key->bTween = true;
    if (!bReadChildren(*key, /*isKeyframe=*/true, reader, error)) return false;
    // The animation is touched only now that the whole keyframe is read, so a failure leaves its
    // keys as they were. The key's own time decides its position, not its place in the file.
    MakeDataUnique();
    mData->SetKeyAt(mData->nFindKeyAt(key->dKeyTime), key);
    return true;
}

// Not const, because a mask that is not empty is set on the selected layer and stays there
// afterwards. `out` is replaced here, while the other writers append to it. `baked` must hold
// `lutSize` cubed RGB triples.
void Grading::WriteLookText(CGxString& out, CGxShadingMask* mask, uint32_t lutSize, const float* baked) {
    if (mask && !mask->bIsEmpty() && nGetSelectedLayer() < nGetLayerCount()) {
        mask->MakeDataUnique();
        poGetWritableLayer(nGetSelectedLayer())->SetShadingMask(mask);
    }
    out = "<?xml version=\"1.0\" ?>\n<look>\n  <shaders>\n";
    for (const Layer* layer : GetLayers()) layer->WriteLayerXML(out, 4, /*maskFlag=*/false);
    out += "  </shaders>\n";
    if (baked && lutSize > 0)
        WriteHexBlock(out, "LUT", lutSize, baked, 3 * sizeof *baked * lutSize * lutSize * lutSize);
    out += "</look>\n";
}

// Adds to the layers that are already there. `lutSize` goes both ways: it keeps its value when the
// look names no size, and also when the reading fails.
bool Grading::bReadLookXML(const CGxString& text, uint32_t& lutSize, bool keepColorSpaceLayers) {
    SLook look = {.lutSize = lutSize};
    if (!bReadLook(look, text, keepColorSpaceLayers)) return false;
    lutSize = look.lutSize;
    for (std::unique_ptr<Layer>& layer : look.layers) nAppendLayer(std::move(layer));
    if (look.mask)
        LinkLayersToMask(look.mask.poGet());
    else
        NormaliseGroups();
    return true;
}

} // namespace Tinctora
