#pragma once

#include "foundation/GxString.h"

#include <filesystem>
#include <vector>

/// The folders of small text files in which the system describes its devices. Paths are in the system's form.
namespace GxSystemFiles {

/// Sorted by name, with numbers by their value. Empty when the folder cannot be read.
std::vector<std::filesystem::path> List(const std::filesystem::path& folder);

/// The first line; empty when there is none.
CGxString Read(const std::filesystem::path& file);

} // namespace GxSystemFiles
