/*
 * Judges in stored order whether each picture came out whole, which takes more than its own
 * decoding: what it refers to must have been decoded too. IsNextWhole is called once for each
 * picture, in order, and carries losses forward until key frames end them. IsReferredTo decides
 * whether a lost picture harms others, from the index's prediction flags first and the NAL headers
 * after that.
 */
#include "Decoding/PictureReferences.h"

#include "Codecs/FourCharacterCodes.h"
#include "Codecs/NalUnits.h"
#include "mxf/IndexTables.h"

#include <algorithm>

namespace Zarquin {

using MSDK::Pro::IndexTables::IndexEntry;

namespace {

bool HasNalUnits(uint32_t codec) { return codec == "avc "_codec || codec == "hevc"_codec; }

/// No value for the header of a unit that is no slice.
std::optional<bool> ReadAvcHeader(uint8_t header) {
    // The low five bits are the type, 0x60 masks the reference bits. 0x41 is a slice that others
    // refer to, 0x01 one that none does, and 0x67, a parameter set, gives no value.
    const uint8_t type = header & 0x1F;
    return type >= kAvcSlice && type <= kAvcIdrSlice ? std::optional((header & 0x60) != 0) : std::nullopt;
}
std::optional<bool> ReadHevcHeader(uint8_t header) {
    constexpr uint8_t kFirstKeyFrameType = 16, kLastSliceType = 31;
    // The type sits above the lowest bit. Below 16 odd types are references: 0x02 is type 1 and
    // one, 0x00 is type 0 and none. 0x26 is type 19, a key frame; 0x40 is type 32 and no slice.
    const uint8_t type = header >> 1;
    return type <= kLastSliceType ? std::optional(type % 2 == 1 || type >= kFirstKeyFrameType) : std::nullopt;
}

} // namespace

std::optional<bool> SaysItIsReference(std::span<const uint8_t> frame, uint32_t codec) {
    if (!HasNalUnits(codec) || frame.empty()) return std::nullopt;
    constexpr ptrdiff_t kStartCodeLength = 3;
    const auto readHeader = codec == "avc "_codec ? ReadAvcHeader : ReadHevcHeader;
    const uint8_t* const end = frame.data() + frame.size();
    // The first slice answers for the whole picture. The length test makes sure that a header byte
    // follows the start code.
    for (const uint8_t* at = FindStartCode(frame.data(), end); end - at > kStartCodeLength;
         at = FindStartCode(at + kStartCodeLength, end))
        if (const auto isReference = readHeader(at[kStartCodeLength])) return isReference;
    return std::nullopt;
}

PictureReferences::PictureReferences(uint32_t codec, std::vector<Picture> pictures,
                                     std::vector<std::span<const uint8_t>> units)
    : mCodec(codec), mPictures(std::move(pictures)), mUnits(std::move(units)) {}

// Suppose frame 3 is lost and frame 6 is the next key frame. The loss then moves to
// mAreLeadingLost: frame 4, stored behind 6 and predicted forward from the group before, is not
// whole, while frame 9 is.
bool PictureReferences::IsNextWhole(bool isDecoded) {
    const size_t number = mNext++;
    const auto [frame, prediction, isKeyFrame] = mPictures.at(number);
    if (isKeyFrame) {
        mKeyFrame = frame;
        mAreLeadingLost = mAreAllLost;
        mAreAllLost = false;
    }
    const bool isLeading = frame < mKeyFrame;
    if (!isDecoded && IsReferredTo(number)) (isLeading ? mAreLeadingLost : mAreAllLost) = true;
    const bool needsGroupBefore = isLeading && (prediction & IndexEntry::kForwardPrediction);
    // A picture without prediction needs no other and survives the loss.
    const bool isReferenceLost = mAreAllLost && prediction != 0;
    return isDecoded && !isReferenceLost && !(needsGroupBefore && mAreLeadingLost);
}

bool PictureReferences::IsBidirectional(size_t number) const {
    // The bounds test also covers the call with number - 1 for picture 0, which wraps to the
    // largest size_t and yields false.
    return number < mPictures.size() && (mPictures[number].prediction & IndexEntry::kBackwardPrediction);
}

bool PictureReferences::IsReferredTo(size_t number) const {
    // Pictures without backward prediction count as referred to, the cautious answer. B pictures
    // of codecs without NAL units count as never referred to.
    if (!IsBidirectional(number)) return true;
    if (!HasNalUnits(mCodec)) return false;
    // There is no other reason to store a picture ahead of one that is shown before it.
    if (number + 1 < mPictures.size() && mPictures[number + 1].frame < mPictures[number].frame) return true;
    if (const auto isReference = SaysItIsReference(mUnits.at(number), mCodec)) return *isReference;

    // Its header is lost too. Where B pictures refer to each other at all, they do to the first one of a row.
    if (IsBidirectional(number - 1) || !IsBidirectional(number + 1)) return false;
    // Any readable B picture that calls itself a reference shows that this stream uses them.
    for (size_t other = 0; other < mPictures.size(); ++other)
        if (IsBidirectional(other) && SaysItIsReference(mUnits.at(other), mCodec).value_or(false)) return true;
    return false;
}

} // namespace Zarquin
