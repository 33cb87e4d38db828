#pragma once

#include "mxf/Forward.h"

#include <memory>
#include <string>

class ArriRawPictureEssenceDescriptor;

namespace Zarquin {

/// What the load of an ARRIRAW file's metadata makes beside them.
struct ArriRawMetadata {
    std::shared_ptr<MSDK::Pro::MetaMetadata::MetaMetadataSet> mDefinition;
    std::shared_ptr<MSDK::Pro::Metadata::MetadataSet> mSet;
    std::shared_ptr<ArriRawPictureEssenceDescriptor> mPictureDescriptor;
};

/** Reads the header metadata of a partition, but only the sets that the importer understands.
 *
 *  Moves the position of the partition's reader: hold the file's lock. `arriRaw` may be null.
 *  Empty for a null partition and for one without primer pack. A file that ends too early gives what it still has;
 *  other damage throws. */
std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>
LoadPartitionMetadata(MSDK::Pro::MXFIO::Partition* partition, const std::u16string& path, ArriRawMetadata* arriRaw);

/// The camera maker's library opens the file as ARRIRAW.
bool IsPartitionARRI(const std::u16string& path);
/// The partition's header metadata name ARRI as the maker of the program that wrote the file.
bool IsVendorARRI(MSDK::Pro::MXFIO::Partition* partition);

} // namespace Zarquin
