#pragma once

#include "FileModel/TrackAudioInfo.h"
#include "mxf/Forward.h"
#include "mxf/Types.h"

#include <cstdint>
#include <memory>

/** What the header metadata say of one sound track, put into its description. */
namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;

/// Which tracks of a container may be sound, as FindTrackOfLinkedPackage takes it.
uint32_t GetSoundTrackKind(const Structural::EssenceContainerData& container, bool isArriRaw);

enum class SampleForm { littleEndian, bigEndian, aLaw };
/// Channels, sampling rate and sample layout. False when nobody reads samples of that size, or so many.
bool SetSampleLayout(TrackAudioInfo& info, const Structural::GenericSoundEssenceDescriptor& sound, SampleForm form);
/// Nothing when the file has no such rate.
void SetEditRate(TrackAudioInfo& info, const MSDK::Pro::Types::Rational* rate);
/// Length of the sound from its edit units. Both lengths stay as they are without an edit rate.
void SetLength(TrackAudioInfo& info, int64_t editUnits);
/// What is heard of a track, in its edit units.
struct TrackSpan {
    int64_t origin = 0;
    int64_t length = 0; ///< from the origin on; below 0 in a file that was not finished, 0 when the track tells none
};
/// `track` is one of the package that describes `container`.
TrackSpan GetTrackSpan(const Structural::Preface& preface, const Structural::EssenceContainerData& container,
                       const Structural::TimelineTrack& track);
/// Sample frames that are stored before an edit unit.
int64_t CountSamplesBefore(const TrackAudioInfo& info, int64_t editUnit);
/// What holds for the whole file: bit rate and material package.
void SetFileFacts(TrackAudioInfo& info, const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata);

/// (a * b * c + rounding) / divisor, exact in between and kept inside 64 bits. 0 for a divisor of 0.
int64_t ScaleLength(int64_t a, int64_t b, int64_t c, int64_t divisor, int64_t rounding = 0);

} // namespace Zarquin
