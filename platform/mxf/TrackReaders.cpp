#include "mxf/TrackReaders.h"

#include "mxf/Exceptions.h"

#include <algorithm>
#include <utility>

namespace MSDK::Pro::MXFIO {

bool ElementMatch::operator()(const KLV::Key& key, uint32_t& passed) const {
    constexpr uint8_t kNewerContainer = 0x10;
    constexpr uint8_t kItemTypes[] = {0, 0x05, 0x06, 0x07}; // by kind
    constexpr size_t kItemType = 12;
    if (trackNumber != 0) {
        const bool isElement = key[4] == 0x01 && key[5] == 0x02;
        const uint32_t number = uint32_t{key[12]} << 24 | key[13] << 16 | key[14] << 8 | key[15];
        return isElement && number == trackNumber;
    }
    const bool isOfKind = KLV::isEssence(key) && (key[kItemType] & ~kNewerContainer) == kItemTypes[int(kind)];
    return isOfKind && passed++ == order;
}

namespace {

using Element = EditUnits::Element;
using Rate = Templates::Rational<int32_t>;

/** The unit positions of a caller against those of the index. Sound is often counted in samples but stored with the
 *  pictures; a stored unit then holds many positions, and not always the same number. */
class RateConversion {
public:
    RateConversion(const Rate& asked, const Rate& stored) {
        const Templates::Rational<int64_t> ratio(int64_t{stored.numerator()} * asked.denominator(),
                                                 int64_t{stored.denominator()} * asked.numerator());
        const auto isSound = [](int64_t number) { return number > 0 && number <= UINT32_MAX; };
        if (!isSound(ratio.numerator()) || !isSound(ratio.denominator())) return;
        mStored = ratio.numerator();
        mAsked = ratio.denominator();
    }

    /// Whether a stored unit holds several positions.
    bool isFiner() const { return mAsked > mStored; }
    uint64_t storedOf(uint64_t position) const { return clamp(position * mStored / mAsked); }
    uint64_t storedEndOf(uint64_t position) const { return clamp((position * mStored + mAsked - 1) / mAsked); }
    /// The first sample of a stored unit: 1602, 1601, 1602, 1601, 1602 samples make five pictures at 30000/1001.
    uint64_t firstSampleOf(uint64_t stored) const { return clamp((2 * stored * mAsked + mStored) / (2 * mStored)); }
    /// Bytes before a position when all stored units have one size.
    uint64_t bytesBefore(uint64_t position, uint64_t storedSize) const {
        const unsigned __int128 bytes = position * mStored * storedSize;
        return clamp(bytes % mAsked == 0 ? bytes / mAsked : position * mStored / mAsked * storedSize);
    }

private:
    static uint64_t clamp(unsigned __int128 number) {
        return static_cast<uint64_t>(std::min<unsigned __int128>(number, INT64_MAX));
    }

    // So many stored units take as long as so many of those asked for.
    unsigned __int128 mStored = 1;
    unsigned __int128 mAsked = 1;
};

/** The element of a track in the edit unit that begins at `offset`. None when the unit has none, or when the essence
 *  ends before it; `isEnd` then tells which. */
std::optional<Element> findElement(EditUnits& units, uint64_t offset, const ElementMatch& match, bool& isEnd) {
    uint32_t passed = 0;
    const auto first = units.elementAt(offset);
    auto element = first;
    uint64_t end = offset;
    while (element && !match(element->header.key, passed)) {
        end = element->end();
        element = units.elementAt(end);
        // Every unit begins with the same element.
        if (element && element->header.key == first->header.key) return std::nullopt;
    }
    // What follows the last unit shows that it is whole. Fill may belong to the element before it.
    const auto next = first && !element ? units.reader().headerAt(end) : std::nullopt;
    if (next && KLV::isFill(next->key)) end = Element{*next, end, 0}.end();
    isEnd = !element && (!next || !units.reader().headerAt(end));
    return element;
}

/** What the readers below share: they differ in how they find the part of an element that makes an edit unit. */
class TrackReader : public ElementReader {
public:
    void nextEditUnit(uint64_t, EssenceReader::ElementEditUnit& out) final;
    void reset() final;
    bool seek(uint64_t editUnit) final;

protected:
    struct Part {
        uint64_t unit;
        std::optional<Element> element; // none: the edit unit has no element of the track
        uint64_t start = 0;             // in the element's value
        uint64_t size = 0;
        const IndexTables::IndexEntry* entry = nullptr;
    };

    TrackReader(std::shared_ptr<EditUnits> units, const Rate& rate, uint64_t first)
        : mUnits(std::move(units)), mRate(rate), mFirst(first) {}

    virtual void goTo(uint64_t position) = 0;
    /// What the reader stands at; none beyond the end.
    virtual std::optional<Part> current() = 0;
    virtual void advance() = 0;

    const std::shared_ptr<EditUnits> mUnits;

private:
    const Rate mRate;
    const uint64_t mFirst;
    std::optional<Part> mSought; // found by `seek`
};

void TrackReader::reset() {
    goTo(mFirst);
    mSought.reset();
}

bool TrackReader::seek(uint64_t editUnit) {
    goTo(std::min<uint64_t>(editUnit, INT64_MAX));
    mSought = current();
    return mSought.has_value();
}

void TrackReader::nextEditUnit(uint64_t, EssenceReader::ElementEditUnit& out) {
    out.reset();
    std::optional<Part> part = std::exchange(mSought, std::nullopt);
    if (!part) part = current();
    if (!part) return;
    advance();
    if (!part->element) throw Exceptions::KeyNotFound("the edit unit has no element of this track");

    const auto& source = mUnits->reader().dataSource();
    const KLV::Header& header = part->element->header;
    source->seek(part->element->valueOffset() + part->start);
    out.packet = std::make_unique<KLV::Packet>(header.key, header.lengthFieldSize, part->size, source);
    out.editUnitFromStart = part->unit;
    out.editRate = Types::Rational(mRate.numerator(), mRate.denominator());
    if (!part->entry) return;
    out.flags = part->entry->flags();
    out.randomAccess = (out.flags & IndexTables::IndexEntry::kRandomAccess) != 0;
    out.keyFrameOffset = part->entry->keyFrameOffset();
    out.temporalOffset = part->entry->temporalOffset();
}

/** Each edit unit has an element of its own. */
class FrameWrappedReader final : public TrackReader {
public:
    FrameWrappedReader(std::shared_ptr<EditUnits> units, std::shared_ptr<TrackHistory> track, uint64_t first,
                       uint64_t end, const Rate& rate, const Rate& storedRate)
        : TrackReader(std::move(units), rate, first),
          mTrack(std::move(track)),
          mRates(rate, storedRate),
          mEnd(mRates.storedEndOf(end)) {
        reset();
    }

private:
    void goTo(uint64_t position) override;
    std::optional<Part> current() override;
    void advance() override { ++mUnit, mSamplesInto = 0; }
    std::optional<Element> expectedElement(const EditUnits::Place& unit);
    void remember(const EditUnits::Place& unit, const Element& element);

    const std::shared_ptr<TrackHistory> mTrack;
    const RateConversion mRates;
    const uint64_t mEnd;
    uint64_t mUnit = 0;
    uint64_t mSamplesInto = 0;
};

void FrameWrappedReader::goTo(uint64_t position) {
    mUnit = mRates.storedOf(position);
    mSamplesInto = 0;
    if (mTrack->match.kind != EssenceKind::sound || !mRates.isFiner()) return;
    if (mRates.firstSampleOf(mUnit + 1) <= position) ++mUnit;
    const uint64_t first = mRates.firstSampleOf(mUnit);
    if (first < position) mSamplesInto = position - first;
}

std::optional<TrackReader::Part> FrameWrappedReader::current() {
    const auto unit = mUnit < mEnd ? mUnits->find(mUnit) : std::nullopt;
    if (!unit) return std::nullopt;
    bool isEnd = false;
    Part part{mUnit, expectedElement(*unit), 0, 0, unit->entry};
    if (!part.element) part.element = findElement(*mUnits, unit->offset, mTrack->match, isEnd);
    if (isEnd) return std::nullopt;
    if (!part.element) return part;
    if (part.element->written < part.element->header.valueLength) return std::nullopt;
    remember(*unit, *part.element);

    part.size = part.element->header.valueLength;
    if (mSamplesInto == 0) return part;
    const uint64_t samples = mRates.firstSampleOf(mUnit + 1) - mRates.firstSampleOf(mUnit);
    if (mSamplesInto < samples && part.size % samples == 0) {
        part.start = mSamplesInto * (part.size / samples);
        part.size -= part.start;
    }
    return part;
}

std::optional<Element> FrameWrappedReader::expectedElement(const EditUnits::Place& unit) {
    const auto slices = unit.entry ? unit.entry->sliceOffsets() : std::span<const uint32_t>();
    const bool knowsOthers = mUnit > 0 && mTrack->last.key;
    const TrackHistory::Place& last = knowsOthers ? mTrack->last : mTrack->inFirstUnit;
    if (!mTrack->isAtSamePlace || !last.key || last.slice > slices.size()) return std::nullopt;
    const uint64_t offset = unit.offset + (last.slice ? slices[last.slice - 1] : 0) + last.delta;
    try {
        const auto element = mUnits->elementAt(offset);
        if (element && element->offset == offset && element->header.key == *last.key) return element;
    } catch (const Exceptions::InvalidFormat&) {
        // No packet begins there.
    }
    if (knowsOthers) mTrack->isAtSamePlace = false;
    return std::nullopt;
}

void FrameWrappedReader::remember(const EditUnits::Place& unit, const Element& element) {
    const auto slices = unit.entry ? unit.entry->sliceOffsets() : std::span<const uint32_t>();
    TrackHistory::Place& place = mUnit > 0 ? mTrack->last : mTrack->inFirstUnit;
    place.key = element.header.key;
    place.delta = element.offset - unit.offset;
    place.slice = std::ranges::upper_bound(slices, place.delta) - slices.begin();
    if (place.slice != 0) place.delta -= slices[place.slice - 1];
}

/** One element holds the pictures or data of the whole clip; the index cuts it. */
class ClipWrappedReader final : public TrackReader {
public:
    ClipWrappedReader(std::shared_ptr<EditUnits> units, const Element& clip, uint64_t first, uint64_t end,
                      const Rate& rate, const Rate& storedRate)
        : TrackReader(std::move(units), rate, first),
          mClip(clip),
          mRates(rate, storedRate),
          mEnd(mRates.storedEndOf(end)) {
        reset();
    }

private:
    void goTo(uint64_t position) override { mUnit = mRates.storedOf(position); }
    std::optional<Part> current() override;
    void advance() override { ++mUnit; }
    uint64_t uncountedBytes();

    const Element mClip;
    const RateConversion mRates;
    const uint64_t mEnd;
    uint64_t mUnit = 0;
};

/// The parameter sets before the first picture, when the index leaves them out. The length of the clip tells.
uint64_t ClipWrappedReader::uncountedBytes() {
    auto others = mUnits->indexed(1);
    if (!others) others = mUnits->indexed(0);
    const uint64_t length = mClip.header.valueLength;
    if (!others || others->entry || others->size == 0 || length < others->streamOffset) return 0;
    const uint64_t uncounted = (length - others->streamOffset) % others->size;
    return uncounted == IndexTables::kParameterSetBytes ? uncounted : 0;
}

std::optional<TrackReader::Part> ClipWrappedReader::current() {
    const auto unit = mUnit < mEnd ? mUnits->indexed(mUnit) : std::nullopt;
    if (!unit) return std::nullopt;
    const uint64_t length = mClip.header.valueLength;
    Part part{mUnit, mClip, unit->streamOffset, unit->size, unit->entry};
    if (!unit->entry) {
        (mUnit == 0 ? part.size : part.start) += uncountedBytes();
    } else if (part.size == 0) {
        const auto next = mUnits->indexed(mUnit + 1);
        const uint64_t end = next ? next->streamOffset : length;
        part.size = end - std::min(end, part.start);
    }
    const uint64_t available = std::min(length, mClip.written);
    const bool isWhole = part.size != 0 && part.start < available && part.size <= available - part.start;
    return isWhole ? std::optional(part) : std::nullopt;
}

/** One element holds the sound of the whole clip, or a few do. Each read hands out all of an element from the position
 *  on: one packet for every sample would be of no use. */
class ClipWrappedSoundReader final : public TrackReader {
public:
    ClipWrappedSoundReader(std::shared_ptr<EditUnits> units, const Element& clip, uint64_t unitSize, uint64_t first,
                           const Rate& rate, const Rate& storedRate)
        : TrackReader(std::move(units), rate, first), mClip(clip), mUnitSize(unitSize), mRates(rate, storedRate) {
        reset();
    }

private:
    void goTo(uint64_t position) override;
    std::optional<Part> current() override {
        if (!mElement) return std::nullopt;
        return Part{0, mElement, mStart, mElement->header.valueLength - mStart};
    }
    void advance() override;

    const Element mClip;
    const uint64_t mUnitSize;
    const RateConversion mRates;
    std::optional<Element> mElement;
    uint64_t mStart = 0;
};

void ClipWrappedSoundReader::goTo(uint64_t position) {
    uint64_t before = mRates.bytesBefore(position, mUnitSize);
    for (mElement = mClip; mElement && before >= mElement->header.valueLength; advance())
        before -= mElement->header.valueLength;
    mStart = before;
}

void ClipWrappedSoundReader::advance() {
    do mElement = mUnits->elementAt(mElement->end());
    while (mElement && mElement->header.key != mClip.header.key);
    mStart = 0;
}

} // namespace

std::unique_ptr<ElementReader> makeTrackReader(std::shared_ptr<EditUnits> units, std::shared_ptr<TrackHistory> track,
                                               int64_t first, int64_t count, const Rate& rate) {
    if (!track->firstElement) {
        bool isEnd = false;
        const auto opening = units->firstElement();
        if (opening) track->firstElement = findElement(*units, opening->offset, track->match, isEnd);
        // Labels do not tell: OP-Atom files of some writers carry those of frame wrapping.
        track->isClipWrapped = track->firstElement && units->isClipWrapped(*track->firstElement);
    }
    const Rate storedRate = units->indexRate().value_or(rate);
    const uint64_t start = static_cast<uint64_t>(std::max<int64_t>(first, 0));
    const uint64_t end = count < 0 ? INT64_MAX : start + static_cast<uint64_t>(count);
    if (!track->isClipWrapped)
        return std::make_unique<FrameWrappedReader>(std::move(units), std::move(track), start, end, rate, storedRate);
    const Element clip = *track->firstElement;
    if (track->match.kind != EssenceKind::sound)
        return std::make_unique<ClipWrappedReader>(std::move(units), clip, start, end, rate, storedRate);
    const uint64_t unitSize = units->indexed(0)->size;
    return std::make_unique<ClipWrappedSoundReader>(std::move(units), clip, unitSize, start, rate, storedRate);
}

} // namespace MSDK::Pro::MXFIO
