/*
 * Turns the picture descriptor of a file into the size, field order, aspect, depth and rate that
 * the codec analyses start from. AnalyzePictureDescriptor first decides whether frames are stored
 * in two halves, because FindSize needs that to double the height, and then corrects size and
 * field type. A missing coding or sample rate or an unusable size makes it return false, in the
 * last case with some members already set.
 */
#include "Codecs/EssenceDescriptor.h"

#include "Codecs/PictureCodingLabels.h"
#include "FileModel/MXFSupport.h"
#include "Pakrill/HardwareDecode.h"
#include "mxf/StructuralMetadata.h"

namespace Zarquin {

namespace {

/// Values of the property FrameLayout.
constexpr uint32_t kFullFrame = 0, kSeparateFields = 1, kMixedFields = 3, kSegmentedFrame = 4, kUnknownLayout = 255;
constexpr int8_t kUpperFieldFirst = 1, kLowerFieldFirst = 2;

struct PictureSize {
    int64_t width, height;
};

/** Of frames in two parts the stored height is that of one part, but some writers give that of the frame. The shape of
 *  the pixels tells: where half the rows are missing they seem half as wide as they are. */
bool IsHeightOfHalf(const Structural::GenericPictureEssenceDescriptor& picture) {
    // aspect * height / width is the width of one pixel. At 16:9, 1920 by 540 gives 960, below 0.8
    // * 1920 = 1536, so it is half a frame; 1080 rows give 1920 and are not. A missing size
    // compares 0 with 0 and yields false.
    constexpr double kUsualAspect = 16.0 / 9, kNarrowestPixel = 0.8;
    const auto width = ValueOr(picture.storedWidth(), 0.0), height = ValueOr(picture.storedHeight(), 0.0);
    const auto* ratio = picture.aspectRatio();
    const bool isKnown = ratio && ratio->numerator() > 0 && ratio->denominator() > 0;
    const double aspect = isKnown ? static_cast<double>(ratio->numerator()) / ratio->denominator() : kUsualAspect;
    return aspect * height < kNarrowestPixel * width;
}

PictureSize FindSize(const Structural::GenericPictureEssenceDescriptor& picture, bool isInHalves) {
    const auto storedWidth = ValueOr(picture.storedWidth(), int64_t{0});
    const auto storedHeight = ValueOr(picture.storedHeight(), int64_t{0});
    if (picture.displayWidth() && picture.displayHeight()) {
        PictureSize size = {picture.displayWidth()->value(), picture.displayHeight()->value()};
        // Some writers give the display height of a field, others that of both.
        const bool isOneField =
            picture.storedHeight() && static_cast<float>(size.height) < 1.5f * static_cast<float>(storedHeight);
        // With a stored height of 540 the limit is 810: a display height of 540 is doubled, one of
        // 1080 is kept.
        if (isInHalves && isOneField) size.height *= 2;
        return size;
    }
    PictureSize size = {storedWidth, isInHalves ? 2 * storedHeight : storedHeight};
    // 1088 is 1080 rounded up to whole macroblocks of 16 rows.
    if (size.height == 1088) size.height = 1080;
    return size;
}

bool IsPictureSide(int64_t samples) { return samples >= 1 && samples <= 65535; }

} // namespace

bool EssenceDescriptor::AnalyzePictureDescriptor() {
    if (!mFileContext || !mFileContext->mPictureDescriptor) return false;
    const auto& picture = *mFileContext->mPictureDescriptor;
    const auto* coding = picture.pictureEssenceCoding();
    if (!coding || !picture.sampleRate()) return false;
    mPictureCodingLabel = coding->toString();
    if (mFileContext->mOperationalPatternKind == kOpAtom) mOpAtomKind = kCompanionsInSameFolder;

    constexpr uint16_t kPixelDepth = 32;
    constexpr uint8_t kUnknownAlpha = 5;
    auto& info = mVideoInfo;
    info.pixelDepth = kPixelDepth;
    info.alpha = kUnknownAlpha;
    info.alphaDetail = info.still = info.isSingleFrame = 0;
    info.isKnownCodec = info.isRendered = 1;

    const auto layout = ValueOr(picture.frameLayout(), kUnknownLayout);
    // The halves of a segmented frame belong to one progressive picture, so it gets 0 even if it
    // is stored in halves.
    info.fieldType = layout == kSeparateFields || layout == kMixedFields ? kUpperFieldFirst : 0;
    mIsStoredInHalves = (layout == kSeparateFields || layout == kSegmentedFrame) && IsHeightOfHalf(picture);
    PictureSize size = FindSize(picture, mIsStoredInHalves);
    // XDCAM HD says 1920 for pictures of 1440 wide pixels.
    if (size.width == 1920 && ValueOr(picture.storedWidth(), 0) == 1440 &&
        LabelTextEquals(mPictureCodingLabel, u"06.0e.2b.34.04.01.01.03.04.01.02.02.01.03.03.00"))
        size.width = 1440;
    // Without a layout the shape tells: nobody films that wide, so this is one field.
    if (layout == kUnknownLayout && static_cast<float>(size.width) >= 2.45f * static_cast<float>(size.height)) {
        // 1920 by 540 is about 3.56 to 1 and becomes 1080 rows; 1920 by 800 is 2.4 to 1 and stays.
        info.fieldType = kUpperFieldFirst;
        mIsStoredInHalves = true;
        size.height *= 2;
    }
    // Tested in 64 bits before the casts below; a missing size arrives here as 0.
    if (!IsPictureSide(size.width) || !IsPictureSide(size.height)) return false;
    info.width = static_cast<int32_t>(size.width);
    info.height = static_cast<int32_t>(size.height);
    // Dominance only refines a picture already held to be interlaced; without it the upper field
    // comes first.
    if (info.fieldType != 0 && picture.fieldDominance())
        info.fieldType = picture.fieldDominance()->value() == 1 ? kUpperFieldFirst : kLowerFieldFirst;

    mEditRate = *picture.sampleRate();
    if (picture.aspectRatio()) mAspectRatio = *picture.aspectRatio();
    UpdatePixelAspect();
    mIsOldMatroxFile =
        mFileContext->mCompanyName == u"Matrox Electronic" && ParseFloat(mFileContext->mVersionString) < 4.0f;
    mIsInterlaced = info.fieldType == kUpperFieldFirst || info.fieldType == kLowerFieldFirst;
    info.bitsPerComponent = GetComponentDepth(*mFileContext);
    mIsUHD = Pakrill::IsUHDResolution(static_cast<uint32_t>(size.width), static_cast<uint32_t>(size.height));
    return true;
}

// Call this only after AnalyzePictureDescriptor has succeeded, as the pointers are not tested
// again. A missing layout counts as separate fields here and so is not progressive.
bool EssenceDescriptor::HasProgressiveLayout() const {
    const auto layout = ValueOr(mFileContext->mPictureDescriptor->frameLayout(), kSeparateFields);
    return layout == kFullFrame || layout == kSegmentedFrame;
}

} // namespace Zarquin
