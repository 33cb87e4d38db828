#include "ArriMxf/FrameLocator.h"

#include "ArriMxf/CallbackSource.h"
#include "mxf/Exceptions.h"

#include <algorithm>
#include <map>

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

/// Of the packets beside one, all pictures are of one kind. So are the ends of the essence: pictures may lie there.
UniversalLabel GetKind(const std::vector<Element>& elements, size_t i) {
    const bool isPicture = i >= elements.size() || IsPicture(elements[i].header.key);
    return isPicture ? UniversalLabel() : elements[i].header.key.label();
}

/** Where the pictures begin. All frames are laid out alike: what stands between two packets that otherwise have a
 *  picture between them is one that lost its key. */
std::vector<uint64_t> FindPictures(const std::vector<Element>& elements) {
    std::map<UniversalLabel, size_t> before, behind;
    for (size_t i = 0; i < elements.size(); ++i) {
        if (!IsPicture(elements[i].header.key)) continue;
        if (i > 0) ++before[GetKind(elements, i - 1)];
        ++behind[GetKind(elements, i + 1)];
    }
    const auto isMostFrequent = [](const auto& counts, const UniversalLabel& kind) {
        const auto most = std::ranges::max_element(counts, {}, [](const auto& count) { return count.second; });
        return most != counts.end() && kind == most->first;
    };
    std::vector<uint64_t> pictures;
    for (size_t i = 0; i < elements.size(); ++i) {
        const bool hasLostKey = !IsFrameMetadata(elements[i].header.key) &&
                                (i == 0 || isMostFrequent(before, GetKind(elements, i - 1))) &&
                                isMostFrequent(behind, GetKind(elements, i + 1));
        if (hasLostKey || IsPicture(elements[i].header.key)) pictures.push_back(elements[i].offset);
    }
    return pictures;
}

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
    std::vector<Element> elements;
    UntilDamage([&] {
        const auto start = mUnits.bodyStart();
        for (auto element = start ? ElementAt(*start) : std::nullopt; element && IsWhole(*element);
             element = ElementAt(element->end()))
            if (!KLV::isFill(element->header.key)) elements.push_back(*element);
    });
    mWalked = FindPictures(elements);
    mCount = mWalked.size();
}

/// Also a packet whose key is none any more, when its length leads to another one or to the end of the file.
std::optional<Element> FrameLocator::ElementAt(uint64_t offset) {
    try {
        return mUnits.elementAt(offset);
    } catch (const Exceptions::InvalidFormat&) {
        const auto header = mUnits.reader().headerAt(offset, kNoEnd);
        if (!header) return std::nullopt;
        const Element element{*header, offset, mUnits.reader().dataSource()->remaining()};
        mUnits.reader().headerAt(element.end());
        return element;
    }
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
