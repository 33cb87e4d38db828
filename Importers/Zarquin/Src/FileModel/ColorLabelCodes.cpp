#include "FileModel/ColorLabelCodes.h"

#include "Quorbit/Quorbit.h"

#include <map>
#include <span>
#include <string_view>

namespace Zarquin {

namespace {

struct LabelCode {
    std::u16string_view mLabel;
    int32_t mCode;
    bool mIsSonyLog = false; ///< known only while the host manages the colours of Sony's log curves
};

constexpr LabelCode kPrimaries[] = {
    {u"06.0e.2b.34.04.01.01.06.04.01.01.01.03.01.00.00", 6},
    {u"06.0e.2b.34.04.01.01.06.04.01.01.01.03.02.00.00", 5},
    {u"06.0e.2b.34.04.01.01.06.04.01.01.01.03.03.00.00", 1},
    {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.03.04.00.00", 9},
    {u"06.0e.2b.34.04.01.01.0d.0e.15.00.02.03.00.00.00", 9},
    {u"06.0e.2b.34.04.01.01.06.0e.06.04.01.01.03.01.03", 1010, true},
    {u"06.0e.2b.34.04.01.01.06.0e.06.04.01.01.03.01.04", 1011, true},
    {u"06.0e.2b.34.04.01.01.06.0e.06.04.01.01.03.01.05", 1012, true},
    {u"06.0e.2b.34.04.01.01.0d.0e.15.00.02.02.00.00.00", 1030},
    {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.03.0d.00.00", 1020},
};

constexpr LabelCode kTransferCharacteristics[] = {
    {u"06.0e.2b.34.04.01.01.01.04.01.01.01.01.01.00.00", 5},
    {u"06.0e.2b.34.04.01.01.01.04.01.01.01.01.02.00.00", 1},
    {u"06.0e.2b.34.04.01.01.01.04.01.01.01.01.03.00.00", 7},
    {u"06.0e.2b.34.04.01.01.01.04.01.01.01.01.05.00.00", 12},
    {u"06.0e.2b.34.04.01.01.01.04.01.01.01.01.06.00.00", 8},
    {u"06.0e.2b.34.04.01.01.01.04.01.01.01.01.07.00.00", 17},
    {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.08.00.00", 11},
    {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0a.00.00", 16},
    {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0b.00.00", 18},
    {u"06.0e.2b.34.04.01.01.0e.04.01.01.01.01.09.00.00", 14},
    {u"06.0e.2b.34.04.01.01.06.0e.06.04.01.01.01.05.08", 1000, true},
    {u"06.0e.2b.34.04.01.01.06.0e.06.04.01.01.01.06.04", 1001, true},
    {u"06.0e.2b.34.04.01.01.06.0e.06.04.01.01.01.06.05", 1001, true},
    {u"06.0e.2b.34.04.01.01.0d.0e.15.00.01.02.00.00.00", 1020},
    {u"06.0e.2b.34.04.01.01.0d.0e.15.00.01.07.00.00.00", 1021},
    {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0f.00.00", 1010},
    {u"06.0e.2b.34.04.01.01.0d.0e.15.00.01.01.00.00.00", 1022},
};

constexpr LabelCode kCodingEquations[] = {
    {u"06.0e.2b.34.04.01.01.01.04.01.01.01.02.01.00.00", 6}, {u"06.0e.2b.34.04.01.01.01.04.01.01.01.02.02.00.00", 1},
    {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.02.02.00.00", 1}, {u"06.0e.2b.34.04.01.01.01.04.01.01.01.02.03.00.00", 7},
    {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.02.06.00.00", 9}, {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.02.05.00.00", 0},
};

constexpr int32_t kUnspecified = 2;

using LabelMap = std::map<std::u16string_view, int32_t>;

struct ColorLabelMaps {
    LabelMap mPrimaries, mTransferCharacteristics, mCodingEquations;
};

ColorLabelMaps& GetMaps() {
    static ColorLabelMaps maps;
    return maps;
}

void Fill(LabelMap& map, std::span<const LabelCode> codes) {
    const bool withSonyLog = QB::ColorSpaceUtils::IsSonyXAVCSlogColorManaged();
    for (const LabelCode& code : codes)
        if (withSonyLog || !code.mIsSonyLog) map.emplace(code.mLabel, code.mCode);
}

int32_t Find(const LabelMap& map, const std::u16string& label) {
    const auto entry = map.find(label);
    return entry == map.end() ? kUnspecified : entry->second;
}

} // namespace

void InitColorLabelMaps() {
    ColorLabelMaps& maps = GetMaps();
    Fill(maps.mPrimaries, kPrimaries);
    Fill(maps.mTransferCharacteristics, kTransferCharacteristics);
    Fill(maps.mCodingEquations, kCodingEquations);
}

void ClearColorLabelMaps() { GetMaps() = {}; }

int32_t GetColorPrimariesCode(const std::u16string& label) { return Find(GetMaps().mPrimaries, label); }

int32_t GetTransferCharacteristicCode(const std::u16string& label) {
    return Find(GetMaps().mTransferCharacteristics, label);
}

int32_t GetCodingEquationsCode(const std::u16string& label) { return Find(GetMaps().mCodingEquations, label); }

} // namespace Zarquin
