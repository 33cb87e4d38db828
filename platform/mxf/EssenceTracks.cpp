/*
 * Boils the tracks of a package down to copied facts and sorts out which of them carry essence.
 * The kind of a track follows from its data definition, looked up in a short table, and a profile
 * may overrule the result. Both lists keep the order of the package, so the first essence track in
 * it is also the first in the list.
 */
#include "mxf/EssenceTracks.h"

#include "mxf/StructuralMetadata.h"

#include <algorithm>

namespace MSDK::Pro::MXFIO {

namespace {

namespace Structural = Metadata::Structural;

struct DataDefinition {
    Types::UniversalLabel label;
    EssenceKind kind;
};

constexpr DataDefinition kDataDefinitions[] = {
    {Structural::DataDefinitionULs::picture, EssenceKind::picture},
    {Structural::DataDefinitionULs::audio, EssenceKind::sound},
    {Structural::DataDefinitionULs::data, EssenceKind::data},
    // Written before the register had the others.
    {Types::UniversalLabel("80.7d.00.60.08.14.3e.6f.6f.3c.8c.e1.6c.ef.11.d2"), EssenceKind::picture},
    {Types::UniversalLabel("80.7d.00.60.08.14.3e.6f.78.e1.eb.e1.6c.ef.11.d2"), EssenceKind::sound},
};

} // namespace

EssenceKind essenceKindOf(const Types::UniversalLabel& dataDefinition) {
    const auto found = std::ranges::find_if(kDataDefinitions, [&](const DataDefinition& definition) {
        return Types::sameLabel(definition.label, dataDefinition);
    });
    return found == std::end(kDataDefinitions) ? EssenceKind::none : found->kind;
}

std::vector<TrackFacts> tracksOf(const Structural::GenericPackage& package) {
    std::vector<TrackFacts> tracks;
    for (uint32_t i = 0; i < package.tracksCount(); ++i) {
        const Structural::Track* const track = package.track(i);
        // Some writers put a bare clip in the place of the sequence.
        const auto* const component =
            track ? track->referenced<Structural::StructuralComponent>(Structural::StructuralMetadataULs::sequence)
                  : nullptr;
        // Without a data definition nothing tells what the track carries, so it is left out.
        // Places in the list can therefore differ from those in the package.
        if (!component || !component->dataDefinition()) continue;
        TrackFacts facts;
        if (track->trackID()) facts.trackID = *track->trackID();
        if (track->trackNumber()) facts.trackNumber = *track->trackNumber();
        facts.dataDefinition = *component->dataDefinition();
        // A negative length, such as -1, becomes 0 and so counts as not known.
        if (component->duration()) facts.duration = std::max<int64_t>(*component->duration(), 0);
        // Tracks of other types have no edit rate to read and keep the default one.
        if (const auto* timeline = dynamic_cast<const Structural::TimelineTrack*>(track);
            timeline && timeline->editRate())
            facts.editRate = Templates::Rational<int32_t>(*timeline->editRate());
        tracks.push_back(facts);
    }
    return tracks;
}

std::vector<TrackFacts> essenceTracksOf(const std::vector<TrackFacts>& tracks, const ContentStorageProfile* profile) {
    std::vector<TrackFacts> essence;
    std::ranges::copy_if(tracks, std::back_inserter(essence), [&](const TrackFacts& track) {
        // A profile may leave the flag alone for labels that it does not care about.
        bool isEssence = track.kind() != EssenceKind::none;
        // The returned status is not needed: the flag already holds the table's answer, which
        // stands unless the profile writes to it.
        if (profile) profile->isEssenceDataDefinition(track.dataDefinition, &isEssence);
        return isEssence;
    });
    return essence;
}

} // namespace MSDK::Pro::MXFIO
