#pragma once

#include "Zorvik/Device.h"
#include "zelcore/ResultCodes.h"

namespace ZV {

/// Runs one of the platform's own programs on so many work items. Buffers and values are passed as their bytes.
template <class... Arguments>
int32_t LaunchOverArea(const DeviceRef& device, const char* module, const char* entry, uint32_t width, uint32_t height,
                       const Arguments&... arguments) {
    const KernelHandle kernel = LoadKernel(device, module, entry);
    if (!kernel) return host::kOperationFailed;
    std::shared_ptr<KernelArguments> list;
    int32_t result = device->GetQueue()->CreateKernelArguments(kernel, 0, list);
    ((result = result < 0 ? result : list->AddBytes(&arguments, sizeof(arguments), alignof(Arguments))), ...);
    if (result >= 0) result = list->Finalize();
    return result < 0 ? result : device->GetQueue()->LaunchKernel(kernel, list, width, height, 1, 1, 0);
}

} // namespace ZV
