#pragma once

#include <string>

namespace test_support {

/// Path of a clip that `clips.txt` names.
std::string Clip(const std::string& name);

/// Folder of the built programs and libraries: the plug-in "Zarquin.so" and "zelhost" lie here.
std::string BuildFolder();

/// The top of the source tree.
std::string SourceFolder();

} // namespace test_support
