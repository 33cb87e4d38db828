#pragma once

#include "zelcore/Utility.h"
#include "zelmediatypes/ColorSpace.h"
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
bool IsPreNCMFeatureEnabled();
bool IsSonyXAVCColorManaged();
bool IsSonyXAVCSlogColorManaged();
bool IsVideoRangeSupportEnabled();
} // namespace ColorSpaceUtils

namespace ColorSpaces {
constexpr zelmediatypes::color::ColorSpace OR709{1, 1, 1};
}

/** The identifier that an all-zero one stands for. */
constexpr VmSDKGuid kRec709SDKColorSpaceID{
    {0x70, 0x9a, 0x5e, 0x1c, 0x0b, 0x34, 0x4d, 0x27, 0x9f, 0x61, 0x3e, 0x88, 0xc2, 0x15, 0x70, 0x9d}};

/** An empty colour space when the identifier is unknown. */
zelmediatypes::color::ColorSpace VmSDKColorSpaceIDtoZELColorSpace(const VmSDKGuid& id);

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
