/*
 * Tells Sony from Panasonic AVC streams by the bytes of one access unit, and gathers picture size,
 * frame rate, bit depth and colour facts on the way. Scan walks the NAL units, leaving counts and
 * flags in an AccessUnit and the rest in the parser's state. SenseAvcBitstream then draws its
 * verdict from the slice count alone or, with byBitRate, from the recovery point and the HRD bit
 * rate. DescribeAvcBitstream runs the same check and words the result.
 */
#include "Codecs/AvcBitstreamSensing.h"

#include "Codecs/EssenceDescriptor.h"
#include "Codecs/H264BitstreamParser.h"
#include "Codecs/NalUnits.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <iterator>

namespace Zarquin {

using zelcore::config::Localizer;

namespace {

/// What the scan of one access unit gathers.
struct AccessUnit {
    uint32_t sliceCount = 0;
    int32_t sliceType = -1;
    bool beginsWithRecoveryPoint = false;
    uint32_t hrdBitRate = 0;
};

// Scanning stops this many bytes before the end of the data. The header and payload bytes looked
// at behind a late start code, and the range handed to the parser, then still lie inside the
// buffer.
constexpr int32_t kUnscannedTail = 36;

void Scan(const uint8_t* data, int32_t size, BitstreamUtils::H264Parser::Impl& parser, AccessUnit& unit) {
    constexpr uint8_t kRecoveryPoint = 6;
    const uint8_t* const end = data + size - kUnscannedTail;
    // The limit of end + 2 lets a three-byte start code that begins at end - 1 be found whole. The
    // step of 4 passes the start code and the NAL header byte.
    for (const uint8_t* p = data; (p = FindStartCode(p, end + 2)) < end; p += 4) {
        const uint8_t type = p[3] & 0x1F;
        const auto payloadSize = static_cast<uint32_t>(end - p);
        if (type >= 1 && type <= 5) ++unit.sliceCount;
        // Types 3 and 4 are data partitions B and C: they count as slices above but carry no full
        // slice header. The first header parsed settles sliceType.
        if ((type == 1 || type == 2 || type == 5) && unit.sliceType == -1) {
            parser.ParseSliceHeader(p + 4, payloadSize);
            unit.sliceType = parser.GetParseState()->GetSliceType();
        }
        if (type == kAvcSei && p[4] == kRecoveryPoint) unit.beginsWithRecoveryPoint = true;
        if (type == kAvcSps) {
            parser.ParseSequenceParameterSet(p + 4, payloadSize);
            unit.hrdBitRate = parser.GetParseState()->GetHrdBitRate();
        }
    }
}

/// Panasonic's formats by the bit rate of their buffer model; 0 for other cameras.
uint32_t PanasonicClass(uint32_t hrdBitRate) {
    constexpr struct {
        uint32_t bitRate, megabits;
    } kClasses[] = {{8999680, 6}, {17999872, 12}, {35999744, 25}, {37499904, 25}, {74999808, 50}};
    // The rate must match exactly: 35999744 and 37499904 both give 25, but 36000000 gives 0.
    const auto found = std::ranges::find(kClasses, hrdBitRate, [](const auto& row) { return row.bitRate; });
    return found == std::end(kClasses) ? 0 : found->megabits;
}

/// Formats of 50 and 60 whole pictures a second go by half their bit rate.
bool IsFullHDAtDoubleRate(const AvcBitstreamInfo& info) {
    const auto rateIs = [&](uint32_t numerator, uint32_t denominator) {
        return info.frameRateNumerator == numerator && info.frameRateDenominator == denominator;
    };
    return !info.interlaced && info.height == 1080 && (rateIs(60000, 1001) || rateIs(50, 1));
}

} // namespace

// Null or too short data returns kNotSensed and leaves info untouched. Otherwise info, if given,
// is filled even when neither maker is recognized.
uint64_t SenseAvcBitstream(const uint8_t* data, int32_t size, bool byBitRate, AvcBitstreamInfo* info) {
    if (!data || size < kUnscannedTail) return EssenceDescriptor::kNotSensed;

    BitstreamUtils::H264Parser::Impl parser;
    AccessUnit unit;
    Scan(data, size, parser, unit);

    AvcBitstreamInfo found;
    const BitstreamUtils::H264ParseState& state = *parser.GetParseState();
    found.interlaced = state.IsInterlaced();
    state.GetFrameSize(found.width, found.height);
    found.bitDepth = state.GetBitDepth();
    state.GetFrameRate(found.frameRateNumerator, found.frameRateDenominator);
    found.videoFullRange = state.vui.video_full_range_flag != 0;
    if (state.vui.colour_description_present_flag) found.matrix = state.vui.matrix_coefficients;

    if (!byBitRate) {
        if (unit.sliceCount == 8) found.type = EssenceDescriptor::kSony;
        if (unit.sliceCount == 10) found.type = EssenceDescriptor::kPanasonic;
    } else if (unit.beginsWithRecoveryPoint) {
        found.type = EssenceDescriptor::kSony;
        // The added 100000 lifts rates that fall just short of a whole megabit: 49950000 gives 50,
        // while 49800000 gives 49. The sum is made in 64 bits so that it cannot wrap.
        found.bitrateClass = static_cast<uint32_t>((uint64_t{unit.hrdBitRate} + 100000) / 1000000);
    } else if (const uint32_t panasonicClass = PanasonicClass(unit.hrdBitRate)) {
        found.type = EssenceDescriptor::kPanasonic;
        // For example, 1080p at 60000/1001 with a rate of 74999808 is looked up as 50 and reported
        // as class 25.
        found.bitrateClass = IsFullHDAtDoubleRate(found) ? panasonicClass / 2 : panasonicClass;
    }
    if (info) *info = found;
    return found.type;
}

std::u16string DescribeAvcBitstream(uint64_t& type, const uint8_t* data, int32_t size, bool byBitRate,
                                    AvcBitstreamInfo* info) {
    type = SenseAvcBitstream(data, size, byBitRate, info);
    std::u16string text;
    if (type == EssenceDescriptor::kSony)
        text =
            Localizer::Get().Lookup("$$$/Halvorn/Importers/Zarquin/SenseAvcBitstreamTypeSony=Bitstream Format: Sony^n");
    if (type == EssenceDescriptor::kPanasonic)
        text = Localizer::Get().Lookup(
            "$$$/Halvorn/Importers/Zarquin/SenseAvcBitstreamTypePanasonic=Bitstream Format: Panasonic^n");
    // The class reaches this text through info alone, so a caller passing null gets just the
    // maker's line.
    if (info && info->bitrateClass != 0) {
        const std::u16string line =
            Localizer::Get().Lookup("$$$/Halvorn/Importers/Zarquin/SenseAvcBitstreamBitrateClass=Class @0^n");
        text += zelcore::string::ReplaceInString(
            line, zelcore::string::Std8ToUTF16String(std::to_string(info->bitrateClass)));
    }
    return text;
}

} // namespace Zarquin
