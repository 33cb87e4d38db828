/*
 * Answers from the shared debug database, asked anew each call.
 */
#include "zelappsupport/Feature.h"

#include "zelcore/DebugDatabase.h"

bool zelappsupport::feature::IsFeatureEnabled(std::string_view name) {
    return zelcore::debug::DebugDatabase::Instance().GetFlag(name);
}
