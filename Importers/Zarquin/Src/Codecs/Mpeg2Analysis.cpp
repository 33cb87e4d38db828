/*
 * Analyses MPEG-2 pictures, with one path for long-GOP streams and another for intra-frame ones.
 * AnalyzeLongGop starts from the chroma subsampling its caller expects, may correct it, and
 * chooses pixel and decode formats by it. It then calls DescribeLongGop, which finds the coding
 * label in one table and, for two of the labels, a more exact subtype in a second. That lookup
 * compares the bit rate and field type, so both must be settled first. The intra-frame path uses
 * neither table and lets the descriptor's subsampling decide whether it accepts the file.
 */
#include "Codecs/CodecFamilies.h"

#include "Codecs/PictureCodingLabels.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <iterator>
#include <string_view>

namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;
using zelcore::config::Localizer;

namespace {

// The first eight bytes of a label; each row of the table below supplies the other eight.
constexpr std::u16string_view kMpegLabelStart = u"06.0e.2b.34.04.01.01.03.";
// Named because both tables use them: DescribeLongGop finds the row in the first and compares its
// label end with those in the second.
constexpr std::u16string_view kXdcam50 = u"04.01.02.02.01.04.03.00", kXdcam35 = u"04.01.02.02.01.03.03.00";

struct LongGopFormat {
    std::u16string_view labelEnd; ///< behind `kMpegLabelStart`
    const char* description;
};
// A label that is not listed gets no text and keeps the general subtype.
constexpr LongGopFormat kLongGopFormats[] = {
    {u"04.01.02.02.01.04.00.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_422EssenceDescriptor/kMPHLBase_UID=MPEG-2 422 MPHL Base^n"},
    {kXdcam50, "$$$/Halvorn/Importers/Zarquin/MPEG2_422EssenceDescriptor/kMPHL422_LONG_GOP_UID=MPEG-2 422 Long-GOP^n"},
    {u"0e.06.41.02.01.04.03.01",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_422EssenceDescriptor/kMPHL422_OVERCRANK_UID=MPEG-2 422 MPHL Overcrank^n"},
    {u"04.01.02.02.01.06.00.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_422EssenceDescriptor/kHPML_Base_UID=MPEG-2 422 HPML Base^n"},
    {u"04.01.02.02.01.06.02.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_422EssenceDescriptor/kHPML_IFRAME_UID=MPEG-2 422 HPML I-Frame^n"},
    {u"04.01.02.02.01.06.03.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_422EssenceDescriptor/kHPML_LONG_GOP_UID=MPEG-2 422 HPML Long-GOP^n"},
    {u"04.01.02.02.01.07.00.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_422EssenceDescriptor/kHPHL_Base_UID=MPEG-2 422 HPHL Base^n"},
    {u"04.01.02.02.01.07.02.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_422EssenceDescriptor/kHPHL_IFRAME_UID=MPEG-2 422 HPHL I-Frame^n"},
    {u"04.01.02.02.01.07.03.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_422EssenceDescriptor/=MPEG-2 422 HPHL Long-GOP^n"},
    {u"04.01.02.02.01.02.03.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_422EssenceDescriptor/k422P_ML_LONG_GOP_UID=MPEG-2 422P Long-GOP^n"},
    {u"04.01.02.02.01.03.00.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_420EssenceDescriptor/kMPHLBase_UID=MPEG-2 420 MPHL Base^n"},
    {u"04.01.02.02.01.03.02.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_420EssenceDescriptor/kMPHL_IFRAME_UID=MPEG-2 420 MPHL I-Frame^n"},
    {kXdcam35, "$$$/Halvorn/Importers/Zarquin/MPEG2_420EssenceDescriptor/kMPHL_UID=MPEG-2 420 MPHL^n"},
    {u"04.01.02.02.01.05.03.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_420EssenceDescriptor/kMPH14_UID=MPEG-2 420 MPH14^n"},
    {u"04.01.02.02.01.05.02.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_420EssenceDescriptor/kMPH14_UID=MPEG-2 420 MPH14^n"},
    {u"0e.06.41.02.01.03.03.01",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_420EssenceDescriptor/kMPHL_OVERCRANK_UID=MPEG-2 420 MPHL Overcrank^n"},
    {u"0e.06.41.02.01.05.03.01",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_420EssenceDescriptor/kMPH14_OVERCRANK_UID=MPEG-2 420 MPH14 Overcrank^n"},
    {u"04.01.02.02.01.01.11.00",
     "$$$/Halvorn/Importers/Zarquin/MPEG2_420EssenceDescriptor/kMPML_LONG_GOP_UID=MPEG-2 420 MPML^n"},
};

/// Values of the property SignalStandard.
constexpr uint32_t kNoStandard = 0, kSMPTE274M = 4, kSMPTE296M = 5;

// A standard stated in the file wins. Otherwise the height decides: 1080 gives 4, 720 gives 5, and
// any other height gives 0, which no XDCAM row accepts.
uint32_t FindSignalStandard(const Structural::GenericPictureEssenceDescriptor& picture, int32_t height) {
    const auto standard = ValueOr(picture.signalStandard(), kNoStandard);
    if (standard != kNoStandard) return standard;
    return height == 1080 ? kSMPTE274M : height == 720 ? kSMPTE296M : kNoStandard;
}

// A stream is either fields or frames; `any` occurs only in table rows, where the scan makes no
// difference.
enum class Scan { any, fields, frames };

/// The formats of XDCAM HD cameras, which have subtype codes of their own.
struct XdcamFormat {
    std::u16string_view labelEnd;
    uint32_t bitRate;
    bool is422;
    uint32_t signalStandard;
    // The denominator must always match, even where the numerator is free. This separates whole
    // rates such as 25/1 from 30000/1001.
    int32_t rateNumerator, rateDenominator; ///< numerator 0: any
    Scan scan;
    uint32_t subtype;
};
// No stream fits two rows, so their order is free. At 50 Mbps and 1080 lines, 25/1 gives "xd5c"
// and 30000/1001 gives "xd5b".
constexpr XdcamFormat kXdcamFormats[] = {
    {kXdcam50, 50000000, true, kSMPTE274M, 0, 1, Scan::any, "xd5c"_codec},
    {kXdcam50, 50000000, true, kSMPTE274M, 0, 1001, Scan::any, "xd5b"_codec},
    {kXdcam50, 50000000, true, kSMPTE296M, 50, 1, Scan::any, "xd5a"_codec},
    {kXdcam50, 50000000, true, kSMPTE296M, 60000, 1001, Scan::any, "xd59"_codec},
    {kXdcam35, 35000000, false, kSMPTE274M, 0, 1, Scan::fields, "xdv3"_codec},
    {kXdcam35, 35000000, false, kSMPTE274M, 0, 1, Scan::frames, "xdv7"_codec},
    {kXdcam35, 35000000, false, kSMPTE274M, 30000, 1001, Scan::fields, "xdv2"_codec},
    {kXdcam35, 35000000, false, kSMPTE274M, 30000, 1001, Scan::frames, "xdv8"_codec},
    {kXdcam35, 35000000, false, kSMPTE274M, 24000, 1001, Scan::any, "xdv6"_codec},
    {kXdcam35, 35000000, false, kSMPTE296M, 50, 1, Scan::any, "xdva"_codec},
    {kXdcam35, 35000000, false, kSMPTE296M, 60000, 1001, Scan::any, "xdv9"_codec},
};

} // namespace

bool MPEG2LongGop_EssenceDescriptor::AnalyzeLongGop(bool is422) {
    if (!AnalyzePictureDescriptor()) return false;
    // Keeps what the caller expected, because is422 may change below and the two are compared at
    // the end.
    const bool familyIs422 = is422;
    mVideoInfo.subtypeCode = "MPEG"_codec;
    mCodec = "mpg2"_codec;
    mHardwareVendor = kNoHardwareDecoder;
    mStreamFlags |= kLongGop;
    ReadMpeg2SequenceHeader();

    // MainConcept labels some 4:2:2 streams as 4:2:0, and the reverse.
    const ChromaSubsampling chroma = GetChromaSubsamplingKind(*mFileContext);
    const bool isMainConcept = mFileContext->mCompanyName.find(u"MainConcept") != std::u16string::npos;
    // Only a clear 4:2:2 or 4:2:0 overrides the caller; with any other kind its choice stands.
    if (isMainConcept && (chroma == kChroma422 || chroma == kChroma420)) is422 = chroma == kChroma422;

    const int32_t width = mVideoInfo.width, height = mVideoInfo.height;
    mDecodeFormats.push_back({width, height, "@MIX"_format});
    // Uses the corrected subsampling, so this must stay behind the check above.
    mDecodeFormats.push_back({width, height, is422 ? "@M42"_format : "@M40"_format});
    if (HasAncPacketsDescriptor(*mFileContext)) mDecodeFormats.push_back({width, height, "@ANC"_format});
    if (HasVbiDataDescriptor(*mFileContext)) mDecodeFormats.push_back({width, height, "@VBI"_format});

    const auto* mpeg = GetPictureDescriptorAs<Structural::MPEG2VideoDescriptor>();
    // A descriptor without a bit rate leaves the earlier value in place.
    if (mpeg) mBitRate = ValueOr(mpeg->bitRate(), mBitRate);
    if (is422) {
        // Standard definition, up to 576 lines, and larger pictures take different 4:2:2 formats.
        mPixelFormat = height <= 576 ? "yuy2"_format : "yuy3"_format;
    } else if (mpeg && mpeg->codedContentType()) {
        constexpr uint8_t kInterlaced = 2;
        // Where the descriptor states a content type, it outranks the frame layout: 2 gives the
        // interlaced format, every other value the progressive one.
        mPixelFormat = mpeg->codedContentType()->value() == kInterlaced ? "yvi7"_format : "yv17"_format;
    } else {
        mPixelFormat = HasProgressiveLayout() ? "yv17"_format : "yvi7"_format;
    }

    // Must follow the bit rate above, which the XDCAM rows compare.
    DescribeLongGop(is422);
    // Can be true only for MainConcept files, as the subsampling is not changed for others.
    if (is422 != familyIs422)
        mAnalysisText += Localizer::Get().Lookup(
            "$$$/Halvorn/Importers/Zarquin/MPEG2LongGop/SubsamplingMismatch=Chroma subsampling mismatch detected^n");
    mChromaSubsampling = is422 ? "4:2:2" : "4:2:0";
    return true;
}

void MPEG2LongGop_EssenceDescriptor::DescribeLongGop(bool is422) {
    const auto format = std::ranges::find_if(kLongGopFormats, [&](const LongGopFormat& row) {
        return LabelTextEquals(mPictureCodingLabel, std::u16string(kMpegLabelStart).append(row.labelEnd));
    });
    // Returning here also skips the XDCAM rows, which need the label end of a known format.
    if (format == std::end(kLongGopFormats)) return;
    mAnalysisText += Localizer::Get().Lookup(format->description);

    const uint32_t standard = FindSignalStandard(*mFileContext->mPictureDescriptor, mVideoInfo.height);
    // A field type of 0 stands for progressive pictures.
    const Scan scan = mVideoInfo.fieldType != 0 ? Scan::fields : Scan::frames;
    const auto xdcam = std::ranges::find_if(kXdcamFormats, [&](const XdcamFormat& row) {
        // The bit rate must match exactly: 50000000 fits, 49999999 doesn't. Comparing label ends
        // keeps labels other than the two XDCAM ones from matching.
        return row.labelEnd == format->labelEnd && row.bitRate == mBitRate && row.is422 == is422 &&
               row.signalStandard == standard && row.rateDenominator == mEditRate.denominator() &&
               (row.rateNumerator == 0 || row.rateNumerator == mEditRate.numerator()) &&
               (row.scan == Scan::any || row.scan == scan);
    });
    // Without a matching row the subtype stays "MPEG", as AnalyzeLongGop set it.
    if (xdcam != std::end(kXdcamFormats)) mVideoInfo.subtypeCode = xdcam->subtype;
}

bool MPEG2_IFrameEssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    mVideoInfo.subtypeCode = "MPEG"_codec;
    mCodec = "mp2i"_codec;
    mHardwareVendor = kNoHardwareDecoder;
    mPixelFormat = "yuy3"_format;
    ReadMpeg2SequenceHeader();
    mAnalysisText += Localizer::Get().Lookup(
        "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypekMPHL422_IFRAME=MPEG-2 High Level Intra-Frame^n");
    const auto* mpeg = GetPictureDescriptorAs<Structural::MPEG2VideoDescriptor>();
    // With no MPEG-2 descriptor there is nothing to check the subsampling against, so the file is
    // accepted and the subsampling text is left unset.
    if (!mpeg) return true;

    // Without a stated bit rate, the line about it is left out rather than showing a default.
    if (mpeg->bitRate()) {
        mBitRate = mpeg->bitRate()->value();
        mAnalysisText += zelcore::string::ReplaceInString(
            Localizer::Get().Lookup(
                "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypekMPHL422_IFRAME_Bitrate=Bitrate: @0 Mbps^n"),
            DescribeMegabits(mBitRate));
    }
    mChromaSubsampling = "4:2:2";
    // Accepts 4:2:2 alone. A missing value counts as 1, so a missing vertical one passes while a
    // missing horizontal one is refused, as is 4:2:0 with 2 and 2. The members set above keep
    // their values even when the result is false.
    return ValueOr(mpeg->horizontalSubsampling(), 1) == 2 && ValueOr(mpeg->verticalSubsampling(), 1) == 1;
}

} // namespace Zarquin
