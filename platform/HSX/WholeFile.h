#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace HSX {

/// Fails, with no bytes, also for a file larger than `limit`. Answers 0 or a negative code.
int32_t ReadWholeFile(const std::u16string& path, uint32_t limit, std::vector<uint8_t>& bytes);

/// Writes over a file, or makes it, as `FileWriter` does. Answers 0 or a negative code.
int32_t WriteWholeFile(const std::u16string& path, const void* data, size_t size);
/// The same for what can be made again. It does not wait for the disk, and a power failure may leave the file empty.
int32_t WriteCacheFile(const std::u16string& path, const void* data, size_t size);

} // namespace HSX
