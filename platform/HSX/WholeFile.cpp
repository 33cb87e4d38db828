#include "HSX/WholeFile.h"

#include "HSX/File.h"
#include "zelcore/FileUtils.h"
#include "zelcore/ResultCodes.h"

namespace HSX {

int32_t ReadWholeFile(const std::u16string& path, uint32_t limit, std::vector<uint8_t>& bytes) {
    bytes.clear();
    File file;
    if (file.Open(path, kFileAccessRead, false) < 0) return host::kOperationFailed;
    const uint64_t size = file.SizeOnDisk();
    if (size > limit) return host::kOperationFailed;
    bytes.resize(size);
    uint32_t read = 0;
    if (file.Read(bytes.data(), static_cast<uint32_t>(bytes.size()), read) >= 0 && read == bytes.size())
        return host::kNoError;
    bytes.clear();
    return host::kOperationFailed;
}

namespace {

int32_t WriteAndRename(const std::u16string& path, const void* data, uint32_t size, bool waitForDisk) {
    using zelcore::utility::FileUtils;
    const std::u16string temporary = FileUtils::UniqueFileName(path, true);
    File file;
    uint32_t written = 0;
    int32_t result = file.Create(temporary, kFileAccessWrite, 0, File::kCreateOrReplace, 0, false);
    if (result >= 0) result = file.Write(data, size, written);
    if (result >= 0 && waitForDisk) result = file.Flush();
    if (const int32_t closed = file.Close(); result >= 0) result = closed;
    if (result >= 0) result = File::Move(temporary, path);
    if (result < 0) FileUtils::RemoveFile(temporary);
    return result;
}

} // namespace

int32_t WriteWholeFile(const std::u16string& path, const void* data, uint32_t size) {
    return WriteAndRename(path, data, size, true);
}

int32_t WriteCacheFile(const std::u16string& path, const void* data, uint32_t size) {
    return WriteAndRename(path, data, size, false);
}

} // namespace HSX
