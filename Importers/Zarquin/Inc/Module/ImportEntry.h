#pragma once

#include <cstdint>

/// The plug-in's only export: the host calls it for everything.
extern "C" int32_t xImportEntry(int32_t selector, void* standardParameters, void* parameter1, void* parameter2);

namespace Zarquin {

/// For hosts that link the importer into their own image instead of loading it.
void RegisterStaticPlugin();

} // namespace Zarquin
