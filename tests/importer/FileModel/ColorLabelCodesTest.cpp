/*
 * Looks up the numeric codes of colour labels and the labels of codes. The look-up by label
 * depends on maps shared by the whole process: InitColorLabelMaps() fills them,
 * ClearColorLabelMaps() empties them, and without an entry the answer is 2, which H.273 calls
 * unspecified. Each test that fills the maps clears them again, so that the next one starts from
 * empty maps.
 */
#include "FileModel/ColorLabelCodes.h"

#include "ColorLabels.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

namespace ColorLabelCodesTest {
using namespace Zarquin;
using zelcore::debug::DebugDatabase;

// Each property has a map of its own, so the label of PQ, which is 16 as a transfer
// characteristic, gives 2 when asked for as primaries. Labels are compared as text in small
// letters; the BT.709 label with "0E" and "2B" is unknown.
TEST(ColorLabelCodes, LabelsGetTheCodesOfH273) {
    struct Case {
        const char* name;
        int32_t (*lookUp)(const std::u16string&);
        const char16_t* label;
        int32_t code;
    };
    const Case cases[] = {
        {"primaries of BT.601, 525 lines", GetColorPrimariesCode, u"06.0e.2b.34.04.01.01.06.04.01.01.01.03.01.00.00",
         6},
        {"primaries of BT.709", GetColorPrimariesCode, u"06.0e.2b.34.04.01.01.06.04.01.01.01.03.03.00.00", 1},
        {"primaries of BT.2020", GetColorPrimariesCode, u"06.0e.2b.34.04.01.01.0d.04.01.01.01.03.04.00.00", 9},
        {"PQ", GetTransferCharacteristicCode, u"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0a.00.00", 16},
        {"HLG", GetTransferCharacteristicCode, u"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0b.00.00", 18},
        {"matrix of BT.601", GetCodingEquationsCode, u"06.0e.2b.34.04.01.01.01.04.01.01.01.02.01.00.00", 6},
        {"matrix of BT.2020", GetCodingEquationsCode, u"06.0e.2b.34.04.01.01.0d.04.01.01.01.02.06.00.00", 9},
        {"a label of another property", GetColorPrimariesCode, u"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0a.00.00", 2},
        {"capital letters", GetColorPrimariesCode, u"06.0E.2B.34.04.01.01.06.04.01.01.01.03.03.00.00", 2},
    };
    InitColorLabelMaps();
    for (const Case& test : cases) EXPECT_EQ(test.lookUp(test.label), test.code) << test.name;
    ClearColorLabelMaps();
    for (const Case& test : cases) EXPECT_EQ(test.lookUp(test.label), 2) << test.name << ", maps cleared";
}

// The setting counts at the moment the maps are filled, not at the look-up: it is already removed
// when 1011 is found. Clearing in between is what lets the second filling start afresh.
TEST(ColorLabelCodes, SonyLogIsKnownOnlyUnderColourManagement) {
    constexpr const char* kSetting = "QB::ColorSpaceUtils::IsSonyXAVCSlogColorManaged";
    const std::u16string sGamut3 = u"06.0e.2b.34.04.01.01.06.0e.06.04.01.01.03.01.04";
    InitColorLabelMaps();
    EXPECT_EQ(GetColorPrimariesCode(sGamut3), 2);
    ClearColorLabelMaps();

    DebugDatabase::Instance().SetEntry(kSetting, "true");
    InitColorLabelMaps();
    DebugDatabase::Instance().RemoveEntry(kSetting);
    EXPECT_EQ(GetColorPrimariesCode(sGamut3), 1011);
    ClearColorLabelMaps();
}

// This direction works while the maps are empty. A code that is not known, such as 77, does not
// fail but gives a default label; for primaries it is that of BT.709.
TEST(ColorLabelCodes, CodesHaveLabels) {
    using MSDK::Pro::Types::UniversalLabel;
    EXPECT_EQ(MXFUtils::TransferCharacteristicLabelForCode(16),
              UniversalLabel("06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0a.00.00"));
    EXPECT_EQ(MXFUtils::PrimariesLabelForCode(77), UniversalLabel("06.0e.2b.34.04.01.01.06.04.01.01.01.03.03.00.00"));
    EXPECT_EQ(MXFUtils::CodingEquationsLabelForCode(77),
              UniversalLabel("06.0e.2b.34.04.01.01.01.04.01.01.01.02.02.00.00"));
}
} // namespace ColorLabelCodesTest
