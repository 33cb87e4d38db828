/*
 * Moves whole files between memory and disk in one call, reading through `File` and writing
 * through `FileWriter`.
 */
#include "HSX/WholeFile.h"

#include "HSX/File.h"
#include "HSX/FileWriter.h"
#include "zelcore/ResultCodes.h"

namespace HSX {

int32_t ReadWholeFile(const std::u16string& path, uint32_t limit, std::vector<uint8_t>& bytes) {
    bytes.clear();
    File file;
    if (file.Open(path, kFileAccessRead, false) < 0) return host::kOperationFailed;
    const uint64_t size = file.SizeOnDisk();
    // Tested before any memory is taken. The limit has 32 bits, so a size that passes also fits
    // the count given to `Read`.
    if (size > limit) return host::kOperationFailed;
    bytes.resize(size);
    uint32_t read = 0;
    // A file that yields fewer bytes than its size announced counts as failed.
    if (file.Read(bytes.data(), static_cast<uint32_t>(bytes.size()), read) >= 0 && read == bytes.size())
        return host::kNoError;
    bytes.clear();
    return host::kOperationFailed;
}

namespace {

int32_t Write(const std::u16string& path, const void* data, size_t size, bool waitForDisk) {
    FileWriter file(path);
    const int32_t result = file.Write(data, size);
    // A failed write answers with its own code, and `Finish` is not called.
    return result < 0 ? result : file.Finish(waitForDisk);
}

} // namespace

int32_t WriteWholeFile(const std::u16string& path, const void* data, size_t size) {
    return Write(path, data, size, true);
}

int32_t WriteCacheFile(const std::u16string& path, const void* data, size_t size) {
    return Write(path, data, size, false);
}

} // namespace HSX
