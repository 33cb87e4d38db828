/*
 * Holds what the codec families share when they describe the picture of an MXF file: label
 * matching, picture size and pixel aspect, the frame index, and reading the first frame. A
 * default-constructed object has no file context and serves for Matches, while the second
 * constructor binds a descriptor to one file. The size helpers change mVideoInfo and then
 * recompute the pixel aspect, which depends on mAspectRatio. Reading the first frame goes through
 * mSupport, and without it yields nothing.
 */
#include "Codecs/EssenceDescriptor.h"

#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/PictureCodingLabels.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <limits>
#include <new>

namespace Zarquin {

using MSDK::Pro::Types::Rational;
using zelcore::allocator::RecycledMemory;

EssenceDescriptor::EssenceDescriptor() : mVideoInfo(), mEditRate(1, 1), mAspectRatio(1, 1) {}

// The aspect ratio starts as 0/1, which UpdatePixelAspect treats as unknown and answers with
// square pixels.
EssenceDescriptor::EssenceDescriptor(const EssenceFileContext& context, const host::VideoInformationRecord& videoInfo,
                                     std::shared_ptr<IEssenceDescriptorSupport> support)
    : mFileContext(std::make_unique<const EssenceFileContext>(context)),
      mSupport(std::move(support)),
      mVideoInfo(videoInfo),
      mEditRate(1, 1),
      mAspectRatio(0, 1) {}

EssenceDescriptor::~EssenceDescriptor() = default;

bool EssenceDescriptor::Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const {
    const std::u16string coding = pictureCoding.toString();
    return std::ranges::any_of(mAcceptedLabels, [&](const auto& label) { return LabelTextEquals(label, coding); });
}

// Cuts padding rows off the height: stored 1088 and display 1080 give 1080. Where the picture is
// stored in halves, 544 and 540 also give 1080. The result is the stored height as written, not
// doubled, or 0 if neither a display nor a sampled height is known.
uint32_t EssenceDescriptor::AdjustForDisplayHeight() {
    const auto& picture = *mFileContext->mPictureDescriptor;
    const auto displayHeight = ValueOr(picture.displayHeight(), ValueOr(picture.sampledHeight(), uint32_t{0}));
    if (displayHeight == 0) return 0;
    const auto storedHeight = ValueOr(picture.storedHeight(), uint32_t{0});
    if (storedHeight > displayHeight) {
        mVideoInfo.height = static_cast<int32_t>(mIsStoredInHalves ? 2 * displayHeight : displayHeight);
        UpdatePixelAspect();
    }
    return storedHeight;
}

void EssenceDescriptor::UpdatePixelAspect() {
    constexpr int64_t kLargest = 10000;
    const int64_t a = mAspectRatio.numerator(), b = mAspectRatio.denominator();
    const int64_t width = mVideoInfo.width, height = mVideoInfo.height;
    MSDK::Pro::Templates::Rational<int64_t> aspect(1, 1);
    // A 16:9 picture of 1440x1080 gives 17280/12960, which is 4:3. If a side or a term of the
    // ratio is missing, 1/1 stays, and the division below is not reached with a zero.
    if (a >= 1 && b >= 1 && width >= 1 && height >= 1) aspect = {height * a, width * b};

    int64_t numerator = aspect.numerator(), denominator = aspect.denominator();
    if (numerator > kLargest || denominator > kLargest) {
        const double exact =
            static_cast<double>(a) / static_cast<double>(b) * static_cast<double>(height) / static_cast<double>(width);
        // Terms that are too large are replaced by a fraction over 10000, cut off and not rounded:
        // 4:3 becomes 13333/10000.
        numerator = static_cast<int64_t>(exact * kLargest);
        denominator = kLargest;
    }
    mVideoInfo.pixelAspectNum = static_cast<uint32_t>(numerator);
    mVideoInfo.pixelAspectDen = static_cast<uint32_t>(denominator);
}

void EssenceDescriptor::TakeStreamWidth(int64_t width) {
    constexpr int64_t kMacroblock = 16;
    const int64_t rounded = (width + kMacroblock - 1) / kMacroblock * kMacroblock;
    // The stream's width is taken only if the known width is that value rounded up to whole
    // macroblocks. A stream width of 1912 replaces 1920, but does not replace 1936.
    if (width < 1 || width == rounded || rounded != mVideoInfo.width) return;
    mVideoInfo.width = static_cast<int32_t>(width);
    UpdatePixelAspect();
}

void EssenceDescriptor::IndexFramesOfSize(int64_t frameSize, bool hasParameterSets) {
    // The frames before the track origin are stored too, so the index has to count them: duration
    // 100 and origin 10 make 110. The minimum keeps this sum from overflowing.
    const int64_t hidden = mDuration > 0 ? std::min(mTrackOrigin, INT64_MAX - mDuration) : 0;
    int64_t stored = mDuration + hidden;
    mRawFrameIndex = MakeConstantFrameIndex(mSupport.get(), stored, frameSize, hasParameterSets);
    // Takes the hidden frames off again. If fewer frames are stored than are hidden, the duration
    // becomes 0 and not negative.
    mDuration = stored - std::clamp<int64_t>(stored, 0, hidden);
}

void EssenceDescriptor::AddHalfSizeDecodeFormat(VmPixelFormat pixelFormat) {
    // Odd sides have no exact half, so such pictures get no half-size format.
    if (mVideoInfo.width % 2 == 0 && mVideoInfo.height % 2 == 0)
        mDecodeFormats.push_back({mVideoInfo.width / 2, mVideoInfo.height / 2, pixelFormat});
}

bool EssenceDescriptor::LocateFirstFrame(uint64_t& size) {
    constexpr uint64_t kLargestFrame = uint64_t{1} << 30;
    // Also sets mFirstFramePosition, which ReadFirstFrame needs for its read.
    return mSupport && mSupport->GetFrameInfo(0, size, mFirstFramePosition) && size <= kLargestFrame;
}

std::shared_ptr<RecycledMemory> EssenceDescriptor::ReadFirstFrame() {
    uint64_t size = 0;
    if (!LocateFirstFrame(size)) return {};
    // A frame larger than the picture size makes plausible is read only up to that limit, so the
    // buffer may hold just its beginning.
    size = std::min(size, GetLargestFrameSize(mVideoInfo.width, mVideoInfo.height));
    std::shared_ptr<RecycledMemory> frame;
    try {
        frame = RecycledMemory::Create(size);
    } catch (const std::bad_alloc&) {
        zelcore::debug::ReportFailedCondition("EssenceDescriptor", __LINE__,
                                              "Zarquin::EssenceDescriptor::ReadFirstFrame", "testFrame",
                                              "no memory for the first frame");
        return {};
    }
    return mSupport->RawMediaRead(frame->GetData(), size, static_cast<int64_t>(mFirstFramePosition)) ? frame : nullptr;
}

std::u16string EssenceDescriptor::DescribeMegabits(uint32_t bitRate) {
    // Adding half a million rounds to the nearest megabit, so 1500000 gives 2. The sum is made in
    // 64 bits because it could exceed 32.
    return zelcore::string::Std8ToUTF16String(std::to_string((uint64_t{bitRate} + 500000) / 1000000));
}

uint32_t EssenceDescriptor::BitRateForFrameSize(uint64_t frameSize) const {
    const int64_t numerator = mEditRate.numerator(), denominator = mEditRate.denominator();
    if (numerator <= 0 || denominator <= 0) return 0;
    // Whole bytes per second are computed first, then turned into bits: 25/1 and 250000 bytes give
    // 6250000, hence 50000000.
    return static_cast<uint32_t>(static_cast<uint64_t>(numerator) * frameSize / static_cast<uint64_t>(denominator)) * 8;
}

uint64_t GetLargestFrameSize(int64_t width, int64_t height) {
    // A small picture may be larger than its metadata say.
    constexpr int64_t kAlways = 16 << 20, kBytesOfPixel = 8, kLargest = std::numeric_limits<int32_t>::max();
    const int64_t pixels = std::clamp<int64_t>(width, 0, kLargest) * std::clamp<int64_t>(height, 0, kLargest);
    // 1920x1080 needs 16588800 bytes and is raised to 16 MiB, while 3840x2160 gets 66355200.
    // Limiting the pixels before the multiplication keeps it within 64 bits.
    return std::clamp(std::min(pixels, kLargest) * kBytesOfPixel, kAlways, kLargest);
}

} // namespace Zarquin
