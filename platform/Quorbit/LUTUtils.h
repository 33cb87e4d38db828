#pragma once

namespace QB::LUTUtils {

/** Whether the colour engine may be used: true, unless the debug-database key "QB::LUTUtils::IsGANTRIXAvailable" says
 *  "false". */
bool IsGANTRIXAvailable();

} // namespace QB::LUTUtils
