/*
 * Feeds a file to its reader as a data source that can let go of the file and pick it up again.
 * Close stores the position and drops the file; read, skip, seek and discard begin with Reopen,
 * which opens it and returns to that position. The queries for size and offset do not reopen and
 * answer 0 while the file is closed. A deadline, looked at now and then in read, can end a parse
 * that takes too long.
 */
#include "CustomFileDataSource.h"

#include "HSX/File.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <ctime>

namespace MXFUtils {

using MSDK::Pro::Exceptions::IOError;

namespace {

constexpr uint32_t kShareReadWrite = 3;
constexpr uint32_t kPlainFile = 17;
constexpr int32_t kReadsPerClockCheck = 101;
/// The file takes 32-bit counts.
constexpr uint64_t kLargestRead = 0x40000000;
/// Damaged files name places beyond every file: the source then stands behind its end.
constexpr uint64_t kLargestOffset = uint64_t{1} << 62;

} // namespace

// Opens at once, so a file that cannot be opened throws IOError here and not at the first read.
CustomFileDataSource::CustomFileDataSource(std::u16string path, uint32_t bufferSize)
    : mFilePath(std::move(path)), mBufferSize(bufferSize) {
    Open();
}

CustomFileDataSource::~CustomFileDataSource() = default;

void CustomFileDataSource::Open() {
    // `mFile` changes only when all went well: otherwise the next operation tries again.
    auto file = std::make_unique<HSX::File>();
    file->SetBufferSize(mBufferSize);
    if (file->Create(mFilePath, HSX::kFileAccessRead, kShareReadWrite, HSX::File::kOpenExisting, kPlainFile, false) < 0)
        throw IOError("Cannot access file", __FILE__, __LINE__);
    mFile = std::move(file);
}

void CustomFileDataSource::Close() {
    // A second Close must stop here: without a file the offset is 0 and would overwrite the saved
    // position.
    if (!mFile) return;
    mSavedPosition = absoluteOffset();
    mFile.reset();
}

void CustomFileDataSource::Reopen() {
    if (mFile) return;
    Open();
    // Reached only when Open succeeded, so after a failure the saved position is still there for
    // the next try.
    if (mSavedPosition) mFile->SetFilePointer(static_cast<int64_t>(*mSavedPosition), HSX::File::kFromStart);
    mSavedPosition.reset();
}

uint64_t CustomFileDataSource::GetFileSize() const { return mFile ? mFile->SizeOnDisk() : 0; }

// The deadline is a point in time on the clock of std::time, not a duration; 0 turns the check
// off.
void CustomFileDataSource::SetFailSafeDeadline(int64_t seconds) {
    mReadsSinceCheck = 0;
    mFailSafeDeadline = seconds;
}

uint64_t CustomFileDataSource::absoluteOffset() const { return mFile ? mFile->GetFilePointer() : 0; }

uint64_t CustomFileDataSource::remaining() const {
    const uint64_t size = GetFileSize();
    // A position behind the end gives 0 instead of wrapping around: size 100 and offset 150 yield
    // 100 - 100.
    return size - std::min(size, absoluteOffset());
}

uint64_t CustomFileDataSource::read(void* buffer, uint64_t size) {
    Reopen();
    const uint64_t start = absoluteOffset();
    uint64_t total = 0;
    while (total < size) {
        const uint32_t wanted = static_cast<uint32_t>(std::min(size - total, kLargestRead));
        uint32_t count = 0;
        if (mFile->Read(static_cast<uint8_t*>(buffer) + total, wanted, count) < 0) {
            mHasFailed = true;
            throw IOError("Cannot access file", __FILE__, __LINE__);
        }
        total += count;
        // A short count is taken as the end of the file: the caller gets a smaller total and no
        // exception.
        if (count < wanted) break;
    }
    if (total < size)
        ZEL_TRACE("CustomFileDataSource", 6,
                  "Attempt to read beyond end of file: current offset: " << start << ", requested read size: " << size
                                                                         << ", file size: " << GetFileSize());
    ZEL_TRACE("CustomFileDataSource", 6, "Read " << total << " bytes from " << start << " to " << absoluteOffset());
    CheckFailSafeDeadline();
    return total;
}

void CustomFileDataSource::CheckFailSafeDeadline() {
    const int64_t deadline = mFailSafeDeadline;
    // The counter is compared before it grows, so 101 reads pass and the 102nd looks at the clock.
    if (deadline == 0 || mReadsSinceCheck++ < kReadsPerClockCheck) return;
    mReadsSinceCheck = 0;
    if (std::time(nullptr) <= deadline) return;
    // Cleared before the throw, so the timeout is reported once and later reads go on without a
    // deadline.
    mFailSafeDeadline = 0;
    throw IOError("File parsing operation exceeded failsafe timeout", __FILE__, __LINE__);
}

uint64_t CustomFileDataSource::skip(uint64_t size) {
    Reopen();
    // The step is cut to what is left below kLargestOffset, so the sum cannot overflow even for a
    // size near 2^64. The caller is still told the full size.
    seek(absoluteOffset() + std::min(size, kLargestOffset - absoluteOffset()));
    return size;
}

uint64_t CustomFileDataSource::seek(uint64_t offset) {
    Reopen();
    mFile->SetFilePointer(static_cast<int64_t>(std::min(offset, kLargestOffset)), HSX::File::kFromStart);
    return offset;
}

void CustomFileDataSource::discard() {
    Reopen();
    mFile->SetFilePointer(0, HSX::File::kFromEnd);
}

} // namespace MXFUtils
