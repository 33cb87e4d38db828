/*
 * Walks the KLV packets in the metadata area of a partition and builds the header metadata from
 * them. The primer pack has to come first, because it creates the object into which the sets
 * behind it are loaded.
 */
#include "mxf/Exceptions.h"
#include "mxf/MetadataSets.h"
#include "mxf/Partitions.h"

namespace MSDK::Pro::MXFIO {

void Partition::forEachMetadataPacket(const std::function<void(KLV::Packet&)>& visit) {
    constexpr uint64_t kUsualSet = 64 << 10;
    uint64_t spaceForLargeSets = 32 << 20; // far more than any writer needs
    try {
        for (uint64_t next = mMetadataOffset; next < mIndexOffset;) {
            const auto header = mReader.headerAt(next, mIndexOffset);
            if (!header) break;
            // Worked out before the visit, which may move the source by reading the value.
            next = mReader.mSource->absoluteOffset() + header->valueLength;
            if (!KLV::isRegistered(header->key)) continue;
            if (header->valueLength > kUsualSet) {
                // Larger sets share this budget. One that exceeds the rest of it is skipped, while
                // smaller ones behind it still go through.
                if (header->valueLength > spaceForLargeSets) continue;
                spaceForLargeSets -= header->valueLength;
            }
            KLV::Packet packet(header->key, header->lengthFieldSize, header->valueLength, *mReader.mSource);
            visit(packet);
        }
    } catch (const Exceptions::NotEnoughData&) {
        // The file ends within its metadata, as while it is being written: what is there counts.
    }
}

std::shared_ptr<Metadata::PartitionMetadata> Partition::headerMetadata() {
    std::shared_ptr<Metadata::PartitionMetadata> metadata;
    forEachMetadataPacket([&](KLV::Packet& packet) {
        if (metadata && KLV::isMetadataSet(packet.key())) metadata->load(packet);
        // Sets ahead of the primer and a second primer are ignored; without a primer the result
        // stays null.
        if (metadata || !Packs::isPrimerPack(packet.key())) return;
        metadata = std::make_shared<Metadata::PartitionMetadata>(std::make_shared<Metadata::PartitionDictionary>(
            mReader.mDictionary, std::make_unique<Packs::PrimerPack>(packet)));
    });
    return metadata;
}

} // namespace MSDK::Pro::MXFIO
