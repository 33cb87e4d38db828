/*
 * Reads a setting from the debug database on each call.
 */
#include "VLM/VLM.h"

#include "zelcore/DebugDatabase.h"

namespace VLM {

int32_t GetApplicationType() {
    return zelcore::debug::DebugDatabase::Instance().GetInteger("VLM::GetApplicationType", 0);
}

} // namespace VLM
