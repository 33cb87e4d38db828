/*
 * Analyses DV, DVCPRO and DV 100 essence, whose frame size follows from the flavour rather than
 * from the file. ReadFlavour finds the row of kFlavours for the picture coding label and sets
 * pixel format, subtype and aspect. Analyze derives dimensions, frame size, bit rate and index
 * from that format, then reads one frame of that size. ReadRecordingPacks looks in it for pulldown
 * and for frames stored in pairs, and for the latter halves edit rate and duration. The order is
 * fixed, as each step uses members set by the one before.
 */
#include "Codecs/CodecFamilies.h"

#include "Clips/P2ClipXml.h"
#include "Codecs/DvFrame.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/PictureCodingLabels.h"
#include "Quorbit/Quorbit.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Memory.h"
#include "zelcore/Strings.h"
#include "zelmediatypes/Time.h"

#include <algorithm>
#include <iterator>

namespace Zarquin {

using namespace zelmediatypes;

namespace {

constexpr const char* kDV25 = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeDV25=DV 25^n";
constexpr const char* kDVCPRO25 = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeDVCPRO25=DVCPRO 25^n";
constexpr const char* kDVCPRO50 = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeDVCPRO50=DVCPRO 50^n";
constexpr const char* kDV100 = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeDV100=DV 100^n";

constexpr std::u16string_view kDvLabelStart = u"06.0e.2b.34.04.01.01.01.04.01.02.02.02.";
// Named apart from the table because ReadFlavour also assigns this label by the shape of the
// picture.
constexpr std::u16string_view kDvcproHD1080i50 = u"02.06.00";

struct DvFlavour {
    std::u16string_view labelEnd; ///< behind `kDvLabelStart`
    uint8_t container;            ///< byte of the essence-container label that stands for it; 0 for none
    VmPixelFormat pixelFormat;
    uint32_t subtype;
    // The first is for 4:3 and anything else that isn't exactly 16:9. The high-definition rows
    // repeat one value, so the choice makes no difference there.
    PixelAspectRatio aspect, wideAspect;
    bool isStandardDefinition;
    const char* description;
};
// Each label end occurs once, but a container of 0 occurs in more than one row and must not be
// searched for.
constexpr DvFlavour kFlavours[] = {
    {u"01.01.00", 0x40, "dvn2"_format, "dsvn"_codec, kPixelAspectRatio_DVNTSC, kPixelAspectRatio_DVNTSCWide, true,
     kDV25},
    {u"02.01.00", 0, "dvn2"_format, "dsvn"_codec, kPixelAspectRatio_DVNTSC, kPixelAspectRatio_DVNTSCWide, true,
     kDVCPRO25},
    {u"02.03.00", 0x50, "dvn5"_format, "dvn5"_codec, kPixelAspectRatio_DVNTSC, kPixelAspectRatio_DVNTSCWide, true,
     kDVCPRO50},
    {u"01.02.00", 0x41, "dvp2"_format, "dsvp"_codec, kPixelAspectRatio_DVPAL, kPixelAspectRatio_DVPALWide, true, kDV25},
    {u"02.02.00", 0, "dvp2"_format, "dsvp"_codec, kPixelAspectRatio_DVPAL, kPixelAspectRatio_DVPALWide, true,
     kDVCPRO25},
    {u"02.04.00", 0x51, "dvp5"_format, "dvp5"_codec, kPixelAspectRatio_DVPAL, kPixelAspectRatio_DVPALWide, true,
     kDVCPRO50},
    {u"02.05.00", 0x60, "dvn1"_format, "dvn1"_codec, kPixelAspectRatio_DVCProHD, kPixelAspectRatio_DVCProHD, false,
     kDV100},
    {kDvcproHD1080i50, 0x61, "dvp1"_format, "dvp1"_codec, kPixelAspectRatio_HDAnamorphic1080,
     kPixelAspectRatio_HDAnamorphic1080, false, kDV100},
    {u"02.07.00", 0x62, "dvn7"_format, "dvn7"_codec, kPixelAspectRatio_HDAnamorphic1080,
     kPixelAspectRatio_HDAnamorphic1080, false, kDV100},
    {u"02.08.00", 0x63, "dvp7"_format, "dvp7"_codec, kPixelAspectRatio_HDAnamorphic1080,
     kPixelAspectRatio_HDAnamorphic1080, false, kDV100},
};

std::u16string LabelOf(std::u16string_view labelEnd) { return std::u16string(kDvLabelStart).append(labelEnd); }

/// The host's name of a frame's place in the pattern of 24 pictures over 30 frames.
uint32_t PulldownPhase(uint8_t place, bool isAlternate) {
    // Place 0 gives 5 in the standard pattern and 7 in the alternate one, place 4 gives 4 or 6.
    // Anything above 4 gives 0.
    constexpr uint32_t kStandard[] = {5, 1, 2, 3, 4}, kAlternate[] = {7, 8, 9, 10, 6};
    return place >= std::size(kStandard) ? 0 : (isAlternate ? kAlternate : kStandard)[place];
}

} // namespace

// Accepts the container label too, as some files carry it where the picture coding is expected;
// ReadFlavour later turns it into a coding label.
bool DVEssenceDescriptor::Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const {
    uint8_t unused = 0;
    return EssenceDescriptor::Matches(pictureCoding) || MatchDvContainerLabel(pictureCoding, unused);
}

bool DVEssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    mStreamFlags |= kPassedThrough;
    // Must precede the size computation, which rests on the pixel format set here.
    ReadFlavour();
    if (IsThirdPartyOpAtom(*mFileContext)) {
        mOpAtomKind = kCompanionsOnP2Card;
        if (mSupport) mAnalysisText += GetP2MetadataDetails(mSupport->GetFilePath(), mP2ClipName);
    }

    const PixelFormat format = QB::SDKToBEPixelFormat(mPixelFormat);
    int32_t width = mVideoInfo.width, height = mVideoInfo.height;
    // Works on local copies and may change both, so the result is written back to mVideoInfo.
    FixedSizedFormatDimensions(format, width, height);
    mVideoInfo.width = width;
    mVideoInfo.height = height;
    // This computed size, not the stored one, serves the bit rate, the index and the read below.
    // The stored size is fetched only because the frame's position comes with it.
    const uint64_t frameSize = PixelFormatSize(format, width, height);
    mBitRate = BitRateForFrameSize(frameSize);
    IndexFramesOfSize(static_cast<int32_t>(frameSize));

    uint64_t storedSize = 0;
    if (!mSupport || !mSupport->GetFrameInfo(0, storedSize, mFirstFramePosition)) return false;
    const auto frame = zelcore::allocator::RecycledMemory::Create(frameSize);
    if (!mSupport->RawMediaRead(frame->GetData(), frameSize, static_cast<int64_t>(mFirstFramePosition))) return false;
    // An empty frame is not searched, but the analysis still succeeds.
    if (frameSize > 0) ReadRecordingPacks({frame->GetData(), static_cast<int32_t>(frameSize)});
    return true;
}

void DVEssenceDescriptor::ReadFlavour() {
    uint8_t container = 0;
    if (MatchDvContainerLabel(*mFileContext->mPictureCoding, container)) {
        const auto named = std::ranges::find(kFlavours, container, &DvFlavour::container);
        // A match without a specific byte gives 0, which would otherwise find the first row that
        // has no container byte and so pick a wrong flavour. For example, 0x60 leads to the label
        // ending in 02.05.00.
        if (container != 0 && named != std::end(kFlavours)) mPictureCodingLabel = LabelOf(named->labelEnd);
    }
    // Some writers label 1080i50 as another kind, but only this one stores 1440 samples in a line.
    if (ValueOr(mFileContext->mPictureDescriptor->storedWidth(), 0) == 1440 && mVideoInfo.width == 1920 &&
        mVideoInfo.height == 1080 && mEditRate == MSDK::Pro::Types::Rational(25, 1))
        mPictureCodingLabel = LabelOf(kDvcproHD1080i50);

    const auto flavour = std::ranges::find_if(
        kFlavours, [&](const DvFlavour& row) { return LabelTextEquals(mPictureCodingLabel, LabelOf(row.labelEnd)); });
    // With an unknown label the values from AnalyzePictureDescriptor stay as they are.
    if (flavour == std::end(kFlavours)) return;
    mPixelFormat = flavour->pixelFormat;
    mVideoInfo.subtypeCode = flavour->subtype;
    const bool isWide = mAspectRatio == MSDK::Pro::Types::Rational(16, 9);
    const PixelAspectRatio& aspect = isWide ? flavour->wideAspect : flavour->aspect;
    mVideoInfo.pixelAspectNum = aspect.GetNumerator();
    mVideoInfo.pixelAspectDen = aspect.GetDenominator();
    mAnalysisText += zelcore::config::Localizer::Get().Lookup(flavour->description);
    // In standard definition a field type of 0 is kept and any other becomes 2, whatever order the
    // metadata named.
    if (flavour->isStandardDefinition && mVideoInfo.fieldType != 0) mVideoInfo.fieldType = 2;
}

void DVEssenceDescriptor::ReadRecordingPacks(const CDVFrame& frame) {
    // Taken before the edit rate is changed at the end, and without its denominator: 30000/1001 is
    // recognised below, 30/1 is not.
    const int32_t rate = mEditRate.numerator();
    const bool is525Lines = mPixelFormat == "dvn2"_format || mPixelFormat == "dvn5"_format ||
                            mPixelFormat == "dvn7"_format || mPixelFormat == "dvn1"_format;
    if (is525Lines && (rate == 30000 || rate == 60000)) {
        bool isAlternate = false;
        const bool has24p = ReadDv24pPulldownFlag(frame, isAlternate);
        if (has24p) {
            mVideoInfo.hasPulldown = 1;
            // The fourth byte of the pack holds the frame's place. The dvn7 format uses the
            // alternate numbering even when the flag doesn't ask for it.
            mVideoInfo.pulldownPhase =
                PulldownPhase(FindDv24pPack(frame)[3], isAlternate || mPixelFormat == "dvn7"_format);
        }
        const uint8_t* pack = FindDvPack(frame, [](const uint8_t* p) { return p[0] == kDvRecordingPack; });
        // The top bit of the pack's second byte sets the field type to 0, unless pulldown was
        // found, in which case the type is left alone.
        if (pack && (pack[1] & 0x80) && !has24p) mVideoInfo.fieldType = 0;
    }

    // Cleared first, so that the early return leaves a definite answer for the other formats.
    mDVFieldPairs = false;
    if (mPixelFormat != "dvn7"_format && mPixelFormat != "dvp7"_format) return;
    const int64_t duration = ReadDvFrameDuration(frame);
    // The stream runs at twice the rate that the recording names, so two stored frames make one
    // picture: 60000 with a duration for 24000/1001 or 30000/1001, or 50 with one for 25.
    mDVFieldPairs = (rate == 60000 && (duration == kDvDuration24000_1001 || duration == kDvDuration30000_1001)) ||
                    (rate == 50 && duration == kDvDuration25);
    if (!mDVFieldPairs) return;
    // Turns 60000/1001 into 30000/1001 and 50/1 into 25/1. The duration is halved with it, so 600
    // stored frames count as 300.
    mEditRate = {rate / 2, mEditRate.denominator()};
    if (mDuration > 0) mDuration /= 2; // it may be unknown
}

} // namespace Zarquin
