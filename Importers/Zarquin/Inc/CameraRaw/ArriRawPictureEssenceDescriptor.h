#pragma once

#include "mxf/Forward.h"
#include "mxf/StructuralMetadata.h"

#include <memory>

/// The picture descriptor of ARRIRAW files, which only the camera maker defines. Its own fields start at 0.
class ArriRawPictureEssenceDescriptor : public MSDK::Pro::Metadata::Structural::GenericPictureEssenceDescriptor {
public:
    using GenericPictureEssenceDescriptor::GenericPictureEssenceDescriptor;

    MSDK::Pro::Types::UInt32 bayerPattern() const { return mBayerPattern; }
    void bayerPattern(MSDK::Pro::Types::UInt32 pattern) { mBayerPattern = pattern; }
    MSDK::Pro::Types::UInt32 componentDepth() const { return mComponentDepth; }
    void componentDepth(MSDK::Pro::Types::UInt32 depth) { mComponentDepth = depth; }
    MSDK::Pro::Types::Int16 paddingBits() const { return mPaddingBits; }
    void paddingBits(MSDK::Pro::Types::Int16 bits) { mPaddingBits = bits; }
    MSDK::Pro::Types::Orientation scanningDirection() const { return mScanningDirection; }
    void scanningDirection(MSDK::Pro::Types::Orientation direction) { mScanningDirection = direction; }

private:
    MSDK::Pro::Types::UInt32 mBayerPattern;
    MSDK::Pro::Types::UInt32 mComponentDepth;
    MSDK::Pro::Types::Int16 mPaddingBits;
    MSDK::Pro::Types::Orientation mScanningDirection;
};

/// Reads the set from its packet, with the definition of ArriRawMetaDataHelper. Throws what the MXF library throws.
std::shared_ptr<MSDK::Pro::Metadata::MetadataSet> MakeArriRawMetadataSet(
    MSDK::Pro::KLV::Packet& packet, const std::shared_ptr<MSDK::Pro::MetaMetadata::MetaMetadataSet>& definition,
    const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata, const MSDK::Pro::KLV::Key& key);

/// Of a set that was read so. An ARRIRAW essence container decides the picture coding, whatever the set says.
std::shared_ptr<ArriRawPictureEssenceDescriptor>
MakeArriRawPictureEssenceDescriptor(const std::shared_ptr<MSDK::Pro::Metadata::MetadataSet>& set,
                                    const std::shared_ptr<MSDK::Pro::MetaMetadata::MetaMetadataSet>& definition,
                                    const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata,
                                    const MSDK::Pro::KLV::Key& key);
