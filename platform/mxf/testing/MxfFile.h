#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "mxf/Dictionary.h"
#include "mxf/Klv.h"
#include "mxf/Types.h"

/** Composes an MXF file, sound or damaged, from its parts. For tests only.
 *
 *      Metadata metadata;
 *      Set& preface = metadata.Add("Preface");
 *      preface.Put("Identifications", {&metadata.Add("Identification").Put("CompanyName", u"Sony")});
 *
 *      MxfFile file(path);
 *      file.StartPartition({.kind = PartitionKind::header});
 *      file.WriteMetadata(metadata);
 *      file.StartPartition({.kind = PartitionKind::body, .bodySID = 1});
 *      file.Write(Packet(key, Bytes(100), 9));
 *      file.Finish();
 *
 *  Everything throws when it cannot do what is asked. */
namespace mxf_testing {

namespace KLV = MSDK::Pro::KLV;
namespace Types = MSDK::Pro::Types;
using Types::UniversalLabel;

using Bytes = std::vector<uint8_t>;

// Bytes

Bytes operator+(Bytes a, const Bytes& b);
/// Big-endian, 1 to 8 bytes.
Bytes Number(uint64_t value, int size);
Bytes ToBytes(const Types::BaseType& value);
/// Length fields have 1 to 9 bytes; 4 is what most files have.
Bytes Packet(const KLV::Key& key, const Bytes& value, int lengthFieldSize = 4);
/// A fill packet of `size` bytes in all, 20 or more.
Bytes Fill(uint64_t size);
/// An item of a local set with two-byte tags and lengths. A length that does not fit is stored modulo 65,536.
Bytes Item(uint16_t tag, const Bytes& value);

// Metadata

/// The dictionary that the build makes, loaded once: what a `Reader` asks for.
const std::shared_ptr<MSDK::Pro::MetaMetadata::Dictionary>& Definitions();

/** One metadata set. Sets and properties have the names of the classes and tables of the library ("TimelineTrack",
 *  "StoredWidth"), and the types: a number becomes as many bytes as its property has. Every set has an InstanceUID. */
class Set {
public:
    Set(const KLV::Key& key, std::shared_ptr<const MSDK::Pro::MetaMetadata::MetaMetadataSet> definition);

    const KLV::Key& Key() const { return mKey; }
    const Types::UUID& UID() const { return mUID; }
    /// Whether sets of this kind may have the property.
    bool Knows(const std::string& property) const { return Find(property) != nullptr; }

    Set& Put(const std::string& property, int64_t number);
    Set& Put(const std::string& property, std::u16string_view text);
    Set& Put(const std::string& property, const Types::BaseType& value);
    Set& Put(const std::string& property, const std::vector<UniversalLabel>& labels);
    Set& Put(const std::string& property, const Set& reference);
    Set& Put(const std::string& property, const std::vector<const Set*>& references);
    Set& Put(const std::string& property, std::initializer_list<const Set*> references) {
        return Put(property, std::vector<const Set*>(references));
    }
    /// Adds to a list of references.
    Set& Append(const std::string& property, const Set& reference);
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

    const MSDK::Pro::MetaMetadata::MetaAttribute* Find(const std::string& property) const;
    const MSDK::Pro::MetaMetadata::MetaAttribute& Get(const std::string& property) const;
    Set& Store(StoredItem item);

    KLV::Key mKey;
    std::shared_ptr<const MSDK::Pro::MetaMetadata::MetaMetadataSet> mDefinition; ///< null: not in the tables
    Types::UUID mUID;
    std::vector<StoredItem> mItems;
};

/** The header metadata of a partition, in the order of the calls. The primer pack comes first unless `AddPrimer` puts
 *  it elsewhere, also more than once. Sets stay where they are while others are added. */
class Metadata {
public:
    /// A set of the tables.
    Set& Add(const std::string& name);
    /** A set of any key, with the properties that the tables give to `properties` or to the key. Byte 5 of the key (53
     *  or 13) says how its items are stored: with two-byte or BER lengths. */
    Set& Add(const KLV::Key& key, const std::string& properties = {});
    void AddPrimer();
    /// Any packets.
    void AddPackets(const Bytes& packets);

    /// The first set of this name.
    Set& operator[](const std::string& name) { return Get(name, 0); }
    Set& Get(const std::string& name, uint32_t number);
    void Remove(const Set& set);
    /// In every set that holds the property already.
    void PutEverywhere(const std::string& property, int64_t number);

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

/** The slice and position counts are those of the first entry. */
struct IndexSegment {
    Types::Rational editRate{25, 1};
    int64_t start = 0;
    int64_t duration = 0;
    uint32_t editUnitByteCount = 0;
    uint32_t indexSID = 129;
    uint32_t bodySID = 1;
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

inline constexpr UniversalLabel kOP1a{"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.09.00"};

struct FileOptions {
    /// Empty: OP1a, or what the recipe makes.
    UniversalLabel operationalPattern{};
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

    /// In a partition come metadata, then index segments, then essence.
    void StartPartition(const PartitionOptions& options);
    void WriteMetadata(const Metadata& metadata);
    /// Over the metadata written first, which must have been as long.
    void RewriteMetadata(const Metadata& metadata);
    void WriteIndex(const IndexSegment& segment);
    /// Essence, or anything else.
    void Write(const Bytes& packets);
    /// Where the next essence packet of the current partition's body will lie, as index tables count.
    uint64_t StreamOffset() const;
    /// Of a packet of this size with the fill behind it.
    uint64_t SizeInFile(uint64_t packetSize) const;
    /// Of the next packet, from the start of the file.
    uint64_t FileOffset() const { return mPosition; }

    /** Ends the file: names the footer partition, if there is one, in every partition, makes the partitions closed and
     *  complete, and writes the random index pack. */
    void Finish(bool randomIndexPack = true);

private:
    struct Partition {
        PartitionOptions options;
        uint64_t offset; ///< from the header partition, like all that follow
        uint64_t previous;
        uint64_t bodyOffset;
        uint64_t footer = 0;
        uint64_t headerByteCount = 0;
        uint64_t indexByteCount = 0;
        uint8_t status = 1;
    };

    Bytes MakePack(const Partition& partition) const;
    /// With fill behind them; returns the size of both.
    uint64_t Append(const Bytes& packets);
    void Overwrite(uint64_t fileOffset, const Bytes& bytes);
    void UpdatePack(const Partition& partition);

    FileOptions mOptions;
    std::fstream mFile;
    uint64_t mPosition = 0;
    uint64_t mMetadataOffset = 0;
    uint64_t mMetadataSize = 0;
    std::vector<Partition> mPartitions;
    std::map<uint32_t, uint64_t> mStreamOffsets; ///< by body
};

} // namespace mxf_testing
