/*
 * Translates the colour labels of a file into numeric codes through three shared maps.
 * InitColorLabelMaps has to fill them first; until then, and after ClearColorLabelMaps, each
 * lookup gives kUnspecified, as for an unknown label. There is no lock, so filling and clearing
 * must not run beside lookups.
 */
#include "FileModel/ColorLabelCodes.h"

#include "ColorLabels.h"
#include "Quorbit/Quorbit.h"

#include <map>
#include <span>
#include <string_view>

namespace Zarquin {

namespace {

constexpr int32_t kUnspecified = 2;

using LabelMap = std::map<std::u16string_view, int32_t>;

struct ColorLabelMaps {
    LabelMap mPrimaries, mTransferCharacteristics, mCodingEquations;
};

ColorLabelMaps& GetMaps() {
    static ColorLabelMaps maps;
    return maps;
}

// The Sony setting is read only while filling, and emplace keeps an existing entry, so a changed
// setting needs a clear before the next fill. The keys are views: the label texts must outlive the
// maps.
void Fill(LabelMap& map, std::span<const MXFUtils::ColorLabel> labels) {
    const bool withSonyLog = QB::ColorSpaceUtils::IsSonyXAVCSlogColorManaged();
    for (const MXFUtils::ColorLabel& label : labels)
        if (withSonyLog || !label.mIsSonyLog) map.emplace(label.mLabel, label.mCode);
}

int32_t Find(const LabelMap& map, const std::u16string& label) {
    const auto entry = map.find(label);
    return entry == map.end() ? kUnspecified : entry->second;
}

} // namespace

void InitColorLabelMaps() {
    ColorLabelMaps& maps = GetMaps();
    Fill(maps.mPrimaries, MXFUtils::GetPrimariesLabels());
    Fill(maps.mTransferCharacteristics, MXFUtils::GetTransferCharacteristicLabels());
    Fill(maps.mCodingEquations, MXFUtils::GetCodingEquationsLabels());
}

void ClearColorLabelMaps() { GetMaps() = {}; }

int32_t GetColorPrimariesCode(const std::u16string& label) { return Find(GetMaps().mPrimaries, label); }

int32_t GetTransferCharacteristicCode(const std::u16string& label) {
    return Find(GetMaps().mTransferCharacteristics, label);
}

int32_t GetCodingEquationsCode(const std::u16string& label) { return Find(GetMaps().mCodingEquations, label); }

} // namespace Zarquin
