/*
 * Answers questions about colour, code range, pixel format, descriptive text and hardware decoder
 * for an opened essence file. The colour codes are worked out once by ReadColorDescription and
 * kept in mColorCodes, which GetColorDescription and GetCodeAttributes then read, so it has to run
 * before them for the file's own codes to count. Range decisions build on each other:
 * IsMetadataFullRange judges the descriptor, IsFullRange adds the AVC stream's flag, and the pixel
 * format functions use the result. The bitstream members used here must already have been filled
 * by the analysis of the first frame.
 */
#include "Codecs/EssenceDescriptor.h"

#include "Codecs/CameraColorWords.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/SonyAcquisitionMetadata.h"
#include "FileModel/ColorLabelCodes.h"
#include "FileModel/OperationalPatterns.h"
#include "Hollin/Hollin.h"
#include "Pakrill/HardwareDecode.h"
#include "Quorbit/Quorbit.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Strings.h"

#include <bit>

namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;
using MSDK::Pro::Types::UniversalLabel;
using zelcore::config::Localizer;

// ---- Colours

void EssenceDescriptor::ReadColorDescription() {
    // The codes are kept after the first call, so later changes to the descriptor have no effect
    // on them.
    if (mColorCodes) return;
    ColorCodes codes;
    // Zero means that the camera metadata settled all the codes. Otherwise each label that the
    // picture descriptor carries replaces its code, while a missing label leaves whatever the
    // camera lookup put there.
    if (GetCameraColorCodes(codes.primaries, codes.transfer, codes.matrix) != 0) {
        const auto& picture = *mFileContext->mPictureDescriptor;
        const auto look = [](const UniversalLabel* label, int32_t (*lookUp)(const std::u16string&), uint32_t& code) {
            if (label) code = static_cast<uint32_t>(lookUp(label->toString()));
        };
        look(picture.colorPrimaries(), GetColorPrimariesCode, codes.primaries);
        look(picture.transferCharacteristic(), GetTransferCharacteristicCode, codes.transfer);
        look(picture.codingEquations(), GetCodingEquationsCode, codes.matrix);
    }
    mColorCodes = codes;
}

// Before ReadColorDescription has run, this gives the values of a default ColorCodes and doesn't
// trigger the reading itself.
void EssenceDescriptor::GetColorDescription(uint32_t& primaries, uint32_t& transfer, uint32_t& matrix) const {
    const ColorCodes codes = mColorCodes.value_or(ColorCodes());
    primaries = codes.primaries;
    transfer = codes.transfer;
    matrix = codes.matrix;
}

// Returns 0 on success, unlike the bool functions around it. The three codes are in-out values for
// the second lookup, which still sees those that the first one found.
uint32_t EssenceDescriptor::GetCameraColorCodes(uint32_t& primaries, uint32_t& transfer, uint32_t& matrix) {
    GetSonyColorSpace(primaries, transfer, matrix);
    // One unspecified code is enough to go on to the lookup by gamma word.
    if (primaries != kColorUnspecified && transfer != kColorUnspecified && matrix != kColorUnspecified) return 0;

    std::string_view gammaWord;
    // Any other answer leaves the word empty, and the lookup then runs without a gamma hint.
    switch (CheckForSLOGColorSpace()) {
    case kSLog2:
        gammaWord = "s-log2";
        break;
    case kSLog3:
        gammaWord = "s-log3";
        break;
    case kSLog3Cine:
        gammaWord = "s-log3-cine";
        break;
    }
    bool resolved = false;
    return LookupCameraColorCodes({}, gammaWord, {}, primaries, transfer, matrix, resolved);
}

// Judges the range by the descriptor alone. With neither a CDCI nor an RGBA descriptor the range
// counts as 0, and the answer is false.
bool EssenceDescriptor::IsMetadataFullRange() const {
    const auto* cdci = GetPictureDescriptorAs<Structural::CDCIEssenceDescriptor>();
    // Held in 64 bits so that adding 1 to the largest 32-bit value below can't wrap to 0. A range
    // of 255 gives 256, a power of two, and is full; 225 gives 226 and is not. A range of 256
    // passes only when IsRangeInMetadata agrees. The test against 0 is needed because 0 + 1 is a
    // power of two as well.
    const uint64_t colorRange = cdci ? ValueOr(cdci->colorRange(), uint32_t{0}) : 0;
    const auto* rgba = GetPictureDescriptorAs<Structural::RGBAEssenceDescriptor>();
    // Some writers count the codes, others name the last one. Only where the stream has no range of its own can the
    // first be trusted.
    if (!rgba)
        return colorRange != 0 &&
               (std::has_single_bit(colorRange + 1) || (IsRangeInMetadata() && std::has_single_bit(colorRange)));

    if (!QB::ColorSpaceUtils::IsDNxColorManaged()) return true;
    if (ValueOr(rgba->componentMinRef(), uint32_t{0}) != 0) return false;
    // Full RGB must span every code: at 10 bits the components run from 0 to 1023. The limit of 32
    // keeps the shift defined, and the 64-bit one lets a depth of 32 be computed.
    const uint32_t depth = mVideoInfo.bitsPerComponent;
    return depth <= 32 && ValueOr(rgba->componentMaxRef(), uint32_t{0}) == (uint64_t{1} << depth) - 1;
}

// For AVC both sides must agree: even a forced full range is refused when the stream's own flag
// says otherwise. Other codecs follow the metadata or the force flag alone.
bool EssenceDescriptor::IsFullRange(bool force) const {
    const bool full = IsMetadataFullRange() || force;
    const bool isAvc = mCodec == "avc "_codec || mCodec == "avci"_codec;
    return isAvc ? full && mBitstreamFullRange : full;
}

uint32_t EssenceDescriptor::GetCodeAttributes() const {
    using namespace zelmediatypes::PixelAttribute;
    static constexpr std::pair<uint32_t, uint32_t> kMatrices[] = {
        {1, 0}, {5, kRec601}, {6, kRec601}, {9, kRec2020}, {10, kRec2020}};
    constexpr int32_t kTallestStandardDefinition = 576;
    // The attributes sit in the upper 32 bits of the pixel format, hence the shift here and the
    // opposite one in GetPictureFormat.
    const auto own = static_cast<uint32_t>(QB::SDKToBEPixelFormat(mPixelFormat) >> 32);
    // An integer YCbCr format tells its range by its own attribute unless IsRangeInMetadata says
    // to ask the descriptor instead.
    const bool isNamed = own & kYCbCr && !(own & kFloat) && !IsRangeInMetadata();
    const bool isFull = isNamed ? !(own & kVideoRange)
                                : GetPictureDescriptorAs<Structural::CDCIEssenceDescriptor>() && IsFullRange(false);

    // The stream knows best, then the metadata, and last the height tells.
    uint32_t matrix = mVideoInfo.height <= kTallestStandardDefinition ? kRec601 : 0;
    // The last match wins, so the stream's code stands second. A code that isn't in the table
    // changes nothing: at height 480 with metadata code 9 and an unlisted stream code, kRec601
    // gives way to kRec2020, which then stays.
    for (const uint32_t code : {mColorCodes.value_or(ColorCodes()).matrix, mBitstreamMatrix})
        for (const auto& [known, attribute] : kMatrices)
            if (code == known) matrix = attribute;
    return matrix | (isFull ? 0 : kVideoRange);
}

zelmediatypes::PixelFormat EssenceDescriptor::GetPictureFormat() const {
    return zelmediatypes::WithCodeAttributes(QB::SDKToBEPixelFormat(mPixelFormat), GetCodeAttributes());
}

// A picture of another height than the stored one loses the interlaced chroma attribute; the rest
// of the format is unchanged.
zelmediatypes::PixelFormat EssenceDescriptor::GetPictureFormat(int32_t height) const {
    constexpr uint64_t kFields = uint64_t{zelmediatypes::PixelAttribute::kInterlacedChroma} << 32;
    return height == mVideoInfo.height ? GetPictureFormat() : GetPictureFormat() & ~kFields;
}

bool EssenceDescriptor::IsHLG() const { return mSupport && mSupport->IsHLG(); }

bool EssenceDescriptor::GetSourceColorSpace(std::span<const uint8_t>, host::ColorSpaceRecord&) const { return false; }

bool EssenceDescriptor::GetWorkingColorSpace(std::span<const uint8_t>, host::ColorSpaceRecord&) const { return false; }

// Stores its choice in mPixelFormat as well as returning it, so GetCodeAttributes and
// GetPictureFormat answer differently afterwards.
VmPixelFormat EssenceDescriptor::SelectBiPlanarPixelFormat(bool forceFullRange) {
    // The stream holds where the metadata name no range, or all codes. Sony's cameras claim full range wrongly.
    const auto* cdci = GetPictureDescriptorAs<Structural::CDCIEssenceDescriptor>();
    // A range that is itself a power of two, such as 256 or 1024, could be a count of codes or a
    // slip, so it is left open for the stream to decide, as is a missing one.
    const bool isRangeOpen = cdci && (!cdci->colorRange() || std::has_single_bit(cdci->colorRange()->value()));
    const bool full = IsFullRange(forceFullRange) || (mBitstreamFullRange && isRangeOpen && !IsSonyFile(*mFileContext));
    const bool progressive = HasProgressiveLayout();
    // Anything but 4:2:0 gets a 10-bit format, whatever its depth or field layout. For 4:2:0 a
    // depth of 8 selects the first group below, and every other depth the second.
    if (GetChromaSubsamplingKind(*mFileContext) != kChroma420) {
        mPixelFormat = full ? "y21f"_format : "y210"_format;
    } else if (GetComponentDepth(*mFileContext) == 8) {
        mPixelFormat = progressive ? (full ? "nv10"_format : "nv12"_format) : (full ? "nvi0"_format : "nvi2"_format);
    } else {
        mPixelFormat = progressive ? (full ? "p01f"_format : "p010"_format) : (full ? "p0if"_format : "p0i0"_format);
    }
    return mPixelFormat;
}

// ---- Texts

std::u16string EssenceDescriptor::GetCompanyName() const {
    return mFileContext ? mFileContext->mCompanyName : std::u16string();
}

std::u16string EssenceDescriptor::GetProductName() const {
    return mFileContext ? mFileContext->mProductName : std::u16string();
}

std::u16string EssenceDescriptor::GetWrapperDescription() const {
    std::u16string text;
    if (mFileContext && mFileContext->mOperationalPatternKind != kOtherPattern) {
        text += Localizer::Get().Lookup("$$$/Halvorn/Importers/Zarquin/EssenceDescriptor/WrapperType=Wrapper type: ");
        text += GetOperationalPatternDescription(mFileContext->mOperationalPattern) + u"\n";
    }
    // This also guards the accesses below, as the company name is empty when there is no file
    // context. The parts depend on each other: a product is named only after a company, and a
    // version only after a product, as in "Company, Product (1.0)".
    if (!GetCompanyName().empty()) {
        text +=
            Localizer::Get().Lookup("$$$/Halvorn/Importers/Zarquin/EssenceDescriptor/OriginInfo=File generated by: ");
        text += mFileContext->mCompanyName;
        if (!mFileContext->mProductName.empty()) {
            text += u", " + mFileContext->mProductName;
            if (!mFileContext->mVersionString.empty()) text += u" (" + mFileContext->mVersionString + u")";
        }
        text += u"\n";
    }
    return text + mAnalysisText;
}

// ---- Hardware decoders

void EssenceDescriptor::SelectHardwareDecoderVendor() {
    // The first vendor that is enabled and within its instance limit wins, in the order of the
    // branches. A vendor at its limit is passed over for the next one, and with none left
    // mHardwareVendor says that there is no hardware decoder.
    constexpr uint32_t kUhdInstances = 8, kInstances = 18;
    const uint32_t amdInstances = Pakrill::GetMaxNumberOfUHDInstanceToUse(kAmd);
    if (Pakrill::IsIntelHWDecodeEnabled() && Pakrill::CheckInstanceLimit(mIsUHD, kIntel, kUhdInstances, kInstances)) {
        mHardwareVendor = kIntel;
    } else if (Pakrill::IsNvidiaHWDecodeEnabled() &&
               Pakrill::CheckInstanceLimit(mIsUHD, kNvidia, kUhdInstances, kInstances)) {
        mHardwareVendor = kNvidia;
    } else if (Pakrill::IsAMDHWDecodeEnabled() &&
               Pakrill::CheckInstanceLimit(mIsUHD, kAmd, amdInstances, 3 * amdInstances)) {
        mHardwareVendor = kAmd;
    } else {
        mHardwareVendor = kNoHardwareDecoder;
    }
}

// False when the preference is absent or can't be read, so acceleration needs an explicit yes.
bool IsH264AccelerationEnabled() {
    const auto properties = HL::GetBackend().Query<HL::IProperties>();
    HL::SerializeableValue<bool> value;
    return properties->HasValue(HL::kPrefsEnableh264Acceleration) &&
           properties->GetValue(HL::kPrefsEnableh264Acceleration, value) && value.Get();
}

} // namespace Zarquin
