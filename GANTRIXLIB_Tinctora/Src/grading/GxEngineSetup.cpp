/*
 * Keeps the setup that the engine shares across the process: the folders of templates and LUTs,
 * the limit of the LUT cache and the host's suites. The first call of InitializeEngineFolders
 * decides, and later ones change nothing, even with other folders.
 */
#include "grading/GxEngineSetup.h"

#include "cpu_compositing/GxCPUCompositingEngine.h"
#include "grading/Gx3DLUT.h"
#include "services/GxGlobalSettings.h"
#include "services/GxPaths.h"
#include "shaders/GxShaderManager.h"

#include <atomic>
#include <mutex>

namespace Tinctora {

namespace {

constinit std::atomic<const host::BasicSuite*> gHostSuites = nullptr;

CGxString sResolveFolder(CGxString path) {
    constexpr char kTakeAsItIs[] = R"(\\?\)";
    // The prefix is cut off and the rest is not resolved further; other paths are made absolute
    // from the current folder.
    return path.bCutPrefix(kTakeAsItIs) ? path : sGxMakeAbsolutePath(path, sGxGetCurrentFolder());
}

} // namespace

void InitializeEngineFolders(const CGxString& templateFolder, const CGxString& lutFolder, uint32_t lutCacheBytes) {
    static std::once_flag once;
    std::call_once(once, [&] {
        const CGxString templates = sResolveFolder(templateFolder);
        CGxShaderManager::poGetInstance(templates);
        CGxGlobalSettings::poGetInstance()->SetFirstLUTFolder(lutFolder.bIsEmpty() ? templates
                                                                                   : sResolveFolder(lutFolder));
        CGx3DLUT::SetCacheLimit(lutCacheBytes);
    });
}

void SetHostSuites(const host::BasicSuite* suites) {
    // Swaps just while the pointer is null, so the first suites that are not null stay.
    const host::BasicSuite* none = nullptr;
    gHostSuites.compare_exchange_strong(none, suites);
}

const host::BasicSuite* pGetHostSuites() { return gHostSuites; }

void GetColorManagementSettings(const CGxCPUCompositingEngine& engine,
                                zelmediatypes::color::ColorManagementSettings& settings) {
    settings = engine.GetColorManagementSettings();
}

} // namespace Tinctora
