/*
 * Holds one shader layer's settings in a reference-counted data block that storages can share.
 * Setters go through GetWritableData, which separates the block before a change, while reads take
 * it as it stands. The accessors for named parameters run the name through sMapComponentName
 * first, so that a value is found under the different spellings of its component. A linked layer
 * takes its shading mask from the head of its run, which poFindHead looks up in the owner's list
 * of layers.
 */
#include "grading/GxShaderParamStorage.h"

#include "grading/Gx3DLUT.h"
#include "grading/GxGradingParamStorage.h"
#include "grading/GxGradingRules.h"
#include "masks/GxShadingMask.h"
#include "masks/GxTypedNotify.h"

#include <algorithm>

namespace Tinctora {

using Layer = CGxShaderParamStorage;

Layer::CShaderData::CShaderData() { AddClassId<CShaderData>(); }

Layer::CShaderData::CShaderData(const CShaderData& other) : CData(other), SSettings(other) {
    AddClassId<CShaderData>();
    // The mask is copied too, not shared: otherwise an edit of one block's mask would show in its
    // clone.
    if (other.poShadingMask) poShadingMask = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(*other.poShadingMask));
}

Layer::CShaderData::~CShaderData() = default;

CGxRef<Layer::CData> Layer::CShaderData::poClone() const { return CGxRef<CData>::Adopt(new CShaderData(*this)); }

uint32_t Layer::CShaderData::nGetUndoSize() const {
    const CGx3DLUT* const lut = readFile.poLUT.get();
    // A table that several holders share is counted in parts: 4000 bytes held four times add 1000
    // here.
    const size_t table = lut ? lut->nGetEntryCount() * lut->kEntryBytes / readFile.poLUT.use_count() : 0;
    return CData::nGetUndoSize() + sShaderName.nGetCapacity() + sCustomName.nGetCapacity() + uint32_t(table);
}

Layer::CGxShaderParamStorage() : CGxMetaDataStorage(CGxRef<CData>::Adopt(new CShaderData)) { AddClassId<Layer>(); }

Layer::CGxShaderParamStorage(const CGxString& shaderName, const CGxString& customName) : CGxShaderParamStorage() {
    SetShaderName(shaderName);
    SetCustomName(customName);
}

Layer::CGxShaderParamStorage(const Layer& other) : CGxMetaDataStorage(other.mData->poClone()) { AddClassId<Layer>(); }

Layer::~CGxShaderParamStorage() { GxGetLayerDistributor().BroadcastDestroyed(this); }

CGxRef<Layer::CData> Layer::poCreateData() const { return CGxRef<CData>::Adopt(new CShaderData); }

void Layer::poSetUndoData(CGxUndoData* data) {
    CGxMetaDataStorage::poSetUndoData(poGxCast<CShaderData>(data));
    GxGetLayerDistributor().BroadcastChanged(this);
}

CGxString Layer::sMapComponentName(const CGxString& name) {
    constexpr struct {
        std::string_view spellings;
        char component;
    } kComponents[] = {{"RHrhx", 'X'}, {"GLgly", 'Y'}, {"BSbsz", 'Z'}, {"Aaw", 'W'}};

    CGxString mapped = name;
    const unsigned length = name.nGetLength();
    // Shorter names cannot hold a base, a point and a letter, and the check also keeps the
    // unsigned index from wrapping. "tint.g" becomes "tint.Y"; "tint.X" matches no row and stays.
    if (length < 3 || name[length - 2] != '.') return mapped;
    for (const auto& row : kComponents) {
        if (row.spellings.find(name[length - 1]) == std::string_view::npos) continue;
        mapped.CutRight(1);
        mapped += row.component;
    }
    return mapped;
}

void Layer::SetDouble(const CGxString& name, double value, const CGxString& defaultText) {
    CGxMetaDataStorage::SetDouble(sMapComponentName(name), value, defaultText);
}

void Layer::SetString(const CGxString& name, const CGxString& text, const CGxString& defaultText) {
    if (bGxEqualNoCase(name, kGxLUT)) SetReadFile({});
    CGxMetaDataStorage::SetString(sMapComponentName(name), text, defaultText);
}

const CGxValue* Layer::poGetValue(const CGxString& name) const {
    return CGxMetaDataStorage::poGetValue(sMapComponentName(name));
}

CGxValue* Layer::poGetWritableValue(const CGxString& name, const CGxMetaDataStorage* defaults) {
    return CGxMetaDataStorage::poGetWritableValue(sMapComponentName(name), defaults);
}

bool Layer::bIsGrayOutOn() const {
    const CGxValue* const value = poGetValue(kGxGrayOut);
    return value && value->dGetDouble(0) > kGxGradingTolerance;
}

void Layer::ResetGrayOut() {
    // bIsGrayOutOn is true only when the value exists, so the pointer needs no test. A layer that
    // is not grayed out is left unwritten.
    if (bIsGrayOutOn()) poGetWritableValue(kGxGrayOut, nullptr)->SetInt(0);
}

Layer::CShaderData& Layer::GetWritableData() {
    // A reference taken before this call could still point to the block that other storages share.
    MakeDataUnique();
    return GetSharedData();
}

void Layer::SetShaderName(const CGxString& name) { GetWritableData().sShaderName = name; }
void Layer::SetCustomName(const CGxString& name) { GetWritableData().sCustomName = name; }
void Layer::SetVisible(bool visible) { GetWritableData().bVisible = visible; }
void Layer::SetLockedVisible(bool visible) { GetWritableData().bLockedVisible = visible; }
void Layer::SetOpacity(float opacity) { GetWritableData().fOpacity = opacity; }
void Layer::SetVectorMaskMode(uint32_t mode) { GetWritableData().nVectorMaskMode = mode; }

void Layer::SetMaskMode(uint32_t mode) {
    CShaderData& data = GetWritableData();
    data.nMaskMode = mode;
    data.bMaskEnabled = mode != 0;
}

void Layer::SetLinked(bool linked) {
    CShaderData& data = GetWritableData();
    data.bLinked = linked;
    if (linked) data.poShadingMask = nullptr;
}

// mOwner is a pointer to a pointer, and either can be null. An owner whose list does not contain
// this layer counts as none, so poFindHead can use the index without a check.
CGxGradingParamStorage* Layer::poGetOwner() const {
    CGxGradingParamStorage* const owner = mOwner ? *mOwner : nullptr;
    return owner && owner->GetLayers().nFind(this) >= 0 ? owner : nullptr;
}

// Null unless the layer is linked and has an owner. With layer 1 plain and layers 2 and 3 linked,
// the search from 3 passes 2 and stops at 1. A linked layer at index 0 is its own head.
Layer* Layer::poFindHead() const {
    const CGxGradingParamStorage* const owner = GetData().bLinked ? poGetOwner() : nullptr;
    if (!owner) return nullptr;
    uint32_t index = owner->GetLayers().nFind(this);
    while (index > 0 && owner->poGetLayer(index)->GetData().bLinked) --index;
    return owner->poGetLayer(index);
}

CGxShadingMask* Layer::poFindShadingMask() const {
    const Layer* const head = poFindHead();
    return (head ? head : this)->GetData().poShadingMask.poGet();
}

CGxShadingMask* Layer::poGetShadingMask() const try {
    const Layer* const head = poFindHead();
    // Unlike the setters, this writes into the shared block, so storages that share it get the
    // same new mask.
    CGxRef<CGxShadingMask>& mask = (head ? head : this)->GetSharedData().poShadingMask;
    if (!mask) mask = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask);
    return mask.poGet();
} catch (const std::bad_alloc&) {
    return nullptr;
}

void Layer::SetShadingMask(CGxShadingMask* mask) {
    // The reference comes first: ours may be the only other one.
    const auto held = CGxRef<CGxShadingMask>::Share(mask);
    GetWritableData().poShadingMask = GetData().bLinked ? nullptr : held;
    // This has to follow the line above: for a linked layer at index 0 the head is the layer
    // itself, and the mask just cleared is put back.
    if (Layer* const head = poFindHead()) head->GetWritableData().poShadingMask = held;
}

// Named values are compared in their stored order, so equal sets in another order differ. Two
// doubles match when they are near each other, other pairs only when their texts are equal.
bool Layer::bIsEqual(const CShaderData& a, const CShaderData& b) {
    constexpr float kOpacityTolerance = 1e-6f;
    const auto isSameValue = [](const CData::SEntry& x, const CData::SEntry& y) {
        const CGxValue &first = *x.poElement, &second = *y.poElement;
        if (!bGxEqualNoCase(first.sGetName(), second.sGetName())) return false;
        if (first.bIsDouble() && second.bIsDouble()) return bGxIsNear(first.dGetDouble(0), second.dGetDouble(0));
        return first.sGetString() == second.sGetString();
    };
    return bGxEqualNoCase(a.sShaderName, b.sShaderName) && a.bVisible == b.bVisible &&
           a.bLockedVisible == b.bLockedVisible && a.bActive == b.bActive &&
           std::abs(a.fOpacity - b.fOpacity) <= kOpacityTolerance && a.nMaskMode == b.nMaskMode &&
           a.nVectorMaskMode == b.nVectorMaskMode && a.bLinked == b.bLinked && a.poShadingMask == b.poShadingMask &&
           std::equal(a.begin(), a.end(), b.begin(), b.end(), isSameValue);
}

} // namespace Tinctora
