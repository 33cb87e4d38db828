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
/// The duration that the track's sequence tells; 0 when it tells none.
int64_t GetDurationInEditUnits(const Structural::TimelineTrack& track);
/// What holds for the whole file: bit rate and material package.
void SetFileFacts(TrackAudioInfo& info, const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata);

/// a * b * c / divisor, exact in between and kept inside 64 bits. 0 for a divisor of 0.
int64_t ScaleLength(int64_t a, int64_t b, int64_t c, int64_t divisor);

} // namespace Zarquin
