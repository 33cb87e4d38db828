/*
 * Hands out the essence elements behind a material package one after another, and converts between
 * times and edit units. The constructor copies the track facts and picks the container, whose two
 * SIDs then tell the edit-unit lookup, built at first use, where to look. A seek sets the place,
 * the unit count and the opening key; reading goes on from there element by element and keeps the
 * count. A first read without a seek does one itself.
 */
#include "mxf/EditUnits.h"
#include "mxf/EssenceTracks.h"
#include "mxf/StructuralMetadata.h"

#include <algorithm>

namespace MSDK::Pro::MXFIO {

namespace {

namespace Structural = Metadata::Structural;

/// The container from which the package takes its essence, or else the file's first one.
const Structural::EssenceContainerData* containerBehind(const Structural::Preface& preface,
                                                        const Structural::MaterialPackage& package) {
    const Structural::ContentStorage* const storage = preface.contentStorage();
    if (!storage) return nullptr;
    // Clips are tried in track order, and the first one whose source package has a container in
    // this file decides.
    for (uint32_t i = 0; i < package.tracksCount(); ++i) {
        const Structural::Track* const track = package.track(i);
        const Structural::Sequence* const sequence = track ? track->sequence() : nullptr;
        for (uint32_t c = 0; sequence && c < sequence->structuralComponentsCount(); ++c) {
            const auto* const clip = dynamic_cast<const Structural::SourceClip*>(sequence->structuralComponent(c));
            const auto* const uid = clip ? clip->sourcePackageID() : nullptr;
            if (const auto* const container = uid ? storage->essenceContainerDataFor(*uid) : nullptr) return container;
        }
    }
    return storage->essenceContainerData(0);
}

} // namespace

struct EssenceReader::State {
    EditUnits& editUnits() {
        // Built late, because it takes the SIDs and the profile as they are at that moment; a new
        // profile drops it.
        if (!units) units = std::make_unique<EditUnits>(reader, bodySID, indexSID, profile);
        return *units;
    }
    /// The first track with essence, which gives the time.
    TrackFacts leadingTrack() const { return essenceTracks.empty() ? TrackFacts() : essenceTracks.front(); }
    Templates::Rational<int64_t> secondsOf(int64_t editUnits, const Templates::Rational<int32_t>& rate) const;

    std::shared_ptr<Reader> reader;
    std::shared_ptr<ContentStorageProfile> profile;
    uint32_t bodySID = 0;
    uint32_t indexSID = 0;
    std::vector<TrackFacts> tracks; // of the material package
    std::vector<TrackFacts> essenceTracks;

    std::unique_ptr<EditUnits> units;
    uint64_t unit = 0;             // the one that begins next
    std::optional<uint64_t> next;  // where the next element is looked for; none before the first read
    std::optional<KLV::Key> opens; // key of the first element of each unit
    uint64_t intoClip = 0;         // bytes of a clip-wrapped element that lie before the unit sought
};

Templates::Rational<int64_t> EssenceReader::State::secondsOf(int64_t editUnits,
                                                             const Templates::Rational<int32_t>& rate) const {
    // Longer than any clip, and so from a damaged file.
    if (rate.numerator() <= 0 || editUnits > INT64_MAX / std::max(rate.denominator(), 1)) return {};
    // For 300 units at 30000/1001 this gives 300300/30000, which is 10.01 seconds.
    return {editUnits * rate.denominator(), rate.numerator()};
}

EssenceReader::EssenceReader(std::shared_ptr<Reader> reader, const Structural::Preface& preface,
                             const Structural::MaterialPackage& package, bool, bool,
                             std::shared_ptr<ContentStorageProfile> profile)
    : mState(std::make_unique<State>()) {
    mState->reader = std::move(reader);
    mState->tracks = tracksOf(package);
    if (const auto* const container = containerBehind(preface, package)) {
        if (container->bodySID()) mState->bodySID = *container->bodySID();
        if (container->indexSID()) mState->indexSID = *container->indexSID();
    }
    setContentStorageProfile(std::move(profile));
}

EssenceReader::~EssenceReader() = default;

void EssenceReader::setContentStorageProfile(std::shared_ptr<ContentStorageProfile> profile) {
    // Has to come before the move, which empties `profile`.
    mState->essenceTracks = essenceTracksOf(mState->tracks, profile.get());
    mState->profile = std::move(profile);
    // The lookup was built with the old profile. The place in the file is kept.
    mState->units.reset();
}

void EssenceReader::setIndexTableHandlingMode(int) {}

bool EssenceReader::seek(const Templates::Rational<int64_t>& seconds) {
    EditUnits& units = mState->editUnits();
    const auto rate = units.indexRate().value_or(mState->leadingTrack().editRate);
    // The product of a 64-bit and a 32-bit number may not fit into 64 bits.
    const __int128 divisor = __int128{seconds.denominator()} * rate.denominator();
    const auto opening = units.firstElement();
    // Refused before anything is changed, so the reader keeps its old place.
    if (seconds.numerator() < 0 || rate.numerator() < 0 || divisor <= 0 || !opening) return false;
    // Rounds down to the unit shown at that time: 2 seconds at 30000/1001 give 60000/1001, so unit
    // 59.
    const __int128 unit = __int128{seconds.numerator()} * rate.numerator() / divisor;
    if (unit > INT64_MAX) return false;

    mState->unit = static_cast<uint64_t>(unit);
    // From here on, each element with this key counts as the start of another unit.
    mState->opens = opening->header.key;
    mState->intoClip = 0;
    if (units.isClipWrapped(*opening)) {
        const auto known = units.indexed(mState->unit);
        mState->next = opening->offset;
        // For a unit that the index does not know, the whole length is taken: the seek fails, and
        // a read passes over the element.
        mState->intoClip = known ? known->streamOffset : opening->header.valueLength;
        return mState->intoClip < opening->header.valueLength;
    }
    const auto place = units.find(mState->unit);
    // A failed lookup sets a place too, so that the next read does not start over with a seek to
    // the beginning.
    mState->next = place ? place->offset : INT64_MAX;
    return place && units.elementAt(place->offset);
}

void EssenceReader::nextElementEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    if (!mState->next && !seek({})) return;
    EditUnits& units = mState->editUnits();
    // An element that is still being written is handed out once it is whole.
    for (auto element = units.elementAt(*mState->next); element && element->written >= element->header.valueLength;
         element = units.elementAt(*mState->next)) {
        // Set before the checks below, so that `continue` goes on with the element behind this
        // one.
        mState->next = element->end();
        // The count now names the unit after the one being read, hence the 1 taken off below.
        if (element->header.key == mState->opens) ++mState->unit;
        // Only the first element after a seek is cut; the exchange makes later ones start at their
        // first byte.
        const uint64_t start = std::exchange(mState->intoClip, 0);
        if (!KLV::isEssence(element->header.key) || start >= element->header.valueLength) continue;

        const auto& source = mState->reader->dataSource();
        source->seek(element->valueOffset() + start);
        // The length shrinks by what was skipped: with 5,000 of 20,000 bytes before the unit, the
        // packet has 15,000.
        out.packet = std::make_unique<KLV::Packet>(element->header.key, element->header.lengthFieldSize,
                                                   element->header.valueLength - start, source);
        out.editUnitFromStart = mState->unit - 1;
        return;
    }
}

Templates::Rational<int64_t> EssenceReader::duration() const {
    const TrackFacts track = mState->leadingTrack();
    return mState->secondsOf(track.duration, track.editRate);
}

Templates::Rational<int64_t> EssenceReader::position() const {
    return mState->secondsOf(static_cast<int64_t>(mState->unit), mState->leadingTrack().editRate);
}

uint32_t EssenceReader::essenceTrackCount() const { return static_cast<uint32_t>(mState->essenceTracks.size()); }

uint32_t EssenceReader::essenceTrackID(uint32_t i) const {
    return i < mState->essenceTracks.size() ? mState->essenceTracks[i].trackID : 0;
}

} // namespace MSDK::Pro::MXFIO
