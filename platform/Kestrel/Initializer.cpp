#include "Kestrel/Initializer.h"

#include "Kestrel/component_layer/ComponentLayer.h"
#include "Kestrel/component_layer/Registry.h"
#include "Kestrel/font_engine/FontEngine.h"
#include "Kestrel/raster_manager/RasterManager.h"

namespace zelkestrelinitializer {

namespace {

/// The host and its plug-ins may each have an engine of their own, and all of them share this one set.
constinit std::atomic<int> gClients;

} // namespace

kestrel::GetProcFunction InitKestrelComponents(ErrorReporter reporter, ZELKestrelComponentSubsystems subsystems) {
    if (!(subsystems & kComponentLayer)) return nullptr;
    ++gClients;
    kestrel::ServeComponentLayer(reporter);
    if (subsystems & kFontEngine) kestrel::ServeFontEngine();
    if (subsystems & kRasterManager) kestrel::ServeRasterManager();
    return &kestrel::FindProc;
}

bool TerminateKestrelComponents(bool) {
    if (gClients == 0) return false;
    return --gClients > 0 || kestrel::WithdrawGlobalInterfaces();
}

} // namespace zelkestrelinitializer
