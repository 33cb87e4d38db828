/*
 * Creates and releases the driver's context and command queue, and turns the driver's error codes
 * into the host's results.
 */
#include "Zorvik/OpenCL/OpenCLContext.h"

#include "zelcore/ResultCodes.h"
#include "zelcore/Trace.h"

namespace ZV {

OpenCLContext::OpenCLContext(const OpenCLEntryPoints& entryPoints, cl_device_id id) : cl(entryPoints), device(id) {
    cl_int error = CL_SUCCESS;
    context = cl.clCreateContext(nullptr, 1, &device, nullptr, nullptr, &error);
    if (CheckCL(error, "clCreateContext") < 0) return;
    // Without properties the queue runs its commands in order, which the reuse of freed blocks
    // relies on.
    queue = cl.clCreateCommandQueue(context, device, 0, &error);
    CheckCL(error, "clCreateCommandQueue");
}

OpenCLContext::~OpenCLContext() {
    if (queue) {
        // Waits for outstanding work before the queue goes, and the context it was made in goes
        // last.
        cl.clFinish(queue);
        cl.clReleaseCommandQueue(queue);
    }
    if (context) cl.clReleaseContext(context);
}

int32_t CheckCL(cl_int error, const char* call) {
    if (error == CL_SUCCESS) return host::kNoError;
    ZEL_TRACE("ZV", 1, call << " failed with " << error);
    return host::kOperationFailed;
}

} // namespace ZV
