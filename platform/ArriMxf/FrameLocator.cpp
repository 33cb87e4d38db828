#include "ArriMxf/FrameLocator.h"

#include "ArriMxf/CallbackSource.h"
#include "mxf/Exceptions.h"

namespace ArriMxf {

using namespace MSDK::Pro;
using Element = MXFIO::EditUnits::Element;
using Types::UniversalLabel;

namespace {

constexpr uint64_t kNoEnd = UINT64_MAX;

bool IsPicture(const KLV::Key& key) {
    constexpr UniversalLabel kGeneric("06.0e.2b.34.01.02.01.01.0d.01.03.01.15");
    constexpr UniversalLabel kPrivate("06.0e.2b.34.01.02.01.0d.0f.01.03.01.01.01");
    return KLV::beginsWith(key, kGeneric) || KLV::beginsWith(key, kPrivate);
}

bool IsFrameMetadata(const KLV::Key& key) {
    constexpr UniversalLabel kData("06.0e.2b.34.01.02.01.01.0d.01.03.01.17");
    constexpr size_t kElementType = 14;
    return KLV::beginsWith(key, kData) && key[kElementType] == 0x0f;
}

bool IsWhole(const Element& element) { return element.header.valueLength <= element.written; }

/// Runs `read`, which ends early where the file is damaged.
template <class Read>
void UntilDamage(Read read) {
    try {
        read();
    } catch (const Exceptions::IOError&) {
        throw;
    } catch (const Exceptions::BaseException&) {
        // What was found before it counts.
    }
}

} // namespace

FrameLocator::FrameLocator(std::shared_ptr<MXFIO::Reader> reader, const ClipDescription& clip)
    : mUnits(std::move(reader), clip.bodySID, clip.indexSID, nullptr) {}

bool FrameLocator::UseIndex(int64_t duration) {
    if (duration > 0)
        mCount = static_cast<uint64_t>(duration);
    else if (mUnits.reader().footerPartition()) // else there may be frames behind those of the index
        mCount = CountWhile([&](uint64_t frame) { return mUnits.indexed(frame) && FindStart(frame); });
    if (mCount != 0 && !(IsIndexedAndWhole(0) && IsIndexedAndWhole(mCount - 1))) mCount = 0;
    return mCount != 0;
}

bool FrameLocator::IsIndexedAndWhole(uint64_t frame) {
    const std::optional<uint64_t> start = mUnits.indexed(frame) ? FindStart(frame) : std::nullopt;
    return start && ReadElements(*start, kNoEnd).picture;
}

void FrameLocator::Walk() {
    mWalked.clear();
    UntilDamage([&] {
        for (auto element = mUnits.firstElement(); element && IsWhole(*element);
             element = mUnits.elementAt(element->end()))
            if (IsPicture(element->header.key)) mWalked.push_back(element->offset);
    });
    mCount = mWalked.size();
}

FrameLocator::Frame FrameLocator::Find(uint64_t frame) {
    const std::optional<uint64_t> start = frame < mCount ? FindStart(frame) : std::nullopt;
    if (!start) return {};
    // Without the end, a frame that lost its picture would get that of the next one.
    return ReadElements(*start, frame + 1 < mCount ? FindStart(frame + 1).value_or(kNoEnd) : kNoEnd);
}

std::optional<uint64_t> FrameLocator::FindStart(uint64_t frame) {
    if (!mWalked.empty()) return mWalked[frame];
    std::optional<MXFIO::EditUnits::Place> place;
    UntilDamage([&] { place = mUnits.find(frame); });
    return place ? std::optional(place->offset) : std::nullopt;
}

FrameLocator::Frame FrameLocator::ReadElements(uint64_t start, uint64_t end) {
    Frame frame;
    UntilDamage([&] {
        for (auto element = mUnits.elementAt(start); element && element->offset < end && IsWhole(*element);
             element = mUnits.elementAt(element->end())) {
            const Span value{element->valueOffset(), element->header.valueLength};
            if (IsFrameMetadata(element->header.key)) frame.metadata = value;
            if (IsPicture(element->header.key)) {
                if (frame.picture) return;
                frame.picture = value;
            }
            if (frame.picture && frame.metadata) return;
        }
    });
    return frame;
}

} // namespace ArriMxf
