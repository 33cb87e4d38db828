// Groups, marks and the clipboard.

#include "grading/GxGradingParamStorage.h"

#include "grading/GxGradingRules.h"
#include "masks/GxShadingMask.h"

namespace Tinctora {

using Grading = CGxGradingParamStorage;

// Makes the numbers of group beginnings and ends equal. Surplus ends get beginnings at the front,
// surplus beginnings get ends at the back: a list of an end and one layer becomes beginning, end,
// layer.
void Grading::NormaliseGroups() {
    if (nGetLayerCount() == 0) return;
    int open = 0;
    for (const Layer* layer : GetLayers()) open += nGxGroupStep(*layer);
    for (; open < 0; ++open) InsertLayer(0, std::make_unique<Layer>(kGxGroupBegin));
    for (; open > 0; --open) nAppendLayer(std::make_unique<Layer>(kGxGroupEnd, "Untitled"));

    // The first layer has no earlier one whose mask it could use, so it cannot stay linked.
    if (poGetLayer(0)->GetData().bLinked) poGetWritableLayer(0)->SetLinked(false);
    // A layer that was linked while it was free may have been asked for a mask, and so have got one.
    for (uint32_t index = 1; index < nGetLayerCount(); ++index) {
        const Layer::CShaderData& data = poGetLayer(index)->GetData();
        // Linking the layer once more drops the mask of its own.
        if (data.bLinked && data.poShadingMask) poGetWritableLayer(index)->SetLinked(true);
    }
}

// Counts the marks themselves. GetMarkedLayers can return a different number, since it takes whole
// groups and passes over a beginning marked by itself.
uint32_t Grading::nCountMarkedLayers() const {
    uint32_t count = 0;
    for (uint32_t index = 0; index < nGetLayerCount(); ++index) count += bIsMarked(index);
    return count;
}

void Grading::UnmarkAllLayers() {
    for (Layer* layer : GetLayers()) layer->SetMarked(false);
}

// Spreads a mark found at index 1 or later over the whole run of linked layers and the unlinked
// layer that heads it.
void Grading::MarkLinkedRuns() {
    const auto isLinked = [&](uint32_t index) {
        return index < nGetLayerCount() && poGetLayer(index)->GetData().bLinked;
    };
    for (uint32_t index = 1; index < nGetLayerCount(); ++index) {
        if (!bIsMarked(index)) continue;
        // Steps back until the head is marked. With head 3, linked layers 4 to 6 and a mark on 5,
        // this marks 4 and 3, and the next loop marks 6.
        for (uint32_t before = index; before > 0 && isLinked(before);) poGetLayer(--before)->SetMarked(true);
        while (isLinked(index + 1)) poGetLayer(++index)->SetMarked(true);
    }
}

// Returns the indices in descending order, so a caller can remove them one by one without shifting
// those still to come.
std::vector<uint32_t> Grading::GetMarkedLayers() const {
    std::vector<uint32_t> taken;
    int depth = 0;
    for (uint32_t index = nGetLayerCount(); index-- > 0;) {
        const int step = nGxGroupStep(*poGetLayer(index));
        // A group's beginning goes only with its end.
        if (depth == 0 && (step > 0 || !bIsMarked(index))) continue;
        // Walking backwards, an end raises the depth and a beginning lowers it; while it is above
        // 0 everything is taken. For beginning, layer, end with just the end marked, the result is
        // 2, 1, 0.
        depth -= step;
        taken.push_back(index);
    }
    return taken;
}

void Grading::RemoveMarkedLayers(uint32_t* position) {
    for (const uint32_t index : GetMarkedLayers()) {
        // Keeps the caller's position on the same layer: position 5 with layers 6, 3 and 1 removed
        // becomes 3.
        if (position && index < *position) --*position;
        RemoveLayer(index);
    }
    NormaliseGroups();
}

CGxRef<Grading> Grading::poCopyMarkedLayers() const {
    auto copy = CGxRef<Grading>::Adopt(new Grading);
    copy->nAlgorithmVersion = nAlgorithmVersion;
    for (const uint32_t index : GetMarkedLayers()) {
        // Descending indices inserted at the front restore the original order. A selection set
        // here moves along, because InsertLayer raises it with each further insertion.
        copy->InsertLayer(0, std::make_unique<Layer>(*poGetLayer(index)));
        if (index == nGetSelectedLayer()) copy->SetSelectedLayer(0);
    }
    copy->NormaliseGroups();
    return copy;
}

bool Grading::InsertLayers(uint32_t index, const Grading& source, const CGxString& groupName, bool merge,
                           bool keepMarks) {
    // With this reference the list stays as it is, also when it is our own.
    const CGxRef<CData> pasted = source.mData;
    const uint32_t count = pasted->oLayers.nGetCount();
    // With merge, content that already begins and ends with group layers is not wrapped again; its
    // last layer takes the new name instead.
    const bool isGroup = merge && count > 1 && pasted->oLayers.poGetAt(0)->bIsShader(kGxGroupBegin) &&
                         pasted->oLayers.poGetAt(count - 1)->bIsShader(kGxGroupEnd);
    const bool wraps = !groupName.bIsEmpty() && !isGroup;
    index = std::min(index, nGetLayerCount());
    if (!keepMarks) UnmarkAllLayers();

    // Everything goes in at the same index from back to front: the end, the layers from last to
    // first, then the beginning. If an insertion fails, the layers placed so far remain and the
    // groups are not normalised.
    if (wraps && !InsertLayer(index, std::make_unique<Layer>(kGxGroupEnd, groupName))) return false;
    for (uint32_t i = count; i-- > 0;) {
        auto layer = std::make_unique<Layer>(*pasted->oLayers.poGetAt(i));
        layer->SetMarked(true);
        if (isGroup && i == count - 1 && !groupName.bIsEmpty()) layer->SetCustomName(groupName);
        if (!InsertLayer(index, std::move(layer))) return false;
        if (!keepMarks && i == pasted->nSelectedLayer) SetSelectedLayer(index);
    }
    if (wraps && !InsertLayer(index, std::make_unique<Layer>(kGxGroupBegin))) return false;
    NormaliseGroups();
    return true;
}

bool Grading::bStartsWithColorGroup() const {
    const Layer* const first = poGetLayer(0);
    return first && first->bIsShader(kGxGroupBegin) && first->poGetValue(kGxColorGroupValue);
}

// Returns the index just behind the group, or 0 when there is none. For beginning, layer,
// beginning, layer, end, end, layer the depth returns to 0 after index 5 and the result is 6. A
// group left open reaches to the end of the list.
uint32_t Grading::nGetColorGroupEnd() const {
    if (!bStartsWithColorGroup()) return 0;
    uint32_t end = 1;
    for (int depth = 1; depth > 0 && end < nGetLayerCount();) depth += nGxGroupStep(*poGetLayer(end++));
    return end;
}

void Grading::RemoveColorGroup() {
    for (uint32_t count = nGetColorGroupEnd(); count > 0; --count) RemoveLayer(0);
}

void Grading::ApplyCustomSwitch() {
    if (!bStartsWithColorGroup()) return;
    const CGxValue* const isOn = poGetLayer(0)->poGetValue(kGxCustomOn);
    // Affects the layers behind the colour group. A missing switch value counts as on.
    for (uint32_t index = nGetColorGroupEnd(); index < nGetLayerCount(); ++index)
        SetLayerActive(index, !isOn || isOn->bGetBool(true));
}

void Grading::StripInternalValues() {
    if (!bStartsWithColorGroup()) return;
    MakeDataUnique();
    // The switch is read while the layers still have all their values, so this comes before the
    // removal. The data was made unique above because both steps edit layers in place.
    ApplyCustomSwitch();
    for (Layer* layer : GetLayers()) layer->RemoveValues("__*");
}

CGxRef<Grading> Grading::poExtractColorGroup() const {
    const uint32_t end = nGetColorGroupEnd();
    if (end == 0) return nullptr;
    auto group = CGxRef<Grading>::Adopt(new Grading);
    group->nAlgorithmVersion = nAlgorithmVersion;
    for (uint32_t index = 0; index < end; ++index) group->nAppendLayer(std::make_unique<Layer>(*poGetLayer(index)));
    return group;
}

} // namespace Tinctora
