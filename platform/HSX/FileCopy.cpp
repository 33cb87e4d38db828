#include "HSX/File.h"
#include "HSX/FileWriter.h"
#include "zelcore/Memory.h"
#include "zelcore/ResultCodes.h"

#include <sys/stat.h>

#include <algorithm>

namespace HSX {

namespace {

constexpr uint32_t kPiece = 4 * 1024 * 1024;

bool IsSameFile(const std::u16string& a, const std::u16string& b) {
    struct stat first, second;
    return stat(ToSystemPath(a).c_str(), &first) == 0 && stat(ToSystemPath(b).c_str(), &second) == 0 &&
           first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

/// Copies what the source holds at this moment: it may still be growing.
int32_t CopyContent(File& source, FileWriter& target, File::ProgressCallback progress, void* context) {
    const auto buffer = zelcore::allocator::RecycledMemory::Create(kPiece);
    const uint64_t size = source.SizeOnDisk();
    for (uint64_t done = 0; done < size;) {
        uint32_t read = 0;
        const uint32_t piece = static_cast<uint32_t>(std::min<uint64_t>(kPiece, size - done));
        if (source.Read(buffer->GetData(), piece, read) < 0) return host::kOperationFailed;
        if (read == 0) break; // it was cut meanwhile
        if (target.Write(buffer->GetData(), read) < 0) return host::kOperationFailed;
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
    File from;
    if (IsSameFile(source, destination) || from.Open(source, kFileAccessRead, false) < 0) return host::kOperationFailed;

    FileWriter to(destination);
    if (!to.IsOpen()) return host::kOperationFailed;
    const int32_t result = CopyContent(from, to, progress, context);
    return result < 0 ? result : to.Finish(false);
}

} // namespace HSX
