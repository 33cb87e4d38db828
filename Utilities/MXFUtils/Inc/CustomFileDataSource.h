#pragma once

#include "mxf/DataSources.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace HSX {
class File;
}

namespace MXFUtils {

/** The bytes of a file, for everything that reads MXF.
 *
 *  The owner may give the file handle back at any time: reading, skipping and seeking take a new one and go on where
 *  the old one stood. While closed, the source reports position 0 and its end. The file may grow or shrink meanwhile.
 *
 *  One thread at a time, except for SetFailSafeDeadline. */
class CustomFileDataSource final : public MSDK::Pro::DataIO::RandomAccessDataSource {
public:
    /// Opens the file; throws `IOError` when that fails. `bufferSize`: the most that is read ahead, in bytes.
    CustomFileDataSource(std::u16string path, uint32_t bufferSize);
    ~CustomFileDataSource() override;

    void Open();
    void Close();
    void Reopen();
    /// 0 while closed.
    uint64_t GetFileSize() const;
    /// The system has refused a read. What was concluded from the file's bytes since may be wrong.
    bool HasFailed() const { return mHasFailed; }

    /** From a time on, in seconds since 1970, reads fail with `IOError`, so that a parser ends that finds no way
     *  through a damaged file. The clock is looked at once in a hundred reads. The first failure, and 0, take the
     *  limit away. */
    void SetFailSafeDeadline(int64_t seconds);
    /// False also when a read has failed at it.
    bool HasFailSafeDeadline() const { return mFailSafeDeadline != 0; }

    uint64_t absoluteOffset() const override;
    bool endOfStream() const override { return remaining() == 0; }
    uint64_t read(void* buffer, uint64_t size) override;
    uint64_t skip(uint64_t size) override;
    uint64_t remaining() const override;
    void discard() override;
    uint64_t seek(uint64_t offset) override;

private:
    void CheckFailSafeDeadline();

    const std::u16string mFilePath;
    const uint32_t mBufferSize;
    std::unique_ptr<HSX::File> mFile; ///< null while closed
    std::optional<uint64_t> mSavedPosition;
    bool mHasFailed = false;
    std::atomic<int64_t> mFailSafeDeadline = 0;
    std::atomic<int32_t> mReadsSinceCheck = 0;
};

} // namespace MXFUtils
