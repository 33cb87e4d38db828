#pragma once

#include <string>
#include <string_view>

namespace Zarquin {

/** The file or folder `start` + `ending`, or the one whose ending is all in upper or lower case: cameras and the
 * systems that write sidecars do not tell the cases apart. Empty when there is none. */
std::u16string FindExistingFile(std::u16string_view start, std::u16string_view ending);

} // namespace Zarquin
