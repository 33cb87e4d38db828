#pragma once

#include <string>

namespace Zarquin {

/** The path or, when nothing is there, the one with its extension in the other letter case: cameras and the systems
 * that write sidecars do not tell the cases apart. Empty when neither exists. */
std::u16string FindExistingFile(const std::u16string& path);

} // namespace Zarquin
