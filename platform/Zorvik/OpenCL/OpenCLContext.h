#pragma once

#include "Zorvik/DeviceQueue.h"
#include "Zorvik/MemoryManager.h"
#include "Zorvik/OpenCL/EntryPoints.h"

#include <atomic>
#include <mutex>
#include <string>

namespace ZV {

/** The driver's objects that a device's queue, memory and programs share. Memory may outlive the device. */
struct OpenCLContext {
    /// `queue` is null when the driver refuses.
    OpenCLContext(const OpenCLEntryPoints& entryPoints, cl_device_id id);
    OpenCLContext(const OpenCLContext&) = delete;
    ~OpenCLContext();

    const OpenCLEntryPoints& cl;
    const cl_device_id device;
    cl_context context = nullptr;
    cl_command_queue queue = nullptr;

    /// The fields of DeviceStatistics.
    std::atomic<uint64_t> builds{0}, launches{0}, uploads{0}, downloads{0}, allocations{0}, blocksInUse{0}, bytes{0};
};

/// What a KernelHandle points to.
struct OpenCLKernel {
    cl_kernel kernel = nullptr;
    cl_uint argumentCount = 0;
    size_t maxBlockSize = 1;
};

/// The host's result for the driver's. A failure is traced with the name of the call.
int32_t CheckCL(cl_int error, const char* call);

/// The text that `query(size, text, sizeOut)` tells, in the manner of OpenCL's questions. Empty on failure.
template <class Query>
std::string QueryText(Query query) {
    size_t size = 0;
    if (query(0, nullptr, &size) != CL_SUCCESS) return {};
    std::string text(size, '\0');
    return query(size, text.data(), nullptr) == CL_SUCCESS ? text.c_str() : "";
}

template <class Value>
Value QueryDevice(const OpenCLEntryPoints& cl, cl_device_id device, cl_device_info what) {
    Value value{};
    cl.clGetDeviceInfo(device, what, sizeof(value), &value, nullptr);
    return value;
}

std::shared_ptr<DeviceQueue> CreateOpenCLQueue(std::shared_ptr<OpenCLContext> context);
std::shared_ptr<MemoryManager> CreateOpenCLMemory(std::shared_ptr<OpenCLContext> context);

} // namespace ZV
