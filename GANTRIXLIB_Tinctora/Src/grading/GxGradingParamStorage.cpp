/*
 * Manages the layers of one grading, their selection and visibility, and the masks they use. The
 * layers live in a reference counted CData that undo snapshots share; structural edits call
 * MakeDataUnique first, which replaces shared data with a private copy. Each layer in that copy is
 * given mSelf as its owner. A linked layer has no mask of its own and uses that of an earlier
 * layer, so work on masks visits just the layers that hold one. Restoring an undo state broadcasts
 * the change, while the other edits to the layer list leave that to their caller.
 */
#include "grading/GxGradingParamStorage.h"

#include "masks/GxShadingMask.h"
#include "masks/GxTypedNotify.h"

#include <algorithm>

namespace Tinctora {

using Grading = CGxGradingParamStorage;

namespace {

// What counts in the estimates of undo sizes.
constexpr uint32_t kUndoBytesPerGrading = 168, kUndoBytesPerList = 104, kUndoBytesPerLayer = 96;

CGxString sNameFor(uint32_t id) { return "*grading" + CGxString(id); }

template <class Predicate>
bool bAnyLayer(const Grading& grading, Predicate holds) {
    return std::any_of(grading.GetLayers().begin(), grading.GetLayers().end(), holds);
}

/// Each mask once: a linked layer's is that of an earlier one.
template <class Work>
void ForEachMask(const Grading& grading, Work work) {
    for (const Grading::Layer* layer : grading.GetLayers())
        if (layer->GetData().poShadingMask) work(*layer->GetData().poShadingMask);
}

// With notify on, the list is made unique before its masks, so the masks edited belong to this
// grading's own layers. Each mask is then made unique, edited and announced in that order. With
// notify off, the edit happens in place.
template <class Edit>
void EditMasks(Grading& grading, bool notify, Edit edit) {
    if (notify) grading.MakeDataUnique();
    ForEachMask(grading, [&](CGxShadingMask& mask) {
        if (notify) mask.MakeDataUnique();
        edit(mask);
        if (notify) mask.NotifyChanged();
    });
}

} // namespace

Grading::CData::CData() { AddClassId<CData>(); }

Grading::CData::CData(const CData& other) : CData() {
    oLayers.Reserve(other.oLayers.nGetCount());
    // The new layers are not given an owner here; AdoptCopyOf does that.
    for (const Layer* layer : other.oLayers) oLayers.Add(new Layer(*layer));
    nSelectedLayer = other.nSelectedLayer;
}

uint32_t Grading::CData::nGetUndoSize() const {
    uint32_t bytes = kUndoBytesPerList + oLayers.nGetCapacity() * sizeof(Layer*);
    for (const Layer* layer : oLayers) bytes += kUndoBytesPerLayer + 2 * layer->GetData().nGetUndoSize();
    return bytes / nGetRefCount();
}

Grading::CGxGradingParamStorage() : mData(CGxRef<CData>::Adopt(new CData)), mName(sNameFor(nGetObjectId())) {
    AddClassId<Grading>();
}

// The copy has its own id and a name built from it, as CopyFrom brings over neither.
Grading::CGxGradingParamStorage(const Grading& other) : CGxGradingParamStorage() { CopyFrom(other); }

// The broadcast comes first, while the grading can still be reached through mSelf. Clearing the
// cell afterwards lets layers kept alive by an undo snapshot see that their owner is gone.
Grading::~CGxGradingParamStorage() {
    GxGetGradingDistributor().BroadcastDestroyed(this);
    *mSelf = nullptr;
}

// Completes the copy before replacing mData. The argument may be the current data itself, and a
// failed copy leaves the grading as it was.
void Grading::AdoptCopyOf(const CData& data) {
    auto copy = CGxRef<CData>::Adopt(new CData(data));
    for (Layer* layer : copy->oLayers) layer->mOwner = mSelf;
    mData = std::move(copy);
}

void Grading::CopyFrom(const Grading& other) {
    AdoptCopyOf(*other.mData);
    SGxKeyframeSettings::operator=(other);
    nAlgorithmVersion = other.nAlgorithmVersion;
}

void Grading::AssignFrom(const Grading& other, bool layersOnly) {
    // Saved before CopyFrom overwrites them, so that with layersOnly the grading keeps its own
    // keyframe settings.
    const SGxKeyframeSettings own = *this;
    nAssignNewId();
    CopyFrom(other);
    if (layersOnly) SGxKeyframeSettings::operator=(own);
}

IGxXMLObject* Grading::Clone() const { return new Grading(*this); }

uint32_t Grading::nAssignNewId() {
    mName = sNameFor(CGxUniqueObject::nAssignNewId());
    return nGetObjectId();
}

void Grading::MakeDataUnique() {
    if (mData->nGetRefCount() > 1) AdoptCopyOf(*mData);
}

CGxUndoData* Grading::poGetUndoData() { return CGxRef(mData).poDetach(); }

void Grading::poSetUndoData(CGxUndoData* data) {
    CData* const snapshot = poGxCast<CData>(data);
    if (!snapshot) return;
    // A snapshot can be shared if its layers name this grading as owner; the first one stands for
    // all, since AdoptCopyOf sets them together. One taken from another grading is copied, so that
    // its layers get the right owner.
    if (snapshot->oLayers.bIsEmpty() || snapshot->oLayers.poGetAt(0)->mOwner == mSelf)
        mData = CGxRef<CData>::Share(snapshot);
    else
        AdoptCopyOf(*snapshot);
    GxGetGradingDistributor().BroadcastChanged(this);
}

uint32_t Grading::nGetUndoSize() const {
    return (mName.nGetCapacity() + kUndoBytesPerGrading + mData->nGetUndoSize()) / nGetRefCount();
}

// Making the data unique may replace every layer, so pointers fetched earlier can refer to the old
// list afterwards. An index out of range causes no copy.
Grading::Layer* Grading::poGetWritableLayer(uint32_t index) {
    if (index < nGetLayerCount()) MakeDataUnique();
    return poGetLayer(index);
}

bool Grading::bPlaceLayer(uint32_t index, std::unique_ptr<Layer> layer) try {
    MakeDataUnique();
    // The list gets the bare pointer first and ownership is released after it succeeds. If the
    // insertion throws, the layer is still freed.
    mData->oLayers.InsertAt(index, layer.get());
    layer.release()->mOwner = mSelf;
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

int Grading::nAppendLayer(std::unique_ptr<Layer> layer) {
    const uint32_t index = nGetLayerCount();
    return bPlaceLayer(index, std::move(layer)) ? int(index) : -1;
}

bool Grading::InsertLayer(uint32_t index, std::unique_ptr<Layer> layer) {
    if (!bPlaceLayer(index, std::move(layer))) return false;
    // Keeps the same layer selected: with layer 2 selected, inserting at 1 makes it 3.
    if (mData->nSelectedLayer >= index) ++mData->nSelectedLayer;
    return true;
}

void Grading::RemoveLayer(uint32_t index) {
    if (index >= nGetLayerCount()) return;
    MakeDataUnique();
    const std::unique_ptr<Layer> removed(mData->oLayers.poRemoveAt(index));
    uint32_t& selected = mData->nSelectedLayer;
    // Removing layer 1 while 2 is selected gives 1. Removing the selected last layer of four gives
    // 2, the new last one. In an empty list the selection rests at 0.
    if (index < selected || (selected >= nGetLayerCount() && selected > 0)) --selected;
}

void Grading::SetSelectedLayer(uint32_t index) {
    MakeDataUnique();
    // Clamps to the last layer, so 9 in a list of three becomes 2; an empty list gives 0.
    mData->nSelectedLayer = std::min(index, std::max(nGetLayerCount(), 1u) - 1);
}

void Grading::SetLayerVisible(uint32_t index, bool visible) {
    // Leaving on no change also protects the followers: hiding twice would overwrite their
    // remembered visibility with false.
    if (index >= nGetLayerCount() || poGetLayer(index)->GetData().bVisible == visible) return;
    poGetWritableLayer(index)->SetVisible(visible);
    if (poGetLayer(index)->GetData().bLinked) return;
    for (Layer* follower; (follower = poGetLayer(++index)) && follower->GetData().bLinked;) {
        // Hiding parks each follower's visibility in bLockedVisible and showing takes it back. A
        // follower that was hidden before its head therefore stays hidden when the head returns.
        Layer::CShaderData& data = follower->GetWritableData();
        if (visible)
            data.bVisible = std::exchange(data.bLockedVisible, false);
        else
            data.bLockedVisible = std::exchange(data.bVisible, false);
    }
}

void Grading::SetLayerActive(uint32_t index, bool active) {
    if (Layer* layer = poGetLayer(index)) layer->SetActive(active);
}

uint32_t Grading::ActivateAllLayers() {
    for (Layer* layer : GetLayers()) layer->SetActive(true);
    return nGetLayerCount();
}

// An empty grading passes, as it has no layer that fails the test.
bool Grading::bHasOnlyPointShaders() const {
    return !bAnyLayer(*this, [](const Layer* layer) { return !layer->bIsPointShader(); });
}

bool Grading::bHasToAlpha() const {
    return bAnyLayer(*this, [](const Layer* layer) {
        return layer->GetData().sShaderName.bEndsWith("ToAlpha", /*bCaseSensitive=*/false);
    });
}

bool Grading::bHasGrayOut() const {
    return bAnyLayer(*this, [](const Layer* layer) { return layer->bIsGrayOutOn(); });
}

void Grading::ResetGrayOutAll() {
    if (bHasGrayOut()) MakeDataUnique();
    for (Layer* layer : GetLayers()) layer->ResetGrayOut();
}

bool Grading::bHasVectorMask() const {
    return bAnyLayer(*this, [](const Layer* layer) { return layer->GetData().nVectorMaskMode != 0; });
}

bool Grading::bHasAnimatedMask() const {
    bool isAnimated = false;
    ForEachMask(*this, [&](const CGxShadingMask& mask) { isAnimated |= mask.bIsAnimated(); });
    return isAnimated;
}

bool Grading::bUsesMask(const CGxShadingMask* mask) const {
    // The test for null matters, since a layer without a mask could otherwise match it.
    return mask && bAnyLayer(*this, [&](const Layer* layer) { return layer->poFindShadingMask() == mask; });
}

void Grading::LinkLayersToMask(CGxShadingMask* mask) {
    const auto held = CGxRef<CGxShadingMask>::Share(mask); // it may be a later layer's, which linking drops
    // Every layer but the first is linked before the first gets the mask, so the whole list ends
    // up using this one.
    for (uint32_t index = 0; index < nGetLayerCount(); ++index) poGetWritableLayer(index)->SetLinked(index > 0);
    if (Layer* head = poGetLayer(0)) head->SetShadingMask(mask);
}

void Grading::SetMaskTime(double time) {
    ForEachMask(*this, [&](CGxShadingMask& mask) {
        uint32_t kind = GxKeyKind::kInterpolated;
        // A mask that is not animated is set to its first key, whatever time is asked for.
        mask.SetTime(mask.bIsAnimated() ? time : mask.fGetFirstKeyTime(kind));
    });
}

void Grading::ShiftMaskKeyTimes(double offset, bool notify) {
    EditMasks(*this, notify, [&](CGxShadingMask& mask) { mask.ShiftKeyTimes(offset, /*skipStatic=*/true); });
}

void Grading::RemapMaskKeyTimes(const IGxTimeMapping& mapping, bool forward, bool notify) {
    EditMasks(*this, notify, [&](CGxShadingMask& mask) { mask.RemapKeyTimes(mapping, forward, /*skipStatic=*/true); });
}

} // namespace Tinctora
