#pragma once

#include <cstdint>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "mxf/Klv.h"
#include "mxf/Types.h"

/** Writes the MXF files that ffmpeg cannot. For tests only.
 *
 *  One line makes a file from an elementary stream that ffmpeg wrote, with a frame index in display order:
 *
 *      WriteOP1a(path, SplitElementaryStream("clip.h264"), {{.channels = 2}}, {.pictureCoding = coding::kAVCHigh});
 *
 *  Frames may be any bytes, ANC data one value for each edit unit, and the metadata can be changed before it is
 *  written:
 *
 *      WriteOP1a(path, {Bytes(1000), Bytes(1000)}, {}, {
 *          .company = u"ARRI",
 *          .anc = {AncValue({{.line = 9, .words = {0x61, 0x01, 0x02}}})},
 *          .adjust = [](Metadata& m) { m["CDCIEssenceDescriptor"].Put("ComponentDepth", 12); }});
 *
 *  `OP1aWriter` writes the same file piece by piece: a growing file is one that was not finished yet. `WriteOPAtom`
 *  and `WriteOP1b` make the other layouts. What no recipe can do is composed from `MxfFile`, `Metadata`,
 *  `IndexSegment` and plain `Packet`s:
 *
 *      MxfFile file(path);
 *      file.StartPartition({.kind = PartitionKind::header});
 *      file.WriteMetadata(metadata);
 *      file.StartPartition({.kind = PartitionKind::body, .bodySID = 1});
 *      file.Write(Packet(key, Bytes(100), 9));
 *      file.Finish();
 *
 *  Everything throws `std::runtime_error` when it cannot do what is asked. */
namespace mxf_testing {

namespace KLV = MSDK::Pro::KLV;
namespace Types = MSDK::Pro::Types;
using Types::UniversalLabel;

using Bytes = std::vector<uint8_t>;

// Bytes

Bytes operator+(Bytes a, const Bytes& b);
/// Big-endian, 1 to 8 bytes.
Bytes Number(uint64_t value, int size);
/// Length fields have 1 to 9 bytes; 4 is what most files have.
Bytes Packet(const KLV::Key& key, const Bytes& value, int lengthFieldSize = 4);
/// A fill packet of `size` bytes in all, 20 or more.
Bytes Fill(uint64_t size);
/// An item of a local set with two-byte tags and lengths. A length that does not fit is stored modulo 65,536.
Bytes Item(uint16_t tag, const Bytes& value);

// Metadata

/** One metadata set. Properties have the names of the tables in `platform/mxf/data`, and their types: a number becomes
 *  as many bytes as its property has. Every set has an InstanceUID. */
class Set {
public:
    Set(const KLV::Key& key, std::string name);

    const std::string& Name() const { return mName; }
    const Types::UUID& UID() const { return mUID; }

    Set& Put(const std::string& property, int64_t number);
    Set& Put(const std::string& property, std::u16string_view text);
    Set& Put(const std::string& property, const Types::BaseType& value);
    Set& Put(const std::string& property, const std::vector<UniversalLabel>& labels);
    /// References
    Set& Put(const std::string& property, const Set& set);
    Set& Put(const std::string& property, const std::vector<const Set*>& sets);
    /// Any bytes as the value of a property.
    Set& PutBytes(const std::string& property, const Bytes& value);
    Set& Remove(const std::string& property);
    /// An item that no table knows; the primer pack gets a tag for its label.
    Set& PutItem(const UniversalLabel& label, const Bytes& value);
    /// An item whose tag stands in no primer pack.
    Set& PutItem(uint16_t tag, const Bytes& value);

private:
    friend class Metadata;
    struct StoredItem {
        UniversalLabel label; ///< empty: not in the primer pack
        uint16_t tag;         ///< 0: the primer pack gives one
        Bytes value;
    };

    struct Property;
    Property Find(const std::string& name) const;
    Set& Store(const UniversalLabel& label, uint16_t tag, const Bytes& value);

    KLV::Key mKey;
    std::string mName;
    Types::UUID mUID;
    std::vector<StoredItem> mItems;
};

/** The header metadata of a partition, in the order of the calls. The primer pack comes first unless `AddPrimer` puts
 *  it elsewhere, also more than once. Sets stay where they are while others are added. */
class Metadata {
public:
    /// A set of the tables.
    Set& Add(const std::string& name);
    /// A set of any key. Byte 5 of the key (53 or 13) says how its items are stored: two-byte or BER lengths.
    Set& Add(const KLV::Key& key);
    void AddPrimer();
    /// Any packets.
    void AddPackets(const Bytes& packets);

    /// The first set of this name.
    Set& operator[](const std::string& name) { return Get(name, 0); }
    Set& Get(const std::string& name, uint32_t number);
    void Remove(const Set& set);

    Bytes Serialize() const;

private:
    struct Part {
        std::unique_ptr<Set> set; ///< null for other packets
        Bytes packets;            ///< empty for a primer pack
    };
    std::vector<Part> mParts;
};

// Index tables

struct IndexEntry {
    int8_t temporalOffset = 0;
    int8_t keyFrameOffset = 0;
    uint8_t flags = 0x80;
    uint64_t streamOffset = 0;
    std::vector<uint32_t> sliceOffsets{};
    std::vector<Types::Rational> positions{};
};

struct DeltaEntry {
    int8_t posTableIndex = 0;
    uint8_t slice = 0;
    uint32_t elementDelta = 0;
};

struct IndexSegment {
    Types::Rational editRate{25, 1};
    int64_t start = 0;
    int64_t duration = 0;
    uint32_t editUnitByteCount = 0;
    uint32_t indexSID = 2;
    uint32_t bodySID = 1;
    uint8_t sliceCount = 0;
    uint8_t posTableCount = 0;
    std::vector<DeltaEntry> deltas{};
    std::vector<IndexEntry> entries{};
    /// Further items, for instance malformed ones: `Item(0x3f05, Number(1, 2))`.
    Bytes items{};

    /// As a packet.
    Bytes Serialize() const;
};

// Files

enum class PartitionKind : uint8_t { header = 2, body = 3, footer = 4, genericStream = 0x11 };

struct PartitionOptions {
    PartitionKind kind = PartitionKind::body;
    uint32_t bodySID = 0;
    uint32_t indexSID = 0;
    /** 1 open and incomplete, 2 closed and incomplete, 3 open and complete, 4 closed and complete. Without a value the
     *  partition is open and incomplete until `Finish` makes it closed and complete. */
    std::optional<uint8_t> status{};
};

struct FileOptions {
    UniversalLabel operationalPattern{"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.09.00"};
    std::vector<UniversalLabel> essenceContainers{};
    /// Fill brings every packet to a multiple of this; 1 writes no fill.
    uint32_t kagSize = 1;
    /// Bytes before the header partition. Offsets in the file do not count them.
    Bytes runIn{};
};

/** A file, written in the order of the calls. Every call leaves the bytes on disk, so that a reader may open the file
 *  between two of them. BodyOffset, PreviousPartition and the byte counts are kept up to date; `Finish` fills in what
 *  only the end of the file shows. */
class MxfFile {
public:
    explicit MxfFile(const std::filesystem::path& path, FileOptions options = {});

    void StartPartition(const PartitionOptions& options);
    void WriteMetadata(const Metadata& metadata);
    /// Over the header partition's metadata, which must have been as long.
    void RewriteMetadata(const Metadata& metadata);
    void WriteIndex(const IndexSegment& segment);
    /// Essence, or anything else.
    void Write(const Bytes& packets);
    /// Where the next essence packet of the current partition's body will lie, as index tables count.
    uint64_t StreamOffset() const;
    /// Of the next packet, from the start of the file.
    uint64_t FileOffset() const { return mPosition; }

    /** Ends the file: names the footer partition, if there is one, in every partition, makes the partitions closed and
     *  complete, and writes the random index pack. */
    void Finish(bool randomIndexPack = true);

private:
    struct Partition {
        PartitionOptions options;
        uint64_t offset; ///< from the header partition
        uint64_t previous;
        uint64_t bodyOffset;
        uint64_t headerByteCount = 0;
        uint64_t indexByteCount = 0;
    };
    enum class Area { metadata, index, essence };

    Bytes MakePack(const Partition& partition, uint64_t footer, uint8_t status) const;
    void Append(const Bytes& bytes, Area area);
    void Overwrite(uint64_t offset, const Bytes& bytes);
    void UpdatePack(const Partition& partition);

    FileOptions mOptions;
    std::fstream mFile;
    uint64_t mPosition = 0;
    uint64_t mMetadataOffset = 0;
    uint64_t mMetadataSize = 0;
    std::vector<Partition> mPartitions;
    std::map<uint32_t, uint64_t> mStreamOffsets; ///< by body
};

// Essence

/** One stored picture. Plain bytes are a picture that stands alone. */
struct AccessUnit {
    AccessUnit(Bytes bytes) : bytes(std::move(bytes)) {}

    Bytes bytes;
    char type = 'I';      ///< I, P or B
    bool isKey = true;    ///< decoding can start here
    int64_t display = -1; ///< position in display order; -1: as stored
};

/** Cuts a raw .h264, .hevc or .m2v file into the packets that ffprobe sees, which cover it exactly. */
std::vector<AccessUnit> SplitElementaryStream(const std::filesystem::path& path);

enum class SoundCoding { pcm, aes3, aLaw };

/** One sound element or file. */
struct SoundTrack {
    uint32_t channels = 1;
    uint32_t bits = 16;
    uint32_t sampleRate = 48000;
    SoundCoding coding = SoundCoding::pcm;
    /// Interleaved and little-endian, as stored. Empty: a ramp that lasts as long as the picture.
    Bytes samples{};
};

/** One ANC packet or VBI line, as it lies in the data element of an edit unit. */
struct DataLine {
    uint16_t line = 9;
    uint8_t wrapping = 1;     ///< 1 frame, 2 first field, 3 second field
    uint8_t sampleCoding = 4; ///< 8-bit luma samples
    /// DID, SDID, data count and data, without checksum; for VBI the samples.
    Bytes words{};
};
/// The value of the data element of one edit unit.
Bytes AncValue(const std::vector<DataLine>& lines);

/** Labels for `ClipOptions::pictureCoding` and `pictureContainer`. */
namespace coding {
inline constexpr UniversalLabel kMPEG2LongGOP{"06.0e.2b.34.04.01.01.03.04.01.02.02.01.04.03.00"}; ///< 4:2:2 high level
inline constexpr UniversalLabel kAVCHigh{"06.0e.2b.34.04.01.01.0a.04.01.02.02.01.31.40.01"};
inline constexpr UniversalLabel kAVCIntra100{"06.0e.2b.34.04.01.01.0a.04.01.02.02.01.32.31.01"};
inline constexpr UniversalLabel kHEVC{"06.0e.2b.34.04.01.01.0d.04.01.02.02.01.41.10.01"};
inline constexpr UniversalLabel kMPEG4{"06.0e.2b.34.04.01.01.03.04.01.02.02.01.20.02.03"};
inline constexpr UniversalLabel kDNxHD{"06.0e.2b.34.04.01.01.0a.04.01.02.02.71.01.00.00"};
} // namespace coding

namespace container {
inline constexpr UniversalLabel kMPEGFrames{"06.0e.2b.34.04.01.01.02.0d.01.03.01.02.04.60.01"};
inline constexpr UniversalLabel kAVCFrames{"06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.10.60.01"};
inline constexpr UniversalLabel kAVCClip{"06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.10.60.02"};
inline constexpr UniversalLabel kAVCCustom{"06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.10.60.03"};
inline constexpr UniversalLabel kVC3Frames{"06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.11.01.00"};
inline constexpr UniversalLabel kUncompressedFrames{"06.0e.2b.34.04.01.01.01.0d.01.03.01.02.05.7f.01"};
} // namespace container

/** Where a recipe puts the index. */
enum class IndexPlace {
    following, ///< each segment in the partition after its essence, the last in the footer
    footer,    ///< all in the footer
    header,    ///< one segment in the header partition; needs pictures and sound of constant size
    none,
};

struct ClipOptions {
    // Picture
    UniversalLabel pictureCoding = coding::kAVCHigh;
    UniversalLabel pictureContainer = container::kAVCFrames;
    std::string pictureDescriptor = "CDCIEssenceDescriptor"; ///< name of its set
    Types::Rational editRate{25, 1};
    uint32_t width = 1920;
    uint32_t height = 1080;
    KLV::Key pictureKey{"06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.05.01"};
    int lengthFieldSize = 4;

    // Who wrote it, and when it begins
    std::u16string company = u"Test";
    std::u16string product = u"MxfTestWriter";
    std::u16string version = u"1.0";
    int64_t startTimecode = 0; ///< in frames
    bool dropFrame = false;

    // Further elements of each edit unit, in their order in the file
    bool systemItem = false;
    /// Packets behind the picture of an edit unit, for instance Dolby metadata.
    std::function<Bytes(uint32_t editUnit)> behindPicture{};
    std::vector<Bytes> anc{}; ///< `AncValue` of each edit unit; the last one also for the rest
    std::vector<Bytes> vbi{};

    // Layout
    FileOptions file{};
    IndexPlace index = IndexPlace::following;
    uint32_t editUnitsPerPartition = 0; ///< 0: all in one body partition
    bool essenceInHeaderPartition = false;

    /// Last changes to the metadata. Called again when the file is finished and durations are known.
    std::function<void(Metadata&)> adjust{};
};

/** Frame-wrapped essence of one package: system item, picture, what is behind it, sound, data. */
class OP1aWriter {
public:
    OP1aWriter(const std::filesystem::path& path, std::vector<SoundTrack> sound, ClipOptions options);

    /// One edit unit for each picture. References from one call to the next are not followed into the index.
    void Append(std::span<const AccessUnit> pictures);
    /// Index, footer, durations.
    void Finish();
    MxfFile& File() { return mFile; }

private:
    void AppendEditUnit(const AccessUnit& picture);
    void StartBody();
    void FlushIndex();

    std::vector<SoundTrack> mSound;
    ClipOptions mOptions;
    Metadata mMetadata;
    MxfFile mFile;
    uint32_t mEditUnits = 0;
    uint32_t mIndexed = 0;
    std::vector<IndexEntry> mEntries;
    std::vector<DeltaEntry> mDeltas;
};

/// Up to 16 sound tracks, each an element of its own. Without pictures `sound` alone decides the length.
void WriteOP1a(const std::filesystem::path& path, const std::vector<AccessUnit>& pictures,
               std::vector<SoundTrack> sound = {}, ClipOptions options = {});

/// The pictures in one clip-wrapped element, indexed in the footer.
void WriteOPAtom(const std::filesystem::path& path, const std::vector<AccessUnit>& pictures, ClipOptions options = {});
/// The sound in one clip-wrapped element. Its edit rate is the sample rate.
void WriteOPAtom(const std::filesystem::path& path, const SoundTrack& sound, ClipOptions options = {});

/// Ganged packages, one for each track, and for every edit unit a partition of each track: bodies 1 (picture), 2, 3...
void WriteOP1b(const std::filesystem::path& path, const std::vector<AccessUnit>& pictures,
               const std::vector<SoundTrack>& sound, ClipOptions options = {});

/** Changes who wrote a file, in place: everything behind the metadata stays where it is. Throws when the texts need
 *  more room than the fill behind the metadata gives. */
void PatchIdentification(const std::filesystem::path& path, std::u16string_view company, std::u16string_view product,
                         std::u16string_view version);

} // namespace mxf_testing
