#pragma once

#include "Zorvik/Device.h"

#include <optional>
#include <vector>

namespace test_support {

/** A device of any framework that notes what it is asked to do, and fails when it is told to. Its blocks are memory of
 *  the host, whose address is the handle, so a test can look into them. Its kernels do nothing. For one thread. */
class RecordingDevice final : public ZV::Device {
public:
    struct Argument {
        enum Kind { kTexture, kBuffer, kImage, kBytes } kind;
        std::vector<uint8_t> bytes; ///< the handle, the descriptor or the value
        size_t alignment = 0;       ///< for kBytes
    };
    struct Launch {
        std::string module, entry;
        uint32_t layout;
        std::vector<Argument> arguments;
        uint32_t gridX, gridY, blockX, blockY;
    };
    struct Record {
        /// The names of the operations of device, queue, argument lists and memory that can fail, in their order.
        std::vector<std::string> calls;
        std::vector<Launch> launches;
        std::vector<ZV::TextureSource> bindings;
        /// The call that would have this index in `calls` fails.
        std::optional<size_t> failingCall;
        size_t blocksInUse = 0;

        /// Notes a call; false when it is to fail.
        bool Admit(const char* name);
    };

    static std::shared_ptr<RecordingDevice> Create(uint32_t framework, uint32_t vendor = ZV::kVendorUnknown);
    RecordingDevice(ZV::DeviceDescription description, const std::shared_ptr<Record>& record);

    Record& GetRecord() const { return *mRecord; }

    void* FindModule(const std::string& module) override;
    ZV::KernelHandle LoadKernel(const char* module, const char* entry) override;
    ZV::Texture LoadTexture(const char* module, const char* reference, ZV::AddressMode, ZV::FilterMode,
                            uint32_t flags) override;
    int32_t BindTexture(ZV::Texture& texture, const ZV::TextureSource& source) override;

private:
    const std::shared_ptr<Record> mRecord;
    std::set<std::pair<std::string, std::string>> mKernels;
};

} // namespace test_support
