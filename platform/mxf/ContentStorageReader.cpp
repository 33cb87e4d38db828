/*
 * Opens the essence of one container and hands out readers for its tracks. The constructor
 * collects the tracks of the linked package and gives each a history; `elementReader` then picks a
 * track and joins its history with the edit units that all tracks share. Without a linked package
 * there are no tracks, and each request gives null.
 */
#include "mxf/EssenceTracks.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/TrackReaders.h"

#include <algorithm>

namespace MSDK::Pro::MXFIO {

// `histories[i]` belongs to `tracks[i]`, so both must keep the same order and length.
struct ContentStorageReader::State {
    std::shared_ptr<EditUnits> units;
    std::vector<TrackFacts> tracks;                       // with essence
    std::vector<std::shared_ptr<TrackHistory>> histories; // of each track
    std::shared_ptr<ContentStorageProfile> profile;
};

ContentStorageReader::ContentStorageReader(std::shared_ptr<Reader> reader,
                                           const Metadata::Structural::EssenceContainerData& container, bool, bool,
                                           std::shared_ptr<ContentStorageProfile> profile,
                                           std::shared_ptr<WalkedUnits> walked)
    : mState(std::make_shared<State>()) {
    const uint32_t bodySID = container.bodySID() ? container.bodySID()->value() : 0;
    const uint32_t indexSID = container.indexSID() ? container.indexSID()->value() : 0;
    mState->units = std::make_shared<EditUnits>(std::move(reader), bodySID, indexSID, profile, std::move(walked));
    if (const auto* const package = container.linkedPackage())
        mState->tracks = essenceTracksOf(tracksOf(*package), profile.get());
    // Numbers the tracks within their kind, starting at 0: a picture track followed by two sound
    // tracks gets 0, 0 and 1.
    std::map<EssenceKind, uint32_t> ofKind;
    for (const TrackFacts& track : mState->tracks)
        mState->histories.push_back(
            std::make_shared<TrackHistory>(ElementMatch{track.trackNumber, track.kind(), ofKind[track.kind()]++}));
    // Moved last, since the lines above still use `profile`.
    mState->profile = std::move(profile);
}

ContentStorageReader::~ContentStorageReader() = default;

std::optional<uint64_t> ContentStorageReader::countEditUnits(std::chrono::milliseconds most) {
    return mState->units->count(most);
}

std::unique_ptr<ElementReader> ContentStorageReader::elementReader(uint32_t track, int64_t first, int64_t count,
                                                                   const Templates::Rational<int32_t>& rate) {
    const auto& tracks = mState->tracks;
    // A track number has precedence over a track ID of the same value, which is tried only when no
    // number matches. 0 names no track and is accepted only when there is exactly one.
    auto found = track ? std::ranges::find(tracks, track, &TrackFacts::trackNumber) : tracks.end();
    if (found == tracks.end() && track) found = std::ranges::find(tracks, track, &TrackFacts::trackID);
    if (!track && tracks.size() == 1) found = tracks.begin();
    if (found == tracks.end()) return nullptr;
    if (found->kind() != EssenceKind::none)
        return makeTrackReader(mState->units, mState->histories[found - tracks.begin()], first, count, rate);

    // Only the profile calls it essence.
    std::unique_ptr<ElementReader> reader;
    // Without a factory the result stays null, just as for an unknown track.
    auto* const factory = mState->profile->customElementReaderFactory();
    if (factory) factory->MakeElementReader(reader, found->trackNumber, rate.numerator(), rate.denominator());
    return reader;
}

} // namespace MSDK::Pro::MXFIO
