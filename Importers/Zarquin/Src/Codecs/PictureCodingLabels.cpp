/*
 * Compares the labels that name a picture coding or container, whole or by their leading bytes,
 * and reads a flavour or class from the byte after a known start. LabelStartsWith skips the
 * register version byte, so a caller that depends on it has to test it.
 */
#include "Codecs/PictureCodingLabels.h"

#include "mxf/Exceptions.h"

#include <algorithm>
#include <iterator>

namespace Zarquin {

using MSDK::Pro::Types::UniversalLabel;

bool LabelTextEquals(std::u16string_view a, std::u16string_view b) {
    const auto parse = [](std::u16string_view text) { return UniversalLabel(MSDK::Pro::Utils::wstringToString(text)); };
    try {
        return sameLabel(parse(a), parse(b));
    } catch (const MSDK::Pro::Exceptions::InvalidFormat&) {
        // Text that cannot be parsed equals nothing, not even the same text.
        return false;
    }
}

bool LabelStartsWith(const UniversalLabel& label, std::string_view dottedStart) {
    const UniversalLabel start(dottedStart);
    if (label.size() < start.size()) return false;
    for (uint32_t i = 0; i < start.size(); ++i)
        if (i != MSDK::Pro::Types::kRegisterVersion && label[i] != start[i]) return false;
    return true;
}

bool MatchDvContainerLabel(const UniversalLabel& label, uint8_t& flavour) {
    if (!LabelStartsWith(label, "06.0e.2b.34.04.01.01.01.0d.01.03.01.02.02")) return false;
    flavour = label[14];
    return true;
}

bool MatchAvcIntraClassLabel(const UniversalLabel& label, int32_t& parameterSetIndex) {
    constexpr struct {
        uint8_t format;
        int32_t index;
    } kParameterSets[] = {{0x01, 31}, {0x02, 29}, {0x03, 27}, {0x04, 28}, {0x08, 26}, {0x09, 25}};
    // LabelStartsWith would let any version through, so the two accepted ones are tested here.
    const uint8_t version = label[MSDK::Pro::Types::kRegisterVersion];
    if (label.size() < UniversalLabel::kSize || (version != 0x0a && version != 0x0d) ||
        !LabelStartsWith(label, "06.0e.2b.34.04.01.01.0a.04.01.02.02.01.32.32"))
        return false;
    const auto found = std::ranges::find(kParameterSets, label[15], [](const auto& row) { return row.format; });
    // An unlisted byte still matches but leaves `parameterSetIndex` as the caller set it; 0x01
    // gives 31.
    if (found != std::end(kParameterSets)) parameterSetIndex = found->index;
    return true;
}

} // namespace Zarquin
