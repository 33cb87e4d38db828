#pragma once

#include <cstdint>

namespace VLM {

/// Which of the maker's applications the importer runs in; 0 is the video editor.
int32_t GetApplicationType();

} // namespace VLM
