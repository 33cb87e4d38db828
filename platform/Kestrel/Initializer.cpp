#include "Kestrel/Initializer.h"

#include "Kestrel/component_layer/ComponentLayer.h"
#include "Kestrel/component_layer/Registry.h"
#include "Kestrel/font_engine/FontEngine.h"
#include "Kestrel/raster_manager/RasterManager.h"

namespace zelkestrelinitializer {

kestrel::GetProcFunction InitKestrelComponents(ErrorReporter reporter, ZELKestrelComponentSubsystems subsystems) {
    if (!(subsystems & kComponentLayer)) return nullptr;
    kestrel::ServeComponentLayer(reporter);
    if (subsystems & kFontEngine) kestrel::ServeFontEngine();
    if (subsystems & kRasterManager) kestrel::ServeRasterManager();
    return &kestrel::FindProc;
}

bool TerminateKestrelComponents(bool) { return kestrel::WithdrawGlobalInterfaces(); }

} // namespace zelkestrelinitializer
