#pragma once

#include <cstdint>

namespace VLM {

/// Which of the maker's applications the importer runs in; 0, the default, is the video editor. The debug database has
/// it under the name of this function.
int32_t GetApplicationType();

} // namespace VLM
