/*
 * Reads and writes a file at a position that the object keeps itself, handing it to the system
 * with each access. Small reads go through a buffer whose read-ahead grows while reading goes on
 * without jumps; large reads go straight to the caller's memory, and writes straight to the file.
 * The buffer stays valid when the position moves, because it remembers where in the file it
 * starts.
 */
#include "HSX/File.h"

#include "HSX/SystemFile.h"
#include "zelcore/ResultCodes.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace HSX {

namespace {

constexpr uint32_t kDefaultBufferSize = 1024 * 1024;
/// After a jump little is read ahead: often only a packet's header is wanted there.
constexpr uint32_t kFirstReadAhead = 16 * 1024;

} // namespace

File::File() : mBufferSize(kDefaultBufferSize) {}

File::~File() { Close(); }

// This is the ceiling of the read-ahead, used from the next refill on. With 0 nothing is buffered.
void File::SetBufferSize(uint32_t bytes) { mBufferSize = bytes; }

int32_t File::Create(const std::u16string& path, uint32_t access, uint32_t, uint32_t disposition, uint32_t, bool) {
    constexpr int kModes[] = {-1, O_RDONLY, O_WRONLY, O_RDWR};
    Close();
    // Access is a set of bits: 1 reads, 2 writes, 3 does both. Other values fail, but the file
    // that was open before is closed by then.
    const int mode = access < std::size(kModes) ? kModes[access] : -1;
    if (mode < 0 || (disposition != kCreateOrReplace && disposition != kOpenExisting)) return host::kOperationFailed;
    mDescriptor = OpenRegularFile(path, mode | (disposition == kCreateOrReplace ? O_CREAT | O_TRUNC : 0));
    return IsOpen() ? host::kNoError : host::kOperationFailed;
}

int32_t File::Open(const std::u16string& path, uint32_t access, bool) {
    return Create(path, access, 0, kOpenExisting, 0, false);
}

bool File::IsOpen() const { return mDescriptor >= 0; }

int32_t File::Close() {
    const bool failed = IsOpen() && close(mDescriptor) != 0;
    // The descriptor is forgotten even when close fails: the system may give its number to another
    // file, which a second close would hit.
    mDescriptor = -1;
    mPosition = mBufferStart = mReadEnd = 0;
    mReadAhead = 0;
    mBuffer.clear();
    return failed ? host::kOperationFailed : host::kNoError;
}

// Reading 4 KiB at a time from the start, the first call fills 16 KiB and the next three are
// served from memory. The fifth starts where the last disk read ended, so it fills 32 KiB, and so
// on up to the buffer size.
int32_t File::Read(void* data, uint32_t count, uint32_t& read) {
    read = 0;
    if (!IsOpen()) return host::kOperationFailed;
    uint8_t* const out = static_cast<uint8_t*>(data);
    while (read < count) {
        const uint32_t missing = count - read;
        const uint64_t inBuffer = mPosition - mBufferStart; // beyond the buffer's size when it lies before the buffer
        int64_t got;
        if (inBuffer < mBuffer.size()) {
            got = std::min<uint64_t>(missing, mBuffer.size() - inBuffer);
            std::memcpy(out + read, mBuffer.data() + inBuffer, got);
        } else if (mReadAhead = NextReadAhead(); missing < mReadAhead) {
            got = FillBuffer();
            // The next round copies from the filled buffer. At the end of the file or on failure,
            // the checks below decide.
            if (got > 0) continue;
        } else {
            got = ReadAt(mDescriptor, out + read, missing, mPosition);
            // Direct reads count as going on too, so a small read right behind one gets a doubled
            // read-ahead.
            mReadEnd = mPosition + std::max<int64_t>(got, 0);
        }
        if (got < 0) return host::kOperationFailed;
        // The end is no failure: the caller sees it from `read` being less than `count`. A later
        // call asks the system again and finds bytes added since.
        if (got == 0) break; // the end, for now
        read += static_cast<uint32_t>(got);
        mPosition += got;
    }
    return host::kNoError;
}

uint32_t File::NextReadAhead() const {
    const bool goesOn = mPosition == mReadEnd && mReadAhead > 0;
    return std::min(goesOn ? mReadAhead * 2 : kFirstReadAhead, mBufferSize);
}

int64_t File::FillBuffer() {
    mBuffer.resize(mReadAhead);
    const int64_t got = ReadSomeAt(mDescriptor, mBuffer.data(), mBuffer.size(), mPosition);
    // After a failure the buffer is empty, so Read can't take stale bytes for data.
    mBuffer.resize(std::max<int64_t>(got, 0));
    mBufferStart = mPosition;
    mReadEnd = mPosition + mBuffer.size();
    return got;
}

int32_t File::Write(const void* data, uint32_t count, uint32_t& written) {
    written = 0;
    // Without this, a later Read could return the bytes from before the write.
    mBuffer.clear();
    while (written < count) {
        const ssize_t put = pwrite(mDescriptor, static_cast<const char*>(data) + written, count - written,
                                   static_cast<off_t>(mPosition));
        if (put < 0 && errno == EINTR) continue;
        // A result of 0 would otherwise repeat forever. `written` and the position cover what was
        // written before the failure.
        if (put <= 0) return host::kOperationFailed;
        written += static_cast<uint32_t>(put);
        mPosition += put;
    }
    // Matters for a count of 0, where the loop never gets to notice a closed file.
    return IsOpen() ? host::kNoError : host::kOperationFailed;
}

int32_t File::SetFilePointer(int64_t offset, uint32_t method) {
    if (!IsOpen() || method > kFromEnd) return host::kOperationFailed;
    // The method is the index here. In a file of 1000 bytes, -200 from the end gives 800, while
    // -1001 is refused and leaves the position alone. Positions beyond the end are accepted.
    const uint64_t bases[] = {0, mPosition, method == kFromEnd ? SizeOnDisk() : 0};
    int64_t position;
    if (__builtin_add_overflow(static_cast<int64_t>(bases[method]), offset, &position) || position < 0)
        return host::kOperationFailed;
    mPosition = position;
    return host::kNoError;
}

uint64_t File::GetFilePointer() const { return mPosition; }

uint64_t File::SizeOnDisk() const {
    struct stat status;
    return IsOpen() && fstat(mDescriptor, &status) == 0 ? status.st_size : 0;
}

namespace {

int32_t GetModificationTime(const std::u16string& path, bool folder, uint64_t& time) {
    struct stat status;
    // Links are followed. A folder where a file is asked for fails, and the reverse, with `time`
    // left untouched.
    if (stat(ToSystemPath(path).c_str(), &status) != 0 || S_ISDIR(status.st_mode) != folder)
        return host::kOperationFailed;
    constexpr uint64_t kNanosecondsPerSecond = 1000000000;
    // Nanoseconds since 1970: 5 s and 7 ns give 5000000007.
    time = status.st_mtim.tv_sec * kNanosecondsPerSecond + status.st_mtim.tv_nsec;
    return host::kNoError;
}

} // namespace

int32_t File::GetLastModificationTime(const std::u16string& path, uint64_t& time) {
    return GetModificationTime(path, false, time);
}

int32_t File::GetLastModificationTimeForFolder(const std::u16string& path, uint64_t& time) {
    return GetModificationTime(path, true, time);
}

} // namespace HSX
