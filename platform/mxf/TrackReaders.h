#pragma once

#include "mxf/EditUnits.h"
#include "mxf/EssenceTracks.h"

namespace MSDK::Pro::MXFIO {

/** Which elements belong to a track. */
struct ElementMatch {
    uint32_t trackNumber = 0;
    EssenceKind kind = EssenceKind::none;
    uint32_t order = 0; // among the tracks of its kind, for tracks without number

    /// `passed` counts the elements of the kind that were not ours.
    bool operator()(const KLV::Key& key, uint32_t& passed) const;
};

/** What the reads of a track have shown. Its readers share it, because some callers make a new one for each read. */
struct TrackHistory {
    explicit TrackHistory(const ElementMatch& match) : match(match) {}

    const ElementMatch match;
    /// None before the essence has one.
    std::optional<EditUnits::Element> firstElement;
    bool isClipWrapped = false;

    /// How far behind the start of which slice of its unit an element stood.
    struct Place {
        std::optional<KLV::Key> key;
        size_t slice = 0;
        uint64_t delta = 0;
    };
    // The next element is looked for first where the last one stood, unless units turn out to differ. The first unit
    // may do so, and counts for itself.
    bool isAtSamePlace = true;
    Place inFirstUnit, last;
};

/** The reader for the way in which the essence of the track is wrapped. Positions count in `rate`; it starts at `first`
 *  and ends after `count` edit units, or with the essence for -1. */
std::unique_ptr<ElementReader> makeTrackReader(std::shared_ptr<EditUnits> units, std::shared_ptr<TrackHistory> track,
                                               int64_t first, int64_t count, const Templates::Rational<int32_t>& rate);

} // namespace MSDK::Pro::MXFIO
