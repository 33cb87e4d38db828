/*
 * Analyzes HEVC pictures in MXF files, both Long-GOP and intra-only. Each analysis starts with the
 * picture descriptor, then settles hardware decoding, pixel format, decode formats and the text
 * for the user, and finally reads the first frame for details from the stream. The range is
 * treated as full if the metadata say so or a Sony gamma was found. The two differ in how they
 * choose pixel formats, and only the intra analysis handles RGBA descriptors and a smaller display
 * height.
 */
#include "Codecs/CodecFamilies.h"

#include "Codecs/PictureCodingLabels.h"
#include "Codecs/SonyAcquisitionMetadata.h"
#include "Pakrill/HardwareDecode.h"
#include "Pakrill/StreamMatrix.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Memory.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <span>
#include <string_view>

namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;
using zelcore::config::Localizer;

namespace {

/// Codings that hardware decoders know, by what follows the register version of their labels.
constexpr std::u16string_view kHardwareLongGop[] = {u"04.01.02.02.01.41.10.01", u"04.01.02.02.01.41.20.01",
                                                    u"04.01.02.02.01.42.20.01", u"0e.15.00.05.00.01.30.00"};
// Kept apart from the Long-GOP codings because each analysis passes just its own list to
// CanDecodeInHardware.
constexpr std::u16string_view kHardwareIntra[] = {u"04.01.02.02.01.44.10.01", u"04.01.02.02.01.44.20.01",
                                                  u"04.01.02.02.01.45.20.01"};

/// Whether hardware may decode the clip, as far as the user, the host and the format let it.
bool CanDecodeInHardware(const EssenceDescriptor& descriptor, std::span<const std::u16string_view> codings) {
    // The label and mIsInterlaced are read from the descriptor, so both must be set before this
    // function is called.
    const bool isKnown = std::ranges::any_of(codings, [&](std::u16string_view coding) {
        return LabelTextEquals(descriptor.mPictureCodingLabel,
                               std::u16string(u"06.0e.2b.34.04.01.01.0d.").append(coding));
    });
    if (!IsH264AccelerationEnabled() || !isKnown || !Pakrill::EnableHWDecodeForAVCandHEVCinMXF()) return false;
    const uint32_t depth = GetComponentDepth(*descriptor.mFileContext);
    const ChromaSubsampling chroma = GetChromaSubsamplingKind(*descriptor.mFileContext);
    const bool isCommon = chroma == kChroma420 && (depth == 8 || depth == 10);
    const bool isIntelOnly = chroma == kChroma422 && depth == 10 && Pakrill::IsIntelHWDecodeEnabled();
    // 4:2:0 passes with 8 or 10 bits, 4:2:2 only with 10 bits and Intel decoding enabled.
    // Interlaced clips are refused in either case.
    return (isCommon || isIntelOnly) && !descriptor.mIsInterlaced;
}

std::u16string Describe(const char* text, const EssenceFileContext& context) {
    // Puts the sampling in the place of @0, for example "4:2:0 10 bit".
    return zelcore::string::ReplaceInString(Localizer::Get().Lookup(text),
                                            GetChromaAndBitDepthText(context, GetChromaSubsamplingKind(context)));
}

} // namespace

void EssenceDescriptor::ReadHevcStream() {
    const auto frame = ReadFirstFrame();
    // An unreadable first frame is no failure: the matrix and parameter sets are left as they
    // were, and the callers still report success.
    if (!frame) return;
    mBitstreamMatrix = Pakrill::ReadHEVCMatrix({frame->GetData(), frame->GetSize()});
    ParseBitstreamforSPS_PPS_Data(frame.get(), false);
}

bool HEVCLongGop_EssenceDescriptor::AnalyzeLongGop(bool is422) {
    if (!AnalyzePictureDescriptor()) return false;
    mUseHardwareDecode = CanDecodeInHardware(*this, kHardwareLongGop);
    // Without hardware decoding the vendor is reset too, so that the two fields do not contradict
    // each other.
    if (!mUseHardwareDecode) mHardwareVendor = kNoHardwareDecoder;
    mVideoInfo.subtypeCode = "HEVC"_codec;
    mCodec = "hevc"_codec;
    mStreamFlags |= kLongGop;

    const uint32_t gamma = CheckForSLOGColorSpace();
    // One flag chooses between the two variants of each format below, such as y21f for full range
    // and y210 otherwise.
    const bool full = IsMetadataFullRange() || gamma != kNoSonyGamma;
    const bool progressive = HasProgressiveLayout();
    // The caller decides about 4:2:2, and the depth is then not looked at. For 4:2:0, 10 bits give
    // p010 or p01f, while other depths depend on the layout: an interlaced 8-bit clip without full
    // range gets Yvi7.
    if (is422) {
        mPixelFormat = full ? "y21f"_format : "y210"_format;
    } else if (GetComponentDepth(*mFileContext) == 10) {
        mPixelFormat = full ? "p01f"_format : "p010"_format;
    } else if (progressive) {
        mPixelFormat = full ? "Yv1F"_format : "Yv17"_format;
    } else {
        mPixelFormat = full ? "YviF"_format : "Yvi7"_format;
    }
    mIsColorManaged = true;
    mAnalysisText =
        Describe("$$$/Halvorn/Importers/Zarquin/HEVCLongGOP_EssenceDescriptorDesc=HEVC Long-GOP^n@0^n", *mFileContext);
    // Has to follow the choice of mPixelFormat, which becomes the format of the half-size entry.
    AddHalfSizeDecodeFormat(mPixelFormat);
    mChromaSubsampling = is422 ? "4:2:2" : "4:2:0";
    ReadHevcStream();
    return true;
}

bool HEVCIntra_EssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    mVideoInfo.subtypeCode = "HEVC"_codec;
    mCodec = "hvci"_codec;
    const uint32_t gamma = CheckForSLOGColorSpace();
    mUseHardwareDecode = CanDecodeInHardware(*this, kHardwareIntra);
    if (!mUseHardwareDecode) mHardwareVendor = kNoHardwareDecoder;

    mAnalysisText =
        Describe("$$$/Halvorn/Importers/Zarquin/HEVCIntra_EssenceDescriptorDesc=HEVC Intra^n@0^n", *mFileContext);
    const ChromaSubsampling chroma = GetChromaSubsamplingKind(*mFileContext);
    const bool full = IsMetadataFullRange() || gamma != kNoSonyGamma;
    // Only 4:2:0 with 10 bits gets a 4:2:0 format. Other combinations, including an unknown
    // sampling, are handled as 10-bit 4:2:2.
    if (chroma == kChroma420 && GetComponentDepth(*mFileContext) == 10) {
        mPixelFormat = full ? "p01f"_format : "p010"_format;
    } else {
        mPixelFormat = full ? "y21f"_format : "y210"_format;
    }
    // Added before the RGBA case replaces mPixelFormat, so an RGBA file still offers this YUV
    // format at full size, while its half-size entry below is BGrx.
    mDecodeFormats.push_back({mVideoInfo.width, mVideoInfo.height, mPixelFormat});
    mIsColorManaged = true;
    if (GetPictureDescriptorAs<Structural::RGBAEssenceDescriptor>()) mPixelFormat = "BGrx"_format;

    // May lower the height, so it comes before the half-size entry: 1088 stored and 1080 shown
    // give a half height of 540.
    AdjustForDisplayHeight();
    // Appended here, since the assignment of the description above would overwrite anything added
    // earlier.
    mAnalysisText += GetGammaDescription(gamma);
    AddHalfSizeDecodeFormat(mPixelFormat);
    mChromaSubsampling = GetChromaSubsamplingText(chroma);
    ReadHevcStream();
    return true;
}

} // namespace Zarquin
