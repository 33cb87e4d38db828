/*
 * Loads the CUDA driver at run time and keeps its functions in a table that is searched by name.
 * LoadCudaDriverApi has to succeed before lookups can be relied on.
 */
#include "gpu_compositing/CudaDriverApi.h"

#include <algorithm>
#include <dlfcn.h>

namespace Tinctora {
namespace {

struct SEntryPoint {
    const char* sName;
    bool bIsRequired;
    void* pFunction = nullptr;
};

#define GX_REQUIRED(name) {#name, true},
#define GX_OPTIONAL(name) {#name, false},
SEntryPoint gEntryPoints[] = {GX_REQUIRED(cuInit) GX_REQUIRED_CUDA_ENTRY_POINTS(GX_REQUIRED)
                                  GX_OPTIONAL_CUDA_ENTRY_POINTS(GX_OPTIONAL)};

} // namespace

int32_t LoadCudaDriverApi(uint32_t nFlags) {
    void* const pLibrary = dlopen("libcuda.so.1", RTLD_NOW | RTLD_LOCAL);
    if (!pLibrary) return kCudaErrorUnknown;
    for (SEntryPoint& entry : gEntryPoints) {
        entry.pFunction = dlsym(pLibrary, entry.sName);
        if (!entry.pFunction && entry.bIsRequired) return kCudaErrorUnknown;
        // cuInit stands first in the table and is called as soon as it is found, before the other
        // names are looked up.
        const bool isInit = &entry == gEntryPoints;
        if (const int32_t nResult = isInit ? reinterpret_cast<int32_t (*)(uint32_t)>(entry.pFunction)(nFlags) : 0)
            return nResult;
    }
    return 0;
}

void* GetCudaEntryPoint(std::string_view sName) {
    const SEntryPoint* entry = std::ranges::find(gEntryPoints, sName, &SEntryPoint::sName);
    // Null also stands for an optional function that the driver lacks, so callers must test the
    // result.
    return entry == std::end(gEntryPoints) ? nullptr : entry->pFunction;
}

} // namespace Tinctora
