#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace HSX {

/// File names are bytes, paths are UTF-16. Every name survives the way there and back: a byte that is no UTF-8 is
/// U+DC80 to U+DCFF in a path.
std::string ToSystemPath(std::u16string_view path);
std::u16string FromSystemPath(std::string_view path);

/// What a file is opened for. Add the values for both.
constexpr uint32_t kFileAccessRead = 1;
constexpr uint32_t kFileAccessWrite = 2;

/** A file on disk that other processes may change, lengthen or cut at any time.
 *
 *  Operations answer 0 or a negative code, which is host::kOperationFailed unless another is named. An object belongs
 * to one thread at a time. */
class File {
public:
    enum Disposition : uint32_t { kCreateOrReplace = 2, kOpenExisting = 8 };
    enum PointerMethod : uint32_t { kFromStart = 0, kFromCurrent = 1, kFromEnd = 2 };

    File();
    ~File();
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    /// The most that is read ahead. Counts from the next read on.
    void SetBufferSize(uint32_t bytes);

    /// Opens or makes a regular file; other things with a name are refused. Writing changes the file in place: to write
    /// all of it anew is the work of `FileWriter`. `share`, `attributes` and the last argument have no effect here.
    int32_t Create(const std::u16string& path, uint32_t access, uint32_t share, uint32_t disposition,
                   uint32_t attributes, bool);
    /// Opens an existing file.
    int32_t Open(const std::u16string& path, uint32_t access, bool);
    bool IsOpen() const;
    /// Fails when data written before did not reach the file, as network folders may tell only now.
    int32_t Close();

    /// At the end of the file `read` is less than `count`; that is no error.
    int32_t Read(void* data, uint32_t count, uint32_t& read);
    int32_t Write(const void* data, uint32_t count, uint32_t& written);

    /// A position behind the end is allowed, one before the start fails and changes nothing.
    int32_t SetFilePointer(int64_t offset, uint32_t method);
    uint64_t GetFilePointer() const;
    /// Asks the system each time. 0 when the file is closed.
    uint64_t SizeOnDisk() const;

    /// Gets the part that is copied, 0 to 1, and the context. True stops the copy.
    using ProgressCallback = bool (*)(float fraction, void* context);

    /// Writes the destination as `FileWriter` does. A file is never copied onto itself.
    static int32_t Copy(const std::u16string& source, const std::u16string& destination);
    /// host::kStopped when the callback stopped it.
    static int32_t CopyWithProgress(const std::u16string& source, const std::u16string& destination,
                                    ProgressCallback progress, void* context);

    /** Copies without writing over anything. What has the destination's name stays: another file with the same bytes
     *  counts as the copy, all else answers host::kTargetExists. `errno` has the reason of a failure. */
    static int32_t CopyToFreeName(const std::u16string& source, const std::u16string& destination,
                                  ProgressCallback progress = nullptr, void* context = nullptr);

    /// Nanoseconds since 1970.
    static int32_t GetLastModificationTime(const std::u16string& path, uint64_t& time);
    static int32_t GetLastModificationTimeForFolder(const std::u16string& path, uint64_t& time);

private:
    uint32_t NextReadAhead() const;
    int64_t FillBuffer();

    int mDescriptor = -1;
    uint64_t mPosition = 0;

    uint32_t mBufferSize;
    uint32_t mReadAhead = 0;      ///< what the latest read from the system could take
    std::vector<uint8_t> mBuffer; ///< bytes of the file from mBufferStart on
    uint64_t mBufferStart = 0;
    uint64_t mReadEnd = 0; ///< where the latest read from the system ended
};

} // namespace HSX
