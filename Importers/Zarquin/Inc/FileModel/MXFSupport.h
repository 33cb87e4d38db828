#pragma once

#include "mxf/Forward.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace HSX {
class ReadWatch;
}

namespace MXFUtils {
class CustomFileDataSource;
}

namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;

// ---- What the key of a packet says. False for a null packet.

/// A sound element; its number tells the tracks of one content package apart.
bool GetSoundElementNumber(const MSDK::Pro::KLV::Packet* packet, uint32_t& number);
bool IsGCSoundElement(const MSDK::Pro::KLV::Packet* packet, uint8_t number);
/// Ancillary data as SMPTE ST 436 wraps them.
bool IsANCDataElement(const MSDK::Pro::KLV::Packet* packet);
bool IsPictureElementKey(const MSDK::Pro::KLV::Packet* packet);
bool IsSystemMetadataPackKey(const MSDK::Pro::KLV::Packet* packet);
/// Lens and camera metadata of SMPTE RDD 18, and what makers add to them.
bool IsCameraUnitMetadataSetKey(const MSDK::Pro::KLV::Packet* packet);
bool IsUserDefinedAcquisitionMetadataSetKey(const MSDK::Pro::KLV::Packet* packet);
bool IsSonyRawElementKey(const MSDK::Pro::KLV::Packet* packet);
/// The first element of an ARRIRAW frame.
bool IsArriFrameStartKey(const MSDK::Pro::KLV::Packet* packet);

// ---- What the header metadata say. The objects belong to the metadata; arguments may be null, and null, false, 0 or
// an empty list answer for what is missing. An essence container is described by its linked source package.

Structural::EssenceContainerData* GetEssenceContainerData(uint32_t index, const Structural::Preface* preface);
Structural::GenericPictureEssenceDescriptor* FindPictureDescriptor(const Structural::EssenceContainerData* container);
Structural::GenericDataEssenceDescriptor* FindDataDescriptor(const Structural::EssenceContainerData* container);
/** The sound descriptor that is linked to a track; with `anyTrack`, the first one. A package with a single descriptor
 *  answers that for every track. */
Structural::GenericSoundEssenceDescriptor* FindSoundDescriptor(const Structural::EssenceContainerData* container,
                                                               uint32_t trackID, bool anyTrack);
bool LacksSoundDescriptor(const Structural::EssenceContainerData* container);

enum EssenceKind : uint32_t { kPictureAndSound = 0, kPictureOnly = 1, kSoundOnly = 2 };
/// kPictureAndSound also when there is neither.
EssenceKind ClassifyEssenceContainer(const Structural::EssenceContainerData* container);

/** The `index`-th track of one kind. Callers pass what ClassifyEssenceContainer answered: 0 finds sound tracks, 2 all
 *  essence tracks (those of a container with sound alone), 3 the first sound track whatever the index; others none. */
Structural::TimelineTrack* FindTrackOfLinkedPackage(uint32_t index, const Structural::EssenceContainerData* container,
                                                    uint32_t kind);
/// What the library's readers find a track by. Some writers number no track, but all give them IDs.
uint32_t GetTrackName(const Structural::Track& track);
/// Edit units that the file holds of a track before its first one that is played; never below 0.
int64_t GetOrigin(const Structural::Track& track);
/// Dotted text of the linked package's UID; of any package, not only source packages.
std::u16string GetLinkedPackageName(const Structural::EssenceContainerData* container);
/// UIDs of the packages from which the clip takes its tracks, in track order.
std::vector<std::u16string> GetSourceClipPackageUIDs(const Structural::Preface* preface);
/// The first frame rate among the clip's tracks; rates of 500 and more are sampling rates.
bool GetMaterialPackageEditRate(const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata,
                                int32_t& numerator, int32_t& denominator);

// ---- Files and texts

/// Throws `IOError` when the file cannot be opened.
std::shared_ptr<MXFUtils::CustomFileDataSource> CreateCustomFileDataSource(const std::u16string& path,
                                                                           uint32_t bufferSize);
/// Throws `IOError` when a read has failed, also where somebody made do without what it would have brought.
void ThrowOnFailedRead(const HSX::ReadWatch& reads);
/// Writes the whole value to a file of its own, for a look at what a writer made. Throws `IOError`, and `NotEnoughData`
/// when the value ends early.
void DumpKLVValueToFile(const std::u16string& path, MSDK::Pro::KLV::Value& value);
/// Takes the mark of a long Windows path off its start.
void StripLongPathPrefix(std::u16string& path);
/// The host's two identities of a file as it is now, for its media-accelerator suite. False when it gives none.
bool GetMediaAcceleratorKeys(std::u16string path, char* pathKey, char* contentKey);
/// Avid keeps the media of its projects in folders of one name.
bool IsAvidMediaFilesPath(const std::u16string& path);
/// The file lies in a folder "Sub" that is not at the top: cards keep the proxies of their clips there.
bool IsInSubFolder(const std::u16string& path);
std::u16string AppendNumber(const std::u16string& text, uint32_t number);
/// Both without regard to the case of ASCII letters. An empty part is contained in every text but the empty one.
bool ContainsNoCase(std::u16string_view text, std::u16string_view part);
bool EqualsNoCase(std::u16string_view a, std::u16string_view b);
/// The number at the start of a text; 0 when there is none.
float ParseFloat(const std::u16string& text);

/// Whether an AVC access unit begins with a delimiter and a sequence parameter set, as some recorders write it.
bool HasLeadingAUDAndSPS(std::span<const uint8_t> accessUnit);

} // namespace Zarquin
