/*
 * Copies run through one loop that reads a source piece by piece and hands each piece to a
 * callable: a FileWriter that puts it down, or a comparison with a file already there.
 * CopyToFreeName uses both in turn, the comparison only when the destination's name turns out to
 * be taken. The loop starts at the source's current position, so a second pass needs a rewind
 * first. Nothing appears under the destination's name before the writer's Finish.
 */
#include "HSX/File.h"
#include "HSX/FileWriter.h"
#include "zelcore/Memory.h"
#include "zelcore/ResultCodes.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace HSX {

namespace {

constexpr uint32_t kPiece = 4 * 1024 * 1024;

bool IsSameFile(const std::u16string& a, const std::u16string& b) {
    // stat follows links, so a symbolic or hard link to the source counts as the same file. A name
    // without a file gives false.
    struct stat first, second;
    return stat(ToSystemPath(a).c_str(), &first) == 0 && stat(ToSystemPath(b).c_str(), &second) == 0 &&
           first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

/// Hands over what the source holds at this moment, piece by piece: it may still be growing. `take` answers as `File`.
template <class Take>
int32_t ForEachPiece(File& source, Take take, File::ProgressCallback progress, void* context) {
    const auto buffer = zelcore::allocator::RecycledMemory::Create(kPiece);
    const uint64_t size = source.SizeOnDisk();
    for (uint64_t done = 0; done < size;) {
        uint32_t read = 0;
        const uint32_t piece = static_cast<uint32_t>(std::min<uint64_t>(kPiece, size - done));
        if (source.Read(buffer->GetData(), piece, read) < 0) return host::kOperationFailed;
        if (read == 0) break; // it was cut meanwhile
        if (const int32_t result = take(buffer->GetData(), read); result < 0) return result;
        done += read;
        // A source of 10 MiB gives pieces of 4, 4 and 2 MiB and reports 0.4, 0.8 and 1. True stops
        // even after the last piece, so Finish is not reached. An empty source reports nothing.
        if (progress && progress(static_cast<float>(done) / static_cast<float>(size), context)) return host::kStopped;
    }
    return host::kNoError;
}

int32_t CopyInto(FileWriter& target, File& source, File::ProgressCallback progress, void* context) {
    if (!target.IsOpen()) return host::kOperationFailed;
    const auto write = [&](const void* data, uint32_t size) { return target.Write(data, size); };
    const int32_t result = ForEachPiece(source, write, progress, context);
    // After a failure or a stop the writer's destructor drops the unfinished content.
    return result < 0 ? result : target.Finish(false);
}

/// host::kTargetExists when the bytes differ.
int32_t Compare(File& source, const std::u16string& path, File::ProgressCallback progress, void* context) {
    File other;
    if (other.Open(path, kFileAccessRead, false) < 0 || other.SizeOnDisk() != source.SizeOnDisk())
        return host::kTargetExists;
    const auto buffer = zelcore::allocator::RecycledMemory::Create(kPiece);
    const auto compare = [&](const void* data, uint32_t size) {
        uint32_t read = 0;
        const bool isSame = other.Read(buffer->GetData(), size, read) >= 0 && read == size &&
                            std::memcmp(buffer->GetData(), data, size) == 0;
        return isSame ? host::kNoError : host::kTargetExists;
    };
    return ForEachPiece(source, compare, progress, context);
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
    return CopyInto(to, from, progress, context);
}

int32_t File::CopyToFreeName(const std::u16string& source, const std::u16string& destination, ProgressCallback progress,
                             void* context) {
    File from;
    if (from.Open(source, kFileAccessRead, false) < 0) return host::kOperationFailed;
    // The writer's answer is read from errno below, so an EEXIST from an earlier call must not
    // linger.
    errno = 0;
    FileWriter to(destination, FileWriter::Existing::stays);
    const int32_t result = to.IsOpen() ? CopyInto(to, from, progress, context) : host::kOperationFailed;
    if (result != host::kOperationFailed || errno != EEXIST) return result;
    // When the name was taken only during the copy, Finish finds out with the source already read
    // to its end.
    from.SetFilePointer(0, kFromStart);
    // A file compared with itself would match and pass for a copy.
    const int32_t compared =
        IsSameFile(source, destination) ? host::kTargetExists : Compare(from, destination, progress, context);
    if (compared == host::kTargetExists) errno = EEXIST;
    return compared;
}

} // namespace HSX
