#pragma once

#include "Kestrel/Types.h"

namespace zelkestrelinitializer {

enum ZELKestrelComponentSubsystems : uint32_t {
    kComponentLayer = 1 << 0,
    kFontEngine = 1 << 5,
    kRasterManager = 1 << 6,
    kTextSubsystems = kComponentLayer | kFontEngine | kRasterManager,
};

using ErrorReporter = void (*)(const char* message);

/// Starts the chosen parts and gives the function by which their entry points are found; null without the component
/// layer. `reporter` may be null.
kestrel::GetProcFunction InitKestrelComponents(ErrorReporter reporter, ZELKestrelComponentSubsystems subsystems);

/// Once for each start: when the last module has ended, no entry point is found any more. Those found before still
/// work, and what is still referenced lives on, forced or not: a font may be released at the very end of a process.
/// False when the set was not running.
bool TerminateKestrelComponents(bool force);

} // namespace zelkestrelinitializer
