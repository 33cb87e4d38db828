#include "services/GxFile.h"

#include "HSX/File.h"
#include "HSX/SystemFile.h"
#include "services/GxPaths.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace {

constexpr uint64_t kLargestUnbufferedRead = 16 << 20;
constexpr size_t kReadAheadSize = 16 << 10;
constexpr uint64_t kPaddingBlock = std::max(8192u, CGxFile::nGetSectorSize());

bool IsWholeSectors(uint64_t value) { return value % CGxFile::nGetSectorSize() == 0; }

} // namespace

CGxFile::CGxFile() { AddClassId<CGxFile>(); }

CGxFile::~CGxFile() { Close(); }

bool CGxFile::bOpen(const CGxString& sPath, EAccess eAccess, EDisposition eDisposition, bool bUnbuffered) {
    Close();
    mPath = sPath;
    const bool writing = eAccess == kReadWrite;
    int flags = writing ? O_RDWR : O_RDONLY;
    if (eDisposition == kCreateAlways) flags |= O_CREAT | O_TRUNC;
    if (writing && bUnbuffered) flags |= O_DSYNC;
    mDescriptor = HSX::OpenRegularFile(HSX::FromSystemPath(GxGetDiskPath(mPath)), flags);
    if (!bIsOpen()) return false;

    mUnbuffered = bUnbuffered && !writing && bUseCache(false);
    if (writing && eDisposition == kOpenExisting) mPosition = nGetSize();
    return true;
}

void CGxFile::Close() {
    if (bIsOpen()) close(mDescriptor);
    mDescriptor = -1;
    mUnbuffered = false;
    mDescriptorCached = true;
    mPosition = mEndOfLastTransfer = 0;
    mSize.reset();
    mReadAhead.clear();
}

/// Switches the open descriptor: opening the path again might find another file there.
bool CGxFile::bUseCache(bool bCached) {
    if (bCached == mDescriptorCached) return true;
    if (fcntl(mDescriptor, F_SETFL, bCached ? 0 : O_DIRECT) != 0) return false;
    mDescriptorCached = bCached;
    return true;
}

uint64_t CGxFile::nAdvance(uint64_t nCount) {
    mEndOfLastTransfer = mPosition += nCount;
    return nCount;
}

uint64_t CGxFile::nReadAt(uint64_t nPosition, void* pvData, uint64_t nCount) {
    uint64_t done = 0;
    while (done < nCount) {
        const uint64_t piece = mDescriptorCached ? nCount - done : std::min(nCount - done, kLargestUnbufferedRead);
        const ssize_t got = pread(mDescriptor, static_cast<char*>(pvData) + done, piece, nPosition + done);
        if (got < 0 && errno == EINTR) continue;
        // Some file systems accept O_DIRECT and then refuse a read, and after a short read the rest is unaligned.
        if (got < 0 && errno == EINVAL && !mDescriptorCached && bUseCache(true)) continue;
        if (got <= 0) break;
        done += got;
    }
    return done;
}

uint64_t CGxFile::nRead(void* pvData, uint64_t nCount) {
    if (nCount == 0) return 0;
    const bool aligned = IsWholeSectors(reinterpret_cast<uintptr_t>(pvData) | nCount | mPosition);
    return bUseCache(!(mUnbuffered && aligned)) ? nAdvance(nReadAt(mPosition, pvData, nCount)) : 0;
}

uint64_t CGxFile::nReadDirect(void* pvData, uint64_t nCount) {
    const uint64_t got = std::max<ssize_t>(0, pread(mDescriptor, pvData, nCount, mEndOfLastTransfer));
    mEndOfLastTransfer += got;
    mPosition += got;
    return got;
}

/// Makes the read-ahead hold the byte at the position. False when there is none.
bool CGxFile::bFillReadAhead() {
    if (mPosition >= mReadAheadPosition && mPosition - mReadAheadPosition < mReadAhead.size()) return true;
    mReadAheadPosition = mPosition;
    mReadAhead.resize(kReadAheadSize);
    mReadAhead.resize(bUseCache(true) ? nReadAt(mPosition, mReadAhead.data(), kReadAheadSize) : 0);
    return !mReadAhead.empty();
}

bool CGxFile::bReadLine(CGxString& sLine, bool bStripNewline) {
    std::string line;
    while (!line.ends_with('\n') && bFillReadAhead()) {
        const std::string_view ahead = std::string_view(mReadAhead).substr(mPosition - mReadAheadPosition);
        const size_t count = std::min(ahead.find('\n'), ahead.size() - 1) + 1;
        line.append(ahead.data(), nAdvance(count));
    }
    const bool found = !line.empty();
    if (bStripNewline && line.ends_with('\n')) line.pop_back();
    std::erase_if(line, [](char c) { return c == '\r' || c == '\0'; }); // a string holds no zero byte
    sLine.Set(line);
    return found;
}

uint64_t CGxFile::nWrite(const void* pvData, uint64_t nCount) {
    uint64_t done = 0;
    while (done < nCount) {
        const ssize_t put = pwrite(mDescriptor, static_cast<const char*>(pvData) + done, nCount - done, mPosition);
        if (put < 0 && errno == EINTR) continue;
        if (put <= 0) break;
        done += nAdvance(put);
    }
    mReadAhead.clear();
    if (mSize && done != 0) mSize = std::max(*mSize, mPosition);
    return done;
}

bool CGxFile::bWriteLine(const CGxString& sText, bool bNewline) {
    CGxString line = sText + (bNewline ? "\n" : "");
    line.ConvertLineEndings(CGxString::kCRLF);
    return nWrite(line.pcGetText(), line.nGetLength()) == line.nGetLength();
}

bool CGxFile::bPadToBlock() {
    const std::string zeros(-nSeek(0, kFromEnd) % kPaddingBlock, '\0');
    return bIsOpen() && nWrite(zeros.data(), zeros.size()) == zeros.size();
}

uint64_t CGxFile::nSeek(uint64_t nOffset, EOrigin eOrigin) {
    if (!mUnbuffered || IsWholeSectors(nOffset)) mPosition = nGetSeekTarget(nOffset, eOrigin);
    return mPosition;
}

uint64_t CGxFile::nGetSize() const {
    QuerySize();
    return mSize.value_or(0);
}

void CGxFile::QuerySize() const {
    struct stat status;
    if (!mSize && fstat(mDescriptor, &status) == 0) mSize = status.st_size;
}

uint64_t CGxFile::nAlignToSector(uint64_t nValue) const {
    return mUnbuffered ? nValue + -nValue % nGetSectorSize() : nValue;
}

bool CGxFile::bGetFileTimes() {
    struct stat status;
    const bool found = stat(GxGetDiskPath(mPath).c_str(), &status) == 0;
    mCreated = CGxTime(found ? status.st_ctime : CGxTime::kInvalid);
    mModified = CGxTime(found ? status.st_mtime : CGxTime::kInvalid);
    return mCreated.bIsValid() && mModified.bIsValid();
}
