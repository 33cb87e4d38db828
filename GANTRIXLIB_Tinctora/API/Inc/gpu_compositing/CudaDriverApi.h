#pragma once

#include <cstdint>
#include <string_view>

// The driver's functions beside cuInit, as it exports them, in the order in which they are looked up.
// clang-format off
#define GX_REQUIRED_CUDA_ENTRY_POINTS(X) \
    X(cuMemcpy2DUnaligned_v2) X(cuExternalMemoryGetMappedMipmappedArray) X(cuTexRefGetAddressMode) X(cuMemsetD8_v2) \
    X(cuCtxSetCurrent) X(cuStreamAddCallback) X(cuStreamQuery) X(cuGraphicsResourceGetMappedPointer_v2) \
    X(cuMemcpyHtoAAsync_v2) X(cuModuleGetFunction) X(cuLinkAddFile_v2) X(cuDeviceGetProperties) \
    X(cuStreamDestroy_v2) X(cuExternalMemoryGetMappedBuffer) X(cuEventElapsedTime) X(cuTexRefGetAddress_v2) \
    X(cuTexRefGetFilterMode) X(cuCtxPushCurrent_v2) X(cuMemcpyDtoHAsync_v2) X(cuTexRefSetAddressMode) \
    X(cuDeviceGetCount) X(cuArray3DGetDescriptor_v2) X(cuDeviceGet) X(cuCtxGetLimit) X(cuCtxGetStreamPriorityRange) \
    X(cuTexObjectDestroy) X(cuGetExportTable) X(cuMemcpyAtoD_v2) X(cuParamSetSize) X(cuMemHostAlloc) \
    X(cuCtxCreate_v2) X(cuMemsetD2D32_v2) X(cuCtxSynchronize) X(cuMemFreeHost) X(cuMemHostRegister_v2) \
    X(cuLaunchGrid) X(cuArrayDestroy) X(cuCtxAttach) X(cuModuleLoad) X(cuDestroyExternalSemaphore) \
    X(cuGraphicsMapResources) X(cuGraphicsUnmapResources) X(cuMemcpyHtoA_v2) X(cuMemcpy3DAsync_v2) \
    X(cuMemHostGetDevicePointer_v2) X(cuSurfRefGetArray) X(cuModuleUnload) X(cuTexObjectGetResourceViewDesc) \
    X(cuModuleGetSurfRef) X(cuDeviceTotalMem_v2) X(cuImportExternalSemaphore) X(cuModuleGetGlobal_v2) \
    X(cuMemcpyHtoD_v2) X(cuImportExternalMemory) X(cuMemcpyPeer) X(cuLinkDestroy) X(cuTexRefGetFormat) \
    X(cuMemcpyAtoHAsync_v2) X(cuTexRefSetFilterMode) X(cuWaitExternalSemaphoresAsync) X(cuDeviceComputeCapability) \
    X(cuTexRefSetFlags) X(cuSurfRefSetArray) X(cuMemcpyDtoDAsync_v2) X(cuEventRecord) X(cuParamSeti) \
    X(cuTexRefGetFlags) X(cuMemsetD32_v2) X(cuDeviceGetName) X(cuParamSetTexRef) X(cuMemcpy2DAsync_v2) \
    X(cuFuncSetSharedSize) X(cuModuleLoadDataEx) X(cuMemsetD2D8_v2) X(cuMemcpyDtoA_v2) X(cuTexRefSetAddress2D_v2) \
    X(cuTexRefDestroy) X(cuFuncSetCacheConfig) X(cuMemAllocPitch_v2) X(cuEventCreate) X(cuArrayCreate_v2) \
    X(cuTexRefSetArray) X(cuMemAllocHost_v2) X(cuTexObjectCreate) X(cuMemcpyAtoH_v2) \
    X(cuSignalExternalSemaphoresAsync) X(cuLaunchKernel) X(cuArrayGetDescriptor_v2) X(cuStreamSynchronize) \
    X(cuModuleGetTexRef) X(cuCtxPopCurrent_v2) X(cuMemHostGetFlags) X(cuParamSetv) X(cuStreamCreate) \
    X(cuMemcpy2D_v2) X(cuEventDestroy_v2) X(cuGraphicsSubResourceGetMappedArray) X(cuDeviceGetAttribute) \
    X(cuMemFree_v2) X(cuParamSetf) X(cuTexRefGetArray) X(cuCtxDetach) X(cuGraphicsUnregisterResource) X(cuMemcpy) \
    X(cuGraphicsResourceSetMapFlags_v2) X(cuEventSynchronize) X(cuTexRefSetFormat) X(cuLinkCreate_v2) \
    X(cuLinkComplete) X(cuCtxGetDevice) X(cuModuleLoadData) X(cuMemcpyAtoA_v2) X(cuMemGetInfo_v2) \
    X(cuFuncSetBlockShape) X(cuMemcpyDtoD_v2) X(cuMemcpyHtoDAsync_v2) X(cuEventQuery) X(cuCtxSetLimit) \
    X(cuLaunchGridAsync) X(cuCtxGetCurrent) X(cuArray3DCreate_v2) X(cuModuleLoadFatBinary) X(cuLinkAddData_v2) \
    X(cuDestroyExternalMemory) X(cuLaunch) X(cuFuncGetAttribute) X(cuMemAlloc_v2) X(cuMemsetD2D16_v2) \
    X(cuCtxDestroy_v2) X(cuTexObjectGetTextureDesc) X(cuStreamWaitEvent) X(cuTexRefCreate) X(cuMemcpyDtoH_v2) \
    X(cuTexRefSetAddress_v2) X(cuStreamCreateWithPriority) X(cuTexObjectGetResourceDesc) X(cuMemcpy3D_v2) \
    X(cuDeviceGetLuid) X(cuMemGetAddressRange_v2) X(cuMemHostUnregister) X(cuMemsetD16_v2) X(cuGLGetDevices_v2) \
    X(cuGraphicsGLRegisterBuffer) X(cuGraphicsGLRegisterImage)
#define GX_OPTIONAL_CUDA_ENTRY_POINTS(X) \
    X(cuGetProcAddress) X(cuGetErrorString) X(cuGetErrorName) X(cuModuleEnumerateFunctions) \
    X(cuModuleGetLoadingMode) X(cuModuleGetFunctionCount) X(cuThreadExchangeStreamCaptureMode) X(cuDriverGetVersion) \
    X(cuFlushGPUDirectRDMAWrites) X(cuEventRecordWithFlags) X(cuTensorMapEncodeIm2colWide)
// clang-format on

namespace Tinctora {

constexpr int32_t kCudaErrorUnknown = 999;

/** Opens "libcuda.so.1" for the rest of the process, starts the driver with `nFlags`, and looks its functions up.
 *
 *  0; or `kCudaErrorUnknown` when the library or a required function is missing; or what cuInit failed with. What was
 *  found until then stays. It must have returned before another thread asks for a function. */
int32_t LoadCudaDriverApi(uint32_t nFlags);

/// Null for a function that was not found.
void* GetCudaEntryPoint(std::string_view sName);

} // namespace Tinctora
