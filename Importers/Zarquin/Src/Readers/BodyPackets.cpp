/*
 * Finds the partition in which the essence begins: first the header's own body is tried, then the
 * next partition with the body SID that the header metadata name.
 */
#include "Readers/BodyPackets.h"

#include "FileModel/CustomReader.h"
#include "MetadataLookups.h"
#include "mxf/StructuralMetadata.h"

namespace Zarquin {

using namespace MSDK::Pro;
namespace Structural = Metadata::Structural;

namespace {

uint32_t FindBodySID(MXFIO::Partition& header) {
    const auto metadata = header.headerMetadata();
    const auto* preface = metadata ? Structural::findPreface(*metadata) : nullptr;
    const auto* container = MXFUtils::GetFirstEssenceContainerData(preface);
    return container && container->bodySID() ? container->bodySID()->value() : 0;
}

} // namespace

// Rewinds before and after, so that earlier reading does not matter and the caller starts at the
// first packet again.
bool HasEssence(MXFIO::Partition& partition) {
    partition.rewind();
    const bool hasEssence = FindInBody(partition, IsNoFill) != nullptr;
    partition.rewind();
    return hasEssence;
}

// Null when there is no header, no body SID, or no essence in the one body partition that is
// tried.
MXFIO::Partition* FindEssencePartition(CustomReader& reader) {
    MXFIO::Partition* const header = reader.headerPartition();
    if (!header || HasEssence(*header)) return header;
    const uint32_t bodySID = FindBodySID(*header);
    MXFIO::Partition* const body = bodySID ? reader.nextPartition(*header, bodySID) : nullptr;
    return body && HasEssence(*body) ? body : nullptr;
}

} // namespace Zarquin
