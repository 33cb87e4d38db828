#pragma once

#include "mxf/EssenceReaders.h"
#include "mxf/Forward.h"

namespace MSDK::Pro::MXFIO {

enum class EssenceKind { none, picture, sound, data };

/// What a track with this data definition carries; `none` for timecode and descriptive metadata.
EssenceKind essenceKindOf(const Types::UniversalLabel& dataDefinition);

/** What the essence readers know of a track: a copy, because the metadata of a growing file do not live long. */
struct TrackFacts {
    uint32_t trackID = 0;
    uint32_t trackNumber = 0;
    Types::UniversalLabel dataDefinition;
    Templates::Rational<int32_t> editRate;
    int64_t duration = 0; // in edit units; 0 when it is not known

    EssenceKind kind() const { return essenceKindOf(dataDefinition); }
};

std::vector<TrackFacts> tracksOf(const Metadata::Structural::GenericPackage& package);

/// Those that have essence. Without a profile the usual kinds count.
std::vector<TrackFacts> essenceTracksOf(const std::vector<TrackFacts>& tracks, const ContentStorageProfile* profile);

} // namespace MSDK::Pro::MXFIO
