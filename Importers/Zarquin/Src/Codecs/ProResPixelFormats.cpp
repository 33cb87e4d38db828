/*
 * Chooses the pixel formats that a ProRes stream is decoded to and tells which reduced sizes can
 * be decoded. ChoosePixelFormats lists the formats for a stream and stores its codec and fallback
 * formats in a ProResPixelFormatSet. SelectClipFrameDescriptor uses that set to replace a format
 * proposed in a host record, provided CanDecodeProResDecimated accepts the substitute at the
 * wanted size.
 */
#include "Codecs/ProResPixelFormats.h"

#include "Codecs/DebugDatabaseFlag.h"
#include "Codecs/FourCharacterCodes.h"
#include "FourCCToText.h"
#include "Quorbit/Quorbit.h"
#include "VLM/VLM.h"
#include "host/HostRecords.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <array>

namespace Zarquin {

namespace {

using namespace zelmediatypes;

uint32_t Attribute(PixelFormat format, uint32_t shift, uint32_t mask) {
    return static_cast<uint32_t>(format >> 32) >> shift & mask;
}

bool Is4444(uint32_t codec) { return codec == "ap4h"_codec || codec == "ap4x"_codec; }

} // namespace

bool IsProResCodec(uint32_t codec) {
    constexpr uint32_t kCodecs[] = {"apch"_codec, "apcn"_codec, "apco"_codec, "apcs"_codec, "ap4h"_codec, "ap4x"_codec};
    return std::ranges::find(kCodecs, codec) != std::end(kCodecs);
}

// Level n means width and height divided by 2 to the power n. Full size is accepted for any codec
// and format; reduced sizes need 8-bit output.
bool CanDecodeProResDecimated(uint32_t codec, PixelFormat format, int32_t width, int32_t height, int32_t level) {
    constexpr int32_t kHighestLevel = 3, kSmallestWidth = 160, kSmallestFullHeight = 120;
    using namespace PixelAttribute;
    if (level <= 0) return true;
    if (level > kHighestLevel) return false;
    const int32_t reducedWidth = width >> level, reducedHeight = height >> level;
    // The width is limited after the reduction, the height before it. 640 by 480 passes at level 2
    // as 160 by 120, but at level 3 its width of 80 is too small.
    if (reducedWidth < kSmallestWidth || height < kSmallestFullHeight || reducedWidth % 2 || reducedHeight % 2 ||
        Attribute(format, kDepthShift, kDepthMask) != kDepth8)
        return false;

    const uint32_t alpha = Attribute(format, kAlphaShift, kAlphaMask);
    // Alpha matters only for the 4444 codecs; with it a reduced size is refused unless the debug
    // flag allows it.
    if (!Is4444(codec) || alpha == kAlphaNone || alpha == kAlphaUnused) return true;
    if (!GetDebugDatabaseFlag(zelcore::debug::DebugDatabase::Instance(), "ProResDirectDecompressor.downsampleAll4444",
                              false)) {
        ZEL_TRACE("CodecCanDoDecimatedSize", 6,
                  "rejected in-process ProRes draft size due to Alpha type - non-opaque alpha types not supported.");
        return false;
    }
    ZEL_TRACE("CodecCanDoDecimatedSize", 6, "NOTE: Allowing downsampling of 4444 type " << FourCCToText(codec));
    return true;
}

namespace ProResPixelFormatHelper {

namespace {

/// The formats for one kind of stream, best first. 0 ends the list.
struct Choice {
    std::array<VmPixelFormat, 3> formats;
    // SelectClipFrameDescriptor may swap in this format or the next. kInvalidPixelFormat stands
    // for none, as in the ten-bit entry of all 4:4:4 choices.
    VmPixelFormat eightBitFormat;
    VmPixelFormat tenBitFormat;
};
constexpr Choice kRec601 = {{"v210"_format, "uyvy"_format, "UYvy"_format}, "UYvy"_format, "v210"_format};
constexpr Choice kRec709 = {{"v211"_format, "uyv7"_format, "UYv7"_format}, "UYv7"_format, "v211"_format};

Choice ChooseFor444(bool hasAlpha, bool isRec601) {
    constexpr int32_t kApplicationThatWantsRGB = 1;
    const auto choice = [](VmPixelFormat first, VmPixelFormat second, VmPixelFormat eightBitFormat) {
        return Choice{{first, second, 0}, eightBitFormat, kInvalidPixelFormat};
    };
    // Tested before the matrix, since the RGB formats do not depend on it.
    if (VLM::GetApplicationType() == kApplicationThatWantsRGB)
        return hasAlpha ? choice("Argb"_format, "argb"_format, "Argb"_format)
                        : choice("Xrgb"_format, "xrgb"_format, "Xrgb"_format);
    if (isRec601)
        return hasAlpha ? choice("vuya"_format, "VUya"_format, "VUya"_format)
                        : choice("vuyx"_format, "VUyx"_format, "VUyx"_format);
    return hasAlpha ? choice("VUYA"_format, "vUYa"_format, "vUYa"_format)
                    : choice("vux7"_format, "VUx7"_format, "VUx7"_format);
}

} // namespace

void ChoosePixelFormats(ProResPixelFormatSet& set, uint32_t codec, bool is422, bool hasAlpha, bool isRec601,
                        std::vector<VmPixelFormat>& formats) {
    const Choice choice = !is422 ? ChooseFor444(hasAlpha, isRec601) : isRec601 ? kRec601 : kRec709;
    set.mProResCodec = codec;
    set.mEightBitFormat = choice.eightBitFormat;
    set.mTenBitFormat = choice.tenBitFormat;
    formats.clear();
    for (const VmPixelFormat format : choice.formats)
        if (format != 0) formats.push_back(format);
    // Equal values are the mismatch: a 4444 codec with 4:2:2, or another codec with 4:4:4.
    if (Is4444(codec) == is422)
        ZEL_TRACE("ProResPixelFormat", 5, "ProRes color subsampling does not match the codec type.");
}

// Takes the proposal from `answerFormat` and overwrites it only if a different candidate can be
// decoded at the answer's size. Every path returns kNoError, so an unchanged record is no failure.
int32_t SelectClipFrameDescriptor(const ProResPixelFormatSet& set, host::ClipFrameDescriptorRecord& record,
                                  int32_t clipWidth, int32_t clipHeight) {
    constexpr int32_t kGoodQuality = 3, kDraftQuality = 1, kBeyondAllLevels = 5;
    const VmPixelFormat proposed = record.answerFormat;
    const PixelFormat format = QB::SDKToBEPixelFormat(proposed);
    using namespace PixelAttribute;
    const uint32_t depth = Attribute(format, kDepthShift, kDepthMask);
    const bool isDeep = Attribute(format, kClassShift, kClassMask) == 1 && depth >= kDepth10 && depth <= kDepth32;
    // Deep picture formats are kept, and so is any format below good quality unless the mode is 1.
    if (isDeep || (record.quality < kGoodQuality && record.mode != 1)) return host::kNoError;

    // Finds the first halving that is not wider than the answer: a clip of 1920 and an answer of
    // 480 give level 2. A count that stops at 5 is beyond the highest level, so
    // CanDecodeProResDecimated refuses it.
    int32_t level = 0;
    while (level < kBeyondAllLevels && (clipWidth >> level) > record.answerWidth) ++level;
    const auto canDecode = [&](VmPixelFormat candidate) {
        return CanDecodeProResDecimated(set.mProResCodec, QB::SDKToBEPixelFormat(candidate), clipWidth, clipHeight,
                                        level);
    };
    VmPixelFormat candidate = set.mEightBitFormat;
    // Quality this low gets here only with mode 1. The ten-bit format is then taken if it can be
    // decoded at this level or if there is no 8-bit one; in the second case only the test below
    // checks it.
    if (record.quality <= kDraftQuality && set.mTenBitFormat != kInvalidPixelFormat &&
        (canDecode(set.mTenBitFormat) || set.mEightBitFormat == kInvalidPixelFormat))
        candidate = set.mTenBitFormat;
    if (candidate == kInvalidPixelFormat || candidate == proposed || !canDecode(candidate)) return host::kNoError;

    record.answerFormat = candidate;
    ZEL_TRACE("ProResPixelFormatHelper", 6,
              "SelectClipFrameDescriptor(): queried for "
                  << int32_t{record.requestedWidth} << " x " << int32_t{record.requestedHeight} << "Quality "
                  << int32_t{record.quality} << ", Field " << int32_t{record.fieldType}
                  << ", PF: " << FourCCToText(record.requestedFormat) << "\nreturned: " << int32_t{record.answerWidth}
                  << " x " << int32_t{record.answerHeight} << ", PF: " << FourCCToText(candidate));
    return host::kNoError;
}

} // namespace ProResPixelFormatHelper

} // namespace Zarquin
