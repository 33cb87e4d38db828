/*
 * Gives the MXF SDK's dictionary a definition for ARRIRAW picture essence descriptors and looks up
 * names in that dictionary. buildArriRawMetaMetadataSet assembles the definition from a Bayer
 * pattern element of its own and from attributes borrowed from the generic, CDCI and RGBA
 * descriptors. Attributes that cannot be borrowed are traced and left out, so the definition may
 * be incomplete. The getElementName overloads fall back to a placeholder when there is no name.
 */
#include "CameraRaw/ArriRawMetaDataHelper.h"

#include "mxf/Exceptions.h"
#include "zelcore/Trace.h"

#include <algorithm>

using namespace MSDK::Pro;
using namespace MetaMetadata;
using Types::UniversalLabel;

namespace {

namespace Keys = Metadata::Structural::StructuralMetadataKeys;
namespace ULs = Metadata::Structural::StructuralMetadataULs;

// Stands in for a missing name, so that callers can print the result without a test.
constexpr const char16_t* kUnknownName = u"<Unknown>";

// Pairs a descriptor set key with the label under which sets of that key carry their Bayer
// pattern.
struct DescriptorKey {
    KLV::Key key;
    UniversalLabel bayerPattern;
};
constexpr DescriptorKey kDescriptorKeys[] = {
    {KLV::Key("06.0e.2b.34.02.53.01.0d.0f.01.01.01.01.01.01.00"),
     UniversalLabel("06.0e.2b.34.01.01.01.0d.0f.01.05.03.04.01.01.00")},
    {KLV::Key("06.0e.2b.34.02.53.01.01.0d.01.01.01.01.01.27.00"),
     UniversalLabel("06.0e.2b.34.01.01.01.0e.0e.17.01.01.01.01.00.00")},
};

/// What the descriptor takes from the standard ones.
struct BorrowedAttribute {
    // Used only in the trace message. The attribute itself is found by its label.
    const char* name;
    const UniversalLabel* label;
    // The set that lends the attribute. Entries that name none borrow from the generic picture
    // descriptor.
    const KLV::Key* from = &Keys::genericPictureEssenceDescriptor;
};
constexpr BorrowedAttribute kBorrowedAttributes[] = {
    {"Instance UID", &ULs::instanceUID},
    {"Linked Track ID", &ULs::linkedTrackID},
    {"SampleRate", &ULs::sampleRate},
    {"Essence Container", &ULs::essenceContainer},
    {"Container Duration", &ULs::containerDuration},
    {"Stored Width", &ULs::storedWidth},
    {"Stored Height", &ULs::storedHeight},
    {"StoredF2Offset", &ULs::storedF2Offset},
    {"Sampled Width", &ULs::sampledWidth},
    {"Sampled Height", &ULs::sampledHeight},
    {"Sampled XOffset", &ULs::sampledXOffset},
    {"Sampled YOffset", &ULs::sampledYOffset},
    {"Display Height", &ULs::displayHeight},
    {"Display Width", &ULs::displayWidth},
    {"Display XOffset", &ULs::displayXOffset},
    {"Display YOffset", &ULs::displayYOffset},
    {"DisplayF2Offset", &ULs::displayF2Offset},
    {"Aspect Ratio", &ULs::aspectRatio},
    {"Image Start Offset", &ULs::imageStartOffset},
    {"Image End Offset", &ULs::imageEndOffset},
    {"Picture Essence Coding", &ULs::pictureEssenceCoding},
    {"Component Depth", &ULs::componentDepth, &Keys::cdciEssenceDescriptor},
    {"Padding Bits", &ULs::paddingBits, &Keys::cdciEssenceDescriptor},
    {"Scanning Direction", &ULs::scanningDirection, &Keys::rgbaEssenceDescriptor},
};

// Returns a pointer into the constant table, or null for a key that is not listed.
const DescriptorKey* FindDescriptorKey(const KLV::Key& key) {
    const DescriptorKey* found = std::ranges::find(kDescriptorKeys, key, &DescriptorKey::key);
    return found == std::end(kDescriptorKeys) ? nullptr : found;
}

void AddBayerPattern(MetaMetadataSet& definition, const UniversalLabel& label,
                     const Metadata::PartitionDictionary& partition) {
    constexpr int kOptional = 0;
    const auto element = std::make_shared<MetaSimpleElement>(label, Types::UInt32::kType);
    // The name and the UInt32 type must match the "Bayer Pattern" entry in the field table of the
    // element visitor, which looks elements up by exactly these two.
    element->setProperty("name", u"Bayer Pattern");
    definition.addMetaAttribute(
        std::make_shared<MetaAttribute>(element, kOptional, nullptr, partition.primer().find(label)));
    // Registers the element itself as well, so that lookups by label, such as getElementName and
    // loadBaseType, can find it.
    partition.dictionary()->addElement(element);
}

// Handles one attribute at a time, so that a failure costs only that attribute and the caller's
// loop goes on with the next.
void Borrow(MetaMetadataSet& definition, const BorrowedAttribute& attribute, const Dictionary& dictionary) {
    try {
        const auto lender = dictionary.findSet(*attribute.from);
        // Thrown to reach the handler below, which gives a missing set the same trace as a missing
        // attribute.
        if (!lender) throw Exceptions::NotFound(attribute.from->toString());
        definition.addMetaAttribute(lender->findMetaAttribute(*attribute.label));
    } catch (const Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 5,
                  "Zarquin caught the following exception adding "
                      << attribute.name
                      << " in ArriRawMetaDataHelper::buildArriRawMetaMetadataSet: " << exception.what());
    }
}

} // namespace

bool ArriRawMetaDataHelper::isDescriptorKey(const KLV::Key& key) { return FindDescriptorKey(key); }

// Works for unlisted keys too, but their definition then has no Bayer pattern.
std::shared_ptr<MetaMetadataSet> ArriRawMetaDataHelper::buildArriRawMetaMetadataSet(const MetadataPtr& metadata,
                                                                                    const KLV::Key& key) {
    const auto partition = metadata->partitionDictionary();
    const auto dictionary = partition->dictionary();
    auto definition = std::make_shared<MetaMetadataSet>(key);
    definition->setProperty("name", u"ARRIRAW Picture Essence Descriptor");
    if (const DescriptorKey* known = FindDescriptorKey(key))
        AddBayerPattern(*definition, known->bayerPattern, *partition);
    for (const BorrowedAttribute& attribute : kBorrowedAttributes) Borrow(*definition, attribute, *dictionary);
    // A definition that the dictionary already has for this key is kept. The new one is returned
    // either way, so the result need not be the dictionary's own.
    if (!dictionary->findSet(key)) dictionary->addSet(definition);
    return definition;
}

// Only a missing name is replaced by the placeholder. Other exceptions reach the caller.
std::u16string ArriRawMetaDataHelper::getElementName(const PropertyMap& definition) {
    try {
        return definition.property("name");
    } catch (const Exceptions::NotFound&) {
        return kUnknownName;
    }
}

// Needs the label to be in the partition's dictionary. An unknown label gives the placeholder, not
// an exception.
std::u16string ArriRawMetaDataHelper::getElementName(const Metadata::PartitionMetadata& metadata,
                                                     const UniversalLabel& label) {
    const auto definition = metadata.partitionDictionary()->dictionary()->findElement(label);
    return definition ? getElementName(*definition) : kUnknownName;
}
