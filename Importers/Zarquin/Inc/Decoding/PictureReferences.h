#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace Zarquin {

/** Whether a picture of H.264 or HEVC says that others refer to it, from the first bytes of its frame. No value when
 *  they hold no slice, and for other codecs. */
std::optional<bool> SaysItIsReference(std::span<const uint8_t> frame, uint32_t codec);

/** Tells which pictures of a group are lost with a damaged one.
 *
 *  Decoders make a picture also when one that it refers to is missing, out of whatever they have. It looks wrong, and
 *  nothing says so. Therefore all that may refer to a lost picture count as lost, up to the next key frame. */
class PictureReferences {
public:
    struct Picture {
        int64_t frame;      ///< as it is shown
        uint8_t prediction; ///< bits of the frame index
        bool isKeyFrame = prediction == 0;
    };

    /// `pictures` in stored order. `units` are their bytes, which must outlive this; only H.264 and HEVC need them.
    PictureReferences(uint32_t codec, std::vector<Picture> pictures, std::vector<std::span<const uint8_t>> units);

    /// To be called for each picture in turn: true when it was decoded, and so was all that it refers to.
    bool IsNextWhole(bool isDecoded);
    /// Before the first picture: those that are shown before it cannot be whole.
    void LoseGroupBefore() { mAreAllLost = true; }

private:
    bool IsBidirectional(size_t number) const;
    bool IsReferredTo(size_t number) const;

    const uint32_t mCodec;
    const std::vector<Picture> mPictures;
    const std::vector<std::span<const uint8_t>> mUnits;
    size_t mNext = 0;
    int64_t mKeyFrame = INT64_MIN; ///< the latest one
    // A reference is lost for the pictures that are shown before that key frame, or for all up to the next one.
    bool mAreLeadingLost = false, mAreAllLost = false;
};

} // namespace Zarquin
