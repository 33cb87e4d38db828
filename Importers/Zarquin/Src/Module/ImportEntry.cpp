/*
 * Exports the C entry point through which the host sends its selectors to Zarquin::ImportEntry,
 * and registers the same function by name for a statically linked plug-in.
 */
#include "Module/ImportEntry.h"

#include "Module/Zarquin.h"
#include "Quorbit/Quorbit.h"

#include <array>

extern "C" __attribute__((visibility("default"))) int32_t xImportEntry(int32_t selector, void* standardParameters,
                                                                       void* parameter1, void* parameter2) {
    return Zarquin::Zarquin::ImportEntry(selector, static_cast<host::StandardParameters*>(standardParameters),
                                         parameter1, parameter2);
}

namespace Zarquin {

void RegisterStaticPlugin() {
    constexpr int kImporter = 6;
    // Just the first of the nine entries is filled; the rest stay value-initialised.
    std::array<zelcore::utility::PluginEntryInfo, 9> entries{};
    entries[0] = {reinterpret_cast<void*>(xImportEntry), "xImportEntry"};
    QB::RegisterStaticPlugin(kImporter, "Zarquin", entries, __DATE__, __TIME__);
}

} // namespace Zarquin
