#pragma once

#include "mxf/Klv.h"

#include <map>
#include <optional>

/** The packets of fixed layout that give a file its structure. */
namespace MSDK::Pro::Packs {

bool isPartitionPack(const KLV::Key& key);
bool isPrimerPack(const KLV::Key& key);
bool isRandomIndexPack(const KLV::Key& key);

/** Stands at the start of each partition. All offsets count from the header partition, as the file has them. */
class PartitionPack {
public:
    enum Kind : uint8_t { header = 2, body = 3, footer = 4 };

    /// Throws `NotEnoughData` for a short pack.
    explicit PartitionPack(KLV::Packet& packet);

    uint8_t partitionKind() const { return mKind; }
    /// The writer knew every value of the header metadata.
    bool isComplete() const { return mStatus == 3 || mStatus == 4; }
    /// The writer will not come back to the header metadata.
    bool isClosed() const { return mStatus == 2 || mStatus == 4; }

    uint32_t kagSize() const { return mKagSize; }
    uint64_t thisPartition() const { return mThisPartition; }
    uint64_t previousPartition() const { return mPreviousPartition; }
    /// 0 while the writer does not know it.
    uint64_t footerPartition() const { return mFooterPartition; }
    uint64_t headerByteCount() const { return mHeaderByteCount; }
    uint64_t indexByteCount() const { return mIndexByteCount; }
    uint32_t indexSID() const { return mIndexSID; }
    /// Position of the partition's first essence byte in the stream of its body.
    uint64_t bodyOffset() const { return mBodyOffset; }
    /// 0 when the partition holds no essence.
    uint32_t bodySID() const { return mBodySID; }
    const Types::UniversalLabel& operationalPattern() const { return mOperationalPattern; }

private:
    uint8_t mKind;
    uint8_t mStatus;
    uint32_t mKagSize;
    uint64_t mThisPartition;
    uint64_t mPreviousPartition;
    uint64_t mFooterPartition;
    uint64_t mHeaderByteCount;
    uint64_t mIndexByteCount;
    uint32_t mIndexSID;
    uint64_t mBodyOffset;
    uint32_t mBodySID;
    Types::UniversalLabel mOperationalPattern;
};

/** Translates between the two-byte tags of one partition's metadata and the labels they stand for. */
class PrimerPack {
public:
    PrimerPack() = default;
    explicit PrimerPack(KLV::Packet& packet);

    void add(Types::LocalTag tag, const Types::UniversalLabel& label);
    /// None when the partition has no tag for the label.
    std::optional<Types::LocalTag> find(const Types::UniversalLabel& label) const;
    /// Throws `NotFoundInPrimer`.
    const Types::UniversalLabel& find(Types::LocalTag tag) const;
    const std::map<Types::LocalTag, Types::UniversalLabel>& entries() const { return mLabels; }

private:
    std::map<Types::LocalTag, Types::UniversalLabel> mLabels;
    std::map<Types::UniversalLabel, Types::LocalTag, Types::LabelOrder> mTags;
};

/** Where each partition of a file begins and whose essence it holds. */
class RandomIndexPack {
public:
    using OffsetMap = std::map<uint64_t, uint32_t>;
    using SIDMap = std::multimap<uint32_t, uint64_t>;

    RandomIndexPack() = default;
    explicit RandomIndexPack(KLV::Packet& packet);

    /// An offset that is listed already keeps its first body.
    void add(uint32_t bodySID, uint64_t offset);
    /// Count of partitions.
    uint32_t size() const { return static_cast<uint32_t>(mByOffset.size()); }

    /// Partition offset to body.
    const OffsetMap& offsetIndexedMap() const { return mByOffset; }
    OffsetMap::const_iterator offsetIndexedBegin() const { return mByOffset.begin(); }
    OffsetMap::const_iterator offsetIndexedEnd() const { return mByOffset.end(); }
    /// Body to partition offsets; those of one body in the order in which they were added.
    const SIDMap& sidIndexedMap() const { return mBySID; }
    /// The partitions of one body.
    std::vector<uint64_t> find(uint32_t bodySID) const;

private:
    OffsetMap mByOffset;
    SIDMap mBySID;
};

} // namespace MSDK::Pro::Packs
