/*
 * Settles codec, pixel format, picture size, flags, bit rate and analysis text for MPEG-2 intra
 * pictures of the IMX kind. Analyze drives the steps and stops at the first that fails. The size
 * is corrected before FindBitRate runs, because that method uses width and height to limit how
 * much of the first frame it reads. A bit rate in the file's descriptor wins; otherwise the first
 * frame goes through a one-slice source to the stream analyser.
 */
#include "Codecs/CodecFamilies.h"

#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/PictureCodingLabels.h"
#include "mxf/GenericContainer.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <string_view>

namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;
using MSDK::Pro::DataIO::Slice;

namespace {

/// Hands a frame to the stream analyser in one piece.
class MySliceSource final : public MSDK::Pro::DataIO::SliceSource {
public:
    explicit MySliceSource(std::unique_ptr<Slice> frame) : mFrame(std::move(frame)) {}
    std::unique_ptr<Slice> NextSlice() override {
        // The size is noted before the slice is moved out. Later calls return null and leave the
        // count alone, so it also serves AtEnd as the sign of delivery.
        if (mFrame) mDelivered = mFrame->size();
        return std::move(mFrame);
    }
    uint64_t Position() const override { return mDelivered; }
    bool AtEnd() const override { return mDelivered != 0; }
    uint64_t TotalSize() const override { return 0; }

private:
    std::unique_ptr<Slice> mFrame;
    uint64_t mDelivered = 0;
};

// Last two bytes of the picture coding label, which Analyze appends to the common fourteen. The
// ends are distinct, so a label matches one row at most.
constexpr struct {
    std::u16string_view labelEnd;
    const char* description;
} kFormats[] = {
    {u"01.05", "$$$/Halvorn/Importers/Zarquin/IMXEssenceDescriptor/30=IMX 30^n"},
    {u"01.06", "$$$/Halvorn/Importers/Zarquin/IMXEssenceDescriptor/30=IMX 30^n"},
    {u"01.03", "$$$/Halvorn/Importers/Zarquin/IMXEssenceDescriptor/40=IMX 40^n"},
    {u"01.04", "$$$/Halvorn/Importers/Zarquin/IMXEssenceDescriptor/40=IMX 40^n"},
    {u"01.01", "$$$/Halvorn/Importers/Zarquin/IMXEssenceDescriptor/50=IMX 50^n"},
    {u"01.02", "$$$/Halvorn/Importers/Zarquin/IMXEssenceDescriptor/50=IMX 50^n"},
    {u"02.00", "$$$/Halvorn/Importers/Zarquin/IMXEssenceDescriptor/k422P_ML_IFRAME_UID=MPEG-2 422P ML I-Frame^n"},
    {u"00.00", "$$$/Halvorn/Importers/Zarquin/IMXEssenceDescriptor/k422P_ML_UID=MPEG-2 422P ML^n"},
};

/// Whether the file wraps its essence as D-10 tapes do, whose sound is AES3.
bool IsD10Container(const Structural::SourcePackage& package) {
    const auto* file = dynamic_cast<const Structural::FileDescriptor*>(package.descriptor());
    if (const auto* multiple = dynamic_cast<const Structural::MultipleDescriptor*>(file)) {
        // Cleared so that the loop looks for the first sub-descriptor that is a file descriptor.
        // Left set, it would stop the loop at once and the outer descriptor's own container would
        // be tested.
        file = nullptr;
        for (uint32_t i = 0; !file && i < multiple->subDescriptorsCount(); ++i)
            file = dynamic_cast<const Structural::FileDescriptor*>(multiple->subDescriptor(i));
    }
    // Fourteen bytes are compared, so the last two of the label may vary.
    return file && file->essenceContainer() &&
           LabelStartsWith(*file->essenceContainer(), "06.0e.2b.34.04.01.01.01.0d.01.03.01.02.01");
}

} // namespace

bool IMXEssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    // Both conditions must hold: OP-Atom files of other writers and other Avid files go on.
    if (mFileContext->mOperationalPatternKind == kOpAtom &&
        mFileContext->mCompanyName.find(u"Avid") != std::u16string::npos)
        return false;
    mVideoInfo.subtypeCode = "MPEG"_codec;
    mCodec = "mp2i"_codec;
    mPixelFormat = "yuy2"_format;
    mHardwareVendor = kNoHardwareDecoder;
    AdjustForDisplayHeight();
    AdjustForStoredSize();
    if (IsD10Container(*mFileContext->mSourcePackage)) mStreamFlags |= kImx;
    if (!FindBitRate()) return false;

    // A label without a row adds no text but is still accepted.
    for (const auto& format : kFormats) {
        const auto label = std::u16string(u"06.0e.2b.34.04.01.01.01.04.01.02.02.01.02.").append(format.labelEnd);
        if (LabelTextEquals(mPictureCodingLabel, label))
            mAnalysisText += zelcore::config::Localizer::Get().Lookup(format.description);
    }
    return true;
}

void IMXEssenceDescriptor::AdjustForStoredSize() {
    constexpr int32_t kPrecision = 10000;
    const auto& picture = *mFileContext->mPictureDescriptor;
    const auto storedWidth = ValueOr(picture.storedWidth(), mVideoInfo.width);
    // Fewer stored columns than shown: the pixels are widened so that the picture keeps its shape.
    // With 16:9, 576 lines and 480 stored columns, 16/9 * 576 / 480 * 10000 gives 21333 over
    // 10000.
    if (storedWidth > 0 && storedWidth < mVideoInfo.width) {
        mVideoInfo.width = storedWidth;
        const double aspect = mAspectRatio.denominator() == 0
                                  ? 0.0
                                  : static_cast<double>(mAspectRatio.numerator()) / mAspectRatio.denominator();
        mVideoInfo.pixelAspectNum = static_cast<uint32_t>(aspect * mVideoInfo.height / storedWidth * kPrecision);
        mVideoInfo.pixelAspectDen = kPrecision;
    }
    // After the branch above the width equals the stored one, so only a picture narrower than 720
    // in a 720 wide store gets past here.
    if (storedWidth != 720 || mVideoInfo.width >= storedWidth) return;
    // The record shows the clean aperture; what is stored has the lines of the vertical blanking above the picture.
    mVideoInfo.width = 720;
    // Halves are counted together: 304 lines per field make 608, hence 576 picture lines. Other
    // heights stay as they are.
    const auto storedHeight = ValueOr(picture.storedHeight(), uint32_t{0}) * (mIsStoredInHalves ? 2 : 1);
    if (storedHeight == 512) mVideoInfo.height = 486;
    if (storedHeight == 608) mVideoInfo.height = 576;
}

bool IMXEssenceDescriptor::FindBitRate() {
    namespace DataIO = MSDK::Pro::DataIO;
    constexpr uint8_t kFirstVideoStream = 0xE0;
    uint64_t size = 0;
    // A missing first frame matters only without an MPEG-2 descriptor, as only then must it be
    // read.
    const bool hasFirstFrame = LocateFirstFrame(size);
    if (const auto* mpeg = GetPictureDescriptorAs<Structural::MPEG2VideoDescriptor>()) {
        mBitRate = ValueOr(mpeg->bitRate(), mBitRate);
        return true;
    }
    if (!hasFirstFrame) return false;
    // Bounds the allocation and the read, whatever size the file states.
    size = std::min(size, GetLargestFrameSize(mVideoInfo.width, mVideoInfo.height));
    const auto block = DataIO::Memory::MemoryBlockFactory::create(size);
    if (!mSupport->RawMediaRead(block->data(), size, static_cast<int64_t>(mFirstFramePosition))) return false;
    MSDK::Pro::GenericContainer::MPEG::MPEG2Video::MPEG2VideoEssenceAnalyzer analyzer(
        std::make_shared<MySliceSource>(std::make_unique<Slice>(block, 0, size)), false, kFirstVideoStream);
    // If the analyser finds no header, the earlier bit rate stays and the analysis still succeeds.
    if (analyzer.preload()) mBitRate = static_cast<uint32_t>(analyzer.bitrate());
    return true;
}

} // namespace Zarquin
