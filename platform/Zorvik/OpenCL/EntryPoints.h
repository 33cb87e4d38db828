#pragma once

#define CL_TARGET_OPENCL_VERSION 120
#include <CL/cl.h>

namespace ZV {

// clang-format off
#define ZV_OPENCL_ENTRY_POINTS(X)                                                                                      \
    X(clGetPlatformIDs) X(clGetDeviceIDs) X(clGetDeviceInfo) X(clCreateContext) X(clReleaseContext)                    \
    X(clCreateCommandQueue) X(clReleaseCommandQueue) X(clFinish) X(clCreateBuffer) X(clCreateImage)                    \
    X(clReleaseMemObject) X(clCreateProgramWithSource) X(clBuildProgram) X(clGetProgramBuildInfo)                      \
    X(clGetProgramInfo) X(clReleaseProgram) X(clCreateKernel) X(clGetKernelInfo) X(clGetKernelWorkGroupInfo)           \
    X(clSetKernelArg) X(clReleaseKernel) X(clEnqueueNDRangeKernel) X(clEnqueueCopyBuffer) X(clEnqueueCopyBufferRect)   \
    X(clEnqueueCopyBufferToImage) X(clEnqueueWriteBuffer) X(clEnqueueReadBuffer) X(clEnqueueMapBuffer)                 \
    X(clEnqueueUnmapMemObject) X(clEnqueueMarkerWithWaitList) X(clReleaseEvent)
// clang-format on

/// The functions of OpenCL that the system calls. Nothing is linked against a driver, so all runs without one.
struct OpenCLEntryPoints {
#define ZV_DECLARE(name) decltype(&::name) name = nullptr;
    ZV_OPENCL_ENTRY_POINTS(ZV_DECLARE)
#undef ZV_DECLARE
};

/// Those of "libOpenCL.so.1", which the first call opens. Null when it is missing or lacks one of them.
const OpenCLEntryPoints* GetOpenCLEntryPoints();

} // namespace ZV
