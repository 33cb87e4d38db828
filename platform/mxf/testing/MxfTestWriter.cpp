/*
 * Writes whole test clips with `MxfFile`: OP1a with interleaved edit units, OP-Atom with all
 * essence in one packet, and OP1b with a body for each track. Plans of packages and tracks come
 * first, and the metadata, the container labels and the element keys follow from them.
 * `OP1aWriter` takes access units in stored order, measures and writes each edit unit and keeps
 * its index entry until the chosen place for the index comes; `Finish` then closes the file and
 * fills in durations that were unknown. `SplitElementaryStream` makes such access units from a
 * stream with the help of ffprobe.
 */
#include "mxf/testing/MxfTestWriter.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <sstream>
#include <stdexcept>

#include "mxf/StructuralMetadata.h"

namespace mxf_testing {

namespace DataDefinitionULs = MSDK::Pro::Metadata::Structural::DataDefinitionULs;

namespace {

// Of the picture's index table. Other bodies count up from it: body 2 has index 130, body 3 has
// 131.
constexpr uint32_t kIndexSID = 129;
constexpr uint32_t kPictureBody = 1;
constexpr uint32_t kTimecodeTrack = 1;
constexpr int kClipLengthFieldSize = 9;
// Stands in the header until `OP1aWriter::Finish` knows the length. It takes as many bytes as a
// real duration, so the metadata can be overwritten in place.
constexpr int64_t kUnknownDuration = -1;

constexpr KLV::Key kSystemPackKey{"06.0e.2b.34.02.05.01.01.0d.01.03.01.04.01.01.00"};
constexpr size_t kSystemPackSize = 57;
constexpr KLV::Key kAncKey{"06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.02.01"};
constexpr KLV::Key kVbiKey{"06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.01.01"};

constexpr UniversalLabel kOPAtom{"06.0e.2b.34.04.01.01.02.0d.01.02.01.10.00.00.00"};
constexpr UniversalLabel kOP1b{"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.09.00"};
constexpr UniversalLabel kAncContainer{"06.0e.2b.34.04.01.01.09.0d.01.03.01.02.0e.00.00"};
constexpr UniversalLabel kVbiContainer{"06.0e.2b.34.04.01.01.09.0d.01.03.01.02.0d.00.00"};

enum class Wrapping { frame, clip, custom };

// Sound

constexpr uint32_t kAES3Channels = 8;

/** What the codings of sound differ in. */
struct SoundForm {
    uint8_t itemType;                  ///< byte 12 of the key
    uint8_t frameElement, clipElement; ///< byte 14
    UniversalLabel frameContainer, clipContainer;
    const char* descriptor;
};

// `FormOf` uses the coding as an index, so the rows must stay in the order of the `SoundCoding`
// values, and a new coding needs a row here.
constexpr SoundForm kSoundForms[] = {
    {0x16, 0x01, 0x02, UniversalLabel("06.0e.2b.34.04.01.01.01.0d.01.03.01.02.06.01.00"),
     UniversalLabel("06.0e.2b.34.04.01.01.01.0d.01.03.01.02.06.02.00"), "WaveAudioEssenceDescriptor"},
    {0x06, 0x10, 0x10, container::kD10, container::kD10, "GenericSoundEssenceDescriptor"},
    // A-law has a container of its own for pieces that are neither frames nor clips, and the files use that one.
    {0x16, 0x0a, 0x0a, UniversalLabel("06.0e.2b.34.04.01.01.03.0d.01.03.01.02.0a.03.00"),
     UniversalLabel("06.0e.2b.34.04.01.01.03.0d.01.03.01.02.0a.03.00"), "GenericSoundEssenceDescriptor"},
};

const SoundForm& FormOf(const SoundTrack& track) { return kSoundForms[static_cast<int>(track.coding)]; }

// Whole bytes: 16 bits take 2, 20 and 24 bits take 3.
uint32_t SampleSize(const SoundTrack& track) { return (track.bits + 7) / 8; }

uint32_t SampleAt(const SoundTrack& track, uint64_t frame, uint32_t channel) {
    // Channels are interleaved. In 16-bit stereo, frame 3 of channel 1 lies at (3 * 2 + 1) * 2 =
    // 14.
    const uint64_t position = (frame * track.channels + channel) * SampleSize(track);
    // Where the track has no samples, or no more of them, a pattern tells frame and channel: frame
    // 5 of channel 2 gives 2005. Callers keep as many low bits as their format holds.
    if (position + SampleSize(track) > track.samples.size()) return static_cast<uint32_t>(frame + 1000 * channel);
    uint32_t sample = 0;
    // Samples are little-endian, so reading starts at the last byte. The result is not
    // sign-extended.
    for (uint32_t i = SampleSize(track); i-- > 0;) sample = sample << 8 | track.samples[position + i];
    return sample;
}

void PutLittleEndian(Bytes& out, uint32_t value, uint32_t size) {
    for (uint32_t i = 0; i < size; ++i) out.push_back(static_cast<uint8_t>(value >> (8 * i)));
}

/** Eight words for each sample frame behind a header that tells their count and which channels are there. A word holds
 *  the channel number, the sample in 24 bits and flags. */
Bytes MakeAES3(const SoundTrack& track, uint64_t first, uint64_t count) {
    Bytes value{0};
    // The count has 16 bits, so `count` must stay below 65,536.
    PutLittleEndian(value, static_cast<uint32_t>(count), 2);
    // One bit for each channel that is there: 0x03 for stereo, 0xff for eight or more.
    value.push_back(static_cast<uint8_t>((1 << std::min(track.channels, kAES3Channels)) - 1));
    for (uint64_t frame = first; frame < first + count; ++frame)
        for (uint32_t channel = 0; channel < kAES3Channels; ++channel) {
            // Samples move to the top of the 24 bits, so 0x1234 of 16 bits becomes 0x123400;
            // `bits` must not exceed 24. Channels that the track lacks still get their words, with
            // silence.
            const uint32_t sample = channel < track.channels ? SampleAt(track, frame, channel) << (24 - track.bits) : 0;
            // The channel takes the lowest four bits, the sample the 24 above them, and the flags
            // stay 0. The sample 0x123400 in channel 1 makes 0x01234001, stored as 01 40 23 01.
            PutLittleEndian(value, (sample & 0xFFFFFF) << 4 | channel, 4);
        }
    return value;
}

Bytes MakeSound(const SoundTrack& track, uint64_t first, uint64_t count) {
    if (track.coding == SoundCoding::aes3) return MakeAES3(track, first, count);
    Bytes value;
    for (uint64_t frame = first; frame < first + count; ++frame)
        for (uint32_t channel = 0; channel < track.channels; ++channel)
            PutLittleEndian(value, SampleAt(track, frame, channel), SampleSize(track));
    return value;
}

/// First sample frame of an edit unit. At 29.97 frames: 0, 1602, 3203, 4805, 6406, 8008.
uint64_t FirstSample(const SoundTrack& track, const Types::Rational& editRate, uint64_t editUnit) {
    // `carry` is a fraction of a sample that shifts the rounding. At 48,000 Hz and 30000/1001 a
    // carry of one half adds 15,000, and edit unit 1 starts at (48,048,000 + 15,000) / 30,000 =
    // 1602. Each start is computed from the beginning of the clip, so rounding errors do not add
    // up.
    const uint64_t rate = editRate.numerator(), carry = static_cast<uint64_t>(track.carry * rate);
    return (editUnit * track.sampleRate * editRate.denominator() + carry) / rate;
}

Bytes MakeSoundOfEditUnit(const SoundTrack& track, const Types::Rational& editRate, uint64_t editUnit) {
    // The count is the distance between two starts, so neighbouring edit units neither overlap nor
    // leave a gap. With the starts listed above the counts are 1602, 1601, 1602, 1601, 1602.
    const uint64_t first = FirstSample(track, editRate, editUnit);
    return MakeSound(track, first, FirstSample(track, editRate, editUnit + 1) - first);
}

// True when an edit unit has a whole number of samples: 48,000 Hz at 25 frames gives 1920 each
// time, while 30000/1001 leaves a remainder. `MakeEditUnit` uses it to decide whether a new slice
// must follow the sound.
bool HasConstantSize(const SoundTrack& track, const Types::Rational& editRate) {
    return uint64_t{track.sampleRate} * editRate.denominator() % editRate.numerator() == 0;
}

// The last four bytes tell the tracks apart: item type, count of sound elements, element type and
// number. Metadata and essence must both get their key from here with the same arguments, or
// tracks and elements no longer match.
KLV::Key SoundKey(const SoundTrack& track, uint32_t number, uint32_t count, Wrapping wrapping) {
    const SoundForm& form = FormOf(track);
    const uint8_t element = wrapping == Wrapping::clip ? form.clipElement : form.frameElement;
    const uint8_t key[] = {0x06,          0x0e,
                           0x2b,          0x34,
                           0x01,          0x02,
                           0x01,          0x01,
                           0x0d,          0x01,
                           0x03,          0x01,
                           form.itemType, static_cast<uint8_t>(count),
                           element,       static_cast<uint8_t>(number)};
    return KLV::Key(key);
}

// Metadata

/** An essence track as the metadata tell it. */
struct TrackPlan {
    UniversalLabel definition;
    KLV::Key key; ///< of its elements
    UniversalLabel container;
    std::string descriptor;
    // Adds what only this kind of descriptor has, after the common properties are in. The
    // functions made below refer to the options or the sound track they were made from, which must
    // outlive the plan.
    std::function<void(Set&)> describe;

    int64_t TrackNumber() const { return key[12] << 24 | key[13] << 16 | key[14] << 8 | key[15]; }
};

/** A source package and the body that holds its essence. */
struct PackagePlan {
    uint32_t bodySID;
    std::vector<TrackPlan> tracks;
};

TrackPlan PlanPicture(const ClipOptions& options, const UniversalLabel& defaultContainer) {
    // The default differs with the wrapping, so each kind of file passes its own; a container in
    // the options goes before it.
    const UniversalLabel& container = options.pictureContainer.size() ? options.pictureContainer : defaultContainer;
    return {DataDefinitionULs::picture, options.pictureKey, container, options.pictureDescriptor, [&options](Set& set) {
                set.Put("FrameLayout", 0)
                    .Put("StoredWidth", options.width)
                    .Put("StoredHeight", options.height)
                    .Put("AspectRatio", Types::Rational(16, 9))
                    .Put("PictureEssenceCoding", options.pictureCoding);
                // `Put` throws for a property that the set does not know, and not all descriptors
                // have these.
                if (set.Knows("HorizontalSubsampling"))
                    set.Put("ComponentDepth", 8).Put("HorizontalSubsampling", 2).Put("VerticalSubsampling", 1);
            }};
}

TrackPlan PlanSound(const SoundTrack& track, uint32_t number, uint32_t count, Wrapping wrapping) {
    const SoundForm& form = FormOf(track);
    return {DataDefinitionULs::audio, SoundKey(track, number, count, wrapping),
            wrapping == Wrapping::clip ? form.clipContainer : form.frameContainer, form.descriptor, [&track](Set& set) {
                const uint32_t frameSize = SampleSize(track) * track.channels;
                set.Put("AudioSamplingRate", Types::Rational(static_cast<int32_t>(track.sampleRate), 1))
                    .Put("ChannelCount", track.channels)
                    .Put("QuantizationBits", track.bits);
                // Only some of the sound descriptors know these two. For 24-bit stereo at 48,000
                // Hz they are 6 and 288,000.
                if (set.Knows("BlockAlign"))
                    set.Put("BlockAlign", frameSize).Put("AvgBps", frameSize * track.sampleRate);
            }};
}

TrackPlan PlanData(const KLV::Key& key, const UniversalLabel& container, const char* descriptor) {
    return {DataDefinitionULs::data, key, container, descriptor, [](Set&) {}};
}

const Types::Timestamp kDate({0x07, 0xe8, 3, 1, 12, 0, 0, 0}); // 1 March 2024, noon

/** Writes the sets that tell of the packages of one clip. */
class MetadataMaker {
public:
    // Keeps a reference to the options, and `Make` gives the metadata away, so an object serves
    // for one call while the options live.
    MetadataMaker(const ClipOptions& options, const Types::Rational& editRate, int64_t duration)
        : mOptions(options), mEditRate(editRate), mDuration(duration) {}

    Metadata Make(const std::vector<PackagePlan>& packages, const FileOptions& file) {
        // Sets go into the file in the order in which they are added, which puts the preface
        // first. The references stay valid while more sets follow.
        Set& preface = mMetadata.Add("Preface");
        Set& identification = mMetadata.Add("Identification");
        Set& storage = mMetadata.Add("ContentStorage");
        preface.Put("LastModifiedDate", kDate)
            .Put("Version", Types::VersionType({1, 3}))
            .Put("Identifications", {&identification})
            .Put("ContentStorage", storage)
            .Put("OperationalPattern", file.operationalPattern)
            .Put("EssenceContainers", file.essenceContainers)
            .Put("DMSchemes", std::vector<UniversalLabel>());
        identification.Put("ThisGenerationUID", Types::UUID::generate())
            .Put("CompanyName", mOptions.company)
            .Put("ProductName", mOptions.product)
            .Put("VersionString", mOptions.version)
            .Put("ProductUID", Types::UUID::generate())
            .Put("ModificationDate", kDate);

        Set& material = AddPackage("MaterialPackage");
        // `AddSourcePackage` appends to this list, so the material package gets its "Tracks" only
        // after the loop.
        std::vector<const Set*> materialTracks{&AddTimecodeTrack(Kind::played)};
        std::vector<const Set*> all{&material};
        std::vector<const Set*> containerData;
        for (const PackagePlan& plan : packages) {
            // This call sets `mLastPackage` to the new source package, which the
            // EssenceContainerData below then links; the two steps must stay in this order.
            all.push_back(&AddSourcePackage(plan, materialTracks));
            containerData.push_back(&mMetadata.Add("EssenceContainerData")
                                         .Put("LinkedPackageUID", mLastPackage)
                                         .Put("BodySID", plan.bodySID)
                                         .Put("IndexSID", kIndexSID - kPictureBody + plan.bodySID));
        }
        material.Put("Tracks", materialTracks);
        storage.Put("Packages", all).Put("EssenceContainerData", containerData);
        // A member is not moved by itself on return, and the metadata cannot be copied because
        // they own their sets.
        return std::move(mMetadata);
    }

private:
    /// Tracks of source packages tell what is stored, those of the material package what is played.
    enum class Kind { stored, played };

    Set& AddPackage(const char* name) {
        // Remembered for the source clips and the EssenceContainerData that refer to the package
        // made last.
        mLastPackage = Types::UMID32::generate();
        return mMetadata.Add(name)
            .Put("PackageUID", mLastPackage)
            .Put("PackageCreationDate", kDate)
            .Put("PackageModifiedDate", kDate);
    }

    Set& AddTrack(Kind kind, uint32_t id, int64_t number, const UniversalLabel& definition, Set& component) {
        // What is played leaves out the units before the origin: of 100 stored units with an
        // origin of 10, the material package plays 90, while the source track keeps 100 and states
        // the origin.
        const int64_t duration = kind == Kind::played ? mDuration - mOptions.origin : mDuration;
        component.Put("DataDefinition", definition).Put("Duration", duration);
        const Set& sequence = mMetadata.Add("Sequence")
                                  .Put("DataDefinition", definition)
                                  .Put("Duration", duration)
                                  .Put("StructuralComponents", {&component});
        return mMetadata.Add("TimelineTrack")
            .Put("TrackID", id)
            .Put("TrackNumber", number)
            .Put("EditRate", mEditRate)
            .Put("Origin", kind == Kind::stored ? mOptions.origin : 0)
            .Put("Sequence", sequence);
    }

    Set& AddTimecodeTrack(Kind kind) {
        // Uses the edit rate of the options, not `mEditRate`, which is the sampling rate for an
        // OP-Atom file of sound. 30000/1001 rounds to a base of 30.
        const double rate = double(mOptions.editRate.numerator()) / mOptions.editRate.denominator();
        // The source package starts earlier by the origin: with a start of 1000 and an origin of
        // 10 it begins at 990, so its unit 10 has the timecode 1000, like the first unit played.
        Set& timecode = mMetadata.Add("TimecodeComponent")
                            .Put("RoundedTimecodeBase", std::lround(rate))
                            .Put("StartTimecode", mOptions.startTimecode - (kind == Kind::stored ? mOptions.origin : 0))
                            .Put("DropFrame", mOptions.dropFrame);
        return AddTrack(kind, kTimecodeTrack, 0, DataDefinitionULs::timecode12MInactive, timecode);
    }

    /// With a track of the material package for each of its own.
    Set& AddSourcePackage(const PackagePlan& plan, std::vector<const Set*>& materialTracks) {
        Set& package = AddPackage("SourcePackage");
        std::vector<const Set*> tracks{&AddTimecodeTrack(Kind::stored)};
        std::vector<const Set*> descriptors;
        for (const TrackPlan& track : plan.tracks) {
            // The timecode track is in the list already and has ID 1, so the essence tracks of
            // each package count from 2.
            const auto id = static_cast<uint32_t>(tracks.size() + 1);
            // Two clips for each track: this one ends the chain, as the stored essence comes from
            // no other package, and the one below leads from the material package to this track.
            Set& origin = mMetadata.Add("SourceClip")
                              .Put("StartPosition", 0)
                              .Put("SourcePackageID", Types::UMID32())
                              .Put("SourceTrackID", 0);
            tracks.push_back(&AddTrack(Kind::stored, id, track.TrackNumber(), track.definition, origin));
            Set& clip = mMetadata.Add("SourceClip")
                            .Put("StartPosition", 0)
                            .Put("SourcePackageID", mLastPackage)
                            .Put("SourceTrackID", id);
            // IDs in the material package run on over all packages. With two packages of one track
            // each they are 2 and 3, though both source tracks have ID 2.
            materialTracks.push_back(
                &AddTrack(Kind::played, static_cast<uint32_t>(materialTracks.size() + 1), 0, track.definition, clip));
            // The link tells which track a descriptor belongs to once several stand under a
            // MultipleDescriptor.
            Set& descriptor = AddDescriptor(track.descriptor, track.container).Put("LinkedTrackID", id);
            track.describe(descriptor);
            descriptors.push_back(&descriptor);
        }
        // A package has a single "Descriptor", so several are gathered under one more. A plan
        // without tracks would leave the list empty, and `front()` below needs at least one.
        if (descriptors.size() > 1) {
            Set& multiple =
                AddDescriptor("MultipleDescriptor", kMultipleWrappings).Put("SubDescriptorUIDs", descriptors);
            descriptors = {&multiple};
        }
        return package.Put("Tracks", tracks).Put("Descriptor", *descriptors.front());
    }

    Set& AddDescriptor(const std::string& name, const UniversalLabel& container) {
        return mMetadata.Add(name)
            .Put("SampleRate", mEditRate)
            .Put("ContainerDuration", mDuration)
            .Put("EssenceContainer", container);
    }

    static constexpr UniversalLabel kMultipleWrappings{"06.0e.2b.34.04.01.01.03.0d.01.03.01.02.7f.01.00"};

    const ClipOptions& mOptions;
    const Types::Rational mEditRate;
    const int64_t mDuration;
    Metadata mMetadata;
    Types::UMID32 mLastPackage;
};

/// What the file says of itself unless the options say otherwise.
FileOptions CompleteFileOptions(FileOptions file, const UniversalLabel& pattern,
                                const std::vector<PackagePlan>& packages) {
    if (file.operationalPattern.size() == 0) file.operationalPattern = pattern;
    // Containers given in the options are taken as they are. Otherwise each label goes in once, in
    // the order of the tracks, so two sound tracks of the same coding add one.
    if (!file.essenceContainers.empty()) return file;
    for (const PackagePlan& package : packages)
        for (const TrackPlan& track : package.tracks)
            if (std::ranges::find(file.essenceContainers, track.container) == file.essenceContainers.end())
                file.essenceContainers.push_back(track.container);
    return file;
}

Metadata MakeMetadata(const ClipOptions& options, const Types::Rational& editRate, int64_t duration,
                      const std::vector<PackagePlan>& packages, const FileOptions& file) {
    // A duration in the options goes before the real one. `adjust` runs last, when all sets are in
    // place and nothing is written yet.
    Metadata metadata = MetadataMaker(options, editRate, options.duration.value_or(duration)).Make(packages, file);
    if (options.adjust) options.adjust(metadata);
    return metadata;
}

// Index

uint8_t FlagsOf(const AccessUnit& picture) {
    // Flags that come with the access unit win, then the key mark, and only then the type letter
    // counts.
    if (picture.flags) return *picture.flags;
    if (picture.isKey) return 0xC0; // random access, sequence header
    return picture.type == 'B' ? 0x33 : picture.type == 'P' ? 0x22 : 0x00;
}

/** Adds what pictures tell to the entries of their edit units, the first of which is `first`. An entry describes the
 *  picture stored at its place, but its temporal offset leads to the one that is shown there. */
void AddPictures(std::vector<IndexEntry>& entries, size_t first, std::span<const AccessUnit> pictures) {
    // A picture may be shown later than the last one stored so far, so entries are made on demand.
    // Growing can move them, which is why each line below calls this again and keeps no reference.
    const auto at = [&](size_t position) -> IndexEntry& {
        if (position >= entries.size()) entries.resize(position + 1);
        return entries[position];
    };
    // Finds the key picture that was current at the end of the previous call: if entry 4 has the
    // offset -4, the key is picture 0.
    size_t key = first ? first - 1 + entries[first - 1].keyFrameOffset : 0;
    for (size_t stored = first; stored < first + pictures.size(); ++stored) {
        const AccessUnit& picture = pictures[stored - first];
        if (picture.isKey) key = stored;
        // The unsigned difference wraps and the cast makes it negative: key 0 and picture 3 give
        // -3. With eight bits, a key picture can lie at most 128 places back.
        at(stored).keyFrameOffset = static_cast<int8_t>(key - stored);
        at(stored).flags = FlagsOf(picture);
        // The entry of the place where the picture is shown points back to where it is stored. For
        // I P B, shown as I B P, P has delay 1 and B has -1: entry 2 gets -1 and leads to picture
        // 1, entry 1 gets +1 and leads to picture 2.
        at(stored + picture.delay).temporalOffset = static_cast<int8_t>(-picture.delay);
    }
}

std::vector<IndexEntry> MakeEntries(std::span<const AccessUnit> pictures) {
    std::vector<IndexEntry> entries;
    AddPictures(entries, 0, pictures);
    // Drops entries that a delay created behind the last picture.
    entries.resize(pictures.size());
    return entries;
}

Bytes SystemPack(uint32_t editUnit) {
    // Bitmap, rate, type, channel handle, then the count of the edit unit; label, dates and times stay empty.
    Bytes value = Bytes{0x5c, 0x02, 0x00, 0x00, 0x00} + Number(editUnit, 2);
    // The rest is filled with zeros to a fixed size, so the pack never needs a slice of its own.
    value.resize(kSystemPackSize);
    return Packet(kSystemPackKey, value);
}

// The last value repeats for all later edit units. `values` must not be empty, which the callers
// check.
const Bytes& ValueOf(const std::vector<Bytes>& values, uint32_t editUnit) {
    return values[std::min<size_t>(editUnit, values.size() - 1)];
}

// Must agree with `MakeEditUnit`: the same conditions decide which elements exist, and the sound
// keys get the same numbers and count. An empty `pictureDescriptor` means a clip without picture.
std::vector<PackagePlan> PlanOP1a(const std::vector<SoundTrack>& sound, const ClipOptions& options) {
    PackagePlan package{kPictureBody, {}};
    if (!options.pictureDescriptor.empty()) package.tracks.push_back(PlanPicture(options, container::kAVCFrames));
    for (uint32_t i = 0; i < sound.size(); ++i)
        package.tracks.push_back(
            PlanSound(sound[i], options.firstSoundElement + i, static_cast<uint32_t>(sound.size()), Wrapping::frame));
    if (!options.anc.empty()) package.tracks.push_back(PlanData(kAncKey, kAncContainer, "ANCPacketsDescriptor"));
    if (!options.vbi.empty()) package.tracks.push_back(PlanData(kVbiKey, kVbiContainer, "VBIDataDescriptor"));
    return {package};
}

} // namespace

Bytes AncValue(const std::vector<DataLine>& lines) {
    Bytes value = Number(lines.size(), 2);
    for (const DataLine& line : lines) {
        Bytes words = line.words;
        // Rounds up to a multiple of four with zeros: 10 bytes become 12, 8 stay 8.
        words.resize((words.size() + 3) / 4 * 4);
        // The first length is the one before padding, the second the padded one, followed by an
        // item size of 1. A line with 10 bytes thus takes 14 + 12 = 26.
        value = value + Number(line.line, 2) + Bytes{line.wrapping, line.sampleCoding} + Number(line.words.size(), 2) +
                Number(words.size(), 4) + Number(1, 4) + words;
    }
    return value;
}

// OP1a

OP1aWriter::OP1aWriter(const std::filesystem::path& path, std::vector<SoundTrack> sound, ClipOptions options)
    : mSound(std::move(sound)),
      mOptions(std::move(options)),
      mFile(path, mOptions.file = CompleteFileOptions(mOptions.file, kOP1a, PlanOP1a(mSound, mOptions))) {
    // The initializer of `mFile` has completed `mOptions.file` from the same plan, so the preface
    // and the partition packs name the same pattern and containers. The metadata are kept, as
    // `Finish` may write them again.
    mMetadata = MakeMetadata(mOptions, mOptions.editRate, kUnknownDuration, PlanOP1a(mSound, mOptions), mOptions.file);
    mFile.StartPartition({.kind = PartitionKind::header,
                          .bodySID = mOptions.essenceInHeaderPartition ? kPictureBody : 0,
                          .indexSID = mOptions.index == IndexPlace::header ? kIndexSID : 0});
    mFile.WriteMetadata(mMetadata);
}

void OP1aWriter::Append(std::span<const AccessUnit> pictures) {
    if (pictures.empty()) return;
    // Comes first because `AppendEditUnit` expects an entry for the unit that it writes.
    AddPictures(mEntries, mEditUnits, pictures);
    if (mEditUnits == 0) {
        std::vector<uint32_t> sliceOffsets;
        // The first call fixes the delta entries for the whole clip. The last picture is measured
        // because the first may be longer by a header, and with an index in the header partition
        // this size must hold for the other units.
        const uint32_t size = Measure(MakeEditUnit(pictures.back()), mDeltas, sliceOffsets);
        // A non-zero `mEditUnitByteCount` marks edit units of constant size from here on. The
        // index is written now because it belongs in the header partition, ahead of the essence.
        if (mOptions.index == IndexPlace::header) {
            mEditUnitByteCount = size;
            WriteConstantIndex(pictures.front());
        }
        if (!mOptions.essenceInHeaderPartition) StartBody();
    }
    for (const AccessUnit& picture : pictures) AppendEditUnit(picture);
}

// The elements of the edit unit numbered `mEditUnits`, in stored order. That order must be the
// same each time, since the delta entries made from the first unit serve for all.
std::vector<OP1aWriter::Element> OP1aWriter::MakeEditUnit(const AccessUnit& picture) const {
    // An index in the header has no entries and so no slice offsets; with it only sound of uneven
    // length counts as variable.
    const bool isVariable = mOptions.index != IndexPlace::header;
    std::vector<Element> elements;
    if (mOptions.systemItem) elements.push_back({SystemPack(mEditUnits), false, false});
    if (!mOptions.pictureDescriptor.empty())
        elements.push_back({Packet(mOptions.pictureKey, picture.bytes, mOptions.lengthFieldSize), isVariable, true});
    if (mOptions.behindPicture) elements.push_back({mOptions.behindPicture(mEditUnits), isVariable, false});
    for (uint32_t i = 0; i < mSound.size(); ++i) {
        const KLV::Key key =
            SoundKey(mSound[i], mOptions.firstSoundElement + i, static_cast<uint32_t>(mSound.size()), Wrapping::frame);
        elements.push_back({Packet(key, MakeSoundOfEditUnit(mSound[i], mOptions.editRate, mEditUnits)),
                            !HasConstantSize(mSound[i], mOptions.editRate), false});
    }
    if (!mOptions.anc.empty())
        elements.push_back({Packet(kAncKey, ValueOf(mOptions.anc, mEditUnits)), isVariable, false});
    if (!mOptions.vbi.empty())
        elements.push_back({Packet(kVbiKey, ValueOf(mOptions.vbi, mEditUnits)), isVariable, false});
    return elements;
}

uint32_t OP1aWriter::Measure(const std::vector<Element>& elements, std::vector<DeltaEntry>& deltas,
                             std::vector<uint32_t>& sliceOffsets) const {
    // Offsets in a delta entry count from the start of its slice, so they stay the same for all
    // units, and only the slice offsets vary. With 100 bytes of system pack, a picture of V bytes
    // and two sounds of 200, the deltas are 0 and 100 in slice 0, then 0 and 200 in slice 1, which
    // starts at 100 + V.
    uint32_t offset = 0, sliceStart = 0;
    bool startsSlice = false; // behind every element of variable size
    for (const Element& element : elements) {
        if (startsSlice) sliceOffsets.push_back(sliceStart = offset);
        // The number of offsets so far is the slice number, so `sliceOffsets` must come in empty.
        // The -1 marks the picture, whose stored order differs from the order shown.
        deltas.push_back({static_cast<int8_t>(element.isReordered ? -1 : 0), static_cast<uint8_t>(sliceOffsets.size()),
                          offset - sliceStart});
        // Counts the fill too, as `Write` puts it behind each packet.
        offset += static_cast<uint32_t>(mFile.SizeInFile(element.packet.size()));
        startsSlice = element.isVariable;
    }
    return offset;
}

void OP1aWriter::AppendEditUnit(const AccessUnit& picture) {
    // A full partition is closed only when another unit arrives, so no empty body partition stands
    // before the footer. 0 means no limit.
    if (mOptions.editUnitsPerPartition && mEditUnitsInPartition == mOptions.editUnitsPerPartition) StartBody();
    const std::vector<Element> elements = MakeEditUnit(picture);
    std::vector<DeltaEntry> deltas;
    IndexEntry& entry = mEntries[mEditUnits];
    const uint32_t size = Measure(elements, deltas, entry.sliceOffsets);
    // Only the very first unit may be longer, by a header of exactly 512 bytes.
    const bool isLongFirst = mEditUnits == 0 && size == mEditUnitByteCount + 512;
    // A constant index would lead to wrong places after a unit of another size, so the call stops
    // before writing the unit.
    if (mEditUnitByteCount && size != mEditUnitByteCount && !isLongFirst)
        throw std::invalid_argument("edit units of different sizes need entries");

    // Taken before the elements are written, as writing moves the stream offset on.
    entry.streamOffset = mFile.StreamOffset();
    for (const Element& element : elements) mFile.Write(element.packet);
    ++mEditUnits;
    ++mEditUnitsInPartition;
}

void OP1aWriter::StartBody() {
    // Decided before the partition starts, because its pack names the index. With ten units in a
    // partition, the second body partition begins with the index of units 0 to 9; the first has
    // nothing to index yet.
    const bool hasIndex = mOptions.index == IndexPlace::following && mIndexedEditUnits < mEditUnits;
    mFile.StartPartition({.kind = PartitionKind::body, .bodySID = kPictureBody, .indexSID = hasIndex ? kIndexSID : 0});
    if (hasIndex) WriteIndex();
    mEditUnitsInPartition = 0;
}

IndexSegment OP1aWriter::Index(uint32_t first, uint32_t count) const {
    IndexSegment segment{.editRate = mOptions.editRate,
                         .start = first,
                         .duration = count,
                         .editUnitByteCount = mEditUnitByteCount,
                         .indexSID = kIndexSID,
                         .bodySID = kPictureBody,
                         .deltas = mDeltas};
    // Units of constant size need no entries. `mEntries` may reach beyond the units written, so
    // only the range asked for is copied.
    if (!mEditUnitByteCount) segment.entries.assign(mEntries.begin() + first, mEntries.begin() + first + count);
    return segment;
}

void OP1aWriter::WriteConstantIndex(const AccessUnit& firstPicture) {
    // Nothing is known of the length yet, so the segment has a duration of 0.
    IndexSegment others = Index(0, 0);
    if (mOptions.firstUnitHasSegment) {
        IndexSegment first = others;
        // The copy was made before, so it still starts at 0 and covers one unit, while the other
        // segment starts at 1.
        first.duration = others.start = 1;
        // `Measure` adds to the list, so the deltas copied from the other segment must go first.
        first.deltas.clear();
        std::vector<uint32_t> sliceOffsets;
        first.editUnitByteCount = Measure(MakeEditUnit(firstPicture), first.deltas, sliceOffsets);
        mFile.WriteIndex(first);
    }
    mFile.WriteIndex(others);
}

void OP1aWriter::WriteIndex() {
    mFile.WriteIndex(Index(mIndexedEditUnits, mEditUnits - mIndexedEditUnits));
    // Moves the mark on, so the next segment starts where this one ended and no unit is indexed
    // twice.
    mIndexedEditUnits = mEditUnits;
}

void OP1aWriter::Finish() {
    // An index in the header is written by now. With `following`, the footer takes the units since
    // the last body partition; with `footer`, it takes all of them.
    const bool isPending = mOptions.index == IndexPlace::following || mOptions.index == IndexPlace::footer;
    const bool hasIndex = isPending && mIndexedEditUnits < mEditUnits;
    mFile.StartPartition({.kind = PartitionKind::footer, .indexSID = hasIndex ? kIndexSID : 0});
    if (hasIndex) WriteIndex();
    mFile.Finish();
    // With a duration in the options the header had it from the start, so nothing needs rewriting.
    if (mOptions.duration) return;
    // Changes values where they stand and keeps their width, so the metadata have the size that
    // `RewriteMetadata` demands.
    mMetadata.PutEverywhere("Duration", mEditUnits);
    mMetadata.PutEverywhere("ContainerDuration", mEditUnits);
    mFile.RewriteMetadata(mMetadata);
}

void WriteOP1a(const std::filesystem::path& path, const std::vector<AccessUnit>& pictures,
               std::vector<SoundTrack> sound, ClipOptions options) {
    // All pictures are at hand here, so the header can tell the length at once.
    if (!options.duration) options.duration = static_cast<int64_t>(pictures.size());
    OP1aWriter clip(path, std::move(sound), std::move(options));
    clip.Append(pictures);
    clip.Finish();
}

// OP-Atom

namespace {

void WriteClip(const std::filesystem::path& path, const ClipOptions& options, const TrackPlan& track,
               const Bytes& essence, IndexSegment index, int64_t duration) {
    const std::vector<PackagePlan> packages{{kPictureBody, {track}}};
    const FileOptions fileOptions = CompleteFileOptions(options.file, kOPAtom, packages);
    MxfFile file(path, fileOptions);
    file.StartPartition({.kind = PartitionKind::header});
    // The tracks count in the edit rate of the index: frames for a picture, samples for sound.
    file.WriteMetadata(MakeMetadata(options, index.editRate, duration, packages, fileOptions));
    file.StartPartition({.kind = PartitionKind::body, .bodySID = kPictureBody});
    // The whole clip is one packet, and nine bytes of length also hold what exceeds the 16 MB
    // limit of a four-byte field.
    file.Write(Packet(track.key, essence, kClipLengthFieldSize));
    file.StartPartition({.kind = PartitionKind::footer, .indexSID = kIndexSID});
    index.indexSID = kIndexSID;
    if (options.index != IndexPlace::none) file.WriteIndex(index);
    file.Finish();
}

} // namespace

void WriteOPAtom(const std::filesystem::path& path, const std::vector<AccessUnit>& pictures, ClipOptions options) {
    Bytes essence;
    std::vector<IndexEntry> entries = MakeEntries(pictures);
    for (size_t i = 0; i < pictures.size(); ++i) {
        // Counts from the first byte of the essence, without the key and length of the packet
        // around it.
        entries[i].streamOffset = essence.size();
        // Moving the buffer in saves copying all earlier pictures each time.
        essence = std::move(essence) + pictures[i].bytes;
    }
    IndexSegment index{.editRate = options.editRate, .duration = static_cast<int64_t>(pictures.size())};
    // The first picture may be longer: some makers put a header of 512 bytes before it.
    const size_t size = pictures.empty() ? 0 : pictures.back().bytes.size();
    const auto isOfSize = [&](const AccessUnit& picture) { return picture.bytes.size() == size; };
    // The test leaves out the first picture: sizes of 1512, 1000 and 1000 give a constant 1000. An
    // empty list has size 0, which also keeps `begin() + 1` from being evaluated.
    if (size && std::all_of(pictures.begin() + 1, pictures.end(), isOfSize))
        index.editUnitByteCount = static_cast<uint32_t>(size);
    else
        index.entries = std::move(entries);
    WriteClip(path, options, PlanPicture(options, container::kAVCClip), essence, index, index.duration);
}

void WriteOPAtom(const std::filesystem::path& path, const SoundTrack& sound, ClipOptions options) {
    const uint32_t frameSize = SampleSize(sound) * sound.channels;
    // An edit unit is one sample for all channels. Without samples the clip gets one second of the
    // pattern from `SampleAt`; an incomplete frame at the end is dropped.
    const uint64_t frames = sound.samples.empty() ? sound.sampleRate : sound.samples.size() / frameSize;
    const IndexSegment index{.editRate = Types::Rational(static_cast<int32_t>(sound.sampleRate), 1),
                             .duration = static_cast<int64_t>(frames),
                             .editUnitByteCount = frameSize};
    WriteClip(path, options, PlanSound(sound, 0, 1, Wrapping::clip), MakeSound(sound, 0, frames), index,
              index.duration);
}

// OP1b

void WriteOP1b(const std::filesystem::path& path, const std::vector<AccessUnit>& pictures,
               const std::vector<SoundTrack>& sound, ClipOptions options) {
    std::vector<PackagePlan> packages{{kPictureBody, {PlanPicture(options, container::kAVCCustom)}}};
    // The size before adding gives the next body: the first sound track gets 2, the second 3. So
    // package `i` belongs to `sound[i - 1]`, as the loop below assumes.
    for (const SoundTrack& track : sound)
        packages.push_back(
            {static_cast<uint32_t>(packages.size()) + kPictureBody, {PlanSound(track, 0, 1, Wrapping::frame)}});
    const FileOptions fileOptions = CompleteFileOptions(options.file, kOP1b, packages);
    const auto duration = static_cast<int64_t>(pictures.size());

    MxfFile file(path, fileOptions);
    file.StartPartition({.kind = PartitionKind::header});
    file.WriteMetadata(MakeMetadata(options, options.editRate, duration, packages, fileOptions));

    // All entries exist beforehand, as the loop fills in their offsets by index. Sound keeps the
    // default flags, while the picture's table is replaced by one with its own.
    std::vector<std::vector<IndexEntry>> entries(packages.size(), std::vector<IndexEntry>(pictures.size()));
    entries.front() = MakeEntries(pictures);
    for (size_t unit = 0; unit < pictures.size(); ++unit)
        for (size_t i = 0; i < packages.size(); ++i) {
            // Each package gets a partition of its own for each edit unit: 10 pictures with 2
            // sound tracks make 30 body partitions.
            file.StartPartition({.kind = PartitionKind::body, .bodySID = packages[i].bodySID});
            // `StreamOffset` speaks of the current partition's body, so it must be asked after the
            // start of the partition and before the write.
            entries[i][unit].streamOffset = file.StreamOffset();
            file.Write(Packet(packages[i].tracks.front().key,
                              i == 0 ? pictures[unit].bytes : MakeSoundOfEditUnit(sound[i - 1], options.editRate, unit),
                              options.lengthFieldSize));
        }

    file.StartPartition({.kind = PartitionKind::footer, .indexSID = kIndexSID});
    // One segment for each body, all in the footer partition, told apart by their SIDs: 129 for
    // body 1, 130 for body 2.
    if (options.index != IndexPlace::none)
        for (size_t i = 0; i < packages.size(); ++i)
            file.WriteIndex({.editRate = options.editRate,
                             .duration = duration,
                             .indexSID = kIndexSID - kPictureBody + packages[i].bodySID,
                             .bodySID = packages[i].bodySID,
                             .entries = entries[i]});
    file.Finish();
}

// Elementary streams of ffmpeg

namespace {

/// Output of a program, line by line.
std::vector<std::string> Run(const std::string& command) {
    // The pointer closes the pipe on every way out. A program that fails does not throw here; it
    // shows in the output, which the caller must check.
    const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(command.c_str(), "r"), pclose);
    if (!pipe) throw std::runtime_error("cannot run " + command);
    std::string text;
    // `c` is an int so that EOF differs from a byte of 255.
    for (int c; (c = std::fgetc(pipe.get())) != EOF;) text += static_cast<char>(c);
    std::istringstream stream(text);
    std::vector<std::string> lines;
    for (std::string line; std::getline(stream, line);) lines.push_back(line);
    return lines;
}

Bytes ReadFile(const std::filesystem::path& path) {
    Bytes bytes(std::filesystem::file_size(path));
    std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes));
    return bytes;
}

/// Value of "name=value" in a line of fields that "|" separates.
std::string Field(const std::string& line, const std::string& name) {
    // The "|" in front keeps "pos" from matching the end of "pkt_pos". A field that is missing
    // gives an empty string.
    const size_t start = line.find("|" + name + "=");
    if (start == std::string::npos) return {};
    const size_t value = start + name.size() + 2;
    // In the last field `find` returns npos, and the huge length then takes the rest of the line.
    return line.substr(value, line.find('|', value) - value);
}

} // namespace

std::vector<AccessUnit> SplitElementaryStream(const std::filesystem::path& path) {
    const Bytes file = ReadFile(path);
    std::vector<AccessUnit> pictures;
    std::map<int64_t, size_t> byPosition;
    std::vector<std::string> frames; // in display order
    size_t end = 0;
    // Packets come in stored order and frames in display order, and their lines may be mixed. The
    // frames are therefore collected and evaluated after all packets are known.
    for (const std::string& line : Run("ffprobe -v error -select_streams v:0 -of compact -show_packets -show_frames "
                                       "-show_entries packet=pos,size:frame=pkt_pos,key_frame,pict_type '" +
                                       path.string() + "'")) {
        if (line.starts_with("frame|")) frames.push_back(line);
        if (!line.starts_with("packet|")) continue;
        const size_t position = std::stoull(Field(line, "pos")), size = std::stoull(Field(line, "size"));
        // Packets must join without gaps from byte 0, so that the pictures together are exactly
        // the file.
        if (position != end || position + size > file.size()) throw std::runtime_error("gap in " + path.string());
        end = position + size;
        // A frame names its packet by position only; this leads back to the number of the stored
        // picture.
        byPosition[static_cast<int64_t>(position)] = pictures.size();
        pictures.emplace_back(Bytes(file.begin() + position, file.begin() + end));
    }
    if (pictures.empty() || end != file.size()) throw std::runtime_error("ffprobe does not cover " + path.string());
    for (size_t display = 0; display < frames.size(); ++display) {
        const size_t stored = byPosition.at(std::stoll(Field(frames[display], "pkt_pos")));
        // How many places later the picture is shown than stored: one stored second and shown
        // third has 2 - 1 = 1, the one stored third and shown second has -1. `AddPictures` turns
        // this into temporal offsets.
        pictures[stored].delay = static_cast<int>(display) - static_cast<int>(stored);
        pictures[stored].type = Field(frames[display], "pict_type").at(0);
        pictures[stored].isKey = Field(frames[display], "key_frame") == "1";
    }
    return pictures;
}

} // namespace mxf_testing
