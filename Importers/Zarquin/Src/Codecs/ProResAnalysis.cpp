/*
 * Analyses ProRes essence by setting what the file claims against the header of the first frame.
 * Analyze takes a codec from the coding label, reads that header, and settles alpha, chroma,
 * fields and matrix in turn. These steps share `canPassThrough`, which starts true and can only be
 * cleared, and update the members as they go. OfferFormats then lists the decodable sizes, and the
 * undecoded stream is added if no step objected.
 */
#include "Codecs/CodecFamilies.h"

#include "Codecs/DebugDatabaseFlag.h"
#include "Codecs/PictureCodingLabels.h"
#include "FourCCToText.h"
#include "Pakrill/ProResHeaderInfo.h"
#include "Quorbit/Quorbit.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <iterator>
#include <string_view>

namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;
using Pakrill::ProResHeaderInfo;
using zelcore::config::Localizer;

namespace {

struct Flavour {
    std::u16string_view label;
    uint32_t codec;
    bool is444;
    const char* description;
};
constexpr Flavour kFlavours[] = {
    {u"06.0e.2b.34.04.01.01.0d.04.01.02.02.03.06.01.00", "apco"_codec, false,
     "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_kProRes_422_Proxy=Apple ProRes 422 Proxy"},
    {u"06.0e.2b.34.04.01.01.0d.04.01.02.02.03.06.02.00", "apcs"_codec, false,
     "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_kProRes_422_LT=Apple ProRes 422 LT"},
    {u"06.0e.2b.34.04.01.01.0d.04.01.02.02.03.06.03.00", "apcn"_codec, false,
     "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_kProRes_422=Apple ProRes 422"},
    {u"06.0e.2b.34.04.01.01.0d.04.01.02.02.03.06.04.00", "apch"_codec, false,
     "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_kProRes_422_HQ=Apple ProRes 422 HQ"},
    {u"06.0e.2b.34.04.01.01.0d.04.01.02.02.03.06.05.00", "ap4h"_codec, true,
     "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_kProRes_4444=Apple ProRes 4444"},
    {u"06.0e.2b.34.04.01.01.0d.04.01.02.02.03.06.06.00", "ap4x"_codec, true,
     "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_kProRes_4444_XQ=Apple ProRes 4444 XQ"},
};

bool IsFlagSet(const char* key, bool defaultValue) {
    return GetDebugDatabaseFlag(zelcore::debug::DebugDatabase::Instance(), key, defaultValue);
}

/// Two versions of Apple's writer put slices into files of 1000/1001 rates that decoders cannot read.
bool HasInvalidSlices(const EssenceFileContext& context, const MSDK::Pro::Types::Rational& editRate) {
    const std::u16string& version = context.mVersionString;
    return context.mCompanyName == u"Apple Inc." && editRate.denominator() == 1001 &&
           (version == u"1.0.0 (29546.4.52)" || version == u"1.0.0 (29646.4.1)");
}

/// The stream as it is, for a host that copies it instead of decoding: '@' and the rest of the codec's name.
VmPixelFormat PassthroughFormat(uint32_t codec) {
    // "apcn" becomes "@pcn"; the name must have four characters.
    const std::string name = FourCCToText(codec);
    return MakePixelFormatName({'@', name[1], name[2], name[3], '\0'});
}

} // namespace

bool ProResEssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    // Needs the edit rate and the file context that AnalyzePictureDescriptor has just set and
    // checked.
    if (!IsFlagSet("Zarquin.AllowProResInvalidSlices", false) && HasInvalidSlices(*mFileContext, mEditRate)) {
        ZEL_TRACE("Zarquin", 4, "Invalid ProRes file version detected.");
        return false;
    }
    const auto flavour = std::ranges::find_if(
        kFlavours, [&](const Flavour& row) { return LabelTextEquals(mPictureCodingLabel, row.label); });
    if (flavour == std::end(kFlavours)) return false;
    mVideoInfo.subtypeCode = mCodec = flavour->codec;
    mAnalysisText += Localizer::Get().Lookup(flavour->description);
    mUseHardwareDecode = false;

    ProResHeaderInfo header;
    if (!ReadHeader(header)) return false;
    TakeStreamWidth(header.GetWidth());
    // Only a stream that is what the file says of it can be copied without decoding.
    bool canPassThrough = true;
    // Alpha comes first because the chroma note and the pixel formats depend on it.
    const bool hasAlpha = SettleAlpha(header, canPassThrough);
    SettleChroma(header, flavour->is444, hasAlpha, canPassThrough);
    DescribeFields(header, canPassThrough);
    const bool isRec601 = SettleMatrix(header, canPassThrough);
    OfferFormats(header, hasAlpha, isRec601);
    // Added behind the decoded formats. mCodec is still the label's codec here, since SettleChroma
    // clears the flag whenever it replaces it.
    if (canPassThrough) mDecodeFormats.push_back({mVideoInfo.width, mVideoInfo.height, PassthroughFormat(mCodec)});
    mChromaSubsampling = header.Is422() ? "4:2:2" : "4:4:4";
    return true;
}

// LocateFirstFrame gives the size of the first frame, ReadFirstFrame its bytes, and AnalyzeFrame
// fills `header` from both. Analyze gives up on false, so the later steps never see an unfilled
// header.
bool ProResEssenceDescriptor::ReadHeader(ProResHeaderInfo& header) {
    uint64_t size = 0;
    if (!LocateFirstFrame(size)) {
        ZEL_TRACE("Zarquin", 4, "Unable to find ProRes bitstream information.");
        return false;
    }
    if (mFileContext->mCompanyName == u"ARRI") {
        const auto& picture = *mFileContext->mPictureDescriptor;
        if (picture.storedWidth() && picture.storedHeight()) {
            // For this writer the stored size replaces the one chosen by FindSize. In halves the
            // stored height covers one of them, so 540 becomes 1080.
            const int32_t parts = mIsStoredInHalves ? 2 : 1;
            mVideoInfo.width = static_cast<int32_t>(picture.storedWidth()->value());
            mVideoInfo.height = static_cast<int32_t>(picture.storedHeight()->value()) * parts;
        }
        mBitRate = BitRateForFrameSize(size);
    }
    const auto frame = ReadFirstFrame();
    if (!frame) {
        ZEL_TRACE("Zarquin", 4, "Unable to read ProRes bitstream information.");
        return false;
    }
    if (!header.AnalyzeFrame(frame->GetData(), static_cast<int>(size))) {
        ZEL_TRACE("Zarquin", 4, "Unable to analyze ProRes bitstream.");
        return false;
    }
    return true;
}

// Decides whether the picture has alpha. The stream's flag stands for 4:2:2 and where the
// descriptor is not CDCI; otherwise the file can overrule it.
bool ProResEssenceDescriptor::SettleAlpha(const ProResHeaderInfo& header, bool& canPassThrough) {
    bool hasAlpha = header.HasAlpha();
    const auto* cdci = GetPictureDescriptorAs<Structural::CDCIEssenceDescriptor>();
    if (cdci && !header.Is422()) {
        // By default the alpha of a 4:4:4 stream is dropped unless the file gives a depth for it,
        // with one writer exempt. The depth is looked at afterwards so that it overrides both: 0
        // means no alpha and any other value means alpha, even against the stream's flag.
        if (IsFlagSet("Zarquin.RequireProResAlphaDepth", true) && !mFileContext->mCompanyName.starts_with(u"Quivra"))
            hasAlpha = false;
        if (cdci->alphaSampleDepth()) hasAlpha = cdci->alphaSampleDepth()->value() != 0;
    }
    // Otherwise the value for unknown alpha from AnalyzePictureDescriptor remains.
    if (hasAlpha) mVideoInfo.alpha = 1;
    if (hasAlpha != header.HasAlpha()) {
        ZEL_TRACE("ZarquinProRes", 6,
                  "ProRes bitstream alpha flag does not match file metadata.  Smart rendering disabled for this "
                  "source.");
        canPassThrough = false;
    }
    return hasAlpha;
}

// The stream wins over the label. A mismatch replaces the codec by a fixed one of the right
// chroma, whatever the label's quality: a label for "ap4x" with a 4:2:2 stream ends as "apcn".
void ProResEssenceDescriptor::SettleChroma(const ProResHeaderInfo& header, bool flavourIs444, bool hasAlpha,
                                           bool& canPassThrough) {
    const bool is444 = !header.Is422();
    const char* note = nullptr;
    if (is444 != flavourIs444) {
        note = "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_ProResFound422= (detected 422)";
        if (is444)
            note = hasAlpha
                       ? "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_ProResFound444WithAlpha= (detected "
                         "444 with alpha)"
                       : "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_ProResFound444= (detected 444)";
        // OfferFormats hands this codec to ChoosePixelFormats and CanDecodeProResDecimated, so it
        // has to fit the real chroma by then.
        mVideoInfo.subtypeCode = mCodec = is444 ? "ap4h"_codec : "apcn"_codec;
        ZEL_TRACE("ZarquinProRes", 6,
                  "ProRes color subsampling does not match the codec type.  Smart rendering disabled for this source.");
        canPassThrough = false;
    } else if (hasAlpha) {
        // Reached only if the chroma agrees; the mismatch note for 4:4:4 already mentions alpha.
        note = "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_ProResFoundAlpha= (detected alpha)";
    }
    if (note) mAnalysisText += Localizer::Get().Lookup(note);
}

void ProResEssenceDescriptor::DescribeFields(const ProResHeaderInfo& header, bool& canPassThrough) {
    constexpr uint8_t kUnknownMode = 255;
    mAnalysisText += Localizer::Get().Lookup(
        mVideoInfo.fieldType != 0
            ? "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_FieldTypeInterlaced=^nInterlaced"
            : "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_FieldTypeProgressive=^nProgressive");
    const auto mode = static_cast<uint8_t>(header.GetInterlaceMode());
    // The file's side is 0 for progressive, 1 for upper and 2 for lower field first. The numbers
    // are compared directly, so 1 against 2 is a mismatch although both are interlaced. An unknown
    // mode does not prevent a copy.
    if (mode == kUnknownMode || mode == mVideoInfo.fieldType) return;
    mAnalysisText += Localizer::Get().Lookup(
        "$$$/Halvorn/Importers/Zarquin/ProResEssenceDescriptor_MisMatchedPayload= (Field type mismatch detected)");
    ZEL_TRACE("ZarquinProRes", 6,
              "ProRes field type " << header.GetInterlaceMode()
                                   << " does not match file metadata.  Smart rendering disabled for this source.");
    canPassThrough = false;
}

// Decides whether Rec 601 applies. Primaries from the file win over the header, and a conflict
// between them is only traced; if they are unspecified the header decides.
bool ProResEssenceDescriptor::SettleMatrix(const ProResHeaderInfo& header, bool& canPassThrough) {
    constexpr uint32_t kFileInfoCode = 2, kRec601Pal = 5, kRec601Ntsc = 6;
    constexpr int32_t kTallestStandardDefinition = 576;
    mHostFileInfoCode = kFileInfoCode;
    ReadColorDescription();
    uint32_t primaries, transfer, matrix;
    GetColorDescription(primaries, transfer, matrix);
    mBitstreamMatrix = header.GetMatrix();
    bool isRec601 = header.IsRec601();
    if (primaries != kColorUnspecified) {
        isRec601 = primaries == kRec601Pal || primaries == kRec601Ntsc;
        if (header.HasColorInfo() && header.IsRec601() != isRec601)
            ZEL_TRACE("Zarquin", 5, "Color Primaries mismatch detected.  Using wrapper value " << primaries);
    }
    // Rec 601 is expected up to 576 rows and not above. So 1080 rows with it and 486 rows without
    // it both rule out a copy, yet the result itself is kept.
    if (isRec601 != (mVideoInfo.height <= kTallestStandardDefinition)) {
        ZEL_TRACE("ZarquinProRes", 6,
                  "Unexpected Rec 601 for ProRes media of height " << int32_t{mVideoInfo.height}
                                                                   << ".  Smart rendering disabled for this source.");
        canPassThrough = false;
    }
    return isRec601;
}

void ProResEssenceDescriptor::OfferFormats(const ProResHeaderInfo& header, bool hasAlpha, bool isRec601) {
    constexpr int32_t kLevels = 4;
    const int32_t width = mVideoInfo.width, height = mVideoInfo.height;
    std::vector<VmPixelFormat> formats;
    ProResPixelFormatHelper::ChoosePixelFormats(mProResFormats, mCodec, header.Is422(), hasAlpha, isRec601, formats);
    // The list is ordered best first and has at least two entries for every choice, so front() is
    // valid.
    mPixelFormat = formats.front();
    for (const VmPixelFormat format : formats) {
        for (int32_t level = 0; level < kLevels; ++level) {
            // Level 0 is accepted in all cases, so each format is offered at full size. For 1920
            // by 1080 and an 8-bit format without alpha, 960 by 540 and 480 by 270 follow; level 3
            // would have 135 rows, an odd number, and ends the loop.
            if (!CanDecodeProResDecimated(mCodec, QB::SDKToBEPixelFormat(format), width, height, level)) break;
            mDecodeFormats.push_back({width >> level, height >> level, format});
        }
    }
}

} // namespace Zarquin
