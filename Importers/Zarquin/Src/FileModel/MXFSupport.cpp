/*
 * Recognises packets by their keys, finds descriptors, tracks and package names in the header
 * metadata, and holds helpers for paths and texts. The key tests build on one comparison with a
 * byte pattern in which single bytes may be free, and they read the key but not the value. The
 * metadata lookups walk from the preface or an essence container to the linked package and its
 * tracks, and test the links on the way, since files may lack any of them. Nothing here keeps
 * state between calls.
 */
#include "FileModel/MXFSupport.h"

#include "CustomFileDataSource.h"
#include "HSX/Paths.h"
#include "HSX/ReadWatch.h"
#include "HSX/WholeFile.h"
#include "HostSuiteCache.h"
#include "MetadataLookups.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace Zarquin {

using namespace Structural;
using MSDK::Pro::KLV::Packet;
using MSDK::Pro::Types::Rational;
using MSDK::Pro::Types::sameLabel;
using MSDK::Pro::Types::UniversalLabel;

namespace {

constexpr size_t kKeySize = 16;
constexpr int kAny = -1;

/// Bytes of a key from its first one on, `kAny` where they are free.
using KeyPattern = std::initializer_list<int>;

// A pattern shorter than the key tests its beginning only, so the bytes behind it are left to the
// caller. It must not be longer than the 16 bytes that the size test guarantees.
bool KeyBegins(const Packet* packet, KeyPattern pattern) {
    if (!packet || packet->key().size() != kKeySize) return false;
    return std::ranges::equal(pattern, std::span(packet->key().data(), pattern.size()),
                              [](int wanted, uint8_t byte) { return wanted == kAny || wanted == byte; });
}

/// Byte 12 of an essence element: what the element carries, and in which kind of content package.
constexpr size_t kItemType = 12;
constexpr size_t kElementType = 14;
constexpr size_t kElementNumber = 15;

constexpr KeyPattern kEssenceElement = {0x06, 0x0E, 0x2B, 0x34, 0x01, 0x02, 0x01, 0x01, 0x0D, 0x01, 0x03, 0x01};

// The pattern covers bytes 0 to 11, and the item type is the byte right behind it, so the two
// tests together fix the first 13 bytes. KeyBegins goes first because it also rules out a null
// packet and a key too short for the index.
bool IsEssenceElement(const Packet* packet, std::initializer_list<uint8_t> itemTypes) {
    return KeyBegins(packet, kEssenceElement) &&
           std::ranges::find(itemTypes, packet->key()[kItemType]) != itemTypes.end();
}

/// Files of old writers carry it in place of `DataDefinitionULs::audio`.
constexpr UniversalLabel kLegacySound("80.7d.00.60.08.14.3e.6f.78.e1.eb.e1.6c.ef.11.d2");

/// Edit rates from here on are sampling rates.
constexpr int32_t kLowestSamplingRate = 12000;
constexpr int32_t kHighestFrameRate = 500;

// The cast answers null for a linked package of another class as well as for a missing one, so
// callers have a single case to test.
const SourcePackage* GetSourcePackage(const EssenceContainerData* container) {
    return container ? dynamic_cast<const SourcePackage*>(container->linkedPackage()) : nullptr;
}

bool IsSound(const UniversalLabel& definition) { return sameLabel(definition, DataDefinitionULs::audio); }

// The edit rate counts as well as the label, so a track with an unknown definition is still found.
// 48000/1 passes, while 24000/1001 does not: its numerator is large enough, but its denominator is
// not 1.
bool IsSoundTrack(const TimelineTrack& track, const UniversalLabel& definition) {
    const Rational* rate = track.editRate();
    return IsSound(definition) || sameLabel(definition, kLegacySound) ||
           (rate && rate->numerator() >= kLowestSamplingRate && rate->denominator() == 1);
}

// Only A to Z change. Accented and other letters stay as they are, so the comparisons built on
// this do not depend on a locale, but they do tell such letters apart by case.
char16_t ToLower(char16_t c) { return c >= u'A' && c <= u'Z' ? c + (u'a' - u'A') : c; }

} // namespace

// ---- Keys

bool GetSoundElementNumber(const Packet* packet, uint32_t& number) {
    // On a false answer `number` keeps the caller's value.
    if (!IsEssenceElement(packet, {0x06, 0x16})) return false;
    number = packet->key()[kElementNumber];
    return true;
}

// Narrower than GetSoundElementNumber: an element with item type 0x06 passes there but not here.
bool IsGCSoundElement(const Packet* packet, uint8_t number) {
    return IsEssenceElement(packet, {0x16}) && packet->key()[kElementNumber] == number;
}

bool IsANCDataElement(const Packet* packet) {
    return KeyBegins(packet,
                     {0x06, 0x0E, 0x2B, 0x34, 0x01, 0x02, 0x01, kAny, 0x0D, 0x01, 0x03, 0x01, 0x17, kAny, 0x02});
}

bool IsPictureElementKey(const Packet* packet) { return IsEssenceElement(packet, {0x05, 0x15, 0x18}); }

bool IsSystemMetadataPackKey(const Packet* packet) {
    // The pattern ends at byte 11, and the bytes behind it are tested one by one because byte 12
    // may have two values. Byte 13 is not looked at.
    return KeyBegins(packet, {0x06, 0x0E, 0x2B, 0x34, 0x02, kAny, 0x01, 0x01, 0x0D, 0x01, 0x03, 0x01}) &&
           (packet->key()[kItemType] == 0x04 || packet->key()[kItemType] == 0x14) &&
           packet->key()[kElementType] == 0x01;
}

bool IsCameraUnitMetadataSetKey(const Packet* packet) {
    return KeyBegins(packet,
                     {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x53, 0x01, 0x01, 0x0C, 0x02, 0x01, 0x01, 0x02, 0x01, 0, 0});
}

bool IsUserDefinedAcquisitionMetadataSetKey(const Packet* packet) {
    return KeyBegins(packet,
                     {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x53, 0x01, 0x01, 0x0C, 0x02, 0x01, 0x01, 0x7F, 0x01, 0, 0});
}

bool IsSonyRawElementKey(const Packet* packet) {
    return KeyBegins(packet,
                     {0x06, 0x0E, 0x2B, 0x34, 0x01, 0x02, 0x01, 0x06, 0x0E, 0x06, 0x0D, 0x03, 0x19, 0x01, 0x45, 0});
}

bool IsArriFrameStartKey(const Packet* packet) {
    // Two kinds of key count as the start of a frame. The first differs from the common essence
    // pattern already in byte 7, so it needs a pattern of its own.
    return KeyBegins(packet, {0x06, 0x0E, 0x2B, 0x34, 0x01, 0x02, 0x01, 0x0D, 0x0F, 0x01, 0x03, 0x01, 0x01, 0x01}) ||
           IsEssenceElement(packet, {0x15});
}

// ---- Header metadata

EssenceContainerData* GetEssenceContainerData(uint32_t index, const Preface* preface) {
    const ContentStorage* storage = preface ? preface->contentStorage() : nullptr;
    return storage ? storage->essenceContainerData(index) : nullptr;
}

GenericPictureEssenceDescriptor* FindPictureDescriptor(const EssenceContainerData* container) {
    return MXFUtils::FindDescriptor<GenericPictureEssenceDescriptor>(GetSourcePackage(container));
}

GenericDataEssenceDescriptor* FindDataDescriptor(const EssenceContainerData* container) {
    return MXFUtils::FindDescriptor<GenericDataEssenceDescriptor>(GetSourcePackage(container));
}

GenericSoundEssenceDescriptor* FindSoundDescriptor(const EssenceContainerData* container, uint32_t trackID,
                                                   bool anyTrack) {
    return MXFUtils::FindSoundDescriptor(GetSourcePackage(container), trackID, anyTrack);
}

// With `anyTrack` set, the track ID of 0 is meant as a filler and not as a track to look for.
bool LacksSoundDescriptor(const EssenceContainerData* container) { return !FindSoundDescriptor(container, 0, true); }

EssenceKind ClassifyEssenceContainer(const EssenceContainerData* container) {
    const bool hasPicture = FindPictureDescriptor(container);
    const bool hasSound = !LacksSoundDescriptor(container);
    // Equal flags mean both or neither. A container in which no descriptor is found is thus taken
    // for picture and sound, and only one that has exactly one of them gets a narrower kind.
    return hasPicture == hasSound ? kPictureAndSound : hasPicture ? kPictureOnly : kSoundOnly;
}

// Answers the track at place `index` among those that match `kind`, not among all tracks. Kinds
// other than 0, 2 and 3 find nothing. A track without a sequence or data definition matches no
// kind, not even by its edit rate.
TimelineTrack* FindTrackOfLinkedPackage(uint32_t index, const EssenceContainerData* container, uint32_t kind) {
    bool (*matches)(const TimelineTrack&, const UniversalLabel&) = nullptr;
    switch (kind) {
    case 0:
        matches = IsSoundTrack;
        break;
    case 2:
        matches = [](const TimelineTrack&, const UniversalLabel& definition) {
            return MXFUtils::IsEssenceDefinition(definition);
        };
        break;
    case 3:
        matches = [](const TimelineTrack&, const UniversalLabel& definition) { return IsSound(definition); };
        // This kind has just one answer, the first sound track, whatever index was asked for.
        index = 0;
        break;
    default:
        return nullptr;
    }
    const SourcePackage* package = GetSourcePackage(container);
    for (uint32_t i = 0; package && i < package->tracksCount(); ++i) {
        auto* track = dynamic_cast<TimelineTrack*>(package->track(i));
        const Sequence* sequence = track ? track->sequence() : nullptr;
        const UniversalLabel* definition = sequence ? sequence->dataDefinition() : nullptr;
        // The order of the tests matters: `index` goes down only for a track that matches. With
        // index 1, kind 0 and the tracks picture, sound, sound, the picture leaves it at 1, the
        // first sound makes it 0, and the second one is returned.
        if (definition && matches(*track, *definition) && index-- == 0) return track;
    }
    return nullptr;
}

uint32_t GetTrackName(const Track& track) {
    // A track number of 0 counts as none, so the track ID takes its place. Both kinds of number
    // come back alike, and 0 means that the track has neither.
    if (track.trackNumber() && track.trackNumber()->value() != 0) return track.trackNumber()->value();
    return track.trackID() ? track.trackID()->value() : 0;
}

int64_t GetOrigin(const Track& track) {
    const auto* timeline = dynamic_cast<const TimelineTrack*>(&track);
    // Positions are added to it, and damaged files give any number.
    constexpr int64_t kLargest = int64_t{1} << 40;
    // A negative origin becomes 0 and one above 2^40 becomes 2^40, which leaves ample room in 64
    // bits for adding a position. Tracks that are not timeline tracks answer 0.
    return timeline && timeline->origin() ? std::clamp<int64_t>(timeline->origin()->value(), 0, kLargest) : 0;
}

std::u16string GetLinkedPackageName(const EssenceContainerData* container) {
    const GenericPackage* package = container ? container->linkedPackage() : nullptr;
    return package && package->packageUID() ? package->packageUID()->toString() : std::u16string();
}

// Gives at most one UID for each track, in track order. Tracks without a usable clip leave no gap
// in the list, so a place in it is not a track index, and the same UID may occur more than once.
std::vector<std::u16string> GetSourceClipPackageUIDs(const Preface* preface) {
    constexpr uint32_t kMost = 16; // before the clip there may be a gap, but never thousands
    std::vector<std::u16string> uids;
    const MaterialPackage* package = MXFUtils::FindMaterialPackage(preface);
    for (uint32_t i = 0; package && i < package->tracksCount(); ++i) {
        const auto* track = dynamic_cast<const TimelineTrack*>(package->track(i));
        const Sequence* sequence = track ? track->sequence() : nullptr;
        for (uint32_t c = 0; sequence && c < std::min(sequence->structuralComponentsCount(), kMost); ++c) {
            const auto* clip = dynamic_cast<const SourceClip*>(sequence->structuralComponent(c));
            // A component that is no source clip, or a clip that names no package, does not end
            // the search. The next component is tried.
            if (!clip || !clip->sourcePackageID()) continue;
            uids.push_back(clip->sourcePackageID()->toString());
            break;
        }
    }
    return uids;
}

// Takes the first timeline track with a plausible rate. When there is none, the answer is false
// and both outputs stay untouched.
bool GetMaterialPackageEditRate(const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata,
                                int32_t& numerator, int32_t& denominator) {
    const MaterialPackage* package = MXFUtils::FindMaterialPackage(findPreface(metadata));
    for (uint32_t i = 0; package && i < package->tracksCount(); ++i) {
        const auto* track = dynamic_cast<const TimelineTrack*>(package->track(i));
        const Rational* rate = track ? track->editRate() : nullptr;
        // The denominator is tested before it divides. The limit then keeps out sound tracks:
        // 48000/1 gives 48000 and is passed over, while 30000/1001 gives 29 and is taken.
        if (!rate || rate->denominator() < 1 || rate->numerator() / rate->denominator() >= kHighestFrameRate) continue;
        numerator = rate->numerator();
        denominator = rate->denominator();
        return true;
    }
    return false;
}

// ---- Files and texts

std::shared_ptr<MXFUtils::CustomFileDataSource> CreateCustomFileDataSource(const std::u16string& path,
                                                                           uint32_t bufferSize) {
    return std::make_shared<MXFUtils::CustomFileDataSource>(path, bufferSize);
}

// Turns a failure that was only noted during the reads into an exception, so that code which saw
// no error itself still ends in the caller's handler.
void ThrowOnFailedRead(const HSX::ReadWatch& reads) {
    if (reads.HasSeenFailure()) throw MSDK::Pro::Exceptions::IOError("A read has failed", __FILE__, __LINE__);
}

void DumpKLVValueToFile(const std::u16string& path, MSDK::Pro::KLV::Value& value) {
    // The value may have been read in part already. Without going back to its start, the total
    // length would ask for more bytes than are left.
    value.rewind();
    const std::vector<uint8_t> bytes = MSDK::Pro::DataIO::readBytes(value, value.totalLength());
    if (HSX::WriteWholeFile(path, bytes.data(), bytes.size()) < 0)
        throw MSDK::Pro::Exceptions::IOError("Cannot write file", __FILE__, __LINE__);
}

void StripLongPathPrefix(std::u16string& path) {
    constexpr std::u16string_view kServer = u"\\\\?\\UNC\\";
    constexpr std::u16string_view kLocal = u"\\\\?\\";
    // The server form has to be tried first, because it begins with the local one too.
    // `\\?\UNC\server\share` loses the six characters from index 1 on and becomes
    // `\\server\share`, and `\\?\C:\clip.mxf` becomes `C:\clip.mxf`.
    if (path.starts_with(kServer))
        path.erase(1, 6); // two backslashes stay before the server's name
    else if (path.starts_with(kLocal))
        path.erase(0, kLocal.size());
}

// The path is taken by value since its prefix is cut off for the lookup. False means either that
// the suite is not there or that it answered with a negative code.
bool GetMediaAcceleratorKeys(std::u16string path, char* pathKey, char* contentKey) {
    const host::MediaAcceleratorSuite* suite = GetMediaAcceleratorSuite();
    StripLongPathPrefix(path);
    return suite && suite->GetMediaAcceleratorKeys(path.c_str(), 0, pathKey, contentKey) >= 0;
}

bool IsAvidMediaFilesPath(const std::u16string& path) {
    const std::u16string separator = HSX::PathUtils::GetPathSeparator();
    // With a separator on both sides, only a whole folder name matches, at any depth. The
    // comparison respects case.
    return path.find(separator + u"Avid MediaFiles" + separator) != std::u16string::npos;
}

bool IsInSubFolder(const std::u16string& path) {
    const std::u16string separator = HSX::PathUtils::GetPathSeparator();
    const std::u16string folder = separator + u"Sub" + separator;
    const std::u16string directory = HSX::PathUtils::GetDirectoryPart(path);
    // The directory must be longer than the folder's own text, so a `Sub` folder with nothing
    // before its leading separator does not count.
    return directory.size() > folder.size() && directory.ends_with(folder);
}

std::u16string AppendNumber(const std::u16string& text, uint32_t number) {
    return text + zelcore::string::Std8ToUTF16String(std::to_string(number));
}

bool ContainsNoCase(std::u16string_view text, std::u16string_view part) {
    // Searching for an empty part gives an empty range, which looks like no match, so that case is
    // decided beforehand. An empty text contains nothing, not even an empty part.
    return !text.empty() && (part.empty() || !std::ranges::search(text, part, {}, ToLower, ToLower).empty());
}

bool EqualsNoCase(std::u16string_view a, std::u16string_view b) {
    return std::ranges::equal(a, b, {}, ToLower, ToLower);
}

float ParseFloat(const std::u16string& text) {
    zelcore::UTF16StringStream stream(text);
    float number = 0;
    stream >> number;
    // Text that does not begin with a number gives 0, so callers cannot tell it from a real zero.
    // What follows the number is ignored.
    return stream ? number : 0;
}

bool HasLeadingAUDAndSPS(std::span<const uint8_t> accessUnit) {
    constexpr uint8_t kDelimiterAndStartCode[] = {0, 0, 0, 1, 0x09, 0x10, 0, 0, 0, 1};
    constexpr size_t kNalHeader = std::size(kDelimiterAndStartCode);
    constexpr uint8_t kSequenceParameterSet = 7;
    // The ten bytes must match exactly, and there must be one more for the header behind them. The
    // mask keeps the low five bits, the NAL unit type: 0x67 and 0x27 both give 7.
    return accessUnit.size() > kNalHeader && std::ranges::equal(kDelimiterAndStartCode, accessUnit.first(kNalHeader)) &&
           (accessUnit[kNalHeader] & 0x1F) == kSequenceParameterSet;
}

} // namespace Zarquin
