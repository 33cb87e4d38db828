#include "Kestrel/font_engine/FontEngine.h"

#include "Kestrel/component_layer/ComponentLayer.h"
#include "Kestrel/component_layer/Registry.h"
#include "Kestrel/interfaces/FNBaseInterface.h"

namespace kestrel {

void ServeFontEngine() {
    Serve<FNBaseInterface>()
        .With<AddRefContainer>(FNBaseInterface::AddRef)
        .With<ReleaseContainer>(FNBaseInterface::Release);
}

} // namespace kestrel
