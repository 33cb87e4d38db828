#pragma once

#include "grading/Grading.h"

// What the sources of the grading document agree on.

namespace Tinctora {

/// The shader of a layer that applies a LUT, and its value that names the file.
inline constexpr char kGxLUT[] = "LUT";
/// Of the input LUT and of the preset: whether a saved text holds it.
inline constexpr char kGxEmbed[] = "__Embed";
inline constexpr char kGxLookColorSpace[] = "LookColorSpace";
inline constexpr char kGxHDR[] = "HDR";
/// As the preset's path: none.
inline constexpr char kGxNoPreset[] = "*";
/// How the path of a LUT begins that came without a name.
inline constexpr char kGxUnnamedLUT[] = "LUT: ";

inline bool bGxIsSamePath(const CGxString& a, const CGxString& b) {
    return a.nCompare(b, CGxString::kComparePaths) == 0;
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
