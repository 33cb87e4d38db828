/*
 * Turns the key of a metadata set into an object of the matching class and follows references from
 * one such object to others. `makeMetadataSet` picks the class from a table, and the getters rely
 * on that choice, because they answer null for an object of another class. They store nothing: a
 * call looks its label up in the set's own items through `itemCount` or `referenced`. The pointers
 * handed out own nothing and do not keep the metadata alive.
 */
#include "mxf/StructuralMetadata.h"

namespace MSDK::Pro::Metadata::Structural {

namespace ULs = StructuralMetadataULs;
namespace Keys = StructuralMetadataKeys;

namespace {

using Definition = std::shared_ptr<const MetaMetadata::MetaMetadataSet>;
using Owner = std::weak_ptr<const PartitionMetadata>;

// Gives the constructors one common signature, since the address of a constructor cannot be stored
// in a table. `T` has to accept these three arguments, which the classes do by inheriting their
// constructors.
template <class T>
std::unique_ptr<MetadataSet> make(const KLV::Key& key, Definition definition, Owner owner) {
    return std::make_unique<T>(key, std::move(definition), std::move(owner));
}

struct SetClass {
    const KLV::Key& key;
    std::unique_ptr<MetadataSet> (*make)(const KLV::Key&, Definition, Owner);
};

// A class without a row here is never created from a file: its sets become plain `MetadataSet`
// objects, and a getter that asks for the class answers null. `Track`, `GenericPackage` and
// `Locator` have no row because only classes derived from them are created.
constexpr SetClass kClasses[] = {
    {Keys::preface, make<Preface>},
    {Keys::identification, make<Identification>},
    {Keys::contentStorage, make<ContentStorage>},
    {Keys::essenceContainerData, make<EssenceContainerData>},
    {Keys::materialPackage, make<MaterialPackage>},
    {Keys::sourcePackage, make<SourcePackage>},
    {Keys::timelineTrack, make<TimelineTrack>},
    {Keys::eventTrack, make<EventTrack>},
    {Keys::staticTrack, make<StaticTrack>},
    {Keys::sequence, make<Sequence>},
    {Keys::sourceClip, make<SourceClip>},
    {Keys::timecodeComponent, make<TimecodeComponent>},
    {Keys::dmSegment, make<DMSegment>},
    {Keys::dmSourceClip, make<DMSourceClip>},
    {Keys::networkLocator, make<NetworkLocator>},
    {Keys::textLocator, make<TextLocator>},
    {Keys::fileDescriptor, make<FileDescriptor>},
    {Keys::multipleDescriptor, make<MultipleDescriptor>},
    {Keys::genericPictureEssenceDescriptor, make<GenericPictureEssenceDescriptor>},
    {Keys::cdciEssenceDescriptor, make<CDCIEssenceDescriptor>},
    {Keys::mpeg2VideoDescriptor, make<MPEG2VideoDescriptor>},
    {Keys::rgbaEssenceDescriptor, make<RGBAEssenceDescriptor>},
    {Keys::genericSoundEssenceDescriptor, make<GenericSoundEssenceDescriptor>},
    {Keys::waveAudioEssenceDescriptor, make<WaveAudioEssenceDescriptor>},
    {Keys::aes3AudioEssenceDescriptor, make<AES3AudioEssenceDescriptor>},
    {Keys::genericDataEssenceDescriptor, make<GenericDataEssenceDescriptor>},
    {Keys::ancPacketsDescriptor, make<ANCPacketsDescriptor>},
    {Keys::vbiDataDescriptor, make<VBIDataDescriptor>},
    {Keys::jpeg2000PictureSubDescriptor, make<JPEG2000PictureSubDescriptor>},
};

} // namespace

std::unique_ptr<MetadataSet> makeMetadataSet(const KLV::Key& key, Definition definition, Owner owner) {
    // The arguments are moved at most once, as a match returns at once; without a match they are
    // still intact for the fallback.
    for (const SetClass& setClass : kClasses)
        if (setClass.key == key) return setClass.make(key, std::move(definition), std::move(owner));
    // Never null, so sets of unknown kind are kept too, and getters that ask for a bare
    // `MetadataSet`, such as `dmFramework`, can still reach them.
    return make<MetadataSet>(key, std::move(definition), std::move(owner));
}

Preface* findPreface(const PartitionMetadata& metadata) {
    const std::vector<MetadataSet*> prefaces = metadata.find(Keys::preface);
    // With several prefaces the first one found counts.
    return prefaces.empty() ? nullptr : dynamic_cast<Preface*>(prefaces.front());
}

Preface* findPreface(const std::shared_ptr<const PartitionMetadata>& metadata) {
    return metadata ? findPreface(*metadata) : nullptr;
}

// Counts what the item lists, not what was loaded: an index below the count can still give null.
uint32_t Preface::identificationsCount() const { return itemCount(ULs::identifications); }
Identification* Preface::identification(uint32_t i) const {
    return referenced<Identification>(ULs::identifications, i);
}
ContentStorage* Preface::contentStorage() const { return referenced<ContentStorage>(ULs::contentStorage); }
GenericPackage* Preface::primaryPackage() const { return referenced<GenericPackage>(ULs::primaryPackage); }

uint32_t ContentStorage::packagesCount() const { return itemCount(ULs::packages); }
GenericPackage* ContentStorage::package(uint32_t i) const { return referenced<GenericPackage>(ULs::packages, i); }
uint32_t ContentStorage::essenceContainerDataCount() const { return itemCount(ULs::essenceContainerData); }
EssenceContainerData* ContentStorage::essenceContainerData(uint32_t i) const {
    return referenced<EssenceContainerData>(ULs::essenceContainerData, i);
}

// Scans in list order and takes the first match. Of three entries, one not loaded, one without a
// UID and one that matches, the first two are passed over and the third is returned.
EssenceContainerData* ContentStorage::essenceContainerDataFor(const Types::UMID32& packageUID) const {
    for (uint32_t i = 0; i < essenceContainerDataCount(); ++i)
        if (EssenceContainerData* data = essenceContainerData(i))
            if (const Types::UMID32* uid = data->linkedPackageUID(); uid && *uid == packageUID) return data;
    return nullptr;
}

GenericPackage* EssenceContainerData::linkedPackage() const {
    // The owner is asked for only when there is a UID, so metadata that is not null also proves
    // that the UID below may be dereferenced.
    const auto metadata = linkedPackageUID() ? owner() : nullptr;
    return metadata ? dynamic_cast<GenericPackage*>(metadata->findPackage(*linkedPackageUID())) : nullptr;
}

uint32_t GenericPackage::tracksCount() const { return itemCount(ULs::tracks); }
Track* GenericPackage::track(uint32_t i) const { return referenced<Track>(ULs::tracks, i); }
GenericDescriptor* SourcePackage::descriptor() const { return referenced<GenericDescriptor>(ULs::descriptor); }
Sequence* Track::sequence() const { return referenced<Sequence>(ULs::sequence); }

uint32_t Sequence::structuralComponentsCount() const { return itemCount(ULs::structuralComponents); }
// A `Sequence` is a `StructuralComponent` too, so a component may itself be a sequence.
StructuralComponent* Sequence::structuralComponent(uint32_t i) const {
    return referenced<StructuralComponent>(ULs::structuralComponents, i);
}

MetadataSet* DMSegment::dmFramework() const { return referenced<MetadataSet>(ULs::dmFramework); }

uint32_t GenericDescriptor::locatorsCount() const { return itemCount(ULs::locators); }
Locator* GenericDescriptor::locator(uint32_t i) const { return referenced<Locator>(ULs::locators, i); }
uint32_t GenericDescriptor::linkedSubDescriptorsCount() const { return itemCount(ULs::subDescriptors); }
// Asks for the base class because `JPEG2000PictureSubDescriptor` is no `GenericDescriptor` and
// would come back as null.
MetadataSet* GenericDescriptor::linkedSubDescriptor(uint32_t i) const {
    return referenced<MetadataSet>(ULs::subDescriptors, i);
}

// Separate from the inherited `linkedSubDescriptors` list: the two use different labels.
uint32_t MultipleDescriptor::subDescriptorsCount() const { return itemCount(ULs::subDescriptorUIDs); }
GenericDescriptor* MultipleDescriptor::subDescriptor(uint32_t i) const {
    return referenced<GenericDescriptor>(ULs::subDescriptorUIDs, i);
}

// The first byte of the component's entry: 7 means 8 bits unsigned, 0x89 means 10 bits signed. A 0
// is ambiguous, as one unsigned bit gives it too; `pictureComponentSizing(i)` tells whether the
// entry exists.
uint8_t JPEG2000PictureSubDescriptor::ssiz(uint32_t i) const {
    const Types::J2KComponentSizing* sizing = pictureComponentSizing(i);
    return sizing ? (*sizing)[0] : 0;
}

} // namespace MSDK::Pro::Metadata::Structural
