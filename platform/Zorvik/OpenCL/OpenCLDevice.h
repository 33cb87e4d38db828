#pragma once

#include "Zorvik/Device.h"
#include "Zorvik/OpenCL/EntryPoints.h"

#include <optional>
#include <vector>

namespace ZV {

class OpenCLPrograms;
struct OpenCLContext;

/// What a device has done since it was opened, and what it holds.
struct DeviceStatistics {
    uint64_t builds, launches;
    uint64_t uploads;     ///< writes, and blocks that were mapped for writing
    uint64_t downloads;   ///< reads, and blocks that were mapped for reading
    uint64_t allocations; ///< those that the driver was asked for; the pool serves the others
    uint64_t blocksInUse; ///< buffers and images that were not freed yet, cached assets among them
    uint64_t bytes;       ///< of those, and of the pool
};

/** A device of the framework OpenCL. Its blocks and images are `cl_mem` handles.
 *
 *  The programs are the files in the folder "gpu_programs" beside this library, whose file "index" has a line
 *  "module file" for each module. A build that fails traces the compiler's log (category "ZV", level 1). */
class OpenCLDevice final : public Device {
public:
    struct Options {
        std::optional<uint32_t> vendor = {};            ///< in place of the device's own
        const OpenCLEntryPoints* entryPoints = nullptr; ///< in place of the driver's; they must outlive all its memory
        std::string programFolder = {};                 ///< in place of the usual one
    };

    /// The first graphics processor with images, else any device with images, in a context of its own. Or empty.
    static std::shared_ptr<OpenCLDevice> Open(const Options& options);
    static std::shared_ptr<OpenCLDevice> Open() { return Open({}); }

    OpenCLDevice(DeviceDescription description, std::shared_ptr<OpenCLContext> context, std::string programFolder);
    ~OpenCLDevice() override;

    const OpenCLEntryPoints& GetEntryPoints() const;
    cl_device_id GetDeviceID() const;
    cl_context GetContext() const;
    cl_command_queue GetCommandQueue() const;

    void* FindModule(const std::string& module) override;
    KernelHandle LoadKernel(const char* module, const char* entry) override;

    /// Builds every file, and tells the names of all their kernels.
    std::vector<std::string> ListKernels();
    DeviceStatistics GetStatistics() const;

private:
    const std::shared_ptr<OpenCLContext> mContext;
    const std::unique_ptr<OpenCLPrograms> mPrograms;
};

/// For the four formats of a device's frames; all zeros for any other. No flag has a meaning.
cl_image_format GetCLImageFormat(zelmediatypes::PixelFormat format, uint32_t flags);

/** Rows of a block into an image of two dimensions, on an OpenCL device. `offset` and `pitch` count bytes. The last two
 *  arguments change nothing. */
int32_t CopyBufferToImage(const DeviceRef& device, void* buffer, uint64_t offset, uint32_t pitch,
                          zelmediatypes::PixelFormat format, TextureImpl* image, uint32_t width, uint32_t height, bool,
                          bool);

} // namespace ZV
