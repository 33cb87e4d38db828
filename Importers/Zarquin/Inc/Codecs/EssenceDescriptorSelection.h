#pragma once

#include "mxf/Forward.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace host {
struct StandardParameters;
struct VideoInformationRecord;
} // namespace host

namespace Zarquin {

class EssenceDescriptor;
class IEssenceDescriptorSupport;

using EssenceDescriptorList = std::vector<std::shared_ptr<EssenceDescriptor>>;

/// One prototype for each codec family that the host can decode, in the order in which they are tried.
EssenceDescriptorList CreateEssenceDescriptorPrototypes(const host::StandardParameters* standardParameters);

/** The descriptor of a file: of the first family that accepts its picture-coding label and can analyse it. Empty when
 *  there is none, or no picture. `videoInfo` is the host's record, filled when there is one, `bodySID` the stream of
 *  the first container. Exceptions of the MXF library pass to the caller. */
std::shared_ptr<EssenceDescriptor> FindEssenceDescriptor(
    const EssenceDescriptorList& prototypes, std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata> partitionMetadata,
    host::VideoInformationRecord& videoInfo, uint32_t& bodySID, std::shared_ptr<IEssenceDescriptorSupport> support);

} // namespace Zarquin
