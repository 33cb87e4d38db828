#pragma once

#include "mxf/Forward.h"
#include "mxf/Types.h"

#include <cstdint>
#include <memory>

/** Finds things in the header metadata of a file. Objects belong to the metadata. Arguments may be null or empty; what
 *  is not found is null, false or 0. The first match in stored order counts. */
namespace MXFUtils {

namespace Structural = MSDK::Pro::Metadata::Structural;
using PartitionMetadataPtr = std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>;

// ---- In the Preface

/// The package that the clip is played from.
Structural::MaterialPackage* FindMaterialPackage(const Structural::Preface* preface);
/// The first one with pictures; in a file without pictures the first of all.
Structural::EssenceContainerData* GetFirstEssenceContainerData(const Structural::Preface* preface);
/// Its place among the essence containers.
uint32_t GetFirstEssenceContainerIndex(const Structural::Preface* preface);
Structural::TimelineTrack* FindPictureTrack(const Structural::Preface* preface);
bool IsArriRawFile(const Structural::Preface* preface);
/// `kind`: 2 for the newer of the SMPTE labels, 1 for the others, 0 with the answer false.
bool FindArriRawEssenceContainer(const Structural::Preface* preface, uint32_t* kind);
bool IsArriRawMetadata(const MSDK::Pro::Metadata::PartitionMetadata& metadata);

// ---- In a package

/// What describes its essence: the first descriptor of this class. Only source packages have one.
template <class Descriptor>
Descriptor* FindDescriptor(const Structural::GenericPackage* package);
/** The sound descriptor that is linked to a track; with `anyTrack`, the first one. A package with a single descriptor
 *  answers that for every track. */
Structural::GenericSoundEssenceDescriptor* FindSoundDescriptor(const Structural::GenericPackage* package,
                                                               uint32_t trackID, bool anyTrack);

/// Whether tracks with this data definition carry picture or sound, rather than timecode or metadata.
bool IsEssenceDefinition(const MSDK::Pro::Types::UniversalLabel& definition);
/// `kStrictPictureTrack` leaves out the label that old files write.
enum TrackKind : uint32_t { kPictureTrack = 0, kEssenceTrack = 1, kStrictPictureTrack = 3 };
Structural::TimelineTrack* FindPackageTrack(const Structural::GenericPackage* package, uint32_t kind);
/// The track with ancillary or VBI data.
Structural::TimelineTrack* FindDataTrack(const Structural::GenericPackage* package);
/// Also writes the edit rate of the component's track.
bool FindTimecodeComponent(const Structural::GenericPackage* package,
                           const MSDK::Pro::Metadata::PartitionMetadata& metadata,
                           Structural::TimecodeComponent*& component, MSDK::Pro::Types::Rational& editRate);
/** The rate at which a timecode counts. That of its track may be another one: of the pictures, two of which have the
 *  same number, or of samples. */
MSDK::Pro::Types::Rational GetTimecodeRate(const Structural::TimecodeComponent& timecode,
                                           const MSDK::Pro::Types::Rational& track);

// ---- In all the metadata

Structural::GenericPictureEssenceDescriptor* FindPictureDescriptor(PartitionMetadataPtr metadata);
/// Of the container that GetFirstEssenceContainerData answers.
Structural::GenericSoundEssenceDescriptor* FindSoundDescriptor(PartitionMetadataPtr metadata, uint32_t trackID,
                                                               bool anyTrack);
bool MetadataLacksSoundDescriptor(PartitionMetadataPtr metadata);
/// 1 picture alone, 2 sound alone, 0 both or neither.
uint32_t ClassifyMetadataEssence(PartitionMetadataPtr metadata);
/// Where the clip starts in the material it was taken from. The edit rate is written together with it.
const MSDK::Pro::Types::Position* GetSourcePackageStartPosition(PartitionMetadataPtr metadata,
                                                                MSDK::Pro::Types::Rational& editRate);
Structural::TimecodeComponent* FindClipTimecodeComponent(PartitionMetadataPtr metadata,
                                                         MSDK::Pro::Types::Rational& editRate);
/// Bits per second of all sound tracks.
uint32_t GetAudioBitRate(PartitionMetadataPtr metadata);

} // namespace MXFUtils
