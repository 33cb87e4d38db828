#pragma once

#include <string_view>

namespace zelcore::debug {
class DebugDatabase;
}

namespace Zarquin {

/// A switch of the host's debug database: on exactly when its text is "true". An absent key gives the default.
bool GetDebugDatabaseFlag(const zelcore::debug::DebugDatabase& database, std::string_view key, bool defaultValue);

} // namespace Zarquin
