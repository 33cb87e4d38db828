/*
 * Answers questions about the parsed metadata of an MXF file: which package, track, descriptor,
 * timecode or raw container it holds. The lookups walk from the Preface to the content storage,
 * then to packages, tracks and descriptors, and test each pointer on the way, so a missing link
 * mostly ends in null, false or 0. Several answers hang on the first essence container with a
 * picture track, chosen by GetFirstEssenceContainerIndex. Some functions also fill an edit rate
 * passed by reference, and may do so even when they find nothing.
 */
#include "MetadataLookups.h"

#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <iterator>

namespace MXFUtils {

using namespace MSDK::Pro;
using namespace Structural;
using Types::UniversalLabel;

namespace {

/// Files of old writers carry it in place of `DataDefinitionULs::picture`.
constexpr UniversalLabel kLegacyPicture("80.7d.00.60.08.14.3e.6f.6f.3c.8c.e1.6c.ef.11.d2");

constexpr UniversalLabel kMultipleWrappings("06.0e.2b.34.04.01.01.03.0d.01.03.01.02.7f.01.00");

struct ArriRawContainer {
    UniversalLabel mLabel;
    uint32_t mKind;
};
constexpr ArriRawContainer kArriRawContainers[] = {
    {UniversalLabel("06.0e.2b.34.04.01.01.0d.0f.01.02.01.01.01.01.00"), 1},
    {UniversalLabel("06.0e.2b.34.04.01.01.0d.0d.01.03.01.02.22.01.00"), 1},
    {UniversalLabel("06.0e.2b.34.04.01.01.0d.0d.01.03.01.02.22.02.00"), 2},
};

// Accepts the legacy label as well, so whatever must see the standard label alone has to compare
// by itself, as kStrictPictureTrack does.
bool IsPicture(const UniversalLabel& definition) {
    return Types::sameLabel(definition, DataDefinitionULs::picture) || Types::sameLabel(definition, kLegacyPicture);
}

bool IsData(const UniversalLabel& definition) { return Types::sameLabel(definition, DataDefinitionULs::data); }

// No track, no sequence and no definition all give null, so callers need a single test.
const UniversalLabel* GetDataDefinition(const Track* track) {
    const Sequence* sequence = track ? track->sequence() : nullptr;
    return sequence ? sequence->dataDefinition() : nullptr;
}

/// The first timeline track whose data definition passes the test.
template <class Test>
TimelineTrack* FindTimelineTrack(const GenericPackage* package, Test&& test) {
    for (uint32_t i = 0; package && i < package->tracksCount(); ++i) {
        // Another kind of track becomes null here, which GetDataDefinition passes on as a null
        // definition, so the track is skipped.
        auto* track = dynamic_cast<TimelineTrack*>(package->track(i));
        const UniversalLabel* definition = GetDataDefinition(track);
        if (definition && test(*definition)) return track;
    }
    return nullptr;
}

// Takes a track of whatever kind, unlike FindTimelineTrack. FindPictureTrack casts the result
// afterwards and so gives null when the first picture track is no timeline track, even if a later
// one is.
Track* FindPictureTrackIn(const EssenceContainerData* container) {
    const GenericPackage* package = container ? container->linkedPackage() : nullptr;
    for (uint32_t i = 0; package && i < package->tracksCount(); ++i) {
        const UniversalLabel* definition = GetDataDefinition(package->track(i));
        if (definition && IsPicture(*definition)) return package->track(i);
    }
    return nullptr;
}

const GenericPackage* GetFirstLinkedPackage(const PartitionMetadataPtr& metadata) {
    const EssenceContainerData* container = GetFirstEssenceContainerData(findPreface(metadata));
    return container ? container->linkedPackage() : nullptr;
}

const ArriRawContainer* FindArriRawContainer(const UniversalLabel* label) {
    if (!label) return nullptr;
    // Searches by label but yields the whole row, since the caller needs the kind beside it.
    const auto* found = std::ranges::find(kArriRawContainers, *label, &ArriRawContainer::mLabel);
    return found == std::end(kArriRawContainers) ? nullptr : found;
}

TimecodeComponent* FindTimecodeIn(const Sequence& sequence) {
    constexpr uint32_t kMost = 16; // what begins with others is no timecode, and may go on for thousands
    for (uint32_t i = 0; i < std::min(sequence.structuralComponentsCount(), kMost); ++i)
        if (auto* timecode = dynamic_cast<TimecodeComponent*>(sequence.structuralComponent(i))) return timecode;
    return nullptr;
}

/// 0 unless the descriptor tells all three factors.
uint64_t GetBitRate(const GenericDescriptor* descriptor) {
    const auto* sound = dynamic_cast<const GenericSoundEssenceDescriptor*>(descriptor);
    if (!sound || !sound->channelCount() || !sound->quantizationBits()) return 0;
    const Types::Rational* rate = sound->audioSamplingRate();
    // Besides ruling out a division by zero, this keeps a negative numerator from turning into a
    // huge unsigned factor.
    if (!rate || rate->numerator() <= 0 || rate->denominator() <= 0) return 0;
    // Multiplies in 64 bits and divides last, so a fractional rate is cut off once, at the end.
    // Two channels of 24 bits at 48000/1 give 2 * (24 * 48000) / 1 = 2304000.
    return uint64_t{*sound->channelCount()} * (uint64_t{*sound->quantizationBits()} * rate->numerator()) /
           rate->denominator();
}

} // namespace

// ---- In the Preface

MaterialPackage* FindMaterialPackage(const Preface* preface) {
    if (!preface) return nullptr;
    // The primary package wins if it is a material package; otherwise the first one in storage
    // order is taken.
    if (auto* package = dynamic_cast<MaterialPackage*>(preface->primaryPackage())) return package;
    const ContentStorage* storage = preface->contentStorage();
    for (uint32_t i = 0; storage && i < storage->packagesCount(); ++i)
        if (auto* package = dynamic_cast<MaterialPackage*>(storage->package(i))) return package;
    return nullptr;
}

// With no picture track anywhere the index is 0, so a file with sound alone still gets its first
// container.
EssenceContainerData* GetFirstEssenceContainerData(const Preface* preface) {
    const ContentStorage* storage = preface ? preface->contentStorage() : nullptr;
    return storage ? storage->essenceContainerData(GetFirstEssenceContainerIndex(preface)) : nullptr;
}

// Returns 0 both for a match in the first container and for no match at all; a caller who must
// know the difference has to look for the picture track itself.
uint32_t GetFirstEssenceContainerIndex(const Preface* preface) {
    const ContentStorage* storage = preface ? preface->contentStorage() : nullptr;
    for (uint32_t i = 0; storage && i < storage->essenceContainerDataCount(); ++i)
        if (FindPictureTrackIn(storage->essenceContainerData(i))) return i;
    return 0;
}

TimelineTrack* FindPictureTrack(const Preface* preface) {
    return dynamic_cast<TimelineTrack*>(FindPictureTrackIn(GetFirstEssenceContainerData(preface)));
}

bool IsArriRawFile(const Preface* preface) {
    // The kind is thrown away, but a variable is needed because FindArriRawEssenceContainer
    // answers false to a null pointer.
    uint32_t kind = 0;
    return FindArriRawEssenceContainer(preface, &kind);
}

// Once both pointers are known to be set, the kind is cleared, so it reads 0 after a false result.
// With a null Preface it keeps the caller's value.
bool FindArriRawEssenceContainer(const Preface* preface, uint32_t* kind) {
    if (!preface || !kind) return false;
    *kind = 0;
    const UniversalLabel* label = preface->essenceContainer(0);
    if (!label) return false;
    ZEL_TRACE("Zarquin", 7, "essenceContainerKey: " << Utils::wstringToString(label->toString()));
    const ArriRawContainer* container = FindArriRawContainer(label);
    // The label for multiple wrappings says nothing about the content, so the next label decides.
    // It may be null, which FindArriRawContainer takes as no match. Labels beyond the second are
    // not tried.
    if (!container && Types::sameLabel(*label, kMultipleWrappings))
        container = FindArriRawContainer(preface->essenceContainer(1));
    if (container) *kind = container->mKind;
    return container != nullptr;
}

bool IsArriRawMetadata(const Metadata::PartitionMetadata& metadata) { return IsArriRawFile(findPreface(metadata)); }

// ---- In a package

template <class Descriptor>
Descriptor* FindDescriptor(const GenericPackage* package) {
    // Only a source package is asked for a descriptor. A multiple descriptor is searched one level
    // deep, in order; any other descriptor is itself the sole candidate, and a null one stays null
    // through the casts.
    const auto* source = dynamic_cast<const SourcePackage*>(package);
    GenericDescriptor* descriptor = source ? source->descriptor() : nullptr;
    const auto* multiple = dynamic_cast<const MultipleDescriptor*>(descriptor);
    if (!multiple) return dynamic_cast<Descriptor*>(descriptor);
    for (uint32_t i = 0; i < multiple->subDescriptorsCount(); ++i)
        if (auto* found = dynamic_cast<Descriptor*>(multiple->subDescriptor(i))) return found;
    return nullptr;
}
// The template's body is visible in this source file alone, so callers elsewhere link against
// these two instantiations. Another descriptor type needs a line of its own here.
template GenericPictureEssenceDescriptor* FindDescriptor(const GenericPackage* package);
template GenericDataEssenceDescriptor* FindDescriptor(const GenericPackage* package);

GenericSoundEssenceDescriptor* FindSoundDescriptor(const GenericPackage* package, uint32_t trackID, bool anyTrack) {
    const auto* source = dynamic_cast<const SourcePackage*>(package);
    GenericDescriptor* descriptor = source ? source->descriptor() : nullptr;
    const auto* multiple = dynamic_cast<const MultipleDescriptor*>(descriptor);
    // A lone descriptor is returned without a look at trackID, as there is nothing to choose
    // between.
    if (!multiple) return dynamic_cast<GenericSoundEssenceDescriptor*>(descriptor);
    for (uint32_t i = 0; i < multiple->subDescriptorsCount(); ++i) {
        auto* sound = dynamic_cast<GenericSoundEssenceDescriptor*>(multiple->subDescriptor(i));
        // A sound descriptor without a linked track ID matches only if anyTrack is set.
        if (sound && (anyTrack || (sound->linkedTrackID() && *sound->linkedTrackID() == trackID))) return sound;
    }
    return nullptr;
}

// Decides by exclusion: a label that is none of these counts as essence, unknown ones included.
bool IsEssenceDefinition(const UniversalLabel& definition) {
    static constexpr const UniversalLabel* kOthers[] = {
        &DataDefinitionULs::data, &DataDefinitionULs::descriptiveMetadata, &DataDefinitionULs::timecode309M,
        &DataDefinitionULs::timecode12MActive, &DataDefinitionULs::timecode12MInactive};
    return std::ranges::none_of(kOthers,
                                [&](const UniversalLabel* label) { return Types::sameLabel(*label, definition); });
}

// Picture takes the standard and the legacy label, strict picture the standard one alone, and
// essence whatever IsEssenceDefinition lets through. An unknown kind gives null.
TimelineTrack* FindPackageTrack(const GenericPackage* package, uint32_t kind) {
    switch (kind) {
    case kPictureTrack:
        return FindTimelineTrack(package, IsPicture);
    case kEssenceTrack:
        return FindTimelineTrack(package, IsEssenceDefinition);
    case kStrictPictureTrack:
        return FindTimelineTrack(package, [](const UniversalLabel& definition) {
            return Types::sameLabel(definition, DataDefinitionULs::picture);
        });
    default:
        return nullptr;
    }
}

TimelineTrack* FindDataTrack(const GenericPackage* package) { return FindTimelineTrack(package, IsData); }

// Rely on the component only when the result is true. The edit rate is overwritten by each
// timeline track visited that has one, so after a failure it holds the rate of the last such
// track.
bool FindTimecodeComponent(const GenericPackage* package, const Metadata::PartitionMetadata& metadata,
                           TimecodeComponent*& component, Types::Rational& editRate) {
    for (uint32_t i = 0; package && i < package->tracksCount(); ++i) {
        const auto* track = dynamic_cast<const TimelineTrack*>(package->track(i));
        if (!track) continue;
        // Set before the timecode is found, so that on success the rate belongs to the same track.
        // If that track has none, the value from an earlier track or from the caller remains.
        if (track->editRate()) editRate = *track->editRate();
        // A bare timecode component may stand where other tracks have their sequence.
        for (const auto& [label, element] : *track) {
            // Walks the raw elements of the track instead of calling sequence(), and resolves each
            // reference through the metadata; elements that are no references, or lead nowhere,
            // are passed over.
            const auto* reference = dynamic_cast<const Metadata::ReferenceElement*>(element);
            Metadata::MetadataSet* set = reference ? metadata.find(*reference->reference()) : nullptr;
            if (!set) continue;
            ZEL_TRACE("MXFUtils", 10,
                      "FindTimecodeComponent(): current instanceUID: "
                          << Utils::wstringToString(reference->reference()->toString()));
            const auto* sequence = dynamic_cast<const Sequence*>(set);
            component = sequence ? FindTimecodeIn(*sequence) : dynamic_cast<TimecodeComponent*>(set);
            if (component) return true;
        }
    }
    return false;
}

// Gives the rate at which the timecode counts, which may differ from the edit rate of its track.
// The track's denominator must not be zero.
Types::Rational GetTimecodeRate(const TimecodeComponent& timecode, const Types::Rational& track) {
    const int32_t base = timecode.roundedTimecodeBase() ? timecode.roundedTimecodeBase()->value() : 0;
    // Rounds a positive rate up to a whole number: 30000/1001 gives (30000 - 1 + 1001) / 1001 =
    // 30. A timecode base of 30 then agrees with the track, whose exact rate is returned.
    const int64_t rounded = (int64_t{track.numerator()} - 1 + track.denominator()) / track.denominator();
    if (base == 0 || base == rounded) return track;
    const bool isDropFrame = timecode.dropFrame() && *timecode.dropFrame();
    // A fractional track rate or drop frame marks the 1000/1001 family. Base 30 on a 60000/1001
    // track gives 30000/1001, while base 25 on a 50/1 track gives 25/1.
    const bool isSlow = isDropFrame || track.numerator() % track.denominator() != 0;
    return isSlow ? Types::Rational(base * 1000, 1001) : Types::Rational(base, 1);
}

// ---- In all the metadata

GenericPictureEssenceDescriptor* FindPictureDescriptor(PartitionMetadataPtr metadata) {
    const Preface* preface = findPreface(metadata);
    const ContentStorage* storage = preface ? preface->contentStorage() : nullptr;
    // Goes through the packages of the whole storage, whereas the search for sound looks only into
    // the package linked to the first essence container.
    for (uint32_t i = 0; storage && i < storage->packagesCount(); ++i)
        if (auto* picture = FindDescriptor<GenericPictureEssenceDescriptor>(storage->package(i))) return picture;
    return nullptr;
}

GenericSoundEssenceDescriptor* FindSoundDescriptor(PartitionMetadataPtr metadata, uint32_t trackID, bool anyTrack) {
    return FindSoundDescriptor(GetFirstLinkedPackage(metadata), trackID, anyTrack);
}

bool MetadataLacksSoundDescriptor(PartitionMetadataPtr metadata) { return !FindSoundDescriptor(metadata, 0, true); }

uint32_t ClassifyMetadataEssence(PartitionMetadataPtr metadata) {
    const bool hasPicture = FindPictureDescriptor(metadata);
    const bool hasSound = FindSoundDescriptor(metadata, 0, true);
    // 1 means picture without sound and 2 sound without picture; 0 stands for both as well as for
    // neither.
    return hasPicture == hasSound ? 0 : hasPicture ? 1 : 2;
}

// The first timeline track whose sequence begins with a source clip decides, and no later track is
// tried. The edit rate changes only if that track has one.
const Types::Position* GetSourcePackageStartPosition(PartitionMetadataPtr metadata, Types::Rational& editRate) {
    const auto* package = dynamic_cast<const SourcePackage*>(GetFirstLinkedPackage(metadata));
    for (uint32_t i = 0; package && i < package->tracksCount(); ++i) {
        const auto* track = dynamic_cast<const TimelineTrack*>(package->track(i));
        const Sequence* sequence = track ? track->sequence() : nullptr;
        const auto* clip = sequence ? dynamic_cast<const SourceClip*>(sequence->structuralComponent(0)) : nullptr;
        if (!clip) continue;
        if (track->editRate()) editRate = *track->editRate();
        return clip->startPosition();
    }
    return nullptr;
}

// Tries the material package first, then one source package, then all packages in storage order.
// The edit rate may already have been changed by a search that failed, so it means something only
// beside a component that is not null.
TimecodeComponent* FindClipTimecodeComponent(PartitionMetadataPtr metadata, Types::Rational& editRate) {
    const Preface* preface = findPreface(metadata);
    if (!preface) return nullptr;
    TimecodeComponent* component = nullptr;
    if (FindTimecodeComponent(FindMaterialPackage(preface), *metadata, component, editRate)) return component;

    const ContentStorage* storage = preface->contentStorage();
    const uint32_t count = storage ? storage->packagesCount() : 0;
    // The primary package is preferred if it is a source package; otherwise the loop stops at the
    // first source package in storage.
    const GenericPackage* source = dynamic_cast<const SourcePackage*>(preface->primaryPackage());
    for (uint32_t i = 0; !source && i < count; ++i) source = dynamic_cast<const SourcePackage*>(storage->package(i));
    if (FindTimecodeComponent(source, *metadata, component, editRate)) return component;

    // Visits the packages tried above once more, but also reaches further source packages and
    // other kinds.
    for (uint32_t i = 0; i < count; ++i)
        if (FindTimecodeComponent(storage->package(i), *metadata, component, editRate)) return component;
    return nullptr;
}

uint32_t GetAudioBitRate(PartitionMetadataPtr metadata) {
    const auto* package = dynamic_cast<const SourcePackage*>(GetFirstLinkedPackage(metadata));
    const GenericDescriptor* descriptor = package ? package->descriptor() : nullptr;
    const auto* multiple = dynamic_cast<const MultipleDescriptor*>(descriptor);
    if (!multiple) return static_cast<uint32_t>(GetBitRate(descriptor));
    uint64_t sum = 0;
    // Descriptors without sound add 0. Eight mono descriptors of 24 bits at 48000 add up to 8 *
    // 1152000 = 9216000.
    for (uint32_t i = 0; i < multiple->subDescriptorsCount(); ++i) sum += GetBitRate(multiple->subDescriptor(i));
    return static_cast<uint32_t>(sum);
}

} // namespace MXFUtils
