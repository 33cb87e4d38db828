#pragma once

#include "mxf/Forward.h"
#include "mxf/StructuralMetadata.h"

#include <memory>

/** The picture descriptor of ARRIRAW files, which only the camera maker defines. Only files that the maker's library
 *  opens have one, see ArriMxfClipReader; until then these functions answer empty pointers. */
class ArriRawPictureEssenceDescriptor : public MSDK::Pro::Metadata::Structural::GenericPictureEssenceDescriptor {
public:
    using GenericPictureEssenceDescriptor::GenericPictureEssenceDescriptor;
};

/// Teaches the partition's dictionary the set that has this key.
std::shared_ptr<MSDK::Pro::MetaMetadata::MetaMetadataSet>
RegisterArriRawPictureEssenceDescriptor(const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata,
                                        const MSDK::Pro::KLV::Key& key);

/// Reads the set from its packet.
std::shared_ptr<MSDK::Pro::Metadata::MetadataSet> MakeArriRawMetadataSet(
    MSDK::Pro::KLV::Packet& packet, const std::shared_ptr<MSDK::Pro::MetaMetadata::MetaMetadataSet>& definition,
    const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata, const MSDK::Pro::KLV::Key& key);

std::shared_ptr<ArriRawPictureEssenceDescriptor>
MakeArriRawPictureEssenceDescriptor(const std::shared_ptr<MSDK::Pro::Metadata::MetadataSet>& set,
                                    const std::shared_ptr<MSDK::Pro::MetaMetadata::MetaMetadataSet>& definition,
                                    const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata,
                                    const MSDK::Pro::KLV::Key& key);
