/*
 * Supplies the default answer to which data definitions are essence, and the hand-over of an edit
 * unit.
 */
#include "mxf/EssenceReaders.h"

#include "mxf/EssenceTracks.h"

namespace MSDK::Pro::MXFIO {

ContentStorageProfile::KnowledgeStatus
ContentStorageProfile::isEssenceDataDefinition(const Types::UniversalLabel& definition, bool* isEssence) const {
    *isEssence = essenceKindOf(definition) != EssenceKind::none;
    return known;
}

void EssenceReader::ElementEditUnit::handOverTo(ElementEditUnit& other) {
    auto moved = std::move(packet);
    // This also releases the packet that `other` held before.
    other = std::move(*this);
    other.packet = std::move(moved);
}

} // namespace MSDK::Pro::MXFIO
