/*
 * Analyzes AVC picture essence, intra-coded and in long GOPs, and sets the codec subtype, pixel
 * formats, decoder parameters and analysis text of its descriptor. Both Analyze methods start from
 * the picture descriptor, look up the coding label in a table and then turn to the first frame for
 * what the label does not tell. Size, aspect and a half-size format follow at the end. The order
 * counts, since later steps read the size, pixel format and bitstream type that earlier ones left.
 */
#include "Codecs/CodecFamilies.h"

#include "Clips/P2ClipXml.h"
#include "Codecs/AvcBitstreamSensing.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/PictureCodingLabels.h"
#include "Codecs/SonyAcquisitionMetadata.h"
#include "Pakrill/HardwareDecode.h"
#include "Quorbit/Quorbit.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <string_view>

namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;
using zelcore::config::Localizer;

namespace {

// Ends with a dot, so that a table row needs only the last three bytes, such as 32.31.04.
constexpr std::u16string_view kAvcLabelStart = u"06.0e.2b.34.04.01.01.0a.04.01.02.02.01.";

constexpr const char* kAvci200 = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypePanasonicAVCI200=AVCI 200^n";
constexpr const char* kAvci100 = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeAVCI100=AVCI 100^n";
constexpr const char* kAvci50 = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeAVCI50=AVCI 50^n";
constexpr const char* kUnconstrained = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeXAVC=AVC Unconstrained^n";
constexpr const char* kIntra444 = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeIntra444=AVC Intra 444^n";

constexpr std::u16string_view kUnconstrainedLabel = u"32.30.01", kIntra444Label = u"32.50.01";
constexpr int32_t kNoParameterSet = -1;

// The defaults mean that nothing is to be changed, so an unknown label gives a row that leaves
// size, subtype and decoder parameters as they are.
struct IntraFormat {
    std::u16string_view labelEnd; ///< behind `kAvcLabelStart`
    const char* description = nullptr;
    int32_t parameterSetIndex = kNoParameterSet; ///< of the set that the host's decoder keeps for the format
    uint32_t frameSize = 0;                      ///< bytes; 0 when it varies
    int32_t width = 0;                           ///< 0: as the metadata says
    uint32_t subtype = 0;                        ///< 0: unchanged
};
// The first two formats fix neither frame size nor parameter set. The widths of 1440 and 960
// replace the one in the metadata, from which Analyze then derives pixels that are not square.
constexpr IntraFormat kIntraFormats[] = {
    {kUnconstrainedLabel, kUnconstrained},
    {kIntra444Label, kIntra444},
    {u"32.31.04", kAvci100, 16, 568320, 0, "ai12"_codec},
    {u"32.31.03", kAvci100, 18, 472064, 0, "ai13"_codec},
    {u"32.31.02", kAvci100, 17, 568320, 0, "ai15"_codec},
    {u"32.31.01", kAvci100, 19, 472064, 0, "ai16"_codec},
    {u"32.31.09", kAvci100, 13, 284160, 0, "ai1q"_codec},
    {u"32.31.08", kAvci100, 14, 236032, 0, "ai1p"_codec},
    {u"32.21.03", kAvci50, 7, 232448, 1440, "ai53"_codec},
    {u"32.21.04", kAvci50, 9, 280576, 1440, "ai52"_codec},
    {u"32.21.02", kAvci50, 8, 280576, 1440, "ai55"_codec},
    {u"32.21.01", kAvci50, 6, 232448, 1440, "ai56"_codec},
    {u"32.21.08", kAvci50, 4, 116224, 960, "ai5p"_codec},
    {u"32.21.09", kAvci50, 3, 140288, 960, "ai5q"_codec},
};

// A label without a row gets the general subtype avcl and no description, and is not decoded by
// hardware.
struct LongGopFormat {
    std::u16string_view labelEnd; ///< behind `kAvcLabelStart`
    uint32_t subtype;
    const char* description;
};
constexpr LongGopFormat kLongGopFormats[] = {
    {u"31.40.01", "avl0"_codec,
     "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypekAVC_High_LongGOP_420=H.264/MPEG-4 AVC Long GOP High Profile "
     "4:2:0 Unconstrained Coding^n"},
    {u"31.50.01", "av10"_codec,
     "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypekAVC_High10_LongGOP_420=H.264/MPEG-4 AVC Long GOP High 10 Profile "
     "4:2:0 Unconstrained Coding^n"},
    {u"31.60.01", "avl2"_codec,
     "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypekAVC_LongGOP_422=AVC Long GOP High 4:2:2 Profile 10-bit "
     "Unconstrained Coding^n"},
    {u"31.11.01", "avl5"_codec,
     "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypekAVC_LongGOP_Baseline=AVC Long GOP Baseline Profile Unconstrained "
     "Coding^n"},
};

// Serves both tables, as their rows share the field labelEnd. The pointer leads into the table
// itself and is null when no row matches.
template <class Format, size_t N>
const Format* FindFormat(const Format (&table)[N], const std::u16string& label) {
    const auto found = std::ranges::find_if(table, [&](const Format& row) {
        return LabelTextEquals(label, std::u16string(kAvcLabelStart).append(row.labelEnd));
    });
    return found == std::end(table) ? nullptr : found;
}

IntraFormat FindIntraFormat(const MSDK::Pro::Types::UniversalLabel& coding, const std::u16string& label) {
    // This class is not in the table: its label is matched by a function that also fills in the
    // parameter set. Frame size, width and subtype keep their 0, so they are taken as variable or
    // unchanged.
    IntraFormat class200{.labelEnd = {}, .description = kAvci200};
    if (MatchAvcIntraClassLabel(coding, class200.parameterSetIndex)) return class200;
    const IntraFormat* found = FindFormat(kIntraFormats, label);
    return found ? *found : IntraFormat();
}

/// What a Panasonic camera calls the long-term variants of AVC-Intra in its own metadata.
bool IsLongTermFormat(const std::string& vendorMetadata) {
    constexpr std::string_view kCodecs[] = {"<Codec>AVC-Intra4K_LT</Codec>", "<Codec>AVC-Intra2K_LT</Codec>",
                                            "<Codec>AVC-Intra_LT</Codec>"};
    // A plain text search, so the element must stand in the metadata exactly as written here,
    // without spaces or attributes.
    return std::ranges::any_of(kCodecs, [&](auto codec) { return vendorMetadata.find(codec) != std::string::npos; });
}

} // namespace

bool AVCIEssenceDescriptor::Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const {
    int32_t unused = 0;
    // Must accept the labels that FindIntraFormat recognizes by the same function, or files of
    // that class would not reach Analyze. The parameter set is of no use here.
    return EssenceDescriptor::Matches(pictureCoding) || MatchAvcIntraClassLabel(pictureCoding, unused);
}

bool AVCIEssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    // Kept before the table changes the width; the comparison near the end decides whether the
    // pixel aspect is computed anew.
    const int32_t widthInMetadata = mVideoInfo.width, heightInMetadata = mVideoInfo.height;
    mVideoInfo.subtypeCode = mCodec = "avci"_codec;
    const uint32_t gamma = CheckForSLOGColorSpace();
    mHardwareVendor = kNoHardwareDecoder;

    const IntraFormat format = FindIntraFormat(*mFileContext->mPictureCoding, mPictureCodingLabel);
    if (format.description) mAnalysisText += Localizer::Get().Lookup(format.description);
    if (format.width != 0) mVideoInfo.width = format.width;
    if (format.subtype != 0) mVideoInfo.subtypeCode = format.subtype;
    if (!SetupAvidOpAtomFrameIndex(format.frameSize)) return false;
    AnalyzeFirstAvcFrame(format.frameSize);

    ChooseRangeAndFormat(gamma);
    const bool isRGB = GetPictureDescriptorAs<Structural::RGBAEssenceDescriptor>() != nullptr;
    // Has to follow ChooseRangeAndFormat, which sets both the color management tested here and the
    // pixel format that this replaces.
    if ((!mIsColorManaged && IsHLG()) || isRGB) mPixelFormat = "BGrx"_format;

    // Widths of 2048 and 4096 pass, while 3840 leaves a remainder of 1792. Such pictures and
    // unconstrained ones keep the aspect ratio they had; the others are set to 16:9.
    const bool isCinema444 = format.labelEnd == kIntra444Label && mVideoInfo.width % 2048 == 0;
    if (format.labelEnd != kUnconstrainedLabel && !isCinema444) mAspectRatio = {16, 9};
    // The new height differs from the metadata, so the pixel aspect is computed below even though
    // the width is the same.
    if (mVideoInfo.width == 1920 && mVideoInfo.height == 2160) mVideoInfo.height = 1080;

    const bool isLongTerm = ReadPanasonicMetadata();
    // The stream is offered for passing on unchanged only if it is neither a long-term variant nor
    // RGB and has no Sony gamma.
    if (!isLongTerm && !isRGB && gamma == kNoSonyGamma) {
        mDecodeFormats.push_back({mVideoInfo.width, mVideoInfo.height, "@AVC"_format});
        if ((mStreamFlags & kAvcIntra) && mBitstreamFullRange)
            ZEL_TRACE("Zarquin", 6, "XAVC bitstream contains incorrect video_full_range_flag");
    }
    // The decoder gets the index only for formats with a known set; the parameter is otherwise
    // left out.
    if (format.parameterSetIndex != kNoParameterSet)
        mDecoderParameters.SetValue("DecoderParameter_MainConceptSPSTableIndex", format.parameterSetIndex);

    AdjustForDisplayHeight();
    mAnalysisText += GetGammaDescription(gamma);
    if (mVideoInfo.width != widthInMetadata || mVideoInfo.height != heightInMetadata) {
        const double aspect = mAspectRatio.denominator() == 0
                                  ? 0.0
                                  : static_cast<double>(mAspectRatio.numerator()) / mAspectRatio.denominator();
        // For 1440 by 1080 at 16:9 this gives 1920 over 1440, a pixel aspect of 4:3. For 960 by
        // 720 it gives 1280 over 960. A denominator of 0 gives a numerator of 0 rather than a
        // division by zero.
        mVideoInfo.pixelAspectNum = static_cast<uint32_t>(aspect * mVideoInfo.height);
        mVideoInfo.pixelAspectDen = static_cast<uint32_t>(mVideoInfo.width);
    }
    AddHalfSizeDecodeFormat(mPixelFormat);
    mChromaSubsampling = GetChromaSubsamplingText(GetChromaSubsamplingKind(*mFileContext));
    return true;
}

void AVCIEssenceDescriptor::ChooseRangeAndFormat(uint32_t gamma) {
    // Some writers count the codes, where others name the last one. Sony's cameras claim full range wrongly.
    const auto* cdci = GetPictureDescriptorAs<Structural::CDCIEssenceDescriptor>();
    // A count of codes such as 1024 has a single bit set, while 1023, the last code, does not. A
    // missing range reads as 0, which has no bit set and does not count either.
    const bool countsAllCodes =
        cdci && !IsSonyFile(*mFileContext) && std::has_single_bit(ValueOr(cdci->colorRange(), uint32_t{0}));
    const bool isFullInMetadata = countsAllCodes || IsMetadataFullRange();
    // The bitstream claims full range but neither the metadata nor a Sony gamma supports it, so
    // the decoder is told to read it as legal range. The full pixel formats below need that
    // support, so the two never apply together.
    mInterpretAsLegalRange = mBitstreamFullRange && !isFullInMetadata && gamma == kNoSonyGamma;
    if (mInterpretAsLegalRange) mDecoderParameters.SetValue("DecodeParameter_InterpretClipAsLegalRange", true);
    const bool full = (isFullInMetadata || gamma != kNoSonyGamma) && mBitstreamFullRange;
    // Only 4:2:0 with 10 bits takes the p01 formats; other samplings and depths take the v21 ones.
    if (GetChromaSubsamplingKind(*mFileContext) == kChroma420 && GetComponentDepth(*mFileContext) == 10) {
        mPixelFormat = full ? "p01f"_format : "p010"_format;
    } else {
        mPixelFormat = full ? "v21f"_format : "v211"_format;
    }

    if (mAvcBitstreamType == kSony) mStreamFlags |= kAvcIntra;
    mIsColorManaged = IsAvcColorManaged();
}

// Tells whether the file is a long-term variant, which takes the plain stream off the offer in
// Analyze. Card files get the clip's details in the text too, but still return false unless the
// metadata names such a codec.
bool AVCIEssenceDescriptor::ReadPanasonicMetadata() {
    if (!mSupport) return false;
    bool isLongTerm = false;
    std::string vendorMetadata;
    // The conditions stand in this order so that the raw metadata is read only for files that can
    // hold the codec names.
    if (mFileContext->mCompanyName.find(u"Panasonic") != std::u16string::npos &&
        mFileContext->mOperationalPatternKind == kOp1b && mSupport->ReadSonyRawMetadataSet(vendorMetadata))
        isLongTerm = IsLongTermFormat(vendorMetadata);
    const bool isP2 = IsThirdPartyOpAtom(*mFileContext);
    if (isP2) mOpAtomKind = kCompanionsOnP2Card;
    if (isP2 || isLongTerm) mAnalysisText += GetP2MetadataDetails(mSupport->GetFilePath(), mP2ClipName);
    return isLongTerm;
}

bool EssenceDescriptor::IsAvcColorManaged() const {
    // The Sony setting counts only for bitstreams recognized as Sony's; the general one counts for
    // any type.
    return (mAvcBitstreamType == kSony && QB::ColorSpaceUtils::IsSonyXAVCColorManaged()) ||
           QB::ColorSpaceUtils::IsAVCImportColorManaged();
}

// ---- Long GOPs

bool AVCLongGopEssenceDescriptor::Analyze() {
    constexpr uint64_t kLargestSensedFrame = 5 * 1024 * 1024;
    if (!AnalyzePictureDescriptor()) return false;
    mCodec = "avc "_codec;
    mStreamFlags |= kLongGop;
    const uint32_t gamma = CheckForSLOGColorSpace();
    const LongGopFormat* format = FindFormat(kLongGopFormats, mPictureCodingLabel);
    // Hardware decoding needs a label from the table as well as progressive pictures of 8 bits in
    // 4:2:0. If one condition fails, the vendor is set to none.
    mUseHardwareDecode = IsH264AccelerationEnabled() && format && Pakrill::EnableHWDecodeForAVCandHEVCinMXF() &&
                         GetComponentDepth(*mFileContext) == 8 &&
                         GetChromaSubsamplingKind(*mFileContext) == kChroma420 && !mIsInterlaced;
    if (!mUseHardwareDecode) mHardwareVendor = kNoHardwareDecoder;

    // May be null; the steps that look into the frame test for it, and the analysis goes on
    // without its details.
    const auto firstFrame = ReadFirstFrame();
    ParseBitstreamforSPS_PPS_Data(firstFrame.get(), true);
    SelectBiPlanarPixelFormat(gamma != kNoSonyGamma);
    // Taken before AdjustForDisplayHeight, so the formats offered keep the size from before that
    // change.
    const int32_t width = mVideoInfo.width, height = mVideoInfo.height;
    // The two information formats come first, but FindStreamFormat skips them when it looks for
    // the stream itself, and so can arrive at @AVG.
    for (const VmPixelFormat offered : {"@MIX"_format, "@NFO"_format, mPixelFormat})
        mDecodeFormats.push_back({width, height, offered});
    if (gamma == kNoSonyGamma) mDecodeFormats.push_back({width, height, "@AVG"_format});
    AdjustForDisplayHeight();

    AvcBitstreamInfo info;
    uint64_t typeByBitRate = kNotSensed;
    std::u16string family;
    // Fills the type and the bitstream details besides returning the text, so both are used below
    // even when the text is not shown.
    if (firstFrame)
        family = DescribeAvcBitstream(typeByBitRate, firstFrame->GetData(), static_cast<int32_t>(firstFrame->GetSize()),
                                      true, &info);
    mVideoInfo.subtypeCode = format ? format->subtype : "avcl"_codec;
    if (format) mAnalysisText += Localizer::Get().Lookup(format->description);
    // Family and class are told of the sizes that cameras name by them, and of files that are complete.
    const bool isBroadcastSize = (mVideoInfo.width == 1920 && mVideoInfo.height == 1080) ||
                                 (mVideoInfo.width == 1280 && mVideoInfo.height == 720);
    // Uses the size after the adjustment for display. The limit of 5 MiB, which is 5,242,880
    // bytes, applies to the first frame, and a file that is still growing is left out.
    if ((isBroadcastSize || QB::ColorSpaceUtils::CanSupportAdvancedColorWorkflow()) && firstFrame &&
        firstFrame->GetSize() < kLargestSensedFrame && !mSupport->IsGrowing()) {
        mAvcBitstreamType = typeByBitRate;
        mAvcBitrateClass = info.bitrateClass;
        mAnalysisText += family;
    }
    mAnalysisText += GetGammaDescription(gamma);

    if (mSupport && IsAvcClipFolder(*mFileContext, mSupport->GetFilePath()))
        mAnalysisText += GetP2MetadataDetails(mSupport->GetFilePath(), mP2ClipName);
    const auto* cdci = GetPictureDescriptorAs<Structural::CDCIEssenceDescriptor>();
    const uint32_t colorRange = cdci ? ValueOr(cdci->colorRange(), uint32_t{0}) : 0;
    // These are the last codes of 8 and 10 bits, 2^8 - 1 and 2^10 - 1, by which the metadata
    // states full range. Without a descriptor or a range the value is 0 and the parameter is left
    // out.
    if (colorRange == 255 || colorRange == 1023)
        mDecoderParameters.SetValue("DecoderParameter_DecodeToFullRange", true);
    mIsColorManaged = IsAvcColorManaged();
    // Type and bit depth are taken from any first frame that was read, whatever its size; the
    // bitrate class is set only under the conditions above.
    if (firstFrame) {
        mAvcBitstreamType = typeByBitRate;
        mVideoInfo.bitsPerComponent = info.bitDepth;
    }
    AddHalfSizeDecodeFormat(mPixelFormat);
    mChromaSubsampling = GetChromaSubsamplingText(GetChromaSubsamplingKind(*mFileContext));
    return true;
}

} // namespace Zarquin
