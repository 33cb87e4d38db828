#pragma once

#include "mxf/EssenceReaders.h"

namespace Zarquin {

/// What must be taken for granted of a file that is still being written: it starts at 0, its edit units are of one
/// size.
class GrowingProfile final : public MSDK::Pro::MXFIO::ContentStorageProfile {
public:
    KnowledgeStatus firstEditUnit(uint64_t bodySID, int64_t* editUnit) override;
    KnowledgeStatus constantEditUnitSize(uint64_t bodySID, bool* constant) override;
};

} // namespace Zarquin
