/*
 * Opens the OpenCL library at run time and looks up each listed function by name, so that callers
 * get either a complete table or null.
 */
#include "Zorvik/OpenCL/EntryPoints.h"

#include <dlfcn.h>
#include <optional>

namespace ZV {
namespace {

std::optional<OpenCLEntryPoints> Resolve() {
    void* const library = dlopen("libOpenCL.so.1", RTLD_NOW | RTLD_LOCAL);
    if (!library) return std::nullopt;
    OpenCLEntryPoints cl;
#define ZV_RESOLVE(name)                                                                                               \
    if (!(cl.name = reinterpret_cast<decltype(cl.name)>(dlsym(library, #name)))) return std::nullopt;
    ZV_OPENCL_ENTRY_POINTS(ZV_RESOLVE)
#undef ZV_RESOLVE
    return cl;
}

} // namespace

const OpenCLEntryPoints* GetOpenCLEntryPoints() {
    // Initialised once, even when several threads arrive together. A failure is kept as well, so
    // later calls do not search again.
    static const std::optional<OpenCLEntryPoints> cl = Resolve();
    return cl ? &*cl : nullptr;
}

} // namespace ZV
