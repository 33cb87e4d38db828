#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace HSX {

/// Opens a regular file with the flags of open(2). -1 when it cannot be opened or is something else.
int OpenRegularFile(const std::u16string& path, int flags);

/// Reads up to the end of the file; answers how much there was, or -1.
int64_t ReadAt(int descriptor, void* data, size_t count, uint64_t offset);

} // namespace HSX
