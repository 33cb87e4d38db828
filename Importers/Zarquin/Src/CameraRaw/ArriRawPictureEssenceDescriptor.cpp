#include "CameraRaw/ArriRawPictureEssenceDescriptor.h"

using namespace MSDK::Pro;

std::shared_ptr<MetaMetadata::MetaMetadataSet>
RegisterArriRawPictureEssenceDescriptor(const std::shared_ptr<Metadata::PartitionMetadata>&, const KLV::Key&) {
    return {};
}

std::shared_ptr<Metadata::MetadataSet> MakeArriRawMetadataSet(KLV::Packet&,
                                                              const std::shared_ptr<MetaMetadata::MetaMetadataSet>&,
                                                              const std::shared_ptr<Metadata::PartitionMetadata>&,
                                                              const KLV::Key&) {
    return {};
}

std::shared_ptr<ArriRawPictureEssenceDescriptor>
MakeArriRawPictureEssenceDescriptor(const std::shared_ptr<Metadata::MetadataSet>&,
                                    const std::shared_ptr<MetaMetadata::MetaMetadataSet>&,
                                    const std::shared_ptr<Metadata::PartitionMetadata>&, const KLV::Key&) {
    return {};
}
