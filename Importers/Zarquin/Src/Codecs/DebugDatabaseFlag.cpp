/*
 * Turns an entry of the debug database into a bool: just the exact text "true" counts as set.
 */
#include "Codecs/DebugDatabaseFlag.h"

#include "zelcore/Debug.h"

namespace Zarquin {

bool GetDebugDatabaseFlag(const zelcore::debug::DebugDatabase& database, std::string_view key, bool defaultValue) {
    return database.GetEntry(key, defaultValue ? "true" : "false") == "true";
}

} // namespace Zarquin
