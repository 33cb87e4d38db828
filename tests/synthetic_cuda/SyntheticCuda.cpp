// A library that passes for CUDA's driver. Two of its functions do something.

#include "gpu_compositing/CudaDriverApi.h"

#include <cstring>

#define DEFINE(name)                                                                                                   \
    void name() {}

extern "C" {

#define cuModuleGetGlobal_v2 DefinedBelow
GX_REQUIRED_CUDA_ENTRY_POINTS(DEFINE)
#undef cuModuleGetGlobal_v2

/// The flags are the result.
int32_t cuInit(uint32_t flags) { return flags; }

int32_t cuModuleGetGlobal_v2(uint64_t* address, size_t*, void*, const char* name) {
    constexpr int32_t kNotFound = 500;
    *address = 0x1234;
    return std::strcmp(name, "inColorConvertParams") == 0 ? 0 : kNotFound;
}
}
