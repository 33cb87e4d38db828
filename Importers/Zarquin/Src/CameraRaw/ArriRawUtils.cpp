/*
 * Prepares ArriRaw frame headers for translation into SDK metadata, and reorders pixels into the
 * channel layouts their callers need. The translating functions may rewrite the signature and data
 * type in the caller's header before the SDK sees it; for HDE frames the real coding is then taken
 * from the separate HDE header. The pixel functions share one loop, which also turns the picture
 * upside down, and differ only in how a single pixel is converted.
 */
#include "CameraRaw/ArriRawUtils.h"

#include "CameraRaw/ArriRawHdeCodings.h"
#include "zelcore/Trace.h"

#include <array>
#include <cmath>
#include <cstring>

namespace ArriRawUtils {

using namespace ArriImageSdk::Metadata;
using ArriImageSdk::Types::Rational;
using ArriRawMeta::ArriFileHeaderV3;

namespace {

// The signature is four characters without a closing zero, so the length has to be given.
bool IsSigned(const char (&signature)[4], std::string_view letters) {
    return std::string_view(signature, sizeof(signature)) == letters;
}

// The header's former data type is lost here, which is why the coding of an HDE frame has to come
// from its own header.
void MakePlain(ArriFileHeaderV3& header) {
    std::memcpy(header.signature, "ARRI", sizeof(header.signature));
    header.dataType = ArriFileHeaderV3::k12Bit;
}

/// Every squeeze is exact in hundredths, but for 1.33, which stands for 4/3.
Rational GetSqueeze(float squeeze) {
    constexpr float kStrongest = 100;
    // Written as a negated range so that NaN fails too, like zero, negative values and values
    // above 100.
    if (!(squeeze > 0 && squeeze <= kStrongest)) return {};
    // A squeeze of 2.0 gives 200/100, and 1.33 gives 133 and so 4/3. Rounding is needed because a
    // float holds 1.33 only approximately.
    const long hundredths = std::lround(squeeze * 100.0f);
    return hundredths == 133 ? Rational(4, 3) : Rational(hundredths, 100);
}

// Reads rows without gaps from the top and writes them from lastRow towards lower addresses, also
// without gaps. With 16-byte output pixels and a width of 1920, the second row starts 30720 bytes
// before lastRow.
template <class From, class Convert>
void ConvertUpsideDown(const void* source, uint32_t width, int32_t height, void* lastRow, Convert convert) {
    using To = std::invoke_result_t<Convert, From>;
    const auto* from = static_cast<const uint8_t*>(source);
    for (int32_t y = 0; y < height; ++y) {
        uint8_t* to = static_cast<uint8_t*>(lastRow) - sizeof(To) * width * y;
        for (uint32_t x = 0; x < width; ++x, from += sizeof(From), to += sizeof(To)) {
            From pixel;
            // Copying bytes here and below lets both buffers be unaligned for the pixel type.
            std::memcpy(&pixel, from, sizeof(pixel));
            const To converted = convert(pixel);
            std::memcpy(to, &converted, sizeof(converted));
        }
    }
}

} // namespace

// The height must not be 0, which TranslatePictureTrack checks first. A squeeze of 2.0 on 2880 x
// 2160 gives 200/100 * 2880/2160 = 8/3.
Rational ComputeAspectRatioFromHeader(const ArriFileHeaderV3& header) {
    return GetSqueeze(header.squeeze) * Rational(header.activeWidth, 1) / Rational(header.activeHeight, 1);
}

MetaElementPtr TranslateFrameCaptureSet(ArriFileHeaderV3& header) {
    if (IsSigned(header.signature, "CDXA")) MakePlain(header);
    MetaElementPtr element;
    Structural::translateArriRawFrameCaptureSet(header, element);
    return element;
}

// Returns null on a wrong HDE signature, a height of 0, a failed translation or an unknown HDE
// data type. For frames that are not HDE, hdeHeader is ignored.
MetaElementPtr TranslatePictureTrack(ArriFileHeaderV3& header, const HdeFrameHeader& hdeHeader, bool isHde) {
    if (isHde && !IsSigned(hdeHeader.signature, "HXAR")) {
        ZEL_TRACE("ArriRawUtils", 7, "Invalid HDE header");
        return nullptr;
    }
    if (isHde) MakePlain(header);
    MetaElementPtr element;
    if (header.activeHeight == 0 || !Structural::translateArriRawPictureTrack(header, element)) {
        ZEL_TRACE("ArriRawUtils", 7, "Failed to translate ArriRaw picture track");
        return nullptr;
    }
    // The header was made to say 12 bit above, so the element gets its HDE coding only in this
    // step.
    if (isHde && !SetHdeCodingFromHeader(*element, hdeHeader)) return nullptr;
    element->set(Structural::Properties::aspectRatio(), ComputeAspectRatioFromHeader(header));
    return element;
}

bool SetHdeCodingFromHeader(MetaElement& element, const HdeFrameHeader& hdeHeader) {
    using namespace ArriRaw::PictureEssenceCoding;
    constexpr std::pair<uint32_t, std::string_view> kCodings[] = {
        {ArriFileHeaderV3::k12Bit, arriraw_hde_12bit()},
        {ArriFileHeaderV3::k12BitReverse, arriraw_hde_12bit_reverse()},
        {ArriFileHeaderV3::k13Bit, arriraw_hde_13bit()}};
    for (const auto& [dataType, coding] : kCodings) {
        if (dataType != hdeHeader.dataType) continue;
        element.set(Structural::Properties::pictureEssenceCoding(), coding);
        return true;
    }
    ZEL_TRACE("ArriRawUtils", 7, "Unknown HDE data type: " << unsigned{hdeHeader.dataType});
    return false;
}

// Each gray value fills three channels and the fourth is 0, so 4 bytes become 16.
void ExpandGrayToRgb0(const void* source, uint32_t width, int32_t height, void* lastRow) {
    ConvertUpsideDown<uint32_t>(source, width, height, lastRow, [](uint32_t v) { return std::array{v, v, v, 0u}; });
}

void SwapRgba64ToBgra64(const void* source, uint32_t width, int32_t height, void* lastRow) {
    using Pixel = std::array<uint16_t, 4>;
    ConvertUpsideDown<Pixel>(source, width, height, lastRow, [](Pixel c) { return Pixel{c[2], c[1], c[0], c[3]}; });
}

void ExpandRgbToBgr0(const void* source, uint32_t width, int32_t height, void* lastRow) {
    using Pixel = std::array<uint32_t, 3>;
    ConvertUpsideDown<Pixel>(source, width, height, lastRow, [](Pixel c) { return std::array{c[2], c[1], c[0], 0u}; });
}

} // namespace ArriRawUtils
