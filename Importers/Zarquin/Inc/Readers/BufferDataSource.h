#pragma once

#include "mxf/DataSources.h"

#include <cstdint>
#include <memory>
#include <span>
#include <utility>

namespace Zarquin {

/// Bytes of a read buffer, which it keeps alive. `fileOffset` is the place of the first one in its file.
class BufferDataSource final : public MSDK::Pro::DataIO::Memory::MemoryDataSource {
public:
    BufferDataSource(std::shared_ptr<const void> buffer, std::span<const uint8_t> bytes, uint64_t fileOffset)
        : MemoryDataSource(bytes.data(), bytes.size(), fileOffset), mBuffer(std::move(buffer)) {}

private:
    std::shared_ptr<const void> mBuffer;
};

} // namespace Zarquin
