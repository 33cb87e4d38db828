#pragma once

#include <memory>

#include "mxf/MetadataSets.h"
#include "mxf/StructuralProperties.h"

/** The sets that describe a file: who wrote it, its packages with their tracks and clips, and its essence.
 *
 *  Plain properties have a getter and a setter of their name ("LinkedTrackID": `linkedTrackID()`), a label in
 *  `StructuralMetadataULs` and a row in `data/mxf-properties.csv`, from which the build makes all three. A getter
 *  answers null when the file has no such item. A list has `xxxsCount()` and `xxx(i)`, null out of range.
 *  References answer the object that they name, null when it was not loaded or is of another class. */
namespace MSDK::Pro::Metadata::Structural {

class ContentStorage;
class EssenceContainerData;
class GenericDescriptor;
class GenericPackage;
class Identification;
class Locator;
class Preface;
class Sequence;
class Track;

/// The root of the metadata, or null.
Preface* findPreface(const PartitionMetadata&);
Preface* findPreface(const std::shared_ptr<const PartitionMetadata>&);

/// An empty set of the class that belongs to the key: a plain `MetadataSet` when none does.
std::unique_ptr<MetadataSet> makeMetadataSet(const KLV::Key&, std::shared_ptr<const MetaMetadata::MetaMetadataSet>,
                                             std::weak_ptr<const PartitionMetadata> owner);

class TrackableMetadataSet : public MetadataSet {
public:
    using MetadataSet::MetadataSet;
};

class Preface : public PrefaceProperties<TrackableMetadataSet> {
public:
    using PrefaceProperties::PrefaceProperties;
    uint32_t identificationsCount() const;
    Identification* identification(uint32_t i) const;
    ContentStorage* contentStorage() const;
    GenericPackage* primaryPackage() const;
};

class Identification : public IdentificationProperties<TrackableMetadataSet> {
public:
    using IdentificationProperties::IdentificationProperties;
};

class ContentStorage : public TrackableMetadataSet {
public:
    using TrackableMetadataSet::TrackableMetadataSet;
    uint32_t packagesCount() const;
    GenericPackage* package(uint32_t i) const;
    uint32_t essenceContainerDataCount() const;
    EssenceContainerData* essenceContainerData(uint32_t i) const;
    /// The one whose linked package has this UID, or null.
    EssenceContainerData* essenceContainerDataFor(const Types::UMID32& packageUID) const;
};

class EssenceContainerData : public EssenceContainerDataProperties<TrackableMetadataSet> {
public:
    using EssenceContainerDataProperties::EssenceContainerDataProperties;
    /// The package with the UID `linkedPackageUID()`, or null.
    GenericPackage* linkedPackage() const;
};

class GenericPackage : public GenericPackageProperties<TrackableMetadataSet> {
public:
    using GenericPackageProperties::GenericPackageProperties;
    uint32_t tracksCount() const;
    Track* track(uint32_t i) const;
};

class MaterialPackage : public GenericPackage {
public:
    using GenericPackage::GenericPackage;
};

class SourcePackage : public GenericPackage {
public:
    using GenericPackage::GenericPackage;
    GenericDescriptor* descriptor() const;
};

class Track : public TrackProperties<TrackableMetadataSet> {
public:
    using TrackProperties::TrackProperties;
    /// Null also when a bare component stands in the place of the sequence.
    Sequence* sequence() const;
};

class TimelineTrack : public TimelineTrackProperties<Track> {
public:
    using TimelineTrackProperties::TimelineTrackProperties;
};

class EventTrack : public EventTrackProperties<Track> {
public:
    using EventTrackProperties::EventTrackProperties;
};

class StaticTrack : public Track {
public:
    using Track::Track;
};

class StructuralComponent : public StructuralComponentProperties<TrackableMetadataSet> {
public:
    using StructuralComponentProperties::StructuralComponentProperties;
};

class Sequence : public StructuralComponent {
public:
    using StructuralComponent::StructuralComponent;
    uint32_t structuralComponentsCount() const;
    StructuralComponent* structuralComponent(uint32_t i) const;
};

class SourceClip : public SourceClipProperties<StructuralComponent> {
public:
    using SourceClipProperties::SourceClipProperties;
};

class TimecodeComponent : public TimecodeComponentProperties<StructuralComponent> {
public:
    using TimecodeComponentProperties::TimecodeComponentProperties;
};

class DMSegment : public DMSegmentProperties<StructuralComponent> {
public:
    using DMSegmentProperties::DMSegmentProperties;
    MetadataSet* dmFramework() const;
};

class DMSourceClip : public DMSourceClipProperties<SourceClip> {
public:
    using DMSourceClipProperties::DMSourceClipProperties;
};

class Locator : public TrackableMetadataSet {
public:
    using TrackableMetadataSet::TrackableMetadataSet;
};

class NetworkLocator : public NetworkLocatorProperties<Locator> {
public:
    using NetworkLocatorProperties::NetworkLocatorProperties;
};

class TextLocator : public TextLocatorProperties<Locator> {
public:
    using TextLocatorProperties::TextLocatorProperties;
};

class GenericDescriptor : public TrackableMetadataSet {
public:
    using TrackableMetadataSet::TrackableMetadataSet;
    uint32_t locatorsCount() const;
    Locator* locator(uint32_t i) const;
    /// What adds to this descriptor, such as a `JPEG2000PictureSubDescriptor` (property "SubDescriptors").
    uint32_t linkedSubDescriptorsCount() const;
    MetadataSet* linkedSubDescriptor(uint32_t i) const;
};

class FileDescriptor : public FileDescriptorProperties<GenericDescriptor> {
public:
    using FileDescriptorProperties::FileDescriptorProperties;
};

class MultipleDescriptor : public FileDescriptor {
public:
    using FileDescriptor::FileDescriptor;
    /// One for each essence track (property "SubDescriptorUIDs").
    uint32_t subDescriptorsCount() const;
    GenericDescriptor* subDescriptor(uint32_t i) const;
};

class GenericPictureEssenceDescriptor : public GenericPictureEssenceDescriptorProperties<FileDescriptor> {
public:
    using GenericPictureEssenceDescriptorProperties::GenericPictureEssenceDescriptorProperties;
    /// Another name of `captureGamma`.
    const Types::UniversalLabel* transferCharacteristic() const { return captureGamma(); }
};

class CDCIEssenceDescriptor : public CDCIEssenceDescriptorProperties<GenericPictureEssenceDescriptor> {
public:
    using CDCIEssenceDescriptorProperties::CDCIEssenceDescriptorProperties;
};

class MPEG2VideoDescriptor : public MPEG2VideoDescriptorProperties<CDCIEssenceDescriptor> {
public:
    using MPEG2VideoDescriptorProperties::MPEG2VideoDescriptorProperties;
};

class RGBAEssenceDescriptor : public RGBAEssenceDescriptorProperties<GenericPictureEssenceDescriptor> {
public:
    using RGBAEssenceDescriptorProperties::RGBAEssenceDescriptorProperties;
};

class GenericSoundEssenceDescriptor : public GenericSoundEssenceDescriptorProperties<FileDescriptor> {
public:
    using GenericSoundEssenceDescriptorProperties::GenericSoundEssenceDescriptorProperties;
};

class WaveAudioEssenceDescriptor : public WaveAudioEssenceDescriptorProperties<GenericSoundEssenceDescriptor> {
public:
    using WaveAudioEssenceDescriptorProperties::WaveAudioEssenceDescriptorProperties;
};

class AES3AudioEssenceDescriptor : public AES3AudioEssenceDescriptorProperties<WaveAudioEssenceDescriptor> {
public:
    using AES3AudioEssenceDescriptorProperties::AES3AudioEssenceDescriptorProperties;
};

class GenericDataEssenceDescriptor : public GenericDataEssenceDescriptorProperties<FileDescriptor> {
public:
    using GenericDataEssenceDescriptorProperties::GenericDataEssenceDescriptorProperties;
};

class ANCPacketsDescriptor : public GenericDataEssenceDescriptor {
public:
    using GenericDataEssenceDescriptor::GenericDataEssenceDescriptor;
};

class VBIDataDescriptor : public GenericDataEssenceDescriptor {
public:
    using GenericDataEssenceDescriptor::GenericDataEssenceDescriptor;
};

class JPEG2000PictureSubDescriptor : public JPEG2000PictureSubDescriptorProperties<TrackableMetadataSet> {
public:
    using JPEG2000PictureSubDescriptorProperties::JPEG2000PictureSubDescriptorProperties;
    /// Another name of `csiz`.
    const Types::UInt16* componentCount() const { return csiz(); }
    /// Depth of component `i` less one, the highest bit set for signed samples; 0 when it is missing.
    uint8_t ssiz(uint32_t i) const;
};

/** Keys of further sets that a header may hold and that no class stands for. */
namespace StructuralMetadataKeys {
inline constexpr KLV::Key waveAudioPhysicalDescriptor{"06.0e.2b.34.02.53.01.01.0d.01.01.01.01.01.50.00"};
inline constexpr KLV::Key unknownChunkSet{"06.0e.2b.34.02.53.01.01.0d.01.01.01.01.01.4f.00"};
/// Equal to no key of a file.
inline constexpr KLV::Key smpte331MTimeDateItemDescriptor{"00.00.00.00.00.00.00.00.00.00.00.00.00.00.00.00"};
} // namespace StructuralMetadataKeys

/** What a track carries, as its sequence says in `dataDefinition`. */
namespace DataDefinitionULs {
inline constexpr Types::UniversalLabel picture{"06.0e.2b.34.04.01.01.01.01.03.02.02.01.00.00.00"};
inline constexpr Types::UniversalLabel audio{"06.0e.2b.34.04.01.01.01.01.03.02.02.02.00.00.00"};
inline constexpr Types::UniversalLabel data{"06.0e.2b.34.04.01.01.01.01.03.02.02.03.00.00.00"};
inline constexpr Types::UniversalLabel descriptiveMetadata{"06.0e.2b.34.04.01.01.01.01.03.02.01.10.00.00.00"};
inline constexpr Types::UniversalLabel timecode12MInactive{"06.0e.2b.34.04.01.01.01.01.03.02.01.01.00.00.00"};
inline constexpr Types::UniversalLabel timecode12MActive{"06.0e.2b.34.04.01.01.01.01.03.02.01.02.00.00.00"};
inline constexpr Types::UniversalLabel timecode309M{"06.0e.2b.34.04.01.01.01.01.03.02.01.03.00.00.00"};
} // namespace DataDefinitionULs

} // namespace MSDK::Pro::Metadata::Structural
