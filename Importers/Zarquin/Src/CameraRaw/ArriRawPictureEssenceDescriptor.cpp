/*
 * Builds ArriRaw picture descriptors from MXF metadata in two steps. First a set is loaded from a
 * KLV packet with the partition's own dictionary. Then the set's simple elements are looked up by
 * name and passed to a visitor that was given the new descriptor. The picture coding is settled
 * last, from the essence container found through the preface.
 */
#include "CameraRaw/ArriRawPictureEssenceDescriptor.h"

#include "CameraRaw/ArriRawElementVisitor.h"
#include "CameraRaw/ArriRawMetaDataHelper.h"
#include "MetadataLookups.h"

using namespace MSDK::Pro;

std::shared_ptr<Metadata::MetadataSet>
MakeArriRawMetadataSet(KLV::Packet& packet, const std::shared_ptr<MetaMetadata::MetaMetadataSet>& definition,
                       const std::shared_ptr<Metadata::PartitionMetadata>& metadata, const KLV::Key& key) {
    auto set = std::make_shared<Metadata::MetadataSet>(key, definition, metadata);
    set->load(packet, *metadata->partitionDictionary());
    return set;
}

std::shared_ptr<ArriRawPictureEssenceDescriptor>
MakeArriRawPictureEssenceDescriptor(const std::shared_ptr<Metadata::MetadataSet>& set,
                                    const std::shared_ptr<MetaMetadata::MetaMetadataSet>& definition,
                                    const std::shared_ptr<Metadata::PartitionMetadata>& metadata, const KLV::Key& key) {
    auto descriptor = std::make_shared<ArriRawPictureEssenceDescriptor>(key, definition, metadata);
    for (const auto& [label, element] : *set) {
        const auto* simple = dynamic_cast<const Metadata::SimpleElement*>(element);
        // Elements that are not simple, or that have no value, never reach the visitor.
        if (!simple || !simple->value()) continue;
        const std::u16string name = ArriRawMetaDataHelper::getElementName(*metadata, label);
        ArriRawElementVisitor visitor(descriptor, Utils::wstringToString(name));
        simple->value()->accept(visitor);
    }

    constexpr uint32_t kHighDensityContainer = 2;
    constexpr Types::UniversalLabel kUncompressed("06.0e.2b.34.04.01.01.0d.0f.01.02.02.01.01.01.00");
    constexpr Types::UniversalLabel kHighDensity("06.0e.2b.34.04.01.01.0d.0f.01.02.02.01.01.02.00");
    uint32_t container = 0;
    // This comes after the loop so that the container has the last word on the coding. A container
    // of 2 selects kHighDensity and another found value kUncompressed; if none is found, the
    // coding stays as the loop left it.
    if (MXFUtils::FindArriRawEssenceContainer(Metadata::Structural::findPreface(*metadata), &container))
        descriptor->pictureEssenceCoding(container == kHighDensityContainer ? &kHighDensity : &kUncompressed);
    return descriptor;
}
