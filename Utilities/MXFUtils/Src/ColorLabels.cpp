/*
 * Translates numeric colour codes into SMPTE universal labels, for primaries, transfer
 * characteristics and coding equations. One constant table for each of the three pairs the text of
 * a label with its code. The Get functions hand out a view of a whole table, while the ForCode
 * functions go from a code to a label through FindLabel. The tables have static storage, so the
 * views stay valid and nothing here needs a lock.
 */
#include "ColorLabels.h"

#include <algorithm>

namespace MXFUtils {

using MSDK::Pro::Types::UniversalLabel;

namespace {

constexpr ColorLabel kPrimaries[] = {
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

// Code 1001 has two rows, and the label ending in 06.04 is the one given for it.
constexpr ColorLabel kTransferCharacteristics[] = {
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

constexpr ColorLabel kCodingEquations[] = {
    {u"06.0e.2b.34.04.01.01.01.04.01.01.01.02.01.00.00", 6}, {u"06.0e.2b.34.04.01.01.01.04.01.01.01.02.02.00.00", 1},
    {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.02.02.00.00", 1}, {u"06.0e.2b.34.04.01.01.01.04.01.01.01.02.03.00.00", 7},
    {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.02.06.00.00", 9}, {u"06.0e.2b.34.04.01.01.0d.04.01.01.01.02.05.00.00", 0},
};

constexpr int32_t kBT709 = 1;

UniversalLabel FindLabel(std::span<const ColorLabel> labels, int32_t code) {
    auto found = std::ranges::find(labels, code, &ColorLabel::mCode);
    // An unknown code falls back to BT.709: 1234 gives the same label as 1. Each table must
    // therefore keep a row with code 1, since `found` is dereferenced without another check.
    if (found == labels.end()) found = std::ranges::find(labels, kBT709, &ColorLabel::mCode);
    // Narrowing each character loses nothing, as the labels hold only hexadecimal digits and dots.
    return UniversalLabel(std::string(found->mLabel.begin(), found->mLabel.end()));
}

} // namespace

std::span<const ColorLabel> GetPrimariesLabels() { return kPrimaries; }
std::span<const ColorLabel> GetTransferCharacteristicLabels() { return kTransferCharacteristics; }
std::span<const ColorLabel> GetCodingEquationsLabels() { return kCodingEquations; }

UniversalLabel PrimariesLabelForCode(int32_t code) { return FindLabel(kPrimaries, code); }
UniversalLabel TransferCharacteristicLabelForCode(int32_t code) { return FindLabel(kTransferCharacteristics, code); }
UniversalLabel CodingEquationsLabelForCode(int32_t code) { return FindLabel(kCodingEquations, code); }

} // namespace MXFUtils
