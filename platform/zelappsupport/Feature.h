#pragma once

#include <string_view>

namespace zelappsupport::feature {

/// Features are off unless the debug database says "true" under their name.
bool IsFeatureEnabled(std::string_view name);

} // namespace zelappsupport::feature
