/*
 * Analyzes Sony X-OCN and ARRIRAW clips and answers the host's questions about their colour
 * spaces. Each Analyze sets codec and pixel format, reads what the clip's metadata offers and,
 * where the host manages colour, fills one list of colour spaces: the working list if the host
 * supports video ranges, else the source list. The Get methods later pick an entry of those lists
 * by the clip's settings, so Analyze must have run first and the order of the entries is part of
 * the contract.
 */
#include "Codecs/CodecFamilies.h"

#include "CameraRaw/ArriRawSourceSettings.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/PictureCodingLabels.h"
#include "Codecs/PixelFormatBitDepth.h"
#include "MetadataLookups.h"
#include "Quorbit/Quorbit.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <cstring>

namespace Zarquin {

using zelcore::config::Localizer;

namespace {

constexpr uint32_t kRec709 = 1, kSLog2 = 1000, kSLog3 = 1001;
constexpr uint32_t kSGamut = 1010, kSGamut3 = 1011, kSGamut3Cine = 1012;
constexpr uint32_t kArriLog = 1040, kArriWideLog = 1041;

/// Whether both ranges are full, as the pixel format or, where the host supports ranges, the host says.
struct Ranges {
    uint32_t range, secondRange;
};
// The attributes sit in the upper 32 bits of the format. A format without the video range bit
// gives 1 for range, and one without the YCbCr bit gives 1 for secondRange.
Ranges GetRanges(zelmediatypes::PixelFormat format) {
    using namespace zelmediatypes::PixelAttribute;
    if (QB::ColorSpaceUtils::IsVideoRangeSupportEnabled()) return {1, 1};
    const auto attributes = static_cast<uint32_t>(format >> 32);
    return {(attributes & kVideoRange) == 0, (attributes & kYCbCr) == 0};
}

/// What the host's colour record says of entries taken from a list.
constexpr uint32_t kGivenByCodes = 3;

// Leaves record untouched when the index is past the list, which includes an empty list.
bool Answer(const std::vector<host::ColorSpaceEntry>& entries, size_t index, host::ColorSpaceRecord& record) {
    if (index >= entries.size()) return false;
    record.kind = kGivenByCodes;
    record.color = entries[index];
    return true;
}

bool AnswerArriRaw(const std::vector<host::ColorSpaceEntry>& entries, std::span<const uint8_t> settings,
                   host::ColorSpaceRecord& record) {
    if (settings.empty() || !QB::ColorSpaceUtils::IsArriRawColorManaged()) return false;
    const uint32_t colorSpace = ReadArriRawSourceSettings(settings).mColorSpace;
    // A negative index would turn into a huge size_t here and be turned down by the range check in
    // Answer.
    return Answer(entries, static_cast<size_t>(ArriRawColorSpaceIndex(colorSpace)), record);
}

/// Sony's settings are one number, which counts the entries from their end.
bool AnswerSonyRaw(const std::vector<host::ColorSpaceEntry>& entries, std::span<const uint8_t> settings,
                   host::ColorSpaceRecord& record) {
    uint32_t choice = 0;
    if (settings.size() < sizeof(choice) || !QB::ColorSpaceUtils::IsPreNCMFeatureEnabled()) return false;
    // Copied rather than cast, because the settings are plain bytes with no promise of alignment.
    std::memcpy(&choice, settings.data(), sizeof(choice));
    // With the four entries that SonyXOCN_EssenceDescriptor::Analyze adds, choice 0 gives index 3,
    // Rec. 709, and choice 3 gives index 0, S-Gamut3.Cine. The comparison comes first to keep the
    // unsigned subtraction from wrapping.
    return choice < entries.size() && Answer(entries, entries.size() - 1 - choice, record);
}

} // namespace

// ---- Sony X-OCN

bool SonyXOCN_EssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    mVideoInfo.subtypeCode = "XOCN"_codec;
    mCodec = "sraw"_codec;
    mPixelFormat = "Bgrx"_format;
    mAnalysisText += Localizer::Get().Lookup(
        "$$$/Halvorn/Importers/Zarquin/SonyXOCN_EssenceDescriptor/kSonyXOCNDescription=Sony X-OCN");
    AddHalfSizeDecodeFormat(mPixelFormat);

    uint32_t cameraType = 0;
    // The camera type is optional: without it the decoder gets none of these three parameters and
    // the analysis still succeeds.
    if (mSupport && mSupport->LocateSonyRawColorMetadata(cameraType)) {
        mDecoderParameters.SetValue("SonyRawCameraType", static_cast<int32_t>(cameraType));
        mDecoderParameters.SetValue("ImageWidth", int32_t{mVideoInfo.width});
        mDecoderParameters.SetValue("ImageHeight", int32_t{mVideoInfo.height});
    }
    // The clip stays usable without colour management; no entries are added, and AnswerSonyRaw
    // turns down queries by the same test.
    if (!QB::ColorSpaceUtils::IsPreNCMFeatureEnabled()) return true;

    mIsColorManaged = true;
    const auto format = QB::SDKToBEPixelFormat(mPixelFormat);
    const uint32_t depth = GetPixelFormatBitDepth(format);
    const auto [range, secondRange] = GetRanges(format);
    // AnswerSonyRaw counts this order from the end, so a new row anywhere but at the front changes
    // the meaning of existing settings.
    constexpr struct {
        uint32_t primaries, transfer;
    } kColorSpaces[] = {{kSGamut3Cine, kSLog3}, {kSGamut3, kSLog3}, {kSGamut, kSLog2}, {kRec709, kRec709}};
    auto& entries = QB::ColorSpaceUtils::IsVideoRangeSupportEnabled() ? mWorkingColorSpaces : mSourceColorSpaces;
    for (const auto& [primaries, transfer] : kColorSpaces)
        entries.push_back({primaries, transfer, 0, depth, range, secondRange, 1});
    return true;
}

bool SonyXOCN_EssenceDescriptor::GetSourceColorSpace(std::span<const uint8_t> settings,
                                                     host::ColorSpaceRecord& record) const {
    return AnswerSonyRaw(mSourceColorSpaces, settings, record);
}

bool SonyXOCN_EssenceDescriptor::GetWorkingColorSpace(std::span<const uint8_t> settings,
                                                      host::ColorSpaceRecord& record) const {
    return AnswerSonyRaw(mWorkingColorSpaces, settings, record);
}

// ---- ARRIRAW

bool ArriRawEssenceDescriptor::Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const {
    if (LabelStartsWith(pictureCoding, "06.0e.2b.34.04.01.01.01.0f.01.02.02.01.01.01")) return true;
    // The prefix covers bytes 0 to 13, so index 14 is the first byte after it. Just the values 1
    // and 2 are accepted there; the last byte is free.
    if (LabelStartsWith(pictureCoding, "06.0e.2b.34.04.01.01.01.04.01.02.01.02.01") &&
        (pictureCoding[14] == 1 || pictureCoding[14] == 2))
        return true;
    // Compared as a whole, unlike the two prefixes above. It differs from the first of them in
    // byte 7, 0d for 01, and in byte 14, 02 for 01.
    constexpr MSDK::Pro::Types::UniversalLabel kHighDensity{"06.0e.2b.34.04.01.01.0d.0f.01.02.02.01.01.02.00"};
    return pictureCoding == kHighDensity; // its pictures are refused one by one
}

bool ArriRawEssenceDescriptor::Analyze() {
    mVideoInfo.subtypeCode = "ARRI"_codec;
    mCodec = "arri"_codec;
    mPixelFormat = "BGrx"_format;
    mAnalysisText += Localizer::Get().Lookup("$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeARRIRAW=ARRIRAW^n");
    // The support object is required here, unlike for X-OCN, since the clip reader, the frame
    // position and the settings all come through it.
    if (!AnalyzePictureDescriptor() || !mSupport) return false;
    if (!mSupport->CreateArriMxfClipReader()) {
        ZEL_TRACE("Zarquin", 4, "Failed to read the ARRIRAW Color Processing Metadata.");
        return false;
    }
    uint64_t frameSize = 0;
    // If the frame cannot be located, analysis goes on without bit rate or index. If it is located
    // but its data cannot be read, the clip is refused. The size of frame 0 serves for the whole
    // index.
    if (mSupport->GetFrameInfo(0, frameSize, mFirstFramePosition)) {
        mBitRate = BitRateForFrameSize(frameSize);
        if (!HasFirstFrame(frameSize)) return false;
        IndexFramesOfSize(static_cast<int64_t>(frameSize));
    }

    uint32_t containerKind = 0;
    if (MXFUtils::FindArriRawEssenceContainer(mFileContext->mPreface, &containerKind)) {
        constexpr uint32_t kSmpteContainer = 2;
        if (containerKind == kSmpteContainer) mArriRawContainerFlag = true;
        if (const auto* offset = mFileContext->mPictureDescriptor->imageStartOffset()) {
            ZEL_TRACE("Zarquin", 8, "Image Start Offset " << offset->value());
            mSupport->SetStoredOption(offset->value());
        }
    }
    if (!mSupport->ResetArriRawSettingsFromFile()) return false;

    const int32_t width = mVideoInfo.width, height = mVideoInfo.height;
    mDecodeFormats.push_back({width, height, mPixelFormat});
    mDecodeFormats.push_back({width / 2, height / 2, mPixelFormat});
    // Comes after the settings were reset from the file, because it asks the support object for
    // the colour space they hold.
    ListColorSpaces();
    mChromaSubsampling = GetChromaSubsamplingText(GetChromaSubsamplingKind(*mFileContext));
    return true;
}

/// Its end tells. These frames are large, and each brings the decoder all that it needs.
bool ArriRawEssenceDescriptor::HasFirstFrame(uint64_t size) const {
    // Reading the last byte is enough to show that the frame reaches its stated end: position 1000
    // and size 500 read byte 1499. A size above the largest possible frame is cut down for this
    // test only, as the caller keeps its own value. Size 0 is turned down before size - 1 could
    // wrap.
    size = std::min(size, GetLargestFrameSize(mVideoInfo.width, mVideoInfo.height));
    uint8_t last;
    return size > 0 && mSupport->RawMediaRead(&last, 1, static_cast<int64_t>(mFirstFramePosition + size - 1));
}

void ArriRawEssenceDescriptor::ListColorSpaces() {
    constexpr uint32_t kLog = 2, kWideLog = 8;
    if (!QB::ColorSpaceUtils::IsArriRawColorManaged()) return;
    mIsColorManaged = true;
    // Without the feature the host gets the plain log space whatever the settings say; with it,
    // just the value 8 selects the wide one.
    const uint32_t colorSpace =
        QB::ColorSpaceUtils::IsPreNCMFeatureEnabled() ? mSupport->GetArriRawSourceSettings() : kLog;
    const uint32_t camera = colorSpace == kWideLog ? kArriWideLog : kArriLog;
    const auto format = QB::SDKToBEPixelFormat(mPixelFormat);
    const uint32_t depth = GetPixelFormatBitDepth(format);
    const auto [range, secondRange] = GetRanges(format);
    const bool hostKnowsRanges = QB::ColorSpaceUtils::IsVideoRangeSupportEnabled();
    auto& entries = hostKnowsRanges ? mWorkingColorSpaces : mSourceColorSpaces;
    // The camera's space must stay first and Rec. 709 second, since ArriRawColorSpaceIndex yields
    // positions in this list. The camera code serves as both primaries and transfer.
    entries.push_back({camera, camera, 0, depth, range, secondRange, 1});
    entries.push_back({kRec709, kRec709, 0, depth, range, secondRange, hostKnowsRanges});
}

bool ArriRawEssenceDescriptor::GetSourceColorSpace(std::span<const uint8_t> settings,
                                                   host::ColorSpaceRecord& record) const {
    return AnswerArriRaw(mSourceColorSpaces, settings, record);
}

bool ArriRawEssenceDescriptor::GetWorkingColorSpace(std::span<const uint8_t> settings,
                                                    host::ColorSpaceRecord& record) const {
    return AnswerArriRaw(mWorkingColorSpaces, settings, record);
}

} // namespace Zarquin
