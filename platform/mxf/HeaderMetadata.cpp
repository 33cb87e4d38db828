#include "mxf/Exceptions.h"
#include "mxf/MetadataSets.h"
#include "mxf/Partitions.h"

namespace MSDK::Pro::MXFIO {

std::shared_ptr<Metadata::PartitionMetadata> Partition::headerMetadata() {
    std::shared_ptr<Metadata::PartitionMetadata> metadata;
    try {
        for (uint64_t next = mMetadataOffset; next < mIndexOffset;) {
            const auto header = mReader.headerAt(next);
            if (!header) break;
            next = mReader.mSource->absoluteOffset() + header->valueLength;
            KLV::Packet packet(header->key, header->lengthFieldSize, header->valueLength, *mReader.mSource);
            if (metadata && KLV::isMetadataSet(header->key)) metadata->load(packet);
            if (metadata || !Packs::isPrimerPack(header->key)) continue;
            metadata = std::make_shared<Metadata::PartitionMetadata>(std::make_shared<Metadata::PartitionDictionary>(
                mReader.mDictionary, std::make_unique<Packs::PrimerPack>(packet)));
        }
    } catch (const Exceptions::NotEnoughData&) {
        // The file ends within its metadata, as while it is being written: what is there counts.
    }
    return metadata;
}

} // namespace MSDK::Pro::MXFIO
