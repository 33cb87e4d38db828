#include "services/GxFileOperations.h"

#include "HSX/File.h"
#include "HSX/FileWriter.h"
#include "foundation/GxCRC32CheckSum.h"
#include "services/GxFile.h"
#include "services/GxHeapBuffer.h"
#include "services/GxPaths.h"
#include "services/GxPosixFile.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <thread>

namespace fs = std::filesystem;

namespace {

constexpr int kDeleteAttempts = 10;
constexpr std::chrono::milliseconds kDeletePause{100};
/// The checksum takes no more at once, and larger chunks gain nothing.
constexpr uint64_t kLargestChunk = 1 << 30;

std::u16string PlatformPath(const CGxString& path) { return HSX::FromSystemPath(GxGetDiskPath(path)); }

bool OpenUnbuffered(CGxFile& file, const CGxString& path) {
    return file.bOpen(path, CGxFile::kRead, CGxFile::kOpenExisting, true);
}

uint32_t CheckSum(const uint8_t* data, uint64_t count) {
    CGxCRC32CheckSum sum;
    sum.Update(data, static_cast<unsigned>(count));
    return sum.nGetValue();
}

/// Whether the file goes on with the bytes that `chunk` holds. Overwrites them.
bool ReadsTheSame(CGxFile& file, uint8_t* chunk, uint64_t count) {
    const uint32_t expected = CheckSum(chunk, count);
    return file.nRead(chunk, count) == count && CheckSum(chunk, count) == expected;
}

bool CopyChunks(CGxFile& source, CGxByteSink& destination, uint64_t chunkSize, bool verify) {
    CGxFile secondReader;
    if (verify && !OpenUnbuffered(secondReader, source.sGetName())) return false;

    uint64_t remaining = source.nGetSize();
    chunkSize = source.nAlignToSector(std::min({chunkSize, remaining, kLargestChunk}));
    Tinctora::CGxHeapBuffer buffer(chunkSize + CGxFile::nGetSectorSize());
    uint8_t* const chunk = buffer.AlignForFile(source);
    if (!chunk) return false;

    while (remaining != 0) {
        const uint64_t count = source.nRead(chunk, std::min(chunkSize, source.nAlignToSector(remaining)));
        if (count == 0 || count > remaining || destination.nWrite(chunk, count) != count) return false;
        if (verify && !ReadsTheSame(secondReader, chunk, count)) return false;
        remaining -= count;
    }
    return true;
}

/// Takes the bytes in their order only, as a pipe does: its position cannot be moved.
class FileWriterSink : public CGxByteSink {
public:
    explicit FileWriterSink(HSX::FileWriter& file) : mFile(file) {}

    uint64_t nWrite(const void* pvData, uint64_t nCount) override {
        if (mFile.Write(pvData, nCount) < 0) return 0;
        mSize += nCount;
        return nCount;
    }
    uint64_t nSeek(uint64_t, EOrigin) override { return mSize; }
    uint64_t nGetPosition() const override { return mSize; }
    uint64_t nGetSize() const override { return mSize; }

private:
    HSX::FileWriter& mFile;
    uint64_t mSize = 0;
};

} // namespace

bool bGxFileExists(const CGxString& sPath, bool bScan) {
    if (!bScan) return CGxFile().bOpen(sPath);
    const fs::path path = GxGetDiskPath(sPath);
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error)) && !fs::is_directory(path, error);
}

bool bGxFolderExists(CGxString sPath) {
    const fs::path path = GxGetDiskPath(std::move(sPath));
    std::error_code error;
    return fs::is_directory(path, error) && access(path.c_str(), R_OK) == 0;
}

bool bGxDeleteFile(const CGxString& sPath) {
    for (int attempt = 1; unlink(GxGetDiskPath(sPath).c_str()) != 0; ++attempt) {
        if (attempt == kDeleteAttempts || !bGxFileExists(sPath, true)) return false;
        std::this_thread::sleep_for(kDeletePause);
    }
    return true;
}

bool bGxRemoveFolder(const CGxString& sPath, bool bRecursive) {
    std::string path = GxGetDiskPath(sPath);
    while (path.ends_with('/')) path.pop_back(); // with it, the system would follow a link
    if (!bRecursive) return rmdir(path.c_str()) == 0;

    std::error_code error;
    if (!fs::is_directory(path, error)) return false;
    fs::remove_all(path, error);
    return !error;
}

bool bGxCreateFolder(CGxString sPath) {
    std::error_code error;
    fs::create_directories(GxGetDiskPath(sPath), error);
    return bGxFolderExists(std::move(sPath));
}

bool bGxWriteWholeFile(const CGxString& sPath, const std::function<bool(CGxByteSink&)>& write) {
    HSX::FileWriter file(PlatformPath(sPath));
    FileWriterSink sink(file);
    return file.IsOpen() && write(sink) && file.Finish(true) >= 0;
}

bool bGxCopyFile(const CGxString& sSource, const CGxString& sDestination, bool bFailIfExists) {
    if (bFailIfExists && bGxFileExists(sDestination, true)) return false;
    return HSX::File::Copy(PlatformPath(sSource), PlatformPath(sDestination)) >= 0;
}

bool bGxCopyFileChunked(const CGxString& sSource, const CGxString& sDestination, bool bFailIfExists,
                        uint64_t nChunkSize, bool bVerify) {
    const std::string target = GxGetDiskPath(sDestination);
    std::error_code error;
    if (bFailIfExists && bGxFileExists(sDestination, true)) return false;
    if (fs::equivalent(GxGetDiskPath(sSource), target, error)) return false;

    CGxFile source;
    return OpenUnbuffered(source, sSource) && bGxWriteWholeFile(sDestination, [&](CGxByteSink& copy) {
               return CopyChunks(source, copy, nChunkSize, bVerify);
           });
}

bool bGxCanAppendToFile(const CGxString& sPath) { return CGxPosixFile().bOpen(sPath, "ab"); }

bool bGxIsFolderWritable(const CGxString& sFolder) {
    const CGxString probe = sGxJoinPath(sFolder, ".gantrix.test");
    if (bGxFileExists(probe, true) && !bGxDeleteFile(probe)) return false;
    if (!CGxPosixFile().bOpen(probe, "w")) return false;
    bGxDeleteFile(probe);
    return true;
}
