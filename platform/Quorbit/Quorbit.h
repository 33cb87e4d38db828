#pragma once

#include "Quorbit/ColorSpaces.h"
#include "zelcore/Utility.h"
#include "zelmediatypes/PixelFormat.h"

#include <array>
#include <string>
#include <vector>

namespace QB {

/** The name with its attribute word (0 for names that mean no picture, which keep their name all the same). */
zelmediatypes::PixelFormat SDKToBEPixelFormat(VmPixelFormat name);

/** Debug-database key "QB::IsGPUAccelerationAvailable". */
bool IsGPUAccelerationAvailable();

/** Which sources the host manages by colour space. Each answer is the debug-database key named like the function
 *  ("QB::ColorSpaceUtils::IsDNxColorManaged"), false by default: pictures then arrive as Rec. 709. */
namespace ColorSpaceUtils {
bool CanSupportAdvancedColorWorkflow();
bool IsAVCImportColorManaged();
bool IsArriRawColorManaged();
bool IsDNxColorManaged();
bool IsNewColorManagementEnabled();
bool IsPreNCMFeatureEnabled();
bool IsSonyXAVCColorManaged();
bool IsSonyXAVCSlogColorManaged();
bool IsVideoRangeSupportEnabled();
} // namespace ColorSpaceUtils

/** A plug-in that is part of the host's own image, with up to nine entry points. */
struct StaticPlugin {
    int type = 0;
    std::string name;
    std::array<zelcore::utility::PluginEntryInfo, 9> entries;
    std::string buildDate;
    std::string buildTime;
};
void RegisterStaticPlugin(int type, const char* name, const std::array<zelcore::utility::PluginEntryInfo, 9>& entries,
                          const char* buildDate, const char* buildTime);
std::vector<StaticPlugin> GetStaticPlugins();

} // namespace QB
