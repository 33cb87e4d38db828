#pragma once

#include "CameraRaw/ArriRawPictureEssenceDescriptor.h"

#include <string>

/** Teaches the MXF library the picture descriptor of ARRIRAW files, and shows metadata in the traces (category
 *  "Zarquin", level 8; values in "MXFUtils", level 5). What the library throws passes, unless said otherwise. */
class ArriRawMetaDataHelper {
public:
    using MetadataPtr = std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>;

    /// The maker's own key, or that of the generic picture descriptor.
    static bool isDescriptorKey(const MSDK::Pro::KLV::Key& key);
    /// The definition of the set with this key. The partition's dictionary gets it, unless it has one for the key.
    static std::shared_ptr<MSDK::Pro::MetaMetadata::MetaMetadataSet>
    buildArriRawMetaMetadataSet(const MetadataPtr& metadata, const MSDK::Pro::KLV::Key& key);

    /// "<Unknown>" for a definition without a name.
    static std::u16string getElementName(const MSDK::Pro::MetaMetadata::PropertyMap& definition);
    /// "<Unknown>" also for a label without a definition.
    static std::u16string getElementName(const MSDK::Pro::Metadata::PartitionMetadata& metadata,
                                         const MSDK::Pro::Types::UniversalLabel& label);

    // From the bytes of a packet, whose value they read to its end

    /// Nothing for a packet that is no local set.
    static void displayMetadataSet(const MetadataPtr& metadata, MSDK::Pro::KLV::Packet& packet);
    static void displayKey(const MetadataPtr& metadata, const MSDK::Pro::KLV::Packet& packet);
    static void displayLocalSet(const MetadataPtr& metadata, MSDK::Pro::KLV::Packet& packet);
    static void displaySetName(const MetadataPtr& metadata, const MSDK::Pro::KLV::Key& key);
    static void displayLocalValue(const MetadataPtr& metadata, MSDK::Pro::KLV::LocalElement& element);
    /// Traces label and name. What the primer, the dictionary or its type cannot explain is an Unknown value.
    static std::unique_ptr<MSDK::Pro::Types::BaseType> loadBaseType(const MetadataPtr& metadata,
                                                                    MSDK::Pro::KLV::LocalElement& element);

    // From a set that was read

    static void displayMetadataElements(const MetadataPtr& metadata, const MSDK::Pro::Metadata::MetadataSet& set);
    static void displayElement(const MSDK::Pro::Metadata::Element& element);
    /// Like ArriRawElementVisitor, but it stores no labels, and traces only the values that the descriptor knows.
    static void applyElementByName(std::shared_ptr<ArriRawPictureEssenceDescriptor> target,
                                   const MSDK::Pro::Metadata::Element& element, std::u16string name);
};

/// All bytes of the value, wherever it stands.
std::unique_ptr<MSDK::Pro::Types::BaseType> MakeUnknownValue(MSDK::Pro::KLV::Value& value);

/// Traces the kind of an element at level 5, and the value of a simple one.
class ElementPrinter final : public MSDK::Pro::Metadata::Visitors::ElementVisitor {
public:
    void visit(const MSDK::Pro::Metadata::BatchReferenceElement&) override;
    void visit(const MSDK::Pro::Metadata::ArrayReferenceElement&) override;
    void visit(const MSDK::Pro::Metadata::ReferenceElement&) override;
    void visit(const MSDK::Pro::Metadata::BatchElement&) override;
    void visit(const MSDK::Pro::Metadata::ArrayElement&) override;
    void visit(const MSDK::Pro::Metadata::SimpleElement&) override;
};
