/*
 * Answers feature questions from the debug database and keeps the process-wide list of static
 * plug-ins. Modules add to that list through RegisterStaticPlugin, and readers get a copy of it.
 */
#include "Quorbit/Quorbit.h"

#include "Quorbit/LUTUtils.h"
#include "zelcore/Debug.h"

#include <mutex>

namespace QB {
namespace {

bool Ask(const char* key) { return zelcore::debug::DebugDatabase::Instance().GetFlag(key); }

// `mutex` guards `list`; both functions that touch the list hold it.
struct StaticPlugins {
    std::mutex mutex;
    std::vector<StaticPlugin> list;
};

// Created on first use, so registration works in whatever order the modules' statics run. It is
// never deleted and stays usable while other statics are destroyed.
StaticPlugins& GetRegistry() {
    static StaticPlugins& registry = *new StaticPlugins; // filled by statics of other modules
    return registry;
}

} // namespace

zelmediatypes::PixelFormat SDKToBEPixelFormat(VmPixelFormat name) {
    // Widened before the shift, which would otherwise lose the word: attributes 0x12 and name 0x34
    // give 0x0000001200000034.
    return static_cast<uint64_t>(zelmediatypes::LookupPropertiesForName(name)) << 32 | name;
}

bool IsGPUAccelerationAvailable() { return Ask("QB::IsGPUAccelerationAvailable"); }

bool LUTUtils::IsGANTRIXAvailable() {
    // Bypasses Ask because this flag needs a default of true.
    return zelcore::debug::DebugDatabase::Instance().GetFlag("QB::LUTUtils::IsGANTRIXAvailable", true);
}

namespace ColorSpaceUtils {
bool CanSupportAdvancedColorWorkflow() { return Ask("QB::ColorSpaceUtils::CanSupportAdvancedColorWorkflow"); }
bool IsAVCImportColorManaged() { return Ask("QB::ColorSpaceUtils::IsAVCImportColorManaged"); }
bool IsArriRawColorManaged() { return Ask("QB::ColorSpaceUtils::IsArriRawColorManaged"); }
bool IsDNxColorManaged() { return Ask("QB::ColorSpaceUtils::IsDNxColorManaged"); }
bool IsNewColorManagementEnabled() { return Ask("QB::ColorSpaceUtils::IsNewColorManagementEnabled"); }
bool IsPreNCMFeatureEnabled() { return Ask("QB::ColorSpaceUtils::IsPreNCMFeatureEnabled"); }
bool IsSonyXAVCColorManaged() { return Ask("QB::ColorSpaceUtils::IsSonyXAVCColorManaged"); }
bool IsSonyXAVCSlogColorManaged() { return Ask("QB::ColorSpaceUtils::IsSonyXAVCSlogColorManaged"); }
bool IsVideoRangeSupportEnabled() { return Ask("QB::ColorSpaceUtils::IsVideoRangeSupportEnabled"); }
} // namespace ColorSpaceUtils

void RegisterStaticPlugin(int type, const char* name, const std::array<zelcore::utility::PluginEntryInfo, 9>& entries,
                          const char* buildDate, const char* buildTime) {
    StaticPlugins& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    // The texts are copied into strings, so they must not be null. Registering twice gives two
    // entries.
    registry.list.push_back({type, name, entries, buildDate, buildTime});
}

std::vector<StaticPlugin> GetStaticPlugins() {
    StaticPlugins& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    // The copy is made before the lock is released.
    return registry.list;
}

} // namespace QB
