#include "HSX/File.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Memory.h"
#include "zelcore/ResultCodes.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

namespace HSX {

namespace {

constexpr uint32_t kPiece = 4 * 1024 * 1024;

bool IsSameFile(const std::u16string& a, const std::u16string& b) {
    struct stat first, second;
    return stat(ToSystemPath(a).c_str(), &first) == 0 && stat(ToSystemPath(b).c_str(), &second) == 0 &&
           first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

bool Rename(const std::u16string& from, const std::u16string& to) {
    return rename(ToSystemPath(from).c_str(), ToSystemPath(to).c_str()) == 0;
}

/// Copies what the source holds at this moment: it may still be growing.
int32_t CopyContent(File& source, File& target, File::ProgressCallback progress, void* context) {
    const auto buffer = zelcore::allocator::RecycledMemory::Create(kPiece);
    const uint64_t size = source.SizeOnDisk();
    for (uint64_t done = 0; done < size;) {
        uint32_t read = 0, written = 0;
        const uint32_t piece = static_cast<uint32_t>(std::min<uint64_t>(kPiece, size - done));
        if (source.Read(buffer->GetData(), piece, read) < 0) return host::kOperationFailed;
        if (read == 0) break; // it was cut meanwhile
        if (target.Write(buffer->GetData(), read, written) < 0) return host::kOperationFailed;
        done += read;
        if (progress && progress(static_cast<float>(done) / static_cast<float>(size), context)) return host::kStopped;
    }
    return host::kNoError;
}

} // namespace

int32_t File::Copy(const std::u16string& source, const std::u16string& destination) {
    return CopyWithProgress(source, destination, nullptr, nullptr);
}

int32_t File::CopyWithProgress(const std::u16string& source, const std::u16string& destination,
                               ProgressCallback progress, void* context) {
    using zelcore::utility::FileUtils;
    File from, to;
    if (IsSameFile(source, destination) || from.Open(source, kFileAccessRead, false) < 0) return host::kOperationFailed;

    const std::u16string temporary = FileUtils::UniqueFileName(destination, true);
    if (to.Create(temporary, kFileAccessWrite, 0, kCreateOrReplace, 0, false) < 0) return host::kOperationFailed;
    int32_t result = CopyContent(from, to, progress, context);
    if (to.Close() < 0 && result >= 0) result = host::kOperationFailed;
    if (result >= 0 && !Rename(temporary, destination)) result = host::kOperationFailed;
    if (result < 0) FileUtils::RemoveFile(temporary);
    return result;
}

int32_t File::Move(const std::u16string& source, const std::u16string& destination) {
    if (Rename(source, destination)) return host::kNoError;
    if (errno != EXDEV) return host::kOperationFailed;
    const int32_t result = Copy(source, destination); // to another file system
    if (result >= 0) zelcore::utility::FileUtils::RemoveFile(source);
    return result;
}

} // namespace HSX
