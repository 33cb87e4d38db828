#pragma once

#include "mxf/IndexTables.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

class PictureOrder;

namespace Zarquin {

/** The order in which the pictures of one H.264 or HEVC group are shown. Where the frame index leaves it out, the
 *  pictures tell it themselves.
 *
 *  A group here goes from one key frame up to the next in stored order. It is shown at the same places at which it is
 *  stored, only in another order. Pictures are read no farther than somebody asks. */
class GroupOrder {
public:
    /// Gives the first bytes of an edit unit, at most so many; none when it is damaged.
    using ReadPicture = std::function<std::vector<uint8_t>(int64_t storedPosition, size_t most)>;

    /// `start` is the stored position of the key frame.
    GroupOrder(int64_t start, bool isHEVC);
    ~GroupOrder();
    GroupOrder(GroupOrder&&) noexcept;

    /// The next picture belongs to the group; this is its index entry.
    void Append(const MSDK::Pro::IndexTables::IndexEntry& entry);
    /// Behind the last picture.
    int64_t GetEnd() const { return mEnd; }

    /** From a place of the group to the stored position of the picture that is shown there, for one whose entry says 0.
     *  Exceptions of `read` pass, and the next call tries again. */
    int64_t GetTemporalOffset(int64_t place, const ReadPicture& read);
    /// While pictures are read, the group needs some hundred kilobytes.
    bool IsBeingRead() const { return mHeaders != nullptr; }
    /// Gives them back. To read on costs what was read already.
    void StopReading();

private:
    struct Picture {
        int64_t number; ///< grows in the order in which they are shown
        int64_t storedPosition;
    };

    /// Pictures up to this one.
    void ReadUntil(int64_t end, const ReadPicture& read);
    void ReadNextPicture(const ReadPicture& read);
    std::optional<int64_t> ReadNumber(int64_t storedPosition, const ReadPicture& read);
    void PlaceDamagedPicture();

    int64_t mStart, mEnd;
    bool mIsHEVC;
    bool mHasBFrames = false, mIsOrderIndexed = false;

    std::unique_ptr<PictureOrder> mHeaders; ///< empty while nobody reads
    int64_t mNext;                          ///< stored position of the first picture that was not read
    std::vector<Picture> mShown;            ///< in the order in which they are shown
    std::deque<int64_t> mDamaged;           ///< stored positions of those whose place is not known yet
};

} // namespace Zarquin
