#pragma once

#include "grading/Grading.h"
#include "grading/GxGradingRules.h"

#include <algorithm>

// What the sources of the grading document agree on.

namespace Tinctora {

/// Of the input LUT and of the preset: whether a saved text holds it.
inline constexpr char kGxEmbed[] = "__Embed";
inline constexpr char kGxLookColorSpace[] = "LookColorSpace";
inline constexpr char kGxHDR[] = "HDR";
/// As the preset's path: none.
inline constexpr char kGxNoPreset[] = "*";
/// How the path of a LUT begins that came without a name.
inline constexpr char kGxUnnamedLUT[] = "LUT: ";

inline bool bGxIsSamePath(const CGxString& a, const CGxString& b) {
    return a == b || a.nCompare(b, CGxString::kComparePaths) == 0;
}

/// A value that exists keeps its default.
inline void GxStoreNumber(CGxShaderParamStorage& layer, const CGxString& name, double number, const char* newDefault) {
    if (CGxValue* value = layer.poGetWritableValue(name, nullptr)) return value->SetDouble(number);
    layer.SetDouble(name, number, newDefault);
}

inline void GxStoreText(CGxShaderParamStorage& layer, const CGxString& name, const CGxString& text) {
    if (CGxValue* value = layer.poGetWritableValue(name, nullptr)) return value->SetString(text);
    layer.SetString(name, text, "");
}

/// Gives the layer the shader and the values of another. A section that is switched off stays so.
inline void GxReplaceContents(CGxShaderParamStorage& layer, CGxShaderParamStorage& source) {
    source.SetVisible(layer.GetData().bVisible);
    layer.poSetUndoData(CGxRef<CGxUndoData>::Adopt(source.poGetUndoData()).poGet());
}

/// The file that a layer applies; empty for one that is no LUT.
inline const CGxString& sGxGetLUTPath(const CGxShaderParamStorage& layer) {
    const CGxValue* const value = layer.bIsShader(kGxLUT) ? layer.poGetValue(kGxLUT) : nullptr;
    return value ? value->sGetString() : CGxString::sEmpty();
}

/// What the layer holds of the file that it names; null before that has been read.
inline const std::shared_ptr<CGx3DLUT>& poGxGetHeldLUT(const CGxShaderParamStorage& layer) {
    static const std::shared_ptr<CGx3DLUT> none;
    const std::shared_ptr<CGx3DLUT>& lut = layer.GetData().readFile.poLUT;
    const CGxString& path = sGxGetLUTPath(layer);
    return lut && !path.bIsEmpty() && bGxIsSamePath(lut->sGetFilePath(), path) ? lut : none;
}

/// The file of that path or name as it is now; null when it does not read.
std::shared_ptr<CGx3DLUT> poGxReadLUT(const CGxString& path);

/// The one of that path, or null.
inline std::shared_ptr<CGx3DLUT> poGxFindLUT(const std::vector<std::shared_ptr<CGx3DLUT>>& luts,
                                             const CGxString& path) {
    const auto found = std::find_if(luts.begin(), luts.end(), [&](const auto& lut) {
        return !path.bIsEmpty() && bGxIsSamePath(lut->sGetFilePath(), path);
    });
    return found == luts.end() ? nullptr : *found;
}

/// For a LUT without a name that could serve.
inline CGxString sGxGetNameOfContents(const CGx3DLUT& lut) { return kGxUnnamedLUT + lut.sGetHashText(); }

/// Gives a LUT layer a table under that name.
inline void GxNameLUT(CGxShaderParamStorage& layer, const CGx3DLUT& lut, const CGxString& name) {
    const auto named = std::make_shared<CGx3DLUT>();
    named->CopyFrom(lut);
    named->SetName(name);
    named->SetFilePath(name);
    GxStoreText(layer, kGxLUT, name);
    layer.SetReadFile({lut.GetFileStamp(), named});
}

template <class Edit>
void CGrading::EditKeys(Edit edit) {
    EnsureColorGroup();
    mAnimation->MakeDataUnique();
    for (const CGxRef<Key>& key : mAnimation->GetData().GetKeys())
        if (key->bStartsWithColorGroup()) edit(*key);
    AnnounceEdit();
}

template <class Edit>
void CGrading::EditLayers(uint32_t parameter, Edit edit) {
    EditKeys([&](Key& key) {
        if (Layer* layer = key.poGetWritableLayer(nGetLayerIndex(parameter))) edit(*layer);
    });
}

} // namespace Tinctora
