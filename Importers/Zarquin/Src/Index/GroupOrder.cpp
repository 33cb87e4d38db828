#include "Index/GroupOrder.h"

#include "Brastel/PictureOrder.h"

#include <algorithm>

namespace Zarquin {

namespace {

/// So many pictures may be stored before one and yet be shown behind it: decoders hold back no more.
constexpr int64_t kMostHeldBack = 16;
/// Before the first slice of a picture stand its delimiter, parameter sets and messages, of which few have more.
constexpr size_t kUsualHeaders = 4096, kLongestHeaders = 1 << 20;

} // namespace

GroupOrder::GroupOrder(int64_t start, bool isHEVC) : mStart(start), mEnd(start), mIsHEVC(isHEVC), mNext(start) {}
GroupOrder::~GroupOrder() = default;
GroupOrder::GroupOrder(GroupOrder&&) noexcept = default;

void GroupOrder::Append(const MSDK::Pro::IndexTables::IndexEntry& entry) {
    mHasBFrames |= entry.backwardPrediction();
    mIsOrderIndexed |= entry.temporalOffset() != 0;
    ++mEnd;
}

int64_t GroupOrder::GetTemporalOffset(int64_t place, const ReadPicture& read) {
    if (!mHasBFrames || mIsOrderIndexed) return 0;
    // Where a damaged picture belongs shows when all are known that may be shown around it.
    constexpr int64_t kReadAhead = 2 * kMostHeldBack;
    ReadUntil(std::min(mEnd, place + kReadAhead + 2), read);
    while (!mDamaged.empty() && (mNext == mEnd || mDamaged.front() + kReadAhead < mNext)) PlaceDamagedPicture();
    return mShown.at(place - mStart).storedPosition - place;
}

void GroupOrder::StopReading() { mHeaders.reset(); }

void GroupOrder::ReadUntil(int64_t end, const ReadPicture& read) {
    if (mNext < end && !mHeaders) {
        mHeaders = std::make_unique<PictureOrder>(mIsHEVC);
        try {
            for (int64_t known = mStart; known < mNext; ++known) ReadNumber(known, read);
        } catch (...) {
            mHeaders.reset();
            throw;
        }
        // Two groups that are read in turn take each other's memory: the farther they are, the less often.
        end = std::min(mEnd, std::max(end, 2 * mNext - mStart));
    }
    while (mNext < end) ReadNextPicture(read);
}

void GroupOrder::ReadNextPicture(const ReadPicture& read) {
    if (const auto number = ReadNumber(mNext, read)) {
        const auto isBefore = [&](const Picture& picture) { return picture.number <= *number; };
        // Its place is near the end.
        mShown.insert(std::find_if(mShown.rbegin(), mShown.rend(), isBefore).base(), {*number, mNext});
    } else {
        mDamaged.push_back(mNext);
    }
    ++mNext;
}

std::optional<int64_t> GroupOrder::ReadNumber(int64_t storedPosition, const ReadPicture& read) {
    for (const size_t most : {kUsualHeaders, kLongestHeaders}) {
        const std::vector<uint8_t> bytes = read(storedPosition, most);
        auto number = mHeaders->Read(bytes);
        if (!number && storedPosition == mStart) {
            // The parameters of some streams stand only at the start of the clip.
            mHeaders->Read(read(0, most));
            number = mHeaders->Read(bytes);
        }
        if (number) return number;
        if (bytes.size() < most) break;
    }
    return std::nullopt;
}

/// The numbers of a group grow by equal steps. A damaged picture leaves a gap, or was the last one to be shown.
void GroupOrder::PlaceDamagedPicture() {
    const auto getStep = [](const Picture& a, const Picture& b) { return b.number - a.number; };
    int64_t step = mShown.size() > 1 ? INT64_MAX : 1;
    for (size_t i = 1; i < mShown.size(); ++i) step = std::min(step, getStep(mShown[i - 1], mShown[i]));
    auto before =
        std::ranges::adjacent_find(mShown, [&](const Picture& a, const Picture& b) { return getStep(a, b) > step; });
    if (before == mShown.end() && !mShown.empty()) --before;
    const bool isOnly = before == mShown.end();
    mShown.insert(isOnly ? before : before + 1, {isOnly ? 0 : before->number + step, mDamaged.front()});
    mDamaged.pop_front();
}

} // namespace Zarquin
