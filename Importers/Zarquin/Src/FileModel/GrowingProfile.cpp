/*
 * Answers for every stream, without looking at it, that the first edit unit is 0 and the size
 * constant.
 */
#include "FileModel/GrowingProfile.h"

namespace Zarquin {

using Status = MSDK::Pro::MXFIO::ContentStorageProfile::KnowledgeStatus;

Status GrowingProfile::firstEditUnit(uint64_t, int64_t* editUnit) {
    *editUnit = 0;
    return known;
}

Status GrowingProfile::constantEditUnitSize(uint64_t, bool* constant) {
    *constant = true;
    return known;
}

} // namespace Zarquin
